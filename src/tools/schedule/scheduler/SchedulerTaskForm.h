#pragma once
#include "scheduler/Common.h"

namespace scheduler {

// The dialog "Task configuration"; a multi-task's has only the first page, since its owner decides about the rest. True: it ended
// with OK, and the definition is saved unless it began to run meanwhile. Otherwise all is as it was, the task's own settings too.
bool EditTask(const Definition &definition);

} // namespace scheduler
