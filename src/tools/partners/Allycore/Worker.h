#pragma once
// The base of everything that the tool does in the background, for its window and its scheduled task alike.
//
//     class TCounter : public TPartnerWorker
//     {
//         void Execute() override
//         {
//             for (int i = 0; i < 100 && Proceed(); ++i)
//                 Progress(i, tr("Counting..."));
//         }
//     };
//     const auto counter = NewWorker<TCounter>();
//     connect(counter.get(), &TPartnerWorker::OnFinish, this, [](TFinishCode code) { … });
//     counter->Start();
//
// It is made, steered and dropped on the main thread, and all its events come there, in their order.
#include "JXSEJobCmn/Job.h"
#include "platform/threads/Worker.h"
#include <QObject>

namespace platform {
class Database;
}

namespace Allycore {

enum TFinishCode { fcErrors = 0, fcDone = 1, fcStopped = 2 };

class TPartnerWorker : public QObject
{
    Q_OBJECT

public:
    void Start(); // once
    void Suspend();
    void Resume();
    void Stop() { m_worker.stop(); } // returns at once; OnFinish follows
    void Wait() { m_worker.wait(); } // for the end of Execute(); the events come later, with the event loop

    bool IsRunning() const { return m_running; } // from Start() until OnFinish
    bool IsSuspended() const { return m_worker.isPaused(); }
    bool IsStopped() const { return m_worker.isStopped(); }
    bool HasErrors() const { return m_errors || m_flaws; }
    int Percent() const { return m_percent; }
    const QStringList &Messages() const { return m_messages; } // all of OnMessage
    QStringList FailedQueries() const;                         // a line for each; they raise no OnMessage
    virtual void ShowError(); // its messages, and the failed queries

Q_SIGNALS:
    void OnStart();
    void OnFinish(Allycore::TFinishCode code); // the worker may be dropped in there
    void OnSuspend();
    void OnResume();
    void OnProgress(int percent, std::chrono::seconds left, const QString &text); // 0 seconds: unknown
    void OnMessage(const QString &text); // an error

protected:
    TPartnerWorker();
    ~TPartnerWorker() override;

    virtual void Execute() = 0; // on its thread; an exception becomes a message

    // For Execute() and the threads that it starts.
    [[nodiscard]] bool Proceed() { return m_worker.proceed(); } // waits out a pause; false after Stop()
    [[nodiscard]] bool Sleep(std::chrono::milliseconds time) { return m_worker.sleep(time); } // and then Proceed()
    std::stop_token StopToken() const { return m_worker.stopToken(); }
    void Progress(int percent, const QString &text = {}, std::chrono::seconds left = {});
    void Message(const QString &text); // counts as an error
    void MarkErrors() { m_errors = true; }
    void MarkFlaws() { m_flaws = true; } // errors to be shown, after which it is done all the same
    void Post(std::function<void()> call); // on the main thread: for events of its own, with copies

    // Runs the jobs side by side to their end, following pause and stop. Sets their OnFinish and OnShowMsg; a failed query is an error.
    struct TQueries
    {
        JXSEJobCmn::TJXSEJobCmp &Job;
        JXSEJobCmn::TSEWorkStartData Start;
    };
    void RunQueries(const std::vector<TQueries> &all);

private:
    template<class Worker, class... Arguments>
    friend std::shared_ptr<Worker> NewWorker(Arguments &&...);
    static void drop(TPartnerWorker *worker);
    bool setPaused(bool paused);

    const std::shared_ptr<platform::Database> m_connection;
    platform::Event m_changed{platform::Event::Automatic}; // for RunQueries()
    std::atomic<bool> m_running = false, m_errors = false, m_flaws = false;
    std::atomic<int> m_percent = 0;
    QStringList m_messages;
    QList<Ref<JXSEJobCmn::IJXSEJob>> m_failedJobs;
    platform::Worker m_worker;
};

// The last reference stops it and waits, before any of its members goes.
template<class Worker, class... Arguments>
std::shared_ptr<Worker> NewWorker(Arguments &&...arguments)
{
    return {new Worker(std::forward<Arguments>(arguments)...), &TPartnerWorker::drop};
}

} // namespace Allycore
