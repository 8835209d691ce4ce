/*
 * Puts one tree through what its users and the tools around it do: sorting, filtering, removing,
 * selecting, checking, editing, tips, menus and stored columns. The rows are TNode objects made by
 * add() or addRows(); shown() gives them sorted and filtered, while Qt's view and model know them
 * by QModelIndex, and Items() turns one into the other. Many tests send events straight to the
 * widgets, and where the tree does its work later they run the event loop before they look.
 */
#include "platform/system/Registry.h"
#include "print.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqStSkins/Slices.h"
#include <QApplication>
#include <QClipboard>
#include <QComboBox>
#include <QDialog>
#include <QHelpEvent>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QMouseEvent>
#include <QPushButton>
#include <QScrollBar>
#include <QTest>
#include <QToolTip>
#include <gmock/gmock.h>

using namespace zqStSkinTree;
using testing::ElementsAre;

namespace {

QStringList texts(const TNode &parent, int column = 0)
{
    QStringList texts;
    for (const TNode *row : parent.shown())
        texts << row->value(column).toString();
    return texts;
}

std::vector<TColumn> columns(std::initializer_list<const char *> captions)
{
    std::vector<TColumn> columns;
    for (const char *caption : captions)
        columns.push_back({.caption = caption, .width = 100});
    return columns;
}

// Counts as the screen has it: through the model's own questions, which must agree with each other.
int countRows(const TTree &tree, const QModelIndex &above = {})
{
    // Rows in closed groups count as well, since rowCount() doesn't ask whether a group is open;
    // filtered ones don't.
    int rows = 0;
    for (int i = 0; i < tree.model()->rowCount(above); ++i) {
        const QModelIndex index = tree.model()->index(i, 0, above);
        EXPECT_EQ(index.parent(), above);
        EXPECT_EQ(tree.Items().index(tree.Items().node(index)), index);
        rows += 1 + countRows(tree, index);
    }
    return rows;
}

class Tree : public testing::Test
{
protected:
    Tree() { tree.setColumns(columns({"Name", "Count"})); }
    void fill()
    {
        // pear and fig have equal counts, apple has none, and the names aren't in order: the
        // sorting tests rely on this, and others on the positions.
        for (const QVariantList &row : QList<QVariantList>{{"pear", 3}, {"Äpfel", 12}, {"apple"}, {"fig", 3}})
            tree.add(row);
    }
    void click(const QPoint &point, QEvent::Type press = QEvent::MouseButtonPress)
    {
        // A double click's second press comes as MouseButtonDblClick in place of a press, which is
        // why the caller can choose the first type. At the release no button is held any more.
        for (const QEvent::Type type : {press, QEvent::MouseButtonRelease}) {
            QMouseEvent event(type, point, tree.viewport()->mapToGlobal(point), Qt::LeftButton,
                type == press ? Qt::LeftButton : Qt::NoButton, Qt::NoModifier);
            QApplication::sendEvent(tree.viewport(), &event);
        }
    }
    // Opens up commitData() and closeEditor(), which are protected in Qt's views. The editor is
    // deleted at once, as Qt would leave that to the event loop and a later search for an editor
    // could still find it.
    struct : TTree
    {
        void commit(QWidget *editor)
        {
            commitData(editor);
            closeEditor(editor, QAbstractItemDelegate::NoHint);
            delete editor;
        }
    } tree;
};

TEST_F(Tree, SortsByValueAndKeepsTheOrderOfEquals)
{
    fill();
    // The cases build on each other. By name fig comes before pear, and as both count 3 they keep
    // that order in the next two cases, even downwards; the last case keeps what the third has
    // left.
    const struct { const char *what; int column; TSortType type; QStringList expected; } cases[] = {
        {"text without case and accents", 0, stASC, {"Äpfel", "apple", "fig", "pear"}},
        {"numbers, what has none last", 1, stASC, {"fig", "pear", "Äpfel", "apple"}},
        {"the other way round, what has none still last", 1, stDesc, {"Äpfel", "fig", "pear", "apple"}},
        {"not any more: all stay", 1, stNone, {"Äpfel", "fig", "pear", "apple"}},
    };
    for (const auto &c : cases) {
        tree.Sort(c.column, c.type);
        EXPECT_EQ(texts(*tree.Root()), c.expected) << c.what;
    }
    tree.add({"plum", "--"});
    tree.Sort(1, stDesc);
    EXPECT_EQ(texts(*tree.Root()), QStringList({"Äpfel", "fig", "pear", "plum", "apple"})) << "a text among numbers";
}

TEST_F(Tree, CopiesAllSelectedRows)
{
    fill();
    tree.setSelectionMode(QTreeView::ExtendedSelection);
    tree.SetNodeFocused(tree.Root()->shown()[1]);
    // The first round copies the focused row, the second what selectAll() took at the end of the
    // first. The rows come in the order shown, with their names alone.
    for (const char *copied : {"Äpfel", "pear\nÄpfel\napple\nfig"}) {
        QTest::keySequence(&tree, QKeySequence::Copy);
        EXPECT_EQ(QApplication::clipboard()->text(), QString(copied));
        tree.selectAll();
    }
    tree.setSelected({tree.Root()->shown()[2]}); // as after Ctrl+click on the other rows: these have the focus
    QTest::keySequence(&tree, QKeySequence::Copy);
    EXPECT_EQ(QApplication::clipboard()->text(), "apple");
}

// Qt itself takes all rows for one block, whose ends move with the first and the last.
TEST_F(Tree, AllSelectedRowsStaySelectedAndNoOthers)
{
    tree.setSelectionMode(QTreeView::ExtendedSelection);
    tree.Root()->addRows(1200);
    // addRows() numbers the rows in data, 0 to 1199, so a divisor of 2 shows 600 of them, the even
    // or the odd ones.
    const auto shows = [this](int divisor, int rest) { tree.Items().setFilter([=](const TNode &row) { return row.data % divisor == rest; }); };
    const auto isMarked = [this](const TNode *row) { return tree.selectionModel()->isSelected(tree.Items().index(row)); };
    const auto marked = [&] {
        const auto rows = tree.Root()->shown();
        // The view's marks and the tree's own answer have to agree before the number means
        // anything.
        EXPECT_EQ(std::ranges::count_if(rows, isMarked), qsizetype(tree.getSelected().size()));
        return tree.getSelected().size();
    };
    tree.setSelected({tree.Root()->shown().begin(), tree.Root()->shown().end()});
    EXPECT_EQ(tree.selectionModel()->selection().size(), 1) << "thousands of ranges would take a minute to paint";
    shows(2, 1);
    EXPECT_EQ(marked(), 600);
    tree.selectAll();
    // The 600 odd rows now have even ones between them, which must not be joined to the selection.
    tree.Items().setFilter({});
    EXPECT_EQ(marked(), 600);
    tree.selectAll();
    shows(2, 1);
    // With the odd rows alone in sight this also ends the selection of the even ones, so none is
    // marked when those come back.
    tree.selectAll();
    shows(2, 0);
    EXPECT_EQ(marked(), 0);

    tree.SetNodeFocused(tree.Root()->shown()[0]);
    // From row 0 the selection grows to 1 and 2 and shrinks to 1 again. That works only if the
    // sorting between the keys leaves the row where the selection began.
    for (const int key : {Qt::Key_Down, Qt::Key_Down, Qt::Key_Up}) {
        QTest::keyClick(&tree, Qt::Key(key), Qt::ShiftModifier);
        tree.Sort(0); // as new rows come
    }
    EXPECT_EQ(marked(), 2);
}

TEST_F(Tree, SortsBySeveralColumns)
{
    fill();
    tree.Sort(1, stDesc);
    // The false keeps the sorting by count and adds the name as the second key: of the two rows
    // with 3, pear now stands before fig.
    tree.Header().setSortColumn(0, stDesc, false);
    EXPECT_EQ(texts(*tree.Root()), QStringList({"Äpfel", "pear", "fig", "apple"}));
    EXPECT_THAT(tree.Header().getSortIndexs(), ElementsAre(1, 0));
    EXPECT_THAT(tree.Header().getSortTypes(), ElementsAre(stDesc, stDesc));
}

TEST_F(Tree, ItsHeadersMenuKeepsTheColumnThatNamesTheRows)
{
    for (const char *first : {"Page", "*"}) {
        tree.setColumns({{.caption = first}, {.caption = "Name"}, {.caption = "Size"}});
        tree.show();
        QStringList offered;
        // The menu runs an event loop of its own inside sendEvent(), so a timer set before reads
        // the entries and closes it; without that the call wouldn't return.
        QTimer::singleShot(0, [&] {
            for (const QAction *action : QApplication::activePopupWidget()->actions())
                offered << action->text();
            QApplication::activePopupWidget()->close();
        });
        QContextMenuEvent event(QContextMenuEvent::Mouse, {5, 5}, tree.Header().mapToGlobal(QPoint(5, 5)));
        QApplication::sendEvent(tree.Header().viewport(), &event);
        // The first column with a real caption isn't offered: that is Page, or Name where the
        // first is just a star. The star column is left out too.
        EXPECT_EQ(offered, *first == '*' ? QStringList("Size") : QStringList({"Name", "Size"}));
    }
}

TEST_F(Tree, SortsByClickAndByKey)
{
    fill();
    tree.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&tree));
    QHeaderView &header = tree.Header();
    QTest::mouseClick(header.viewport(), Qt::LeftButton, {}, {header.sectionViewportPosition(1) + 20, 10});
    EXPECT_EQ(texts(*tree.Root()), QStringList({"pear", "fig", "Äpfel", "apple"}));
    tree.SetNodeFocused(tree.Root()->shown()[1]);
    tree.setFocus();
    const auto press = [](Qt::Key key) { QTest::keyClick(QApplication::focusWidget(), key); };
    // fig is the second row, so the first Up reaches pear and the next one leaves the list for the
    // header, where Space sorts by the name column.
    press(Qt::Key_Up);
    EXPECT_TRUE(tree.hasFocus());
    press(Qt::Key_Up);
    EXPECT_TRUE(header.hasFocus());
    press(Qt::Key_Space);
    EXPECT_EQ(texts(*tree.Root()), QStringList({"Äpfel", "apple", "fig", "pear"}));
    press(Qt::Key_Down);
    EXPECT_TRUE(tree.hasFocus());
}

