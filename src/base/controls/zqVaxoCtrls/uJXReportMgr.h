#pragma once
// The report commands of a tool window whose reports come from the report engine.
//
//     m_reports = new TjxReportMgr(this, [this] { return makeReport(); }); // an IjxReport or an IjxReportMessage
//     m_reports->SetEnabled(ReportAction::Print, hasData);
#include "platform/objects/Interface.h"
#include "zqVaxoCtrls/uReportMgr.h"

namespace zqVaxoCtrls {

class TjxReportMgr : public TReportMgr
{
public:
    TjxReportMgr(QWidget *window, std::function<Ref<IInterface>()> report); // none ends the command silently
    Ref<IInterface> GetReports(); // under the notice that a report is made

private:
    std::function<Ref<IInterface>()> m_report;
};

} // namespace zqVaxoCtrls
