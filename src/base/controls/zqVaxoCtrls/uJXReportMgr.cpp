#include "zqVaxoCtrls/uJXReportMgr.h"
#include "core/Coreinst.h"
#include "framework/contracts/Clients.h"
#include "framework/contracts/Renderers.h"
#include "jxFactory/Data.h"
#include "framework/contracts/Report.h"
#include "platform/objects/Text.h"

using jxReport::IjxReport;

namespace zqVaxoCtrls {

TjxReportMgr::TjxReportMgr(QWidget *window, std::function<Ref<IInterface>()> report)
    : TReportMgr(window), m_report(std::move(report))
{
    const auto command = [this](ReportAction action, void (IjxReport::*run)()) {
        On(action, [this, run] {
            if (const auto report = query<IjxReport>(GetReports()))
                (report.get()->*run)();
        });
    };
    command(ReportAction::Print, &IjxReport::Print);
    command(ReportAction::Preview, &IjxReport::Preview);
    command(ReportAction::Export, &IjxReport::Export);
    On(ReportAction::Mail, [this] {
        const auto reports = GetReports();
        const IjxReport::Letter letter{.format = jxReport::IreportRendererMHT::iid};
        if (const auto report = query<IjxReport>(reports))
            report->Mail(letter);
        else if (const auto message = query<jxReport::IjxReportMessage>(reports))
            message->Send(letter);
    });
    On(ReportAction::Publish, [this] {
        if (const auto reports = query<clients::IPublishableReport>(GetReports()))
            reports->Publish(true);
    });
}

Ref<IInterface> TjxReportMgr::GetReports()
{
    const auto splash = core::manager<jxFactory::IjxSplashFactory>("jxFactory")->NewSplash(platform::tr("Generating report... Please wait."));
    if (const auto report = m_report())
        return report;
    throw Abort();
}

} // namespace zqVaxoCtrls
