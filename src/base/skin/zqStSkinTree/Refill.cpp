/*
 * Notes ids instead of row pointers before `fill` runs, since the old rows may be gone afterwards,
 * then goes once through the new top rows to match those ids and puts back focus, selection and
 * scroll position, in that order.
 */
#include "zqStSkinTree/Refill.h"
#include <QScrollBar>

namespace zqStSkinTree {

void refill(TTree &tree, const std::function<int(const TNode &row)> &idOf, const std::function<void()> &fill)
{
    const TNode *top = tree.GetNodeFocused();
    while (top && top->parent())
        top = top->parent();
    const std::optional<int> focused = top ? std::optional(idOf(*top)) : std::nullopt;
    const int scrolled = tree.verticalScrollBar()->value();
    QSet<int> above, selected;
    for (const TNode *row : tree.Root()->shown()) {
        if (!top || row == top)
            break;
        above += idOf(*row);
    }
    for (const TNode *row : tree.getSelected())
        selected += idOf(*row);
    fill();

    TNode *same = nullptr;
    size_t place = 0;
    std::vector<TNode *> again;
    const auto rows = tree.Root()->shown();
    for (TNode *row : rows) {
        const int id = idOf(*row);
        same = id == focused && !same ? row : same;
        // Counts the rows from above the focus that are still there: with A, B, C, D and a focused
        // C that goes, A and B make 2, the place where D is now.
        place += above.contains(id);
        if (selected.contains(id))
            again.push_back(row);
    }
    if (focused && !rows.empty())
        tree.SetNodeFocused(same ? same : rows[std::min(place, rows.size() - 1)]);
    const bool isOneOfSeveral = selected.size() == 1 && again.size() > 1; // of the same id
    // An empty selection is put back too, as setting the focus may have selected a row. If none of
    // the selected rows came back, what the focus selected stays.
    if (!isOneOfSeveral && again.empty() == selected.isEmpty())
        tree.setSelected(again);
    if (scrolled)
        tree.doItemsLayout();
    tree.verticalScrollBar()->setValue(scrolled);
}

} // namespace zqStSkinTree
