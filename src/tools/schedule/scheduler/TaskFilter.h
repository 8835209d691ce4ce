#pragma once
// Named filters of the task map.
#include "scheduler/Common.h"
#include <QSet>

namespace scheduler {

// A task passes when it has one of the chosen options in each group that is switched on.
struct TaskFilter
{
    static constexpr int AllTasks = 0; // the id of the one that can't be changed

    int id = AllTasks, grouporder = -1;
    QString name{};
    bool bytaskstatus = false, enabled = false, notenabled = false;
    bool byprocessstatus = false, notrunning = false, running = false, queued = false;
    bool bypublish = false, publish = false, notpublish = false;
    bool byresult = false, success = false, additionalinfo = false, warnings = false, expired = false, neverstarted = false;
    bool byemail = false, emailenabled = false, emailnotenabled = false;

    bool passes(const Timetabstub::ITaskDefinition &definition, const QSet<int> &mailingJobs) const;
};

QList<TaskFilter> readFilters();
int newFilterId();
void writeFilter(const TaskFilter &filter);
void deleteFilter(int id);

bool EditFilter(TaskFilter &filter); // in a dialog; false: cancelled

} // namespace scheduler
