// Uploads and downloads.
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/system/Remember.h"
#include "zqFileUtils/uFilesUtils.h"
#include "zqSTFilesCommon/Steps.h"
#include <QCryptographicHash>
#include <QDir>
#include <QLocale>
#include <QTemporaryFile>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

using namespace zqSTDialogs;

namespace zqSTFilesCommon {
namespace {

TRootFTPFiles *serverOf(const TFWVirtualTree &VT, const TPlace &dest)
{
    return dest.FTPRoot ? dest.FTPRoot : FTPRootOf(VT.GetRoot()->GetFirstChild());
}

// The dates of a page here and on the server when it was last copied, in seconds since 1970 by the clock of each. Another one tells that
// somebody has changed the page since. Backups leave this out, as they know nothing of later copies: without it the two dates are compared.
struct TLastCopy
{
    qint64 here, there;
};
using TLastCopies = QHash<QByteArray, TLastCopy>;

QString lastCopiesFile()
{
    return platform::programFile("Cache/Uploader/copies.txt");
}

TLastCopies readLastCopies()
{
    TLastCopies copies;
    QFile file(lastCopiesFile());
    for (const QByteArray &line : file.open(QIODevice::ReadOnly) ? file.readAll().split('\n') : QByteArrayList()) {
        if (const QByteArrayList parts = line.split(' '); parts.size() == 3)
            copies[parts[0]] = {parts[1].toLongLong(), parts[2].toLongLong()};
    }
    return copies;
}

void addLastCopies(const TLastCopies &added)
{
    static std::mutex guard; // two projects may upload at once
    const std::lock_guard lock(guard);
    TLastCopies copies = readLastCopies();
    copies.insert(added);
    QByteArray lines;
    for (const auto &[page, copy] : copies.asKeyValueRange())
        lines += page + ' ' + QByteArray::number(copy.here) + ' ' + QByteArray::number(copy.there) + '\n';
    platform::attempt([&] {
        QDir().mkpath(QFileInfo(lastCopiesFile()).path());
        platform::writeFile(lastCopiesFile(), lines);
    });
}

// Sticks refuse what Windows does, and so do its disks as many desktops open them. On its shares the system writes such names in another
// way, and reads them as they were.
bool holdsUnixNames(const QString &folder)
{
    const auto takes = [&folder](const char *name) {
        QByteArray path = BytesOf(folder) + name;
        const int file = mkstemp(path.data());
        return file >= 0 && !close(file) && !unlink(path.constData());
    };
    return takes(".sorvane:XXXXXX") || !takes(".sorvaneXXXXXX");
}

class TCopier
{
public:
    TCopier(TFWVirtualTree &VT, TRootFTPFiles &server, bool uploads)
        : m_tree(VT), m_server(server.GetFTPThread()), m_uploads(uploads),
          m_site(server.FTPSettings.User_Name + u'@' + server.FTPSettings.Host_Name + u':' + server.FTPSettings.Host_Port)
    {
    }
    ~TCopier()
    {
        if (!m_copied.isEmpty())
            addLastCopies(m_copied);
    }
    Q_DISABLE_COPY_MOVE(TCopier)

    void run(const QString &dest)
    {
        m_keepsNames = m_uploads ? m_server.DirStyle() == dsUnix : holdsUnixNames(dest);
        m_tree.TotalSize = prepare(*m_tree.GetRoot());
        TFolder top{dest};
        copyChildren(*m_tree.GetRoot(), top);
    }

private:
    struct TFolder
    {
        QString path;
        std::optional<QHash<QString, TFileEntry>> listing{}; // a server's, asked for once
        bool isCut = false;
    };

    qint64 prepare(TVNode &folder)
    {
        qint64 size = 0;
        Walk(m_tree, folder, [&](TBaseFiles &item) {
            item.tmpSize = 0;
            size += item.FileSize + prepare(item);
            return true;
        });
        return size;
    }