TEST_F(Tree, NewRowsFindTheirPlace)
{
    fill();
    tree.Sort(0);
    tree.Items().setFilter([](const TNode &row) {
        EXPECT_TRUE(row.children().empty()) << "groups are shown for their rows";
        return row.value(0) != "fig";
    });
    {
        const TTree::TUpdate update(tree);
        TNode *group = tree.add({"banana"});
        group->add({"fig"});
        group->add({"green"});
        tree.add({"fig"});
        tree.add({"zebra"});
    }
    EXPECT_EQ(texts(*tree.Root()), QStringList({"Äpfel", "apple", "banana", "pear", "zebra"}));
    // Five rows on top and green, the one row of banana that passes. Without the filter it is
    // seven and two.
    EXPECT_EQ(countRows(tree), 6);
    tree.Items().setFilter({});
    EXPECT_EQ(texts(*tree.Root()), QStringList({"Äpfel", "apple", "banana", "fig", "fig", "pear", "zebra"}));
    EXPECT_EQ(countRows(tree), 9);
    tree.add({"cherry"});
    EXPECT_EQ(texts(*tree.Root())[3], "cherry");
}

TEST_F(Tree, FocusSelectionAndOpenGroupsSurvive)
{
    TNode *group = tree.add({"group"});
    group->add({"b"});
    TNode *chosen = group->add({"a"});
    fill();
    group->setOpen(true);
    tree.SetNodeFocused(chosen);
    tree.Sort(0);
    EXPECT_EQ(tree.GetNodeFocused(), chosen);
    EXPECT_THAT(tree.getSelected(), ElementsAre(chosen));
    // Neither a nor b passes, so the group itself leaves the screen. It must be open again when it
    // returns.
    tree.Items().setFilter([](const TNode &row) { return row.value(0) == "fig"; });
    tree.Items().setFilter({});
    EXPECT_TRUE(tree.isExpanded(tree.Items().index(group)));
}

