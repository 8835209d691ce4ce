/*
 * Drives a shown tree with mouse and key events and checks where the focus, the selection and the
 * open groups end up. The fixture keeps the rows by name, so that a test can click one, change the
 * tree and compare the result as a short text such as a/a a1 a2, with the focus before the slash
 * and the selection after it. TTreeNavigation adds callbacks that refuse a step or join a group,
 * and TCellTrees gives columns trees of their own.
 */
#include "print.h"
#include "zqStSkinTree/CellTrees.h"
#include "zqStSkinTree/TreeNavigation.h"
#include <QTest>
#include <gmock/gmock.h>

using namespace zqStSkinTree;
using testing::ElementsAre;

namespace {

class Navigation : public testing::Test
{
protected:
    Navigation()
    {
        tree.setColumns({{.caption = "Name"}, {.caption = "More"}});
        tree.setSelectionMode(QTreeView::ExtendedSelection);
        tree.resize(400, 400);
        tree.show();
    }
    void fill() // a, a1, a2, b, b1, b2, c, c1, c2
    {
        for (const QString name : {"a", "b", "c"}) {
            TNode *group = rows[name] = tree.add({name});
            for (const QString &child : {name + '1', name + '2'})
                rows[child] = group->add({child});
            group->setOpen(true);
        }
    }
    // Clicks the middle of the cell as it is on the screen, so the row must be in sight and its
    // groups open.
    void click(TNode *row, int column = 0, Qt::KeyboardModifiers keys = {})
    {
        QTest::mouseClick(tree.viewport(), Qt::LeftButton, keys, tree.visualRect(tree.Items().index(row, column)).center());
    }
    QString focused() const { return tree.GetNodeFocused()->value(0).toString(); }
    QString selected() const
    {
        QStringList names;
        for (const TNode *row : tree.getSelected())
            names << row->value(0).toString();
        return names.join(' ');
    }
    QStringList lines() const
    {
        // indexBelow() walks the rows as the view shows them, so what a closed group holds is left
        // out.
        QStringList lines;
        for (QModelIndex line = tree.model()->index(0, 0); line.isValid(); line = tree.indexBelow(line))
            lines << line.data().toString() + '|' + line.siblingAtColumn(1).data().toString();
        return lines;
    }

