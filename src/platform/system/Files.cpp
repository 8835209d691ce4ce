#include "platform/system/Files.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include <QFileInfo>
#include <QSaveFile>
#include <QThread>
#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <sys/xattr.h>
#include <unistd.h>

namespace platform {

QByteArray readFile(const QString &fileName)
{
    if (const QFileInfo place(fileName); place.exists() && !place.isFile()) // a device or pipe may have no end
        throw Exception(tr("Cannot read %1: it is no ordinary file").arg(fileName));
    QFile file(fileName);
    if (!file.open(QIODevice::ReadOnly))
        throw Exception(tr("Cannot read %1: %2").arg(fileName, file.errorString()));
    const QByteArray bytes = file.readAll();
    if (file.error() != QFile::NoError)
        throw Exception(tr("Cannot read %1: %2").arg(fileName, file.errorString()));
    return bytes;
}

// Writes to the disk itself: a full one may tell only with the second write, or at the end.
static bool writeAll(int file, const QByteArray &bytes)
{
    for (qsizetype written = 0; written < bytes.size();) {
        const ssize_t more = write(file, bytes.constData() + written, size_t(bytes.size() - written));
        if (more < 0 && errno != EINTR)
            return false;
        written += std::max<ssize_t>(more, 0);
    }
    return !fdatasync(file) || errno == EINVAL;
}

bool takeRights(int file, const QByteArray &replaced)
{
    struct stat old;
    if (stat(replaced.constData(), &old))
        return true;
    const bool done = (!fchown(file, old.st_uid, old.st_gid) || !fchown(file, uid_t(-1), old.st_gid) || errno == EPERM)
        && !fchmod(file, old.st_mode & 07777);
    char readers[4096]; // the web server may be one by this list alone
    if (const ssize_t size = getxattr(replaced.constData(), "system.posix_acl_access", readers, sizeof readers); size > 0)
        fsetxattr(file, "system.posix_acl_access", readers, size_t(size), 0);
    return done;
}

// The new file has no name until it is whole, so a killed program leaves nothing behind. Not every disk can do that.
static bool writeNameless(const QString &fileName, const QByteArray &bytes)
{
    const QFileInfo file(fileName);
    if (file.exists() && !(file.isFile() && file.isWritable()))
        return false;
    const QByteArray target = QFile::encodeName(file.exists() ? file.canonicalFilePath() : file.absoluteFilePath());
    const qsizetype name = target.lastIndexOf('/') + 1;
    const int made = open(target.first(name).constData(), O_TMPFILE | O_WRONLY | O_CLOEXEC, 0666);
    if (made < 0)
        return false;
    bool done = takeRights(made, target) && writeAll(made, bytes);
    // A name of its own for the moment between two system calls; one that was left there goes with the next try.
    const QByteArray own = "/proc/self/fd/" + QByteArray::number(made);
    const QByteArray next = target.first(name) + '.' + target.mid(name, 240) + ".sorvane-new"; // 255 bytes at most
    while (done && linkat(AT_FDCWD, own.constData(), AT_FDCWD, next.constData(), AT_SYMLINK_FOLLOW))
        done = errno == EEXIST && !unlink(next.constData());
    if (done && rename(next.constData(), target.constData())) {
        unlink(next.constData());
        done = false;
    }
    close(made);
    return done;
}

void writeFile(const QString &fileName, const QByteArray &bytes)
{
    if (writeNameless(fileName, bytes))
        return;
    QSaveFile file(fileName); // its own write() and commit() take a part for the whole
    file.setDirectWriteFallback(true); // where a user may write the file, but not its folder
    if (!file.open(QIODevice::WriteOnly) || !writeAll(file.handle(), bytes) || !file.commit()) {
        const QString reason = file.error() ? file.errorString() : qt_error_string();
        throw Exception(tr("Cannot write %1: %2").arg(fileName, reason));
    }
}

void changeFile(const QString &fileName, const QByteArray &old, const QByteArray &bytes)
{
    if (readFile(fileName) != old)
        throw Exception(tr("%1 was changed by another program meanwhile, and stays as it is now.").arg(fileName));
    if (bytes != old)
        writeFile(fileName, bytes);
}

bool isOnWindowsShare(const QString &path)
{
    struct statfs disk;
    return !statfs(QFile::encodeName(path).constData(), &disk) && (quint32(disk.f_type) == CIFS_SUPER_MAGIC || quint32(disk.f_type) == SMB2_SUPER_MAGIC);
}

bool moveOver(const QString &file, const QString &old)
{
    const QByteArray from = QFile::encodeName(file), to = QFile::encodeName(old);
    for (int more = isOnWindowsShare(file) ? 20 : 0; std::rename(from.constData(), to.constData()) != 0; --more) {
        if (!more)
            return false;
        QThread::msleep(10);
    }
    return true;
}

static void syncWith(int (*flush)(int), const QString &path)
{
    const int file = open(QFile::encodeName(path).constData(), O_RDONLY | O_CLOEXEC);
    const int error = file < 0 || flush(file) != 0 ? errno : 0;
    if (file >= 0)
        close(file);
    if (error && error != EINVAL) // not every disk can do it
        throw Exception(tr("Error writing to file %1. %2").arg(path, qt_error_string(error)));
}

void syncToDisk(const QString &path)
{
    syncWith(fsync, path);
}

void syncFileSystem(const QString &path)
{
    syncWith(syncfs, path);
}

} // namespace platform
