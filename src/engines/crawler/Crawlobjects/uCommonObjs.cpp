/*
 * Switches named event handlers on and off, and finds the files that belong to addresses in a
 * local copy of a site. The active handlers form a list that is replaced as a whole under
 * `m_guard`, so an event keeps the list it began with. The file functions share no state:
 * URL2File() turns an address into a path, and ServedFile() looks for what a server would send for
 * a path, with the help of IndexPageIn().
 */
#include "Crawlobjects/uCommonObjs.h"
#include "platform/network/Escapes.h"
#include <QDir>
#include <QUrl>
#include <algorithm>

namespace Crawlobjects {

void THandledObject::RegisterHandler(const QString &name, const Ref<THandler> &handler)
{
    const std::lock_guard lock(m_guard);
    m_handlers[name] = handler;
}

void THandledObject::SwitchHandler(const QString &name, bool on)
{
    const std::lock_guard lock(m_guard);
    const Ref<THandler> handler = m_handlers.value(name);
    if (!handler)
        return;
    // Works on a copy, as a running event may still go through the old list. A handler that is
    // switched on twice keeps its place.
    Active active = m_active ? *m_active : Active();
    const auto found = std::find(active.begin(), active.end(), handler);
    if (on && found == active.end())
        active.push_back(handler);
    else if (!on && found != active.end())
        active.erase(found);
    m_active = active.empty() ? nullptr : std::make_shared<const Active>(std::move(active));
}

std::shared_ptr<const THandledObject::Active> THandledObject::activeHandlers() const
{
    const std::lock_guard lock(m_guard);
    return m_active;
}

QString URL2File(const QString &address, const QString &rootAddress, const QString &homePage)
{
    const QString url = platform::withPlainEscapes(address), root = platform::withPlainEscapes(rootAddress);
    // A site that is entered at a page lies in the folder of that page.
    const qsizetype slash = root.lastIndexOf(u'/');
    const bool isPage = slash > root.indexOf(u"//") + 1 && root.indexOf(u'.', slash) > 0;
    const qsizetype rootLength = isPage ? slash : root.size() - root.endsWith(u'/');
    // Only paths are compared: the site's own links may lead to HTTPS, or to its name with "www.".
    const auto pathStart = [](const QString &address) {
        const qsizetype start = address.indexOf(u'/', address.indexOf(u"//") + 2);
        return start < 0 ? address.size() : start;
    };
    QString path = url.sliced(std::min(pathStart(url) + rootLength - pathStart(root), url.size()));
    if (path.startsWith(u'/'))
        path.remove(0, 1);
    return homePage.first(homePage.lastIndexOf(u'/') + 1) + QUrl::fromPercentEncoding(path.toUtf8()); // the user's folder isn't encoded
}

QString IndexPageIn(const QString &folder, const QString &startFile)
{
    for (const QString &name : {startFile, QStringLiteral("index.html"), QStringLiteral("index.htm"), QStringLiteral("index.php")}) {
        if (const QFileInfo page(QDir(folder), name); page.isFile())
            return page.filePath();
    }
    return {};
}

QString ServedFile(const QString &path, const QString &startFile)
{
    // The path as it stands comes first; an ending is tried only if neither a file nor a folder
    // with a start page is there.
    if (path.endsWith(u'/') || QFileInfo(path).isFile() || !IndexPageIn(path, startFile).isEmpty())
        return path;
    for (const QString &page : {path + QStringLiteral(".html"), path + QStringLiteral(".php")}) {
        if (QFileInfo(page).isFile())
            return page;
    }
    return path;
}

} // namespace Crawlobjects