TEST_F(Tree, AfterARemovedRowTheNextHasTheFocus)
{
    std::vector<TNode *> told;
    QObject::connect(&tree, &TTree::OnNodeFocus, [&](TNode *node) { told.push_back(node); });
    fill();
    // A copy, because children() changes with the removals below. At the end the pointers are
    // compared but not followed, as their rows are gone.
    const std::vector<TNode *> rows(tree.Root()->children().begin(), tree.Root()->children().end());
    tree.SetNodeFocused(rows[1]);
    rows[1]->remove();
    EXPECT_EQ(tree.GetNodeFocused(), rows[2]);
    rows[3]->add({"below"});
    rows[3]->clear();
    EXPECT_EQ(countRows(tree), 3);
    tree.Items().Remove({rows[3], rows[2]});
    tree.Clear();
    // One message for each change of focus: to the next row, then to one before as none follows,
    // and nullptr when the tree is empty. rows[3] isn't told, as it left together with the focused
    // row.
    EXPECT_THAT(told, ElementsAre(rows[1], rows[2], rows[0], nullptr));
    EXPECT_EQ(countRows(tree), 0);
}

TEST_F(Tree, AfterSeveralRowsTheNextThatStaysHasTheFocus)
{
    // The focus goes to the next row that stays, and backwards where none follows: with 1, 6 and 7
    // gone it moves from 7 to 5. The numbers are the rows' data, 0 to 7.
    const struct { const char *what; int focused; std::vector<int> leave; int next; } cases[] = {
        {"selected downwards", 4, {2, 3, 4}, 5},
        {"selected upwards", 2, {2, 3, 4}, 5},
        {"one here, one there", 3, {0, 3, 4}, 5},
        {"the last ones", 7, {1, 6, 7}, 5},
    };
    for (const bool isFilter : {false, true}) {
        for (const auto &c : cases) {
            tree.Clear();
            // The last round's filter refers to a list that has gone out of scope, so it is taken
            // off while the tree is empty, before new rows would be put to it.
            tree.Items().setFilter({});
            tree.Root()->addRows(8);
            std::vector<TNode *> leave;
            for (const int row : c.leave)
                leave.push_back(tree.Root()->shown()[size_t(row)]);
            tree.SetNodeFocused(tree.Root()->shown()[size_t(c.focused)]);
            if (isFilter)
                tree.Items().setFilter([&](const TNode &row) { return !std::ranges::count(leave, &row); });
            else
                tree.Items().Remove(leave);
            ASSERT_TRUE(tree.GetNodeFocused()) << c.what;
            EXPECT_EQ(tree.GetNodeFocused()->data, c.next) << c.what;
        }
    }
}

