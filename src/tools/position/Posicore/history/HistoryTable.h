#pragma once
// The advanced position history as figures: a row for each query, or for each page of a query, and a column for each day or month.
//
//     THistoryOptions options{.Period = 6};
//     options.Offer(selection, history);
//     const THistoryTable table(history, options);
#include "Posicore/reports/RankData.h"
#include <QSet>

namespace PlotwiseImpl {
class TXChart;
}

namespace Posicore {

struct THistoryFilter // of engines, keywords or pages
{
    enum { All = 0, Custom = INT_MAX };
    int Chosen = All;           // or one id
    QSet<int> Checked{};        // what Custom lets through
    QMap<int, QString> Names{}; // of all that there are
    QList<int> IdsByName() const;
    bool Passes(int id) const { return Chosen == All || (Chosen == Custom ? Checked.contains(id) : Chosen == id); }
};
enum THistoryDimension { hdEngines, hdKeywords, hdPages };
using THistoryFilters = std::array<THistoryFilter, 3>;

struct THistoryOptions
{
    enum { BySe, ByKeyword, ByPageSe, ByPageKeyword };
    enum { Position, PositionAndPage, Competition, PositionAndCompetition };
    enum { CustomPeriod = -2 };
    int Grouping = BySe, Format = Position;
    int ViewBy = 0;       // 0 days, 1 months
    int Period = 3;       // see GetMinPeriodDate()
    QDate From{}, To{};   // of CustomPeriod; none: from the first scan, until today
    THistoryFilters Filters{};

    void Offer(const TSelection &selection, const TRankHistory &history); // the filters' names
    bool ByPage() const { return Grouping >= ByPageSe; }
    bool KeywordsFirst() const { return Grouping % 2; }
};

QString GetPerriodStr(const JXSECmn::TLocalize &language, const THistoryOptions &options);
QString GetViewByStr(const JXSECmn::TLocalize &language, int viewBy);
QString GetDataFormatStr(const JXSECmn::TLocalize &language, int format);
QString GetParamStr(const JXSECmn::TLocalize &language, const THistoryOptions &options);

class THistoryTable
{
public:
    THistoryTable(const TRankHistory &history, THistoryOptions options); // the history must outlive it

    struct THisItem
    {
        int Scan = -1, Hit = -1; // in the history; -1: not scanned, not found
    };
    struct THisInfo
    {
        int Url = 0, Primary = 0, Secondary = 0;
        QList<THisItem> Items{}; // by column
    };
    struct TValues // 0: not found, or the engine tells no total
    {
        qint64 Main = 0, Second = 0;
    };
    using TGroup = std::span<const THisInfo>; // the rows of one engine or keyword (of one page)

    const THistoryOptions &Options() const { return m_options; }
    const QList<QDate> &Columns() const { return m_columns; } // oldest first; a month is its first day
    const QList<THisInfo> &Rows() const { return m_rows; }    // in the order of their names
    const QList<TGroup> &Groups() const { return m_groups; }

    std::optional<TValues> Values(const THisInfo &row, int column) const; // none: not scanned
    TValues Most() const { return m_most; }                               // no cell has larger ones
    QString Caption(int column, const QLocale &locale = QLocale(QLocale::English)) const;
    QString FirstCaption() const;
    QString PageName(const THisInfo &row) const { return m_options.Filters[hdPages].Names.value(row.Url); }
    QString GroupName(const THisInfo &row) const { return m_options.Filters[m_options.KeywordsFirst()].Names.value(row.Primary); }
    QString RowName(const THisInfo &row) const { return m_options.Filters[!m_options.KeywordsFirst()].Names.value(row.Secondary); }
    QColor LineColor(const THisInfo &row) const; // the same in all groups

    // A line for each row that has a value in the last `most` columns. Gives the height that suits it; 0: there is no line.
    int BuildChart(PlotwiseImpl::TXChart &chart, TGroup group, int most = INT_MAX) const;

private:
    Q_DISABLE_COPY_MOVE(THistoryTable)
    void addScans();
    void arrange();
    TValues valuesOf(THisItem item) const;

    const TRankHistory &m_history;
    const THistoryOptions m_options;
    QList<QDate> m_columns;
    QList<THisInfo> m_rows;
    QList<TGroup> m_groups;
    TValues m_most;
    QHash<int, int> m_lines; // the place of each secondary id among all
};

} // namespace Posicore
