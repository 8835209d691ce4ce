#pragma once
// Servers that show the same pages under ever new queries or in ever new folders. What they call their parameters doesn't matter: it is
// found out.
#include <QHash>
#include <QSet>
#include <QStringList>
#include <functional>
#include <mutex>
#include <optional>

namespace scanner {

// The repeated pages of one crawl. Any thread.
class Repeats
{
public:
    using Load = std::function<std::optional<QByteArray>(const QString &url)>; // none: no page
    void clear();

    // Each parameter in the links of a page is tried once. It is a session when the page, asked again, gives it other values,
    // and the link leads to the same content without it.
    void findSessions(const QString &url, const QByteArray &body, const QStringList &links, const Load &load);
    QString withoutSessions(const QString &url) const;

    // For what that leaves: the address under which the same path has shown this content before; empty for new content.
    QString earlierAddress(const QString &url, const QByteArray &body);
    // The same for a page whose links lead on from its folder, where the server has it in any folder, be there such a one or not.
    QString earlierFolder(const QString &url, const QByteArray &body, const Load &load);

private:
    bool isFirstTry(const QString &name);
    QString firstShown(const QString &url, const QByteArray &content);

    mutable std::mutex m_guard;
    QSet<QString> m_tried, m_sessions;  // names of parameters
    QHash<QByteArray, QString> m_shown; // by the digest of path and content
    int m_realFolders = 0;              // that hold a copy of another one's page
};

} // namespace scanner
