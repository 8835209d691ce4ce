#include "platform/database/EngineLocks.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include <QDir>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <dlfcn.h>
#include <fcntl.h>
#include <link.h>
#include <mutex>
#include <pthread.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>
#include <unordered_map>
#include <utility>

namespace platform {

namespace {

// The engine looks for dead processes and repairs their half-done changes each time it has got such a mutex.
int recovered(pthread_mutex_t *mutex, int result)
{
    return result == EOWNERDEAD ? pthread_mutex_consistent(mutex) : result;
}

int setShared(pthread_mutexattr_t *attributes, int shared)
{
    if (shared == PTHREAD_PROCESS_SHARED)
        pthread_mutexattr_setrobust(attributes, PTHREAD_MUTEX_ROBUST);
    return pthread_mutexattr_setpshared(attributes, shared);
}

int lock(pthread_mutex_t *mutex)
{
    return recovered(mutex, pthread_mutex_lock(mutex));
}

int tryLock(pthread_mutex_t *mutex)
{
    return recovered(mutex, pthread_mutex_trylock(mutex));
}

int wait(pthread_cond_t *condition, pthread_mutex_t *mutex)
{
    return recovered(mutex, pthread_cond_wait(condition, mutex));
}

int timedWait(pthread_cond_t *condition, pthread_mutex_t *mutex, const timespec *until)
{
    return recovered(mutex, pthread_cond_timedwait(condition, mutex, until));
}

// After opening a lock file the engine asks for its status again and again while errno tells of an interruption, also of an
// earlier one.
int status(int file, struct stat64 *found)
{
    errno = 0;
    return fstat64(file, found);
}

void replaceCalls(void *library);

// The engine and its library of character sets try hundreds of version numbers for the Unicode library, which Qt has loaded already.
void *openLibrary(const char *name, int flags)
{
    struct Search { const char *wanted; bool anyLoaded, found; } search{basename(name), false, false};
    if (std::strncmp(search.wanted, "libicu", 6) == 0) {
        dl_iterate_phdr([](dl_phdr_info *library, size_t, void *data) {
            Search &search = *static_cast<Search *>(data);
            const char *loaded = basename(library->dlpi_name);
            search.anyLoaded |= std::strncmp(loaded, "libicu", 6) == 0;
            search.found |= std::strcmp(loaded, search.wanted) == 0;
            return 0;
        }, &search);
        if (search.anyLoaded && !search.found)
            return nullptr;
    }
    void *const opened = dlopen(name, flags);
    if (opened && std::strcmp(search.wanted, "libfbintl.so") == 0)
        replaceCalls(opened);
    return opened;
}

// To make a database, as a restore does, the engine asks every process of the user that has made one to forget whom it lets in there, and
// waits for each, up to a second or as long as it is stopped. Nobody has such rules here, so each process has a list of its own.
int openFile(const char *path, int flags, mode_t mode)
{
    constexpr const char *list = "fb_user_mapping";
    return std::strcmp(basename(path), list) == 0 ? memfd_create(list, MFD_CLOEXEC) : open(path, flags, mode);
}

// Started by root, the engine gives each of its lock files to the user and group "firebird". They are the starter's alone, and the
// search for that name takes longer than opening the database.
const void *nobody(const char *)
{
    return nullptr;
}

// It opens a database that it makes, as each restore and each optimisation does, to the user's whole group. Where a disk knows no rights,
// it would make none.
int setMode(const char *path, mode_t mode)
{
    return chmod(path, mode & S_IRWXU) && errno != EPERM ? -1 : 0;
}

int setModeOfOpen(int file, mode_t mode)
{
    return fchmod(file, mode & S_IRWXU) && errno != EPERM ? -1 : 0;
}

thread_local int openedFile = -1;

// It locks each database that it opens, and a Windows server would then let nobody write there, itself included. The host's lock keeps
// other computers out.
int lockFile(int file, int operation)
{
    if (operation == (LOCK_SH | LOCK_NB)) // its own files it locks otherwise
        openedFile = file;
    return isOnWindowsShare(QStringLiteral("/proc/self/fd/%1").arg(file)) ? 0 : flock(file, operation);
}

// It would end its work at these signals by itself, beside the program.
int setAction(int signal, const struct sigaction *action, struct sigaction *before)
{
    return sigaction(signal, signal == SIGINT || signal == SIGTERM ? nullptr : action, before);
}

bool isFull(int error)
{
    return error == ENOSPC || error == EDQUOT || error == EFBIG;
}

thread_local bool writeFailed = false;
thread_local bool reserveLost = false;

ssize_t writeAt(int file, const void *bytes, size_t size, off_t place)
{
    const ssize_t written = pwrite(file, bytes, size, place);
    if (written < 0)
        writeFailed = true;
    return written;
}

bool hasRoom(int file, off_t end, off_t size)
{
    return fallocate(file, FALLOC_FL_KEEP_SIZE, end, size) == 0 || !isFull(errno);
}

// Where a changed page has to leave the engine's memory and finds no room on the disk, the page that should have taken its place can't be
// had any more, and who needs it, if only to roll back, tries for ever. So each database that grows has some room in reserve. After a
// refusal the engine asks for less.
int makeRoom(int file, int mode, off_t place, off_t size)
{
    const int result = fallocate(file, mode, place, size), error = errno;
    reserveLost = (result != 0 && isFull(error)) || !hasRoom(file, place + size, databaseReserve);
    errno = error;
    return result;
}

// The engine takes fresh memory from the system for each connection and gives all of it back: more than half of the time that opening
// and closing a database takes. Some of it is kept for the next one. What it shares with other processes goes the usual way.
struct KeptMemory
{
    static constexpr size_t Most = 32 << 20;
    std::mutex mutex;
    std::unordered_map<void *, size_t> inUse;
    std::unordered_multimap<size_t, void *> free;
    size_t size = 0; // of what is free
};
KeptMemory &memory = *new KeptMemory; // the engine ends after us

void *takeMemory(void *wanted, size_t size, int protection, int flags, int file, off_t offset)
{
    // Its lock files have holes, and the first write into one that a full disk can't fill would kill the program. Each page in memory may
    // need a lock, but in the monitors' files a connection leaves only a line.
    constexpr size_t lines = 256 << 10;
    const auto isMonitor = [=] { return QFile::symLinkTarget(QStringLiteral("/proc/self/fd/%1").arg(file)).contains(u"_monitor_"); };
    if (flags & MAP_SHARED && file >= 0 && fallocate(file, 0, offset, off_t(isMonitor() ? std::min(size, lines) : size)) != 0
        && isFull(errno))
        return MAP_FAILED;
    if (!(flags & MAP_ANONYMOUS) || wanted)
        return mmap(wanted, size, protection, flags, file, offset);
    const std::lock_guard lock(memory.mutex);
    void *block;
    if (const auto kept = memory.free.find(size); kept != memory.free.end()) {
        block = kept->second;
        memory.free.erase(kept);
        memory.size -= size;
    } else if (block = mmap(nullptr, size, protection, flags, file, offset); block == MAP_FAILED) {
        return block;
    }
    memory.inUse[block] = size;
    return block;
}

int giveMemoryBack(void *block, size_t size)
{
    const std::lock_guard lock(memory.mutex);
    const auto used = memory.inUse.find(block);
    const bool isWhole = used != memory.inUse.end() && used->second == size;
    if (used != memory.inUse.end())
        memory.inUse.erase(used);
    if (!isWhole || memory.size + size > memory.Most)
        return munmap(block, size);
    memory.free.emplace(size, block);
    memory.size += size;
    return 0;
}

const struct
{
    const char *name;
    void *function;
} replacements[] = {
    {"dlopen", reinterpret_cast<void *>(&openLibrary)},
    {"pthread_mutexattr_setpshared", reinterpret_cast<void *>(&setShared)},
    {"pthread_mutex_lock", reinterpret_cast<void *>(&lock)},
    {"pthread_mutex_trylock", reinterpret_cast<void *>(&tryLock)},
    {"pthread_cond_wait", reinterpret_cast<void *>(&wait)},
    {"pthread_cond_timedwait", reinterpret_cast<void *>(&timedWait)},
    {"open64", reinterpret_cast<void *>(&openFile)},
    {"pwrite64", reinterpret_cast<void *>(&writeAt)},
    {"fallocate64", reinterpret_cast<void *>(&makeRoom)},
    {"fstat64", reinterpret_cast<void *>(&status)},
    {"chmod", reinterpret_cast<void *>(&setMode)},
    {"fchmod", reinterpret_cast<void *>(&setModeOfOpen)},
    {"flock", reinterpret_cast<void *>(&lockFile)},
    {"sigaction", reinterpret_cast<void *>(&setAction)},
    {"mmap64", reinterpret_cast<void *>(&takeMemory)},
    {"munmap", reinterpret_cast<void *>(&giveMemoryBack)},
    {"getpwnam", reinterpret_cast<void *>(&nobody)},
    {"getgrnam", reinterpret_cast<void *>(&nobody)},
};

void replaceCalls(void *opened)
{
    link_map *library = nullptr;
    dlinfo(opened, RTLD_DI_LINKMAP, &library);

    // The table through which the library calls functions of others.
    const ElfW(Sym) *symbols = nullptr;
    const char *names = nullptr;
    const ElfW(Rela) *calls = nullptr;
    size_t size = 0;
    for (const ElfW(Dyn) *entry = library->l_ld; entry->d_tag != DT_NULL; ++entry) {
        switch (entry->d_tag) {
        case DT_SYMTAB: symbols = reinterpret_cast<const ElfW(Sym) *>(entry->d_un.d_ptr); break;
        case DT_STRTAB: names = reinterpret_cast<const char *>(entry->d_un.d_ptr); break;
        case DT_JMPREL: calls = reinterpret_cast<const ElfW(Rela) *>(entry->d_un.d_ptr); break;
        case DT_PLTRELSZ: size = entry->d_un.d_val; break;
        }
    }
    const size_t page = size_t(sysconf(_SC_PAGESIZE));
    for (const ElfW(Rela) *call = calls; call != calls + size / sizeof *calls; ++call) {
        const char *name = names + symbols[call->r_info >> 32].st_name;
        for (const auto &replacement : replacements) {
            if (std::strcmp(name, replacement.name) != 0)
                continue;
            const size_t place = library->l_addr + call->r_offset;
            mprotect(reinterpret_cast<void *>(place / page * page), page, PROT_READ | PROT_WRITE);
            *reinterpret_cast<void **>(place) = replacement.function;
        }
    }
}

} // namespace

void freeLocksOfKilledProcesses()
{
    for (const char *name : {DATABASE_ENGINE, "libfbclient.so.2"}) {
        void *const library = dlopen(name, RTLD_NOW);
        if (!library)
            throw Exception(tr("Cannot load the database engine: %1").arg(QString::fromLocal8Bit(dlerror())));
        replaceCalls(library);
    }
}

bool hasFailedToWrite()
{
    return std::exchange(writeFailed, false);
}

bool hasLostReserve()
{
    return std::exchange(reserveLost, false);
}

int openedDatabase()
{
    return std::exchange(openedFile, -1);
}

bool makeReserve(int file, int size)
{
    struct stat now;
    rlimit largest;
    if (fstat(file, &now) != 0 || getrlimit(RLIMIT_FSIZE, &largest) != 0)
        return true;
    const off_t end = now.st_size + size;
    return rlim_t(end) <= largest.rlim_cur && (now.st_blocks * 512 >= end || hasRoom(file, now.st_size, size));
}

void removeLeftLockFiles(const QString &folder)
{
    const QDir files(folder);
    const auto opened = [&](const QString &name) {
        return open(QFile::encodeName(files.filePath(name)).constData(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    };
    // A process of the engine's has the first one locked while it opens another file, and shares the second one's lock until it ends.
    const QString starting = QStringLiteral("fb_init");
    const int first = opened(starting);
    if (flock(first, LOCK_EX) == 0) {
        const int running = opened(QStringLiteral("fb12_trace"));
        if (flock(running, LOCK_EX | LOCK_NB) == 0) {
            for (const QString &name : files.entryList({QStringLiteral("fb*")}, QDir::Files))
                if (name != starting)
                    QFile::remove(files.filePath(name));
        }
        close(running);
    }
    close(first);
}

} // namespace platform
