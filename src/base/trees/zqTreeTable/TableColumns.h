#pragma once
// The columns of a tree table: what the tool says of them, what the user has changed, and the values of their cells.
#include "zqStSkinTree/uTreeHeader.h"
#include "zqTreeTable/KeptLayout.h"
#include "zqTreeTable/uTreeTable.h"

namespace zqTreeTable {

// What draws a column, with its other interfaces, asked for once.
struct Painter
{
    Painter(const Ref<ITreeDraw> &draw = {}) : draw(draw), compare(query<ITreeCompare>(draw)), hint(query<ITreeHint>(draw)) {}
    Ref<ITreeDraw> draw;
    Ref<ITreeCompare> compare;
    Ref<ITreeHint> hint;
};

struct Column
{
    int id = 0;
    QString caption = {};
    int width = 100, fill = ITreeColum::fillPixels;
    std::optional<int> order = {};
    Qt::Alignment align = {};
    bool visible = true, sortable = true;
    bool shown = false; // a tree has had it: from then on the tool's changes count as the user's
    Ref<ITreeDraw> header = {};
    std::vector<Painter> painters = {};  // by level
    QHash<int, Painter> ownPainters = {}; // by row
    std::vector<qintptr> values = {};    // by row, up to the last one that has a value
    std::vector<bool> filled = {};

    bool has(int row) const { return size_t(row) < filled.size() && filled[size_t(row)]; }
    const Painter &painterOf(int level) const;
    const Painter &painterOf(int level, int row) const;
    bool canSort() const;
};

class TableColumns : public Object<ITreeColum>
{
public:
    TableColumns();
    ~TableColumns() override;

    bool Add(int id) override;
    bool Locate(int id) override;
    void Reset() override { m_current = -1; }
    bool Next() override;
    int Count() const override { return int(all.size()); }
    int Id() const override { return current().id; }
    int Index() const override { return indexOf(Id()); }
    QString Caption() const override { return current().caption; }
    void SetCaption(const QString &caption) override { change(&Column::caption, caption); }
    int Width() const override { return widthOf(current()); }
    void SetWidth(int width) override;
    bool Visible() const override { return isVisible(current()); }
    void SetVisible(bool visible) override;
    void SetFill(int mode) override { change(&Column::fill, mode & (fillShare | fillPercent)); }
    void SetAlign(Qt::Alignment align) override { change(&Column::align, align); }
    void SetOrder(int number) override { change(&Column::order, std::optional(number)); }
    void SetSortable(bool sortable) override { change(&Column::sortable, sortable); }
    void SetHeaderDraw(const Ref<ITreeDraw> &painter) override { change(&Column::header, painter); }
    void SetSortKeys(int count) override { sortKeys = count, changed = true; }
    void SetLocalize(bool localize) override { m_localize = localize, changed = true; }

    int indexOf(int id) const; // an Exception for an unknown one
    std::vector<zqStSkinTree::TColumn> forTree();
    std::vector<zqStSkinTree::TCustomHeader::TPlace> places() const;
    std::vector<zqStSkinTree::TSort> keptSorts() const; // with the tree's numbers
    void setLayout(const QString &path);
    void keep(const zqStSkinTree::TCustomHeader &header, const std::vector<zqStSkinTree::TSort> &sorts);
    void save(); // now, if anything waits for it

    std::vector<Column> all; // in the order in which they were added, which is the tree's numbering
    int sortKeys = 1;
    bool changed = false; // since forTree()

private:
    const Column &current() const;
    template<class Value>
    void change(Value Column::*field, const Value &value)
    {
        Value &now = const_cast<Column &>(current()).*field;
        changed = changed || now != value;
        now = value;
    }
    int widthOf(const Column &column) const;
    bool isVisible(const Column &column) const;
    void keepWidth(const Column &column, int width, bool visible);

    QHash<int, int> m_indexes;
    int m_current = -1;
    bool m_localize = false;
    KeptLayout m_kept;
    QStringList m_keys;
    QTimer m_save;
};

} // namespace zqTreeTable
