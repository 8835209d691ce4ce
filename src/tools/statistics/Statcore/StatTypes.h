#pragma once
// The records that the statistics window, its requests and its database pass around.
#include "core/Sites.h"
#include "jxReportOnline/Periods.h"
#include "jxReportOnline/Statistics.h"

namespace Statcore {

using jxReportOnline::TPeriod;
using enum jxReportOnline::TPeriod;

enum TChartKind { Trends, PeriodPie, PeriodBar, SummaryPie, SummaryBar, ChartKindCount }; // stored as numbers

struct TOneCategory
{
    int Id = 0;
    QString Name, Hint;
    int SortOrder = 0;
    bool IsEcommerce = false;

    void fields(auto &&field) // with their columns
    {
        field("ID", Id);
        field("NAME", Name);
        field("HINT", Hint);
        field("SORT_ORDER", SortOrder);
        field("ISECOMMERCE", IsEcommerce);
    }
};

// How a report is asked for and shown.
struct TOneReportParam
{
    QString Code; // the service's
    bool Hidden = false; // reached by links only
    std::array<bool, 4> Periods{}; // that it can be asked for
    int DefaultPeriod = Week;
    bool ByBatch = false;
    bool Tendency = false; // its first three value columns: now, on average, at most
    int TableCount = 1;
    std::array<bool, 2> CanSort{};
    bool HasLegend = false; // the second table explains the numbers in the first
    bool ByTime = false;    // the rows are the steps of the period,
    bool FixedTime = false; // or always those of FixedTimeKind
    int FixedTimeKind = Day;
    bool Graph = false;
    int GraphType = Trends;
    bool GraphLineBar = false, GraphByOneSeries = false, GraphSummary = false; // the kinds that it offers
    bool RotatedAxisText = false;
    QString WhatVisible; // a digit for each series: 0 hidden, 1 line, 2 bars
    QString SeriesKinds;
    QString Figures; // a digit for each series: its marker
    int OneSeriesNo = 0;
    bool TimeZonePicture = false;
    QString LinkTemplates; // comma text: the tip of each column of report links
    bool TableOn = true, ChartOn = false;
    int Transactions = 0; // 1: all or one; 2: one, and with the second ratio also visits or revenue
    int RatioButtons = 0; // a bit for each of the two
    int DefaultRatio = 0;
    QString RatioNames; // "first,second"
    bool Budget = false, RefScheme = false;
    bool NeedBaseId = false; // its figures change with the campaigns

    bool Offers(int chartKind) const;
    bool HasRatio(int button) const { return RatioButtons & button; }

    void fields(auto &&field)
    {
        field("CODE", Code);
        field("HIDDEN", Hidden);
        field("PERIOD_DAY", Periods[Day]);
        field("PERIOD_WEEK", Periods[Week]);
        field("PERIOD_MONTH", Periods[Month]);
        field("PERIOD_YEAR", Periods[Year]);
        field("PERIOD_DEFAULT", DefaultPeriod);
        field("VIEWBYBATCH", ByBatch);
        field("TENDENCY", Tendency);
        field("NUMTABLES", TableCount);
        field("TABLE1CANSORT", CanSort[0]);
        field("TABLE2CANSORT", CanSort[1]);
        field("HASLEGEND", HasLegend);
        field("TABLE1HASDATETIME", ByTime);
        field("TABLE1FIXEDDATETIME", FixedTime);
        field("TABLE1FIXEDDATETIMETYPE", FixedTimeKind);
        field("GRAPH", Graph);
        field("GRAPHTYPE", GraphType);
        field("GRAPHLINEBAR", GraphLineBar);
        field("GRAPHLINEBARBYONESERIES", GraphByOneSeries);
        field("GRAPHSUMMARY", GraphSummary);
        field("GRAPHLINEBARROTATEDAXISTEXT", RotatedAxisText);
        field("GRAPHLINEBARWHATVISIBLE", WhatVisible);
        field("GRAPHLINEBARTOLLIN", SeriesKinds);
        field("GRAPHLINEBARTIPFIGLINE", Figures);
        field("GRAPHLINEBARBYONESERIES_NO", OneSeriesNo);
        field("SHOWTIMEZONEPICTURE", TimeZonePicture);
        field("RLINKT", LinkTemplates);
        field("TABLEON", TableOn);
        field("CHARTON", ChartOn);
        field("TRANSACTIONS", Transactions);
        field("RATIO_BUTTON", RatioButtons);
        field("RATIO_BUTTON_DEFAULT", DefaultRatio);
        field("RATIO_BUTTON_NAME", RatioNames);
        field("BUDGET", Budget);
        field("REF_SCHEME", RefScheme);
        field("NEED_BASE_ID", NeedBaseId);
    }
};

struct TOneReport : TOneReportParam
{
    int Id = 0, Category = 0;
    QString Name, Hint;
    int SortOrder = 0;
    bool IsFavorite = false;

