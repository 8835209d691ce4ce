/*
 * Checks a model of nodes together with the control that shows it. walk() reads the model and
 * shown() the control, so a test can compare the two sides. Changes to the model reach the control
 * through the event loop, which is why now() handles events before reading. Further tests cover
 * sorting, focus, reading on demand and changing the model behind a control, also with models
 * built or destroyed on another thread.
 */
#include "errors.h"
#include "shown.h"
#include "zqStSkinBaseControl/uVTree.h"
#include "zqTreeTable/uTreeTable.h"
#include <QScrollBar>
#include <thread>

using namespace zqStSkinBaseControl;
using namespace zqStSkinTree;
using testing::ElementsAre;

namespace {

template<class Node = TBaseVNode>
Node *add(TVNode *parent, const QString &name, TAddMode mode = amLast)
{
    // The constructor links the node into its parent at the place given by the mode.
    const auto node = new Node(parent, mode);
    node->SetName(name);
    return node;
}

QString walk(const TVirtualTree &model)
{
    QStringList names;
    // GetNext goes into children before siblings, giving "b b2 b1 c a" for the fixture. The root
    // itself is left out.
    for (const TVNode *node = model.GetRoot()->GetNext(); node; node = node->GetNext())
        names << node->GetName();
    return names.join(' ');
}

class Nodes : public Skinned
{
protected:
    Nodes()
    {
        root->SetState(vsExpanded | vsHidden);
        // SetState replaces all flags, so the present ones are kept, among them vsHasChildren,
        // which b has from its children.
        b->SetState(b->GetState() | vsExpanded);
        for (const char *caption : {"Name", "Count", "More"})
            tree.GetTitles(0).AddColumn(caption, 100);
        tree.SetVT(model.get());
    }
    QString now()
    {
        QCoreApplication::processEvents();
        return shown(tree);
    }

