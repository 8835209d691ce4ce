/*
 * Does the file work of an installation through POSIX calls, each wrapped in a Retry() whose
 * function tells whether the call has succeeded. A replacement is written under a hidden name
 * beside its target and takes the target's place only in Commit(); if the TFile dies earlier, the
 * target is as it was. Data is flushed before the name changes and the folder after it. The search
 * at the end lists regular files and folders, with links left out.
 */
#include "Patchservice/RetryFiles.h"
#include "Patchcommon/UpdateFolders.h"
#include "Patchservice/Records.h"
#include "Patchservice/UCommonUnit.h"
#include "zqutil/zqutil.h"
#include <QDir>
#include <QRegularExpression>
#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace Patchservice {
namespace {

// Between the starts of 1601 and 1970 lie 134,774 days of 86,400 seconds.
constexpr qint64 ticksPerSecond = 10'000'000, secondsTo1970 = 11'644'473'600, blockSize = 1 << 20;

// Owns the encoded name, so the pointer is good only as long as the Path lives; a temporary one
// lasts until the call it is passed to has returned.
struct Path
{
    explicit Path(const QString &name) : bytes(QFile::encodeName(name)) {}
    operator const char *() const { return bytes.constData(); }
    QByteArray bytes;
};

QString folderOf(const QString &name)
{
    return QFileInfo(name).path();
}

// The name is always the same, so that what a killed process has left goes when the change is repeated or undone.
QString unfinished(const QString &name)
{
    // For /a/b.txt this is /a/.b.txt.sorvane-new. It has to be in the same folder, as rename()
    // can't cross file systems.
    return folderOf(name) + "/." + QFileInfo(name).fileName() + ".sorvane-new";
}

TFileInfo infoOf(const struct stat &file)
{
    const auto ticks = [](const timespec &time) { return (time.tv_sec + secondsTo1970) * ticksPerSecond + time.tv_nsec / 100; };
    // The mask drops the file type and keeps the permission bits.
    return {file.st_mode & 07777, ticks(file.st_atim), ticks(file.st_mtim), file.st_size};
}

timespec timeOf(qint64 ticks)
{
    // 116444736010000005 ticks give second 1 and 500 ns. A time of 0 or less becomes UTIME_OMIT,
    // which leaves the file's own time alone.
    return {ticks / ticksPerSecond - secondsTo1970, ticks > 0 ? ticks % ticksPerSecond * 100 : UTIME_OMIT};
}

bool isFlushed(int file)
{
    return !fsync(file) || errno == EINVAL; // some file systems can't
}

// On a USB stick or network drive even a file's maker may be refused: there it has no rights and times of its own.
bool isRefused()
{
    return errno == EPERM;
}

bool isMissing()
{
    // ENOTDIR means that a part of the path is a file, so nothing can exist below it.
    return errno == ENOENT || errno == ENOTDIR;
}

QStringList entriesOf(const QString &folder, const std::function<bool(const QString &name, mode_t type)> &wanted)
{
    DIR *search = nullptr;
    // A missing folder counts as success with a null search, and so gives an empty list without a
    // question.
    Retry(tr("Cannot start searching for files with '%1' mask.").arg(folder + "/*"), [&] { return (search = opendir(Path(folder))) || isMissing(); });
    if (!search)
        return {};
    const auto closes = qScopeGuard([&] { closedir(search); });
    const QString failure = tr("Cannot continue searching for files with '%1' mask.").arg(folder + "/*");
    QStringList found;
    for (const dirent *entry = nullptr;;) {
        struct stat file;
        Retry(failure, [&] {
            // readdir() returns null both at the end and on failure, and only errno tells them
            // apart, so it must be cleared before each call.
            errno = 0;
            // Links are not followed, so they show up as links and pass neither for files nor for
            // folders.
            return (entry = readdir(search)) ? !fstatat(dirfd(search), entry->d_name, &file, AT_SYMLINK_NOFOLLOW) : !errno;
        });
        if (!entry)
            return found;
        if (const QString name = QFile::decodeName(entry->d_name); name != u"." && name != u".." && wanted(name, file.st_mode))
            found += folder + u'/' + name;
    }
}

QByteArray inflated(const QByteArray &stream, const QString &fileName)
{
    // Qt wants a guess at the size first, and gives nothing for a failure as for the stream of nothing, which ends in a sum of 1.
    const quint32 guess = qToBigEndian(quint32(std::min<qint64>(stream.size() * 4, 64 << 20)));
    // The guess is four times the packed size, at most 64 MiB: 1,000 bytes give 4,000. It goes in
    // front as the four big-endian bytes that qUncompress() expects.
    const QByteArray bytes = qUncompress(QByteArray(reinterpret_cast<const char *>(&guess), sizeof guess) + stream);
    if (bytes.isEmpty() && !(stream.size() < 16 && stream.endsWith(QByteArrayView("\0\0\0\1", 4))))
        throw Exception(tr("Cannot decompress file '%1'.").arg(fileName));
    return bytes;
}

} // namespace

