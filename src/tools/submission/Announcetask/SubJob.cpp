/*
 * Plans which pages are due at each chosen engine, sends them as queued jobs and books how each
 * one ended. The worker thread passes from doRun through plan to dispatch, which sleeps on m_woken
 * and, at each waking, records what has come back before it hands out more. The jobs run send on
 * other threads and return their tickets through m_ended under m_guard, so lanes, exit code and
 * history change on the worker thread alone. Stop and SetPaused merely set a flag and wake that
 * thread.
 */
#include "Announcetask/SubJob.h"
#include "framework/contracts/Hubcfg.h"
#include "jxplugincommon/jxplugincommon.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QRandomGenerator>
#include <QUrl>

using jxplugincommon::EventChannelNotify;
using namespace std::chrono_literals;

namespace Announcetask {

constexpr int mostAtOnce = 4;   // to an engine, without pauses
constexpr int mostFailures = 3; // in a row; a silent network takes its time for each page

TSubJob::TSubJob(const Ref<core::ITask> &task, const TSubTaskConfig &config)
    : m_task(task), m_config(config), m_site(*task->GetSite()), m_emulation(JXSECmn::THumanEmulation::Read().InEffect()),
      m_connection(Hubcfg::UserConnection())
{
    m_worker.start([this](platform::Worker &worker) {
        // Held for the whole run, so that the other calls of m_task.lock() on this thread and in
        // its jobs find the task alive.
        const auto task = m_task.lock();
        if (!task)
            return;
        doRun();
        // Set before StateChanged, so that whoever hears of the end can read it. A stopped run
        // counts as cancelled, whatever it has sent.
        task->SetExitCode(worker.isStopped() ? core::FailedOrCancelled : m_exitCode);
        query<core::ITaskStateNotify>(task)->StateChanged(core::Stopped);
    });
}

// m_worker is declared last and so destroyed first, while the members that its thread uses still
// exist.
TSubJob::~TSubJob()
{
    Stop();
}

void TSubJob::Stop()
{
    // The flag comes before the event: a thread woken earlier would see no stop and could sleep on
    // for up to an hour.
    m_worker.stop();
    m_woken.set();
}

// Holds back only pages not yet handed out; those under way finish and are recorded. Resuming
// needs the event too, since a paused round leaves no lane to shorten the sleep.
void TSubJob::SetPaused(bool paused)
{
    m_worker.pause(paused);
    m_woken.set();
}

void TSubJob::TellProgress()
{
    const auto task = m_task.lock();
    task->SetProgress(m_total ? m_done * 100 / m_total : 0);
    EventChannelNotify("task::process", task, task->Progress(), "SE " + QString::number(m_done));
}

void TSubJob::post(TSubMessage code, const QString &text)
{
    EventChannelNotify("task::sub_messages_" + m_config.ConfigStr, m_task.lock(), code, text);
}

// Keeps the gravest code, so a later remark can't hide an earlier failure; this relies on the
// order of the codes. Call it on the worker thread only, as m_exitCode has no lock; jobs use post
// instead.
void TSubJob::fail(core::TaskExitCode exitCode, const QString &text, int logKind)
{
    m_exitCode = std::max(m_exitCode, exitCode);
    jxplugincommon::TellTask(m_task.lock(), text, logKind);
}

void TSubJob::doRun()
{
    try {
        m_engines.emplace();
        // Created here and not in the constructor, because the project data belong to the thread
        // that uses them.
        m_project.emplace(m_site);
        if (!plan())
            return;
        dispatch();
        if (!m_hasArrived)
            m_exitCode = std::max(m_exitCode, core::Failed);
    } catch (...) {
        post(NoticeMessage, platform::currentExceptionText());
        fail(core::FailedOrCancelled, platform::currentExceptionText(), 1);
    }
}

// Fills the lanes and m_total; false ends the run before anything is sent. No lane is added
// afterwards, so tickets can hold pointers to them.
bool TSubJob::plan()
{
    if (const QString obstacle = m_project->Obstacle(*m_engines); !obstacle.isEmpty()) {
        post(obstacle == SENotSelected() ? NoticeMessage : MissingDataMessage, obstacle);
        fail(core::FailedOrCancelled, obstacle);
        return false;
    }
    const auto notice = [this](core::TaskExitCode exitCode, const QString &text) {
        post(NoticeMessage, text);
        fail(exitCode, text);
    };
    if (m_site.IsDemo)
        notice(core::WithRemarks, DemoNotSubmittable());
    for (const QString &name : m_project->Settings().CheckedEngine) {
        // Caught for each engine, so that one with unreadable rules doesn't keep the others from
        // their pages. Its lane may already exist, empty, which is why isNoneDue below looks at
        // the exit code as well.
        try {
            const TSubData *engine = m_engines->Find(name);
            if (!engine || !engine->CanBeChosen()) {
                notice(core::WithRemarks, tr("The search engine %1 takes no automatic submissions at present.").arg(name));
                continue;
            }
            Lane &lane = m_lanes.emplace_back(Lane{.engine = engine});
            for (const TPage &page : m_project->GetEngineSubmitState(*engine).Ready)
                lane.waiting.push_back({page});
            m_total += int(lane.waiting.size());
        } catch (const Exception &error) {
            notice(core::FailedOrCancelled, error.text());
        }
    }
    if (!m_total) {
        const bool isNoneDue = !m_lanes.empty() && m_exitCode < core::Failed; // as on most days: neither an alarm nor a report
        if (isNoneDue)
            m_task.lock()->SetNeedToStop(true);
        notice(isNoneDue ? core::Fine : core::FailedOrCancelled, NotPassByRules());
    }
    return m_total;
}

// Returns only when no sender runs any more.
void TSubJob::dispatch()
{
    const bool hasPauses = m_emulation.RandomPausesBetweenSubmission;
    bool isCancelled = false;
    Clock::time_point wakeAt = Clock::now();
    for (bool hasWork = true; hasWork;) {
        const auto rest = std::max(wakeAt - Clock::now(), Clock::duration(0));
        // Rounded up, since a wait cut to whole milliseconds could end just before a lane is due
        // and make the loop spin.
        platform::waitFor(m_woken, std::chrono::ceil<std::chrono::milliseconds>(rest), platform::Serve::Nothing);
        std::unique_lock lock(m_guard);
        // Taken out under the lock but recorded without it, so that returning jobs don't wait for
        // the database.
        const std::vector<Sent> ended = std::exchange(m_ended, {});
        lock.unlock();
        const bool isPaused = m_worker.isPaused();

        // Goes before the check for a stop, because record can itself stop the worker; the same
        // round then cancels the rest.
        record(ended);
        if (m_worker.isStopped() && !std::exchange(isCancelled, true))
            zqVaxoUtils::GetJobManager()->Cancel(m_group);
        hasWork = false;
        wakeAt = Clock::now() + 1h;
        for (Lane &lane : m_lanes) {
            if (isCancelled)
                lane.waiting.clear();
            // With pauses an engine gets one page at a time, and the pause counts from that page's
            // return, when record sets next.
            const auto hasRoom = [&] { return !isPaused && !lane.waiting.empty() && lane.sending < (hasPauses ? 1 : mostAtOnce); };
            while (hasRoom() && lane.next <= Clock::now())
                handRegisterSite(lane);
            // Only a lane that waits for its time shortens the sleep. A full one is woken by a
            // returning ticket, a paused one by SetPaused.
            if (hasRoom())
                wakeAt = std::min(wakeAt, lane.next);
            // Pages under way keep the loop going even after a cancel, since their jobs still use
            // this object and its lanes.
            hasWork |= lane.sending || !lane.waiting.empty();
        }
    }
}

void TSubJob::handRegisterSite(Lane &lane)
{
    // It comes back however its job ends, also when the queue drops it.
    std::shared_ptr<Sent> ticket(new Sent{&lane, lane.waiting.front()}, [this](Sent *sent) {
        const std::unique_ptr<Sent> owned(sent);
        // The event is set while the lock is held: dispatch can't take the last ticket, and so let
        // this object go, before that is done.
        const std::lock_guard lock(m_guard);
        m_ended.push_back(std::move(*sent));
        m_woken.set();
    });
    lane.waiting.pop_front();
    // Each ticket counts here once and is taken off once in record, so a ticket that never came
    // back would keep dispatch from returning.
    ++lane.sending;
    core::runJob(m_group, [this, ticket = std::move(ticket)](zqBase::TBaseThread &) mutable {
        // Moved into a local, so that the ticket returns when the job's body ends and not when the
        // queue discards the job.
        const auto sent = std::move(ticket);
        try {
            sent->outcome = send(*sent->lane->engine, sent->item);
        } catch (const Abort &) { // stopped
        }
    });
}

void TSubJob::record(const std::vector<Sent> &ended)
{
    QList<TCliHistory::TResult> results;
    QSet<QString> engines;
    for (const auto &[lane, item, outcome] : ended) {
        --lane->sending;
        if (m_emulation.RandomPausesBetweenSubmission) {
            // The upper bound is exclusive: 5 and 10 give 5 to 9 seconds. With 5 and 3 the range
            // becomes 5 to 6, which gives 5 rather than an empty range.
            const int least = m_emulation.RandomPausesBetweenSubmissionMin, most = m_emulation.RandomPausesBetweenSubmissionMax;
            lane->next = Clock::now() + std::chrono::seconds(QRandomGenerator::global()->bounded(least, std::max(least + 1, most)));
        }
        if (!outcome) {
            m_worker.stop(); // by whomever: no run is a success with pages left out
            continue;
        }
        const QString &name = lane->engine->SENAME;
        // Added before the decision on a retry, so a failed first attempt goes into the history
        // too.
        results += {name, item.page.Address, outcome->Success, outcome->Success};
        engines += name;
        m_hasArrived |= outcome->Success || m_site.IsDemo;
        const QString line = tr("Submission to search engine ") + name + u' ' + (outcome->Success ? tr("successful") : tr("Failed"));
        post(StatusMessage, line);
        // One retry, at the head of the lane, when a server has answered with an error: a 503 on
        // attempt 1 returns as attempt 2 and isn't counted as done yet. A status of 0 gets no
        // retry.
        if (!outcome->Success && outcome->Status > 200 && item.attempt == 1 && lane->failures < mostFailures) {
            lane->waiting.push_front({item.page, 2});
            continue;
        }
        ++m_done;
        if (!outcome->Success)
            fail(core::WithRemarks, QString("%1: %2. %3").arg(line, platform::readableUrl(item.page.Address), outcome->Answer.Summary), 2);
        if (outcome->Status || m_site.IsDemo)
            lane->answered = Clock::now();
        // Only 400 is about this page. What else refuses it, from a wrong key to an overloaded server, awaits all others as well; so does a
        // network that stays silent.
        const bool isShut = Clock::now() - lane->answered > m_connection.timeout || outcome->Status > 400;
        // Three pages running that get 503 on their last attempt bring this to 3; a 400 in between
        // sets it back to 0, provided that the engine answered within the timeout.
        lane->failures = isShut ? lane->failures + 1 : 0;
        if (lane->failures == mostFailures && !lane->waiting.empty()) {
            const QString text = tr("%1: no page gets through at present, so the others were left for later: %2").arg(name).arg(lane->waiting.size())
                + u'\n' + outcome->Answer.Summary;
            post(NoticeMessage, text);
            fail(lane->answered == Clock::time_point() ? core::FailedOrCancelled : core::WithRemarks, text);
            // Pages left for later count as done, or the progress would never reach 100.
            m_done += int(std::exchange(lane->waiting, {}).size());
        }
    }
    if (results.isEmpty())
        return;
    try {
        EventChannelNotify(RecordsChannel, m_task.lock(), m_site.Id, QVariant::fromValue(m_project->History().SaveStatistic(results)));
    } catch (const Exception &error) { // what can't be recorded would be sent again and again
        post(NoticeMessage, error.text());
        fail(core::FailedOrCancelled, error.text(), 1);
        m_worker.stop();
    }
    // One message for each engine, however many of its pages came back in this round, and only
    // after the attempt to save them.
    for (const QString &name : std::as_const(engines))
        post(EngineRecorded, name);
    TellProgress();
}

// Runs in several jobs at once, so it may only read m_project and m_engines.
TValues TSubJob::valuesOf(const TSubData &engine, const TPage &page)
{
    TPageDetails details = page.Details;
    if (details.AutoPopulate && std::ranges::any_of(PageDetailNames, [&](const QString &name) { return engine.Takes(name); })) {
        std::unique_lock lock(m_guard);
        // Inserting into a std::map leaves references valid, so the lock covers just the lookup.
        // The once_flag then lets one job load the page while others that need the same address
        // wait for its tags.
        LivePage &live = m_livePages[page.Address];
        lock.unlock();
        std::call_once(live.read, [&] {
            post(StatusMessage, tr("Populate page ") + platform::readableUrl(page.Address));
            try {
                live.tags = PopulateUrlTags(m_worker.stopToken(), m_config.Interactive, page.Address, m_connection);
            } catch (const Exception &error) { // what is stored has to do
                post(StatusMessage, error.text());
            }
        });
        details.TakeFilled(live.tags);
    }
    const QHash<QString, QString> &info = m_project->Settings().Info;
    TValues values;
    for (size_t i = 0; i < PageDetailTexts.size(); ++i)
        values.Set(PageDetailNames[qsizetype(i)], details.*PageDetailTexts[i]);
    for (const QString &name : GeneralInfoNames)
        values.Set(name, info[name]);
    values.Set("Category", m_engines->CategoryFor(engine.SENAME, info["Category"], info["Subcategory"]));
    values.Set("Url", page.Address);
    values.Set("Root", QUrl(page.Address).toString(QUrl::RemovePath | QUrl::RemoveQuery | QUrl::RemoveFragment | QUrl::RemoveUserInfo | QUrl::EncodeUnicode));
    return values;
}

TOutcome TSubJob::emulate(const TSubData &engine)
{
    QRandomGenerator &dice = *QRandomGenerator::global();
    std::mutex own;
    std::unique_lock lock(own);
    // The condition never holds, so the wait lasts 5 to 10 seconds unless a stop ends it.
    std::condition_variable_any().wait_for(lock, m_worker.stopToken(), std::chrono::milliseconds(dice.bounded(5000, 10000)), [] { return false; });
    if (m_worker.isStopped())
        throw Abort();
    // Draws of 0 to 8 out of 0 to 9 succeed, nine in ten. No Status is set, which is why record
    // asks for IsDemo beside it.
    return {.Success = dice.bounded(10) < 9 || engine.RegURL.contains(u"google"), .Answer = {DemoNotSubmittable()}};
}

TOutcome TSubJob::send(const TSubData &engine, const Item &item)
{
    post(StatusMessage, tr("Submitting ") + platform::readableUrl(item.page.Address) + "  to " + engine.SENAME + (item.attempt > 1 ? tr(" again") : QString()));
    post(EngineBegins, engine.SENAME);
    THandRegister builder(m_connection, m_config.Interactive, m_worker.stopToken());
    builder.VisitHomePage = m_emulation.VisitSEHomePagesBeforeSubmission && item.attempt == 1;
    // A demo project skips valuesOf as well, so its pages aren't even loaded.
    const TOutcome outcome = m_site.IsDemo ? emulate(engine) : builder.Start(engine, valuesOf(engine, item.page));
    try {
        SaveAnswer(m_site.Id, engine.SENAME, item.page.Address, outcome.Answer);
    } catch (const Exception &error) { // the page has been sent all the same
        post(StatusMessage, error.text());
    }
    return outcome;
}

} // namespace Announcetask
