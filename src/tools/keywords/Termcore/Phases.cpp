#include "Termcore/Phases.h"
#include "platform/objects/Exception.h"
#include "platform/threads/StoppableWait.h"
#include "platform/threads/Worker.h"

using namespace JXSEJobCmn;

namespace Termcore {

// Work has a thread of its own, not one of the host's queue: the queries beside it need those.
struct TPhases::TJob
{
    platform::Worker work;
    std::unique_ptr<TJXSEJobCmp> query;
};

TPhases::TPhases() = default;

TPhases::~TPhases()
{
    *m_isAlive = false;
    StopJobs();
    m_jobs.clear();
}

void TPhases::Begin(const QList<Step> &phases)
{
    m_phases.assign(phases.begin(), phases.end());
    m_queryJobs.clear();
    Post([this] { goOn(); });
}

void TPhases::StopJobs()
{
    for (const auto &job : m_jobs) {
        job->work.stop();
        if (job->query)
            job->query->Stop(false);
    }
}

void TPhases::Post(Step step)
{
    platform::postMain([this, isAlive = m_isAlive, step = std::move(step)] {
        if (*isAlive)
            attempt(step);
    });
}

void TPhases::attempt(const Step &step)
{
    const auto isAlive = m_isAlive; // the last step may close the window
    try {
        if (step)
            step();
    } catch (...) {
        if (*isAlive)
            OnError(std::current_exception());
    }
}

void TPhases::Work(std::function<Step(std::stop_token)> work, Step always)
{
    TJob *job = m_jobs.emplace_back(std::make_unique<TJob>()).get();
    job->work.start([this, job, work = std::move(work), always = std::move(always)](platform::Worker &worker) {
        Step result;
        try {
            result = work(worker.stopToken());
        } catch (...) {
            if (!worker.isStopped())
                result = [error = std::current_exception()] { std::rethrow_exception(error); };
        }
        Post([=, this] { end(job, result, always); });
    });
}

void TPhases::Query(const TQuery &asked)
{
    const auto query = std::make_shared<const TQuery>(asked);
    const auto results = std::make_shared<QHash<int, TQueryResult>>(); // of the phrases under way, on the query's thread
    auto job = std::make_unique<TJob>();
    job->query = std::make_unique<TJXSEJobCmp>();
    job->query->OnReceivePage = [query, results](qintptr, int, const TSEWorkProgressRecord &, const TSEDataRecord &page, bool &stop) {
        TQueryResult &result = (*results)[page.PhraseIndex];
        const bool hasNone = page.Page == 1 && std::ranges::none_of(page.Results, [](const TSEResult &one) { return one.Kind == 'n'; });
        if (page.Total > 0 || hasNone) // otherwise 0 says that the engine doesn't tell
            result.Total = std::max(result.Total.value_or(0), page.Total);
        result.Pages += page;
        stop = query->IsEnough && query->IsEnough(result);
    };
    job->query->OnProgress = [this, query, results, job = job.get()](qintptr, int task, const TSEWorkProgressRecord &progress) {
        const TSEWorkProgressDetailRecord &detail = progress.Details.at(task);
        const int phrase = detail.PhraseIndex;
        if (detail.State == tsDone) {
            const auto stored = std::make_shared<platform::Event>(platform::Event::Manual);
            Post([query, phrase, stored, result = results->take(phrase)] {
                const auto tell = qScopeGuard([&] { stored->set(); });
                query->OnResult(phrase, result);
            });
            // Answers may come faster, as those of the cache do, and the window would stand still until the last is stored.
            platform::waitUnlessStopped(*stored, [job] { return job->work.isStopped(); });
        }
        Post([query, phrase, state = detail.State] { query->OnState(phrase, state); });
    };
    job->query->OnShowMsg = [this](qintptr, const QString &text) { Post([text] { throw Exception(text); }); };
    job->query->OnFinish = [this, query, job = job.get()](qintptr) { Post([=, this] { end(job, {}, query->Always); }); };
    job->query->Start(query->Start);
    m_queryJobs += job->query->GetJXSEJobInterface();
    m_jobs.push_back(std::move(job));
}

void TPhases::end(const TJob *job, const Step &result, const Step &always)
{
    // A step may show a message, and other jobs end meanwhile: until it returns, this one holds the phase open.
    const auto isAlive = m_isAlive;
    for (const Step &step : {result, always}) {
        attempt(step);
        if (!*isAlive)
            return;
    }
    const auto place = std::ranges::find(m_jobs, job, &std::unique_ptr<TJob>::get);
    std::unique_ptr<TJob> ended = std::move(*place);
    m_jobs.erase(place);
    ended.reset();
    goOn();
}

void TPhases::goOn()
{
    while (m_jobs.empty() && !m_phases.empty()) {
        const Step phase = std::move(m_phases.front());
        m_phases.pop_front();
        attempt(phase);
    }
    if (m_jobs.empty())
        OnEnd();
}

} // namespace Termcore
