/*
 * Builds small windows from layout helpers and works them with simulated keys and clicks, as a
 * user would. The editors are tied to variables by reference, so the tests read the variable
 * afterwards and need no step that collects the input. Much of the attention goes to dates and
 * times, which pass through invalid or forbidden values while being typed, and to buttons hit by
 * double clicks. Several tests wait for an active window first, since keyboard focus depends on
 * it.
 */
#include "print.h"
#include "zqStSkinCtrls/Layouts.h"
#include <QAbstractItemView>
#include <QApplication>
#include <QCalendarWidget>
#include <QDialog>
#include <QTest>
#include <QTextDocumentFragment>
#include <gmock/gmock.h>

using namespace zqStSkinCtrls;

namespace {

enum class Period { Day, Week, Month };

// The editors of the dialog write straight into these fields. There are two periods of the same
// type so that two sets of radio buttons can be told apart.
struct Settings
{
    int depth = 3;
    bool robots = true;
    QString site;
    QStringList words{"a", "b"};
    Period period = Period::Week, report = Period::Day;
};

class SettingsDialog : public QDialog
{
public:
    SettingsDialog()
    {
        // The members are initialised before this body runs, so the editors can safely bind to
        // fields of edited, which must then stay where it is as long as the dialog lives. The
        // names given here are what find() searches for.
        setLayout(column({
            group("Crawl", form({
                {"&Depth:", named("edDepth", editor(edited.depth, 1, 99))},
                {"&Site:", named("edSite", editor(edited.site))},
                {"", named("cbRobots", editor(edited.robots, "Obey &robots.txt"))},
            })),
            group("Reports", {radios(edited.period, {{"Daily", Period::Day}, {"Weekly", Period::Week}, {"Monthly", Period::Month}}),
                radios(edited.report, {{"One a day", Period::Day}, {"One a week", Period::Week}})}),
            field("Words", named("edWords", editor(edited.words))),
            row({stretch, okCancel(this)}),
        }));
    }
    template <class Widget> Widget *find(const char *name) { return findChild<Widget *>(name); }
    Settings edited;
};

TEST(Layouts, AStrangersTextIsShownAsItIs)
{
    for (const QString text : {"R&D", "\"a\" <b>", "two\nlines", ""}) {
        // Qt guesses from the text whether it is rich. The result of plain() has to be taken as
        // rich, or its escapes would be shown literally; an empty text needs no wrapping.
        EXPECT_EQ(Qt::mightBeRichText(plain(text)), !text.isEmpty()); // as labels and tool tips decide
        EXPECT_EQ(QTextDocumentFragment::fromHtml(plain(text)).toPlainText(), text);
    }
}

TEST(Layouts, AWindowOfFieldsIsFilledInByKeyboard)
{
    SettingsDialog dialog;
    dialog.show();
    // Tab only moves the focus reliably in an active window.
    ASSERT_TRUE(QTest::qWaitForWindowActive(&dialog));
    QSpinBox *depth = dialog.find<QSpinBox>("edDepth");
    depth->setFocus();
    // Each Tab below leads to the next editor in the order of the layout, so a field added or
    // moved in the dialog shifts all the keys that follow. Here the depth goes from 3 to 4.
    QTest::keyClick(depth, Qt::Key_Up);
    QTest::keyClick(depth, Qt::Key_Tab);
    QTest::keyClicks(dialog.focusWidget(), "a.test");
    QTest::keyClick(dialog.focusWidget(), Qt::Key_Tab);
    QTest::keyClick(dialog.focusWidget(), Qt::Key_Space);
    QTest::keyClick(dialog.focusWidget(), Qt::Key_Tab);
    // The focus enters a set of radio buttons at the checked one, so Down moves from weekly to
    // monthly, and in the next set from daily to weekly.
    QTest::keyClick(dialog.focusWidget(), Qt::Key_Down);
    QTest::keyClick(dialog.focusWidget(), Qt::Key_Tab);
    QTest::keyClick(dialog.focusWidget(), Qt::Key_Down);
    QTest::keyClick(dialog.focusWidget(), Qt::Key_Tab);
    // The cursor is before "a". Two Returns after the c leave a blank line in between, which must
    // not become a word.
    QTest::keyClicks(dialog.focusWidget(), "c");
    QTest::keyClick(dialog.focusWidget(), Qt::Key_Return);
    QTest::keyClick(dialog.focusWidget(), Qt::Key_Return);
    EXPECT_EQ(dialog.edited.depth, 4);
    EXPECT_EQ(dialog.edited.site, "a.test");
    EXPECT_FALSE(dialog.edited.robots);
    EXPECT_EQ(dialog.edited.period, Period::Month);
    EXPECT_EQ(dialog.edited.report, Period::Week) << "radio buttons of one sheet stay apart";
    EXPECT_EQ(dialog.edited.words, QStringList({"c", "a", "b"})) << "an empty word would be in every text";
    // Return in a field presses the default button, which accepts the dialog.
    QTest::keyClick(depth, Qt::Key_Return);
    EXPECT_EQ(dialog.result(), QDialog::Accepted);
}

TEST(Layouts, LabelsLeadToTheirFields)
{
    QString site;
    auto edit = editor(site);
    // The edit shares a row with a button, but the label must still lead to the edit itself. The
    // panel owns all that is put into it.
    const std::unique_ptr<QWidget> window(panel(column({field("&Site", row({edit, button("Browse")}), "(e.g. My Superstore)")})));
    EXPECT_EQ(window->findChild<QLabel *>()->buddy(), edit);
}

TEST(Layouts, ACalendarOpensByKeyAndEscTakesItsDateBack)
{
    QDate date(2026, 12, 26);
    const std::unique_ptr<QDateEdit> edit(editor(date));
    edit->show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(edit.get()));
    // Escape comes first because it must restore the 26th, from which the second round starts.
    // Left goes to the 25th each time, and only Return keeps it.
    for (const Qt::Key end : {Qt::Key_Escape, Qt::Key_Return}) {
        QTest::keyClick(edit.get(), Qt::Key_F4);
        ASSERT_TRUE(QApplication::activePopupWidget());
        // The keys go to the table inside the calendar, which is the part that moves the day.
        QWidget *days = edit->calendarWidget()->findChild<QAbstractItemView *>();
        QTest::keyClick(days, Qt::Key_Left);
        QTest::keyClick(days, end);
        EXPECT_EQ(date, QDate(2026, 12, end == Qt::Key_Escape ? 26 : 25));
        EXPECT_FALSE(QApplication::activePopupWidget());
    }
}

