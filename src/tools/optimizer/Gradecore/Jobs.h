#pragma once
// The analyser's background work. A job has a thread of its own: there it can wait for its sub-jobs and for search engines,
// which both need the shared queue, however few places that has.
//
//     auto job = std::make_unique<TGetKeywordsFromPageThread>();
//     job->OnDestroy = [this] { m_running.reset(); };
//     m_running = std::make_unique<TRunningJob>(std::move(job));
#include "Gradecommon/TemplateParser.h"
#include "core/Logmessages.h"
#include "zqBase/BaseThread.h"
#include <QDateTime>

namespace platform {
class CookieJar;
}

namespace Gradecore {

// A failure whose text is the log's HTML.
class EMessageForLog : public Exception
{
public:
    explicit EMessageForLog(const core::LogText &text) : Exception(text.html) {}
};

void SaveJobLogIfNeeded(const QString &line); // into Debug/Pagegrader.log, when the program was started with -joblog
void LogJobStep(const QString &what);         // the same, with " on " and the time behind it
QString JobLogTime(const QDateTime &time = QDateTime::currentDateTime());

class TJobThread
{
public:
    TJobThread();
    virtual ~TJobThread();

    int ProjectId = -1;
    QString LogSource;
    QString UserAgent; // empty: that of the user's profile
    std::shared_ptr<platform::CookieJar> Cookies;
    std::function<void()> OnDestroy; // on the main thread, when the job has ended in whatever way; may delete its TRunningJob

    void Run(); // on this thread; what goes wrong is logged

    // Any thread.
    void Cancel();
    bool IsStopped() const { return m_cancelled; }
    platform::Waitable &StopEvent() { return m_stop; } // set once it is stopped
    void Log(const core::LogText &text, int kind, const QString &data = {}) const;
    void Post(std::function<void()> call) const; // to the main thread, in this order; none comes once the job is deleted

    // For the job's own thread. Does work(0) … work(count - 1) side by side on the shared queue, and waits. After a stop some
    // may not have been done. Throws what the first of them threw.
    using TSubJob = std::function<void(int index, zqBase::TBaseThread &worker)>;
    void RunSubJobs(int count, const TSubJob &work);

protected:
    virtual void Execute() = 0;

private:
    std::atomic<bool> m_cancelled = false;
    platform::Event m_stop{platform::Event::Manual};
    const std::shared_ptr<bool> m_alive = std::make_shared<bool>();
};

// Starts a job and owns it. Main thread only.
class TRunningJob
{
public:
    explicit TRunningJob(std::unique_ptr<TJobThread> job);
    ~TRunningJob(); // stops it and waits
    void Cancel() { m_job->Cancel(); }

private:
    const std::unique_ptr<TJobThread> m_job;
    zqBase::TBaseThread m_thread;
};

// A job that writes a report.
class TCustomJob : public TJobThread
{
public:
    TCustomJob(); // with the look that the user's settings give to reports

    QString StyleSheetFile, LogoFile; // no logo: empty
    QString SiteUrl;
    QString StopWordsFile;
    QDateTime StartTime; // of the report

protected:
    void FillCommonTemplateVariables(Gradecommon::TWideTemplateParser &parser); // sets the start time
};

} // namespace Gradecore
