#pragma once
// The scheduler runs the tools' tasks when their time has come, or when somebody asks for it.
//
//     auto scheduler = query<Timetabstub::IScheduler>(core::SchedulerManager());
//     auto job = scheduler->ScheduleManager()->NewTaskDefinition(helper, project);
//     core::taskConfig<ScanSettings>(job->Task()).depth = 2;
//     scheduler->ScheduleManager()->Add(job);
//     scheduler->RunNow(job, false);
#include "core/Tasks.h"
#include <QDateTime>
#include <QTimeZone>

namespace Timetabstub {

// A time of the local wall clock, or null. A local QDateTime would be invalid in the hour that the clock skips in spring.
struct TimeStamp
{
    QDate date{};
    QTime time{};

    static TimeStamp now() { return at(QDateTime::currentDateTime()); }
    // Never goes back: the hour that autumn repeats is over after its first time, so that nothing starts twice in it.
    static TimeStamp at(const QDateTime &moment);
    // As databases have it: the day number (1 is the first day of the year 1) and milliseconds; null is 0 and 0.
    static TimeStamp of(int day, int milliseconds)
    {
        return day ? TimeStamp{QDate::fromJulianDay(day + 1721425), QTime::fromMSecsSinceStartOfDay(milliseconds)} : TimeStamp();
    }
    int day() const { return date.isValid() ? int(date.toJulianDay() - 1721425) : 0; }
    int milliseconds() const { return date.isValid() ? time.msecsSinceStartOfDay() : 0; }

    bool isNull() const { return !date.isValid(); }
    auto operator<=>(const TimeStamp &other) const
    {
        return std::pair(day(), milliseconds()) <=> std::pair(other.day(), other.milliseconds());
    }
    bool operator==(const TimeStamp &other) const { return (*this <=> other) == 0; }
};

inline TimeStamp TimeStamp::at(const QDateTime &moment)
{
    const QTimeZone zone = moment.timeZone();
    const QDateTime beforeChange = zone.previousTransition(moment).atUtc.addMSecs(-1).toTimeZone(zone);
    return std::max(TimeStamp{moment.date(), moment.time()}, TimeStamp{beforeChange.date(), beforeChange.time()});
}

enum FreqType { Once = 1, Daily = 4, Weekly = 8, Monthly = 16, MonthlyRelative = 32 };

// When a job runs; numbers as they are stored.
struct Schedule
{
    int freqType = 0;             // a FreqType; others never come due
    int freqInterval = 0;         // days; a bit for each weekday from Sunday = 1; the day of the month; see below
    int freqSubdayType = 0, freqSubdayInterval = 0; // stored only
    // MonthlyRelative: 1, 2, 4, 8 the first to fourth, 16 the last of what freqInterval tells: 1 to 7 Sunday to Saturday,
    // 8 a day, 9 Monday to Friday, 10 Saturday or Sunday.
    int freqRelativeInterval = 0;
    int freqRecurrenceFactor = 0; // every so many weeks or months
    TimeStamp activeStart{}, activeEnd{};