TEST(Layouts, ATimeCanBeTypedOverAnother)
{
    QTime time(20, 0);
    const std::unique_ptr<QTimeEdit> edit(editor(time));
    edit->setDisplayFormat("HH:mm");
    edit->show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(edit.get()));
    // The click puts the cursor into the text, near its left end, with nothing selected.
    QTest::mouseClick(edit->findChild<QLineEdit *>(), Qt::LeftButton, {}, {4, 8});
    // Two digits fill the hours, and typing goes on in the minutes without a colon.
    QTest::keyClicks(edit.get(), "2331");
    EXPECT_EQ(time, QTime(23, 31));
    edit->selectAll();
    QTest::keyClicks(edit.get(), "09:15");
    EXPECT_EQ(time, QTime(9, 15));
    QTest::keyClick(edit.get(), Qt::Key_Home);
    // From the start of the text only the hours are typed over, so 09:15 becomes 17:15.
    QTest::keyClicks(edit.get(), "17");
    EXPECT_EQ(time, QTime(17, 15));
}

TEST(Layouts, ADateCanBeTypedAcrossTheYear)
{
    const QDate today(2026, 12, 28), january(2027, 1, 4);
    // Typed from left to right, many of these are wrong on the way: 1/31 is before the least date
    // until the year is there, the 31st doesn't exist while the month is still February, and 29
    // February needs the leap year that comes last. A date that is still too early at the end
    // gives way to the least one, so 12/27 becomes 12/28. Parts that aren't typed keep their
    // value: "2012-11" keeps the 28th.
    const struct { const char *format, *typed; QDate now, least, most, expected; } cases[] = {
        {"M/d/yyyy", "1/31/2027", today, today, {}, {2027, 1, 31}},
        {"M/d/yyyy", "3/1/2027", today, today, {}, {2027, 3, 1}},
        {"dd.MM.yyyy", "31.01.2027", today, today, {}, {2027, 1, 31}},
        {"dd.MM.yyyy", "31012027", today, today, {}, {2027, 1, 31}},
        {"d. M. yyyy", "31. 1. 2027", today, today, {}, {2027, 1, 31}},
        {"yyyy-MM-dd", "2027-01-31", today, {}, {}, {2027, 1, 31}},
        {"M/d/yyyy", "1/31/27", today, today, {}, {2027, 1, 31}},
        {"dd.MM.yyyy", "31.03.2027", {2027, 2, 15}, {}, {}, {2027, 3, 31}},
        {"M/d/yyyy", "2/29/2028", today, {}, {}, {2028, 2, 29}},
        {"M/d/yyyy", "12/15/2026", january, {2026, 3, 1}, january, {2026, 12, 15}},
        {"dd/MM/yyyy", "15/12/2026", january, {2026, 3, 1}, january, {2026, 12, 15}},
        {"M/d/yyyy", "12/27/2026", today, today, {}, today},
        {"M/d/yyyy", "11/27", today, {}, {}, {2026, 11, 27}},
        {"dd.MM.yyyy", "15.03", today, {}, {}, {2026, 3, 15}},
        {"yyyy-MM-dd", "2012-11", today, {}, {}, {2012, 11, 28}},
    };
    for (const auto &c : cases) {
        QDate date = c.now;
        const std::unique_ptr<QDateEdit> edit(editor(date));
        edit->setDisplayFormat(c.format);
        // An invalid date in the table means that the field keeps its own limit on that side.
        edit->setDateRange(c.least.isValid() ? c.least : edit->minimumDate(), c.most.isValid() ? c.most : edit->maximumDate());
        edit->show();
        ASSERT_TRUE(QTest::qWaitForWindowActive(edit.get()));
        edit->selectAll();
        QTest::keyClicks(edit.get(), c.typed);
        // Return ends the typing, and only then must the date be final.
        QTest::keyClick(edit.get(), Qt::Key_Return);
        EXPECT_EQ(date, c.expected) << c.format << ": " << c.typed << " became " << date.toString(Qt::ISODate).toStdString();
        // Typing must not leave a different lower limit behind.
        EXPECT_EQ(edit->minimumDate(), c.least.isValid() ? c.least : edit->minimumDate());
        // Leaves a half-typed date in the field when it is destroyed at the end of the round.
        QTest::keyClicks(edit.get(), "1"); // and goes with its window
    }
}

