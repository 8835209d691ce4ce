/*
 * Wraps a lock on one far-off stretch of a file, held through the descriptor that the constructor
 * opens and the destructor closes. lock() and unlock() act on that descriptor, while isLocked()
 * asks through one of its own and so also notices a lock held within this process. The file's
 * contents are never touched, and the file stays when the lock goes.
 */
#include "platform/system/LockFile.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include <QFile>
#include <QFileInfo>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <thread>
#include <unistd.h>

namespace platform {

namespace {

// Locks of the open file, not of the process: two openings in one process exclude each other too. They lie beyond any contents, since
// Windows servers let nobody else read and write what is locked.
int control(int file, int command, short type)
{
    // The zeros matter: l_pid must be 0 for these locks, and a length of 0 reaches to the end,
    // however far the file grows.
    struct flock beyond = {};
    beyond.l_type = type;
    beyond.l_whence = SEEK_SET;
    beyond.l_start = off_t(1) << 40;
    int result;
    do
        result = fcntl(file, command, &beyond);
    while (result < 0 && errno == EINTR);
    // F_OFD_GETLK answers in l_type: F_UNLCK when nothing is in the way, otherwise the kind of
    // lock that is.
    return command == F_OFD_GETLK && result == 0 ? beyond.l_type : result;
}

} // namespace

LockFile::LockFile(const QString &path)
{
    const QString folder = QFileInfo(path).path();
    std::error_code failure;
    std::filesystem::create_directories(QFile::encodeName(folder).constData(), failure);
    if (failure)
        throw Exception(tr("Cannot create the folder %1: %2").arg(folder, QString::fromStdString(failure.message())));
    m_file = open(QFile::encodeName(path).constData(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    if (m_file < 0 && errno == EROFS)
        throw Exception(tr("The folder %1 lies on a disk that can only be read. Copy the folder to save what is in it.").arg(folder));
    if (m_file < 0)
        throw Exception(tr("Cannot open %1: %2").arg(path, QString::fromLocal8Bit(std::strerror(errno))));
}

LockFile::~LockFile()
{
    // Closing also frees a lock that is still held.
    close(m_file);
}

bool LockFile::lock(Timeout timeout)
{
    using namespace std::chrono;
    const auto end = steady_clock::now() + timeout.value_or(0ms);
    // Without a timeout the system itself waits, with no limit; with one, each call returns at
    // once and the loop does the waiting.
    while (control(m_file, timeout ? F_OFD_SETLK : F_OFD_SETLKW, F_WRLCK) != 0) {
        if (errno != EAGAIN && errno != EACCES) // some network drives have no locks
            throw Exception(tr("The disk allows no locks on files, and without them data would get lost:\n%1\n\n%2")
                                .arg(QFile::symLinkTarget(QStringLiteral("/proc/self/fd/%1").arg(m_file)), QString::fromLocal8Bit(std::strerror(errno))));
        const auto left = end - steady_clock::now();
        if (left <= 0ms)
            return false;
        // With 25 ms it tries at about 0, 10, 20 and 25 ms, then gives up; with 0 ms it tries
        // once.
        std::this_thread::sleep_for(std::min<steady_clock::duration>(left, 10ms));
    }
    return true;
}

void LockFile::unlock()
{
    control(m_file, F_OFD_SETLK, F_UNLCK);
}

bool LockFile::isLocked(const QString &path)
{
    // Without O_CREAT, so that asking doesn't make the file. One that can't be opened counts as
    // not locked.
    const int file = open(QFile::encodeName(path).constData(), O_RDWR | O_CLOEXEC);
    if (file < 0)
        return false;
    const int type = control(file, F_OFD_GETLK, F_WRLCK);
    close(file);
    return type >= 0 && type != F_UNLCK;
}

} // namespace platform
