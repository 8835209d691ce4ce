// The journal's manager: turns what windows and tasks tell into records and notes.
#include "Logbookmgr/Recording.h"
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "core/Managers.h"
#include "platform/objects/Text.h"
#include "platform/system/Remember.h"
#include <QTimer>
#include <atomic>
#include <chrono>

namespace Logbookmgr {

namespace {

using Extension = Ref<core::IPluginExtension>;

// It holds what the extension told at that moment, not the extension.
class TJournalEventInfo : public Object<IJournalEventInfo>
{
public:
    // The extension must not be null. The window is asked for first, so an extension that is both
    // window and task counts as Manual; one that is neither stays UnknownTask without a project.
    TJournalEventInfo(const Extension &extension, const Moment &now, const QVariant &data)
        : m_plugin(extension->GetPluginHelper()), m_extension(extension->GetIID()), m_now(now), m_data(data)
    {
        if (const auto window = query<core::IPluginForm>(extension)) {
            m_kind = Manual;
            m_project = window->GetSite();
        } else if (const auto task = query<core::ITask>(extension)) {
            m_kind = Scheduled;
            m_project = task->GetSite();
        }
    }

    Ref<core::IPluginHelper> GetPluginHelper() const override { return m_plugin; }
    Guid GetExtensionIID() const override { return m_extension; }
    Ref<core::ISiteGeneric> GetSite() const override { return m_project; }
    Moment GetTimeStamp() const override { return m_now; }
    QVariant GetData() const override { return m_data; }
    TaskType GetKind() const override { return m_kind; }

private:
    const Ref<core::IPluginHelper> m_plugin;
    const Guid m_extension;
    const Moment m_now;
    const QVariant m_data;
    TaskType m_kind = UnknownTask;
    Ref<core::ISiteGeneric> m_project;
};

// None: a tool's window runs it.
Ref<Timetabstub::ITaskDefinition> jobOf(const Ref<core::ITask> &task)
{
    // Without a scheduler or a list of jobs the index stays -1, so the answer is none, as for a
    // task that is in no job.
    const auto scheduler = query<Timetabstub::IScheduler>(core::SchedulerManager());
    const auto jobs = scheduler ? scheduler->ScheduleManager() : nullptr;
    const int index = jobs ? jobs->IndexOfTask(task) : -1;
    return index >= 0 ? jobs->ByIndex(index) : nullptr;
}

// None when it is missing or damaged, which is told: somebody may bill the hours that are not recorded.
std::shared_ptr<platform::Database> soundDatabase()
{
    try {
        const auto database = JournalDatabase();
        platform::Transaction transaction(*database, platform::Transaction::Read);
        // One row of each table is asked for to see that it can be read. The result of next() is
        // ignored, so an empty table is good enough.
        for (const char *table : {"JOBS", "JOB_NOTES", "PROFILES"})
            platform::Query(transaction, QString("SELECT FIRST 1 1 FROM ") + table).next();
        return database;
    } catch (const Exception &error) {
        core::logError("Journal", tr("No working time is recorded, since the journal can't be read. %1").arg(error.text()));
        return {};
    }
}

// Windows, tasks and the journal's channel all lead to handleEvent, which makes an
// IJournalEventInfo, posts it and passes it to the task or notes manager. Without a sound database
// the object still exists and can be switched on, but it records nothing.
class TJournal : public core::TBaseManager<IJournal, IJournalAccess, IJournalStatisticSource>
{
public:
    explicit TJournal(const Clock &clock) : m_clock(clock) {}
    ~TJournal() override
    {
        // First of all, because the handlers hold a bare `this` and must not run while the rest is
        // taken down.
        m_listeners.clear();
        // Without the database Init stopped early: there are no managers to finish and nothing was
        // registered.
        if (!m_database)
            return;
        // An exception must not leave a destructor, so a failed write is only logged.
        try {
            m_tasks->FinishAll(m_clock());
        } catch (const Exception &error) {
            qWarning("The journal's last records are lost: %s", qPrintable(error.text()));
        }
        core::Core()->Register(HelperName, {});
        if (const auto images = core::GlobalImageLists())
            images->Register(ImagesName, {});
    }