TFile::TFile(const QString &name, Use use) : m_name(name), m_use(use)
{
    const Trace trace("Common", "RetryCreateFile", name, use);
    const Path path(use == Replace ? unfinished(name) : name);
    // O_EXCL makes Replace and Create fail if the name exists, and O_NOFOLLOW keeps a link in the
    // last place from being written through.
    const int flags = use == Read ? O_RDONLY : O_WRONLY | O_CREAT | O_NOFOLLOW | (use == Append ? O_APPEND : O_EXCL);
    // A leftover of a killed process would make O_EXCL fail.
    if (use == Replace)
        DiscardUnfinished(name);
    const QString failure = use == Read ? tr("Cannot open '%1'.") : use == Append ? tr("Cannot open or create '%1'.") : tr("Cannot create '%1'.");
    Retry(failure.arg(name), [&] { return (m_file = open(path, flags | O_CLOEXEC, 0666)) >= 0; });
    // The new file takes over owner and group of the old one but not its mode, which is left to
    // SetMode().
    if (struct stat old; use == Replace && !lstat(Path(name), &old))
        std::ignore = fchown(m_file, old.st_uid, old.st_gid); // which only root may
}

TFile::~TFile()
{
    close(m_file);
    // After Commit() the hidden name is gone and this does nothing; without it, the unfinished
    // replacement is thrown away.
    if (m_use == Replace)
        DiscardUnfinished(m_name);
}

TFileInfo TFile::Info() const
{
    struct stat file;
    Retry(tr("Cannot get attributes of '%1'.").arg(m_name), [&] { return !fstat(m_file, &file); });
    return infoOf(file);
}

QByteArray TFile::ReadUpTo(qint64 count)
{
    // With 100 bytes in the file and the position at 90, a count of 32 gives 10. This also keeps
    // ReadRest() from asking for a giant buffer, and a position past the end gives 0. The count
    // must not be negative.
    QByteArray bytes(std::clamp<qint64>(Info().size - Position(), 0, count), Qt::Uninitialized);
    qsizetype done = 0;
    // read() may deliver less than was asked for, so it goes on until the buffer is full. A 0
    // means that the file has become shorter, and the rest of the buffer is cut off.
    for (ssize_t more = 1; more && done < bytes.size(); done += more)
        Retry(tr("Cannot read data from '%1' file.").arg(m_name), [&] { return (more = read(m_file, bytes.data() + done, size_t(bytes.size() - done))) >= 0; });
    bytes.truncate(done);
    return bytes;
}

QByteArray TFile::ReadRest()
{
    return ReadUpTo(std::numeric_limits<qint64>::max());
}

qint64 TFile::Position() const
{
    return lseek(m_file, 0, SEEK_CUR);
}

void TFile::Seek(qint64 position)
{
    Retry(tr("Cannot set pointer in '%1'.").arg(m_name), [&] { return lseek(m_file, position, SEEK_SET) >= 0; });
}

