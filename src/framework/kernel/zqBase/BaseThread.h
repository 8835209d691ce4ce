#pragma once
#include "platform/threads/Messages.h"
#include <condition_variable>
#include <mutex>
#include <thread>

namespace zqBase {

enum TThreadStopMode {
    smTerminate, // Stop() ends the thread
    smSuspend    // it parks until the next Start()
};

constexpr int WM_JOBDONE = 3000; // to the owner's thread: work is done or stopped; wParam: the thread's handle

// A worker: from Start() to Stop() it does BeforeRun, then Run again and again, then AfterRun; an exception ends it. Work that
// takes long asks GetStopped() or waits for BrakeEvent as well.
//
// A class that overrides a step calls TerminateAndWaitFor() in its destructor: the steps are gone when this one's runs.
class TBaseThread
{
public:
    TBaseThread();
    explicit TBaseThread(platform::ThreadId owner); // one Run for each Start(); then the owner gets WM_JOBDONE
    virtual ~TBaseThread();                         // ends it and waits
    TBaseThread(const TBaseThread &) = delete;
    TBaseThread &operator=(const TBaseThread &) = delete;

    void Start();
    void Stop();
    void Terminate();
    virtual void TerminateAndWaitFor();
    // Waits until it has ended or parks, serving its calls to the waiting thread; gives ReturnValue.
    int WaitFor(platform::Serve = platform::Serve::Calls);

    bool GetStopped() const; // or asked to
    bool GetSuspended() const; // parked, or never started
    bool GetFinished() const;
    qintptr GetHandle() const { return m_handle; }

    // Run on the main thread. The first two wait for it, and bring back what it throws. Waited posts run one after another, also
    // while one of them shows a dialog. False: timed out, it runs later; or there is nothing to run.
    static void Synchronize(const std::function<void()> &method);
    static bool SyncPost(std::function<void()> method, platform::Timeout = {});
    static void AsyncPost(std::function<void()> method);

    // Set before Start().
    std::function<void(TBaseThread &)> OnBeforeRun, OnRun, OnAfterRun;
    std::function<void(TBaseThread &)> OnStopped;                        // before the owner is told
    std::function<void(TBaseThread &, const QString &error)> OnException; // an exception ended it
    std::function<void(TBaseThread &)> OnTerminate;                      // on the main thread, when it has ended
    TThreadStopMode StopMode = smTerminate;
    bool FreeOnTerminate = false; // made with new, it deletes itself

    int ReturnValue = 0;
    QString LastErrorMessage; // of the exception that ended it
    platform::Event BrakeEvent; // set while it is to stop

protected:
    virtual void BeforeRun();
    virtual void Run();
    virtual void AfterRun();
    virtual void DoStopped();
    virtual void DoTerminate();
    virtual void Execute();

private:
    bool stopped() const { return m_terminated || m_stopRequested || m_suspended; }
    void work();
    void runUntilStopped();

    const qintptr m_handle;
    const platform::ThreadId m_owner = 0;
    const bool m_once = false;

    mutable std::mutex m_guard; // of what follows
    bool m_terminated = false, m_stopRequested = true, m_suspended = true, m_finished = false;
    bool m_reportDue = false; // each Start() is answered by one report, also when a Stop() comes before the work begins
    std::condition_variable m_changed;
    platform::Event m_resting{platform::Event::Manual, true}; // parked, ended or never started
    std::thread m_thread;                                     // made by the first Start()
};

} // namespace zqBase
