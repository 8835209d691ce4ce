#pragma once
// The dashboard as a web page with the user's branding, for printing, saving and mailing. Main thread.
#include "dashboard/ReportQueue.h"
#include "zqExport/ExportPage.h"

namespace dashboard {

// The additions are those of the reports' titles.
void Export(const TDashboardProfile &profile, const QList<TBlockReport> &blocks, const QStringList &additions, zqExport::TExportPage &page);

} // namespace dashboard
