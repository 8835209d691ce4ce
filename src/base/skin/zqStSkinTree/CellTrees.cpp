/*
 * Lays out trees inside cells as lines of a view whose own indentation and expanding are switched
 * off. The cells live in m_rows; a click or key changes a node's open flag, and show then rebuilds
 * the row's lines. A row's node holds its index in m_rows, so rows are only appended or cleared
 * together.
 */
#include "zqStSkinTree/CellTrees.h"
#include <QKeyEvent>
#include <QStyle>

// A row's further lines are the children of its first, so that they stay with it when the tree is sorted. Its data is the row's
// number, theirs the line's.
namespace zqStSkinTree {

namespace {

struct Line
{
    TCellNode *node;
    int level;
};

// Lists a node before its children and leaves out what lies below a closed one. The top is always
// in it, so the list is never empty. Its pointers lead into m_rows.
std::vector<Line> linesOf(TCellNode &top)
{
    std::vector<Line> lines;
    const auto add = [&lines](auto &self, TCellNode &node, int level) -> void {
        lines.push_back({&node, level});
        for (TCellNode &child : node.open ? std::span(node.children) : std::span<TCellNode>())
            self(self, child, level + 1);
    };
    add(add, top, 0);
    return lines;
}

TNode &firstOf(TNode &line)
{
    return line.parent() ? *line.parent() : line;
}

} // namespace

TCellTrees::TCellTrees(TTree &tree) : QObject(&tree), m_tree(tree)
{
    tree.setIndentation(0);
    tree.setItemsExpandable(false);
    tree.installEventFilter(this);
    tree.Items().OnNodeCompare = [&tree](const TNode &a, const TNode &b, int column) {
        if (!a.parent())
            return tree.Items().cell(a, column).text.localeAwareCompare(tree.Items().cell(b, column).text);
        return int(tree.Items().sortOf(column) == stDesc ? b.data - a.data : a.data - b.data); // lines keep their order
    };
    connect(&tree, &TTree::OnNodeClick, this, [this](TNode *line, int column) {
        if (TCellNode *node = at(*line, column); node && !node->children.empty()) {
            node->open = !node->open;
            show(firstOf(*line));
        }
    });
}

void TCellTrees::add(std::vector<TCellNode> cells)
{
    m_rows.push_back(std::move(cells));
    // The row must be stored first, since show reads it through the index given here.
    show(*m_tree.add({}, qintptr(m_rows.size()) - 1));
}

void TCellTrees::clear()
{
    m_tree.Clear();
    m_rows.clear();
}

TCellNode *TCellTrees::at(const TNode &line, int column)
{
    // The parent's data finds the row, the line's own data its place among the open nodes. Both a
    // missing column and one with fewer lines give null.
    std::vector<TCellNode> &cells = m_rows[size_t(line.parent() ? line.parent()->data : line.data)];
    const std::vector<Line> lines = size_t(column) < cells.size() ? linesOf(cells[size_t(column)]) : std::vector<Line>();
    const size_t place = line.parent() ? size_t(line.data) : 0;
    return place < lines.size() ? lines[place].node : nullptr;
}

void TCellTrees::show(TNode &first)
{
    const TTree::TUpdate atOnce(m_tree);
    std::vector<std::vector<Line>> columns;
    size_t height = 1;
    // Columns with 3 and 1 open lines make the row 3 high. Starting from 1 keeps the first line of
    // a row without cells.
    for (TCellNode &top : m_rows[size_t(first.data)])
        height = std::max(height, columns.emplace_back(linesOf(top)).size());
    std::vector<TNode *> lines(first.children().begin(), first.children().end());
    lines.insert(lines.begin(), &first);
    // Removed nodes stay in the vector beyond height, so the loop below must not go past it.
    if (lines.size() > height)
        m_tree.Items().Remove({lines.begin() + qsizetype(height), lines.end()});
    while (lines.size() < height)
        lines.push_back(first.add({}, qintptr(lines.size())));
    first.setOpen(true);

    const QIcon open = m_tree.style()->standardIcon(QStyle::SP_ArrowDown), closed = m_tree.style()->standardIcon(QStyle::SP_ArrowRight);
    for (int column = 0; const std::vector<Line> &shown : columns) {
        for (size_t i = 0; i < height; ++i) {
            // Stays blank where the column has ended, which wipes what an earlier layout showed
            // there.
            TCell cell;
            if (i < shown.size()) {
                const TCellNode &node = *shown[i].node;
                // A node at level 2 gets two empty pictures, then its arrow, or a blank for a
                // leaf, so that siblings line up.
                QList<QIcon> before(shown[i].level); // empty ones make it step in
                before += node.children.empty() ? QIcon() : node.open ? open : closed;
                cell = node.cell;
                cell.pictures = before + cell.pictures;
            }
            lines[i]->setValue(column, cell);
        }
        ++column;
    }
}

bool TCellTrees::eventFilter(QObject *, QEvent *event)
{
    const int key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent *>(event)->key() : 0;
    TNode *const line = key == Qt::Key_Plus || key == Qt::Key_Minus ? m_tree.GetNodeFocused() : nullptr;
    if (!line)
        return false;
    for (int column = 0; column < m_tree.Items().columnCount(); ++column) {
        // The line may lie beyond the end of some columns, which are passed over.
        if (TCellNode *node = at(*line, column))
            node->open = key == Qt::Key_Plus;
    }
    show(firstOf(*line));
    return true;
}

} // namespace zqStSkinTree
