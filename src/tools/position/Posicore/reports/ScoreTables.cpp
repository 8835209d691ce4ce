/*
 * Turns the figures of a TScoreData into tree tables, a bar chart and a note in a report's head.
 * Apart from names and query numbers, a cell holds the address of a record inside the data, and
 * the draws read that record when they fill or compare cells, so nothing is copied into a table.
 * BuildScoreTable chooses between the summary, the site columns and the detailed views;
 * BuildScoreDetails and BuildScoreScanTable share one grid of keywords by engines. NotCounted
 * stands for an unknown number throughout and is kept apart from 0, which is a real score.
 */
#include "Posicore/reports/ScoreTables.h"
#include "JXSEBaseDlg/ComparedBars.h"
#include "JXSEDlg/ReportNodes.h"
#include "Posicore/reports/RankDraws.h"
#include "framework/contracts/ReportHead.h"
#include "platform/objects/Text.h"

using namespace JXSECmn;
using namespace zqTreeTable;
using JXSEDlg::FormatIntValue;

namespace Posicore {
namespace {

// The values index `painters` in BuildReportSum, so the order here and there must agree.
enum TCounterKind { ckCount, ckChange, ckScore };
// The values are row ids at the top level of the summary and indexes into its `groups`. cgScore is
// a row of its own there, with no counters beneath it.
enum TCounterGroup { cgResults, cgChanges, cgVisibility, cgScore };

// Describes one figure of a TSumData: a row of the summary and, with a Column, also a column of
// the detailed views.
struct TCounter
{
    TCounterGroup Group;
    TCounterKind Kind;
    // A pointer to a member, so that one table of counters serves the sums of whatever site or
    // row: `sum.*Pair` picks the figure.
    TScorePair TSumData::*Pair;
    int Column, Order; // in the detailed views; 0: not there
    const char *Caption, *Disjoint = nullptr;