void TFile::Write(QByteArrayView bytes)
{
    // write() may take only a part; the loop goes on behind it. A retry repeats just the part that
    // has failed.
    for (ssize_t written = 0; !bytes.isEmpty(); bytes = bytes.sliced(written))
        Retry(tr("Cannot write data to '%1'.").arg(m_name), [&] { return (written = write(m_file, bytes.data(), size_t(bytes.size()))) >= 0; });
}

void TFile::WriteRestOf(TFile &source)
{
    const Trace trace("Common", "RetryReadAndAppendFile", source.m_name, m_name);
    // Copies from the source's current position, at most 1 MiB at a time, until a read gives
    // nothing.
    for (QByteArray block; !(block = source.ReadUpTo(blockSize)).isEmpty();)
        Write(block);
}

void TFile::SetMode(quint32 mode)
{
    Retry(tr("Cannot set attributes of '%1'.").arg(m_name), [&] { return !fchmod(m_file, mode) || isRefused(); });
}

void TFile::SetTimes(qint64 lastAccess, qint64 lastWrite)
{
    const timespec times[] = {timeOf(lastAccess), timeOf(lastWrite)};
    Retry(tr("Cannot set date and time of '%1'.").arg(m_name), [&] { return !futimens(m_file, times) || isRefused(); });
}

void TFile::Commit()
{
    // The contents must be on the disk before the rename; otherwise a power failure could leave
    // the target's name on an incomplete file.
    Retry(tr("Cannot write data to '%1'.").arg(m_name), [&] { return isFlushed(m_file); });
    if (m_use == Replace)
        RetryMoveFile(unfinished(m_name), m_name);
    // A new or changed name is an entry of the folder, which has to be flushed separately.
    RetryFlushFileBuffers(folderOf(m_name));
}

std::optional<TFileInfo> FindFile(const QString &name)
{
    struct stat file;
    bool isThere = false;
    // That nothing is there is an answer, not a failure; other errors go to the user.
    Retry(tr("Cannot get attributes of '%1'.").arg(name), [&] { return (isThere = !stat(Path(name), &file)) || isMissing(); });
    return isThere ? std::optional(infoOf(file)) : std::nullopt;
}

void RetryDeleteFile(const QString &name)
{
    const Trace trace("Common", "RetryDeleteFile", name);
    // Comes before the check, so that a leftover goes even when the file itself was never put in
    // place.
    DiscardUnfinished(name);
    if (!FindFile(name))
        return;
    Retry(tr("Cannot delete '%1'.").arg(name), [&] { return !unlink(Path(name)) || isMissing(); });
    RetryFlushFileBuffers(folderOf(name));
}

void DiscardUnfinished(const QString &name)
{
    // The result is ignored, as usually there is nothing to delete.
    unlink(Path(unfinished(name)));
}

void RetryMoveFile(const QString &source, const QString &destination)
{
    const Trace trace("Common", "RetryMoveFile", source, destination);
    // rename() replaces an existing destination in one step, so at no moment is the name without a
    // file.
    Retry(tr("Cannot move file '%1' to '%2'.").arg(source, destination), [&] { return !rename(Path(source), Path(destination)); });
}

void RetrySetFileTime(const QString &name, qint64 time)
{
    const Trace trace("Common", "RetrySetFileTime", name, time);
    const timespec times[] = {timeOf(time), timeOf(time)};
    Retry(tr("Cannot set date and time of '%1'.").arg(name), [&] { return !utimensat(AT_FDCWD, Path(name), times, AT_SYMLINK_NOFOLLOW) || isRefused(); });
}

void RetryForceDirectories(const QString &path)
{
    if (QFileInfo(path).isDir())
        return;
    // Parents come first: if only /a exists, /a/b/c makes /a/b and then /a/b/c. The recursion ends
    // at the first folder that exists.
    RetryForceDirectories(folderOf(path));
    const Trace trace("Common", "RetryCreateDirectory", path);
    // Looks again on each try, so that a folder made by someone else in the meantime is a success.
    Retry(tr("Cannot create folder '%1'.").arg(path), [&] { return QFileInfo(path).isDir() || !mkdir(Path(path), 0777); });
    RetryFlushFileBuffers(folderOf(path));
}

