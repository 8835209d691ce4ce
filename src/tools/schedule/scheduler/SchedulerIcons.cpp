/*
 * Turns the scheduler's status, result and message numbers into the names of skin pictures.
 * Numbers outside a list get a fallback picture.
 */
#include "scheduler/SchedulerIcons.h"
#include "Timetabstub/Schedulerutils.h"
#include "zqStSkins/Pictures.h"

namespace scheduler {

QIcon picture(const QString &name)
{
    return zqStSkins::icon("plugin/scheduler/" + name);
}

QIcon statusPicture(int status)
{
    // The order follows the status numbers, counted from StatusQueued: that plus 2 gives
    // TASK_DISABLED.
    static const QStringList names{"QUEUED", "EXPIRED", "DISABLED", "STOPPED", "START_PENDING", "STOP_PENDING", "RUNNING",
                                   "CONTINUE_PENDING", "PAUSE_PENDING", "PAUSED"};
    return picture("TASK_" + names.value(status - Timetabstub::StatusQueued, "STOPPED"));
}

QIcon resultPicture(int exitCode)
{
    static const QStringList names{"OK", "WITH_INFO", "ERROR", "CRITICAL_ERROR"};
    return picture("TASK_DONE_" + names.value(exitCode - 1, "UNKNOWN"));
}

QIcon levelPicture(int level)
{
    // Level 2 is ERROR and 4 is INFO; 1 or 5 gives FATAL_ERROR.
    static const QStringList names{"ERROR", "WARNING", "INFO"};
    return picture("MESSAGE_ERROR_LEVEL_" + names.value(level - 2, "FATAL_ERROR"));
}

} // namespace scheduler