    bool operator==(const Schedule &) const = default;
};

// A scheduled job. Any thread; what it is told is kept by Save() only.
class ITaskDefinition : public virtual IInterface
{
public:
    static constexpr Iid<ITaskDefinition> iid{"{127D397D-630E-47E3-8029-A94C5AD5B25C}"};
    virtual int JobId() const = 0; // 0 until the first Save()
    virtual Ref<core::IPluginHelper> PluginHelper() const = 0;
    virtual Ref<core::ISiteGeneric> Site() const = 0; // none for tools that work without a project
    virtual Ref<core::ITask> Task() = 0; // made when first asked for, then kept; throws when the tool can't make it
    virtual int TaskStatus() const = 0;  // a core::TaskState; makes no task
    virtual QString Comments() const = 0;
    virtual void SetComments(const QString &comments) = 0;
    virtual Schedule GetSchedule() const = 0;
    virtual void SetSchedule(const Schedule &schedule) = 0; // computes nothing
    virtual bool Enabled() const = 0;
    virtual void SetEnabled(bool enabled) = 0; // true computes the next run, and holds only when there is one
    virtual TimeStamp NextRunDateTime() const = 0;
    virtual void SetNextRunDateTime(const TimeStamp &next) = 0; // null also disables it
    virtual int LastExitCode() const = 0; // 0 before the first run
    virtual bool IsQueued() const = 0;    // waits in the run queue, or its reports are being sent
    virtual int SessionId() const = 0;    // of the present or last run in this process, else 0
    virtual bool Publishing() const = 0;  // of its reports to clients
    virtual void SetPublishing(bool publishing) = 0;
    // Lives in memory only: no id, no rows, no session, no reports, not in the task map. Set before it is added.
    virtual bool IsTransient() const = 0;
    virtual void SetTransient(bool transient) = 0;
    virtual void Save() = 0;
    virtual void Delete() = 0; // does nothing while it is queued
};

// Any thread.
class IScheduleManager : public virtual IInterface
{
public:
    static constexpr Iid<IScheduleManager> iid{"{5C0B1B5B-3E1E-4B0F-9C55-1D2E8A6F7B90}"};
    virtual int Count() const = 0; // deleted ones included
    virtual Ref<ITaskDefinition> ByIndex(int index) const = 0; // none for a deleted one
    virtual Ref<ITaskDefinition> ByJobId(int id) const = 0;
    virtual int IndexOfTask(const Ref<core::ITask> &task) const = 0; // -1: it belongs to none
    // Unsaved and enabled, without a next run; it starts at the usual time of day, today or tomorrow.
    virtual Ref<ITaskDefinition> NewTaskDefinition(const Ref<core::IPluginHelper> &helper,
                                                   const Ref<core::ISiteGeneric> &project) = 0;
    virtual int Add(const Ref<ITaskDefinition> &definition) = 0; // saves it; its index
};

// Main thread, except where it says otherwise.
class IScheduler : public virtual IInterface
{
public:
    static constexpr Iid<IScheduler> iid{"{AA0EF690-963F-481F-B243-835B1D9F38B7}"};
    enum Refusal { NotNow = -1, LimitReached = -2 };
    enum StateKind { OnIdle, OnBusy, OffBusy, OffIdle };

    virtual bool GetActive() const = 0; // whether due tasks are started
    virtual void SetActive(bool active) = 0;
    virtual Ref<IScheduleManager> ScheduleManager() = 0;
    // Immediately: a Refusal, else the number of the session that has begun. Otherwise into the run queue, from any thread; 0.
    // Nothing (0) happens to one that is queued or at work.
    virtual int RunNow(const Ref<ITaskDefinition> &definition, bool immediately) = 0;
    // Takes it out of the run queue, from any thread; its task posts the state 0. False: it didn't wait there. If it was sending its
    // reports, it stops that.
    virtual bool Dequeue(const Ref<ITaskDefinition> &definition) = 0;
    // And empties the queue; what has ended still sends its reports. At the program's end a task that was due stays due.
    virtual void StopRunningTasks(bool programEnds = false) = 0;
    virtual void StopSending() = 0;      // for good, since the program ends: a mail server may be silent for minutes
    virtual int State() const = 0; // any thread; the program may end at OffIdle
    virtual void Shutdown() = 0;   // the last call
};

class ISchedulerEx : public virtual IInterface
{
public:
    static constexpr Iid<ISchedulerEx> iid{"{AAF4F48E-5C07-4CD2-9F5F-28112951D014}"};
    virtual void PostStatus() = 0; // "scheduler::status", for one that has just begun to listen
};

// A definition as its editor has it: a snapshot of its fields and its task's settings. Meanwhile it may join the run queue, but
// doesn't start: nothing runs with settings that are half edited.
class ITransactableObject : public virtual IInterface
{
public:
    static constexpr Iid<ITransactableObject> iid{"{E10F480D-7E23-482A-A54C-20F83ECE6EC2}"};
    virtual void BeginTransaction() = 0; // nested calls do nothing
    virtual void Commit() = 0;
    virtual void Rollback() = 0;
};

// A link "scheduler://task-run-error/" with a job's id opens the scheduler's window, which then gets this message with that id.
inline constexpr char ShowTaskLink[] = "scheduler://task-run-error/";
constexpr int WM_SHOWTASK = 2027;

} // namespace Timetabstub
