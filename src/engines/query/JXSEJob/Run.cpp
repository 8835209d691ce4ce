#include "JXSEJob/Run.h"
#include "JXSEJobCmn/KBWork.h"
#include "core/Coreinst.h"
#include "platform/network/HostLookup.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Remember.h"
#include "zqScanUtils/UrlParse.h"
#include <QLocale>
#include <QRandomGenerator>

using namespace JXSEJobCmn;
using namespace std::chrono_literals;

namespace JXSEJob {

namespace {

constexpr auto longestSilence = 3s; // between two OnTimeProgress

struct Failure
{
    int code = 200; // no server's fault
    QString message, detail{};
};

// A server with its tasks: one page after the other. The editions of an engine for many countries often share one.
struct Lane
{
    QList<int> tasks{}; // the first one is being worked on
    bool isBegun = false;
    int pages = 0, failures = 0; // pages that came in this run, and connections that failed before
    int answered = 0;            // tasks that have all their pages
    bool isDoubtful = false; // its last page seemed to answer another question
    std::shared_ptr<PageRequest> request{};
    bool isSent = false;
    Clock::time_point due{}; // when the server may be asked again
};

void normalize(QList<TSEResult> &results, const QString &page)
{
    for (TSEResult &result : results) {
        if (!result.Url.isEmpty() && !result.SiteOnly)
            result.Url = zqScanUtils::UrlNormW(platform::resolveUrl(page, result.Url).value_or(result.Url), zqScanUtils::uoAddress, zqScanUtils::upAll);
    }
}

class Run
{
public:
    Run(Scan &scan, Handlers &handlers, const std::shared_ptr<RunContext> &context)
        : m_scan(scan), m_start(scan.start), m_handlers(handlers), m_context(context) {}
    void open(const QList<int> &tasks);
    void loop();

private:
    const TSEWorkProgressRecord &progress() const { return m_scan.progress->record(); }
    void nameEngines();
    void setState(const QList<int> &tasks, TSETaskState state, const Failure &failure = {});
    void setSuspended(bool on);
    bool goOn(const QString &server, Lane &lane);
    JXSEPars::TSEQuestion question(int task);
    CachedQuestion cacheKey(int task);
    void sortLanes(const QList<int> &tasks);
    std::shared_ptr<PageRequest> prepared(const Lane &lane);
    bool isWanted(Lane &lane);
    void receive(Lane &lane, PageRequest &request);
    bool deliver(int task, PageRequest &request);
    std::chrono::seconds timeLeft() const;
    void tellTime();

