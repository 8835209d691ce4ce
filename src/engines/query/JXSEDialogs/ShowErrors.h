#pragma once
#include "platform/objects/Interface.h"

namespace JXSEJobCmn {
class IJXSEJob;
}

namespace zqDataStore {
class IIdStore;
}

namespace JXSEDialogs {

// What went wrong in scans: the failed tasks of the jobs. `source` is the tool's name.
void SEShowErrorsDetail(const QList<Ref<JXSEJobCmn::IJXSEJob>> &jobs, const QString &source);
inline void SEShowErrorsDetail(const Ref<JXSEJobCmn::IJXSEJob> &job, const QString &source)
{
    SEShowErrorsDetail(QList{job}, source);
}

// The same for pages that couldn't be read: a child for each, with 0 its address, 1 the code, 2 the message, 3 the detail.
void ShowErrorsDetail3(const Ref<zqDataStore::IIdStore> &errors, const QString &source);

} // namespace JXSEDialogs
