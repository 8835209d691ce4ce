#pragma once
#include "platform/objects/Interface.h"

namespace JXSEJobCmn {
class IJXSEJob;
}

namespace JXSEDialogs {

// What went wrong in scans: the failed tasks of the jobs. `source` is the tool's name.
void SEShowErrorsDetail(const QList<Ref<JXSEJobCmn::IJXSEJob>> &jobs, const QString &source);
inline void SEShowErrorsDetail(const Ref<JXSEJobCmn::IJXSEJob> &job, const QString &source)
{
    SEShowErrorsDetail(QList{job}, source);
}

} // namespace JXSEDialogs
