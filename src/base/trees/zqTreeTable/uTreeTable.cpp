#include "zqTreeTable/uTreeTable.h"
#include "platform/objects/Exception.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqTreeTable/TableColumns.h"

using namespace zqStSkinTree;

namespace zqTreeTable {

namespace {

// A node's `data` is the number of its row.
class TTreeTable : public Object<ITreeTable>
{
public:
    ~TTreeTable() override { detach(); }

    ITreeColum &Columns() override { return *m_columns; }
    void SetDraw(int level, int column, const Ref<ITreeDraw> &painter) override;
    bool Row(TKeys keys) override;
    bool Locate(TKeys keys) override;
    bool LocateItem(const TNode *item) override { return (m_current = Owns(item) ? int(item->data) : none) != none; }
    bool LocateFocused() override { return LocateItem(m_tree ? m_tree->GetNodeFocused() : nullptr); }
    bool Owns(const TNode *item) const override { return item && size_t(item->data) < m_rows.size() && m_rows[size_t(item->data)].node == item; }
    int Level() const override { return m_rows[current()].level; }
    int Key(int level) const override;
    qintptr Tag() const override { return m_rows[current()].tag; }
    void SetTag(qintptr tag) override { m_rows[current()].tag = tag; }
    void SetVisible(bool visible) override { m_refilter |= std::exchange(m_rows[current()].visible, visible) != visible; }
    ITreeItem &Cell(int column) override;
    std::optional<int> FocusedColumn() const override { return ColumnAt(m_tree ? m_tree->currentIndex().column() : -1); }
    std::optional<int> ColumnAt(int index) const override;
    void Clear() override;
    void Update() override;
    void Repaint() override;
    void Repaint(int) override { Repaint(); } // only what is on the screen costs time
    void Sort(int column, bool descending) override { sortBy({{m_columns->indexOf(column), descending ? stDesc : stASC}}); }
    void SortSaved() override;
    void SetLayout(const QString &path) override { m_columns->setLayout(path); }
    void Bind(TTree *tree) override;
    TTree *Tree() const override { return m_tree; }
    TBaseVirtualTree *ItemManager() const override { return m_tree ? &m_tree->Items() : nullptr; }
    void SetOnCheck(std::function<void(ITreeItem &, bool &)> handler) override { m_onCheck = std::move(handler); }

private:
    static constexpr int none = -1;
    struct TRow
    {
        int key, parent;
        qintptr tag = 0;
        TNode *node = nullptr;
        int level = 0;
        bool visible = true;
    };
    // A child of the tree: the table's connections end with it, and by it the table learns of the tree's end.
    struct Binding : QObject
    {
        Binding(TTreeTable &table, TTree *tree) : QObject(tree), table(table) {}
        ~Binding() override { table.forgetTree(); }
        TTreeTable &table;
    };
    class TItem;

    size_t current() const;
    Column &column(int index) const { return m_columns->all[size_t(index)]; }
    void setValue(int row, int index, qintptr value);
    void fill(int row, int index, TCell &cell) const;
    int compare(int a, int b, int index) const;
    bool isVisible(int row) const { return row == none || (m_rows[size_t(row)].visible && isVisible(m_rows[size_t(row)].parent)); }
    void sortBy(std::vector<TSort> sorts);
    void alignColumns();
    void showColumns();
    void showRows();
    void check(const TNode *node, int index, bool checked);
    void detach();
    void forgetTree();

    const Ref<TableColumns> m_columns = std::make_shared<TableColumns>();
    std::vector<TRow> m_rows; // a parent before its children
    QHash<std::pair<int, int>, int> m_numbers; // by parent and key
    std::vector<std::unique_ptr<TItem>> m_items; // one a column, so that several cells of a row can be held at once
    int m_current = none;
    std::vector<TSort> m_sorts;
    std::function<void(ITreeItem &, bool &)> m_onCheck;

    TTree *m_tree = nullptr;
    Binding *m_binding = nullptr;
    size_t m_shown = 0; // rows that have their node
    bool m_refilter = false, m_resort = false;
};

class TTreeTable::TItem final : public ITreeItem
{
public:
    TItem(TTreeTable &table, int index) : m_table(table), m_index(index) {}

    qintptr Value() const override { return HasValue() ? column().values[m_table.current()] : 0; }
    void SetValue(qintptr value) override { m_table.setValue(row(), m_index, value); }
    bool HasValue() const override { return column().has(row()); }
    void SetDraw(const Ref<ITreeDraw> &painter) override
    {
        if (!painter) {
            column().ownPainters.remove(row());
            return;
        }
        m_table.m_columns->changed |= column().ownPainters.isEmpty() && !column().canSort() && query<ITreeCompare>(painter);
        column().ownPainters[row()] = painter;
    }
    void Repaint() override { m_table.Repaint(); }
    int ColumnId() const override { return column().id; }
    TNode *Item() const override { return m_table.m_rows[m_table.current()].node; }

private:
    int row() const { return int(m_table.current()); }
    Column &column() const { return m_table.column(m_index); }