TEST_F(Tree, ToolsMayLookAtTheirRowsWhenTheseLoseTheFocus)
{
    const auto value = std::make_shared<int>();
    tree.SetNodeFocused(tree.add({QVariant::fromValue(value)}));
    long owners = 0;
    // value is one owner and the row's cell another. More than one at this moment shows that the
    // tree tells of the lost focus before it destroys the row.
    QObject::connect(&tree, &TTree::OnNodeFocus, [&] { owners = value.use_count(); });
    tree.Clear();
    EXPECT_GT(owners, 1) << "the row was gone already";
}

TEST_F(Tree, TheFocusedRowStaysInSightWhenTheListGetsLower)
{
    for (int i = 0; i < 20; ++i)
        tree.add({i});
    tree.resize(300, 800);
    tree.show();
    TNode *row = *(tree.Root()->children().begin() + 12);
    tree.SetNodeFocused(row);
    // Row 12 would now fall below the edge, so the tree has to scroll to it.
    tree.resize(300, 120);
    EXPECT_TRUE(tree.viewport()->rect().contains(tree.visualRect(tree.currentIndex()).center()));
    tree.verticalScrollBar()->setValue(0); // he looks elsewhere
    // This time the focused row was out of sight before the change, so the tree must not jump to
    // it.
    tree.resize(300, 100);
    EXPECT_EQ(tree.verticalScrollBar()->value(), 0);
}

TEST_F(Tree, AMenuClosesWhenItsRowLeaves)
{
    QMenu menu;
    QMenu *const more = menu.addMenu("Move to");
    more->addAction("Trash");
    tree.setNodePopupMenu(&menu);
    // The menu belongs to the focused row, Äpfel. Made anew with the focus on Äpfel, the row
    // counts as the same though its node is another; with the focus on apple it doesn't.
    const struct { const char *what; std::function<void()> change; bool stays; } cases[] = {
        {"another row leaves", [&] { tree.Items().Remove({tree.Root()->shown()[0]}); }, true},
        {"the rows are made anew", [&] { tree.Clear(), fill(), tree.SetNodeFocused(tree.Root()->shown()[1]); }, true},
        {"its row leaves", [&] { tree.Items().Remove({tree.GetNodeFocused()}); }, false},
        {"the rows are made anew without it", [&] { tree.Clear(), fill(), tree.SetNodeFocused(tree.Root()->shown()[2]); }, false},
    };
    for (const auto &c : cases) {
        tree.Clear();
        fill();
        tree.show();
        tree.SetNodeFocused(tree.Root()->shown()[1]);
        QContextMenuEvent event(QContextMenuEvent::Keyboard, {}, {});
        QApplication::sendEvent(&tree, &event);
        // Opens the submenu, so that closing has to take two popups off the screen.
        menu.setActiveAction(more->menuAction());
        ASSERT_TRUE(menu.isVisible()) << c.what;
        c.change();
        // Between Clear() and fill() the row is missing, so the menu can be judged only once the
        // whole change is over, in the event loop.
        QCoreApplication::processEvents();
        EXPECT_EQ(menu.isVisible(), c.stays) << c.what;
        EXPECT_EQ(QApplication::activePopupWidget() != nullptr, c.stays) << c.what;
        menu.close();
    }
}

TEST_F(Tree, TheFocusStaysInTheGroupOfARemovedRow)
{
    fill();
    TNode *group = tree.add({"group"}), *first = group->add({"a"}), *second = group->add({"b"});
    group->setOpen(true);
    tree.SetNodeFocused(first);
    first->remove();
    EXPECT_EQ(tree.GetNodeFocused(), second);
    // The group keeps the focus among its rows as long as one is left; after the last it goes to
    // the group itself.
    second->remove();
    EXPECT_EQ(tree.GetNodeFocused(), group);
    group->add({"c"});
    group->setOpen(true);
    tree.SetNodeFocused(group->children()[0]);
    // c is the group's one row, and a group is shown for its rows, so both go and the focus falls
    // to the last row left.
    tree.Items().setFilter([](const TNode &row) { return row.value(0) != "c"; });
    EXPECT_EQ(tree.GetNodeFocused(), tree.Root()->shown().back()) << "the group went as well";
}

TEST_F(Tree, EnterOnARowIsForWhoListens)
{
    fill();
    QDialog dialog;
    tree.setParent(&dialog);
    // Made after the dialog, so it runs before the dialog is destroyed, which would delete the
    // tree, a member of the fixture, as its child.
    const auto back = qScopeGuard([this] { tree.setParent(nullptr); });
    QPushButton main("OK", &dialog);
    main.setDefault(true);
    int closed = 0, opened = 0;
    QObject::connect(&main, &QPushButton::clicked, [&] { ++closed; });
    dialog.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&dialog));
    tree.SetNodeFocused(tree.Root()->shown()[0]);
    QTest::keyClick(&tree, Qt::Key_Return);
    EXPECT_EQ(closed, 1);
    // With a listener Enter is the same as a double click and no longer reaches the default
    // button.
    QObject::connect(&tree, &TTree::OnNodeDblClick, [&] { ++opened; });
    QTest::keyClick(&tree, Qt::Key_Return);
    EXPECT_EQ(closed, 1);
    EXPECT_EQ(opened, 1);
}

