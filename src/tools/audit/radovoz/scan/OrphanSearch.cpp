/*
 * Walks the folders of a site, on the local disk or by FTP, and reports the files that the site
 * doesn't use. SearchOrphanedFiles picks the source of the folders and the address that belongs to
 * the start folder, and TWalk does the rest. The walk first collects all files by their real
 * paths, together with those in use, and only then has TOrphanedEnv check what is left, since a
 * link found late may show that an earlier file is needed. Folders that can't be read are skipped
 * and noted, but failing at the start folder ends the search with an exception.
 */
#include "radovoz/scan/OrphanSearch.h"
#include "platform/network/Ftp.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Responds.h"
#include "radovoz/Configurator.h"
#include <QFile>
#include <QSet>
#include <filesystem>

namespace radovoz {
namespace {

namespace fs = std::filesystem;
using Entry = platform::TFtpParse;

// Paths are compared by their beginnings, and the slash keeps "/a/b" from matching "/a/bc".
QByteArray withSlash(const QByteArray &path)
{
    return path.endsWith('/') ? path : path + '/';
}

// Has one current folder, like an FTP session: entries() refers to the last enter(), so a caller
// must read the list before it enters another folder. After a failure, problem holds the reason
// for the user.
class TFolders
{
public:
    virtual ~TFolders() = default;
    virtual std::optional<QByteArray> enter(const QByteArray &path) = 0; // its path without links; none: no folder, or closed to us
    virtual std::optional<QList<Entry>> entries() = 0;                   // of the one entered last
    QString problem;
};

class TLocalFolders : public TFolders
{
public:
    std::optional<QByteArray> enter(const QByteArray &path) override
    {
        // Asked before the file system is touched.
        if (const QString name = QFile::decodeName(path); !platform::responds(name)) {
            problem = platform::noAnswer(name);
            return {};
        }
        std::error_code error;
        m_folder = fs::canonical(path.toStdString(), error);
        problem = QString::fromStdString(error.message());
        return !error && fs::is_directory(m_folder, error) ? std::optional(QByteArray(m_folder.c_str())) : std::nullopt;
    }

    std::optional<QList<Entry>> entries() override
    try {
        QList<Entry> found;
        for (const fs::directory_entry &each : fs::directory_iterator(m_folder)) {
            std::error_code gone;
            // With an error code, an entry that vanishes meanwhile counts as neither file nor
            // folder instead of throwing. Both tests follow links, so a link to a folder gets
            // TryCwd, and its size is taken only if it leads to a file. A link that leads nowhere
            // still gets TryRetr and is treated as a file.
            const bool isLink = each.is_symlink(gone), isFile = each.is_regular_file(gone);
            found += {.Name = each.path().filename().c_str(), .Link = isLink ? fs::read_symlink(each).c_str() : QByteArray(),
                      .TryCwd = each.is_directory(gone), .TryRetr = isFile || isLink, .Size = isFile ? qint64(each.file_size(gone)) : 0};
        }
        return found;
    } catch (const fs::filesystem_error &error) {
        // Opening or reading the folder may throw; here that becomes "none", so that the walk can
        // skip this folder and go on.
        problem = QString::fromStdString(error.code().message());
        return {};
    }

private:
    fs::path m_folder;
};

class TFtpFolders : public TFolders
{
public:
    // Connects at once and throws if that fails, so an object that exists has an open session.
    TFtpFolders(const TAuditOptions &options, const std::function<bool()> &stopped)
    {
        ApplyFtpOptions(m_client, options);
        m_client.timeout = std::chrono::seconds(options.Timeout);
        m_client.onProgress = [stopped](qint64) { return !stopped(); };
        if (!m_client.open())
            throw Exception(tr("Unable to connect to FTP server to search for orphaned files.") + u' ' + m_client.replyText());
    }

    std::optional<QByteArray> enter(const QByteArray &path) override
    {
        return answered(m_client.changeFolder(path)) ? std::optional(m_client.folder()) : std::nullopt;
    }

