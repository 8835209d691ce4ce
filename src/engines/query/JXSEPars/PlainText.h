#pragma once
#include <QString>

namespace JXSEPars {

// An HTML fragment as plain text: tags removed, character references decoded.
QString RemoveHtmlFmt(const QString &text, bool normalizeSpaces);

} // namespace JXSEPars
