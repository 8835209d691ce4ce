/*
 * Drives a skinned link with synthetic mouse and key events, then checks a tree of linked nodes.
 * The control part counts two ways of hearing about a click, a handler registered with the global
 * skin manager and a signal of the control itself. The tree part builds small structures through a
 * shared fixture and compares them as text, so that order and links are checked in one go. Taking
 * a node out of the tree and freeing it are separate steps there, and several tests rest on that
 * difference.
 */
#include "print.h"
#include "zqStSkins/uBaseCtrls.h"
#include "zqStSkins/uReferenceTree.h"
#include "zqStSkins/uSkinManager.h"
#include "platform/system/Application.h"
#include <QCoreApplication>
#include <QMouseEvent>
#include <gmock/gmock.h>

using namespace zqStSkins;

namespace {

// Both events are sent, not posted, so the widget has finished with the click when this returns.
void click(QWidget &widget, const QPoint &at, Qt::MouseButton button = Qt::LeftButton)
{
    for (const auto type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
        QMouseEvent event(type, at, widget.mapToGlobal(at), button, button, {});
        QCoreApplication::sendEvent(&widget, &event);
    }
}

TEST(SlicedControl, ItsActiveSliceCanBeClickedAndPressed)
{
    // LoadSkin answers with an error text, and an empty one means success. Without the skin the
    // rest has nothing to work on, hence ASSERT.
    ASSERT_EQ(SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), "");
    TstCtrls control("link", "helplink");
    control.SetCaption("Teach Me");
    // The extra 100 pixels on the right make room inside the control, so that a click at width - 5
    // misses the text.
    control.resize(control.sizeHint().grownBy({0, 0, 100, 0}));
    control.show();
    int events = 0, signals = 0;
    SkinManager().RegisterEvent("HelpLink", [&](QObject *sender, TSlice &slice) {
        EXPECT_EQ(sender, &control);
        EXPECT_EQ(slice.UID, "caption");
        ++events;
    });
    // Signals and events are counted apart, because the signal must go on after the handler is
    // unregistered: the left click and the Space key raise both, the last left click only this
    // one, which makes 2 and 3.
    QObject::connect(&control, &TstCtrls::ActiveSliceExecute, [&] { ++signals; });
    click(control, {40, 10});
    click(control, {control.width() - 5, 10}); // beside the text
    QKeyEvent key(QEvent::KeyPress, Qt::Key_Space, {});
    QCoreApplication::sendEvent(&control, &key);
    // The handler holds references to locals of this test, so it has to leave the global manager
    // before they go.
    SkinManager().UnregisterEvent("HelpLink");
    click(control, {40, 10});
    EXPECT_EQ(events, 2);
    EXPECT_EQ(signals, 3);
    click(control, {40, 10}, Qt::RightButton);
    EXPECT_EQ(signals, 3);
    const int before = control.sizeHint().width();
    control.SetCaption("Teach Me much more");
    EXPECT_GT(control.sizeHint().width(), before);
}

class References : public testing::Test
{
protected:
    TRefTreeNode *add(const char *name, TRefTreeNode *target, TLinkType where)
    {
        TRefTreeNode *node = tree.New(name);
        tree.add(target, node, where);
        return node;
    }
    // Writes each row as its node's name followed by its cells, with a space after the row. On the
    // way it checks Prev against the node just visited and the root's Last against the final one.
    // Data is read as a C string, so each node in the tree must carry one.
    std::string rows()
    {
        std::string names;
        const TRefTreeNode *last = nullptr;
        for (const TRefTreeNode *row = tree.Root()->First; row; row = row->Next) {
            EXPECT_EQ(row->Prev, last);
            last = row;
            for (const TRefTreeNode *cell = row; cell; cell = cell->Right)
                names += static_cast<const char *>(cell->Data);
            names += ' ';
        }
        EXPECT_EQ(tree.Root()->Last, last);
        return names;
    }
    TReferenceTree tree;
};

TEST_F(References, RowsAndCellsAreLinkedAnywhere)
{
    // The rows grow as b, a b, a b d, a b c d, and the cells of a as 1, 13, 123, 0123.
    TRefTreeNode *b = add("b", tree.Root(), lnkChildLast);
    TRefTreeNode *a = add("a", tree.Root(), lnkChildFirst);
    TRefTreeNode *d = add("d", b, lnkChildAfter);
    add("c", d, lnkChildBefore);
    add("1", a, lnkRightLast);
    TRefTreeNode *three = add("3", a, lnkRightLast);
    add("2", three, lnkRightBefore);
    add("0", a, lnkRightFirst);
    EXPECT_EQ(rows(), "a0123 b c d ");
    tree.remove(three);
    tree.remove(a); // goes with its cells
    EXPECT_EQ(rows(), "b c d ");
    // A removed node is still whole and can be linked in again, here with the cells it kept.
    tree.add(d, a, lnkChildAfter);
    EXPECT_EQ(rows(), "b c d a012 ");
    EXPECT_EQ(a->Right->Left, a);
}

TEST_F(References, SiblingsChangePlaces)
{
    // Neighbours point at each other, so swapping them in either order is a case of its own. The
    // ends also move the root's First and Last, and a node swapped with itself must change
    // nothing.
    const struct { const char *what; int one, other; const char *expected; } cases[] = {
        {"neighbours", 0, 1, "b a c d "}, {"neighbours, last first", 3, 2, "a b d c "}, {"ends", 0, 3, "d b c a "},
        {"inside", 2, 0, "c b a d "}, {"one alone", 1, 1, "a b c d "},
    };
    for (const auto &c : cases) {
        tree.Clear();
        QList<TRefTreeNode *> nodes;
        for (const char *name : {"a", "b", "c", "d"})
            nodes << add(name, tree.Root(), lnkChildLast);
        tree.Exchange(nodes[c.one], nodes[c.other]);
        EXPECT_EQ(rows(), c.expected) << c.what;
    }
}

TEST_F(References, ObjectsFindTheirNodesUntilTheseAreFreed)
{
    // The address is the key for the lookup, while the text lets rows() print the node.
    static const char object[] = "x";
    TRefTreeNode *head = add(object, tree.Root(), lnkChildLast);
    TRefTreeNode *cell = add("1", head, lnkRightLast);
    add("2", head, lnkRightLast);
    // Never linked into the tree, yet found by its object.
    TRefTreeNode *second = tree.New(object);
    EXPECT_THAT(tree.getItems(object), testing::UnorderedElementsAre(head, second));
    EXPECT_FALSE(tree.getItem(nullptr));
    tree.dispose(cell); // with the one to its right
    EXPECT_EQ(rows(), "x ");
    // Only unlinked, so the lookup still finds both nodes until they are disposed of.
    tree.remove(head);
    EXPECT_EQ(tree.getItems(object).size(), 2);
    tree.dispose(head);
    tree.dispose(second);
    EXPECT_FALSE(tree.getItem(object));
}

} // namespace