TEST_F(Tree, AGroupsCheckIsThatOfItsRows)
{
    tree.setChecks(true);
    tree.resize(400, 300);
    TNode *group = tree.add({"group"}), *first = group->add({"first"}), *second = group->add({"second"});
    int told = 0;
    QObject::connect(&tree, &TTree::OnNodeCheck, [&] { ++told; });
    // Set by code, this doesn't emit OnNodeCheck: told is 1 after the click below.
    first->setCheck(Qt::Checked);
    EXPECT_EQ(group->check(), Qt::PartiallyChecked);
    tree.Items().setFilter([&](const TNode &row) { return &row != second; });
    tree.show();
    click(tree.visualRect(tree.Items().index(group)).topLeft() + QPoint(14, 12));
    EXPECT_EQ(second->check(), Qt::Unchecked) << "isn't seen";
    EXPECT_EQ(told, 1);
    EXPECT_EQ(group->check(), Qt::Checked) << "so that a second click unchecks it";
    tree.Items().setFilter({});
    // A group's check is judged by the rows that are shown: checked while second was hidden,
    // partly checked now that it is back.
    EXPECT_EQ(group->check(), Qt::PartiallyChecked);
    group->setCheck(Qt::Checked);
    EXPECT_EQ(second->check(), Qt::Checked);
}

TEST_F(Tree, QuickClicksOnACheckMarkOpenNoRow)
{
    tree.resize(400, 300);
    // Without the indentation for branches, a point 14 pixels into the cell lies on the check mark
    // and one at 60 on the text.
    tree.setRootIsDecorated(false);
    tree.setChecks(true);
    TNode *row = tree.add({"pear", 3});
    int opened = 0;
    QObject::connect(&tree, &TTree::OnNodeDblClick, [&] { ++opened; });
    tree.show();
    const QRect cell = tree.visualRect(tree.Items().index(row, 0));
    const auto doubleClick = [&](int x) {
        click(cell.topLeft() + QPoint(x, 12));
        click(cell.topLeft() + QPoint(x, 12), QEvent::MouseButtonDblClick);
    };
    click(cell.topLeft() + QPoint(14, 12));
    EXPECT_EQ(row->check(), Qt::Checked);
    // The first click unchecks the row and the double click checks it again, so two quick clicks
    // are two changes and no opening.
    doubleClick(14);
    EXPECT_EQ(row->check(), Qt::Checked);
    EXPECT_EQ(opened, 0);
    doubleClick(60);
    EXPECT_EQ(opened, 1);
}

TEST_F(Tree, LinksAnswerClicks)
{
    tree.resize(400, 300);
    tree.setColumns(columns({"Name", "Action", "Mark"}));
    const auto slices = std::make_shared<zqStSkins::TSlices>();
    auto &shape = slices->Add(std::make_unique<zqStSkins::TShapeSlice>());
    // A slice that has Active answers a click with its UID, as a text does with its link.
    shape.UID = "mark";
    shape.Active.emplace();
    TNode *row = tree.add({"x", TCell{.text = "Add keywords", .link = "add"}, TCell{.slices = slices}});
    QStringList links;
    QObject::connect(&tree, &TTree::OnNodeActiveExecute, [&](TNode *node, int column, const QString &link) {
        EXPECT_EQ(node, row);
        EXPECT_EQ(column, link == "add" ? 1 : 2);
        links << link;
    });
    tree.show();
    const QRect cell = tree.visualRect(tree.Items().index(row, 1));
    click(cell.topLeft() + QPoint(12, 12));
    click(tree.visualRect(tree.Items().index(row, 0)).topLeft() + QPoint(12, 12));
    click(tree.visualRect(tree.Items().index(row, 2)).center());
    EXPECT_EQ(links, QStringList({"add", "mark"}));
}

TEST_F(Tree, CellsComeFromTheToolsData)
{
    const int sizes[] = {5, 1, 3};
    // The value comes from the tool's own array, with the row's data as the index. The group gets
    // none here, so its cell holds the sum, 5000 + 1000 + 3000.
    tree.setColumns({{.caption = "Size", .sum = true, .fill = [&](const TNode &row, TCell &cell) {
        if (row.parent())
            cell.value = 1000 * sizes[row.data];
    }}});
    TNode *group = tree.add();
    group->addRows(3);
    tree.Sort(0);
    EXPECT_EQ(group->shown()[0]->data, 1);
    EXPECT_EQ(tree.Items().cell(*group, 0).value, 9000);
    EXPECT_EQ(tree.Items().index(group->shown()[1]).data().toString(), QLocale().toString(3000));
}

