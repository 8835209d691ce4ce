/*
 * Loads scans for the comparisons a report needs and writes them into it as named tables, summary
 * rows and parameters. TPublicData::GetData() fills m_data with one data object per comparison
 * mode, and TPublicData::FillReport() reads them from there, so the loading has to come first.
 * Reports with listings go to the listing functions, the others through fillRanks() and addView().
 * Table names are a comparison id followed by a view id, such as "comp_by_se", and the summary
 * rows and mail options refer to tables by these names. PublicReport() adds its parameters, fills
 * the report and publishes it last.
 */
#include "Posicore/reports/RankReports.h"
#include "JXSECmn/Debug.h"
#include "JXSECmn/Tools.h"
#include "Posicore/listings/ListingRows.h"
#include "Posicore/reports/RankTables.h"
#include "Posicore/reports/ScoreTables.h"
#include "core/Coreinst.h"
#include "core/Dashboard.h"
#include "framework/contracts/Clients.h"
#include "framework/contracts/Report.h"
#include "jxFactory/Data.h"
#include "jxReportTree/Sources.h"
#include "platform/objects/Text.h"
#include "zqBase/OnlineService.h"
#include "zqStSkinTree/TreeCtrl.h"

using namespace JXSECmn;

namespace Posicore {
namespace {

using Values = Ref<jxFactory::IjxData>;

// The ids stand in the order of RankViews(), since a view number is used as an index into both
// lists.
QStringList viewIds(int report)
{
    if (report == repScore)
        return ScoreViewIds;
    QStringList ids;
    for (const TRankView view : RankViews(report))
        ids += RankViewId(view);
    return ids;
}

void addTable(const Values &report, const QString &name, zqTreeTable::ITreeTable &table)
{
    // The tree is a local carrier between the table and the report source. FillAs() has to run
    // while it exists, after the table is bound and the source has been given the tree.
    zqStSkinTree::TTree tree;
    table.Bind(&tree);
    const auto source = core::manager<jxReport::IreportManager>("jxReport")->DataSource<jxReportTree::IreportDataSourceTree>();
    source->SetTree(tree);
    source->FillAs(report, name);
}

void addView(const Values &report, const QString &name, const TComparedScans &data, int view, const TRankFilter &filter)
{
    // The cast relies on GetData(), which makes a TScoreData for exactly this report. Score views
    // end here, without a summary row.
    if (data.Selection().Report == repScore)
        return addTable(report, name, *BuildScoreTable(static_cast<const TScoreData &>(data), view));
    const TRankTable built = BuildRankTable(static_cast<const TRankData &>(data), RankViews(data.Selection().Report).at(view), filter);
    addTable(report, name, *built.Table);
    const auto summary = report->Table("summary")->AddRow();
    // The same name as the table's, which ties the figures to their view.
    summary->SetValue("id", name);
    for (const auto &[figure, count] : built.Summary.ReportValues())
        summary->SetValue(figure, count);
    // HideZeros() sets its value and never clears it, so one view that has found nothing is enough
    // to set it for the whole report.
    HideZeros(*report->Params(), data, built.Summary.Found);
}

// What the reader chooses among.
void addComparison(const Values &report, TReportCmp mode, int period, const TComparedDays &days)
{
    const auto row = report->Table("summary")->AddRow();
    row->SetValue("id", ComparisonId(mode));
    row->SetValue("date", DayNumber(days.Last));
    // Without a comparison the row has no "comp". The best result is compared over a period, so
    // its first day stands in for the compared day.
    if (mode != rcNone)
        row->SetValue("comp", DayNumber(mode == rcBest ? days.PeriodStart : days.Compared));
    row->SetValue("name", mode == rcNone ? tr("None") : mode == rcBest ? BestPeriodName(period)
                                                      : days.Mode == rcPrev ? tr("Previous") : FormatDateShort(days.Compared));
}

QString descriptionOf(int report)
{
    return report == repMySite   ? tr("This report shows the positions of your website in the search engine results")
        : report == repScore     ? tr("This report outlines your and your competitors' ranking score")
                                 : tr("This report allows you to compare your positions with those of your competitors");
}

// The line says that already.
QString withoutWord(const QString &name, const QString &word)
{
    // The added spaces make the word match as a whole and also at either end: "Main profile"
    // becomes "Main", "Profiles" stays. A name that is nothing but the word comes out empty.
    return QString(u' ' + name + u' ').replace(u' ' + word + u' ', " ", Qt::CaseInsensitive).trimmed();
}

} // namespace

QString ComparisonId(TReportCmp mode)
{
    // Comparing with the previous scan and with a chosen date share "comp", so a report can hold
    // the tables of one of them at a time.
    return mode == rcNone ? "none" : mode == rcBest ? "best" : "comp";
}

void HideZeros(core::InamedValues &params, const TComparedScans &data, int found)
{
    if (!found && !data.AbsentQueries().isEmpty())
        params.SetValue("report::summary_nonzero", true);
}

QString ReportIdOf(int report)
{
    static const QMap<int, QString> ids{{repMySite, "RK12"}, {repCompetitors, "RK13"}, {repScore, "RK14"}, {repIndexed, "RK02"}, {repCompetitorsIndexed, "RK04"}};
    // An unknown report gives an empty string, which IsPublishable() takes as a no.
    return ids.value(report);
}

TPublicData::TPublicData(TProjectStore store, TSelection selection, const TComparison &comparison, Extent extent)
    : m_store(std::move(store)), m_selection(std::move(selection)), m_extent(extent), m_chosen(comparison)
{
    // Asks m_selection and not the parameter, which has been moved from by now.
    const bool lacksBest = m_selection.HasListings() && m_selection.Report != repCompetitorsIndexed;
    // Both cases fall back to the previous scan. A date gives way in full rank reports because
    // fillRanks() writes the tables for rcNone, rcPrev and rcBest there, and none for a date.
    if ((m_chosen.Mode == rcBest && lacksBest) || (m_chosen.Mode == rcDate && extent == AllViews && !m_selection.HasListings()))
        m_chosen.Mode = rcPrev;
}

void TPublicData::GetData(std::stop_token stop)
{
    // A set, so that a mode which is both chosen and required is loaded once: a full ranking
    // report with rcBest chosen loads rcBest, rcPrev and rcNone.
    QSet<TReportCmp> modes{m_chosen.Mode};
    if (m_extent == AllViews) {
        // Both would be named "comp", so the chosen date takes the place of the previous scan.
        modes += m_chosen.Mode == rcDate ? rcDate : rcPrev;
        if (m_selection.Report != repIndexed)
            modes += rcBest;
        if (!m_selection.HasListings())
            modes += rcNone;
    }
    for (const TReportCmp mode : std::as_const(modes)) {
        // The reference creates the entry, and a second call replaces the data of the first. The
        // types chosen below must agree with the static casts in addView(), fillRanks() and
        // FillReport().
        std::unique_ptr<TComparedScans> &data = m_data[mode];
        if (m_selection.HasListings())
            data = std::make_unique<TListingData>(m_store, m_selection);
        else if (m_selection.Report == repScore)
            data = std::make_unique<TScoreData>(m_store, m_selection);
        else
            data = std::make_unique<TRankData>(m_store, m_selection);
        data->Load({mode, m_chosen.Period, m_chosen.Day}, stop);
    }
}

void TPublicData::FillReport(jxReport::IjxReport &report, int view, const TRankFilter &filter) const
{
    if (!m_selection.HasListings())
        return fillRanks(report, view, filter);
    // Gives null for a mode that wasn't loaded. The chosen mode and the one under "comp" are
    // loaded by GetData() and can be dereferenced; rcBest may be absent and is passed on as a
    // pointer.
    const auto listings = [this](TReportCmp mode) { return m_data.contains(mode) ? static_cast<const TListingData *>(m_data.at(mode).get()) : nullptr; };
    FillListingReport(report, *listings(m_chosen.Mode), view);
    if (m_extent == AllViews)
        AddListingRows(report, m_chosen, *listings(m_chosen.Mode == rcDate ? rcDate : rcPrev), listings(rcBest));
}

void TPublicData::fillRanks(jxReport::IjxReport &report, int view, const TRankFilter &filter) const
{
    const TComparedScans &chosen = *m_data.at(m_chosen.Mode);
    // Checked before anything is written, so a report without data is left as it was.
    if (chosen.Days().isEmpty())
        throw core::ENoData(tr("No data is available for this report."));
    const Values values = report.GetData();
    const QStringList views = viewIds(m_selection.Report);
    // The mode comes from the loaded data, while m_data is keyed by the mode asked for. In a full
    // report `shown` still names an existing table, because each of the three comparison ids is
    // written with every view.
    const QString comparison = ComparisonId(chosen.Compared().Mode), shown = comparison + views.at(view);
    values->Params()->SetValue("report::description", descriptionOf(m_selection.Report));
    if (m_extent == OneView) {
        addView(values, shown, chosen, view, filter);
    } else {
        // at() throws for a mode that isn't there, so this loop depends on the set of modes that
        // GetData() builds.
        for (const TReportCmp mode : {rcNone, rcPrev, rcBest}) {
            for (int each = 0; each < views.size(); ++each)
                addView(values, ComparisonId(mode) + views[each], *m_data.at(mode), each, filter);
            addComparison(values, mode, m_chosen.Period, m_data.at(mode)->Compared());
        }
        values->Params()->SetValue("site::url", m_store.SiteUrl());
    }
    const auto options = values->Table("mail_options")->AddRow();
    options->SetValue("info", comparison);
    options->SetValue("data", shown);
    SetCompareRepInfo(*values->Params(), m_selection.Profile.Name, chosen.Compared());
    if (m_selection.Report == repScore)
        TellWhatScoresLack(*values->Params(), static_cast<const TScoreData &>(chosen));
}

void FillReport(jxReport::IjxReport &report, const TProjectStore &store, const TSelection &selection, const TComparison &comparison, int view)
{
    static const JXSECmn::TDebug log("ZaraziReportView");
    log.Debug("FillReport: Id = " + ReportIdOf(selection.Report), {selection.Profile.Name});
    // Has to be read before the data is made, as it decides how many comparisons are loaded.
    const bool isPublished = report.GetData()->Params()->GetValue("report::publishing").toBool();
    TPublicData data(store, selection, comparison, isPublished ? TPublicData::AllViews : TPublicData::OneView);
    data.GetData();
    data.FillReport(report, view);
    log.Debug("FillReport: End");
}

bool IsPublishable(int report)
{
    // The report object is created last, after the two cheaper questions have been answered with
    // yes.
    return !ReportIdOf(report).isEmpty() && zqBase::HasOnlineService() && query<clients::IPublishableReport>(NewJXReport(ReportIdOf(report)));
}

void PublicReport(const Ref<jxReport::IjxReport> &report, int hostProject, const TPublicData &data, int view, const TRankFilter &filter)
{
    // Asked first, so that without a publisher the report isn't touched.
    const auto publisher = query<clients::IPublishableReport>(report);
    if (!publisher)
        throw Exception(tr("Publishing is not installed."));
    QString options = tr("Profile - %1").arg(withoutWord(data.Selection().Profile.Name, "profile"));
    // The filter is left out when it lets all results pass or when nothing remains of its name.
    if (const QString name = withoutWord(filter.Name, "filter"); !name.isEmpty() && filter.Id != TRankFilter::AllResults)
        options += "\r\n" + tr("Filter - %1").arg(name);
    const auto params = report->GetData()->Params();
    params->SetValue("project::localid", hostProject);
    params->SetValue("report::filterdescr", options);
    params->SetValue("report::localize", ReportsLocalization());
    if (!data.Selection().HasListings())
        params->SetValue("report::fullname", ReportName(data.Selection().Report));
    // An exception from here, such as core::ENoData, leaves the function before Publish(), so an
    // unfilled report isn't sent out.
    data.FillReport(*report, view, filter);
    publisher->Publish(true);
}

} // namespace Posicore