    void copyChildren(TVNode &source, TFolder &target)
    {
        Walk(m_tree, source, [&](TBaseFiles &item) {
            const qint64 doneAfter = m_tree.DoneSize + item.FileSize;
            const QString name = targetName(item);
            m_tree.Tell([&](TProgress &progress) { progress.Doing = tr("File: ") + target.path + name; });
            if (!name.isEmpty() && !item.GetIsFolder())
                copyFile(item, target, name);
            else if (TFolder below{target.path + name + u'/'}; !name.isEmpty() && m_tree.Attempt(item.Path, [&] { makeFolder(target, below); }))
                copyChildren(item, below);
            else
                m_tree.DoneSize += prepare(item);
            m_tree.DoneSize = std::max(m_tree.DoneSize.load(), doneAfter);
            return true;
        });
    }

    // Always a plain name, whatever a server has called it. Empty: the user leaves it out.
    QString targetName(const TBaseFiles &item)
    {
        // Asking for each mail of a hosting account, "1609459200.M1P2.a:2,S", or page of a copied site, "tea.php?id=2", would never end.
        const QString given = item.GetName();
        QString checked = given;
        checked.removeIf([this](QChar c) { return m_keepsNames && QStringView(u":*?\"<>|").contains(c); });
        QString name = zqFileUtils::SafeFileName(given);
        if (IsPlainName(given) && zqFileUtils::SafeFileName(checked) == checked)
            return given;
        if (!m_forAllNames || !IsPlainName(name)) {
            m_tree.ExecuteDlg([&](QWidget *parent) {
                m_renames = AskName(parent, name, tr("Old file name: "), given, tr("Invalid file name"), nullptr, &m_forAllNames);
            });
        }
        if (!m_renames)
            m_tree.Failed += item.Path + ": " + tr("Invalid file name");
        return m_renames ? name : QString();
    }

    QString keyOf(const QString &name) const { return m_server.DirStyle() == dsDos ? name.toCaseFolded() : name; }

    std::optional<TFileEntry> existing(TFolder &folder, const QString &name)
    {
        if (!m_uploads)
            return LocalEntry(folder.path + name);
        if (!folder.listing) {
            const QList<TFileEntry> entries = m_server.List(folder.path, &folder.isCut);
            folder.listing.emplace();
            for (const TFileEntry &entry : entries)
                folder.listing->insert(keyOf(entry.Name), entry);
        }
        if (const auto found = folder.listing->constFind(keyOf(name)); found != folder.listing->cend())
            return *found;
        // A listing may leave out what is hidden.
        const auto size = folder.isCut || name.startsWith(u'.') ? m_server.Size(folder.path + name) : std::nullopt;
        return size ? std::optional(TFileEntry{.Name = name, .FileSize = *size}) : std::nullopt;
    }

    void makeFolder(TFolder &parent, TFolder &folder)
    {
        if (!m_uploads)
            return ForceDirectories(folder.path);
        const QString name = NameOf(folder.path);
        if (const auto old = existing(parent, name); old && old->Attributes & faDirectory)
            return;
        if (MakeRemoteFolder(m_server, folder.path))
            folder.listing.emplace();
    }

    // The same page, whichever way it goes.
    QByteArray pageOf(const QString &source, const QString &target) const
    {
        const QString names = m_uploads ? target + u'\n' + source : source + u'\n' + target;
        return QCryptographicHash::hash(BytesOf(m_site + names), QCryptographicHash::Sha1).toHex();
    }

    std::optional<qint64> writtenThere(const QString &file)
    try {
        return m_server.Modified(file);
    } catch (const Abort &) {
        throw;
    } catch (const Exception &) { // the next step will meet the same trouble, and tell
        return {};
    }

    // To ask after each short file would take its time: the first one, and each long one, tells how far the server's clock is ahead.
    std::optional<qint64> sentAt(const QString &target, qint64 began)
    {
        const qint64 now = QDateTime::currentSecsSinceEpoch();
        if (!std::exchange(m_knowsClock, true) || now - began > 1) {
            const auto there = writtenThere(target);
            m_ahead = there ? std::optional(*there - now) : std::nullopt;
        }
        return m_ahead ? std::optional(now + *m_ahead) : std::nullopt;
    }

