// The state of the session, and who hears of what.
#include "Sessionport/Transport.h"
#include "core/Corebase.h"
#include "framework/contracts/Session.h"
#include "platform/objects/Text.h"
#include "platform/threads/Messages.h"
#include "zqBase/OnlineService.h"
#include "zqUtils/CommaText.h"
#include <QDeadlineTimer>
#include <list>

namespace Sessionport {
namespace {

using namespace zqVaxoCtrls;
using namespace std::chrono_literals;
using Sessionxml::TAnswer;
using Sink = Ref<ISessionportEvents>;

// Gives a locally made answer the same lines as one from the service, so pass() and the sinks
// treat both alike.
TAnswer ownAnswer(int status, const QString &message, const QStringList &more = {})
{
    return QStringList{"SessionStatus=" + QString::number(status), "SessionMessage=" + message} + more;
}

// A missing sink is skipped. Whatever a sink throws becomes an ESessionError with ssClientError,
// so callers of a command meet one type of exception for it.
void raise(const Sink &sink, const std::function<void(ISessionportEvents &)> &event)
{
    try {
        if (sink)
            event(*sink);
    } catch (...) {
        throw ESessionError(ssClientError, tr("Client-side exception \"%1\". Please retry your operation later. In case it fails again, "
                                              "contact Sorvane Support Team.").arg(platform::currentExceptionText()));
    }
}

// Runs commands, possibly several at once on different threads, and keeps what they share: the
// log-on state, the lock, the running commands and the connected sinks, all under m_mutex. The
// mutex isn't recursive and sinks may call back into this class, so events are raised only after
// it has been released. Communicate() drives a command: it asks for a log-on where needed, then
// lets pass() get an answer, update the state and tell the sinks, up to three times.
class TSessionportMain : public core::TBaseManager<ISessionport, ISessionportConnections>
{
public:
    void OpenSession(const QString &user, const QString &password, const Sink &sink) override
    {
        Communicate("open", Sessionxml::TParams().Add("user", user).Add("password", password), sink, true);
    }
    void CloseSession(const Sink &sink) override
    {
        Communicate("close", {}, sink, false);
        // pass() ends the session only when the answer says done; this also ends it after an
        // answer that refuses or cancels the command.
        setLogged(false);
    }
    void Communicate(const QString &command, const QString &data, const Sink &sink, bool secure) override;

    void Abort(const Sink &sink) override
    {
        // Communicate() takes its command off the list under this mutex before the object dies, so
        // the pointers are good here. Only the event is set; the command itself ends later, on its
        // own thread.
        const std::lock_guard lock(m_mutex);
        for (TWorksItem *work : m_works) {
            if (work->sink == sink)
                work->aborted.set();
        }
    }
    bool Logged() const override { return state().logged; }
    bool Locked() const override { return state().lock.has_value(); }
    void Connect(const Sink &sink) override
    {
        const std::lock_guard lock(m_mutex);
        // Drops sinks that are gone, and this one if it is already there, so connecting twice
        // doesn't bring each event twice.
        m_connected.removeIf([&](const auto &other) { return other.expired() || other.lock() == sink; });
        m_connected.append(sink);
    }

private:
    struct Lock
    {
        QString message;
        int minutes = 0;
    };
    struct State
    {
        bool logged = false;
        int logOns = 0; // tells one session from the next
        std::optional<Lock> lock;
    };
    // Lives on the stack of Communicate(); m_works only points to it.
    struct TWorksItem // a running command
    {
        TRequest request;
        Sink sink;
        bool offline = false, needsSession = false;
        const platform::ThreadId thread = platform::currentThreadId();
        platform::Event aborted{platform::Event::Manual};
        bool opening = false; // it logs on, or has asked for that; under the mutex
    };

    State state() const
    {
        const std::lock_guard lock(m_mutex);
        return m_state;
    }
    void setLogged(bool logged)
    {
        const std::lock_guard lock(m_mutex);
        m_state.logged = logged;
        // Adds 1 for a log-on and 0 for a log-off, so the number changes only when a new session
        // begins.
        m_state.logOns += logged;
    }
    void setLock(const std::optional<Lock> &value)
    {
        const std::lock_guard lock(m_mutex);
        m_state.lock = value;
    }
    void setOpening(TWorksItem &work, bool opening)
    {
        const std::lock_guard lock(m_mutex);
        work.opening = opening;
    }
    QList<Sink> connected() const;
    void tellAll(const std::function<void(ISessionportEvents &)> &event) const;
    void waitForOthersLogOn(TWorksItem &work);
    void askForLogOn(TWorksItem &work, const QString &command);
    void refuseWithoutSession(TWorksItem &work);
    TAnswer answerTo(TWorksItem &work);
    bool pass(TWorksItem &work, bool last);

