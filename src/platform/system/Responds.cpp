#include "platform/system/Responds.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/threads/Sync.h"
#include <QFile>
#include <QHash>
#include <mutex>
#include <sys/stat.h>
#include <thread>

using namespace std::chrono_literals;

namespace platform {

std::atomic<std::chrono::milliseconds> longestPatience = std::chrono::milliseconds::max();

bool responds(const QString &path, std::chrono::milliseconds patience)
{
    // The system's answer can't be given up: a thread of its own may wait on. Who asks meanwhile takes part in the same question, so
    // that the user waits once for a share that is away.
    using Clock = std::chrono::steady_clock;
    struct Question
    {
        Event answered{Event::Manual};
        const Clock::time_point asked = Clock::now();
        QString reached; // the part of the path that the system is at
    };
    static std::mutex guard;
    static auto &open = *new QHash<QString, std::shared_ptr<Question>>; // a thread may outlive the program's last function
    std::unique_lock lock(guard);
    std::shared_ptr<Question> question = open.value(path);
    for (const auto &asked : std::as_const(open)) {
        if (!question && (path + u'/').startsWith(asked->reached + u'/') && Clock::now() - asked->asked > 1s) // whoever wants to the path is held there
            question = asked;
    }
    if (!question) {
        question = std::make_shared<Question>();
        std::thread([path, question] {
            for (qsizetype end = 0; end >= 0;) {
                end = path.indexOf(u'/', end + 1);
                const QString part = path.left(end);
                std::unique_lock lock(guard);
                question->reached = part;
                lock.unlock();
                struct stat state;
                std::ignore = lstat((QFile::encodeName(part) + '/').constData(), &state); // without the slash a share that mounts itself isn't asked
            }
            const std::lock_guard lock(guard);
            open.remove(path);
            question->answered.set();
        }).detach();
        open[path] = question;
    }
    lock.unlock();
    const auto left = question->asked + std::min(patience, longestPatience.load()) - Clock::now();
    return waitFor(question->answered, std::max(0ms, std::chrono::duration_cast<std::chrono::milliseconds>(left)), Serve::Nothing);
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

} // namespace platform
