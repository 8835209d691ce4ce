#pragma once
// The dashboard as a web page with the user's branding, for printing, saving and mailing. Main thread.
#include "dashboard/ReportQueue.h"
#include "zqExport/ExportPage.h"

namespace dashboard {

// The projects are those that the blocks were made for, also when they are gone by now; the additions are those of the reports' titles.
void Export(const QString &profileName, const QList<Ref<core::ISiteGeneric>> &projects, const QList<TBlockReport> &blocks,
    const QStringList &additions, zqExport::TExportPage &page);

} // namespace dashboard
