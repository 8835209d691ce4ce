/*
 * Drives drop-down edits and a checked combo box with synthetic keys and clicks and checks what
 * stays visible, selected or quoted. Where keys are sent, the test first waits for the window to
 * become active, because focus decides who receives them. The popup is addressed through the
 * widget handed to the control, so its visibility tells whether the popup is open.
 */
#include "errors.h"
#include "print.h"
#include "zqctrls/ATCheckedComboBox.h"
#include "zqctrls/PopupButton.h"
#include "zqctrls/uSTComboEdits.h"
#include <QAbstractItemView>
#include <QCheckBox>
#include <QLineEdit>
#include <QListWidget>
#include <QSignalSpy>
#include <QTest>
#include <gmock/gmock.h>

using namespace zqctrls;

namespace {

TEST(DropDownEdit, ShowsAnyWidgetAndTellsHowItWasClosed)
{
    auto list = new QListWidget;
    list->addItems({"Fennick", "Adler"});
    TSTDropDownEdit box(list);
    QObject::connect(list, &QListWidget::itemActivated, &box, [&](QListWidgetItem *item) {
        box.SetText(item->text());
        box.ClosePopup(true);
    });
    // Records one entry per closing, with the signal's argument at [n][0]: false after Escape,
    // true after ClosePopup(true).
    QSignalSpy closed(&box, &TSTDropDownEdit::CloseUp);
    box.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&box));
    QTest::keyClick(&box, Qt::Key_F4);
    ASSERT_TRUE(list->isVisible());
    // Opening a popup that is already open reports false and leaves it open.
    EXPECT_FALSE(box.OpenPopup());
    QTest::keyClick(list, Qt::Key_Escape);
    EXPECT_FALSE(list->isVisible());
    box.SetPopupSize({300, 200});
    QTest::keyClick(&box, Qt::Key_Down, Qt::AltModifier);
    EXPECT_EQ(list->window()->size(), QSize(300, 200));
    QTest::keyClick(list, Qt::Key_Down);
    QTest::keyClick(list, Qt::Key_Return);
    EXPECT_EQ(box.currentText(), list->currentItem()->text());
    ASSERT_EQ(closed.size(), 2);
    EXPECT_FALSE(closed[0][0].toBool());
    EXPECT_TRUE(closed[1][0].toBool());
}

TEST(DropDownEdit, ThePopupsOwnButtonLeavesItOpen)
{
    auto list = new QListWidget;
    auto all = new QCheckBox("All");
    TSTDropDownEdit box(list);
    addPopupButton(&box, all);
    box.show();
    box.OpenPopup();
    EXPECT_GT(all->y(), list->geometry().bottom());
    QTest::mouseClick(all, Qt::LeftButton);
    EXPECT_TRUE(all->isChecked());
    EXPECT_TRUE(all->isVisible());
}

TEST(DropDownEdit, CannotLieInItsOwnPopup)
{
    QWidget window;
    // The same widget serves as content and second argument, so the constructor has to throw
    // before it attaches a child to the window.
    EXPECT_EQ(errorOf([&] { TSTDropDownEdit box(&window, &window); }), "Circular referencing is not allowed");
    EXPECT_TRUE(window.children().isEmpty());
}

TEST(DropDownEdit, ItsButtonActsByShortCut)
{
    QLineEdit edit;
    editButton(&edit, "main/folders/browse", "Browse", [&] { edit.setText("chosen"); }, QKeySequence("Ctrl+B"));
    edit.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&edit));
    QTest::keyClick(&edit, Qt::Key_B, Qt::ControlModifier);
    EXPECT_EQ(edit.text(), "chosen");
}

TEST(CheckedComboBox, ItemsAreCheckedByKeyAndStayOpen)
{
    TATCheckedComboBox box;
    for (const char *name : {"a", "b", "c"})
        box.AddChecked(name, *name == 'a');
    box.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&box));
    QTest::keyClick(&box, Qt::Key_F4);
    QTest::keyClick(box.view(), Qt::Key_End);
    QTest::keyClick(box.view(), Qt::Key_Space);
    EXPECT_TRUE(box.view()->isVisible());
    EXPECT_EQ(box.GetText(), "a,c");
    // Row 1 is "b". With "a" checked from the start and "c" by the space key, this click makes
    // three.
    QTest::mouseClick(box.view()->viewport(), Qt::LeftButton, {}, box.view()->visualRect(box.model()->index(1, 0)).center());
    EXPECT_TRUE(box.view()->isVisible());
    EXPECT_EQ(box.GetCheckedCount(), 3);
}

TEST(CheckedComboBox, QuotesEachItem)
{
    TATCheckedComboBox box;
    EXPECT_EQ(box.GetText(qsSingle), "");
    box.AddChecked("a", true);
    box.AddChecked("O'Neil, b", true);
    EXPECT_EQ(box.GetText(), "a,O'Neil, b");
    // Inside quotes the quote character is doubled, so O'Neil becomes O''Neil; with double quotes
    // the apostrophe stays as it is.
    EXPECT_EQ(box.GetText(qsSingle), "'a','O''Neil, b'");
    EXPECT_EQ(box.GetText(qsDouble), "\"a\",\"O'Neil, b\"");
    box.CheckAll(false);
    EXPECT_EQ(box.GetText(qsDouble), "");
}

} // namespace