    // What holds more than the new one is the same, or somebody has changed it, or a copy broke off. The last copy tells it for sure, each
    // date by its own clock; without one all depends on which of the two was written later.
    enum TExisting { Older, Same, Changed };
    TExisting compare(const TBaseFiles &item, const QString &target, const TFileEntry &old)
    {
        constexpr int precision = 60, delay = 5; // servers list no seconds, and tell of an upload's end a little later
        const auto shown = [](const QDateTime &date) { return QDateTime(date.date(), date.time(), Qt::UTC); };
        const TFileEntry now = m_uploads ? LocalEntry(item.Path).value_or(item.GetEntry()) : item.GetEntry(); // it may have been edited since the search
        bool isNewer = old.FileDate.isValid() && now.FileDate.isValid() && shown(now.FileDate).secsTo(shown(old.FileDate)) >= precision;
        bool isTheirs = false;
        const bool skipsAll = m_tree.OverwriteAnswer.forAll && m_tree.OverwriteAnswer.answer == so_Skip // thousands would be loaded in vain
            && old.FileSize >= now.FileSize;
        if (const auto last = m_lastCopies.constFind(pageOf(item.Path, target)); last != m_lastCopies.cend() && !skipsAll) {
            const qint64 here = (m_uploads ? now : old).FileDate.toSecsSinceEpoch();
            if ((m_written = m_server.Modified(m_uploads ? target : item.Path))) {
                const qint64 since = *m_written - last->there;
                const bool isSameThere = std::abs(since) <= delay;
                if (here == last->here && isSameThere && old.FileSize == now.FileSize)
                    return Same;
                isTheirs = m_uploads ? !isSameThere : here != last->here;
                isNewer = isTheirs || (m_uploads ? here < last->here : since < -delay); // the new one may come out of an old backup
            }
        }
        if (!isNewer)
            return Older;
        if (old.FileSize != now.FileSize)
            return Changed;
        if (skipsAll || old.FileSize > comparedEnd) // another price has as many digits, but only pages are as short
            return isTheirs ? Changed : Older;
        const auto &[there, here] = m_uploads ? std::tie(target, item.Path) : std::tie(item.Path, target);
        if (!m_written)
            m_written = m_server.Modified(there);
        return endsAlike(there, here, old.FileSize) ? Same : Changed;
    }

    TSTOverwriteSet ask(const TFileEntry &item, const QString &folder, const QString &name, const TFileEntry &old, bool isChanged)
    {
        const bool isSmaller = old.FileSize < item.FileSize;
        OverwriteAnswer &answer = old.Attributes & faReadOnly ? m_tree.ReadOnlyAnswer : isChanged ? m_tree.ChangedAnswer
            : isSmaller ? m_tree.ResumeAnswer : m_tree.OverwriteAnswer;
        if (!answer.forAll) {
            m_tree.ExecuteDlg([&](QWidget *parent) {
                answer = TFrm_FTPOverwrite(parent, folder, name, {old.FileSize, old.FileDate}, {item.FileSize, item.FileDate}, isChanged);
            });
        }
        if (answer.answer == so_Cancel) {
            answer.forAll = false;
            throw Abort();
        }
        return answer.answer == so_Resume && !isSmaller ? so_Overwrite : answer.answer;
    }

    std::optional<qint64> sizeOf(const QString &target)
    {
        if (m_uploads)
            return m_server.Size(target);
        const auto entry = LocalEntry(target);
        return entry ? std::optional(entry->FileSize) : std::nullopt;
    }

