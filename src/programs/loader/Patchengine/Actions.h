#pragma once
#include "Patchengine/Tasks.h"

namespace Patchengine {

void DoAction(const TUPAction &action); // an Abort when a program that it runs was cancelled

// While it lives, the transaction log can have the restore commands of a step run: by a record of this class with the step's number.
class TRestoreSteps
{
public:
    static constexpr char classId[] = "{CFF148FA-1E37-4BF2-86D0-082A964D88E3}";
    explicit TRestoreSteps(const QList<TUPAction> &actions);
    ~TRestoreSteps();
    Q_DISABLE_COPY_MOVE(TRestoreSteps)
};

} // namespace Patchengine