    // With ranges that aren't cumulative a place counts in one range, and the caption must say so:
    // Top10 then reads "(6..10)" instead of "(1..10)". Counters without a second caption keep the
    // first.
    QString CaptionFor(const TScoreData &data) const { return Disjoint && !data.Selection().Profile.CumulativeRanges ? Disjoint : Caption; }
};
// An entry's index is its row id and its value in the summary, while Column is the column id in
// the detailed views. Columns and orders run from 1 to 14 without duplicates; a new counter there
// needs a free number in both.
constexpr TCounter Counters[] = { // in the order of the summary
    {cgResults, ckCount, &TSumData::Best, 9, 3, "The best (1)"},
    {cgResults, ckCount, &TSumData::Top5, 10, 4, "In top 5 (1..5)", "In top 5 (2..5)"},
    {cgResults, ckCount, &TSumData::Top10, 11, 5, "In top 10 (1..10)", "In top 10 (6..10)"},
    {cgResults, ckCount, &TSumData::Top20, 12, 6, "In top 20 (1..20)", "In top 20 (11..20)"},
    {cgResults, ckCount, &TSumData::Top30, 13, 7, "In top 30 (1..30)", "In top 30 (21..30)"},
    {cgResults, ckCount, &TSumData::Other, 14, 8, "Other results (1..last)", "Other results (31..last)"},
    {cgResults, ckCount, &TSumData::Ranked, 1, 1, "Ranked"},
    {cgResults, ckCount, &TSumData::NotRanked, 2, 2, "Not ranked"},
    {cgChanges, ckChange, &TSumData::New, 3, 9, "New"},
    {cgChanges, ckChange, &TSumData::Dropped, 4, 10, "Dropped"},
    {cgChanges, ckChange, &TSumData::MovedUp, 5, 11, "Moved up"},
    {cgChanges, ckChange, &TSumData::MovedDown, 6, 12, "Moved down"},
    {cgChanges, ckChange, &TSumData::NotChanged, 7, 13, "Not changed"},
    {cgVisibility, ckCount, &TSumData::VisibleKw, 0, 0, "Visible for keyword"},
    {cgVisibility, ckCount, &TSumData::InvisibleKw, 0, 0, "Invisible for keyword"},
    {cgVisibility, ckCount, &TSumData::VisibleSe, 0, 0, "Visible for SE"},
    {cgVisibility, ckCount, &TSumData::InvisibleSe, 0, 0, "Invisible for SE"},
    {cgScore, ckScore, &TSumData::Score, 8, 14, "Score"}};

template<class Record>
const Record &record(qintptr value)
{
    // Nothing checks the type: Record must be the one whose address the cell was given, or foreign
    // memory is read.
    return *reinterpret_cast<const Record *>(value);
}

int compareNumbers(qint64 a, qint64 b)
{
    // Gives -1, 0 or 1 without subtracting the numbers, which could overflow: 3 and 5 give 0 - 1 =
    // -1.
    return (a > b) - (a < b);
}

int compareLast(const TScorePair &a, const TScorePair &b, TSortType type)
{
    // NotCounted must not reach the plain comparison, where it would be ranked as if it were a
    // score. The sort type goes along because the place of unknown values depends on it.
    const bool isUnknown = a.Last == NotCounted, isOtherUnknown = b.Last == NotCounted;
    return isUnknown || isOtherUnknown ? JXSEDlg::LastBothWays(isUnknown, isOtherUnknown, type) : compareNumbers(a.Last, b.Last);
}

// Some places are worth nothing. Without `foundBoth`, what begins or ends at 0 isn't marked.
zqTreeTable::TChange changeOf(TScorePair pair, std::optional<bool> foundBoth = {})
{
    using Mark = zqTreeTable::TChange;
    // The mark rests on the pair's figures for both scans, not on Last and Compared, so it can be
    // missing although the cell shows a number.
    const qint64 now = pair.LastOfBoth, then = pair.ComparedOfBoth;
    // Has to come before the difference, or NotCounted would be taken for a distance. It also
    // settles 0 against 0, so below at most one side is 0.
    if (now == then || now == NotCounted || then == NotCounted)
        return {};
    // From 0 to 5 gives no mark without `foundBoth`, Added when it is false, and Up by 5 when it
    // is true, since the site was then found both times and just its worth has changed.
    if ((now == 0 || then == 0) && !foundBoth.value_or(false))
        return {!foundBoth ? Mark::None : now ? Mark::Added : Mark::Removed};
    // The distance has no sign, the mark tells the direction: 12 after 20 is Down by 8.
    return {now > then ? Mark::Up : Mark::Down, qAbs(now - then)};
}

Ref<ITreeDraw> CmpDraw(const TScoreData &data, TCounterKind kind)
{
    // The name of the comparison is made once and copied into the lambda, so this draw keeps no
    // reference to the data, though its cells point there.
    const auto fill = [kind, comparison = GetShortCompareStr(data.Compared())](qintptr value, TCell &cell) {
        const auto &pair = record<TScorePair>(value);
        if (pair.Last != NotCounted)
            JXSEDlg::FillNumber(pair.Last, cell);
        // New, dropped or moved are the outcome of a comparison already; a change of the change
        // and its hint are left out.
        if (kind == ckChange)
            return;
        cell.change = changeOf(pair);
        QStringList lines;
        if (pair.Compared != NotCounted)
            lines += comparison + ": " + JXSEDlg::NumberText(pair.Compared);
        if (pair.Last != NotCounted)
            lines += tr("Last scan") + ": " + JXSEDlg::NumberText(pair.Last);
        cell.toolTip = lines.join(u'\n');
    };
    return CellDraw(fill, [](qintptr a, qintptr b, TSortType type) { return compareLast(record<TScorePair>(a), record<TScorePair>(b), type); });
}

// Needs the whole TSumData in a cell, not just its Score, because whether the site ranks decides
// how a 0 is shown and marked.
Ref<ITreeDraw> SiteScoreDraw(const TScoreData &data)
{
    const auto fill = [score = CmpDraw(data, ckScore)](qintptr value, TCell &cell) {
        const auto &sum = record<TSumData>(value);
        score->FillCell(reinterpret_cast<qintptr>(&sum.Score), cell);
        // A score of 0 is written out when the site ranks and nothing lacks its score: the places
        // are known to be worth nothing. With HasUnscored set, or nothing ranked, the cell keeps
        // what CmpDraw has put there.
        if (sum.Score.Last == 0 && sum.Ranked.Last > 0 && !sum.HasUnscored)
            cell.text = u"0"_qs;
        // Replaces the mark of CmpDraw, which knows nothing of ranks. From 0 to 7 is Up by 7 if
        // the site ranked in both scans, otherwise Added.
        cell.change = changeOf(sum.Score, sum.Ranked.LastOfBoth > 0 && sum.Ranked.ComparedOfBoth > 0);
    };
    // The comparison of CmpDraw can't be reused here: it would read the address of a TSumData as
    // that of a TScorePair.
    return CellDraw(fill, [](qintptr a, qintptr b, TSortType type) { return compareLast(record<TSumData>(a).Score, record<TSumData>(b).Score, type); });
}

Ref<ITreeTable> newTable(const QString &caption)
{
    const auto table = TreeTable();
    AddColumn(*table, 0, caption, 240);
    table->Columns().SetLocalize(true);
    return table;
}

// Builds two levels of rows, groups and their counters, with a column for each site. The rows are
// addressed again with the same ids for the next site, which fills another column of them.
Ref<ITreeTable> BuildReportSum(const TScoreData &data)
{
    // Indexed by TCounterGroup. Being static, it can be used in the draw below without a capture
    // and outlives this call.
    static const QStringList groups{"Results", "Changes", "Visibility", "Score"};
    const auto table = newTable("Parameter");
    table->Columns().SetSortable(false);
    table->SetDraw(0, 0, CellDraw([](qintptr group, TCell &cell) { cell = {.text = groups[group], .style = "bold", .translate = true}; }));
    // Keeps a reference to the data, since the caption depends on the profile when the cell is
    // filled.
    table->SetDraw(1, 0, CellDraw([&data](qintptr index, TCell &cell) { cell = {.text = Counters[index].CaptionFor(data), .translate = true}; }));
    const Ref<ITreeDraw> painters[] = {CmpDraw(data, ckCount), CmpDraw(data, ckChange), CmpDraw(data, ckScore)};
    // The column's id comes from the sum but its caption from the position in Competitors, so Sum
    // must list the sites in that same order.
    for (int site = 0; const TSumData &sum : data.Pub().Sum) {
        AddColumn(*table, sum.Site, data.Selection().Competitors[site++].Caption(), 180);
        table->Columns().SetSortable(false);
        // The index runs on through all groups instead of starting anew, so that it leads straight
        // into Counters: "New" is row 8 of group 1, not row 0.
        for (int index = 0; const TCounter &counter : Counters) {
            if (counter.Group == cgScore)
                table->Row(cgScore);
            else
                table->Row(counter.Group, index);
            // Level 0 is drawn from a group and level 1 from a counter's index. Score sits at
            // level 0, so it gets 3, its group, and not 17, its index.
            table->Cell(0).SetValue(counter.Group == cgScore ? cgScore : index);
            table->Cell(sum.Site).SetRecord(&(sum.*counter.Pair));
            table->Cell(sum.Site).SetDraw(painters[counter.Kind]);
            ++index;
        }
    }
    return table;
}

// Builds one row for each engine or keyword and one column for each site; `names` turns a row's id
// into its name.
Ref<ITreeTable> BuildReportBy(const TScoreData &data, const QString &caption, const Ref<ITreeDraw> &names, const QList<TSumData> &rows)
{
    const auto table = newTable(caption);
    table->SetDraw(0, 0, names);
    const auto score = SiteScoreDraw(data);
    for (const TPhrase &site : data.Selection().Competitors) {
        AddColumn(*table, site.Id, site.Caption(), 180);
        table->SetDraw(0, site.Id, score);
    }
    // The totals of the sites go through the same loop as the rows and land in the row that their
    // own Row names.
    for (const QList<TSumData> *list : {&rows, &data.Pub().Sum}) {
        for (const TSumData &sum : *list) {
            table->Row(sum.Row);
            table->Cell(0).SetValue(sum.Row);
            table->Cell(sum.Site).SetRecord(&sum);
        }
    }
    return table;
}

// Puts the sites at the top level and the engines or keywords beneath them, so that the columns
// are free for the counters.
Ref<ITreeTable> BuildReportDet(const TScoreData &data, const QString &caption, const Ref<ITreeDraw> &names, const QList<TSumData> &rows)
{
    const auto table = newTable(caption);
    table->Columns().SetSortKeys(15);
    table->SetDraw(0, 0, SiteDraw(data.Selection()));
    table->SetDraw(1, 0, names);
    for (const TCounter &counter : Counters) {
        // The counters of visibility have no place here, and column 0 belongs to the names.
        if (counter.Column == 0)
            continue;
        AddColumn(*table, counter.Column, counter.CaptionFor(data), counter.Kind == ckScore ? 180 : 120);
        // The shift leaves order 1 free ahead of the counters: Ranked gets 2 and Score 15.
        table->Columns().SetOrder(counter.Order + 1);
        table->SetDraw(1, counter.Column, CmpDraw(data, counter.Kind));
    }
    for (const TSumData &sum : rows) {
        table->Row(sum.Site, sum.Row);
        table->Cell(0).SetValue(sum.Row);
        for (const TCounter &counter : Counters) {
            if (counter.Column)
                table->Cell(counter.Column).SetRecord(&(sum.*counter.Pair));
        }
    }
    return table;
}

// Numbers the queries engine by engine, all keywords of the first and then those of the next: with
// 3 keywords, the second keyword of the second engine is query 4. `valueOf` is called while the
// table is built and not kept, so it may refer to the caller's locals.
Ref<ITreeTable> keywordsByEngines(const TSelection &selection, const Ref<ITreeDraw> &painter, const std::function<qintptr(int query)> &valueOf)
{
    const auto table = newTable("Keyword");
    table->SetDraw(0, 0, KeywordDraw(selection));
    for (int query = 0; const TEngine &engine : selection.Engines) {
        AddColumn(*table, engine.Id, engine.Name, 130);
        table->SetDraw(0, engine.Id, painter);
        for (const TPhrase &keyword : selection.Keywords) {
            table->Row(keyword.Id);
            table->Cell(0).SetValue(keyword.Id);
            table->Cell(engine.Id).SetValue(valueOf(query++));
        }
    }
    return table;
}

QStringList explain(const QString &name, const TPosInfo &scan)
{
    // A scan that hasn't taken place adds no lines, so the caller can join two explanations
    // without a test.
    if (!scan.Day.isValid())
        return {};
    QStringList lines{tr("%1: score: %2, competition: %3. (%4):")
                          .arg(name, QLocale().toString(scan.Score), FormatIntValue(scan.Competition), FormatDateShort(scan.Day))};
    for (const TPosScore &hit : scan.Hits)
        lines += tr("   Position: %1, page: %2, score: %3.").arg(hit.Position).arg(hit.Page).arg(hit.Score);
    if (scan.Hits.isEmpty())
        lines += tr("   Not found.");
    return lines;
}

// Brings a single position into the form of the sums, so that changeOf and compareLast serve both.
// One NotCounted in the second half is enough to suppress the mark, which is why `compared` needs
// no test there.
TScorePair scoresOf(const TDetail &detail)
{
    const qint64 last = detail.Last.Day.isValid() ? detail.Last.Score : NotCounted;
    const qint64 compared = detail.Compared.Day.isValid() ? detail.Compared.Score : NotCounted;
    return {last, compared, detail.HasBothScores() ? last : NotCounted, compared};
}

} // namespace

Ref<ITreeTable> BuildScoreTable(const TScoreData &data, int view)
{
    const TSelection &selection = data.Selection();
    const TPubData &pub = data.Pub();
    // A view that isn't named here falls through to the summary.
    const auto table = view == svBySe ? BuildReportBy(data, "Search engine", SeDraw(selection), pub.BySe)
        : view == svByKey             ? BuildReportBy(data, "Keyword", KeywordDraw(selection), pub.ByKey)
        : view == svDetSe             ? BuildReportDet(data, "Competition / Search engine", SeDraw(selection), pub.BySe)
        : view == svDetKey            ? BuildReportDet(data, "Competition / Keyword", KeywordDraw(selection), pub.ByKey)
                                      : BuildReportSum(data);
    if (data.Days().isEmpty())
        table->Clear();
    return table;
}

Ref<ITreeTable> BuildScoreDetails(const TScoreData &data, int site)
{
    const TSelection &selection = data.Selection();
    const int place = selection.CompetitorIndex(site);
    // An unknown site gives a table with the column of keywords alone, instead of an index before
    // the start of Details.
    if (place < 0)
        return newTable("Keyword");
    const auto fill = [&data, comparison = GetShortCompareStr(data.Compared())](qintptr value, TCell &cell) {
        const auto &detail = record<TDetail>(value);
        // A score of 0 and a missing scan must look different: the latter gets a text in gray and
        // no value.
        if (detail.Last.Day.isValid())
            cell.value = detail.Last.Score, cell.text = QLocale().toString(detail.Last.Score);
        else
            cell.text = tr("Not scanned"), cell.style = "gray_text", cell.translate = true;
        // Here the hits tell whether the site was found. A score that rises from 0 to 5 is Up when
        // both scans have hits and Added when the earlier one has none.
        cell.change = changeOf(scoresOf(detail), !detail.Last.Hits.isEmpty() && !detail.Compared.Hits.isEmpty());
        QStringList lines = explain(tr("Last scan"), detail.Last) + explain(comparison, detail.Compared);
        // The failure belongs to the query, not to the site, and heads the hint just when there is
        // no last scan to explain.
        const QString failure = data.Failure(data.Selection().QueryIndex(detail.Engine, detail.Keyword));
        if (!detail.Last.Day.isValid() && !failure.isEmpty())
            lines.prepend(failure);
        cell.toolTip = lines.join(u'\n');
    };
    const auto compare = [](qintptr a, qintptr b, TSortType type) { return compareLast(scoresOf(record<TDetail>(a)), scoresOf(record<TDetail>(b)), type); };
    // Details holds a block of all sites for each query. With 3 sites, place 1 of query 4 is at 4
    // * 3 + 1 = 13.
    return keywordsByEngines(selection, CellDraw(fill, compare),
        [&](int query) { return reinterpret_cast<qintptr>(&data.Details()[query * selection.Competitors.size() + place]); });
}

Ref<ITreeTable> BuildScoreScanTable(const TScoreData &data)
{
    // The cells hold query numbers, not addresses, and the state is looked up when a cell is
    // filled, so a repaint shows the progress of a running scan.
    const auto painter = CellDraw([&data](qintptr query, TCell &cell) { JXSEDlg::FillScanStateCell(cell, data.State(int(query))); },
        [&data](qintptr a, qintptr b, TSortType) { return compareNumbers(data.State(int(a)), data.State(int(b))); });
    return keywordsByEngines(data.Selection(), painter, [](int query) { return query; });
}

void BuildScoreChart(const TScoreData &data, PlotwiseImpl::TXChart &chart)
{
    const QList<TPhrase> &sites = data.Selection().Competitors;
    QList<JXSEBaseDlg::TComparedBar> bars;
    for (const TPhrase &site : sites)
        bars.append({site.Caption(), {}});
    // Takes the index apart the way Details is laid out: with 3 sites, 13 is query 13 / 3 = 4 and
    // site 13 % 3 = 1.
    for (int i = 0; i < data.Details().size(); ++i) {
        const bool isPending = TCmpData{.State = data.State(int(i / sites.size()))}.IsPending();
        // An empty value is not a 0: an absent scan, one without scores and a pending query leave
        // a gap, while a score of 0 is passed on as a number.
        const auto scoreOf = [=](const TPosInfo &scan) { return scan.Day.isValid() && !scan.IsUnscored && !isPending ? std::optional(scan.Score) : std::nullopt; };
        bars[i % sites.size()].Counts.append({scoreOf(data.Details()[i].Last), scoreOf(data.Details()[i].Compared)});
    }
    BuildComparedBars(chart, data.Compared(), bars);
}

void TellWhatScoresLack(core::InamedValues &report, const TScoreData &data)
{
    report.SetValue("report::description2", data.WhyWithoutScore());
    const QList<TDetail> &details = data.Details();
    // Counts positions, not queries: one query that wasn't scanned for 3 sites adds 3. Without any
    // such position no fact is added.
    if (const auto absent = std::ranges::count_if(details, [](const TDetail &detail) { return !detail.Last.Day.isValid(); }))
        jxReport::AddFact(report, "Not scanned:", tr("%1 of %2 positions").arg(absent).arg(details.size()));
}

} // namespace Posicore
