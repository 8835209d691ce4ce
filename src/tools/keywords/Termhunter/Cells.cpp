/*
 * Fills the cells of keyword and competitor lists, colours them and compares them for sorting. A
 * cell's value packs a keyword and a position into one number; the painters unpack it and look up
 * the rest in the view that SetView has stored, so SetView has to come before drawing or sorting.
 * A figure is read from the view only once the run calls its cell settled. Sorting keeps figures
 * in a cache, which FiguresChanged must empty when they change, or rows keep an outdated order.
 */
#include "Termhunter/Cells.h"
#include "JXSECmn/Comparison.h"
#include "JXSECmn/Engines.h"
#include "JXSEDlg/PositionCells.h"
#include "platform/objects/Text.h"
#include "zqScanUtils/UrlDecode.h"
#include "zqStSkins/SliceStyleFactory.h"
#include "zqTreeTable/uTreeSlices.h"

namespace Termhunter {

using namespace JXSEDlg;
using namespace Termcore;
using namespace zqTreeTable;

QString EngineName(int engine)
{
    return JXSECmn::getSesInfo()->GetChild(engine)->GetValue(0).toString();
}

QString ColumnCaption(const TViewData &view, TMeasure measure)
{
    // Puts the word in quotes for exact matches, as in: Pages with "keyword".
    const QString quote = view.Options.ExactMatch ? "\"" : "";
    switch (measure) {
    case meFrequency: return tr("Frequency");
    case meVisits: return tr("Visits brought by SEs");
    case meSearches:
        // These views leave out the market; the others name the country, or "global" when it has
        // no name.
        if (FindsKeywords(view.View))
            return tr("~(Google monthly searches)~");
        return tr("~(Google monthly searches)~ (%1)").arg(view.Market.CountryName.isEmpty() ? tr("global") : view.Market.CountryName);
    case meCompetition:
    case mePpcCompetition: return tr("Competition");
    case meKei: return tr("KEI");
    case meRanking: return tr("~(My rankings on)~ %1").arg(EngineName(view.Engine));
    case mePages: return tr("Pages with %1keyword%1").arg(quote);
    case meTitles: return tr("Titles with %1keyword%1").arg(quote);
    case meLinks: return tr("Pages that name the address");
    case meTrafficRank: return tr("Alexa Traffic Rank");
    case meCpc: return tr("~(Estimated average CPC)~ (%1)").arg(view.Market.Currency);
    case meDailyClicks: return tr("~(Estimated daily clicks)~");
    case meDailyCost: return tr("~(Estimated daily cost)~ (%1)").arg(view.Market.Currency);
    case meAdPosition: return tr("Estimated Ad position");
    }
    return {};
}

void TCells::SetView(std::shared_ptr<const TViewData> view, const THighlight &highlight)
{
    m_view = std::move(view);
    m_highlight = highlight;
    // The cached sort keys were read from the view just replaced.
    FiguresChanged();
    for (size_t range = 0; range < m_rangeStyles.size(); ++range) {
        // Starts from the skin's plain and bold row styles, so a range without a valid stored
        // colour keeps the skin's ink.
        m_rangeStyles[range] = {*zqStSkins::getStyle("row"), *zqStSkins::getStyle("bold")};
        if (const QColor ink = StoredColor(highlight.Ranges[range].Foreground); ink.isValid()) {
            for (zqStSkins::TSliceStyles &style : m_rangeStyles[range])
                style.Normal.Text = style.Selected.Text = ink;
        }
    }
}

Ref<ITreeDraw> TCells::KeywordDraw(bool withCheck) const
{
    const auto fill = [=, this](qintptr value, TCell &cell) {
        const TKeyword *keyword = m_view->Dat.Find(TCellId::Of(value).Keyword);
        // A keyword that is no longer in the data leaves its cell blank.
        if (!keyword)
            return;
        cell = {.text = keyword->Phrase, .style = keyword->Exact ? "bold" : ""};
        if (withCheck)
            cell.check = m_view->Dat.IsChecked(m_view->View, keyword->Id) ? Qt::Checked : Qt::Unchecked;
    };
    return CellDraw(fill, [this](qintptr a, qintptr b, TSortType) {
        const TKeyword *first = m_view->Dat.Find(TCellId::Of(a).Keyword), *second = m_view->Dat.Find(TCellId::Of(b).Keyword);
        // With one keyword missing, the difference of the two flags puts it after the other: 1 - 0
        // = 1 when it is the first. Two missing ones are equal.
        return first && second ? CompareText(first->Phrase, second->Phrase) : !first - !second;
    });
}

Ref<ITreeDraw> TCells::CompetitorDraw() const
{
    const auto fill = [this](qintptr value, TCell &cell) {
        // Position 2 of keyword 5 arrives as 2 * 2^32 + 5 and is split again here.
        const TCellId id = TCellId::Of(value);
        const QString address = m_view->Address(id.Keyword, id.Position);
        // The link and the URL functions get a scheme in front; `section` then takes it off the
        // text that is shown.
        cell.link = "http://" + address;
        cell.text = zqScanUtils::UrlToWide(cell.link).section("://", 1);
        // Without a slash only the host is known, so the text is cut down to it and says so.
        if (!address.contains(u'/'))
            cell.text = tr("%1 (page not disclosed)").arg(cell.text.section(u'/', 0, 0));
        zqScanUtils::TUrlParse url;
        UrlParse(url, cell.link, zqScanUtils::uoResult);
        if (m_view->OwnSite.Owns(url))
            cell.text = tr("%1 (your site)").arg(cell.text);
        for (const TCompetitor &competitor : m_view->Competitors(id.Keyword)) {
            if (competitor.Position == id.Position)
                cell.toolTip = tr("Result %1").arg(competitor.Slot);
        }
    };
    return CellDraw(fill, [](qintptr a, qintptr b, TSortType type) { // the best stays first
        // Positions 3 and 7 give -4, but 4 for stDesc.
        return (TCellId::Of(a).Position - TCellId::Of(b).Position) * (type == stDesc ? -1 : 1);
    });
}

Ref<ITreeDraw> TCells::FigureDraw(TMeasure measure)
{
    const auto fill = [=, this](qintptr value, TCell &cell) { fillFigure(measure, TCellId::Of(value), cell); };
    return CellDraw(fill, [=, this](qintptr a, qintptr b, TSortType type) {
        const auto first = sortKey(measure, TCellId::Of(a)), second = sortKey(measure, TCellId::Of(b));
        // A missing figure isn't compared as a number: LastBothWays gets the two flags and the
        // sort direction.
        if (!first || !second)
            return LastBothWays(!first, !second, type);
        return measure == meRanking ? ComparePositions(int(*first), int(*second), type) : (*first > *second) - (*first < *second);
    });
}

std::optional<double> TCells::sortKey(TMeasure measure, TCellId id)
{
    const std::pair<int, qintptr> key(measure, id);
    const auto known = m_sortKeys.constFind(key);
    // A missing figure is stored as well, so the view isn't asked for it again. The measure is
    // part of the key because one cell Id serves several columns.
    return known != m_sortKeys.cend() ? *known : m_sortKeys[key] = m_view->Figure(measure, id.Keyword, id.Position);
}

void TCells::fillFigure(TMeasure measure, TCellId id, TCell &cell) const
{
    // The run's state goes first: while a cell waits or is scanned, it shows that and not a figure
    // the view may already have.
    if (const TCellState state = m_run.State(measure, id.Keyword, id.Position); state != csSettled)
        return FillStatus(state == csScanning ? JXSEJobCmn::tsScanning : JXSEJobCmn::tsWaiting, cell);
    if (measure == meRanking)
        return fillRanking(id.Keyword, cell);
    const auto figure = m_view->Figure(measure, id.Keyword, id.Position);
    if (!figure)
        return;

    // The order of these tests matters. Negative figures read "n/a"; a KEI above 0 has its own
    // format, while a KEI of 0 goes on to the whole numbers; 2.5 is shown with three decimals.
    if (*figure < 0)
        cell.text = tr("n/a");
    else if (measure == meKei && *figure > 0)
        cell = {.text = FormatKei(*figure), .value = *figure};
    else if (*figure == std::trunc(*figure))
        FillNumber(qint64(*figure), cell);
    else
        cell = {.text = QLocale().toString(*figure, 'f', 3), .value = *figure};
    // Has to follow the branches above, as some of them replace the whole cell and with it the
    // style.
    if (const TKeyword *keyword = m_view->Dat.Find(id.Keyword); keyword && keyword->Exact)
        cell.style = "bold";

    // The bar is a share from 0 to 1. With 30 visits and a highest of 120 it is 0.25; `qMax` keeps
    // it at 1 or below even if the highest is less than this figure. Colouring comes last because
    // it copies the finished text and style.
    if (measure == mePpcCompetition)
        cell.bar = qBound(0.0, *figure, 1.0);
    else if (measure == meVisits && *figure > 0)
        cell.bar = *figure / qMax(*figure, double(m_view->HighestVisits(id.Keyword)));
    else if (const auto range = measure == meKei ? m_highlight.RangeOf(*figure, id.Keyword < 0) : std::nullopt)
        highlight(*range, cell);
}

void TCells::highlight(size_t range, TCell &cell) const
{
    const auto slices = std::make_shared<TSlices>();
    if (const QColor paper = StoredColor(m_highlight.Ranges[range].Background); paper.isValid()) {
        auto &ground = slices->Add(std::make_unique<zqStSkins::TShapeSlice>());
        ground.Color = {paper};
        ground.Round = 3;
        ground.Margins = {0, 2, 0, 2};
    }
    // The slices take the place of the plain text, so the number is set again here, with the
    // range's ink.
    auto &number = slices->Add(std::make_unique<zqStSkins::TStringSlice>());
    number.AlignH = zqStSkins::alhClient;
    number.AlignV = zqStSkins::alvClient;
    SetSliceText(number, cell.text, tfRight | tfVCenter | tfSingleLine);
    // Index 1 is the bold style, taken when the cell has any style. The slice keeps a pointer into
    // m_rangeStyles, so it relies on this object staying alive.
    number.Style = &m_rangeStyles[range][!cell.style.isEmpty()];
    cell.slices = slices;
}

void TCells::fillRanking(int keyword, TCell &cell) const
{
    const TPositionValue position = m_view->Position(keyword);
    const auto &[last, previous] = position;
    // Never scanned: the cell stays blank, unlike one that was scanned and not found.
    if (!last.Time.isValid())
        return;
    const TOwnResult now = last.FirstOwnResult(m_view->CountedKinds), before = previous.FirstOwnResult(m_view->CountedKinds);
    FillNumber(now.Position, cell);
    // The shift binds before the "&", so this tests one bit: MarkedKinds 6 marks kinds 1 and 2, as
    // 6 >> 2 & 1 is 1 but 6 >> 0 & 1 is 0.
    if (m_view->MarkedKinds >> now.Kind & 1)
        FillKind(now.Kind, cell);
    // Position 0 means not found; the tooltip then counts the dots in `Kinds` as the pages
    // searched.
    cell.toolTip = now.Position ? LastScanText(last.Time.date(), now.Position, now.Page)
        : tr("Last scan: %1, not found. Result pages searched: %2").arg(JXSECmn::FormatDateShort(last.Time.date())).arg(last.Kinds.count(u'.'));
    // Two scans that both found nothing leave the earlier one out. The change is shown only for
    // comparable scans, while the tooltip names the earlier one regardless.
    if (previous.Time.isValid() && (now.Position || before.Position)) {
        if (position.IsComparable(m_view->CountedKinds))
            cell.change = PositionChange(now.Position, before.Position);
        cell.toolTip.prepend(PreviousScanText(previous.Time.date(), before.Position, before.Page) + u'\n');
    }
}

} // namespace Termhunter