TEST_F(Tree, RowsAreReadWhenTheyAreOpened)
{
    int read = 0;
    tree.Items().OnNodeRead = [&](TNode &row) {
        ++read;
        if (row.value(0) == "full")
            row.add({"file"});
    };
    TNode *full = tree.add({"full"}), *empty = tree.add({"empty"});
    for (TNode *row : {full, empty}) {
        // An unread row claims to have children before any are known, so that it can be opened;
        // opening it calls OnNodeRead.
        row->setUnread();
        EXPECT_TRUE(tree.model()->hasChildren(tree.Items().index(row)));
    }
    tree.show();
    // full is opened twice but read once, hence two readings for three calls.
    for (TNode *row : {full, empty, full})
        row->setOpen(true);
    QCoreApplication::processEvents();
    EXPECT_EQ(read, 2);
    EXPECT_EQ(countRows(tree), 3);
    EXPECT_FALSE(tree.model()->hasChildren(tree.Items().index(empty)));
}

TEST_F(Tree, CellsAreEditedInTheirPlace)
{
    // choices makes the editor a combo box; without them it is a line edit.
    tree.setColumns({
        {.caption = "Name", .editable = true},
        {.caption = "Kind", .editable = true, .choices = {"page", "folder"}},
    });
    TNode *row = tree.add({"old", "page"});
    QVariantList edited;
    QObject::connect(&tree, &TTree::OnNodeEdited, [&](TNode *node, int column, const QVariant &value) {
        EXPECT_EQ(node, row);
        edited << column << value;
    });
    tree.show();
    tree.edit(tree.Items().index(row, 0));
    auto *const line = tree.viewport()->findChild<QLineEdit *>();
    ASSERT_TRUE(line);
    EXPECT_EQ(line->text(), "old");
    line->setText("new");
    tree.commit(line);
    tree.edit(tree.Items().index(row, 1));
    auto *const box = tree.viewport()->findChild<QComboBox *>();
    ASSERT_TRUE(box);
    box->setCurrentIndex(1);
    tree.commit(box);
    EXPECT_EQ(edited, QVariantList({0, "new", 1, "folder"}));
    EXPECT_EQ(row->value(0), "new");
    row->setValue(0, TCell{.text = "old", .link = "open"});
    tree.model()->setData(tree.Items().index(row, 0), "new");
    EXPECT_EQ(tree.Items().cell(*row, 0).text + tree.Items().cell(*row, 0).link, "newopen");

    // The first listener expects row, which the next one destroys while setData() is still
    // running. The model must not use the row after it has told of the edit.
    tree.disconnect();
    QObject::connect(&tree, &TTree::OnNodeEdited, [&] {
        tree.Clear();
        tree.add({"made anew"});
    });
    tree.model()->setData(tree.Items().index(row, 0), "newer");
    EXPECT_EQ(countRows(tree), 1);
}

TEST_F(Tree, AFiguresEditorHasTheWholeCell)
{
    tree.setColumns({{.caption = "Name"}, {.caption = "Amount", .width = 120, .align = Qt::AlignRight, .editable = true}});
    const QModelIndex amount = tree.Items().index(tree.add({"tea", "0"}), 1);
    tree.show();
    tree.edit(amount);
    ASSERT_TRUE(tree.indexWidget(amount));
    // The text 0 takes little room at the right, but the editor is as wide as the column, 120,
    // rather than the text.
    EXPECT_EQ(tree.indexWidget(amount)->width(), tree.columnWidth(1));
}

TEST_F(Tree, TabGoesFromEditorToEditor)
{
    std::vector<TColumn> three = columns({"Name", "Count", "Note"});
    three[1].editable = three[2].editable = true;
    tree.setColumns(three);
    for (const char *name : {"pear", "fig"})
        tree.add({name, "", ""});
    tree.SetNodeFocused(tree.Root()->shown()[0]);
    tree.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&tree));
    // F2 starts at Count, the first column that can be edited. Tab stores the text and goes on to
    // Note, then to the next row's Count: a, b and c land there in turn.
    QTest::keyClick(&tree, Qt::Key_F2);
    for (const char *typed : {"a", "b", "c"}) {
        QTest::keyClicks(QApplication::focusWidget(), typed);
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Tab);
    }
    EXPECT_EQ(texts(*tree.Root(), 1), QStringList({"a", "c"}));
    EXPECT_EQ(texts(*tree.Root(), 2), QStringList({"b", ""}));
}

TEST_F(Tree, SaysHowToFillItWhileItIsEmpty)
{
    tree.resize(400, 300);
    tree.setEmptyText("There are no pages");
    // A second text replaces the first in the same label, so one label is found below.
    tree.setEmptyText("Please <a href='add'>add pages</a> to the list");
    QObject::connect(&tree, &TTree::OnEmptyLink, [&](const QString &link) { tree.add({link}); });
    tree.show();
    const auto texts = tree.viewport()->findChildren<QLabel *>();
    ASSERT_EQ(texts.size(), 1);
    ASSERT_TRUE(QTest::qWaitFor([&] { return texts[0]->isVisible(); }));
    Q_EMIT texts[0]->linkActivated("add");
    EXPECT_TRUE(QTest::qWaitFor([&] { return !texts[0]->isVisible(); }));
}