    std::optional<QList<Entry>> entries() override
    {
        const auto listing = m_client.list(true);
        if (!answered(listing.has_value()))
            return {};
        QList<Entry> found;
        // Taken from the listing as a whole and then applied to its lines. Lines that give no
        // entry are dropped.
        const int padding = platform::FtpPadding(*listing);
        for (const QByteArray &line : listing->split('\n')) {
            if (const auto entry = platform::FtpParse(line, padding))
                found += *entry;
        }
        // An empty folder may still answer with one line such as "total 0". Two lines or more
        // without a single entry mean that the form wasn't understood, and must not pass for an
        // empty folder.
        if (found.isEmpty() && listing->trimmed().contains('\n')) { // more than a total
            problem = tr("The server lists its files in an unknown form.");
            return {};
        }
        return found;
    }

private:
    // A refusal concerns one folder. Without an answer every further one would wait for its time-out.
    bool answered(bool succeeded)
    {
        problem = m_client.replyText();
        // A 450 or 550 returns false and the walk goes on; a 421, or no code at all, is below 450
        // and ends the search.
        if (!succeeded && m_client.replyCode() < 450)
            throw Exception(tr("The search for orphaned files broke off: %1").arg(problem));
        return succeeded;
    }

    platform::FtpClient m_client;
};

// Through links a file may have several addresses. It is in use when any of them is.
class TWalk
{
public:
    TWalk(TFolders &folders, TOrphanedEnv &search, const std::function<bool()> &stopped)
        : m_folders(folders), m_search(search), m_stopped(stopped) {}

    // The order matters: the walk fills the maps, links are followed from the used files, and only
    // then are the others checked. The notes come last, because they depend on the skipped folders
    // and on the files found.
    void run(const QByteArray &start, const QString &url)
    {
        const auto real = m_folders.enter(start);
        const bool isRead = real && walk(withSlash(*real), url, 0);
        // As "/" where the site lies in "/httpdocs": all its files would seem to be orphaned.
        const bool isAnother = isRead && !m_files.isEmpty() && !m_isLinked;
        if (!isRead || isAnother)
            throw Exception(tr("The folder \"%1\" can't be searched for orphaned files: %2").arg(QString::fromUtf8(start),
                isAnother ? tr("the site links to none of its files. Choose the folder that holds the site's start page.") : m_folders.problem));
        QSet<QByteArray> used;
        for (QByteArray path : std::as_const(m_used)) {
            // What a used link points to is used as well: if a.jpg is in use and links to b.jpg,
            // both are. Stopping at a path that is already in the set also ends links that run in
            // a circle.
            for (; !path.isEmpty() && !used.contains(path); path = m_files.value(path).target)
                used += path;
        }
        for (const auto &[path, file] : m_files.asKeyValueRange()) {
            if (!used.contains(path))
                m_search.CheckFile(file.url, file.size);
        }
        if (!m_skipped.isEmpty())
            m_search.Result.AddNote(tr("These folders could not be read and were skipped: %1").arg(m_skipped.join(", ")));
        if (!m_unread.isEmpty() && !m_search.Result.Files.isEmpty())
            m_search.Result.AddNote(tr("Only forms, buttons or scripts name these files, so the scan hasn't read them. What they alone use is listed, too: %1")
                                        .arg(m_unread.mid(0, 20).join(", ") + (m_unread.size() > 20 ? ", ..." : "")));
        if (const QStringList others = foldersOfOthers(withSlash(*real), used); !others.isEmpty())
            m_search.Result.AddNote(tr("These folders have a start page, but the site uses none of their files. Perhaps they hold another site: %1")
                                        .arg(others.join(", ")));
    }

private:
    // For servers that tell nothing of their links, or make up folders without end.
    static constexpr int MostLinks = 4, Deepest = 100;

    struct File
    {
        QString url; // the one that leads through the fewest links
        // The highest number, so that the first address found is always taken.
        int links = INT_MAX;
        qint64 size = 0;
        QByteArray target;
    };

    // Many hosts keep further domains in folders of the first one's site.
    QStringList foldersOfOthers(const QByteArray &start, const QSet<QByteArray> &used) const
    {
        QStringList others;
        for (auto file = m_files.keyBegin(); file != m_files.keyEnd(); ++file) {
            const QByteArray folder = file->first(file->lastIndexOf('/') + 1);
            // Looks only at folders directly below the start: with "/www/", the file
            // "/www/shop/index.php" gives "/www/shop/", which has one slash more, and "shop" is
            // named.
            const bool isStartPage = folder.startsWith(start) && folder.count('/') == start.count('/') + 1 && file->sliced(folder.size()).startsWith("index.");
            if (isStartPage && std::ranges::none_of(used, [&](const QByteArray &path) { return path.startsWith(folder); }))
                others += QString::fromUtf8(folder.sliced(start.size()).chopped(1));
        }
        others.removeDuplicates();
        return others;
    }

