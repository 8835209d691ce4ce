/*
 * Makes the tree painters that show an id as a name with a picture and sort rows by it.
 * KeywordDraw, SiteDraw and SeDraw each collect their items in a hash of TName with a rank, and
 * nameDraw turns the hash into two lambdas, one that fills a cell and one that compares two ids.
 * FillStatus stands apart and writes the state of a scan into a cell.
 */
#include "Posicore/ScoreDraws.h"
#include "JXSECmn/Engines.h"
#include "JXSECmn/Pictures.h"
#include "platform/objects/Text.h"

using namespace JXSECmn;
using namespace zqTreeTable;

namespace Posicore {
namespace {

struct TName
{
    QString Text;
    QIcon Picture;
    int Rank = 0; // decides before the text
};

Ref<ITreeDraw> nameDraw(QHash<int, TName> names)
{
    // With the highest rank the total comes after all other names in ascending order, whatever its
    // text is.
    names.insert(0, {"Total", {}, INT_MAX});
    const auto fill = [names](qintptr id, TCell &cell) {
        // The captured hash is const here, so an unknown id adds nothing to it and gives an empty
        // name of rank 0.
        const TName name = names[int(id)];
        cell.text = name.Text;
        if (!name.Picture.isNull())
            cell.pictures = {name.Picture};
        if (id == 0)
            cell.style = "bold", cell.translate = true;
    };
    return CellDraw(fill, [names](qintptr a, qintptr b, TSortType) {
        const TName one = names[int(a)], other = names[int(b)];
        return one.Rank == other.Rank ? CompareText(one.Text, other.Text) : one.Rank < other.Rank ? -1 : 1;
    });
}

Ref<ITreeDraw> phraseDraw(const QList<TPhrase> &phrases)
{
    constexpr int Pictures = 256, Colors = 0x10000; // marks with pictures come first, then colours, then no mark
    QHash<int, TName> names;
    for (const TPhrase &phrase : phrases)
        names.insert(phrase.Id, {phrase.Caption(), ImageToLocal(phrase.Mark), phrase.Mark < 0 ? 2 * Colors : phrase.Mark + (phrase.Mark < Pictures ? Colors : 0)});
    return nameDraw(names);
}

} // namespace

Ref<ITreeDraw> KeywordDraw(const TSelection &selection)
{
    return phraseDraw(selection.Keywords);
}

Ref<ITreeDraw> SiteDraw(const TSelection &selection)
{
    return phraseDraw(selection.Competitors);
}

Ref<ITreeDraw> SeDraw(const TSelection &selection)
{
    static const QList<int> leading{-1604, -1415, -1381};
    QHash<int, TName> names;
    // The three leading ids are negative and serve as their own ranks: -1604 comes before -1415
    // and -1381. The others follow with rank 0 when they have a picture and 1 when they have none.
    for (const TEngine &engine : selection.Engines)
        names.insert(engine.Id, {engine.Name, getSesImages().value(engine.Image), leading.contains(engine.Id) ? engine.Id : engine.Image < 0});
    return nameDraw(names);
}

void FillStatus(JXSEJobCmn::TSETaskState state, TCell &cell)
{
    switch (state) {
    // A waiting task leaves the cell as the caller has filled it, while the states below replace
    // the whole cell.
    case JXSEJobCmn::tsWaiting: return;
    case JXSEJobCmn::tsScanning: cell = {.text = tr("Scanning..."), .pictures = {StatePicture(dibScan)}}; return;
    case JXSEJobCmn::tsPaused: cell = {.text = tr("Paused..."), .pictures = {StatePicture(dibPause)}}; return;
    case JXSEJobCmn::tsFailed: cell = {.text = tr("Error..."), .pictures = {StatePicture(dibError)}}; return;
    case JXSEJobCmn::tsDone: cell = {.text = tr("Updating..."), .pictures = {StatePicture(dibUpdate)}}; return;
    }
}

} // namespace Posicore
