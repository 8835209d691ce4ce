#pragma once
// What the journal's manager and its window share.
#include "Logbookmgr/Journal.h"
#include "platform/database/Database.h"

namespace Logbookmgr {

// The one connection, open while somebody holds it. Any thread. Throws when it can't be opened.
std::shared_ptr<platform::Database> JournalDatabase();
int nextId(const char *generator);

struct JournalConfig
{
    bool log_scheduled_task = true, ignore_schedule_pause = false, use_task_comment = true;
    bool start_shift = false; // shorter work than so many minutes isn't recorded:
    int start_shift_value = 1;
    bool time_limit = false; // longer work counts as so many minutes:
    int time_limit_value = 35;
    bool notes_add_info = false;

    static JournalConfig read();
    void write() const; // and tells the manager
    void fields(auto &&field)
    {
        field("log_scheduled_task", log_scheduled_task);
        field("ignore_schedule_pause", ignore_schedule_pause);
        field("use_task_comment", use_task_comment);
        field("start_shift", start_shift);
        field("start_shift_value", start_shift_value);
        field("time_limit", time_limit);
        field("time_limit_value", time_limit_value);
        field("notes_add_info", notes_add_info);
    }
};

constexpr qint64 DayLength = 86400000;
inline qint64 millisecondsOf(const TimeStamp &stamp) { return stamp.day() * DayLength + stamp.milliseconds(); }
inline TimeStamp stampOf(qint64 milliseconds) { return TimeStamp::of(int(milliseconds / DayLength), int(milliseconds % DayLength)); }
qint64 wholeSeconds(qint64 milliseconds); // the nearest; halves go to the even one

// In queries of JOBS: a record's length in milliseconds.
inline constexpr char SpentSql[] = "((FINISH_DATE - START_DATE) * 86400000 + FINISH_TIME - START_TIME)";

} // namespace Logbookmgr
