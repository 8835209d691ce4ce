/*
 * Holds the rules for reports and their settings: what a definition may combine, how the catalogue
 * is searched, and how a user's settings are fitted to a report. CheckReportDefinition() throws on
 * a broken definition, while TReportSettings::Normalise() corrects values quietly; both rely on
 * Offers() and HasRatio().
 */
#include "Statcore/StatTypes.h"
#include "platform/objects/Text.h"

namespace Statcore {

bool TOneReportParam::Offers(int chartKind) const
{
    // In the order of TChartKind. The range is tested before indexing, since kinds are stored as
    // numbers.
    const bool offered[] = {GraphLineBar, GraphByOneSeries, GraphByOneSeries, GraphSummary, GraphSummary};
    return chartKind >= 0 && chartKind < ChartKindCount && offered[chartKind];
}

void CheckReportDefinition(const TOneReportParam &report)
{
    const auto refuse = [](bool broken, int number) {
        if (broken)
            throw Exception(tr("internal error #%1").arg(number));
    };
    const auto outside = [](int value, int least, int most) { return value < least || value > most; };
    refuse(std::ranges::count(report.Periods, true) == 0, 100);
    refuse(outside(report.DefaultPeriod, Day, Year), 101);
    // Safe to index only because 101 has already refused a default outside Day to Year.
    refuse(!report.Periods[size_t(report.DefaultPeriod)], 103);
    refuse(report.ByBatch && report.ByTime, 102);
    refuse(outside(report.TableCount, 1, 2), 104);
    refuse(report.HasLegend && report.TableCount != 2, 105);
    refuse(report.ByTime && report.FixedTime && outside(report.FixedTimeKind, Day, Year), 106);
    refuse(report.Graph && outside(report.GraphType, Trends, SummaryBar), 107);
    refuse(report.Graph && !report.Offers(report.GraphType), 108);
    refuse(!report.Graph && report.ChartOn, 115);
    refuse(!report.TableOn && !report.ChartOn, 109);
    refuse(outside(report.Transactions, 0, 2), 110);
    refuse(outside(report.RatioButtons, 0, 3), 116);
    if (!report.RatioButtons)
        return;
    refuse(outside(report.DefaultRatio, 1, 2), 117);
    // The default must be among the bits: default 2 with RatioButtons 1 gives 1 & 2 = 0, hence
    // error 113.
    refuse(!report.HasRatio(report.DefaultRatio), report.DefaultRatio == 1 ? 112 : 113);
    refuse(!report.RatioNames.contains(u','), 114);
}

const TOneReport *TCatalogue::ById(int id) const
{
    // The pointer leads into Reports and is good only while that vector stays unchanged.
    const auto found = std::ranges::find(Reports, id, &TOneReport::Id);
    return found == Reports.end() ? nullptr : &*found;
}

const TOneReport *TCatalogue::ByCode(const QString &code) const
{
    const auto found = std::ranges::find(Reports, code, &TOneReport::Code);
    return found == Reports.end() ? nullptr : &*found;
}

QString TCatalogue::CategoryName(const TOneReport &report) const
{
    const auto found = std::ranges::find(Categories, report.Category, &TOneCategory::Id);
    return found == Categories.end() ? QString() : found->Name;
}

void TReportSettings::Normalise(const TOneReportParam &report)
{
    if (!report.Transactions)
        NoRbTransaction = 0;
    if (!report.HasRatio(1))
        Rb1 = false, Rb1Transaction = 0;
    if (!report.HasRatio(2))
        Rb2 = false, Rb2Transaction = 0;
    // At most one ratio remains, and the first wins.
    Rb2 = Rb2 && !Rb1;
    ChartOn = ChartOn && report.Graph;
    // Follows the line on ChartOn, so a report without a graph always gets its table.
    TableOn = TableOn || !ChartOn;
    // A stored NaN fails both comparisons and becomes 0.5 as well.
    for (double *share : {&TableCoef, &ChartCoef})
        *share = *share >= 0 && *share <= 1 ? *share : 0.5;
    if (!report.Offers(ChartType))
        ChartType = report.Graph ? report.GraphType : Trends;
}

} // namespace Statcore
