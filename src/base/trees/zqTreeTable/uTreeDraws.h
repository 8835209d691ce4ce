#pragma once
// Painters say what the cells of a tree table show for their values. They are asked for the cells on the screen, whenever these are
// drawn, so a painter keeps nothing of a cell. One may serve many columns. Main thread only.
//
//     table->SetDraw(1, colPosition, CellDraw(
//         [](qintptr value, TCell &cell) { cell.value = hit(value).position, cell.change = {TChange::Up, hit(value).gain}; },
//         [](qintptr a, qintptr b, TSortType) { return hit(a).position - hit(b).position; }));
//
// A painter with more to it is a class: Object<ITreeDraw, ITreeCompare, ITreeHint>.
#include "platform/objects/Interface.h"
#include "zqStSkinTree/uBaseVirtualTree.h"
#include "zqStSkins/Slices.h"

namespace zqDataStore {
class TIntMultiMap;
}

namespace zqTreeTable {

using zqStSkins::TSlice;
using zqStSkins::TSlices;
using zqStSkinTree::stASC;
using zqStSkinTree::stDesc;
using zqStSkinTree::stNone;
using zqStSkinTree::TCell;
using zqStSkinTree::TChange;
using zqStSkinTree::TSortType;

// Override FillCell(), which gives the look of all other trees, in reports too. Slices (uTreeSlices.h) are for what a TCell can't
// show, such as several values side by side or a chart: override the other two then.
class ITreeDraw : public virtual IInterface
{
public:
    static constexpr Iid<ITreeDraw> iid{"{AC2DAE02-8368-44CD-8189-52DB326B8633}"};
    virtual void FillCell(qintptr value, TCell &cell);
    virtual void CreateSlices(qintptr /*value*/, TSlices &) {} // adds the empty ones
    virtual void FillSlices(qintptr /*value*/, TSlices &) {}
};

// Without it a column can't be sorted.
class ITreeCompare : public virtual IInterface
{
public:
    static constexpr Iid<ITreeCompare> iid{"{33610F46-C2C9-4EF6-B341-30A606602081}"};
    // Below 0: a stands before b in ascending order. The tree turns the result round for stDesc, so a painter needs the type only
    // to keep certain rows first or last both ways.
    virtual int Compare(qintptr a, qintptr b, TSortType type) = 0;
};

class ITreeHint : public virtual IInterface
{
public:
    static constexpr Iid<ITreeHint> iid{"{FA26BC2B-9402-4ED1-9941-1933E7B5062D}"};
    virtual QString Hint(qintptr value) = 0;
};

using TFillCell = std::function<void(qintptr value, TCell &cell)>;
using TCompareValues = std::function<int(qintptr a, qintptr b, TSortType type)>;
Ref<ITreeDraw> CellDraw(TFillCell fill, TCompareValues compare = {});

// In the order of the user's language, without regard to case. Texts may begin alike at length, as addresses do.
int CompareText(QStringView a, QStringView b);

Ref<ITreeDraw> DateDraw(); // the value counts days since 30 December 1899; 0 shows nothing

// The value is the id of a row whose column 9 is the text and 13 the picture: of the list, or a LocalImage(). Sorted by the text.
Ref<ITreeDraw> MMapSeDraw(std::shared_ptr<zqDataStore::TIntMultiMap> rows, std::shared_ptr<core::ImageList> images, const QString &style);
Ref<ITreeDraw> MMapPhraseDraw(std::shared_ptr<zqDataStore::TIntMultiMap> rows, const QString &style);

} // namespace zqTreeTable