void RetryDeleteDirectory(const QString &path)
{
    const Trace trace("Common", "RetryDeleteDirectory", path);
    // Hidden and system entries count as contents. Without this check rmdir() would fail on a full
    // folder and the user would be asked about it.
    if (QDir(path).isEmpty(QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot))
        Retry(tr("Cannot delete folder '%1'.").arg(path), [&] { return !rmdir(Path(path)) || isMissing(); });
}

void RetryFlushFileBuffers(const QString &name)
{
    Retry(tr("Cannot write data to '%1'.").arg(name), [&] {
        // Reading rights are enough for fsync(), and a folder can't be opened for writing at all.
        const int file = open(Path(name), O_RDONLY | O_CLOEXEC);
        const auto closes = qScopeGuard([&] { file < 0 || close(file); });
        return file >= 0 && isFlushed(file);
    });
}

void RetryDecompressFile(const QString &source, const QString &target)
{
    const Trace trace("Common", "RetryDecompressFile", source, target);
    TFile packed(source, TFile::Read), unpacked(target, TFile::Replace);
    // Fewer bytes than asked for mean that the packed file ends too early. The exception leaves
    // the target untouched, as Commit() is not reached.
    const auto next = [&](qint64 size) {
        const QByteArray bytes = packed.ReadUpTo(size);
        if (bytes.size() < size)
            throw Exception(tr("Cannot decompress file '%1'.").arg(source));
        return bytes;
    };
    quint32 blocks, attributes, size;
    qint64 creation, lastAccess, lastWrite;
    // The header has 4 + 4 + 8 + 8 + 8 = 32 bytes. The creation time is read only to get to the
    // times behind it.
    TReader(next(32)) >> blocks >> attributes >> creation >> lastAccess >> lastWrite;
    while (blocks--) {
        // Each block has its packed size in front and is a compressed stream of its own.
        TReader(next(4)) >> size;
        unpacked.Write(inflated(next(size), source));
    }
    constexpr quint32 readOnly = 1;
    if (attributes & readOnly)
        unpacked.SetMode(unpacked.Info().mode & ~0222u);
    // Has to follow the last Write(), which would set the time of the last change anew.
    unpacked.SetTimes(lastAccess, lastWrite);
    unpacked.Commit();
}

void DeleteDirTree(const QString &path)
{
    ClearDir(path.toUtf8().constData(), true);
}

TSearch::TSearch(const QString &mask)
{
    const QString path = QString(mask).replace(u'\\', u'/');
    // "a\b\*.txt" is split into the folder "a/b/" and the pattern "*.txt".
    pattern = path.section(u'/', -1);
    folder = Patchcommon::ChangeablePath(path.chopped(pattern.size()));
}

QStringList TSearch::Files() const
{
    // A plain name that exists in exactly this spelling needs no search. Any other goes on to the
    // search, where letter case doesn't matter, so "Readme.TXT" also finds "readme.txt".
    if (const QFileInfo file(folder + u'/' + pattern); file.isFile() && !pattern.contains(u'*') && !pattern.contains(u'?'))
        return file.isSymLink() ? QStringList() : QStringList{file.filePath()};
    // "*.*" has always meant every file.
    const QString expression = QRegularExpression::escape(pattern == u"*.*" ? QString("*") : pattern).replace("\\*", ".*").replace("\\?", ".");
    // Escaping came first, so dots and brackets stand for themselves: "a?.t*" becomes "a.\.t.*".
    // The anchors make it match the whole name and not just a part.
    const QRegularExpression matching(QRegularExpression::anchoredPattern(expression), QRegularExpression::CaseInsensitiveOption);
    return entriesOf(folder, [&](const QString &name, mode_t type) { return S_ISREG(type) && matching.match(name).hasMatch(); });
}

QStringList TSearch::Folders() const
{
    return entriesOf(folder, [](const QString &, mode_t type) { return S_ISDIR(type); });
}

} // namespace Patchservice
