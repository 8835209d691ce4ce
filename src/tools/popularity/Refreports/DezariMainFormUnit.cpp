/*
 * Ties the link tool's window to its project lookup and to the frame that manages its report tabs.
 * The frame keeps the id of the last report in the data store under one key.
 */
#include "Refreports/DezariMainFormUnit.h"
#include "JXSEBaseDlg/ReportManager.h"
#include "JXSECmn/Projects.h"
#include "Refcore/DezariScanTypesUnit.h"

namespace Refreports {
namespace {

class TDezariReportManagerFrame : public JXSEBaseDlg::TReportManagerFrame
{
public:
    explicit TDezariReportManagerFrame(JXSEBaseDlg::TBaseForm &window) : TReportManagerFrame(window, {"Dezari", Refcore::toolLinks, "Refreports"}) {}

private:
    static constexpr char lastReport[] = "ActiveDezariReport";
    // A stored text that is not a number, an empty one included, reads as 0.
    int ReadLastReport() const override { return JXSECmn::ReadDataStoreStr(lastReport).toInt(); }
    void WriteLastReport(int reportId) const override { JXSECmn::WriteDataStoreStr(lastReport, reportId); }
};

} // namespace

int TDezariMainForm::FindProject(const QString &url)
{
    return Refcore::DezariProjectId(url);
}

JXSEBaseDlg::TReportManagerFrame *TDezariMainForm::GetReportManagerFrame()
{
    return new TDezariReportManagerFrame(*this);
}

} // namespace Refreports
