#pragma once
#include "Timetabstub/Scheduler.h"

namespace Timetabstub {

// The first start that is later than `now`; null when there is none.
TimeStamp nextStart(const Schedule &schedule, const TimeStamp &now);
TimeStamp EstimatedRunDateTimeFromNow(const ITaskDefinition &definition);

// Its time has come, or passed while the scheduler was off.
bool isDue(const ITaskDefinition &definition);

// A value of a task's short description: "report", "profile" …
QString descriptionValue(const QString &description, const QString &name);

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
