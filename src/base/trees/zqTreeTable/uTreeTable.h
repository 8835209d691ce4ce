#pragma once
// The tables in which the query tools show their results: rows found by keys, cells that hold one number each, and painters that
// know what the numbers mean (uTreeDraws.h). Made for hundreds of thousands of rows. Main thread only.
//
//     const auto table = TreeTable();
//     table->Columns().Add(0);
//     table->Columns().SetCaption(tr("Keyword"));
//     table->SetDraw(0, 0, MMapPhraseDraw(keywords, "text"));
//     for (const int id : ids) {
//         table->Row(id);
//         table->Cell(0).SetValue(id);
//     }
//     table->Bind(tree);
//
// Focus, selection, clicks and links are the tree's; LocateItem() leads from its nodes back to the rows. Either may go first.
#include "zqTreeTable/uTreeDraws.h"

namespace zqStSkinTree {
class TTree;
}

namespace zqTreeTable {

using zqStSkinTree::TNode;
using zqStSkinTree::TTree;

// The columns, one of which is current. Ids are the caller's. The tree shows changes with the next Update().
class ITreeColum : public virtual IInterface
{
public:
    static constexpr Iid<ITreeColum> iid{"{19D72A11-E8E0-4653-9CA5-A46D3910FD6F}"};
    enum TFill { fillPixels = 0, fillShare = 0x10000, fillPercent = 0x80000 }; // what Width() is; any other value counts as pixels

    virtual bool Add(int id) = 0; // selects it; true when it is new. The first one stays first and can't be hidden
    virtual bool Locate(int id) = 0;
    virtual void Reset() = 0; // Next() then selects the first, in the order in which they were added
    virtual bool Next() = 0;
    virtual int Count() const = 0;

    virtual int Id() const = 0;
    virtual int Index() const = 0; // the tree's number for it
    virtual QString Caption() const = 0;
    virtual void SetCaption(const QString &caption) = 0; // a narrow header may leave out what stands between "~(" and ")~"
    virtual int Width() const = 0;
    virtual void SetWidth(int width) = 0;
    virtual bool Visible() const = 0;
    virtual void SetVisible(bool visible) = 0;
    virtual void SetFill(int mode) = 0;
    virtual void SetAlign(Qt::Alignment align) = 0; // of caption and cells; without it that of its first cell
    virtual void SetOrder(int number) = 0; // its place while no layout is kept: smaller first; those without one follow, by caption
    virtual void SetSortable(bool sortable) = 0;
    virtual void SetHeaderDraw(const Ref<ITreeDraw> &painter) = 0; // its value is the column's id

    // For all columns.
    virtual void SetSortKeys(int count) = 0;    // how many Ctrl+click may combine; 1 at first
    virtual void SetLocalize(bool localize) = 0; // exports translate the captions
};

// A cell of the current row; good until another row becomes current.
class ITreeItem
{
public:
    virtual qintptr Value() const = 0; // an id, or the address of a record that the caller keeps alive; 0 without one
    virtual void SetValue(qintptr value) = 0;
    template<class Record>
    void SetRecord(const Record *record) { SetValue(reinterpret_cast<qintptr>(record)); }
    virtual bool HasValue() const = 0; // without one it is empty and sorts last both ways
    virtual void SetDraw(const Ref<ITreeDraw> &painter) = 0; // for this cell alone; none: the column's again
    virtual void Repaint() = 0;
    virtual int ColumnId() const = 0;
    virtual TNode *Item() const = 0; // its row in the tree; none until that shows it

protected:
    ~ITreeItem() = default;
};

// An unknown column, and asking for the current row or column when there is none, is an Exception.
class ITreeTable : public virtual IInterface
{
public:
    static constexpr Iid<ITreeTable> iid{"{85A6720A-5C82-4EF2-BDD4-812E7D178CF9}"};
    using TKeys = std::initializer_list<int>; // of a row and those above it, from the top

    virtual ITreeColum &Columns() = 0;
    virtual void SetDraw(int level, int column, const Ref<ITreeDraw> &painter) = 0;

    // Finds or adds the row and makes it current; true when it is new. A missing parent gets its key as its first cell's value.
    virtual bool Row(TKeys keys) = 0;
    bool Row(int key) { return Row({key}); }
    bool Row(int key, int childKey) { return Row({key, childKey}); }
    // These make a row current; false when there is none.
    virtual bool Locate(TKeys keys) = 0;
    bool Locate(int key) { return Locate({key}); }
    bool Locate(int key, int childKey) { return Locate({key, childKey}); }
    virtual bool LocateItem(const TNode *item) = 0;
    virtual bool LocateFocused() = 0;
    virtual bool Owns(const TNode *item) const = 0;

    // These tell of the current row.
    virtual int Level() const = 0;
    virtual int Key(int level) const = 0;
    virtual qintptr Tag() const = 0;
    virtual void SetTag(qintptr tag) = 0;
    virtual void SetVisible(bool visible) = 0; // a group is shown as long as one of its rows is
    virtual ITreeItem &Cell(int column) = 0;

    // Keys go from cell to cell in a tree with setSelectionBehavior(SelectItems).
    virtual std::optional<int> FocusedColumn() const = 0;
    virtual std::optional<int> ColumnAt(int index) const = 0; // the id for the column that the tree's signals name
    virtual void Clear() = 0; // the columns stay
    // Shows what was added and changed; sorts again when rows came. Focus, selection and scroll position stay.
    virtual void Update() = 0;
    virtual void Repaint() = 0;
    virtual void Repaint(int column) = 0;
    virtual void Sort(int column, bool descending = false) = 0;
    virtual void SortSaved() = 0; // as the kept layout says, else by the first column

    // Where widths, places and sorting are kept: keys below the product's root, a line each. The first that exists is read, all
    // are written.
    virtual void SetLayout(const QString &path) = 0;
    // Shows the table in the tree, in place of what that had. None detaches it; the rows stay.
    virtual void Bind(TTree *tree) = 0;
    virtual TTree *Tree() const = 0; // also for IreportDataSourceTree::SetTree()
    virtual zqStSkinTree::TBaseVirtualTree *ItemManager() const = 0;

    // The user has clicked a cell's check mark, or pressed Space. The row is current; the handler stores the new state where the
    // painter finds it, or refuses it by not doing so.
    virtual void SetOnCheck(std::function<void(ITreeItem &item, bool &checked)> handler) = 0;
};

Ref<ITreeTable> TreeTable();

} // namespace zqTreeTable
