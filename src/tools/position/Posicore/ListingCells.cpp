/*
 * Builds the columns of the listing tables and fills their cells. A draw pairs a function that
 * paints a cell with a key that sorts it; both get just the cell's number and look the rest up in
 * their own copy of the selection. Column setters work on the table's current column, so the order
 * of those calls matters.
 */
#include "Posicore/ListingCells.h"
#include "JXSEBaseDlg/SummaryInfo.h"
#include "JXSECmn/Pictures.h"
#include "zqScanUtils/UrlDecode.h"

using namespace JXSEDlg;

namespace Posicore::listing {

static void addPicture(TCell &cell, const QIcon &picture)
{
    if (!picture.isNull())
        cell.pictures += picture;
}

TDraw EngineDraw(const TSelection &selection)
{
    // The capture copies the whole selection, because the draw is called after this function has
    // returned.
    const auto engine = [selection](qintptr id) { return selection.Engines[selection.EngineIndex(int(id))]; };
    return Draw([engine](qintptr id, TCell &cell) {
        cell.text = engine(id).Name;
        cell.style = "bold";
        addPicture(cell, JXSECmn::getSesImages().value(engine(id).Image));
    }, [engine](qintptr id) { return engine(id).Name; });
}

TDraw PhraseDraw(const TSelection &selection)
{
    const bool areSites = selection.Report == repCompetitorsIndexed;
    // For repCompetitorsIndexed the id is a competitor's and the cell becomes a link; otherwise it
    // is a keyword's and the cell is bold.
    const auto phrase = [=](qintptr id) { return selection.Phrases()[areSites ? selection.CompetitorIndex(int(id)) : selection.KeywordIndex(int(id))]; };
    return Draw([=](qintptr id, TCell &cell) {
        const TPhrase shown = phrase(id);
        cell.text = shown.Caption();
        addPicture(cell, JXSECmn::ImageToLocal(shown.Mark));
        TTextLook{.Bold = !areSites, .Link = areSites ? SiteAddress(shown) : QString()}.apply(cell);
    }, [phrase](qintptr id) { return QString(phrase(id).Caption()); });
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

Ref<ITreeTable> NewTable(const QString &layoutKey)
{
    const auto table = zqTreeTable::TreeTable();
    table->SetLayout(layoutKey);
    table->Columns().SetLocalize(true);
    return table;
}

void AddColumn(ITreeTable &table, int id, const QString &caption, int width, const TDraw &draw, Qt::Alignment align, int level)
{
    auto &column = table.Columns();
    // Add comes first, as the setters act on the new column. Count then includes it, which places
    // it last.
    column.Add(id);
    column.SetCaption(caption);
    column.SetWidth(width);
    column.SetAlign(align);
    column.SetOrder(column.Count());
    table.SetDraw(level, id, draw);
}

QList<TEngine> ShownEngines(const TSelection &selection)
{
    QList<JXSECmn::TJXSEDescription> descriptions;
    // SesSortByName answers with positions in this list, so it must keep the order of
    // selection.Engines.
    for (const TEngine &engine : selection.Engines)
        descriptions.append({engine.Id, engine.Name});
    QList<TEngine> shown;
    for (const int index : JXSECmn::SesSortByName(descriptions))
        shown += selection.Engines[index];
    return shown;
}

bool IsVisible(ITreeTable &table, int column)
{
    return table.Columns().Locate(column) && table.Columns().Visible();
}

void Count(TChangeSummary &summary, TChangeImage change)
{
    // Each comparison adds 1 or 0, so ciNone leaves the summary as it was.
    summary.Found += change == ciFound;
    summary.Added += change == ciAdded;
    summary.Removed += change == ciRemoved;
    summary.Up += change == ciUp;
    summary.Down += change == ciDown;
}

} // namespace Posicore::listing
