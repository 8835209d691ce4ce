#pragma once
// The tracking code as the online service delivers it: three scripts in BIN, and in the registry their checksums and the patterns
// that read a page's code.
#include "Sessionxml/Wire.h"
#include <QRegularExpression>

namespace Trackpages {

inline const QString ExternalScript = QStringLiteral("sorvane.js"); // its name on the site

struct TTemplate
{
    QString text; // a character for each byte; empty: there is none that passes its check
    int version = 0;
};

struct TScripts
{
    TTemplate body, frameset;
    QRegularExpression pageId, siteId, version; // the last one's groups: the format's version and the code's
    int minVersion = 0;
    QString downloadHttp, downloadFtp, downloadHttps;

    bool IsWhole() const { return !body.text.isEmpty() && !frameset.text.isEmpty(); }
};

TScripts ReadScripts();
[[nodiscard]] bool CopyExternalScript(const QString &homeFolder); // false: there is none that passes its check

// Stores the scripts of the answer to "get_script", or to "get_script_ext". A damaged script is logged, and leaves the stored one alone.
// True: the code in the user's pages is outdated now.
bool StoreScripts(const Sessionxml::TAnswer &answer, bool external);
void LogMissingScripts();

} // namespace Trackpages
