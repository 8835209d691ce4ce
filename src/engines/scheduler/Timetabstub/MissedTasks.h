#pragma once
// What becomes of the jobs whose time passed while the scheduler was off.
#include "Timetabstub/Schedulerutils.h"
#include <QDialog>

class QTableWidget;

namespace Timetabstub {

enum class MissedAction { RunNow = 1, RunWithNext, AdjustNextRun, Deactivate };
QStringList missedActionNames(); // in that order

struct MissedTask
{
    Ref<ITaskDefinition> definition;
    MissedAction action;
};

// Those of a restored backup may have run since it was made: they aren't to send their reports twice.
QList<MissedTask> missedTasks(const IScheduleManager &jobs, const SchedulerConfig &config, bool fromBackup);
void applyActions(const QList<MissedTask> &missed, IScheduler &scheduler);

class MissedTasksDialog : public QDialog
{
public:
    MissedTasksDialog(const QList<MissedTask> &missed, const QString &backup, QWidget *parent); // the date of one restored since the last start
    QList<MissedTask> tasks() const; // with the actions that were chosen

private:
    const QList<MissedTask> m_missed;
    QTableWidget *m_table;
};

} // namespace Timetabstub
