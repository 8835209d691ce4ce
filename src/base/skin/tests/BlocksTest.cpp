/*
 * Works the dialog building blocks as a user would, with keys and mouse in a real, active window,
 * and checks focus, texts and sizes. A test builds its widgets, shows them in the shared dialog
 * and then sends input; keys go to whatever has the focus, so each step relies on where the one
 * before left it. Menus and message boxes wait in an event loop of their own, so their keys are
 * queued before they open. Where the widgets react later, the tests wait for the result or run the
 * events themselves.
 */
#include "print.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkinCtrls/Dragging.h"
#include "zqStSkinCtrls/Focus.h"
#include "zqStSkinCtrls/PavSplitter.h"
#include "zqStSkinCtrls/uStNotebook.h"
#include "zqStSkinCtrls/uStSkinAction.h"
#include "zqStSkinCtrls/uStTabs.h"
#include <QApplication>
#include <QClipboard>
#include <QDialog>
#include <QLineEdit>
#include <QListWidget>
#include <QMenu>
#include <QMessageBox>
#include <QTabBar>
#include <QTest>
#include <QTimer>
#include <gmock/gmock.h>

using namespace zqStSkinCtrls;

namespace {

// Shows the widgets in an active window and presses keys where the focus is.
class Blocks : public testing::Test
{
protected:
    // The window takes the widgets over with the layout and deletes them, so the tests make them
    // with new and forget them.
    void show(const QList<LayoutItem> &items)
    {
        window.setLayout(column(items));
        show();
    }
    void show()
    {
        window.show();
        // Keys only reach the focus of an active window. A failure here leaves this function
        // alone; the test itself goes on.
        ASSERT_TRUE(QTest::qWaitForWindowActive(&window));
    }
    // Something in the window must have the focus already, since the key is sent to that widget.
    void press(Qt::Key key, Qt::KeyboardModifiers modifiers = {})
    {
        QApplication::setActiveWindow(&window); // the test's desktop doesn't do it when a menu closes
        QTest::keyClick(window.focusWidget(), key, modifiers);
    }
    // Sends the events to the window and not to the grip, so Qt finds the widget underneath as
    // with a real mouse. The points are fixed in window coordinates at the start because the grip
    // moves along. The callback runs halfway with the button still down: for a distance of 60 that
    // is at 30.
    void drag(QWidget *grip, QPoint at, QPoint distance, const std::function<void()> &meanwhile = [] {})
    {
        const QPoint from = grip->mapTo(&window, at);
        QTest::mousePress(window.windowHandle(), Qt::LeftButton, {}, from);
        QTest::mouseMove(window.windowHandle(), from + distance / 2);
        meanwhile();
        QTest::mouseMove(window.windowHandle(), from + distance);
        QTest::mouseRelease(window.windowHandle(), Qt::LeftButton, {}, from + distance);
    }
    QString focused() const { return window.focusWidget()->objectName(); }

