#include "zqBase/BaseThread.h"
#include "platform/objects/Exception.h"
#include <atomic>

namespace zqBase {

using platform::Event;

static qintptr nextHandle()
{
    static std::atomic<qintptr> last = 0;
    return ++last;
}

// Nobody is left on this thread to catch what a closing handler throws, so the main thread shows it.
static void attempt(const std::function<void()> &step)
{
    try {
        step();
    } catch (...) {
        TBaseThread::AsyncPost([error = std::current_exception()] { std::rethrow_exception(error); });
    }
}

TBaseThread::TBaseThread() : BrakeEvent(Event::Manual, true), m_handle(nextHandle()) {}

TBaseThread::TBaseThread(platform::ThreadId owner)
    : BrakeEvent(Event::Manual, true), m_handle(nextHandle()), m_owner(owner), m_once(true)
{
}

TBaseThread::~TBaseThread()
{
    if (GetSuspended())
        OnTerminate = {}; // its work ended long ago
    TBaseThread::TerminateAndWaitFor();
    if (m_thread.get_id() == std::this_thread::get_id())
        m_thread.detach();
    else if (m_thread.joinable())
        m_thread.join();
}

void TBaseThread::Start()
{
    const std::lock_guard lock(m_guard);
    if (m_terminated)
        return;
    BrakeEvent.reset();
    if (stopped()) {
        m_stopRequested = m_suspended = false;
        m_reportDue = true;
        m_resting.reset();
        if (m_thread.joinable())
            m_changed.notify_one();
        else
            m_thread = std::thread([this] { work(); });
    }
}

void TBaseThread::Stop()
{
    const std::lock_guard lock(m_guard);
    if (!stopped()) {
        m_terminated = StopMode == smTerminate;
        m_stopRequested = true;
    }
    BrakeEvent.set();
}

void TBaseThread::Terminate()
{
    const std::lock_guard lock(m_guard);
    m_terminated = true;
    if (m_thread.joinable() && !m_finished)
        m_resting.reset();
    m_changed.notify_one();
    BrakeEvent.set();
}

void TBaseThread::TerminateAndWaitFor()
{
    Terminate();
    WaitFor();
}

int TBaseThread::WaitFor(platform::Serve serve)
{
    if (m_thread.get_id() != std::this_thread::get_id())
        waitFor(m_resting, {}, serve);
    return ReturnValue;
}

bool TBaseThread::GetStopped() const
{
    const std::lock_guard lock(m_guard);
    return stopped();
}

bool TBaseThread::GetSuspended() const
{
    const std::lock_guard lock(m_guard);
    return m_suspended;
}

bool TBaseThread::GetFinished() const
{
    const std::lock_guard lock(m_guard);
    return m_finished;
}

void TBaseThread::Synchronize(const std::function<void()> &method)
{
    platform::callMain(method);
}

bool TBaseThread::SyncPost(std::function<void()> method, platform::Timeout timeout)
{
    return method && platform::callMainInTurn(std::move(method), timeout);
}

void TBaseThread::AsyncPost(std::function<void()> method)
{
    if (method)
        platform::postMain(std::move(method));
}

void TBaseThread::BeforeRun()
{
    if (OnBeforeRun)
        OnBeforeRun(*this);
}

void TBaseThread::Run()
{
    if (OnRun)
        OnRun(*this);
    if (m_once)
        Stop();
}

void TBaseThread::AfterRun()
{
    if (OnAfterRun)
        OnAfterRun(*this);
}

void TBaseThread::DoStopped()
{
    if (OnStopped)
        OnStopped(*this);
    if (m_owner)
        platform::postThreadMessage(m_owner, WM_JOBDONE, m_handle);
}

void TBaseThread::DoTerminate()
{
    if (OnTerminate)
        Synchronize([this] { OnTerminate(*this); });
}

void TBaseThread::runUntilStopped()
{
    try {
        BeforeRun();
        while (!GetStopped())
            Run();
    } catch (...) {
        AfterRun();
        throw;
    }
    AfterRun();
}

void TBaseThread::Execute()
{
    std::unique_lock lock(m_guard);
    while (!m_terminated) {
        if (!m_stopRequested) {
            lock.unlock();
            runUntilStopped();
            lock.lock();
        } else if (std::exchange(m_reportDue, false)) {
            lock.unlock();
            DoStopped();
            lock.lock();
        } else {
            m_suspended = true;
            m_resting.set();
            m_changed.wait(lock, [this] { return !m_suspended || m_terminated; });
        }
    }
}

void TBaseThread::work()
{
    try {
        Execute();
    } catch (...) {
        LastErrorMessage = platform::currentExceptionText();
        if (OnException)
            attempt([this] { OnException(*this, LastErrorMessage); });
        Stop();
        attempt([this] { DoStopped(); });
        Terminate();
    }
    {
        const std::lock_guard lock(m_guard);
        m_finished = true;
    }
    attempt([this] { DoTerminate(); });
    if (FreeOnTerminate)
        delete this;
    else
        m_resting.set();
}

} // namespace zqBase
