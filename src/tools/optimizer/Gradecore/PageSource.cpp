#include "Gradecore/PageSource.h"
#include "platform/network/Escapes.h"
#include "platform/network/Urls.h"
#include <QRegularExpression>

namespace Gradecore {

// Links to a site write "http" or "https", with or without "www.", whichever it answers to.
static QString spelling(const QString &address)
{
    static const QRegularExpression server(QStringLiteral("^https?://(www\\.)?"));
    const QString text = platform::withPlainEscapes(platform::canonicalUrl(address.section(u'#', 0, 0))).toLower().remove(server);
    return text.contains(u'/') ? text : text + u'/';
}

bool TPageSource::IsAt(const QString &address) const
{
    if (Local || address.isEmpty())
        return false;
    const QString wanted = spelling(address);
    return wanted == spelling(URL) || wanted == spelling(LoadedURL);
}

} // namespace Gradecore