    void copyFile(TBaseFiles &item, TFolder &folder, const QString &name)
    {
        const QString target = folder.path + name;
        const auto sent = m_uploads ? LocalEntry(item.Path) : std::nullopt;
        std::optional<TFileEntry> old;
        TExisting state = Older;
        m_written.reset();
        const auto look = [&] {
            old = existing(folder, name);
            if (old && old->Attributes & faDirectory)
                throw Exception(tr("A folder of this name is in the way."));
            if (old && old->Link == fl_Shell)
                old->FileSize = sizeOf(target).value_or(item.FileSize);
            state = old ? compare(item, target, *old) : Older;
        };
        if (!m_tree.Attempt(item.Path, look))
            return;
        const TSTOverwriteSet answer = old ? ask(sent.value_or(item.GetEntry()), folder.path, name, *old, state == Changed) : so_Ask;
        if (answer == so_Skip) {
            m_tree.Skipped += target;
        } else {
            // The source's date is taken before: what somebody saves while it is on its way is newer than the copy.
            if (!m_uploads && !m_written)
                m_written = writtenThere(item.Path);
            const qint64 began = QDateTime::currentSecsSinceEpoch();
            if (state != Same && !transfer(item, target, answer, old ? old->FileSize : 0))
                return;
            if (m_uploads && state != Same)
                m_written = sentAt(target, began);
            if (const auto here = m_uploads ? sent : LocalEntry(target); here && m_written)
                m_copied[pageOf(item.Path, target)] = {here->FileDate.toSecsSinceEpoch(), *m_written};
        }
        item.tmpSize = item.FileSize;
        if (m_uploads && answer != so_Skip) // two names may have become one
            folder.listing->insert(keyOf(name), {.Name = name, .FileSize = item.FileSize, .FileDate = item.FileDate});
    }

    // Only what was written after the source had last changed can be its beginning.
    bool isBeginning(const QString &target, const QString &source)
    {
        const auto file = LocalEntry(m_uploads ? source : target);
        const auto here = file ? std::optional(file->FileDate.toSecsSinceEpoch()) : std::nullopt, there = m_server.Modified(m_uploads ? target : source);
        constexpr qint64 longPage = 1 << 20; // a shorter one is as soon loaded anew
        return here && there && (m_uploads ? *here <= *there && endsAlike(target, source, m_server.Size(target))
                                           : *there <= *here && file->FileSize > longPage);
    }

    // The dates don't tell a broken-off page from an old one where the new pages came out of an archive, with its dates.
    bool endsAlike(const QString &target, const QString &source, std::optional<qint64> size)
    {
        QTemporaryFile end;
        if (!size || !end.open())
            return false;
        const qint64 from = std::max(qint64(0), *size - comparedEnd);
        TFTPThread::TTransfer file{.Remote = target, .Local = end.fileName(), .Offset = from};
        try {
            m_server.Get(file);
        } catch (const EFTPRefusal &) {
            return false;
        }
        const auto read = [&](const QString &path) {
            QFile part(path);
            return part.open(QIODevice::ReadOnly) && part.seek(from) ? part.read(*size - from) : QByteArray();
        };
        return read(file.Local) == read(source);
    }

    // Else a search for what has changed lately would find the whole site after it was downloaded.
    static void keepDate(const QString &target, const QDateTime &date)
    {
        const qint64 changed = QDateTime(date.date(), date.time()).toSecsSinceEpoch();
        const timespec times[] = {{0, UTIME_OMIT}, {changed, 0}};
        if (date.isValid() && changed < QDateTime::currentSecsSinceEpoch()) // the server's clock may be ahead
            utimensat(AT_FDCWD, BytesOf(target).constData(), times, 0);
    }

    bool transfer(TBaseFiles &item, const QString &target, TSTOverwriteSet answer, qint64 oldSize)
    {
        const qint64 doneBefore = m_tree.DoneSize;
        TFTPThread::TTransfer file{.Remote = m_uploads ? target : item.Path, .Local = m_uploads ? item.Path : target};
        file.OnProgress = [&](qint64 position) {
            if (item.tmpSize.exchange(position) != position)
                tell(item, doneBefore);
        };
        tell(item, doneBefore);
        bool arrived = false, continues = answer == so_Resume;
        const auto noteCutOff = qScopeGuard([&] {
            if (!arrived && (m_uploads ? file.Began : answer != so_Overwrite && sizeOf(target) > oldSize))
                m_tree.CutOff += target;
        });
        return arrived = m_tree.Attempt(item.Path, [&] {
            if (answer == so_Resume && !isBeginning(target, item.Path)) {
                answer = so_Overwrite;
                continues = false;
            }
            file.Offset = continues ? sizeOf(target).value_or(0) : 0;
            if (item.FileSize && file.Offset > item.FileSize)
                file.Offset = 0;
            // A retry goes on where a new file broke off. Under the name of an old one the server may still keep that.
            continues |= answer == so_Ask && !m_uploads;
            try {
                m_uploads ? m_server.Put(file) : m_server.Get(file);
                if (!m_uploads)
                    keepDate(target, item.FileDate);
            } catch (const EFTPRefusal &) {
                continues = false; // it may be unable to continue
                throw;
            } catch (const Exception &) {
                continues |= answer == so_Ask && file.Began;
                throw;
            }
        });
    }

