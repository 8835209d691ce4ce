/*
 * Supplies the parts that the link tables share: which engines get columns, how a page or
 * competitor is drawn and sorted by its id, and the grey cell for what was not scanned. The
 * drawing functions hold their own copy of the scan record, so they do not depend on the caller's.
 */
#include "Refreports/Draws.h"
#include "zqStSkinCtrls/Layouts.h"

using namespace JXSECmn;
using zqStSkinTree::TCell;

namespace Refreports {

QList<TJXSEDescription> ShownEngines(const Refcore::TDezariScanRecord &record)
{
    QList<TJXSEDescription> shown;
    for (const int index : SesSortByName(record.SeDescriptions))
        shown += record.SeDescriptions[index];
    return shown;
}

JXSEBaseDlg::TDraw PhraseDraw(const Refcore::TDezariScanRecord &record)
{
    const auto fill = [record](qintptr id, TCell &cell) {
        // Cells hold ids; the position found here serves all the phrase lists alike.
        const int index = FindIndexInIdsArrayWithCheck(record.PhraseIds, int(id));
        const TJXSEDescription &phrase = record.PhraseDescriptions[index];
        cell.text = phrase.DisplayName;
        cell.toolTip = zqStSkinCtrls::plain(record.PhraseUrl(index));
        JXSEDlg::TTextLook{.Link = record.PhraseUrl(index)}.apply(cell);
        if (const QIcon mark = record.SeImages.value(phrase.ImageIndex); !mark.isNull())
            cell.pictures += mark;
    };
    return JXSEBaseDlg::Draw(fill, [record](qintptr id) {
        // The mark decides first and the case-folded name only among equal marks. A phrase without
        // a mark counts as -1.
        return std::pair(TDescription{.Image = record.PhraseMarks.value(int(id), -1)}.SortKey(),
                         record.PhraseDescriptions[FindIndexInIdsArrayWithCheck(record.PhraseIds, int(id))].DisplayName.toCaseFolded());
    });
}

void FillNotScanned(TCell &cell, const QString &reason)
{
    cell = {.text = "Not scanned", .style = "gray_text", .toolTip = zqStSkinCtrls::plain(reason), .translate = true};
}

} // namespace Refreports