    TTree tree;
    QMap<QString, TNode *> rows;
};

TEST_F(Navigation, TheFocusLeavesWhatIsClosed)
{
    fill();
    rows["a1"]->add({"deep"});
    rows["a1"]->setOpen(true);
    click(rows["b2"]);
    rows["b"]->setOpen(false);
    EXPECT_TRUE(QTest::qWaitFor([this] { return focused() == "b"; }));

    click(rows["a"]);
    QTest::keyClick(&tree, Qt::Key_Slash);
    EXPECT_FALSE(rows["a"]->isOpen() || rows["a1"]->isOpen());
    EXPECT_TRUE(rows["c"]->isOpen());
}

TEST_F(Navigation, WhatIsClosedAwayIsNoLongerSelected)
{
    fill();
    click(rows["a1"]);
    click(rows["b1"], 0, Qt::ControlModifier);
    click(rows["c"], 0, Qt::ControlModifier);
    click(rows["c1"], 0, Qt::ControlModifier);
    click(rows["b2"], 0, Qt::ControlModifier);
    rows["a"]->setOpen(false);
    rows["c"]->setOpen(false);
    // The selection follows the closing in the event loop. a1 goes with a, which wasn't selected;
    // c1 stays, as its group c is selected itself. The names come in the tree's order, though b2
    // was clicked last.
    QCoreApplication::processEvents();
    EXPECT_EQ(selected(), "b1 b2 c c1");
    tree.selectAll();
    EXPECT_EQ(selected(), "a b b1 b2 c");
}

TEST_F(Navigation, OneRowIsAlwaysChosenWhereOnlyOneCanBe)
{
    tree.setSelectionMode(QTreeView::SingleSelection);
    fill();
    click(rows["b"]);
    // Hits the empty space below the last row, where a click could otherwise take the selection
    // away.
    QTest::mouseClick(tree.viewport(), Qt::LeftButton, {}, tree.viewport()->rect().bottomRight() - QPoint(9, 9));
    EXPECT_EQ(focused() + '/' + selected(), "b/b");
    QTest::mouseClick(tree.viewport(), Qt::RightButton, {}, tree.viewport()->rect().bottomRight() - QPoint(9, 9));
    EXPECT_EQ(focused() + '/' + selected(), "b/b");
    click(rows["b"], 0, Qt::ControlModifier);
    EXPECT_EQ(focused() + '/' + selected(), "b/b");
    click(rows["c"], 0, Qt::ControlModifier);
    EXPECT_EQ(focused() + '/' + selected(), "c/c");
}

TEST_F(Navigation, ANoLeavesAllAsItWas)
{
    auto *navigation = new TTreeNavigation(tree);
    fill();
    click(rows["a"]);
    navigation->OnNodeCanFocus = [this](const TNode &row) { return &row != rows["a1"]; };
    navigation->OnNodeCanCollapse = [this](const TNode &row) { return &row != rows["a"]; };
    navigation->OnNodeCanExpand = [](const TNode &) { return false; };
    // Neither the mouse nor the key gets to a1, and Down doesn't go on to a2 either.
    click(rows["a1"]);
    QTest::keyClick(&tree, Qt::Key_Down);
    EXPECT_EQ(focused() + '/' + selected(), "a/a");
    QTest::keyClick(&tree, Qt::Key_Minus);
    EXPECT_TRUE(rows["a"]->isOpen() && tree.isExpanded(tree.currentIndex()));

    click(rows["b"]);
    EXPECT_EQ(focused() + '/' + selected(), "b/b");
    QTest::keyClick(&tree, Qt::Key_Minus);
    QTest::keyClick(&tree, Qt::Key_Plus);
    EXPECT_FALSE(rows["b"]->isOpen() || tree.isExpanded(tree.currentIndex()));
}

TEST_F(Navigation, GroupsAreWalkedAndSelectedAsOne)
{
    (new TTreeNavigation(tree))->OwnsGroup = [](const TNode &row) { return row.level() == 0; };
    fill();
    click(rows["a2"], 1);
    EXPECT_EQ(focused() + '/' + selected(), "a/a a1 a2");
    // Shift+Down extends from group b to group c, Down on the last group changes nothing, and Up
    // without Shift brings the selection back to one group.
    const struct { Qt::Key key; Qt::KeyboardModifiers modifiers; const char *after; } steps[] = {
        {Qt::Key_Down, {}, "b/b b1 b2"}, {Qt::Key_Down, Qt::ShiftModifier, "c/b b1 b2 c c1 c2"},
        {Qt::Key_Down, {}, "c/b b1 b2 c c1 c2"}, {Qt::Key_Up, {}, "b/b b1 b2"},
    };
    for (const auto &step : steps) {
        QTest::keyClick(&tree, step.key, step.modifiers);
        EXPECT_EQ(focused() + '/' + selected(), step.after);
    }
    // Ctrl+click acts on whole groups: a1 adds a, a1 and a2, then b2 takes out b, b1 and b2.
    click(rows["a1"], 0, Qt::ControlModifier);
    click(rows["b2"], 0, Qt::ControlModifier);
    EXPECT_EQ(selected(), "a a1 a2");
}

TEST_F(Navigation, CellsHaveTreesOfTheirOwn)
{
    const auto node = [](const char *text, std::vector<TCellNode> below = {}) { return TCellNode{{.text = text}, below}; };
    auto *cells = new TCellTrees(tree);
    cells->add({node("alder", {node("shop")}), node("rankings", {node("daily", {node("mail")}), node("weekly")})});
    cells->add({node("birch"), node("audit")});
    // The columns' trees stand side by side: below alder the first column has one cell and the
    // second has three, so two rows have nothing on the left.
    EXPECT_THAT(lines(), ElementsAre("alder|rankings", "shop|daily", "|mail", "|weekly", "birch|audit"));

    TNode *alder = tree.Root()->children()[0];
    // Closes daily in its own column: mail goes, while weekly and the left column's cells stay.
    click(alder->children()[0], 1);
    tree.Sort(0, stDesc);
    EXPECT_THAT(lines(), ElementsAre("birch|audit", "alder|rankings", "shop|daily", "|weekly"));
    tree.SetNodeFocused(alder);
    QTest::keyClick(&tree, Qt::Key_Minus);
    EXPECT_THAT(lines(), ElementsAre("birch|audit", "alder|rankings"));
    QTest::keyClick(&tree, Qt::Key_Plus);
    // mail stays away after the row was closed and opened, as daily is still closed.
    EXPECT_THAT(lines(), ElementsAre("birch|audit", "alder|rankings", "shop|daily", "|weekly"));
}

} // namespace