TEST_F(Tree, EscOnTheEmptyTextClosesTheDialog)
{
    QDialog dialog;
    const auto list = new TTree(&dialog);
    list->setEmptyText("<a href='add'>Add pages</a>");
    dialog.show();
    auto *text = list->viewport()->findChild<QLabel *>();
    ASSERT_TRUE(QTest::qWaitFor([&] { return text->isVisible(); }));
    // The key goes to the label, and the dialog closes only if it is passed on.
    QTest::keyClick(text, Qt::Key_Escape);
    EXPECT_FALSE(dialog.isVisible());
}

TEST_F(Tree, ACutCellTellsItsWholeText)
{
    tree.resize(400, 300);
    TNode *row = tree.add({"A text that is much longer than the column is wide", "short"});
    tree.show();
    // The short text comes first: after the long one, the long one's tip could still be there to
    // be read.
    for (const int column : {1, 0}) {
        const QPoint at = tree.visualRect(tree.Items().index(row, column)).center();
        QHelpEvent event(QEvent::ToolTip, at, tree.viewport()->mapToGlobal(at));
        QApplication::sendEvent(tree.viewport(), &event);
        EXPECT_EQ(QToolTip::text(), column ? QString() : row->value(0).toString());
    }
}

// Who makes room for ten search engines wants to see the ranks first.
TEST_F(Tree, ANarrowColumnShowsTheFigureRatherThanItsChange)
{
    tree.resize(400, 300);
    tree.add({"green tea", TCell{.value = 12, .change = {TChange::Down, 8}}});
    tree.add({"black tea", 12});
    tree.show();
    const auto cell = [this](int row) { return tree.visualRect(tree.Items().index(tree.Root()->children()[size_t(row)], 1)); };
    const auto tip = [&] {
        const QPoint at = cell(0).center();
        QHelpEvent event(QEvent::ToolTip, at, tree.viewport()->mapToGlobal(at));
        QApplication::sendEvent(tree.viewport(), &event);
        return QToolTip::text();
    };
    // Both cells say 12 and differ in the change alone, so equal pictures mean that nothing of the
    // change is drawn.
    const auto picture = [this](const QRect &place) { return tree.viewport()->grab(place).toImage(); };
    EXPECT_EQ(tip(), "");
    EXPECT_NE(picture(cell(0)), picture(cell(1)));
    tree.resizeColumnToContents(1);
    const int whole = tree.columnWidth(1);
    // At 54 pixels part of the change is still drawn; at 36 and 25 the plain 12 is left. At these
    // widths the tip gives the whole text.
    for (const int width : {54, 36, 25}) {
        tree.setColumnWidth(1, width);
        EXPECT_EQ(tip(), "12 (▼8)");
        EXPECT_EQ(picture(cell(0)) == picture(cell(1)), width < 54) << "the mark stays as long as it can";
        // 50 pixels to the right of the column, compared with the same place one row lower, where
        // there is no change that could run over.
        const QRect beside(cell(0).topRight() + QPoint(1, 0), QSize(50, cell(0).height()));
        EXPECT_EQ(picture(beside), picture(beside.translated(0, cell(0).height()))) << "the change runs into the next column";
    }
    tree.resizeColumnToContents(1);
    EXPECT_EQ(tree.columnWidth(1), whole);
    const QPoint caption(tree.Header().sectionViewportPosition(1) + 5, 5);
    for (const bool isCut : {false, true}) {
        tree.setColumnWidth(1, isCut ? 30 : 100);
        QToolTip::hideText();
        QHelpEvent event(QEvent::ToolTip, caption, tree.Header().mapToGlobal(caption));
        QApplication::sendEvent(tree.Header().viewport(), &event);
        EXPECT_EQ(QToolTip::text().contains("Count"), isCut);
    }
    QToolTip::hideText();
}

