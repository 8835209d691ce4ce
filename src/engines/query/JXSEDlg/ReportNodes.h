#pragma once
// The rows and cells of reports that are models of nodes. They show their fields as they are when they are drawn.
//
//     const auto row = new TDescriptionDataNode(root, site);
//     const auto count = new TChangesDataSubNode(row, column);
//     count->Value = 1200;
//     count->CompareValue = 1150;
#include "JXSECmn/Engines.h"
#include "JXSEJobCmn/Records.h"
#include "zqStSkinBaseControl/uVNodes.h"

namespace JXSEDlg {

using zqStSkinBaseControl::TBaseVNode;
using zqStSkinBaseControl::TSubVNode;
using zqStSkinBaseControl::TVNode;
using zqStSkinTree::TCell;

// The pictures of changes, by their stored numbers.
enum TChangeImage { ciNone = -1, ciAdded = 0, ciRemoved = 1, ciUpDown = 2, ciDown = 3, ciUp = 4, ciFound = 9, ciChanged = 10 };
QIcon ChangeImage(int index); // main thread

// A value of -1 isn't known, one of 0 isn't there.
TChangeImage GetChangesImageIndex(qint64 value, qint64 compare, bool lowerIsBetter);
QString FormatIntValue(qint64 value); // "-" for 0, empty below

// What the cells below show, for tree tables as well.
void FillChangesCell(TCell &cell, qint64 value, qint64 compare, bool lowerIsBetter = false);
void MarkEarlier(TCell &cell, QDate day); // the last scan got no answer, so the number is of that day
void FillScanStateCell(TCell &cell, JXSEJobCmn::TSETaskState state);

class TRootNode : public TBaseVNode
{
public:
    explicit TRootNode(zqStSkinBaseControl::TVirtualTree &tree);
    QList<QIcon> DescriptionImages;
};

// A text as a row or as a cell.
struct TTextLook
{
    bool Marked = false, Bold = false;
    QString Link{}; // a web address makes the text a link
    void apply(TCell &cell) const;
};

template<class Base>
class TTextNode : public Base, public TTextLook
{
public:
    using Base::Base;
    void FillSlicesInfo(TCell &cell) override
    {
        Base::FillSlicesInfo(cell);
        apply(cell);
    }
};
using TTextDataNode = TTextNode<TBaseVNode>;
using TTextDataSubNode = TTextNode<TSubVNode>;

// An engine, page or competitor, with its picture of the root's.
class TDescriptionDataNode : public TTextDataNode
{
public:
    TDescriptionDataNode(TVNode *parent, const JXSECmn::TJXSEDescription &description);
    void FillSlicesInfo(TCell &cell) override;
    const JXSECmn::TJXSEDescription Description;
};

class TDescriptionDataSubNode : public TTextDataSubNode
{
public:
    TDescriptionDataSubNode(TBaseVNode *row, int column, const JXSECmn::TJXSEDescription &description);
    void FillSlicesInfo(TCell &cell) override;
    const JXSECmn::TJXSEDescription Description;
};

class TDateDataNode : public TTextDataNode
{
public:
    TDateDataNode(TVNode *parent, QDate date);
    void FillSlicesInfo(TCell &cell) override;
    const QDate Date;
};

// "1,200 (▲50)", or what the scan is doing about it.
class TChangesDataSubNode : public TSubVNode
{
public:
    using TSubVNode::TSubVNode;
    void FillSlicesInfo(TCell &cell) override;

    qint64 Value = -1, CompareValue = -1; // -1: none
    bool LowerIsBetter = false, ChangedBothWays = false;
    std::optional<JXSEJobCmn::TSETaskState> ScanState; // in place of the value
};
int CompareChangesSubNode(const TChangesDataSubNode *a, const TChangesDataSubNode *b); // a missing cell first

// A picture of a change, which is sorted by its number; or without one the cell's name.
class TImgDataSubNode : public TSubVNode
{
public:
    using TSubVNode::TSubVNode;
    void FillSlicesInfo(TCell &cell) override;
    int Change = ciNone;
};

using TTreeBaseSubNode = TSubVNode;

void ShowHideNode(TVNode &node, bool show);

} // namespace JXSEDlg