    // Declared before the model and therefore destroyed after it, so each test also ends with a
    // model leaving a living control.
    TstVTree tree;
    std::unique_ptr<TVirtualTree> model = std::make_unique<TVirtualTree>();
    TVNode *root = model->CreateRoot<TVNode>();
    // Neither siblings nor children are in alphabetical order, so that sorting shows. The nodes
    // need the root, which must be declared before them.
    TBaseVNode *b = add(root, "b"), *b2 = add(b, "b2"), *b1 = add(b, "b1"), *c = add(root, "c"), *a = add(root, "a");
};

TEST_F(Nodes, KnowTheirFamily)
{
    EXPECT_EQ(walk(*model), "b b2 b1 c a");
    // The root is level 0, b level 1 and its children level 2.
    EXPECT_EQ(b1->GetLevel(), 2);
    EXPECT_EQ(a->GetIndex(), 2);
    EXPECT_TRUE(b->GetState() & vsHasChildren);
    // Deleting a node unlinks it, and b loses vsHasChildren with its last child.
    delete b2, delete b1, delete c;
    EXPECT_FALSE(b->GetState() & vsHasChildren);
    EXPECT_EQ(a->GetPrevious(), b);
    EXPECT_EQ(root->GetChildCount(), 2);
    EXPECT_EQ(errorOf([] { TBaseVNode(nullptr, amLast); }), "can not create without parent");
}

TEST_F(Nodes, TheControlFollowsTheModel)
{
    EXPECT_EQ(shown(tree), "b(b2 b1) c a");
    EXPECT_TRUE(tree.isExpanded(tree.model()->index(0, 0)));
    add(root, "first", amFirst);
    c->SetState(vsHidden);
    delete b2;
    EXPECT_EQ(now(), "first b(b1) a");

    model->BeginUpdate();
    c->SetState(0);
    delete b1, delete b;
    // Within an update even handled events must not bring the changes to the control; EndUpdate
    // does so at once, hence the plain shown() after it.
    EXPECT_FALSE(now().contains('c'));
    model->EndUpdate();
    EXPECT_EQ(shown(tree), "first c a");

    root->SetName("all");
    // Without vsHidden the root gets a row of its own above the others.
    root->SetState(vsExpanded);
    EXPECT_EQ(now(), "all(first c a)");
    model->Clear();
    EXPECT_EQ(now(), "");
}

TEST_F(Nodes, SortingPutsHigherGroupsFirstBothWays)
{
    const auto byName = [this](TVNode &one, TVNode &other, int &groupA, int &groupB) {
        // A higher group comes first in either direction, so b stays on top while names decide
        // among the rest.
        groupA = &one == b, groupB = &other == b;
        return one.GetName().compare(other.GetName());
    };
    model->Compare = byName;
    model->Sort(root, true, stASC);
    EXPECT_EQ(now(), "b(b1 b2) a c");

    tree.OnCompare = [&](int, TVNode &one, TVNode &other, int &groupA, int &groupB) { return byName(one, other, groupA, groupB); };
    // Makes the first click on this column sort downwards.
    tree.GetTitles(0).GetColumns(1).SetSortInvert(true);
    now();
    Q_EMIT tree.Header().sectionClicked(1);
    EXPECT_EQ(tree.GetTitles(0).GetColumns(1).GetSort(), stDesc);
    EXPECT_EQ(shown(tree), "b(b2 b1) c a");
    // Sorting in the control has reordered the model's nodes as well.
    EXPECT_EQ(walk(*model), "b b2 b1 c a");

    // Refuses clicks on the header, but the order in force still places the new z between b and c.
    tree.OnCanSort = [](bool &canSort) { canSort = false; };
    Q_EMIT tree.Header().sectionClicked(1);
    add(root, "z");
    EXPECT_EQ(now(), "b(b2 b1) z c a");
    // Sorting asked for by code goes through although OnCanSort says no.
    tree.GetTitles(0).GetColumns(0).SetSort(1);
    EXPECT_EQ(shown(tree), "b(b1 b2) a c z");
}

TEST_F(Nodes, FocusAndClicksNameRowAndCell)
{
    struct Cell : TSubVNode
    {
        using TSubVNode::TSubVNode;
        // Leaves a trace that the test can read from the cell.
        void MouseClick() override { SetName("clicked"); }
    } *cell = new Cell(c, {2, 1});
    std::vector<std::pair<TVNode *, int>> told;
    model->OnChangeNode = [&](TVirtualTree &, TVNode *node, int, int flags) { told.emplace_back(node, flags); };
    TSubVNode *entered = nullptr;
    QObject::connect(&tree, &TstVTree::OnNodeMouseDblClick, [&](TVNode *, TSubVNode *cell) { entered = cell; });
    tree.show();
    model->SetFocusedNode(a);
    EXPECT_EQ(tree.NodeOf(tree.GetNodeFocused()), a);

    // Forgets the notices of the first focus, so just those of the click are compared: a loses the
    // focus before c gains it.
    told.clear();
    QTest::mouseClick(tree.viewport(), Qt::LeftButton, {}, tree.visualRect(tree.model()->index(1, 1)).center());
    EXPECT_THAT(told, ElementsAre(std::pair(a, 0x104), std::pair(c, 0x204)));
    EXPECT_EQ(c->GetFocusedSubNode(), cell);
    EXPECT_EQ(tree.model()->index(1, 1).data(), "clicked");
    EXPECT_EQ(tree.model()->index(1, 2).data(), "");
    // Return is reported like a double click, with the focused cell.
    QTest::keyClick(&tree, Qt::Key_Return);
    EXPECT_EQ(entered, cell);

    c->SetState(c->GetState() | vsUnchecked);
    QTest::keyClick(&tree, Qt::Key_Space);
    // Compared as a whole: the unchecked flag must be gone and the focus kept.
    EXPECT_EQ(c->GetState(), vsFocused | vsChecked);
    delete c;
    now();
    // The focus of a deleted node passes to a, the row after it.
    EXPECT_EQ(model->GetFocusedNode(), a);
}

TEST_F(Nodes, ChildrenAreReadWhenFirstOpened)
{
    struct Folder : TBaseVNode
    {
        using TBaseVNode::TBaseVNode;
        // The new node's pointer turns into true, which reports that something was read.
        bool InternalRead(const QVariant &) override { return add(this, "file"); }
        // Refuses to close, which the end of the test relies on.
        bool CanExpand(TExpandMode mode) override { return mode != emCollapse && TBaseVNode::CanExpand(mode); }
    } *folder = add<Folder>(root, "folder");
    folder->SetState(vsReadOnDemand);
    // Without children there is nothing to expand.
    EXPECT_FALSE(model->Expand(a, emToggle));
    tree.show();
    model->SetFocusedNode(folder);
    now();
    QTest::keyClick(&tree, Qt::Key_Right);
    EXPECT_EQ(now(), "b(b2 b1) c a folder(file)");
    EXPECT_TRUE(folder->GetState() & vsExpanded);
    tree.collapse(tree.currentIndex());
    // Called for its event handling alone; after it the row must be open again.
    now();
    EXPECT_TRUE(tree.isExpanded(tree.currentIndex())) << "it refuses to close";
    EXPECT_TRUE(model->Expand(b, emToggle));
    EXPECT_FALSE(tree.isExpanded(tree.model()->index(0, 0)));
}

TEST_F(Nodes, ATreeTableAndAModelTakeTurns)
{
    const auto table = zqTreeTable::TreeTable();
    // The comparison is reversed, so an ascending sort gives "2 1" and differs from the order of
    // entry.
    table->Columns().Add(0);
    table->SetDraw(0, 0, zqTreeTable::CellDraw([](qintptr value, TCell &cell) { cell.value = value; },
        [](qintptr one, qintptr other, TSortType) { return int(other - one); }));
    for (const int key : {1, 2})
        table->Row(key), table->Cell(0).SetValue(key);
    // Added just before the table takes over, and seen once the model is back.
    add(root, "d");
    table->Bind(&tree);
    EXPECT_EQ(model->GetSTTree(), nullptr);
    Q_EMIT tree.Header().sectionClicked(0);
    // Sorts again without turning the direction round, as a second click would.
    tree.Resort();
    EXPECT_EQ(now(), "2 1");
    EXPECT_EQ(tree.Header().getSortColumn(0), stASC);
    tree.SetVT(model.get());
    EXPECT_EQ(table->Tree(), nullptr);
    EXPECT_EQ(now(), "b(b2 b1) c a d");
    // The model comes back with the three columns of the fixture in place of the table's one.
    EXPECT_EQ(tree.Header().count(), 3);
}

// The worker is joined before the model is used here, so no two threads work on it at once.
TEST_F(Nodes, AModelFromAWorkerTakesTheOldOnesPlace)
{
    auto built = std::make_unique<TVirtualTree>();
    std::thread([&] {
        built->CreateRoot<TVNode>()->SetState(vsExpanded | vsHidden);
        for (int i = 0; i < 300; ++i)
            (new TSubVNode(add(built->GetRoot(), QString::number(i)), 1))->SetName("cell");
    }).join();
    tree.show();
    // Columns, model and scroll position change in one update, and the position must hold for the
    // new rows.
    tree.BeginUpdate();
    tree.GetTitles(0).DeleteColumn(2);
    // The old model is detached before a worker destroys it below.
    tree.SetVT(nullptr);
    tree.SetVT(built.get());
    // Makes the same link from the model's side; doing it twice must change nothing.
    built->SetSTTree(&tree);
    tree.SetAbsPosY(500);
    tree.EndUpdate();
    std::thread([&] { model.reset(); }).join();
    EXPECT_TRUE(now().startsWith("0 1 2 "));
    EXPECT_EQ(tree.Header().count(), 2);
    EXPECT_EQ(tree.verticalScrollBar()->value(), 500);
    // A model destroyed while shown must take itself out of the control.
    built.reset();
    EXPECT_EQ(tree.GetVT(), nullptr);
    EXPECT_EQ(now(), "");
}

} // namespace
