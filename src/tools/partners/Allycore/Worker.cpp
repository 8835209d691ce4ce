/*
 * Runs Execute() on a thread of its own and turns what happens there into events on the main
 * thread. All events pass through Post(), whose queue keeps their order; the lists of messages and
 * failed jobs are changed only in such calls and so need no lock. RunQueries() carries pause and
 * stop over to the jobs that a worker has started, and m_changed wakes it for either.
 */
#include "Allycore/Worker.h"
#include "Allycore/Database.h"
#include "Allycore/PartnerToolsUnit.h"
#include "JXSEDialogs/ShowErrors.h"
#include <QApplication>
#include <QMessageBox>

using namespace JXSEJobCmn;

namespace Allycore {

TPartnerWorker::TPartnerWorker() : m_connection(OpenConnection()) {}

TPartnerWorker::~TPartnerWorker() = default;

// Disconnects first, so that no receiver hears of the forced end. The wait must come before
// delete: Execute() uses members of the derived class, which are gone by the time the base
// destructor runs.
void TPartnerWorker::drop(TPartnerWorker *worker)
{
    worker->disconnect();
    worker->Stop();
    worker->Wait();
    delete worker;
}

void TPartnerWorker::Start()
{
    m_running = true;
    Post([this] { Q_EMIT OnStart(); });
    m_worker.start([this](platform::Worker &) {
        try {
            Execute();
        } catch (const Abort &) {
            // Makes the finish code fcStopped instead of an error.
            Stop();
        } catch (...) {
            Message(platform::currentExceptionText());
        }
        // The code is settled on the worker's thread as Execute() ends. Stopped goes before
        // errors, and flaws don't count.
        Post([this, code = IsStopped() ? fcStopped : m_errors ? fcErrors : fcDone] {
            m_running = false;
            // A pause that came too late to matter must not outlast the run.
            m_worker.pause(false);
            Q_EMIT OnFinish(code);
        });
    });
}

bool TPartnerWorker::setPaused(bool paused)
{
    // No change, no event: a second Suspend() or one after the end does nothing.
    if (!m_running || IsSuspended() == paused)
        return false;
    m_worker.pause(paused);
    m_changed.set();
    return true;
}

void TPartnerWorker::Suspend()
{
    if (setPaused(true))
        Post([this] { Q_EMIT OnSuspend(); });
}

void TPartnerWorker::Resume()
{
    if (setPaused(false))
        Post([this] { Q_EMIT OnResume(); });
}

QStringList TPartnerWorker::FailedQueries() const
{
    QStringList lines;
    for (const auto &job : m_failedJobs) {
        const TSEWorkProgressRecord progress = job->ReadProgress();
        for (const TSEWorkProgressDetailRecord &task : progress.Details) {
            if (task.State == tsFailed)
                lines += QString("%1, %2: %3").arg(progress.SeNames.value(task.SeIndex), progress.Phrases.value(task.PhraseIndex), task.ErrorMessage);
        }
    }
    return lines;
}

void TPartnerWorker::ShowError()
{
    if (!m_messages.isEmpty()) {
        QMessageBox box(QMessageBox::Warning, ToolCaption, m_messages.mid(0, 10).join('\n'), QMessageBox::Ok, QApplication::activeWindow());
        box.exec();
    }
    if (!m_failedJobs.isEmpty())
        JXSEDialogs::SEShowErrorsDetail(m_failedJobs, ToolCaption);
}

void TPartnerWorker::Progress(int percent, const QString &text, std::chrono::seconds left)
{
    m_percent = percent;
    Post([=, this] { Q_EMIT OnProgress(percent, left, text); });
}

void TPartnerWorker::Message(const QString &text)
{
    MarkErrors();
    Post([this, text] {
        m_messages += text;
        Q_EMIT OnMessage(text);
    });
}

void TPartnerWorker::Post(std::function<void()> call)
{
    QMetaObject::invokeMethod(this, std::move(call), Qt::QueuedConnection);
}

void TPartnerWorker::RunQueries(const std::vector<TQueries> &all)
{
    std::atomic<size_t> running = all.size();
    // Runs on every way out, exceptions included. The first pass asks all jobs to stop, the second
    // waits for each, so they wind down together. It stands below running because the handlers
    // count that down until the jobs have ended.
    auto stopAll = qScopeGuard([&] {
        for (const bool wait : {false, true}) {
            for (const TQueries &each : all)
                each.Job.Stop(wait);
        }
    });
    for (const TQueries &each : all) {
        each.Job.OnShowMsg = [this](qintptr, const QString &text) { Message(text); };
        each.Job.OnFinish = [&](qintptr) {
            --running;
            m_changed.set();
        };
        each.Job.Start(each.Start);
    }
    // Without it, a stop would go unnoticed until a job finished or a pause changed.
    const std::stop_callback wake(StopToken(), [this] { m_changed.set(); });
    // paused is what the jobs were last told; a wake-up for another reason changes nothing.
    for (bool paused = false; running && !IsStopped(); platform::waitFor(m_changed, {}, platform::Serve::Nothing)) {
        if (IsSuspended() == paused)
            continue;
        paused = !paused;
        for (const TQueries &each : all)
            paused ? each.Job.Suspend() : each.Job.Resume();
    }
    for (const TQueries &each : all) {
        const auto job = each.Job.GetJXSEJobInterface();
        if (job && std::ranges::count(job->ReadProgress().Details, tsFailed, &TSEWorkProgressDetailRecord::State)) {
            MarkErrors();
            Post([this, job] { m_failedJobs += job; });
        }
    }
}

} // namespace Allycore

#include "moc_Worker.cpp"
