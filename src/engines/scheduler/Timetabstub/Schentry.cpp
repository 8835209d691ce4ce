/*
 * Switches the scheduler on and off and has the missed tasks dealt with before it first goes on.
 * SchedulerActivate follows the settings and ends in TrySwitchSchedulerState, at once or after a
 * delay; that one goes through handleMissed until it has succeeded once in the process. The two
 * flags they share have no lock and a dialog may open, so calls belong on the GUI thread.
 */
#include "Timetabstub/Schentry.h"
#include "Timetabstub/MissedTasks.h"
#include "core/Coreinst.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "zqBase/uKernelConsts.h"
#include <QApplication>
#include <QTimer>

namespace Timetabstub {

static bool missedHandled = false, asking = false;

static bool handleMissed(IScheduler &scheduler, const SchedulerConfig &config)
{
    const QString restored = QStringLiteral("RestoredBackup"), backup = platform::Registry::value(zqBase::RegCoreKey(), restored).toString();
    QList<MissedTask> missed = missedTasks(*scheduler.ScheduleManager(), config, !backup.isEmpty());
    // After a restored backup the user is asked even if show_expired is off.
    if (!missed.isEmpty() && (config.show_expired || !backup.isEmpty())) {
        MissedTasksDialog dialog(missed, backup, QApplication::activeWindow());
        // exec() runs an event loop in which the timer or the user can ask for the switch again;
        // the flag turns that call away.
        asking = true;
        const int result = dialog.exec();
        asking = false;
        // The scheduler stays off and the mark of the backup stays, so the next attempt asks
        // again.
        if (result != QDialog::Accepted)
            return false;
        missed = dialog.tasks();
    }
    applyActions(missed, scheduler);
    if (!backup.isEmpty())
        platform::remember(zqBase::RegCoreKey(), restored, QString());
    return true;
}

void TrySwitchSchedulerState()
{
    const auto scheduler = query<IScheduler>(core::SchedulerManager());
    if (!scheduler || asking)
        return;
    const bool active = scheduler->GetActive();
    // A scheduler found active also counts as handled. Switching it off therefore asks nothing,
    // nor does switching it on again.
    missedHandled = missedHandled || active || handleMissed(*scheduler, SchedulerConfig::read());
    if (missedHandled)
        scheduler->SetActive(!active);
}

void SchedulerActivate()
{
    const SchedulerConfig config = SchedulerConfig::read();
    if (!config.planer_activate)
        return;
    const auto activate = [] {
        const auto scheduler = query<IScheduler>(core::SchedulerManager());
        // If the user was quicker, and may have switched it off again, it stays as it is.
        if (scheduler && !scheduler->GetActive() && !missedHandled)
            TrySwitchSchedulerState();
    };
    if (config.activate_type == 2)
        QTimer::singleShot(std::chrono::minutes(config.planer_activate_timeout), qApp, activate);
    else
        activate();
}

} // namespace Timetabstub