TEST_F(Tree, AnAddressStandsFromLeftToRight)
{
    tree.resize(400, 300);
    tree.show();
    const auto picture = [this](const QString &text) {
        return tree.viewport()->grab(tree.visualRect(tree.Items().index(tree.add({"", text}), 1)).adjusted(1, 1, -1, -1)).toImage();
    };
    // U+200E is a strong left-to-right character. Without it a text takes its direction from its
    // first strong letter, here a Hebrew one, so equal pictures mean that the tree sets the
    // direction itself.
    for (const QString page : {"/תמר.html", "תמר.html"})
        EXPECT_EQ(picture(page), picture(QChar(0x200E) + page)) << "as after a mark that says so";
    EXPECT_NE(picture("5.90ש"), picture(QChar(0x200E) + QString("5.90ש"))) << "a price doesn't";

    const std::clock_t start = std::clock(); // other programs may be busy
    picture(QString("a.").repeated(50'000) + " b");
    EXPECT_LT(std::clock() - start, 2 * CLOCKS_PER_SEC) << "a hostile page's title";
}

TEST_F(Tree, ATipOfALongTextFitsOnTheScreen)
{
    tree.resize(400, 300);
    TNode *row = tree.add({"data:image/png;base64," + QString("iVBORw0KGgo/").repeated(10'000)});
    tree.show();
    const QPoint at = tree.visualRect(tree.Items().index(row, 0)).center();
    QHelpEvent event(QEvent::ToolTip, at, tree.viewport()->mapToGlobal(at));
    QApplication::sendEvent(tree.viewport(), &event);
    const QWidgetList windows = QApplication::topLevelWidgets();
    const auto tip = std::ranges::find_if(windows, [](const QWidget *window) { return window->inherits("QTipLabel") && window->isVisible(); });
    ASSERT_NE(tip, windows.end());
    // expandedTo() takes the larger width and height, so the result equals the screen's size just
    // when the tip is no larger in either.
    EXPECT_TRUE(tree.screen()->size().expandedTo((*tip)->size()) == tree.screen()->size()) << (*tip)->width() << " x " << (*tip)->height();
    QToolTip::hideText();
}

TEST_F(Tree, ColumnsReturnAsTheUserLeftThem)
{
    const auto make = [](TTree &tree, std::initializer_list<const char *> captions) {
        tree.Header().setSettingsPath("Software\\Sorvane\\Test\\Tree");
        tree.setColumns(columns(captions));
        tree.resize(800, 300);
    };
    const auto isStored = [] { return !platform::Registry::value("Software\\Sorvane\\Test\\Tree", "Columns").toStringList().isEmpty(); };
    {
        TTree first;
        make(first, {"Name", "Count", "Size of it", "Date"});
        first.Header().moveSection(3, 1);
        EXPECT_TRUE(QTest::qWaitFor(isStored)) << "not only when it closes at once";
        first.Header().resizeSection(2, 222);
        first.Header().setSectionHidden(1, true);
        first.Sort(2, stDesc);
        // One place for each column, in the order the columns were given: Date, moved to 1, pushes
        // Count to 2 and Size of it to 3.
        EXPECT_EQ(first.Header().getOrders(), "0,2,3,1,");
    }
    TTree second;
    make(second, {"Name", "New", "Date", "Count", "Size of it"});
    // Columns are found by caption, not by number: Date, Count and Size of it keep their order
    // after Name, and New, which wasn't stored, goes last.
    EXPECT_EQ(second.Header().getOrders(), "0,4,1,2,3,");
    EXPECT_EQ(second.columnWidth(4), 222);
    EXPECT_TRUE(second.isColumnHidden(3));
    EXPECT_THAT(second.Header().getSortIndexs(), ElementsAre(4));

    second.Header().setOrders("0,2,1,3,4,");
    EXPECT_EQ(second.Header().getOrders(), "0,2,1,3,4,");
}

TEST_F(Tree, StretchingColumnsKeepTheirProportion)
{
    tree.setColumns({
        {.caption = "A", .width = 100},
        {.caption = "B", .width = 100, .stretch = true},
        {.caption = "C", .width = 300, .stretch = true},
    });
    tree.setFrameShape(QFrame::NoFrame);
    tree.resize(600, 300);
    tree.show();
    // 100 of the 600 pixels are fixed, and the other 500 are shared 1 to 3. The frame is off so
    // that the columns have the full 600.
    EXPECT_EQ(tree.columnWidth(1), 125);
    EXPECT_EQ(tree.columnWidth(2), 375);
    tree.Header().resizeSection(1, 250);
    EXPECT_EQ(tree.columnWidth(2), 250);
    // Widening B to 250 made the shares equal, so of the 1000 pixels now left B gets 500 and not
    // 250.
    tree.resize(1100, 300);
    EXPECT_EQ(tree.columnWidth(1), 500);
}

TEST_F(Tree, AReaderOfTheScreenHearsWhatArrowsAndPicturesShow)
{
    // The change is spoken in words and the text below follows. A blank text is replaced by the
    // tip without its tags, while a cell with a text of its own doesn't read out its tip.
    for (const auto &[cell, spoken] : {std::pair(TCell{.value = 4, .change = {TChange::Up, 3}}, "4, up 3"),
             {TCell{.text = "a.test", .change = {TChange::Removed}, .below = "Daily"}, "a.test, removed, Daily"},
             {TCell{.text = " ", .toolTip = "<b>Failed</b> or cancelled"}, "Failed or cancelled"}, {TCell{.text = "fig", .toolTip = "A fruit"}, "fig"}}) {
        tree.Clear();
        tree.add({cell});
        EXPECT_EQ(tree.model()->index(0, 0).data(Qt::AccessibleTextRole).toString(), spoken);
    }
}

} // namespace
