/*
 * Holds one scheduled job in memory, makes its tool's task on first demand and writes the job to
 * the store. Setters change only the copy in memory; Save() stores it, with the settings read from
 * the live task when there is one. An edit starts with a snapshot that Rollback() puts back, and
 * passNextRun() steps past a run that has come, which stayDue() can return. Calls into the task or
 * the store are made without m_mutex, and where both locks are needed m_saving comes first.
 */
#include "Timetabler/TaskDefinition.h"
#include "platform/objects/Text.h"

namespace Timetabler {

Job TaskDefinition::job() const
{
    const std::lock_guard lock(m_mutex);
    return m_job;
}

Job TaskDefinition::withSettings() const
{
    Job now = job();
    // Settings are changed on the live task, so those in m_job may be behind. Without a task, the
    // loaded ones still hold.
    if (const auto config = query<core::ITaskConfig>(madeTask()))
        now.settings = config->Save();
    return now;
}

int TaskDefinition::TaskStatus() const
{
    const auto task = madeTask();
    return task ? task->Status() : core::Stopped;
}

Ref<core::ITask> TaskDefinition::madeTask() const
{
    const std::lock_guard lock(m_mutex);
    return m_task;
}

Ref<core::ITask> TaskDefinition::Task()
{
    if (const auto task = madeTask())
        return task;
    // Its constructor may wait for the main thread, so it runs without a lock; the first of two wins.
    const auto task = core::create<core::ITask>(m_helper, m_site);
    if (!task)
        throw Exception(tr("%1 has no task for the scheduler").arg(m_helper->Info().name));
    // Load the settings before the task is shared below, so that no other thread gets it with its
    // defaults.
    if (const auto config = query<core::ITaskConfig>(task); config && !job().settings.isEmpty())
        config->Load(job().settings);
    const std::lock_guard lock(m_mutex);
    if (!m_task)
        m_task = task;
    return m_task;
}

void TaskDefinition::SetComments(const QString &comments)
{
    const std::lock_guard lock(m_mutex);
    m_job.comments = comments;
}

void TaskDefinition::SetSchedule(const Timetabstub::Schedule &schedule)
{
    const std::lock_guard lock(m_mutex);
    m_job.schedule = schedule;
}

void TaskDefinition::SetEnabled(bool enabled)
{
    const std::lock_guard lock(m_mutex);
    // Computed from the schedule as it is now, so a new one has to be set before this call.
    m_job.nextRun = enabled ? Timetabstub::nextStart(m_job.schedule, TimeStamp::now()) : TimeStamp();
    m_job.enabled = !m_job.nextRun.isNull();
}

void TaskDefinition::SetNextRunDateTime(const TimeStamp &next)
{
    const std::lock_guard lock(m_mutex);
    m_job.nextRun = next;
    m_job.enabled = m_job.enabled && !next.isNull();
}

void TaskDefinition::SetPublishing(bool publishing)
{
    const std::lock_guard lock(m_mutex);
    m_job.publishing = publishing;
}

void TaskDefinition::setLastExitCode(int code)
{
    const std::lock_guard lock(m_mutex);
    m_job.lastExitCode = code;
}

// For example, a daily job due on Monday at 9:00 moves to Tuesday at 9:00, and m_passed keeps both
// times. If it isn't due or is being edited, a null goes into m_passed, which makes stayDue()
// refuse.
void TaskDefinition::passNextRun()
{
    const TimeStamp due = Timetabstub::isDue(*this) && !isEdited() ? NextRunDateTime() : TimeStamp();
    if (!due.isNull()) {
        SetEnabled(true);
        Save();
    }
    const std::lock_guard lock(m_mutex);
    m_passed = {due, m_job.nextRun};
}

bool TaskDefinition::stayDue()
{
    {
        // The lock must end before Save(), which takes m_mutex again. A second call fails the test
        // below, since the next run is then the first time of the pair.
        const std::lock_guard lock(m_mutex);
        if (m_passed.first.isNull() || m_job.nextRun != m_passed.second)
            return false;
        m_job.nextRun = m_passed.first;
        // The run that was passed may have been the last one, which left the job disabled.
        m_job.enabled = true;
    }
    Save();
    return true;
}

void TaskDefinition::Save()
{
    // Held for the whole save, so that two first saves don't both go out with id 0, and Delete()
    // can't come in between.
    const std::lock_guard saving(m_saving);
    if (deleted || m_transient)
        return;
    const int id = m_store->save(withSettings());
    // Take over the id alone: other fields may have been changed while the store was writing.
    const std::lock_guard lock(m_mutex);
    m_job.id = id;
}

void TaskDefinition::Delete()
{
    const std::lock_guard saving(m_saving);
    if (queued || deleted)
        return;
    if (const int id = JobId())
        m_store->remove(id);
    // Set under m_saving, so a Save() that waited for it finds the mark and doesn't write the row
    // again.
    deleted = true;
}

void TaskDefinition::BeginTransaction()
{
    Task(); // its editor is about to make it, and its defaults have to come back too
    // Taken before the lock, because withSettings() locks m_mutex itself.
    const Job now = withSettings();
    const std::lock_guard lock(m_mutex);
    if (!m_snapshot)
        m_snapshot = now;
}

void TaskDefinition::Commit()
{
    const std::lock_guard lock(m_mutex);
    m_snapshot.reset();
}

void TaskDefinition::Rollback()
{
    std::unique_lock lock(m_mutex);
    if (!m_snapshot)
        return;
    Job before = *std::exchange(m_snapshot, std::nullopt);
    before.id = m_job.id; // these two are nobody's edits
    before.lastExitCode = m_job.lastExitCode;
    m_job = before;
    // Load() is the tool's code; if it asked this definition for anything under the lock, it would
    // wait forever.
    lock.unlock();
    if (const auto config = query<core::ITaskConfig>(madeTask()))
        config->Load(before.settings);
}

bool TaskDefinition::isEdited() const
{
    const std::lock_guard lock(m_mutex);
    return m_snapshot.has_value();
}

} // namespace Timetabler