TEST(Layouts, PartsOfADateAreTypedWhereOneClicks)
{
    QDate date(2026, 11, 14);
    const std::unique_ptr<QDateEdit> edit(editor(date));
    edit->setDisplayFormat("M/d/yyyy");
    edit->show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(edit.get()));
    auto line = edit->findChild<QLineEdit *>();
    const auto type = [&](int place, const char *typed) {
        line->setCursorPosition(place);
        // The cursor is placed only to learn where that character is drawn. The click then lands
        // there, 3 pixels to the right, as a user's would.
        QTest::mouseClick(line, Qt::LeftButton, {}, line->inputMethodQuery(Qt::ImCursorRectangle).toRectF().center().toPoint() + QPoint(3, 0));
        QTest::keyClicks(edit.get(), typed);
    };
    type(0, "10");
    // In "10/14/2026" the year starts at place 6 and the day at place 3.
    type(6, "2034");
    type(3, "12");
    // With two digits the day is complete, so these go into the year and replace the 2034 typed
    // before.
    QTest::keyClicks(edit.get(), "2035"); // the day is full
    QTest::keyClick(edit.get(), Qt::Key_Return);
    EXPECT_EQ(date, QDate(2035, 10, 12));
}

TEST(Layouts, ADoubleClickOnStartDoesntStopAgain)
{
    QStringList pressed;
    // Declared ahead of its button because the handler refers to it. The handler runs only on a
    // click, when the pointer is set.
    QPushButton *start = nullptr;
    start = mainButton("Start", [&] {
        pressed += start->text();
        start->setText(start->text() == "Start" ? "Stop" : "Start");
    });
    QPushButton *const next = button("Next", [&] { pressed += "Next"; }), *const search = button("Search"), *const stop = stopButton("Stop", [&] { pressed += "Stop"; });
    const std::unique_ptr<QWidget> window(panel(row({start, next, search, stop})));
    // Qt delivers the second press of a double click as an event of its own kind. A mouseClick
    // followed by this plays the whole double click.
    const auto secondClick = [](QPushButton *on) {
        QTest::mouseDClick(on, Qt::LeftButton);
        QTest::mouseRelease(on, Qt::LeftButton);
    };

    QTest::mouseClick(start, Qt::LeftButton);
    // After the first half the button reads "Stop". The second half was meant for "Start" and must
    // be swallowed, while a separate click later does stop.
    secondClick(start);
    EXPECT_EQ(pressed, QStringList("Start"));
    QTest::mouseClick(start, Qt::LeftButton);
    EXPECT_EQ(pressed, QStringList({"Start", "Stop"}));

    pressed.clear();
    QTest::mouseClick(next, Qt::LeftButton);
    // An ordinary button takes both halves, so fast clicking isn't lost.
    secondClick(next);
    EXPECT_EQ(pressed, QStringList({"Next", "Next"})) << "two quick steps";

    pressed.clear();
    QTest::mouseClick(stop, Qt::LeftButton);
    // The first half of the double click hits another button, as happens when the stop button
    // appears in its place. The second half then must not count for stop.
    QTest::mouseClick(search, Qt::LeftButton);
    secondClick(stop);
    EXPECT_EQ(pressed, QStringList("Stop")) << "one button has taken the other's place";
}

TEST(Layouts, TypingTooMuchGivesTheMost)
{
    int pages = 1;
    double share = 0;
    const std::unique_ptr<QSpinBox> whole(editor(pages, 1, 100));
    const std::unique_ptr<QDoubleSpinBox> part(editor(share, 0, 1));
    whole->selectAll();
    // 15 is still allowed, but 150 is more than 100. Value and text both settle at the limit,
    // without Return or a change of focus.
    QTest::keyClicks(whole.get(), "150");
    EXPECT_EQ(pages, 100);
    EXPECT_EQ(whole->text(), "100");
    part->selectAll();
    QTest::keyClicks(part.get(), "7");
    EXPECT_EQ(share, 1);
}

TEST(Layouts, AChoiceWritesItsValue)
{
    Period period = Period::Week;
    // The box opens at the entry whose value equals the variable's, and moving to another entry
    // writes that value back at once.
    const std::unique_ptr<QComboBox> box(choice(period, {{"Weekly", Period::Week}, {"Monthly", Period::Month}}));
    EXPECT_EQ(box->currentText(), "Weekly");
    QTest::keyClick(box.get(), Qt::Key_Down);
    EXPECT_EQ(period, Period::Month);
}

} // namespace
