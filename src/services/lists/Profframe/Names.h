#pragma once
#include <QSet>

namespace Profframe {

// "Main", "Main (1)", "Main (2)": the first that isn't taken, without regard to case. `taken` holds them case-folded.
QString MakeUnique(const QString &name, const QSet<QString> &taken);

} // namespace Profframe