    // CreateJournal calls this after make_shared has returned; loadConfig in here already posts
    // self().
    void Init()
    {
        // The journal posts on this channel too, with itself as sender. That is a sender but no
        // extension, so the test drops it and events don't go round in circles. An event without a
        // sender passes and is only posted again.
        listen(JournalChannel, [this](const auto &sender, int code, const QVariant &data) {
            if (const auto extension = query<core::IPluginExtension>(sender); extension || !sender)
                handleEvent(extension, code, data);
        });
        const auto database = soundDatabase();
        if (!database)
            return;
        m_helper = CreateHelper();
        m_tasks = CreateTaskManager();
        m_notes = CreateNotesManager(m_clock);
        // Set after the helper and both managers, since IsReady() asks for it alone and promises
        // that they exist.
        m_database = database;
        core::Core()->Register(HelperName, m_helper);
        // The state is in the lower 16 bits of the code: 0x20003 would be state 3.
        listen("task::status", [this](const auto &sender, int code, const QVariant &) { taskState(query<core::ITask>(sender), code & 0xffff); });
        listen(core::CHANNEL_CTX_PLUGIN_FORM_UI,
               [this](const auto &sender, int code, const QVariant &) { formEvent(query<core::IPluginFormHelper>(sender), code); });
        listen(ConfigChannel, [this](const auto &, int code, const QVariant &) {
            if (code == ConfigChanged)
                loadConfig();
        });
        m_saving.callOnTimeout([this] { platform::attempt([this] { SaveOpenRecords(); }); });
        m_saving.start(std::chrono::minutes(1)); // what a power cut may cost of hours that somebody bills
        try {
            loadConfig();
        } catch (const Exception &) { // inactive until the settings are saved
        }
    }

    bool GetActive() const override { return m_active; }
    void SetActive(bool active) override
    {
        // Test and change are one step, so two threads that ask for the same don't both go on, and
        // a repeated call posts nothing.
        if (m_active.exchange(active) == active)
            return;
        if (!active && IsReady()) {
            // Listed before FinishAll, while they are still open, so that each can be reported
            // afterwards. The events are posted directly, because handleEvent already ignores
            // everything once m_active is false.
            const auto open = m_tasks->GetTasks();
            m_tasks->FinishAll(m_clock());
            for (const auto &task : open)
                m_channel->Post(self(), RecordFinish, toVariant(task));
        }
        m_configChannel->Post(self(), active ? Activated : Deactivated);
    }
    bool IsReady() const override { return bool(m_database); }
    bool IsTracked(const Extension &extension) const override
    {
        return IsReady() && m_helper->IsExtensionRegistered(extension, IJournalHelper::Tracked);
    }
    bool AllowsNotes(const Extension &extension) const override
    {
        return IsReady() && m_helper->IsExtensionRegistered(extension, IJournalHelper::WithNotes);
    }
    Ref<IJournalTaskManager> GetTaskManager() const override { return m_tasks; }
    Ref<IJournalNotesManager> GetNotesManager() const override { return m_notes; }
    // Only for a journal that IsReady(); otherwise there is no task manager.
    void SaveOpenRecords() override { m_tasks->SaveAll(m_clock()); }
    Ref<IJournalStatistic> NewStatistic() override { return CreateStatistic(m_clock); }

private:
    void listen(const char *channel, core::EventHandler handler) { m_listeners.emplace_back(channel, std::move(handler), core::PosterThread); }

    void loadConfig()
    {
        // Read before anything is changed: if it throws, the journal stays as active as it was and
        // keeps its old flags.
        const JournalConfig config = JournalConfig::read();
        // This key isn't among the fields of JournalConfig. Where it was never stored, the journal
        // is active.
        SetActive(core::Storage()->Section(ConfigChannel)->Read("journal_active", true).toBool());
        m_logsTasks = config.log_scheduled_task;
        m_ignoresPauses = config.ignore_schedule_pause;
        m_notesComments = config.use_task_comment;
        // The limits go out in seconds, with -1 for one that is off: 1 minute gives 60, and 35
        // minutes give 2100. The journal's own listener on this channel passes over the event, as
        // it waits for ConfigChanged only.
        m_configChannel->Post(self(), TimeSettings, QVariantList{config.start_shift ? config.start_shift_value * 60LL : -1,
                                                                 config.time_limit ? config.time_limit_value * 60LL : -1});
    }

