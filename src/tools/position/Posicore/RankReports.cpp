/*
 * Fills a jxReport report with the tables that a selection would show on its page. FillReport
 * passes selections with listings on to FillListingReport; for the others it loads score or rank
 * data, builds the matching tree table and binds it to a local tree. addTable then writes that
 * tree into the report under a name made of the comparison's id and the view's id. The same name
 * goes into the "mail_options" row and, for ranks, into the "summary" row, which ties the three
 * together.
 */
#include "Posicore/RankReports.h"
#include "Posicore/Listings.h"
#include "Posicore/RankTables.h"
#include "Posicore/ScoreTables.h"
#include "core/Coreinst.h"
#include "framework/contracts/Report.h"
#include "jxFactory/Data.h"
#include "jxReportTree/Sources.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "zqStSkinTree/TreeCtrl.h"

using namespace JXSECmn;

namespace Posicore {
namespace {

template<class Source>
Ref<Source> dataSource()
{
    return core::manager<jxReport::IreportManager>("jxReport")->DataSource<Source>();
}

// Gives the table's name.
QString addTable(const Ref<jxFactory::IjxData> &report, const TComparedScans &data, zqTreeTable::ITreeTable &table, const QString &viewId)
{
    // Thrown before the first table is written, so a selection without days leaves no
    // "mail_options" row behind.
    if (data.Days().isEmpty())
        throw Exception(tr("No data is available for this report."));
    const QString comparison = ComparisonId(data.Compared().Mode), name = comparison + viewId;
    const auto source = dataSource<jxReportTree::IreportDataSourceTree>();
    source->SetTree(*table.Tree());
    source->FillAs(report, name);
    const auto options = report->Table("mail_options")->AddRow();
    options->SetValue("info", comparison);
    options->SetValue("data", name);
    SetCompareRepInfo(*report->Params(), data.Selection().Profile.Name, data.Compared());
    return name;
}

} // namespace

QString ComparisonId(TReportCmp mode)
{
    // Every mode but rcNone and rcBest counts as "comp".
    return mode == rcNone ? "none" : mode == rcBest ? "best" : "comp";
}

QString ReportIdOf(int report)
{
    static const QMap<int, QString> ids{{repMySite, "RK12"}, {repCompetitors, "RK13"}, {repScore, "RK14"}, {repIndexed, "RK02"}, {repCompetitorsIndexed, "RK04"}};
    // A report that is not in the map gives an empty string.
    return ids.value(report);
}

void FillReport(jxReport::IjxReport &report, const TProjectStore &store, const TSelection &selection, const TComparison &comparison, int view)
{
    if (selection.HasListings())
        return FillListingReport(report, store, selection, comparison, view);
    const auto values = report.GetData();
    // Declared before the data and the table that is bound to it, so it is destroyed after them.
    zqStSkinTree::TTree tree;
    if (selection.Report == repScore) {
        TScoreData data(store, selection);
        data.Load(comparison);
        const auto table = BuildScoreTable(data, view);
        table->Bind(&tree);
        addTable(values, data, *table, ScoreViewIds[view]);
        return;
    }
    TRankData data(store, selection);
    data.Load(comparison);
    // The view is a place in this report's own list of views, and at() needs it to be within that
    // list.
    const TRankTable built = BuildRankTable(data, RankViews(selection.Report).at(view));
    built.Table->Bind(&tree);
    const QString name = addTable(values, data, *built.Table, RankViewId(built.View));
    const auto summary = values->Table("summary")->AddRow();
    summary->SetValue("id", name);
    for (const auto &[figure, count] : built.Summary.ReportValues())
        summary->SetValue(figure, count);
}

} // namespace Posicore
