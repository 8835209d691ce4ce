/*
 * Builds the painters that turn the bare number in a table cell into text, pictures, links, hints
 * and a sort order. Each public function ends in a CellDraw() made of two lambdas: one fills a
 * cell, the other compares two values. The number is either an id, looked up in a hash or map, or
 * an index into a copy of the rows. The lambdas capture by value because they run after the
 * function that made them has returned. Empty ids and counts are compared by LastBothWays(), so
 * that they don't move to the top when the direction changes.
 */
#include "Posicore/reports/RankDraws.h"
#include "JXSECmn/Comparison.h"
#include "JXSECmn/Engines.h"
#include "JXSECmn/Pictures.h"
#include "JXSEDlg/ReportNodes.h"
#include "platform/objects/Text.h"
#include "zqScanUtils/UrlDecode.h"

using namespace JXSECmn;
using namespace JXSEDlg;
using namespace JXSEJobCmn;
using namespace zqTreeTable;

namespace Posicore {
namespace {

// Gives -1, 0 or 1. A plain difference could overflow, or lose its upper half on the way to int.
int compareNumbers(qint64 a, qint64 b)
{
    return (a > b) - (a < b);
}

// The largest first; where there is none or nobody knows it, last both ways.
int compareCounts(qint64 a, qint64 b, TSortType type)
{
    // The arguments are swapped to get the descending order: for 10 and 500 this is
    // compareNumbers(500, 10) = 1, so 10 goes after 500.
    return a && b ? compareNumbers(b, a) : LastBothWays(!a, !b, type);
}

struct TName
{
    QString Text;
    QIcon Picture;
    int Rank = 0; // sorts before the text
};

TDraw namesDraw(const QHash<int, TName> &names, const QString &style)
{
    const auto fill = [names, style](qintptr id, TCell &cell) {
        if (id == 0) {
            cell = {.text = "Total", .style = "bold", .translate = true};
            return;
        }
        // An id that isn't in the hash gives a default TName, hence an empty cell and no picture.
        const TName name = names.value(int(id));
        cell = {.text = name.Text, .style = style};
        if (!name.Picture.isNull())
            cell.pictures += name.Picture;
    };
    return CellDraw(fill, [names](qintptr a, qintptr b, TSortType type) {
        const auto first = names.constFind(int(a)), second = names.constFind(int(b));
        // Id 0 lands here as well, as long as no name is stored under it; this is what keeps
        // "Total" at the end.
        if (first == names.cend() || second == names.cend())
            return LastBothWays(first == names.cend(), second == names.cend(), type);
        return first->Rank != second->Rank ? compareNumbers(first->Rank, second->Rank) : CompareText(first->Text, second->Text);
    });
}

// Those marked with a picture come first, then the colours, then the rest.
TDraw phrasesDraw(const QList<TPhrase> &phrases, const QString &style)
{
    QHash<int, TName> names;
    // Smaller ranks come first: a mark of 300 stays 300, a mark of 5 becomes 65541, and a negative
    // one becomes INT_MAX. Without the shift by 0x10000 the marks below 256 would come before the
    // pictures.
    for (const TPhrase &phrase : phrases)
        names.insert(phrase.Id, {phrase.Caption(), ImageToLocal(phrase.Mark), phrase.Mark < 0 ? INT_MAX : phrase.Mark < 256 ? phrase.Mark + 0x10000 : phrase.Mark});
    return namesDraw(names, style);
}

void fillUrl(const QString &stored, const QString &siteUrl, TCell &cell)
{
    // The text is made from the restored link, not from the stored form, so that the reader sees
    // the address that the link opens. Anything that names no page is shown as stored and gets no
    // link.
    if (NamesPage(stored)) {
        cell.link = zqScanUtils::WRestoreUrlA(siteUrl, stored);
        cell.text = zqScanUtils::UrlToWide(cell.link);
    } else {
        cell.text = tr("%1 (page not disclosed)").arg(stored);
    }
}

int compareUrls(const TUrlMap &urls, int a, int b, TSortType type)
{
    // Id 0 means that there is no page. Both ids must be set before the addresses are compared.
    return a && b ? CompareText(urls.getWideById(a), urls.getWideById(b)) : LastBothWays(!a, !b, type);
}

bool isScanned(const TCmpData &row)
{
    // One of the two scans is enough, so a row whose last scan gave nothing still counts when the
    // compared one has a day.
    return row.Current.Day.isValid() || row.Compared.Day.isValid();
}

// True: there is no result to show.
bool fillMissing(const TCmpData &row, TCell &cell)
{
    // A failed row that still has a day in Current is not missing: it falls through to false and
    // the caller shows the result it has.
    if (row.IsPending() || (row.State == tsFailed && !row.Current.Day.isValid()))
        FillStatus(row.State, cell);
    else if (!row.Current.Day.isValid())
        cell = {.text = "Not scanned", .style = "gray_text", .translate = true};
    else
        return false;
    return true;
}

QString notScanned(const TCmpData &row)
{
    return row.Failure.isEmpty() ? tr("Not scanned") : row.Failure;
}

QString positionHint(const TCmpData &row)
{
    const bool hasResult = row.Current.Day.isValid();
    // With no position in either scan there is nothing to list, so one short line replaces the
    // whole hint.
    if (!row.Current.Position && !row.Compared.Position)
        return hasResult ? tr("Not found") : notScanned(row);
    QStringList lines;
    // When both days are the same, the earlier line would only repeat the scan that the next line
    // describes.
    if (row.Compared.Day.isValid() && row.Compared.Day != row.Current.Day)
        lines += PreviousScanText(row.Compared.Day, row.Compared.Position, row.Compared.Page);
    lines += hasResult ? LastScanText(row.Current.Day, row.Current.Position, row.Current.Page) : tr("Last scan: not scanned");
    if (!hasResult && !row.Failure.isEmpty())
        lines += row.Failure;
    if (row.Kind)
        lines += GetSpecStr(row.Kind);
    return lines.join(u'\n');
}

} // namespace

TDraw KeywordDraw(const TSelection &selection, const QString &style)
{
    return phrasesDraw(selection.Keywords, style);
}

TDraw SiteDraw(const TSelection &selection, const QString &style)
{
    return phrasesDraw(selection.Competitors, style);
}

TDraw SeDraw(const TSelection &selection, const QString &style)
{
    // SesSortByName() and SesInvert() work on descriptions, so the engines are copied into that
    // form first.
    QList<TJXSEDescription> engines;
    for (const TEngine &engine : selection.Engines)
        engines.append({.Id = engine.Id, .Name = engine.Name, .DisplayName = engine.Name, .ImageIndex = engine.Image});
    QHash<int, TName> names;
    // The place in the sorted list becomes the Rank. Engines therefore sort by this order, and
    // namesDraw() looks at their text only for equal places.
    for (const auto &[id, place] : SesInvert(SesSortByName(engines), engines)) {
        const TEngine &engine = selection.Engines[selection.EngineIndex(id)];
        names.insert(id, {engine.Name, getSesImages().value(engine.Image), place});
    }
    return namesDraw(names, style);
}

TDraw UrlsDraw(const TUrlMap &urls, const QString &siteUrl)
{
    const auto fill = [urls, siteUrl](qintptr id, TCell &cell) {
        if (id)
            fillUrl(urls.getAnsiById(int(id)), siteUrl, cell);
    };
    return CellDraw(fill, [urls](qintptr a, qintptr b, TSortType type) { return compareUrls(urls, int(a), int(b), type); });
}

TDraw StatDraw(const TProjectStore::TMetrics &metrics, std::function<bool(QDate)> isOld, const QString &hintOfZero)
{
    const auto fill = [metrics, isOld, hintOfZero](qintptr keyword, TCell &cell) {
        const auto value = metrics.Values.constFind(int(keyword));
        // A keyword without a value leaves the cell empty, while a known 0 is drawn and gets the
        // hint below.
        if (value == metrics.Values.cend())
            return;
        FillNumber(*value, cell);
        // A keyword's own day wins over the day of the whole metric, which is the fallback.
        if (const QDate day = metrics.Days.value(int(keyword), metrics.Day); isOld(day))
            MarkEarlier(cell, day);
        if (*value == 0)
            cell.toolTip = hintOfZero;
    };
    return CellDraw(fill, [values = metrics.Values](qintptr a, qintptr b, TSortType type) { return compareCounts(values.value(int(a)), values.value(int(b)), type); });
}

// `number` selects what is printed, the position or the results page. The sorting and the green
// style use Position in both cases, so two rows on the same page still have an order.
TDraw PosDraw(const TCmpDataArr &rows, TPosIcons icons, int TPlace::*number)
{
    const auto fill = [=](qintptr index, TCell &cell) {
        const TCmpData &row = rows[index];
        if (!fillMissing(row, cell)) {
            FillNumber(row.Current.*number, cell);
            FillKind(row.Kind, cell);
            // The first test keeps a row without a position from matching a best position of 0.
            if (row.Current.Position && row.Current.Position == row.BestPosition)
                cell.style = "green_bold";
            // From position 0 to 5 is marked under piAll only; piMoves wants a number on both
            // sides, as from 8 to 5.
            if (row.Change() != chUnknown && (icons == piAll || (row.Current.*number && row.Compared.*number)))
                cell.change = PositionChange(row.Current.*number, row.Compared.*number);
        }
        if (!row.IsPending())
            cell.toolTip = positionHint(row);
    };
    return CellDraw(fill, [rows](qintptr a, qintptr b, TSortType type) { return ComparePositions(rows[a].Current.Position, rows[b].Current.Position, type); });
}

TDraw CountDraw(const TCmpDataArr &rows)
{
    const auto fill = [rows](qintptr index, TCell &cell) {
        const TCmpData &row = rows[index];
        if (row.IsPending())
            return;
        // A row with neither scan gets no number, so that a 0 can't be taken for a result.
        if (isScanned(row))
            FillNumber(row.Competition, cell);
        if (row.Competition && row.CompetitionDay.isValid())
            MarkEarlier(cell, row.CompetitionDay);
        cell.toolTip = isScanned(row) ? tr("Double click to see competition history") : notScanned(row);
    };
    return CellDraw(fill, [rows](qintptr a, qintptr b, TSortType type) { return compareCounts(rows[a].Competition, rows[b].Competition, type); });
}

TDraw UrlDraw(const TCmpDataArr &rows, const TUrlMap &urls, const QString &siteUrl)
{
    const auto fill = [=](qintptr index, TCell &cell) {
        const TCmpData &row = rows[index];
        if (row.IsPending())
            return;
        cell.toolTip = positionHint(row);
        // The page may be known although the last scan gave no result. It is shown then, but the
        // style below turns it grey.
        if (row.Url)
            fillUrl(urls.getAnsiById(row.Url), siteUrl, cell);
        else if (row.Current.Day.isValid())
            cell.text = "-";
        if (!row.Current.Day.isValid())
            cell.style = "gray_text";
        // Moves within the results are left to the position column; here a mark means that the
        // page came in or dropped out.
        if (row.Change() == chAdded || row.Change() == chDropped)
            cell.change = PositionChange(row.Current.Position, row.Compared.Position);
    };
    return CellDraw(fill, [=](qintptr a, qintptr b, TSortType type) { return compareUrls(urls, rows[a].Url, rows[b].Url, type); });
}

} // namespace Posicore
