// The open records, and how they are written.
#include "Logbookmgr/Recording.h"
#include "core/Events.h"
#include <atomic>
#include <mutex>

namespace Logbookmgr {

namespace {

// In seconds; not above 0: none.
struct TimeLimits
{
    // Atomic, because the settings' subscription writes them without the manager's lock while
    // Finish reads them.
    std::atomic<qint64> least = 0, most = 0;
};

// One stretch of work. Finish can be called again and again: the first call that passes the lower
// limit inserts the row, and later calls move its end.
class TJournalTask : public Extend<TJournalIdent, IJournalTask>
{
public:
    // The limits are shared and not copied, so a change of settings also reaches tasks that are
    // already open.
    TJournalTask(const TJournalIdent &ident, const Moment &start, const std::shared_ptr<const TimeLimits> &limits)
        : Extend(ident.GetPluginName(), ident.GetProjectId(), ident.GetTaskType()), m_start(start), m_limits(limits) {}

    TimeStamp GetStartTime() const override { return m_start.wall; }
    void Finish(const Moment &now) override
    {
        // The length comes from the steady clock and the end is the start plus that length, so
        // setting the machine's clock in between doesn't distort the record.
        qint64 spent = now.steady - m_start.steady;
        if (wholeSeconds(spent) < std::max<qint64>(m_limits->least, 1))
            return;
        // Read once, so that the test and the product use the same value. With most = 3600, a task
        // of 5,000,000 ms is cut to 3,600,000.
        if (const qint64 most = m_limits->most; most > 0) // which may be less than the least
            spent = std::min(spent, most * 1000);
        const TimeStamp start = m_start.wall, finish = stampOf(millisecondsOf(start) + spent);
        const auto database = JournalDatabase();
        platform::Transaction transaction(*database);
        int row = m_row;
        transaction.run([&] {
            if (m_row)
                transaction.execute("UPDATE JOBS SET FINISH_DATE = ?, FINISH_TIME = ? WHERE JOB_ID = ?", finish.day(), finish.milliseconds(), m_row);
            else
                row = transaction.execute("INSERT INTO JOBS (PROJECT_ID, PLUGIN_NAME, TASK_TYPE, START_DATE, START_TIME, FINISH_DATE, FINISH_TIME)"
                                          " VALUES (?, ?, ?, ?, ?, ?, ?) RETURNING JOB_ID",
                                          GetProjectId(), GetPluginName(), GetTaskType(), start.day(), start.milliseconds(), finish.day(),
                                          finish.milliseconds()).integer(0);
        });
        // Reached only when the transaction has gone through. If it throws, m_row keeps its value
        // and the next Finish tries the same insert or update.
        m_row = row;
    }

private:
    const Moment m_start;
    int m_row = 0; // none yet
    const std::shared_ptr<const TimeLimits> m_limits;
};

// "zarazi::12(Manual)"
QString keyOf(const IJournalEventInfo &info)
{
    // Tool, project and kind make up the key, so at most one task can be open for each
    // combination. The kind is used as an index and must be 0, 1 or 2.
    const TJournalIdent ident(info);
    return QString("%1::%2(%3)").arg(ident.GetPluginName(), QString::number(ident.GetProjectId()),
                                     std::array{"Unknown", "Manual", "Scheduled"}[ident.GetTaskType()]);
}

// Keeps the open tasks by key and a queue of ended ones that are still to be written. Both are
// used only under m_mutex.
class TJournalTaskManager : public Object<IJournalTaskManager>
{
public:
    void StartTask(const IJournalEventInfo &info) override
    {
        const QString key = keyOf(info);
        const auto task = std::make_shared<TJournalTask>(TJournalIdent(info), info.GetTimeStamp(), m_limits);
        const std::lock_guard lock(m_mutex);
        // A second start for a key that is open changes nothing; the first start time stays.
        if (!m_open.contains(key))
            m_open[key] = task;
    }
    void FinishTask(const IJournalEventInfo &info) override
    {
        const QString key = keyOf(info);
        const std::lock_guard lock(m_mutex);
        // take() gives null for an unknown key, so an end without a start is ignored.
        if (const auto task = m_open.take(key)) {
            m_ended.append({task, info.GetTimeStamp()});
            writeEnded();
        }
    }
    void FinishAll(const Moment &now) override
    {
        const std::lock_guard lock(m_mutex);
        for (const auto &task : std::exchange(m_open, {}))
            m_ended.append({task, now});
        writeEnded();
    }
    void SaveAll(const Moment &now) override
    {
        const std::lock_guard lock(m_mutex);
        // Before the first call m_saved.steady is 0, which rules out a sleep. Later, a wall clock
        // 3,600,000 ms ahead and a steady one only 30,000 ms ahead differ by 3,570,000, which is
        // above 60,000 and counts as one.
        const Moment last = std::exchange(m_saved, now);
        const bool slept = last.steady && millisecondsOf(now.wall) - millisecondsOf(last.wall) - (now.steady - last.steady) > 60'000;
        for (auto &task : m_open) {
            task->Finish(now);
            // Who never closes a tool would else find all hours under the day on which it was opened, and after a sleep of the machine
            // work that ended hours too early. With a limit there is one record.
            if ((slept || task->GetStartTime().date != now.wall.date) && m_limits->most <= 0)
                task = std::make_shared<TJournalTask>(TJournalIdent(task->GetPluginName(), task->GetProjectId(), task->GetTaskType()), now, m_limits);
        }
    }
    Ref<IJournalTask> FindTask(const IJournalEventInfo &info) const override
    {
        const QString key = keyOf(info);
        const std::lock_guard lock(m_mutex);
        return m_open.value(key);
    }
    bool IsTaskRunning(const IJournalEventInfo &info) const override { return bool(FindTask(info)); }
    QList<Ref<IJournalTask>> GetTasks() const override
    {
        const std::lock_guard lock(m_mutex);
        return m_open.values();
    }

private:
    struct Ended
    {
        // The task goes with the moment it ended, so a late write still records the true end.
        Ref<IJournalTask> task;
        Moment at;
    };

    // What can't be written waits for the next try, but not as an open record: the next start would go on with it, across all
    // the time between.
    void writeEnded()
    {
        // Call it with m_mutex held. An entry leaves the queue only after Finish has returned; if
        // that throws, it and those behind it stay, in order.
        for (; !m_ended.isEmpty(); m_ended.removeFirst())
            m_ended.first().task->Finish(m_ended.first().at);
    }

    mutable std::mutex m_mutex;
    QMap<QString, Ref<IJournalTask>> m_open;
    Moment m_saved; // the last time
    QList<Ended> m_ended;
    const std::shared_ptr<TimeLimits> m_limits = std::make_shared<TimeLimits>();
    // Declared last, so it is destroyed first and its callback can't meet limits that are gone.
    // The list holds the least and the most in seconds; a missing item reads as 0, which means
    // none.
    const core::Subscription m_settings{ConfigChannel, [this](const auto &sender, int code, const QVariant &limits) {
        if (code == TimeSettings && query<IJournal>(sender)) {
            m_limits->least = limits.toList().value(0).toLongLong();
            m_limits->most = limits.toList().value(1).toLongLong();
        }
    }, core::PosterThread};
};

} // namespace

Ref<IJournalTaskManager> CreateTaskManager()
{
    return std::make_shared<TJournalTaskManager>();
}

} // namespace Logbookmgr