    Scan &m_scan;
    const TSEWorkStartData &m_start;
    Handlers &m_handlers;
    const std::shared_ptr<RunContext> m_context;
    const Ref<core::IJobManager> m_queue = core::manager<core::IJobManager>("jobqueue");
    TJXSEKBWork m_knowledge;
    std::map<int, JXSEPars::TSERules> m_rules; // by engine
    std::map<QString, Lane> m_lanes;           // by server
    std::map<std::pair<int, int>, std::shared_ptr<Cookies>> m_cookies; // by engine and location: they remember region and place
    bool m_isSuspended = false;
    Clock::time_point m_begun = Clock::now(), m_suspended, m_told = m_begun; // m_begun: moved on by each pause
};

void Run::open(const QList<int> &tasks)
{
    nameEngines();
    std::map<int, QList<int>> byEngine;
    for (const int task : tasks)
        byEngine[progress().Details[task].SeId] += task;
    for (const auto &[engine, its] : byEngine) {
        try {
            const std::optional<QString> rules = m_knowledge.GetRules(engine, m_start.ToolId, m_start.Mode);
            if (!rules)
                throw Exception(tr("This search engine doesn't answer such queries."));
            const JXSEPars::TSERules &read = m_rules.emplace(engine, *rules).first->second;
            m_lanes[platform::serverUrl(read.request(question(its.first())).url)].tasks += its;
            const int needed = m_start.ByPages ? m_start.Pages : std::max(1, (m_start.Results + read.size - 1) / read.size);
            for (const int task : its)
                m_scan.tasks[task].depth = read.pages > 0 ? std::min(needed, read.pages) : needed;
        } catch (const Exception &error) {
            setState(its, tsFailed, {.message = error.text()});
        }
    }
    sortLanes(tasks);
    m_scan.count();
}

// Where an engine soon refuses, the same first ones would keep all others from being asked in each run. So those come first whose last
// answer is the oldest, and last those that were refused: an engine may do so for one phrase alone, or for all further pages.
void Run::sortLanes(const QList<int> &tasks)
{
    QHash<int, QDateTime> answers;
    platform::attempt([&] {
        QList<CachedQuestion> questions;
        for (const int task : tasks)
            questions += cacheKey(task);
        const QList<QDateTime> found = m_context->cache ? m_context->cache->lastAnswers(questions) : QList<QDateTime>();
        for (qsizetype i = 0; i < found.size(); ++i)
            answers.insert(tasks[i], found[i]);
    });
    for (auto &[server, lane] : m_lanes)
        std::ranges::sort(lane.tasks, {}, [&](int task) { return std::tuple(m_scan.tasks[task].isRefused, answers.value(task), task); });
}

void Run::nameEngines()
{
    std::map<std::pair<int, int>, int> places; // by engine and location
    QStringList names;
    for (const auto &task : progress().Details) {
        if (places.emplace(std::pair(task.SeId, task.LocationIndex), names.size()).second) {
            const auto engine = m_knowledge.GetDescriptionsForSEId(task.SeId);
            names += engine ? engine->Name : QString::number(task.SeId);
            if (task.LocationIndex >= 0)
                names.last() += " (" + m_start.Locations[task.LocationIndex].Text + u')';
        }
    }
    m_scan.progress->change([&](TSEWorkProgressRecord &record) {
        if (!record.StartTime.isValid()) // else it asks again what failed
            record.StartTime = QDateTime::currentDateTime();
        record.SeNames = names;
        for (auto &task : record.Details)
            task.SeIndex = places[{task.SeId, task.LocationIndex}];
    });
}

void Run::loop()
{
    while (!m_context->stopped && !m_lanes.empty()) {
        if (m_isSuspended != m_context->suspended)
            setSuspended(!m_isSuspended);
        auto wake = m_told + longestSilence;
        for (auto lane = m_lanes.begin(); lane != m_lanes.end();) {
            if (!goOn(lane->first, lane->second)) {
                lane = m_lanes.erase(lane);
                continue;
            }
            if (lane->second.request && !lane->second.isSent && !m_isSuspended)
                wake = std::min(wake, lane->second.due);
            ++lane;
        }
        if (m_lanes.empty())
            break;
        const auto rest = std::chrono::ceil<std::chrono::milliseconds>(wake - Clock::now());
        platform::waitFor(m_context->changed, std::max(rest, 0ms), platform::Serve::Calls);
        if (Clock::now() >= m_told + longestSilence)
            tellTime();
    }
}

void Run::setSuspended(bool on)
{
    m_isSuspended = on;
    if (on)
        m_suspended = Clock::now();
    else
        m_begun += Clock::now() - m_suspended;
    for (const auto &[server, lane] : m_lanes) {
        if (lane.isBegun)
            setState({lane.tasks.first()}, on ? tsPaused : tsScanning);
    }
}

// False when the server has no task left.
bool Run::goOn(const QString &server, Lane &lane)
{
    if (lane.isSent) {
        if (!lane.request->done)
            return true;
        lane.isSent = false;
        receive(lane, *std::exchange(lane.request, {}));
    }
    if (m_isSuspended || m_context->stopped || lane.tasks.isEmpty())
        return !lane.tasks.isEmpty();
    if (!std::exchange(lane.isBegun, true))
        setState({lane.tasks.first()}, tsScanning);
    if (!lane.request) {
        lane.request = prepared(lane);
        if (!isWanted(lane))
            return true;
    } else if (Clock::now() < lane.due) {
        return true;
    }
    lane.request->findInCache(); // each time: another run may have asked for the page meanwhile
    if (!lane.request->cached) {
        const JXSEPars::TSERules &rules = lane.request->rules;
        const double chance = QRandomGenerator::global()->bounded(1.0);
        const std::chrono::duration<double> pause(rules.pauseFrom + chance * (rules.pauseTo - rules.pauseFrom));
        lane.request->turn = Turn::take(server, std::chrono::duration_cast<Clock::duration>(pause), lane.due);
        if (!lane.request->turn)
            return true;
    }
    lane.isSent = true;
    m_queue->AddJob(core::JobGroup(m_context.get()), makeJob(lane.request));
    return true;
}

JXSEPars::TSEQuestion Run::question(int index)
{
    const Task &task = m_scan.tasks[index];
    const TSEWorkProgressDetailRecord &detail = progress().Details[index];
    return {.phrase = m_start.Phrases[detail.PhraseIndex],
            .word = m_start.ExtraWords,
            .location = detail.LocationIndex < 0 ? QString() : m_start.Locations[detail.LocationIndex].Text,
            .page = task.page,
            .next = task.next,
            .before = task.before,
            .variable = [this](const QString &name) { return m_knowledge.GetVarValue(name); }};
}

CachedQuestion Run::cacheKey(int task)
{
    const JXSEPars::TSEQuestion asked = question(task);
    return {progress().Details[task].SeId, m_start.ToolId, m_start.Mode, asked.phrase, asked.location, asked.page, m_start.Project};
}

std::shared_ptr<PageRequest> Run::prepared(const Lane &lane)
{
    const int engine = progress().Details[lane.tasks.first()].SeId;
    const std::shared_ptr<PageRequest> request(
        new PageRequest{.run = m_context, .rules = m_rules.at(engine), .question = question(lane.tasks.first())});
    JXSEPars::TSEQuestion &question = request->question;
    request->request = request->rules.request(question);
    question.variable = {}; // the request may outlive this object
    request->key = cacheKey(lane.tasks.first());
    std::shared_ptr<Cookies> &cookies = m_cookies[{engine, progress().Details[lane.tasks.first()].LocationIndex}];
    if (!cookies)
        cookies = std::make_shared<Cookies>();
    request->cookies = cookies;
    return request;
}

// The tool may change the request. When it wants none, or fails, the task is over.
bool Run::isWanted(Lane &lane)
{
    if (!m_handlers.events.OnBeforeReqPage)
        return true;
    const int task = lane.tasks.first();
    JXSEPars::TSERequest &request = lane.request->request;
    platform::HttpHead head{QList<QByteArray>{"GET"} + request.lines};
    const THTTPReqRecord planned{request.url, QString::fromUtf8(head.value("Referer")), QString::fromUtf8(head.value("User-Agent"))};
    THTTPReqRecord wanted = planned;
    bool skip = false;
    std::optional<Failure> failure;
    try {
        m_handlers.raise(m_context->stopped, m_handlers.events.OnBeforeReqPage, task, progress(), wanted, skip);
    } catch (...) {
        failure = {.message = platform::currentExceptionText()};
    }
    if (skip || failure) {
        lane.request.reset();
        lane.tasks.removeFirst();
        lane.isBegun = false;
        setState({task}, failure ? tsFailed : tsDone, failure.value_or(Failure()));
        m_context->changed.set(); // for the next task
        return false;
    }
    if (wanted.Referer != planned.Referer)
        head.set(("Referer: " + wanted.Referer.toUtf8()).simplified());
    if (wanted.UserAgent != planned.UserAgent)
        head.set(("User-Agent: " + wanted.UserAgent.toUtf8()).simplified());
    request.url = wanted.Url;
    request.lines = head.lines.sliced(1);
    return true;
}

void Run::receive(Lane &lane, PageRequest &request)
{
    if (m_context->stopped)
        return;
    m_scan.progress->change([&](TSEWorkProgressRecord &record) {
        (request.cached ? record.BytesCache : record.BytesInternet) += request.bytes;
    });
    const int task = lane.tasks.first();
    m_scan.tasks[task].isRefused = request.page.refused;
    bool isOver = false;
    if (request.isUnderstood) {
        try {
            isOver = request.isUntold || deliver(task, request);
            ++lane.pages;
            lane.isDoubtful = false;
        } catch (...) {
            request.isUnderstood = false;
            request.error = platform::currentExceptionText();
        }
    }
    if (!request.isUnderstood) {
        // After a refusal the server isn't asked again: a ban would hit the user's own browser too. A first answer to another question may
        // be a mistake of ours, which would come back each night.
        const bool isRefusal = request.page.refused && (!request.page.offTopic || std::exchange(lane.isDoubtful, true));
        constexpr int firstConnectionFailure = 1000, mostFailures = 3; // a silent network takes its time for each
        const bool isNowhere = lane.pages == 0 && request.code >= firstConnectionFailure // later on it is a short break
            && (platform::isUnknownHost(request.code) || ++lane.failures == mostFailures);
        const QList<int> failed = lane.tasks.first(isRefusal || isNowhere ? lane.tasks.size() : 1);
        setState(failed, tsFailed, {request.code, request.error, request.detail});
        lane.tasks.remove(0, failed.size());
        lane.isBegun = false;
    } else if (isOver) {
        ++lane.answered;
        lane.tasks.removeFirst();
        lane.isBegun = false;
        setState({task}, tsDone);
    }
    tellTime();
}

// True when the task has all its pages.
bool Run::deliver(int index, PageRequest &request)
{
    Task &task = m_scan.tasks[index];
    const TSEWorkProgressDetailRecord &detail = progress().Details[index];
    JXSEPars::TSEPage &page = request.page;
    TSEDataRecord &data = page.data;
    const QList<TSEResult> asParsed = data.Results; // the next page is compared with these
    if (m_start.NormalizeUrls)
        normalize(data.Results, request.request.url);
    data.SeId = detail.SeId;
    data.PhraseIndex = detail.PhraseIndex;
    data.LocationIndex = detail.LocationIndex;
    if (m_start.NaturalOnly)
        data.Results.removeIf([](const TSEResult &result) { return result.Kind != 'n'; });
    bool isLast = !page.next;
    if (m_start.ByPages) {
        isLast |= task.page >= m_start.Pages;
    } else {
        const int missing = std::max(0, m_start.Results - task.results); // a rescan may want fewer than have come
        isLast |= data.Results.isEmpty() || data.Results.size() >= missing;
        if (m_start.Results > 0 && data.Results.size() > missing)
            data.Results.resize(missing);
    }
    bool stop = false;
    if (!m_handlers.raise(m_context->stopped, m_handlers.events.OnReceivePage, index, progress(), data, stop))
        return false; // the next run asks for it again
    ++task.page;
    task.results += int(data.Results.size());
    task.next = page.nextPage;
    task.before = isLast || stop ? QList<TSEResult>() : asParsed;
    m_scan.progress->change([&](TSEWorkProgressRecord &record) { ++record.Details[index].Steps; });
    m_scan.count();
    return isLast || stop;
}

void Run::setState(const QList<int> &tasks, TSETaskState state, const Failure &failure)
{
    m_scan.progress->change([&](TSEWorkProgressRecord &record) {
        for (const int task : tasks) {
            TSEWorkProgressDetailRecord &detail = record.Details[task];
            detail.State = state;
            if (state == tsDone || state == tsFailed) { // until then a former error holds
                detail.FinishTime = QDateTime::currentDateTime();
                detail.ErrorCode = failure.code;
                detail.ErrorMessage = failure.message;
                detail.ErrorDetail = failure.detail;
            }
        }
    });
    m_scan.count();
    for (const int task : tasks)
        m_handlers.notify(m_context->stopped, m_handlers.events.OnProgress, task, progress());
}

// That of the slowest engine; two pages are needed to tell.
std::chrono::seconds Run::timeLeft() const
{
    const auto worked = (m_isSuspended ? m_suspended : Clock::now()) - m_begun;
    Clock::duration longest{};
    for (const auto &[server, lane] : m_lanes) {
        const int usual = lane.answered ? (lane.pages + lane.answered - 1) / lane.answered : INT_MAX; // most end long before the depth
        int pages = 0;
        for (const int task : lane.tasks)
            pages += std::max(0, std::min(usual, m_scan.tasks[task].depth) - progress().Details[task].Steps);
        if (lane.pages >= 2)
            longest = std::max(longest, worked / lane.pages * pages);
    }
    return std::chrono::ceil<std::chrono::seconds>(longest);
}

void Run::tellTime()
{
    m_told = Clock::now();
    m_scan.progress->change([left = timeLeft()](TSEWorkProgressRecord &record) {
        record.TimeLeft = left;
        const QString time = left == 0s ? QString("-") : QString::asprintf("%d:%02d:%02d", int(left / 1h), int(left % 1h / 1min), int(left % 1min / 1s));
        record.StatusText = tr("Started: %1, estimated time remaining: %2")
                                .arg(QLocale().toString(record.StartTime, QLocale::ShortFormat), time);
    });
    m_handlers.notify(m_context->stopped, m_handlers.events.OnTimeProgress, progress());
}

} // namespace

void askEngines(Scan &scan, const QList<int> &tasks, Handlers &handlers, const std::shared_ptr<RunContext> &context)
{
    Run run(scan, handlers, context);
    run.open(tasks);
    run.loop();
}

} // namespace JXSEJob