    QDialog window;
};

TEST_F(Blocks, ViewsAreSwitchedByArrowKeys)
{
    for (ViewSwitch *views : {viewSwitch({"By SE", "By keyword", "By page"}), rail({{"Properties", {}}, {"Children", {}}}),
             toolSwitch({{"Warnings", {}}, {"Pages", {}}})}) {
        // The second page is given as a layout, the others as widgets; both must work.
        QStackedWidget *stack = pages(views, {new QLineEdit, column({new QLineEdit}), new QLineEdit});
        // Each round has a window of its own, which is deleted at the end of the round together
        // with the switch and its pages.
        const std::unique_ptr<QWidget> parent(panel(row({views, stack})));
        parent->show();
        ASSERT_TRUE(QTest::qWaitForWindowActive(parent.get()));
        stack->currentWidget()->setFocus();
        QTest::keyClick(parent->focusWidget(), Qt::Key_Backtab, Qt::ShiftModifier);
        ASSERT_TRUE(views->button(0)->hasFocus());
        // A switch may lie or stand, so the arrow key is chosen by whether the second button is
        // lower than the first.
        QTest::keyClick(views->button(0), views->button(1)->y() > views->button(0)->y() ? Qt::Key_Down : Qt::Key_Right);
        EXPECT_EQ(views->current(), 1);
        EXPECT_EQ(stack->currentIndex(), 1);
        EXPECT_TRUE(views->button(1)->hasFocus());
    }
}

TEST_F(Blocks, ButtonsWithMenusOpenByKey)
{
    int done = 0, opened = 0;
    auto menus = QList{new QMenu, new QMenu};
    for (QMenu *menu : menus) {
        menu->addAction("First", menu, [&] { ++done; });
        // The menu has the keyboard while it is open.
        QObject::connect(menu, &QMenu::aboutToShow, menu, [&, menu] {
            ++opened;
            // The signal comes before the menu is shown. The timer of 0 ms runs once the menu's
            // own loop does; Down then picks the entry and Return triggers it. Without it the test
            // would hang in the open menu.
            QTimer::singleShot(0, menu, [menu] { QTest::keyClick(menu, Qt::Key_Down), QTest::keyClick(menu, Qt::Key_Return); });
        });
    }
    int acted = 0;
    show({menuButton("History", menus[0]), splitButton("New site", [&] { ++acted; }, menus[1]), link("Teach Me", [&] { ++acted; })});
    window.findChild<QPushButton *>()->setFocus();
    press(Qt::Key_Space);
    EXPECT_EQ(done, 1);
    press(Qt::Key_Tab);
    press(Qt::Key_Space);
    EXPECT_EQ(acted, 1);
    // On a split button Space runs the action and Alt+Down opens the menu. The count of 2 at the
    // end shows that Space hasn't opened it.
    press(Qt::Key_Down, Qt::AltModifier);
    EXPECT_EQ(done, 2);
    press(Qt::Key_Tab);
    press(Qt::Key_Space);
    EXPECT_EQ(acted, 2);
    EXPECT_EQ(opened, 2);
}

TEST_F(Blocks, ANoticeIsClosedAndComesBack)
{
    int details = 0;
    // The link adds 10 and the button 1, so the sum tells which of them ran: 10 after the link, 11
    // after both.
    NoticeBar *bar = notice(Notice::Warning, "Some <a href='x'>keywords</a>", [&] { details += 10; })->offer("Details", [&] { ++details; })->closable();
    show({named("first", new QLineEdit), bar, named("edit", new QLineEdit)});
    press(Qt::Key_Tab);
    press(Qt::Key_Return);
    EXPECT_EQ(details, 10) << "the link in the text";
    press(Qt::Key_Tab);
    press(Qt::Key_Space);
    // The Tab goes on from "Details" to the closing button, which Space then presses.
    press(Qt::Key_Tab);
    press(Qt::Key_Space);
    EXPECT_EQ(details, 11);
    EXPECT_FALSE(bar->isVisible());
    // The button that had the focus vanishes with the bar, so the focus must move on to the next
    // field and not back to the first.
    EXPECT_EQ(focused(), "edit");
    // A closed bar is shown again by a new message, and its look follows the new kind.
    bar->tell(Notice::Error, "Errors");
    EXPECT_TRUE(bar->isVisible());
    EXPECT_EQ(bar->property("skin"), "notice error");
}

TEST_F(Blocks, AWrongFieldIsToldUntilTheNextKey)
{
    auto edit = new QLineEdit;
    show({new QLineEdit, edit});
    tellWrong(edit, "This website is already in your Projects");
    EXPECT_TRUE(edit->hasFocus());
    EXPECT_EQ(edit->property("skin"), "wrong");
    // The hint is a child of the window itself and the youngest one, so it is last in the list. It
    // is looked up anew each time, as hints come and go.
    const auto hint = [this] { return window.findChildren<QWidget *>(Qt::FindDirectChildrenOnly).last(); };
    ASSERT_EQ(hint()->property("skin"), "hint");
    EXPECT_GT(hint()->y(), edit->geometry().bottom());
    // A second message while the first still stands: one key has to take away both.
    tellWrong(edit, "Another");
    QTest::keyClick(edit, Qt::Key_A);
    // Hints that are done with are deleted later by an event, and no event loop runs here to
    // deliver it.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    EXPECT_EQ(edit->text(), "a");
    EXPECT_FALSE(edit->property("skin").isValid());
    EXPECT_EQ(hint(), edit) << "both hints are gone";
}

TEST_F(Blocks, OfABookOnlyTheBeginningIsTold)
{
    auto edit = new QLineEdit;
    show({new QLineEdit, edit});
    // Ten million letters would make a hint far taller than any screen, so the text has to be cut
    // before it is laid out.
    tellWrong(edit, plain(QString(10'000'000, u'x')) + " is no domain.");
    EXPECT_LT(window.findChildren<QWidget *>(Qt::FindDirectChildrenOnly).last()->height(), 1000);
}

TEST_F(Blocks, AnEmptyListSaysHowToFillIt)
{
    auto list = new QListWidget;
    emptyText(list, "Please <a href='add'>add pages</a> to the list", [list] { list->addItem("page"); });
    show({list});
    auto text = list->viewport()->findChild<QLabel *>();
    // The text appears and vanishes by way of the event loop, hence the waiting here and below.
    ASSERT_TRUE(QTest::qWaitFor([&] { return text->isVisible(); }));
    list->setFocus();
    // Tab goes from the list into its own text, where Return follows the link. That adds a row,
    // and the text goes.
    press(Qt::Key_Tab);
    press(Qt::Key_Return);
    EXPECT_TRUE(QTest::qWaitFor([&] { return !text->isVisible(); }));
    list->clear();
    EXPECT_TRUE(QTest::qWaitFor([&] { return text->isVisible(); }));
}

TEST_F(Blocks, AListCopiesAllSelectedRows)
{
    auto list = new QListWidget;
    list->addItems({"first", "second", "third"});
    list->setSelectionMode(QAbstractItemView::ExtendedSelection);
    copiesSelected(list);
    show({list});
    list->setFocus();
    // The rows are selected from the bottom up, but copied in the order of the list.
    list->item(2)->setSelected(true);
    list->item(0)->setSelected(true);
    press(Qt::Key_C, Qt::ControlModifier);
    EXPECT_EQ(QGuiApplication::clipboard()->text(), "first\nthird");
}

TEST_F(Blocks, TabsAreChangedByKey)
{
    QTabWidget *all = tabs({{"Web Pages", secondTabs({{"Setup", new QLineEdit}, {"Meta tags", new QLineEdit}})}, {"Sitemaps", new QLineEdit}});
    show({all});
    all->tabBar()->setFocus();
    press(Qt::Key_Right);
    EXPECT_EQ(all->currentIndex(), 1);
    // From the last tab Ctrl+Tab goes round to the first. It is the outer tabs that change, not
    // the ones nested in the first page.
    press(Qt::Key_Tab, Qt::ControlModifier);
    EXPECT_EQ(all->currentIndex(), 0);
}

TEST_F(Blocks, AWizardIsWalkedByEnter)
{
    bool allowed = false;
    auto wizard = new TstWizardNotebook(&window, {
        {"Step 1", "Enter details for a new website", column({named("edAddress", new QLineEdit)})},
        {"Step 2", "Check and confirm details you provided", column({named("edLast", new QLineEdit)})},
    });
    // The function is asked about the page to be shown, not the one being left: going to page 1
    // needs permission, going back to page 0 doesn't.
    wizard->mayChange = [&](int page) { return page == 0 || allowed; };
    wizard->dialogLayout({button("&Help")});
    show();
    // Puts the header, the caption of the Next button and, if it is visible, the Back button into
    // one text, so a step is checked as a whole.
    const auto state = [&] {
        return window.findChild<QLabel *>("lblHeader")->text() + "|" + wizard->btnNext()->text() + "|"
            + (window.findChild<QPushButton *>("btnBack")->isVisible() ? "Previous" : "");
    };
    EXPECT_EQ(focused(), "edAddress");
    press(Qt::Key_Return);
    EXPECT_EQ(state(), "Step 1|&Next|") << "the page may not be left";
    allowed = true;
    press(Qt::Key_Return);
    EXPECT_EQ(state(), "Step 2|&Finish|Previous");
    EXPECT_EQ(focused(), "edLast");
    // Going back hides the Back button that was just pressed. The focus must then go to Next,
    // which has to be enabled again to take it.
    wizard->btnNext()->setEnabled(false); // as while nothing is chosen
    window.findChild<QPushButton *>("btnBack")->setFocus();
    press(Qt::Key_Space);
    EXPECT_EQ(state(), "Step 1|&Next|");
    EXPECT_EQ(focused(), "btnNext");
    wizard->next();
    // On the last page Enter finishes the wizard and accepts the dialog.
    press(Qt::Key_Return);
    EXPECT_EQ(window.result(), QDialog::Accepted);
}

TEST_F(Blocks, ASheetRollsUpToItsHeader)
{
    QGroupBox *sheet = group("Filter", column({new QLineEdit, new QLineEdit}));
    // The stretch below takes the free room, so the sheet has its natural height before and after.
    show({sheet, stretch});
    const int height = sheet->height();
    rollUp(sheet, true);
    // The layout gives the sheet its new height only when the pending events are handled.
    QCoreApplication::processEvents();
    EXPECT_EQ(sheet->height(), 32);
    rollUp(sheet, false);
    QCoreApplication::processEvents();
    EXPECT_EQ(sheet->height(), height);
}

TEST(Actions, ReadOtherwiseWhileTheyAreOn)
{
    QAction action("Show");
    checkedCaption(&action, "Hide");
    // A text that is set while the action is off replaces the one it returns to. The second
    // trigger must therefore bring "Show details" and not the first "Show".
    action.setText("Show details");
    action.trigger();
    EXPECT_EQ(action.text(), "Hide");
    action.trigger();
    EXPECT_EQ(action.text(), "Show details");
}

TEST_F(Blocks, TabsThatAreRefusedStayAway)
{
    QTabWidget *pages = tabs({{"One", new QLineEdit}, {"Two", new QLineEdit}, {"Three", new QLineEdit}});
    // The function gets the index of the tab that is asked for; returning false refuses it.
    askBeforeChange(pages, [](int index) { return index != 1; });
    show({pages});
    QTest::mouseClick(pages->tabBar(), Qt::LeftButton, {}, pages->tabBar()->tabRect(1).center());
    EXPECT_EQ(pages->currentIndex(), 0);
    // The refused tab is skipped rather than stopping the keys: from 0 the focus goes past 1 to 2.
    press(Qt::Key_Tab, Qt::ControlModifier);
    EXPECT_EQ(pages->currentIndex(), 2);
    QTest::mouseClick(pages->tabBar(), Qt::LeftButton, {}, pages->tabBar()->tabRect(0).center());
    EXPECT_EQ(pages->currentIndex(), 0);
}

TEST_F(Blocks, APaneIsPutAwayAndComesBackAsItWas)
{
    QSplitter *panes = split(Qt::Horizontal, {new QListWidget, new QListWidget});
    addSnapButton(panes, 0, "Folders");
    window.resize(600, 200);
    show({panes});
    panes->setSizes({150, 400});
    // Read back after setting, because the splitter fits the sizes into its real width. The later
    // comparison needs those numbers, not 150 and 400.
    const QList<int> before = panes->sizes();
    auto *snap = panes->findChild<QAbstractButton *>("SnapButton");
    QTest::mouseClick(snap, Qt::LeftButton);
    // The other pane gets all the room that was freed, so the sum stays the same.
    EXPECT_THAT(panes->sizes(), testing::ElementsAre(0, before[0] + before[1]));
    // The button has to stay in sight while its pane has no width, as it is the way to bring the
    // pane back.
    EXPECT_FALSE(snap->visibleRegion().isEmpty());
    QTest::mouseClick(snap, Qt::LeftButton);
    EXPECT_EQ(panes->sizes(), before);
}

TEST_F(Blocks, PanesShareTheRoomByTheirFactors)
{
    // A factor of 3 against the usual 1 shares the width as 3 to 1. The 4 pixels allow for
    // rounding.
    QSplitter *shared = split(Qt::Horizontal, {grow(new QListWidget, 3), grow(column({new QLabel("small")}))});
    QSplitter *kept = split(Qt::Horizontal, {new QListWidget, grow(new QListWidget)});
    kept->setSizes({150, 400});
    window.resize(900, 300);
    show({shared, kept});
    EXPECT_NEAR(shared->sizes()[0], 3 * shared->sizes()[1], 4);
    // Only the second pane may grow, so the first keeps its 150 pixels when the window becomes 900
    // wide.
    EXPECT_EQ(kept->sizes()[0], 150);
}

TEST_F(Blocks, AButtonsKeyEndsTheEditingOfACellAsAClickDoes)
{
    auto *names = new QListWidget;
    auto *item = new QListWidgetItem("old", names);
    item->setFlags(item->flags() | Qt::ItemIsEditable);
    QString saved;
    // Reads the item itself: as long as the cell's editor hasn't handed over its text, this would
    // still be "old". The key must end the editing before the button acts.
    show({names, button("&Apply", [&] { saved = item->text(); })});
    names->editItem(item);
    QTest::keyClicks(window.focusWidget(), "new");
    press(Qt::Key_A, Qt::AltModifier);
    // The button may act only after the key has returned, so the test waits for the result.
    EXPECT_TRUE(QTest::qWaitFor([&] { return !saved.isEmpty(); }));
    EXPECT_EQ(saved, "new");
}

TEST_F(Blocks, AButtonsKeyEndsTheTypingInAFieldAsAClickDoes)
{
    int days = 30;
    auto *number = editor(days, 10, 100);
    auto *keyword = new QLineEdit;
    QStringList told;
    QObject::connect(keyword, &QLineEdit::editingFinished, keyword, [&] { told += keyword->text(); });
    show({number, keyword, button("&Apply", [&] { told += QString::number(days); })});
    number->setFocus();
    number->selectAll();
    QTest::keyClicks(number, "5"); // on the way to 50, or too few
    press(Qt::Key_A, Qt::AltModifier);
    EXPECT_TRUE(QTest::qWaitFor([&] { return told.size() == 1; }));
    keyword->setFocus();
    QTest::keyClicks(keyword, "green tea");
    press(Qt::Key_A, Qt::AltModifier);
    EXPECT_TRUE(QTest::qWaitFor([&] { return told.size() == 3; }));
    // The 5 is below the least value and becomes 10 before the button reads it; it would be 30 if
    // the typing weren't ended. The second round tells three things in all: the field's text comes
    // before the button's number, which shows the order.
    EXPECT_THAT(told, testing::ElementsAre("10", "green tea", "10"));
    number->setFocus(); // the field doesn't tell once more when the window goes
}

TEST_F(Blocks, EscTakesADragBackAndLeavesTheDialogOpen)
{
    QSplitter *panes = split(Qt::Horizontal, {new QListWidget, new QListWidget});
    window.resize(600, 200);
    show({panes});
    const QList<int> before = panes->sizes();
    // At half of 60 pixels the pane has grown by 30; then Esc is pressed with the mouse button
    // still down. The rest of the move and the release follow and must change nothing.
    drag(panes->handle(1), panes->handle(1)->rect().center(), {60, 0}, [&] {
        EXPECT_EQ(panes->sizes()[0], before[0] + 30);
        press(Qt::Key_Escape);
    });
    EXPECT_EQ(panes->sizes(), before);
    EXPECT_TRUE(window.isVisible());
    // Now that no drag is going on, the same key closes the dialog.
    press(Qt::Key_Escape);
    EXPECT_FALSE(window.isVisible());
}

TEST_F(Blocks, APanelIsSizedByItsGripAndASheetMovedByItsHeader)
{
    QWidget *place = panel(row({new QLabel}));
    place->setFixedSize(200, 28);
    addResizer(place);
    QGroupBox *sheet = group("Notes", new QLabel);
    sheet->setParent(&window);
    // The sheet has no place in the layout, which would otherwise put it back after each move.
    sheet->setGeometry(20, 100, 100, 100);
    moveByHeader(sheet);
    window.resize(700, 300);
    show({row({stretch, place, space(200)}), stretch});
    auto *grip = place->findChild<QWidget *>("Resizer");
    drag(grip, {4, 4}, {-40, 0});
    // The grip sits on the left edge, so pulling it 40 to the left widens the panel from 200 to
    // 240.
    EXPECT_EQ(place->width(), 240);
    drag(grip, {4, 4}, {200, 0});
    // Pulling it 200 to the right would leave 40, but the width stops at 75.
    EXPECT_EQ(place->width(), 75);
    drag(sheet, {50, 80}, {30, 10});
    drag(sheet, {50, 4}, {30, 10});
    // The first drag starts in the body at a height of 80 and must do nothing. Only the second, on
    // the header, counts: 20 + 30 and 100 + 10. Had both worked, it would be 80 and 120.
    EXPECT_EQ(sheet->pos(), QPoint(50, 110));
}

TEST_F(Blocks, ASplitterTakesAnotherWithIt)
{
    QSplitter *upper = split(Qt::Horizontal, {new QListWidget, new QListWidget});
    QSplitter *lower = split(Qt::Horizontal, {new QListWidget, new QListWidget});
    continueSplitter(upper, lower);
    window.resize(600, 300);
    show({upper, lower});
    // The lower splitter starts at another place, so it has to follow by the distance and not by
    // the position.
    lower->setSizes({200, 400});
    // Returns how far each splitter went, the upper one as x and the lower one as y.
    const auto dragged = [&](QSplitter *splitter) {
        const QPoint before(upper->sizes()[0], lower->sizes()[0]);
        drag(splitter->handle(1), splitter->handle(1)->rect().center(), {30, 0});
        return QPoint(upper->sizes()[0], lower->sizes()[0]) - before;
    };
    EXPECT_EQ(dragged(upper), QPoint(30, 30));
    // The bond goes one way: the lower splitter can be moved alone.
    EXPECT_EQ(dragged(lower), QPoint(0, 30));
}

TEST_F(Blocks, AQuestionAfterLongWorkTakesNoKeyThatWasStillTyped)
{
    show({});
    bool isOpen = false;
    // Queued before the question is asked, because the call below returns only when it is
    // answered. The first Return comes at once and must leave the box open. The mouse click shows
    // that the user has seen it, and only then does Return choose the default button.
    QTimer::singleShot(0, &window, [&] {
        QWidget *box = QApplication::activeModalWidget();
        QTest::keyClick(box, Qt::Key_Return);
        isOpen = box->isVisible();
        QTest::mouseClick(box, Qt::LeftButton);
        QTest::keyClick(box, Qt::Key_Return);
    });
    // Begins as No, so the Yes at the end can only come from the box.
    auto answer = QMessageBox::No;
    askInFront(&window, [&] { answer = QMessageBox::question(&window, "Links", "Go on?", QMessageBox::Yes | QMessageBox::No, QMessageBox::Yes); });
    EXPECT_TRUE(isOpen);
    EXPECT_EQ(answer, QMessageBox::Yes);
}

} // namespace