    void ownFields(auto &&field) // without the user's mark
    {
        field("ID", Id);
        field("CATEGORY_ID", Category);
        field("NAME", Name);
        field("HINT", Hint);
        field("SORT_ORDER", SortOrder);
    }
};
constexpr int FirstReport = -2; // the traffic summary

void CheckReportDefinition(const TOneReportParam &report); // throws at the first rule that it breaks

struct TCatalogue
{
    std::vector<TOneCategory> Categories;
    std::vector<TOneReport> Reports;

    // None when there is no such report.
    const TOneReport *ById(int id) const;
    const TOneReport *ByCode(const QString &code) const;
    QString CategoryName(const TOneReport &report) const;
};

// What the user has asked for.
struct TReportConfig
{
    TPeriod Period = Week;
    QDate Date = QDate::currentDate();
    bool TableOn = true, ChartOn = false;
    TChartKind ChartKind = Trends;
    int Batch = 0;
    int Transaction = 0;
    bool Ratio1 = false, Ratio2 = false;
    QString Extra{}; // a link's parameters, in place of the report's code
};

struct TStatReport
{
    TOneReport Report{};
    TReportConfig Config{};
};

using TStatTran = jxReportOnline::TTransaction;

struct TSiteSettings
{
    Ref<core::ISiteGeneric> Project{};
    int ProjectId = 0, ServerId = 0;
    int CacheId = 0; // in the statistics database
    QString Url{}, Description{};
    int State = 0;
    int TzBias = 0; // minutes
    bool MondayWeeks = false;
    QList<TStatTran> Transactions{};
    QString TransactionStamp{};
    int RefScheme = 3;

    QDate PeriodStart(TPeriod period, QDate date, int later = 0) const
    {
        return jxReportOnline::PeriodStart(period, MondayWeeks ? Qt::Monday : Qt::Sunday, date, later);
    }
};

// What the user has changed of a report's look.
struct TReportSettings
{
    int NoRbTransaction = 0;
    bool Rb1 = false;
    int Rb1Transaction = 0;
    bool Rb2 = false;
    int Rb2Transaction = 0;
    bool TableOn = false, ChartOn = false;
    double TableCoef = 0.5; // the first table's share of both
    double ChartCoef = 0.5; // the tables' share of the report
    int ChartType = Trends;
    QString ChartSettings{}; // lines "name=value"

    void Normalise(const TOneReportParam &report); // drops what the report doesn't offer

    void fields(auto &&field)
    {
        field("NORBTRANSACTION", NoRbTransaction);
        field("RB1", Rb1);
        field("RB1TRANSACTION", Rb1Transaction);
        field("RB2", Rb2);
        field("RB2TRANSACTION", Rb2Transaction);
        field("TABLEON", TableOn);
        field("CHARTON", ChartOn);
        field("TABLECOEF", TableCoef);
        field("CHARTCOEF", ChartCoef);
        field("CHART_TYPE", ChartType);
        field("CHART_SETTINGS", ChartSettings);
    }
};

inline int DateToDayNumber(QDate date) { return int(QDate(2000, 1, 1).daysTo(date)); } // as dates are stored

} // namespace Statcore
