/*
 * Fills the cells of listing tables with competitor links, presence pictures and page addresses,
 * and puts engines in column order. SiteLinkDraw takes text and sorting from SiteDraw's draw and
 * adds a link made by SiteAddress. FillPresence and FillUrl write straight into the cell that a
 * caller's draw passes in.
 */
#include "Posicore/listings/ListingCells.h"
#include "JXSEBaseDlg/SummaryInfo.h"
#include "zqScanUtils/UrlDecode.h"

using namespace JXSEDlg;

namespace Posicore::listing {

TDraw SiteLinkDraw(const TSelection &selection)
{
    const TDraw name = SiteDraw(selection);
    return zqTreeTable::CellDraw([name, selection](qintptr id, TCell &cell) {
        name->FillCell(id, cell);
        TTextLook{.Link = SiteAddress(selection.Competitors[selection.CompetitorIndex(int(id))])}.apply(cell);
    }, std::bind_front(&zqTreeTable::ITreeCompare::Compare, query<zqTreeTable::ITreeCompare>(name)));
}

// The word is what spreadsheets and screen readers get. A page that an engine leaves out may well be there.
void FillPresence(TCell &cell, qintptr change)
{
    if (change == ciNone)
        return;
    // Replaces the whole cell, unlike the early return above, which leaves the caller's text, such
    // as "-", in place.
    cell = {.text = change == ciAdded ? "Added" : change == ciRemoved ? "No longer found" : "Found", .pictures = {ChangeImage(int(change))},
            .style = change == ciFound ? "gray_text" : "", .translate = true};
}

void FillUrl(TCell &cell, const QString &url)
{
    cell.text = zqScanUtils::UrlToWide(url);
    if (JXSEBaseDlg::IsWebAddress(url))
        cell.link = url;
}

QString SiteAddress(const TPhrase &site)
{
    return site.Text.contains(u"://") ? site.Text : u"http://"_qs + site.Text;
}

QList<TEngine> ShownEngines(const TSelection &selection)
{
    QList<JXSECmn::TJXSEDescription> descriptions;
    for (const TEngine &engine : selection.Engines)
        descriptions.append({engine.Id, engine.Name});
    QList<TEngine> shown;
    // Gives indexes, which fit selection.Engines because the descriptions were appended in its
    // order.
    for (const int index : JXSECmn::SesSortByName(descriptions))
        shown += selection.Engines[index];
    return shown;
}

} // namespace Posicore::listing