    TTransport m_transport;
    mutable std::mutex m_mutex;
    State m_state;
    std::list<TWorksItem *> m_works;
    QList<std::weak_ptr<ISessionportEvents>> m_connected;
};

QList<Sink> TSessionportMain::connected() const
{
    // The strong references keep the sinks alive while tellAll() calls them without the mutex.
    QList<Sink> living;
    const std::lock_guard lock(m_mutex);
    for (const auto &each : m_connected) {
        if (Sink sink = each.lock())
            living += sink;
    }
    return living;
}

void TSessionportMain::tellAll(const std::function<void(ISessionportEvents &)> &event) const
{
    for (const Sink &sink : connected())
        raise(sink, event);
}

// Ends with this command as the one that opens. Nobody waits for a command further down on its own stack, nor the main thread
// for a worker that has asked it to log on.
void TSessionportMain::waitForOthersLogOn(TWorksItem &work)
{
    const auto isAwaited = [&](const TWorksItem *other) {
        return other->opening && other->thread != work.thread && (other->request.command == u"open" || !platform::isMainThread());
    };
    // Looks again every 20 ms, with the mutex released between turns. After 120 seconds the
    // command stops waiting and takes the log-on upon itself; an abort ends the loop without that.
    for (const QDeadlineTimer limit(120s); !work.aborted.isSet(); platform::waitFor(work.aborted, 20ms)) {
        const std::lock_guard lock(m_mutex);
        // Test and claim happen under one lock, so of two waiting commands only one gets to ask.
        // The other sees its flag and waits until it is cleared, then usually finds the session
        // open.
        work.opening = m_state.logged || limit.hasExpired() || std::none_of(m_works.begin(), m_works.end(), isAwaited);
        if (work.opening)
            return;
    }
}

void TSessionportMain::askForLogOn(TWorksItem &work, const QString &command)
{
    waitForOthersLogOn(work);
    // Asked again, because another command may have logged on during the wait. A sink has to open
    // the session before it returns from SessionClosed: afterwards refuseWithoutSession() finds it
    // open or gives up.
    if (!Logged() && !work.aborted.isSet())
        tellAll([&](auto &sink) { sink.SessionClosed(command, work.request.unattended); });
    setOpening(work, false);
}

void TSessionportMain::refuseWithoutSession(TWorksItem &work)
{
    // A locked service and an aborted command go on without a session, since answerTo() has
    // answers of its own for them.
    if (!work.needsSession || Logged() || Locked() || work.aborted.isSet())
        return;
    raise(work.sink, [&](auto &sink) { sink.CommandAborted(work.request.command, ownAnswer(ssRefused, tr("Request refused")).Lines()); });
    if (work.request.unattended)
        throw ESessionError(ssRejected, tr("Sorvane could not log on to the Datacenter by itself. Log on with \"Remember my password\" checked."));
    throw ESessionError(ssAborted, tr("Operation Aborted"));
}

TAnswer TSessionportMain::answerTo(TWorksItem &work)
{
    // Comes first, so while the lock stands no command reaches the service, and offline ones get
    // this answer too.
    if (const auto lock = state().lock)
        return ownAnswer(ssLocked, lock->message, {"SessionSleep=" + QString::number(lock->minutes)});
    if (work.offline) {
        // An offline command carries its answer in its data. The command is then renamed to what
        // the answer confirms, and OriginalCommad keeps the former name; with
        // "CommandConfirm=open" and a status of done, pass() treats it as a log-on.
        const TAnswer answer(zqUtils::SplitCommaText(work.request.data) << "OriginalCommad=" + work.request.command);
        work.request.command = answer.Value("CommandConfirm");
        return answer;
    }
    return m_transport.Send(work.request, work.aborted).value_or(ownAnswer(ssCanceled, tr("Request canceled by user")));
}

// True: once more.
bool TSessionportMain::pass(TWorksItem &work, bool last)
{
    // Must be read before the command goes out, to tell later whether the session it ran in is
    // still the current one.
    const int session = state().logOns;
    const TAnswer answer = answerTo(work);
    const QString &name = work.request.command;
    const bool opens = name == u"open", closes = name == u"close";
    // Transport refuses answers without a status, so the default matters for offline answers only.
    const int status = answer.Number("SessionStatus").value_or(ssDone);
    const QString message = QString::fromUtf8(Sessionxml::WithoutSecrets(answer.Value("SessionMessage").toUtf8()));
    // These four throw before a sink hears of the answer. An offline answer with one of them goes
    // to the sink as aborted instead, while 2000 to 2999 throw in either case.
    const bool failure = status == ssServiceError || status == ssRejected || status == ssSilentError || status == ssGeneralError;
    if ((failure && !work.offline) || (status >= 2000 && status <= 2999))
        throw ESessionError(status, !message.isEmpty() ? message : tr("The Datacenter reports error %1.").arg(status));

    if (status == ssServiceLocked) {
        setLock(Lock{message, answer.Number("SessionSleep").value_or(0)});
        setLogged(false);
        // A command that is itself logging on doesn't ask for another log-on.
        if (!opens)
            tellAll([&](auto &sink) { sink.SessionClosed(name, work.request.unattended); });
        return true; // which meets the lock
    }
    const bool done = status == ssDone || status == ssDataChanged || status == ssDoneToo;
    // The state changes before any event, so a sink that asks Logged() gets the new value.
    if (done && (opens || closes))
        setLogged(opens);
    // If the command left with logOns at 3 and another has since made it 4, the refusal concerns
    // the old session and the new one stays.
    if (status == ssSessionClosed && session == state().logOns) // else somebody has logged on since
        setLogged(false);
    // Cleared before the sinks are called, so that other commands needn't wait for a handler that
    // takes long.
    setOpening(work, false);
    raise(work.sink, [&](auto &sink) { done ? sink.CommandComplete(name, answer.Lines()) : sink.CommandAborted(name, answer.Lines()); });

    if (status == ssWrongUser)
        raise(work.sink, &ISessionportEvents::WrongUser);
    else if (status == ssWrongLogin)
        raise(work.sink, &ISessionportEvents::WrongLogin);
    else if (status == ssSessionClosed)
        askForLogOn(work, answer.Value("CommandConfirm").isEmpty() ? name : answer.Value("CommandConfirm"));
    else if (status == ssDataChanged)
        tellAll([&](auto &sink) { sink.DataChanged(answer.Value("ServerMessage")); });
    if (done && (opens || closes))
        tellAll(opens ? &ISessionportEvents::Login : &ISessionportEvents::Logoff);
    // Only the first pass can be repeated for a closed session, so a service that keeps closing it
    // can't hold the command in a loop.
    return status == ssSessionClosed && !last && !opens && !closes && !work.offline;
}

void TSessionportMain::Communicate(const QString &command, const QString &data, const Sink &sink, bool secure)
{
    // "get/POST/NOSES" gives the name "get" and the switches "/POST/NOSES", whose order and case
    // don't matter.
    const QString name = command.section(u'/', 0, 0).trimmed(), switches = command.mid(name.size());
    const auto has = [&](QStringView wanted) { return switches.contains(wanted, Qt::CaseInsensitive); };
    const bool broadcast = name == u"vs:broadcast";
    if (name == u"vs:lock")
        setLock(Lock{data});
    else if (name == u"vs:unlock")
        setLock({});
    else if (name == u"vs:close")
        setLogged(false);
    // The other vs: commands only change the state here and reach neither the service nor a sink.
    if (name.startsWith(u"vs:") && !broadcast)
        return;

    // A broadcast goes to the first connected sink still alive, or to the caller's when there is
    // none.
    TWorksItem work{.request = {name, data, has(u"/POST"), secure, has(u"/UNATTENDED")},
                    .sink = broadcast ? connected().value(0, sink) : sink, .offline = broadcast || has(u"/OFFLINE")};
    if (!work.offline && !zqBase::HasOnlineService())
        throw ESessionError(ssNoConnection, tr("This edition of Sorvane has no online service."));
    // Needs no mutex yet, as no other thread sees the command before it is on the list.
    work.opening = name == u"open";
    work.needsSession = !work.offline && !work.opening && !has(u"/NOSES");
    work.request.secure |= name != u"nop"; // which only asks whether the service answers
    {
        const std::lock_guard lock(m_mutex);
        m_works.push_back(&work);
    }
    // Declared after work, so it runs first and the list never keeps a pointer to a dead command,
    // even after an exception.
    const auto remove = qScopeGuard([&] {
        const std::lock_guard lock(m_mutex);
        m_works.remove(&work);
    });
    // Comes before the log-on, so a command whose sink has already stopped doesn't ask the user
    // for one.
    if (sink && sink->IsStopped())
        work.aborted.set();

    if (work.needsSession && !Logged())
        askForLogOn(work, name);
    // The third is for a service that locks itself at the second.
    for (int passes = 1; passes <= 3; ++passes) {
        // Repeated for each pass, because the log-on asked for in the pass before may have failed.
        refuseWithoutSession(work);
        if (!pass(work, passes > 1))
            break;
    }
}

} // namespace
} // namespace Sessionport

// C linkage keeps the name plain, so it can be looked up by name. Each call makes a separate
// manager with its own session state and cookies.
extern "C" Ref<IInterface> CreateManager()
{
    return std::make_shared<Sessionport::TSessionportMain>();
}