    void handleEvent(const Extension &extension, int code, const QVariant &data = {})
    {
        if (!m_active)
            return;
        // The clock is read here once, so listeners and the record get the same moment. Without an
        // extension or its plugin there is no info: the event is still posted, but nothing is
        // recorded.
        const auto info = extension && extension->GetPluginHelper() ? std::make_shared<TJournalEventInfo>(extension, m_clock(), data) : nullptr;
        // Posted before the record changes, so whoever handles a RecordFinish at once still finds
        // the record open.
        m_channel->Post(self(), code, toVariant(info));
        if (!info || !IsReady())
            return;
        // A start needs a tracked extension. A finish is passed on unchecked. The dialog for a
        // note needs an open record or the permission for notes, while a given text is stored
        // without either.
        if (code == RecordStart && m_helper->IsEventRegistered(*info, IJournalHelper::Tracked))
            m_tasks->StartTask(*info);
        else if (code == RecordFinish)
            m_tasks->FinishTask(*info);
        else if (code == NoteRequested && (m_tasks->IsTaskRunning(*info) || m_helper->IsEventRegistered(*info, IJournalHelper::WithNotes)))
            m_notes->NewNote(*info);
        else if (code == NoteGiven)
            m_notes->AddNote(*info);
    }

    void formEvent(const Ref<core::IPluginFormHelper> &window, int code)
    {
        // Moving a window from project 5 to 8 takes two events: FormProjectChanging finishes the
        // record for the project it has at that time, and FormProjectChanged starts one for the
        // project it has then.
        if (window && (code == core::FormOpened || code == core::FormProjectChanged))
            handleEvent(window->GetForm(), RecordStart);
        else if (window && (code == core::FormGoing || code == core::FormProjectChanging))
            handleEvent(window->GetForm(), RecordFinish);
    }

    void taskState(const Ref<core::ITask> &task, int state)
    {
        if (!task)
            return;
        // Finishing doesn't ask m_logsTasks, so a record that is open when the setting is switched
        // off still ends with its task. For 10 minutes of work, a pause of 5 and 10 more, two
        // records of 10 are made, or one of 25 if pauses are ignored.
        if (state == core::Stopped || state == core::StopPending || (state == core::PausePending && !m_ignoresPauses)) {
            handleEvent(task, RecordFinish);
        } else if (m_logsTasks && (state == core::StartPending || (state == core::ContinuePending && !m_ignoresPauses))) {
            const auto job = jobOf(task);
            if (!job && isWindowOpen(*task)) // whose record has this work already
                return;
            handleEvent(task, RecordStart);
            // The note follows the start and carries the job's comment untrimmed; a blank comment
            // gives none. A task without a job has no comment to take.
            if (const QString comments = job && m_notesComments ? job->Comments() : QString(); !comments.trimmed().isEmpty())
                handleEvent(task, NoteGiven, comments);
        }
    }

    bool isWindowOpen(const core::ITask &task) const // of the same tool and project
    {
        const auto tool = task.GetPluginHelper();
        const auto project = task.GetSite();
        // This looks at open records, not at windows. A window that isn't recorded doesn't count,
        // and its task then gets a record of its own. Work without a project matches only a record
        // with NoProject.
        return std::ranges::any_of(m_tasks->GetTasks(), [&](const Ref<IJournalTask> &open) {
            return open->GetTaskType() == Manual && tool && open->GetPluginName() == tool->Info().name
                && open->GetProjectId() == (project ? project->GetId() : NoProject);
        });
    }

    const Clock m_clock;
    const Ref<core::IEventChannel> m_channel = core::EventManager()->Channel(JournalChannel),
                                   m_configChannel = core::EventManager()->Channel(ConfigChannel);
    std::shared_ptr<platform::Database> m_database; // with it come the next three
    Ref<IJournalHelper> m_helper;
    Ref<IJournalTaskManager> m_tasks;
    Ref<IJournalNotesManager> m_notes;
    // m_active starts as false, so the first SetActive(true) is a change and posts Activated.
    std::atomic<bool> m_active = false, m_logsTasks = true, m_ignoresPauses = false, m_notesComments = true;
    QTimer m_saving;
    std::vector<core::Subscription> m_listeners;
};

} // namespace

Ref<IJournal> CreateJournal(const Clock &clock)
{
    const auto journal = std::make_shared<TJournal>(clock);
    journal->Init();
    return journal;
}

} // namespace Logbookmgr

extern "C" Ref<IInterface> CreateManager()
{
    return Logbookmgr::CreateJournal([] {
        using namespace std::chrono;
        // The steady part counts from an unspecified start, so only the difference of two moments
        // has a meaning.
        return Logbookmgr::Moment{Logbookmgr::TimeStamp::now(), duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count()};
    });
}
