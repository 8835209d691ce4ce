#include "platform/network/ProxyScript.h"
#include "platform/network/Http.h"
#include "platform/threads/StoppableWait.h"
#include <QCoreApplication>
#include <QFile>
#include <QStringBuilder>
#include <QUrl>
#include <csignal>
#include <map>
#include <mutex>
#include <poll.h>
#include <resolv.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace platform {

namespace {

using Clock = std::chrono::steady_clock;
using Question = std::function<bool()>;

// A child process that has the script and answers one question after the other.
class ScriptProcess
{
public:
    explicit ScriptProcess(const QByteArray &script)
    {
        int sockets[2];
        if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, sockets))
            return;
        const QByteArray program = QFile::encodeName(QCoreApplication::applicationDirPath() + QStringLiteral("/proxyscript"));
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_adddup2(&actions, sockets[1], STDIN_FILENO);
        char *const arguments[] = {const_cast<char *>(program.constData()), nullptr};
        if (posix_spawn(&m_process, program.constData(), &actions, nullptr, arguments, environ))
            m_process = 0;
        posix_spawn_file_actions_destroy(&actions);
        close(sockets[1]);
        m_socket = sockets[0];
        send(QByteArray::number(script.size()) + '\n' + script);
    }
    ~ScriptProcess()
    {
        close(m_socket);
        if (m_process) {
            kill(m_process, SIGKILL);
            waitpid(m_process, nullptr, 0);
        }
    }
    ScriptProcess(const ScriptProcess &) = delete;

    std::optional<QString> ask(const QString &url, const QString &host, const Question &stopped) // none: it is dead, or its time is over
    {
        QByteArray answer;
        Descriptor readable(m_socket, POLLIN);
        const QDeadlineTimer end(std::chrono::seconds(20));
        if (!m_process || !send((url + u'\n' + host + u'\n').toUtf8()))
            return {};
        while (!answer.endsWith('\n')) {
            char bytes[4096];
            if (!waitUnlessStopped(readable, stopped, end))
                return {};
            const ssize_t length = recv(m_socket, bytes, sizeof bytes, 0);
            if (length <= 0)
                return {};
            answer.append(bytes, length);
        }
        return QString::fromUtf8(answer.chopped(1));
    }

    bool hasEnded() const
    {
        pollfd connection{m_socket, 0, 0};
        return poll(&connection, 1, 0) > 0;
    }

private:
    bool send(const QByteArray &bytes)
    {
        qsizetype done = 0;
        for (ssize_t length = 1; done < bytes.size() && length > 0; done += length)
            length = ::send(m_socket, bytes.constData() + done, bytes.size() - done, MSG_NOSIGNAL);
        return done == bytes.size();
    }

    int m_socket = -1;
    pid_t m_process = 0;
};

QByteArray load(const QString &address, bool askLogin)
{
    if (address.isEmpty())
        return {};
    if (address.startsWith(u"file:")) {
        QFile file(QUrl(address).toLocalFile());
        return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    }
    try {
        const HttpAnswer answer = fetch({.url = address, .total = std::chrono::seconds(60), .maxBody = 1 << 20, .askLogin = askLogin});
        return answer.outcome == HttpOutcome::Answered && answer.status == 200 ? answer.body : QByteArray();
    } catch (...) {
        return {};
    }
}

// Asks this computer's own domain only: further up somebody else could answer.
QString detectedAddress()
{
    struct __res_state state{};
    if (res_ninit(&state))
        return {};
    const QString domain = QString::fromLatin1(state.defdname);
    res_nclose(&state);
    return domain.isEmpty() ? QString() : u"http://wpad." % domain % u"/wpad.dat";
}

struct LoadedScript
{
    Event ready{Event::Manual};
    QByteArray text;
    Clock::time_point again; // when it may be loaded anew, if there was none
    std::mutex mutex;
    std::vector<std::unique_ptr<ScriptProcess>> idle;

    bool isThere() const { return text.contains("FindProxyForURL"); }
    void load(const Connection &connection, bool askLogin)
    {
        const Clock::time_point start = Clock::now();
        if (connection.detect)
            text = platform::load(detectedAddress(), askLogin);
        if (connection.useScript && !isThere())
            text = platform::load(connection.script, askLogin);
        again = Clock::now() + std::max<Clock::duration>(std::chrono::minutes(1), 10 * (Clock::now() - start));
        ready.set();
    }
};

// The first question in a network loads it: a laptop comes home from the office, where there was a proxy. If there was none, a later one
// tries again, since the network may not have stood yet. On a thread of its own, since a wait may be nested in another's. Who may not ask
// for a log-in loads his own, and so never waits for a password window.
std::shared_ptr<LoadedScript> scriptOf(const Connection &connection, bool askLogin)
{
    static std::mutex mutex;
    static std::map<std::tuple<QString, bool, QString, bool>, std::shared_ptr<LoadedScript>> scripts;
    const std::lock_guard lock(mutex);
    std::shared_ptr<LoadedScript> &script = scripts[{detectedAddress(), connection.detect, connection.useScript ? connection.script : QString(), askLogin}];
    if (!script || (script->ready.isSet() && !script->isThere() && Clock::now() >= script->again)) {
        const auto fresh = std::make_shared<LoadedScript>();
        std::thread([=] { fresh->load(connection, askLogin); }).detach(); // may fail, and then nobody would get it ready
        script = fresh;
    }
    return script;
}

} // namespace

std::optional<QString> askProxyScript(const Connection &connection, const QString &url, const QString &host, const Question &stopped, bool askLogin)
{
    const std::shared_ptr<LoadedScript> script = scriptOf(connection, askLogin);
    if (!waitUnlessStopped(script->ready, stopped) || !script->isThere())
        return {};

    std::unique_ptr<ScriptProcess> process;
    std::unique_lock lock(script->mutex);
    std::erase_if(script->idle, [](const auto &each) { return each->hasEnded(); }); // killed for want of memory
    if (!script->idle.empty()) {
        process = std::move(script->idle.back());
        script->idle.pop_back();
    }
    lock.unlock();
    if (!process)
        process = std::make_unique<ScriptProcess>(script->text);
    const std::optional<QString> answer = process->ask(url, host, stopped);
    lock.lock();
    if (answer && script->idle.size() < 4)
        script->idle.push_back(std::move(process));
    return answer.value_or(QStringLiteral("DIRECT"));
}

} // namespace platform