    // Expects that the folder has just been entered, and takes its whole list before it goes
    // deeper, because that changes the current folder. False means that it was unreadable, too
    // deep or behind too many links, and the caller notes it as skipped.
    bool walk(const QByteArray &folder, const QString &url, int links)
    {
        const auto entries = m_above.size() < Deepest && links <= MostLinks ? m_folders.entries() : std::nullopt;
        if (!entries)
            return false;
        m_above += folder;
        for (const Entry &entry : *entries) {
            // Leaves the loop but still returns true, so a stop doesn't make the folder look
            // unreadable.
            if (m_stopped())
                break;
            if (entry.Name.isEmpty() || entry.Name == "." || entry.Name == "..")
                continue;
            const QByteArray path = folder + entry.Name;
            const QString address = url + QString::fromLatin1(entry.Name.toPercentEncoding("!$&'()*+,;=:@"));
            auto real = entry.TryCwd ? m_folders.enter(path) : std::nullopt;
            if (real && !entry.Link.isEmpty() && withSlash(*real) == withSlash(path)) { // the server doesn't tell where the link has led
                const auto target = m_folders.enter(targetOf(folder, entry));
                // If the target can't be entered, the link is entered again, since the walk reads
                // whichever folder was entered last.
                real = target ? target : m_folders.enter(path);
            }
            // True if the entry leads to a folder that is being walked or to one above it.
            // Following it would never end, so it is passed over without a note.
            const auto leadsBack = [&](const QByteArray &above) { return above.startsWith(withSlash(*real)); };
            if (real && std::ranges::any_of(m_above, leadsBack))
                continue;
            if (!real && entry.TryRetr)
                addFile(folder, entry, address, links);
            else if (entry.TryCwd && !(real && walk(withSlash(*real), address + u'/', links + !entry.Link.isEmpty())))
                m_skipped += address; // the client who gets the report needn't know the folders here
        }
        m_above.removeLast();
        return true;
    }

    static QByteArray targetOf(const QByteArray &folder, const Entry &link)
    {
        // A relative target counts from the link's folder, so "../a.png" in "/www/img/" gives
        // "/www/a.png"; an absolute one replaces the folder. Only the text is worked on, as the
        // path may be on the server.
        return (fs::path(folder.toStdString()) / link.Link.toStdString()).lexically_normal().c_str();
    }

    void addFile(const QByteArray &folder, const Entry &entry, const QString &url, int links)
    {
        if (File &file = m_files[folder + entry.Name]; links < file.links)
            file = {url, links, std::max<qint64>(entry.Size, 0), entry.Link.isEmpty() ? QByteArray() : targetOf(folder, entry)};
        // Asked for each address by which the file is reached, not just for the one kept above.
        if (m_search.IsInUse(url))
            m_used += folder + entry.Name;
        if (m_search.IsUnread(url))
            m_unread += url;
        const bool isHome = m_above.size() == 1 && entry.Name.startsWith("index."); // each site has one, also the one above this one's folder
        m_isLinked = m_isLinked || (!isHome && m_search.IsLinked(url));
    }

    TFolders &m_folders;
    TOrphanedEnv &m_search;
    const std::function<bool()> &m_stopped;
    QByteArrayList m_above, m_used;
    bool m_isLinked = false; // any file but the home page
    QMap<QByteArray, File> m_files; // by their real paths
    QStringList m_skipped, m_unread;
};

} // namespace

void SearchOrphanedFiles(const TAuditOptions &options, TOrphanedEnv &search, const std::function<bool()> &stopped)
try {
    const bool isFtp = options.CheckOrphaned == osFtp;
    // The address that the start folder stands for: the one given for FTP, or else the folder of
    // the initial page.
    const QString url = isFtp && !options.ftpCheckAll ? options.ftpStartFrom.trimmed() : GetFolderURL(options.InitialURL);
    const std::unique_ptr<TFolders> folders(isFtp ? static_cast<TFolders *>(new TFtpFolders(options, stopped)) : new TLocalFolders);
    TWalk(*folders, search, stopped).run((isFtp ? options.FTPStartDir : options.locStartDir).toUtf8(), url.endsWith(u'/') ? url : url + u'/');
} catch (const Exception &) {
    // A stop can itself cause an exception, by breaking off a transfer or by ending the walk
    // before any linked file was met. That is no error to show.
    if (!stopped())
        throw;
}

} // namespace radovoz
