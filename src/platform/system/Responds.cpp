#include "platform/system/Responds.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/threads/Sync.h"
#include <QDir>
#include <QHash>
#include <QSettings>
#include <QStandardPaths>
#include <QThread>
#include <QUrl>
#include <filesystem>
#include <mntent.h>
#include <mutex>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <sys/sysmacros.h>
#include <thread>

using namespace std::chrono_literals;

namespace platform {

std::atomic<std::chrono::milliseconds> longestPatience = std::chrono::milliseconds::max();

namespace {

using Clock = std::chrono::steady_clock;

// The system's answer can't be given up: a thread of its own may wait on. Who asks meanwhile takes part in the same question, so that the
// user waits once for a share that is away.
struct Question
{
    Event answered{Event::Manual};
    const Clock::time_point asked = Clock::now();
    QString reached; // the part of the path that the system is at
    std::atomic<bool> isAway = false;
};

std::mutex guard; // of the next two, which a thread may need after the program's last function
auto &open = *new QHash<QString, std::shared_ptr<Question>>;
auto &lastFolder = *new std::pair<QString, Clock::time_point>; // that has answered

bool isMountPoint(const QByteArray &folder, const char *table)
{
    bool isListed = false;
    if (FILE *file = setmntent(table, "re")) {
        mntent entry;
        for (char text[8192]; !isListed && getmntent_r(file, &entry, text, sizeof text);)
            isListed = folder == entry.mnt_dir;
        endmntent(file);
    }
    return isListed;
}

// It leaves an empty folder. What is written there would be hidden once the disk is back.
bool lacksItsDisk(const QString &folder)
{
    std::error_code error;
    if (!std::filesystem::is_empty(folder.toStdString(), error) || error) // which asks for names alone: a link in it may lead to a silent share
        return false;
    const QByteArray name = QFile::encodeName(QFileInfo(folder).canonicalFilePath());
    return isMountPoint(name, "/etc/fstab") && !isMountPoint(name, "/proc/self/mounts");
}

void touch(const QString &path, const std::shared_ptr<Question> &question)
{
    bool isFolder = false;
    QString last{u'/'};
    for (qsizetype end = 0; end >= 0;) {
        end = path.indexOf(u'/', end + 1);
        const QString part = path.left(end);
        std::unique_lock lock(guard);
        question->reached = part;
        lock.unlock();
        struct stat state;
        isFolder = !lstat((QFile::encodeName(part) + '/').constData(), &state); // without the slash a share that mounts itself isn't asked
        if (isFolder)
            last = part + u'/';
    }
    struct statfs room;
    statfs(QFile::encodeName(last).constData(), &room); // asks the server; what was known of its folders may come from memory for a minute
    question->isAway = lacksItsDisk(last);
    const std::lock_guard lock(guard);
    open.remove(path);
    if (isFolder && !question->isAway)
        lastFolder = {path, Clock::now()};
    question->answered.set();
}

std::shared_ptr<Question> questionAbout(const QString &path)
{
    if (const auto same = open.value(path))
        return same;
    for (const auto &other : std::as_const(open)) {
        if ((path + u'/').startsWith(other->reached + u'/') && Clock::now() - other->asked > 1s) // whoever wants to the path is held there
            return other;
    }
    return {};
}

} // namespace

bool responds(const QString &path, std::chrono::milliseconds patience)
{
    std::unique_lock lock(guard);
    std::shared_ptr<Question> question = questionAbout(path);
    if (!question && path == lastFolder.first && Clock::now() - lastFolder.second < 100ms) // work on many pages asks for each
        return true;
    if (!question) {
        question = std::make_shared<Question>();
        std::thread(touch, path, question).detach();
        open[path] = question;
    }
    lock.unlock();
    const auto left = question->asked + std::min(patience, longestPatience.load()) - Clock::now();
    return waitFor(question->answered, std::max(0ms, std::chrono::duration_cast<std::chrono::milliseconds>(left)), Serve::Nothing) && !question->isAway;
}

QString noAnswer(const QString &path)
{
    return tr("%1 doesn't answer. The computer or disk that has it may be switched off.").arg(path);
}

void requireAnswer(const QString &path, std::chrono::milliseconds patience)
{
    if (!responds(path, patience))
        throw Exception(noAnswer(path));
}

QString dialogStart(const QString &path)
{
    const QUrl last(QSettings(QSettings::UserScope, QStringLiteral("QtProject")).value(QStringLiteral("FileDialog/lastVisited")).toString());
    return responds(path.isEmpty() ? last.toLocalFile() : path) ? path : QDir::homePath();
}

QString documentsStart()
{
    const QString folder = QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation);
    return responds(folder) && QFileInfo(folder).isDir() ? folder : QDir::homePath();
}

static bool isShareAway()
{
    QStringList shares;
    if (FILE *file = setmntent("/proc/self/mounts", "re")) {
        mntent entry;
        for (char text[8192]; getmntent_r(file, &entry, text, sizeof text);) {
            const QByteArrayView server = entry.mnt_fsname; // "nas:/music", "//nas/music"
            if (server.contains(':') || server.startsWith("//"))
                shares += QFile::decodeName(entry.mnt_dir);
        }
        endmntent(file);
    }
    return std::ranges::any_of(shares, [](const QString &share) { return !responds(share, 300ms); });
}

void leaveHeldReader(QObject *model)
{
    if (!isShareAway())
        return;
    model->setParent(nullptr);
    model->moveToThread(new QThread); // which never runs: what the reader still tells would reach a dialog that has gone
}

bool isOnDisk(const QString &path)
{
    struct stat state;
    return !stat(QFile::encodeName(path).constData(), &state) && major(state.st_dev) != 0;
}

} // namespace platform
