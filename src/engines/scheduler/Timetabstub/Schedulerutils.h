#pragma once
#include "Timetabstub/Scheduler.h"

namespace Timetabstub {

// The first start that is later than `now`; null when there is none.
TimeStamp nextStart(const Schedule &schedule, const TimeStamp &now);
TimeStamp EstimatedRunDateTimeFromNow(const ITaskDefinition &definition);

// Its time has come, or passed while the scheduler was off.
bool isDue(const ITaskDefinition &definition);

// The task's state while it is at work (core::TaskState), else one of these.
enum IdleStatus { StatusQueued = -3, StatusExpired = -2, StatusDisabled = -1, StatusWaiting = 0 };
int DecodeTaskStatus(const ITaskDefinition &definition);

bool isMultiTask(const core::IPluginHelper &tool); // it waits for tasks of its own
QList<Ref<ITaskDefinition>> definitions(const IScheduleManager &jobs); // without the deleted ones

// Texts for people.
enum class Wording { Short, Long };
QString SchedulerDescription(const Schedule &schedule, Wording wording); // "Daily"; "Daily, every 3 day(s)"
QString NextRunTimeDescription(const ITaskDefinition &definition);       // "Running", "Never", or date and time
QString TimeStampToStr(const TimeStamp &stamp);
QString TimeStampToStrDef2(const TimeStamp &stamp, const QString &ifNull); // the date alone, in parentheses

// The numbers of a Schedule. Days are Qt::DayOfWeek; unknown places and kinds have no name.
constexpr int weekdayBit(int day) { return 1 << day % 7; }
QString weekdayName(int day);  // "Mon"
QString placeName(int place);  // "First"
QString dayKindName(int kind); // "Sunday", "Weekend day"

// A value of a task's short description: "report", "profile" …
QString descriptionValue(const QString &description, const QString &name);
QString taskText(core::ITask &task); // its report and profile, or its tool
QString goToTask(const ITaskDefinition &definition); // HTML: a link that shows it in the scheduler's window

// The section "scheduler.config" of the settings storage.
struct SchedulerConfig
{
    int start_at = 72000000; // time of day of new definitions, in milliseconds
    int concurrent_activities = 10; // 0 starts none
    bool planer_activate = true; // after the program's start
    int activate_type = 1;       // 1 at once, 2 after so many minutes:
    int planer_activate_timeout = 5;
    int show_expired = 1; // ask about missed tasks, else take the default
    int default_action = 1;
    bool clear_P = true; // drop sessions older than so many days
    int clear_P_value = 60;
    bool clear_Q = false; // keep only so many sessions
    int clear_Q_value = 700;

    static SchedulerConfig read();
    void write() const; // and tells the engine
    void fields(auto &&field)
    {
        field("start_at", start_at);
        field("concurrent_activities", concurrent_activities);
        field("planer_activate", planer_activate);
        field("activate_type", activate_type);
        field("planer_activate_timeout", planer_activate_timeout);
        field("show_expired", show_expired);
        field("default_action", default_action);
        field("clear_P", clear_P);
        field("clear_P_value", clear_P_value);
        field("clear_Q", clear_Q);
        field("clear_Q_value", clear_Q_value);
    }
};

} // namespace Timetabstub
