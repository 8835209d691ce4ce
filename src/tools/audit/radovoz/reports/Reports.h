#pragma once
// The audit's reports: their data is built into files, from which window, task and dashboard take it. What a report shows of
// its data is told by data/reports/definitions/audit.rpt. Any thread; building needs the site open, and no scan running.
#include "framework/contracts/Report.h"
#include "radovoz/Site.h"

namespace radovoz {

inline constexpr int ScanConfigurationReport = 40; // it tells of the user's own computer: never published, nor mailed by a task

// These write into ReportFolderOf(). False: one couldn't be built; that was told (ShowMessage), and its older file is gone.
// Both throw Abort when the thread is stopped; the reports that the first has left then say that they were interrupted.
bool BuildReports(const TSite &site, TBaseThread &thread); // then TDatas::HasReport() is true
bool BuildReport(const TSite &site, const TReportEntry &report, TBaseThread &thread);

// Those that the dashboard takes its figures from, by their files: built with each scan that is saved, the others when they are wanted.
inline constexpr QStringView OverviewReport = u"OverviewForVaxo.xml", RedirectsReport = u"Redirects.xml";
void BuildDashboardReports(const TSite &site);

bool ArchiveReports(const TSite &site); // copies them into the history. False: it has told why not

// A present or archived report, ready to be rendered, printed, exported or mailed. Both throw.
// When it has more rows of details than this, their longest lists end with "… and 120 more".
inline constexpr int MaxDetailRows = 10'000;
Ref<jxReport::IjxReport> OpenReport(const QString &fileName);
void LoadReport(jxReport::IjxReport &report, const QString &fileName);

} // namespace radovoz
