#pragma once
// Files of the server or of a local folder to which no page links.
#include "Crawlcommon/MasksAdv.h"
#include "radovoz/RadovozStorage.h"

namespace radovoz {

struct TAuditOptions;

struct TOrphan
{
    QString URL;
    qint64 FileSize = 0;
    bool operator==(const TOrphan &) const = default;
};

struct TOrphans
{
    // Only after a search that is Done does an empty list mean that there are none.
    enum TState { NotSearched, Done, Failed };
    TState State = NotSearched;
    QString Note{}; // plain text: why it didn't search or failed, which folders it skipped
    QList<TOrphan> Files{};

    void AddNote(const QString &text) { Note += (Note.isEmpty() ? QString() : QStringLiteral(". ")) + text; }
};

// One search: whoever walks the folders tells it each file, and at the end how it went.
class TOrphanedEnv
{
public:
    // Also in use is what the site's pages name without a link. Throws for an invalid mask.
    TOrphanedEnv(const IRadovozStorage &storage, const TAuditOptions &options, const QSet<QString> &named = {});

    // The address is encoded. False: the file is orphaned, and recorded.
    bool CheckFile(const QString &url, qint64 size);
    bool IsInUse(const QString &url) const; // by a link, or as a file that is asked for without one
    bool IsLinked(const QString &url) const;
    bool IsUnread(const QString &url) const; // a page or script that is only named, so that the scan doesn't know which files it uses

    TOrphans Result{.State = TOrphans::Done};

private:
    bool isLeftOut(const QString &url) const;

    const TUrlIndex m_index, m_named;
    const std::vector<Crawlcommon::TMaskAdv> m_exclusions, m_unscanned, m_scanned; // of the last two the second counts more
    const QString m_indexPage;
};

// Why a search would call files orphaned that are in use; empty when nothing speaks against it.
QString WhyNoOrphanedSearch(const IRadovozStorage &storage, bool isWhole = true);
// Where a server keeps pages for itself, as a members' area, or the user excludes some, files that only they use are found as well: what to say
// of that beside the list.
QString DoubtOfOrphans(const IRadovozStorage &storage, const TAuditOptions &options);
// The files that a page or a script names: the target of a form, what a button opens, what another script loads.
QSet<QString> FilesNamedIn(const QByteArray &body, const QString &url, const QString &start);

} // namespace radovoz
