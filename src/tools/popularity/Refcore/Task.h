#pragma once
// The link tool's scheduled task.
#include "JXSEBaseDlg/ScanTask.h"
#include "Refcore/DezariScanTypesUnit.h"

namespace Refcore {

struct TReportRequest // of a mailed report
{
    TDezariScanRecord Record;
    QString ProfileName{};
    JXSECmn::TComparison Comparison{};
    int View = 0; // from 0, in the order of the page's views
    QString FilterName{}, FilterData{}; // a published one has those of its page
};
// Called on the main thread, with a report made by ReportIdOf(). What it throws goes into the task's log.
using TFillReport = std::function<void(jxReport::IjxReport &, const TReportRequest &)>;

Ref<JXSEBaseDlg::TScanTask> CreateDezariTask(const Ref<core::IPluginHelper> &helper, const Ref<core::ISiteGeneric> &project, TFillReport fill);
Ref<core::IPluginExtension> CreateDezariTaskForm(const Ref<core::IPluginHelper> &helper, const Ref<core::ITask> &task);
JXSEBaseDlg::TScanTaskConfig DezariTaskConfig(TScanCode scan, int profileId); // the settings of a task that scans this

} // namespace Refcore
