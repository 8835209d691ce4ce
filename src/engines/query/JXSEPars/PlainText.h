#pragma once
#include <QStringList>

namespace JXSEPars {

// An HTML fragment as plain text: tags removed, character references decoded.
QString RemoveHtmlFmt(const QString &text, bool normalizeSpaces);
QStringList GetWordsForPhrase(const QString &text); // what stands between blanks

} // namespace JXSEPars
