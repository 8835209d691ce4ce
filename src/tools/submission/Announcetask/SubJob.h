#pragma once
// One run of the automatic submission. A thread of its own paces the engines and records the results; the requests are jobs of the
// host's queue.
#include "Announcetask/Handregister.h"
#include "Announcetask/ProjectData.h"
#include "JXSECmn/HumanEmulation.h"
#include "core/Jobs.h"
#include "core/Tasks.h"
#include "platform/threads/Worker.h"
#include <deque>

namespace Announcetask {

// Posted on "task::sub_messages_" + ConfigStr, each with a text.
enum TSubMessage {
    NoticeMessage = 131313,      // what ends or changes the run
    EngineBegins = 151515,       // the engine's name, as the next
    EngineRecorded = 161616,
    MissingDataMessage = 171717,
    StatusMessage = 989898
};

// Every run tells here what it has recorded, so that no window has to wait for the database that it writes to. The code is the
// project's id, the value a TCliHistory::Engines.
inline const QString RecordsChannel = "submission::records";

struct TSubTaskConfig
{
    QString ConfigStr;
    bool Interactive = false; // a server may ask for a password; never in a stored task

    void fields(auto &&field) { field("ConfigStr", ConfigStr); }
};

class TSubJob
{
public:
    TSubJob(const Ref<core::ITask> &task, const TSubTaskConfig &config); // starts; the task hears of its states
    ~TSubJob();                                                          // stops and waits

    void Stop();
    void SetPaused(bool paused);
    void TellProgress();

private:
    using Clock = std::chrono::steady_clock;
    struct Item
    {
        TPage page;
        int attempt = 1;
    };
    struct Lane // of an engine
    {
        const TSubData *engine;
        std::deque<Item> waiting{};
        int sending = 0, failures = 0; // the latter in a row, of pages that the engine didn't look at
        Clock::time_point next{}, answered{};
    };
    struct Sent
    {
        Lane *lane;
        Item item;
        std::optional<TOutcome> outcome{}; // none: stopped
    };
    struct LivePage
    {
        std::once_flag read;
        TPageDetails tags;
    };

    void doRun();
    bool plan();
    void dispatch();
    void handRegisterSite(Lane &lane);
    void record(const std::vector<Sent> &ended);
    TOutcome send(const TSubData &engine, const Item &item);
    TOutcome emulate(const TSubData &engine);
    TValues valuesOf(const TSubData &engine, const TPage &page);
    void post(TSubMessage code, const QString &text);
    void fail(core::TaskExitCode exitCode, const QString &text, int logKind = 3);

    const std::weak_ptr<core::ITask> m_task;
    const TSubTaskConfig m_config;
    const TSite m_site;
    const JXSECmn::THumanEmulation m_emulation;
    const platform::Connection m_connection;
    const core::JobGroup m_group = core::newJobGroup();

    // These belong to its thread; the senders read what doesn't change.
    std::optional<TEngineData> m_engines;
    std::optional<TProjectData> m_project;
    std::deque<Lane> m_lanes;
    core::TaskExitCode m_exitCode = core::Fine;
    bool m_hasArrived = false; // any page, at any engine
    std::atomic<int> m_total = 0, m_done = 0;

    std::mutex m_guard; // of what follows
    std::vector<Sent> m_ended;
    std::map<QString, LivePage> m_livePages;

    platform::Event m_woken{platform::Event::Automatic};
    platform::Worker m_worker;
};

} // namespace Announcetask