    void tell(const TBaseFiles &item, qint64 doneBefore)
    {
        const qint64 copied = item.tmpSize, done = m_tree.DoneSize = doneBefore + std::min(copied, item.FileSize), total = m_tree.TotalSize;
        const auto line = [](const QString &text, qint64 part, qint64 whole) {
            return text.arg(QLocale().toString(part), QLocale().toString(whole), QString::number(Percent(part, whole)) + u'%');
        };
        m_tree.Tell([&](TProgress &progress) {
            progress.FileLine = line(m_fileLine, copied, item.FileSize);
            progress.TotalLine = line(m_totalLine, done, total);
            progress.FilePercent = Percent(copied, item.FileSize);
            progress.TotalPercent = Percent(done, total);
        });
    }

    static constexpr qint64 comparedEnd = 1 << 16;

    TFWVirtualTree &m_tree;
    TFTPThread &m_server;
    const bool m_uploads;
    bool m_keepsNames = false;
    bool m_renames = false, m_forAllNames = false; // the last answer about a name that the target refuses
    const QString m_site;
    const TLastCopies m_lastCopies = readLastCopies();
    TLastCopies m_copied;
    std::optional<qint64> m_written; // when the server's file was, if it has been asked
    std::optional<qint64> m_ahead;   // the server's clock
    bool m_knowsClock = false;
    const QString m_fileLine = tr("Copied %1 bytes of %2. Completed %3"), m_totalLine = tr("Total: Copied %1 bytes of %2. Completed %3");
};

bool copy(TFWVirtualTree &VT, const TPlace &dest, TVNode *destNode, QWidget *form, const TFilterScanFiles &filter)
{
    if (dest.Path.isEmpty() || !VT.GetRoot())
        return false;
    Operate(form, VT, serverOf(VT, dest), destNode, tr("Copying selected item(s)"), true, [&] { _CopyFiles(VT, dest, filter); });
    return VT.Succeeded();
}

} // namespace

void ForceDirectories(const QString &folder)
{
    const auto isThere = [](const QString &path) { return LocalEntry(path).value_or(TFileEntry()).Attributes & faDirectory; };
    if (isThere(folder))
        return;
    if (FolderOf(folder).size() > 1)
        ForceDirectories(FolderOf(folder));
    if (mkdir(BytesOf(folder).constData(), 0777))
        ThrowSystemError(folder);
}

bool MakeRemoteFolder(TFTPThread &server, const QString &folder)
try {
    server.Mkd(folder);
    return true;
} catch (const EFTPRefusal &) {
    if (server.Cwd(folder).isEmpty())
        throw;
    return false;
}

void _CopyFiles(TFWVirtualTree &VT, const TPlace &dest, const TFilterScanFiles &filter)
{
    TRootFTPFiles *const server = serverOf(VT, dest);
    if (VT.GetRoot()->HasChildren() && bool(dest.FTPRoot) == bool(FTPRootOf(VT.GetRoot()->GetFirstChild())))
        throw Exception(tr("Files are copied only between this computer and a server."));
    ScanListForCopy(VT, filter, TScan::ThroughLinks);
    if (server)
        TCopier(VT, *server, dest.FTPRoot).run(WithSlash(dest.Path));
}

bool CopyFiles(const TSelection &selection, TVNode *dest, QWidget *form, const TFilterScanFiles &filter)
{
    const auto VT = CreateVTListCopy(selection);
    return VT && CopyFiles(*VT, dest, form, filter);
}

bool CopyFiles(TFWVirtualTree &VT, TVNode *dest, QWidget *form, const TFilterScanFiles &filter)
{
    return copy(VT, PlaceOf(dest), dest, form, filter);
}

bool CopyFiles(TFWVirtualTree &VT, const TPlace &dest, QWidget *form, const TFilterScanFiles &filter)
{
    return copy(VT, dest, nullptr, form, filter);
}

} // namespace zqSTFilesCommon
