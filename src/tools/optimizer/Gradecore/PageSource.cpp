#include "Gradecore/PageSource.h"
#include "platform/network/Escapes.h"
#include "platform/network/Urls.h"

namespace Gradecore {

static QString spelling(const QString &address)
{
    QString text = platform::withPlainEscapes(platform::canonicalUrl(address.section(u'#', 0, 0))).toLower();
    return text.count(u'/') == 2 ? text + u'/' : text;
}

bool TPageSource::IsAt(const QString &address) const
{
    if (Local || address.isEmpty())
        return false;
    const QString wanted = spelling(address);
    return wanted == spelling(URL) || wanted == spelling(LoadedURL);
}

} // namespace Gradecore