    TTreeTable &m_table;
    const int m_index;
};

void TTreeTable::SetDraw(int level, int id, const Ref<ITreeDraw> &painter)
{
    Column &drawn = column(m_columns->indexOf(id));
    const bool couldSort = drawn.canSort();
    drawn.painters.resize(qMax(drawn.painters.size(), size_t(qMax(0, level)) + 1));
    drawn.painters[size_t(qMax(0, level))] = painter;
    m_columns->changed |= couldSort != drawn.canSort();
}

size_t TTreeTable::current() const
{
    if (m_current == none)
        throw Exception(QObject::tr("No row of the table is selected."));
    return size_t(m_current);
}

bool TTreeTable::Row(TKeys keys)
{
    const size_t before = m_rows.size();
    m_current = none;
    int level = 0;
    for (const int key : keys) {
        const auto known = m_numbers.constFind({m_current, key});
        const bool isNew = known == m_numbers.constEnd();
        if (isNew) {
            m_numbers.insert({m_current, key}, int(m_rows.size()));
            m_rows.push_back({.key = key, .parent = m_current, .level = level});
        }
        m_current = isNew ? int(m_rows.size()) - 1 : *known;
        if (++level < int(keys.size()) && isNew && m_columns->Count())
            setValue(m_current, 0, key);
    }
    return m_rows.size() > before;
}

bool TTreeTable::Locate(TKeys keys)
{
    m_current = none;
    for (const int key : keys)
        if ((m_current = m_numbers.value({m_current, key}, none)) == none)
            break;
    return m_current != none;
}

int TTreeTable::Key(int level) const
{
    const TRow *row = &m_rows[current()];
    if (level < 0 || level > row->level)
        throw Exception(QObject::tr("The row has no key on level %1.").arg(level));
    while (row->level > level)
        row = &m_rows[size_t(row->parent)];
    return row->key;
}

ITreeItem &TTreeTable::Cell(int id)
{
    const size_t index = size_t(m_columns->indexOf(id));
    while (m_items.size() <= index)
        m_items.push_back(std::make_unique<TItem>(*this, int(m_items.size())));
    return *m_items[index];
}

std::optional<int> TTreeTable::ColumnAt(int index) const
{
    return index >= 0 && index < m_columns->Count() ? std::optional(column(index).id) : std::nullopt;
}

void TTreeTable::setValue(int row, int index, qintptr value)
{
    Column &cells = column(index);
    if (cells.values.size() <= size_t(row)) {
        cells.values.resize(size_t(row) + 1);
        cells.filled.resize(size_t(row) + 1);
    }
    cells.values[size_t(row)] = value;
    cells.filled[size_t(row)] = true;
}

void TTreeTable::fill(int row, int index, TCell &cell) const
{
    const Column &cells = column(index);
    if (!cells.has(row))
        return;
    const Painter &painter = cells.painterOf(m_rows[size_t(row)].level, row);
    const qintptr value = cells.values[size_t(row)];
    if (painter.draw)
        painter.draw->FillCell(value, cell);
    if (painter.hint)
        cell.toolTip = painter.hint->Hint(value);
}

// The tree turns the result round when it sorts descending, so what holds both ways is turned round here before.
int TTreeTable::compare(int a, int b, int index) const
{
    const TBaseVirtualTree &items = m_tree->Items();
    const TSortType type = items.sortOf(index);
    const int bothWays = type == stDesc ? -1 : 1;
    const Column &cells = column(index);
    int order = (cells.has(b) - cells.has(a)) * bothWays;
    if (!order && cells.has(a)) {
        // A cell's own painter counts where the level has none, and only among the cells that share it.
        const int level = m_rows[size_t(a)].level;
        ITreeCompare *painter = cells.painterOf(level).compare.get();
        if (!painter) {
            painter = cells.painterOf(level, a).compare.get();
            if (const ITreeCompare *other = cells.painterOf(level, b).compare.get(); other != painter)
                return std::less<>()(other, painter) ? -bothWays : bothWays;
        }
        order = painter ? painter->Compare(cells.values[size_t(a)], cells.values[size_t(b)], type) : 0;
    }
    return order || index != items.sorts().back().column ? order : (a - b) * bothWays;
}

void TTreeTable::Clear()
{
    m_current = none;
    m_shown = 0;
    m_rows.clear();
    m_numbers.clear();
    for (Column &cells : m_columns->all) {
        cells.values.clear();
        cells.filled.clear();
        cells.ownPainters.clear();
    }
    if (m_tree)
        m_tree->Clear();
}

void TTreeTable::Repaint()
{
    if (m_tree)
        m_tree->repaintCells();
}

void TTreeTable::sortBy(std::vector<TSort> sorts)
{
    m_sorts = std::move(sorts);
    m_resort = true;
    Update();
}

void TTreeTable::SortSaved()
{
    std::vector<TSort> sorts = m_columns->keptSorts();
    if (sorts.empty() && m_columns->Count() && column(0).canSort())
        sorts = {{0, stASC}};
    sortBy(std::move(sorts));
}

// A caption stands over its numbers.
void TTreeTable::alignColumns()
{
    for (int index = 0; index < m_columns->Count(); ++index) {
        Column &cells = column(index);
        const auto first = std::find(cells.filled.begin(), cells.filled.end(), true);
        if (cells.align || first == cells.filled.end())
            continue;
        TCell cell;
        fill(int(first - cells.filled.begin()), index, cell);
        if (cell.align & (Qt::AlignRight | Qt::AlignHCenter)) {
            cells.align = cell.align;
            m_columns->changed = true;
        }
    }
}

void TTreeTable::showColumns()
{
    std::vector<TColumn> columns = m_columns->forTree();
    for (int index = 0; index < int(columns.size()); ++index)
        columns[size_t(index)].fill = [this, index](const TNode &node, TCell &cell) { fill(int(node.data), index, cell); };
    m_tree->changeColumns(std::move(columns));
    m_tree->Header().arrange(m_columns->places());
    m_tree->Header().setSortKeys(m_columns->sortKeys);
}

void TTreeTable::showRows()
{
    m_tree->Items().Sort({}); // all are sorted at once afterwards
    const TTree::TUpdate update(*m_tree);
    for (; m_shown < m_rows.size(); ++m_shown) {
        TRow &row = m_rows[m_shown];
        TNode *parent = row.parent == none ? m_tree->Root() : m_rows[size_t(row.parent)].node;
        row.node = parent->add({}, qintptr(m_shown));
        if (row.level == 1 && parent->children().size() == 1) // groups within groups wait for a click
            parent->setOpen(true);
    }
}

void TTreeTable::Update()
{
    if (!m_tree)
        return;
    const bool grown = m_shown < m_rows.size();
    if (grown)
        alignColumns();
    m_resort |= grown || m_columns->changed;
    if (m_columns->changed)
        showColumns();
    if (grown)
        showRows();
    if (std::exchange(m_refilter, false))
        m_tree->Items().setFilter([this](const TNode &node) { return isVisible(int(node.data)); });
    if (std::exchange(m_resort, false)) {
        m_tree->Items().Sort(m_sorts);
        m_tree->Header().viewport()->update();
    }
    Repaint();
}

void TTreeTable::check(const TNode *node, int index, bool checked)
{
    if (!m_onCheck || !LocateItem(node))
        return;
    const auto alive = self(); // the handler may drop the table
    m_onCheck(Cell(column(index).id), checked);
}

void TTreeTable::Bind(TTree *tree)
{
    if (tree != m_tree) {
        detach();
        if (!tree)
            return;
        Q_EMIT tree->Claimed();
        tree->Clear();
        m_tree = tree;
        m_binding = new Binding(*this, tree);
        tree->Items().OnNodeCompare = [this](const TNode &a, const TNode &b, int index) { return compare(int(a.data), int(b.data), index); };
        QObject::connect(tree, &TTree::Claimed, m_binding, [this] { detach(); });
        QObject::connect(tree, &TTree::OnCellCheck, m_binding, std::bind_front(&TTreeTable::check, this));
        QObject::connect(&tree->Header(), &TCustomHeader::Adjusted, m_binding, [this] {
            m_sorts = m_tree->Items().sorts();
            m_columns->keep(m_tree->Header(), m_sorts);
        });
        m_columns->changed = true;
        m_refilter = !std::ranges::all_of(m_rows, &TRow::visible);
        if (m_sorts.empty())
            m_sorts = m_columns->keptSorts();
    }
    Update();
}

void TTreeTable::detach()
{
    TTree *const tree = m_tree;
    if (!tree)
        return;
    delete m_binding;
    tree->Clear();
    tree->setColumns({});
    tree->Items().OnNodeCompare = {};
    tree->Items().setFilter({});
}

void TTreeTable::forgetTree()
{
    m_tree = nullptr;
    m_binding = nullptr;
    m_shown = 0;
    for (TRow &row : m_rows)
        row.node = nullptr;
    m_columns->save();
}

} // namespace

Ref<ITreeTable> TreeTable()
{
    return std::make_shared<TTreeTable>();
}

} // namespace zqTreeTable
