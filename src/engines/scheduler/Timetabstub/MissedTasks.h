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

QList<MissedTask> missedTasks(const IScheduleManager &jobs, const SchedulerConfig &config);
void applyActions(const QList<MissedTask> &missed, IScheduler &scheduler);

class MissedTasksDialog : public QDialog
{
public:
    MissedTasksDialog(const QList<MissedTask> &missed, QWidget *parent);
    QList<MissedTask> tasks() const; // with the actions that were chosen

private:
    const QList<MissedTask> m_missed;
    QTableWidget *m_table;
};

} // namespace Timetabstub
