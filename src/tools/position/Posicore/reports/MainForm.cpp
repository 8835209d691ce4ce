/*
 * Passes a request for a first scan from the registry to the report it names: that report is
 * opened first, and its page then collects the request.
 */
#include "Posicore/reports/MainForm.h"
#include "JXSECmn/Tools.h"
#include "Posicore/ProjectStore.h"

namespace Posicore {

int TZaraziMainForm::FindProject(const QString &url)
{
    return TProjectStore(url).Id();
}

JXSEBaseDlg::TReportManagerFrame *TZaraziMainForm::GetReportManagerFrame()
{
    return new TZaraziReportManagerFrame(*this);
}

TZaraziReportManagerFrame::TZaraziReportManagerFrame(JXSEBaseDlg::TBaseForm &window)
    : TReportManagerFrame(window, {"Zarazi", toolRankings, "Posicore"})
{
    if (JXSECmn::reg_GetWide("Zarazi", "auto_scan_url") == window.GetProjectUrl())
        m_autoScan = JXSECmn::reg_GetInt("Zarazi", "auto_scan_rep");
    // Deleted even when it was for another site, so that it can't start a scan later.
    for (const char *name : {"auto_scan_url", "auto_scan_rep"})
        JXSECmn::reg_Delete("Zarazi", name);
}

bool TZaraziReportManagerFrame::TakeAutoScan(int report)
{
    // The first call uses up the request, even if `report` is a different one.
    return std::exchange(m_autoScan, 0) == report;
}

int TZaraziReportManagerFrame::ReadLastReport() const
{
    return m_autoScan ? m_autoScan : TReportManagerFrame::ReadLastReport();
}

} // namespace Posicore
