/*
 * Finds out which past scan fills each cell of the position history, and puts the options into
 * words. The constructor runs addScans(), which picks the scans of the period and builds rows and
 * columns, then arrange(), which sorts the rows and cuts them into groups. Cells keep only indexes
 * into the history; valuesOf() turns them into figures by the chosen format, for the cells, the
 * maximum and the chart alike. The options are copied in and stay fixed, so another filter or
 * period needs a new table.
 */
#include "Posicore/history/HistoryTable.h"
#include "PlotwiseImpl/Chart.h"
#include "zqTreeTable/uTreeDraws.h"

using namespace JXSECmn;
using namespace PlotwiseImpl;

namespace Posicore {

// QMap gives its keys in rising order and the sort is stable, so equal names stay in the order of
// their ids.
QList<int> THistoryFilter::IdsByName() const
{
    QList<int> ids = Names.keys();
    std::ranges::stable_sort(ids, [this](int a, int b) { return zqTreeTable::CompareText(Names[a], Names[b]) < 0; });
    return ids;
}

// Call it before the table is made: the table copies the options and takes its names and row order
// from them. A second call overwrites the name of a known id but doesn't remove ids of an earlier
// selection.
void THistoryOptions::Offer(const TSelection &selection, const TRankHistory &history)
{
    for (const TEngine &engine : selection.Engines)
        Filters[hdEngines].Names.insert(engine.Id, engine.Name);
    for (const TPhrase &keyword : selection.Keywords)
        Filters[hdKeywords].Names.insert(keyword.Id, keyword.Text);
    // Page ids run from 1 to the count inclusive; a row that stands for a query has 0 instead.
    for (int id = 1; id <= history.Urls.getCount(); ++id)
        Filters[hdPages].Names.insert(id, history.Urls.getWideById(id));
}

QString GetPerriodStr(const TLocalize &language, const THistoryOptions &options)
{
    static const QMap<int, QString> names{{0, "all"}, {1, "this month"}, {3, "3 month"}, {6, "6 month"}, {-1, "this year"}};
    if (names.contains(options.Period))
        return LocalizeW(language, names[options.Period]);
    // A custom period comes here, as -2 has no name above, and so does a number that isn't listed.
    return LocalizeW(language, "from %1 to %2")
        .arg(FormatDateShort(options.From, language.Locale), FormatDateShort(options.To.isValid() ? options.To : QDate::currentDate(), language.Locale));
}

QString GetViewByStr(const TLocalize &language, int viewBy)
{
    return LocalizeW(language, viewBy ? "months" : "days");
}

QString GetDataFormatStr(const TLocalize &language, int format)
{
    // A format outside 0 to 3 gives "undefined" rather than a read past the list.
    return LocalizeW(language, QStringList{"position", "position and page", "competition", "position and competition"}.value(format, "undefined"));
}

QString GetParamStr(const TLocalize &language, const THistoryOptions &options)
{
    return LocalizeW(language, "History for: %1. View by %2. Data format: %3")
        .arg(GetPerriodStr(language, options), GetViewByStr(language, options.ViewBy), GetDataFormatStr(language, options.Format));
}

THistoryTable::THistoryTable(const TRankHistory &history, THistoryOptions options) : m_history(history), m_options(std::move(options))
{
    addScans();
    arrange();
}

// Needs the scans sorted by day: it searches them by halving and opens a column whenever the day
// changes.
void THistoryTable::addScans()
{
    const bool isCustom = m_options.Period == THistoryOptions::CustomPeriod;
    const QDate today = QDate::currentDate();
    const QDate from = isCustom ? m_options.From : GetMinPeriodDate(today, m_options.Period);
    const QDate to = isCustom && m_options.To.isValid() ? m_options.To : today;

    // Both end days count. A null From is less than a valid date, so it begins at the first scan;
    // a From after To gives an empty range and a table without columns.
    const auto first = std::ranges::lower_bound(m_history.Scans, from, {}, &TRankHistory::TScan::Day);
    const auto end = std::ranges::upper_bound(first, m_history.Scans.end(), to, {}, &TRankHistory::TScan::Day);
    // Counts the distinct days by jumping from one to the next. There can't be more columns than
    // that, but there can be fewer, as months join days and filters can empty a day. Rows get this
    // width at once and are cut to size at the end.
    qsizetype mostColumns = 0;
    for (auto scan = first; scan != end; scan = std::ranges::upper_bound(scan, end, scan->Day, {}, &TRankHistory::TScan::Day))
        ++mostColumns;

    // The rows of queries are made in any case: they tell the rows of pages when their query was scanned.
    QList<THisInfo> queries;
    QHash<std::pair<int, int>, qsizetype> queryRows;
    QList<QVarLengthArray<std::pair<int, qsizetype>, 2>> pageRows; // by query: its pages and their rows
    // Gives an index and not a reference, because a later append may move the rows.
    const auto addRow = [&](QList<THisInfo> &rows, int url, std::pair<int, int> ids) {
        rows.append({url, ids.first, ids.second, QList<THisItem>(mostColumns)});
        return rows.size() - 1;
    };
    // Writes to the newest column, so that must exist first. In the month view a later scan of a
    // query replaces the earlier one, yet both have gone into m_most: it is an upper bound, not
    // always a value on show.
    const auto put = [&](THisInfo &row, THisItem item, bool isShown) {
        row.Items[m_columns.size() - 1] = item;
        const TValues values = isShown ? valuesOf(item) : TValues();
        m_most = {qMax(m_most.Main, values.Main), qMax(m_most.Second, values.Second)};
    };
    QDate day;
    qsizetype query = -1;
    for (int index = int(first - m_history.Scans.begin()); const TRankHistory::TScan &scan : std::span(first, end)) {
        // Taken before a filter can skip the scan, so that it stays the index in the whole
        // history.
        const int place = index++;
        if (!m_options.Filters[hdEngines].Passes(scan.Engine) || !m_options.Filters[hdKeywords].Passes(scan.Keyword))
            continue;
        // Comes after the filters, so a day without a passing scan gets no column. By months, 17
        // March moves back 16 days to 1 March, and the next scanned day of March finds that column
        // in place.
        if (std::exchange(day, scan.Day) != scan.Day) {
            const QDate column = m_options.ViewBy ? day.addDays(1 - day.day()) : day;
            if (!m_columns.endsWith(column))
                m_columns += column;
        }
        // The same pair is the key of queryRows. With rows A, B, C and a day that lacks B, the row
        // after A doesn't match and the hash finds C.
        const auto ids = m_options.KeywordsFirst() ? std::pair(scan.Keyword, scan.Engine) : std::pair(scan.Engine, scan.Keyword);
        // Mostly a day has its queries in the order of the day before.
        if (++query == queries.size() || std::pair(queries.at(query).Primary, queries.at(query).Secondary) != ids)
            query = queryRows.value(ids, -1);
        // Both lists grow together, so one index serves queries and pageRows.
        if (query < 0) {
            queryRows.insert(ids, query = addRow(queries, 0, ids));
            pageRows.emplace_back();
        }
        // A scan without hits still leaves its place with Hit -1, which sets "not found" apart
        // from "not scanned".
        put(queries[query], {place, scan.Count ? scan.First : -1}, !m_options.ByPage());
        for (int hit = scan.First; m_options.ByPage() && hit < scan.First + scan.Count; ++hit) {
            const int url = m_history.Hits[hit].Subject;
            if (!m_options.Filters[hdPages].Passes(url))
                continue;
            auto &pages = pageRows[query];
            const auto page = std::ranges::find(pages, url, &std::pair<int, qsizetype>::first);
            // A page has a separate row for each query that finds it. The reference is taken only
            // after addRow(), which may move the rows.
            THisInfo &row = m_rows[page != pages.end() ? page->second : pages.emplace_back(url, addRow(m_rows, url, ids)).second];
            if (row.Items.at(m_columns.size() - 1).Hit < 0)
                put(row, {place, hit}, true);
        }
    }

    for (THisInfo &row : queries)
        row.Items.resize(m_columns.size());
    for (query = 0; query < queries.size(); ++query) {
        for (const auto &[url, row] : pageRows.at(query)) {
            QList<THisItem> &items = m_rows[row].Items;
            items.resize(m_columns.size());
            // A page without a hit becomes "not found" only where the query's scan was whole;
            // otherwise its cell stays "not scanned".
            std::ranges::transform(items, queries.at(query).Items, items.begin(),
                [this](THisItem own, THisItem ofQuery) {
                    const bool isLost = own.Scan < 0 && ofQuery.Scan >= 0 && m_history.Scans[ofQuery.Scan].IsWhole;
                    return isLost ? THisItem{ofQuery.Scan} : own;
                });
        }
    }
    if (!m_options.ByPage())
        m_rows = std::move(queries);
}

// The place of each id in the order of the names.
static QHash<int, int> placesOf(const THistoryFilter &filter)
{
    QHash<int, int> places;
    for (const int id : filter.IdsByName())
        places.insert(id, int(places.size()));
    return places;
}

// The groups are spans into m_rows, so sorting comes first and the rows must not change
// afterwards.
void THistoryTable::arrange()
{
    // KeywordsFirst() serves as the index: false is hdEngines, true is hdKeywords. Rows of queries
    // all have Url 0, which has no name and so gets place 0, leaving the order to group and line.
    const auto pages = placesOf(m_options.Filters[hdPages]), groups = placesOf(m_options.Filters[m_options.KeywordsFirst()]);
    m_lines = placesOf(m_options.Filters[!m_options.KeywordsFirst()]);
    std::ranges::sort(m_rows, {}, [&](const THisInfo &row) { return std::tuple(pages[row.Url], groups[row.Primary], m_lines.value(row.Secondary)); });
    for (const THisInfo &row : std::as_const(m_rows)) {
        if (m_groups.isEmpty() || m_groups.last()[0].Url != row.Url || m_groups.last()[0].Primary != row.Primary)
            m_groups.append({&row, 1});
        else
            m_groups.last() = {m_groups.last().data(), &row + 1};
    }
}

std::optional<THistoryTable::TValues> THistoryTable::Values(const THisInfo &row, int column) const
{
    const THisItem item = row.Items[column];
    return item.Scan < 0 ? std::nullopt : std::optional(valuesOf(item));
}

THistoryTable::TValues THistoryTable::valuesOf(THisItem item) const
{
    const TRankHit hit = m_history.Hits.value(item.Hit);
    // A page that wasn't found shows 0 for the total too, not the total of its query.
    const qint64 total = m_options.ByPage() && item.Hit < 0 ? 0 : m_history.Scans[item.Scan].Total;
    switch (m_options.Format) {
    case THistoryOptions::PositionAndPage: return TValues{hit.Position, hit.Page};
    case THistoryOptions::Competition: return TValues{total};
    case THistoryOptions::PositionAndCompetition: return TValues{hit.Position, total};
    default: return TValues{hit.Position};
    }
}

QString THistoryTable::Caption(int column, const QLocale &locale) const
{
    const QDate day = m_columns[column];
    const QString caption = QString("%1 %2").arg(locale.monthName(day.month(), QLocale::ShortFormat)).arg(m_options.ViewBy ? day.year() % 100 : day.day());
    // With a last column of 10 March 2024, 5 March 2023 becomes "Mar 5 2023" and 5 March 2024
    // stays "Mar 5".
    const bool comesAgain = !m_options.ViewBy && day.addYears(1) <= m_columns.last();
    return comesAgain ? caption + u' ' + QString::number(day.year()) : caption;
}

QString THistoryTable::FirstCaption() const
{
    return m_options.KeywordsFirst() ? "Keyword / Search engine" : "Search engine / Keyword";
}

// The place is counted among all offered names, not the rows on show, so filtering doesn't
// recolour a line.
QColor THistoryTable::LineColor(const THisInfo &row) const
{
    static const QList<QColor> palette = TXChart::DefaultPalette();
    return PaletteColor(palette, m_lines[row.Secondary]);
}

int THistoryTable::BuildChart(TXChart &chart, TGroup group, int most) const
{
    constexpr int LeastHeight = 190, MostHeight = 320, PixelsPerPosition = 12, LeastSpan = 8;
    const int count = qMin(int(m_columns.size()), most), skip = int(m_columns.size()) - count;
    // With 10 columns and a limit of 4, skip is 6 and point 0 is column 6. Points start as
    // colourless gaps, so columns without a value keep their label.
    QList<TXPoint> gaps;
    for (int i = 0; i < count; ++i)
        gaps.append({.x = double(i), .y = 1, .label = Caption(skip + i), .hint = {}, .color = NoColor});

    qint64 lower = std::numeric_limits<qint64>::max(), upper = 0;
    for (const THisInfo &row : group) {
        QList<TXPoint> points = gaps;
        for (int i = 0; i < count; ++i) {
            if (const qint64 value = Values(row, skip + i).value_or(TValues()).Main; value > 0) {
                points[i].y = double(value);
                points[i].color = {};
                lower = qMin(lower, value);
                upper = qMax(upper, value);
            }
        }
        if (std::ranges::none_of(points, &TXPoint::drawn))
            continue;
        auto &line = chart.NewSeries<TXLineSeries>();
        line.title = RowName(row);
        line.graphicProps.color = LineColor(row);
        line.pointer.visible = true; // a value between two gaps has no line
        line.points = std::move(points);
    }
    if (upper == 0)
        return 0;

    TXAxis &values = chart.axes.left;
    chart.axes.bottom.automatic = false;
    chart.axes.bottom.SetMinMax(-0.5, count - 0.5);
    values.automatic = m_options.Format == THistoryOptions::Competition;
    values.inverted = !values.automatic;
    if (!values.automatic) {
        // Positions 3 to 5 widen to 0 to 8, then the lower end is raised to 1, so the axis runs
        // from 0.5 to 8.5.
        while (upper - lower < LeastSpan)
            ++upper, --lower;
        lower = qMax(lower, 1);
        values.SetMinMax(double(lower) - 0.5, double(upper) + 0.5);
        values.increment = 1;
    }
    // 20 positions give 240 pixels, 8 are raised to 190 and 30 are cut to 320. The inner limit
    // keeps the product small when the values are totals in the millions.
    return qMax(LeastHeight, int(qMin(qMin(upper - lower + 1, MostHeight) * PixelsPerPosition, MostHeight)));
}

} // namespace Posicore
