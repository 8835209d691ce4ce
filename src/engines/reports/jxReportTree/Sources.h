#pragma once
// What only those know who show charts and trees: they fill reports from them, and are filled from reports.
//
//     const auto source = core::manager<IreportManager>("jxReport")->DataSource<IreportDataSourceTree>();
//     source->SetTree(tree);
//     source->Fill(report->GetData());
//
//     const auto renderer = report->Renderer<IreportRendererChart>();
//     renderer->SetChart(*chart);
//     renderer->Render();
#include "framework/contracts/Renderers.h"
#include "jxFactory/Data.h"

namespace PlotwiseImpl {
class TXChart;
}
namespace XSvxPack {
class IXSvxChart;
}
namespace zqStSkinTree {
class TTree;
}

namespace jxReportTree {

using namespace jxReport;

// What is set has to live until the call that reads it.
class IreportRendererChart : public virtual IreportRenderer
{
public:
    static constexpr Iid<IreportRendererChart> iid{"{814028A6-4397-4AAE-8492-4BCE1156C18E}"};
    virtual void SetChart(XSvxPack::IXSvxChart &chart) = 0; // Render() fills it and gives nothing
    virtual void SetPie(bool pie) = 0; // whatever kinds of series the definition has
};

class IreportDataSourceChart : public virtual IreportDataSource
{
public:
    static constexpr Iid<IreportDataSourceChart> iid{"{814028A7-4397-4AAE-8492-4BCE1156C18E}"};
    // Its picture stands in the report in place of the chart that the renderer id names; without a name the only one.
    virtual void SetChart(PlotwiseImpl::TXChart &chart, const QString &name) = 0;
};

class IreportDataSourceTree : public virtual IreportDataSource
{
public:
    static constexpr Iid<IreportDataSourceTree> iid{"{10E7130A-C137-4ACE-9824-6EFE83F2B33A}"};
    virtual void SetTree(zqStSkinTree::TTree &tree) = 0; // as the user sees it; its table is called "tree"
    virtual void FillAs(const Ref<jxFactory::IjxData> &data, const QString &name) = 0; // under another name
};

// How the link of a cell begins that comes from <link rlink="name=value&amp;…">, and leads to another report.
inline constexpr QLatin1StringView ReportLink("rlink:");

class IrenderedReportTree : public virtual IrenderedReport
{
public:
    static constexpr Iid<IrenderedReportTree> iid{"{6AB273AF-3F0B-4585-BB78-4A92211A3D3F}"};
    virtual void ShowIn(zqStSkinTree::TTree &tree) = 0; // which needs this object no longer
};

} // namespace jxReportTree
