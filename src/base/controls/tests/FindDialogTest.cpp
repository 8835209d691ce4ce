/*
 * Tests searching and replacing in a plain text editor by operating the dialog's own widgets,
 * found by object name or label. The fixture joins an editor, a dialog bound to it and a callback
 * that supplies each replacement or refuses it. Message boxes block the click that opens them, so
 * their answers are queued beforehand with answer(), which also collects their texts in
 * m_questions. The tests then compare cursor positions, the text and the questions asked.
 */
#include "zqSourceEdit/FindDialog.h"
#include "print.h"
#include <QAbstractButton>
#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QMessageBox>
#include <QPlainTextEdit>
#include <QTimer>

using namespace zqSourceEdit;

namespace {

class FindInSource : public testing::Test
{
protected:
    FindInSource()
    {
        // The matches of "shop" start at 4, 14 and 20, as the line break counts as one character.
        // The no-break space shows whether replacing keeps it.
        m_source.setPlainText("One shop, two shops\nSHOP\u00a0three");
        m_source.show();
        m_dialog.replace();
        find<QComboBox>("cbReplaceText")->setEditText("store");
    }
    template<class Widget> Widget *find(const char *name) { return m_dialog.findChild<Widget *>(name); }
    void click(const char *name) { find<QAbstractButton>(name)->click(); }
    void lookFor(const char *text) { find<QComboBox>("cbSearchText")->setEditText(text); }
    // Compares the label with its ampersand, so the caller has to pass "&Whole words only". A
    // label that no box has changes nothing.
    void choose(const char *option, bool on = true)
    {
        for (QCheckBox *box : m_dialog.findChildren<QCheckBox *>())
            if (box->text() == option)
                box->setChecked(on);
    }
    // Raw text keeps no-break spaces and gives U+2029 between paragraphs, whereas toPlainText()
    // turns them into spaces and "\n".
    QString text() const { return m_source.document()->toRawText(); }
    // Presses these buttons of the boxes to come.
    void answer(QList<QMessageBox::StandardButton> buttons)
    {
        // The timer fires in the event loop of the modal box, so this has to be called before the
        // click that opens the box.
        QTimer::singleShot(0, &m_source, [this, buttons] {
            auto box = qobject_cast<QMessageBox *>(QApplication::activeModalWidget());
            ASSERT_TRUE(box);
            m_questions += box->text();
            // The next answer is queued before the click, since the click closes this box and
            // another may open before control returns here.
            if (buttons.size() > 1)
                answer(buttons.mid(1));
            box->button(buttons[0])->click();
        });
    }

    QPlainTextEdit m_source;
    // No match starts at -1, so by default nothing is refused.
    int m_locked = -1;
    // Declared after m_source, whose address it takes, and so destroyed before it. The callback
    // reads m_locked at the time of each replacement, which lets a test change it later.
    FindDialog m_dialog{&m_source, [this](const QString &, const QString &with, int from, int) {
        return from == m_locked ? std::nullopt : std::optional(with);
    }};
    QStringList m_questions;
};

TEST_F(FindInSource, GoesFromMatchToMatch)
{
    lookFor("shop");
    for (const int place : {4, 14, 20}) {
        click("btnFind");
        EXPECT_EQ(m_source.textCursor().selectionStart(), place);
    }
    answer({QMessageBox::Ok});
    click("btnFind");
    EXPECT_EQ(m_questions, QStringList("There are no more matches in this direction"));
    // The failed search forward leaves the position behind the last match, so the first step back
    // gives 20 again and the second 14.
    for (const int place : {20, 14}) {
        m_dialog.findNext(true);
        EXPECT_EQ(m_source.textCursor().selectionStart(), place);
    }
}

TEST_F(FindInSource, FindsWordsThatThePageShowsSideBySide)
{
    // A line break with indentation, an entity and a no-break space each count as the one space
    // searched for. "shophere" has none and stays.
    m_source.setPlainText("my shop\n  here, shop here, shop&nbsp;here, shop\u00a0here, shophere\n\nend");
    lookFor("shop here");
    click("btnReplaceAll");
    EXPECT_EQ(m_source.toPlainText(), "my store, store, store, store, shophere\n\nend");
    // Entities are compared by the character they stand for, and the curly apostrophe counts as
    // the straight one.
    m_source.setPlainText("Müller's & Co., M&uuml;ller’s &amp; Co., M&#252;ller&#8217;s &#038; Co.");
    lookFor("Müller's & Co.");
    click("btnReplaceAll");
    EXPECT_EQ(m_source.toPlainText(), "store, store, store");
}

TEST_F(FindInSource, FindsWholeWords)
{
    choose("&Whole words only");
    // Word borders are judged on decoded characters: the "l" in "&Ouml;lig" is followed by a
    // letter, and "K&ouml;l" has one before the match. Around "shop" in the last case the entities
    // are spaces, not the letters "nbsp". A phrase may also begin with an emoji or end with "!".
    const struct { const char *source, *find, *expected; } cases[] = {
        {"Öl, &Ouml;l, &#214;l, &Ouml;lig, K&ouml;l", "Öl", "store, store, store, &Ouml;lig, K&ouml;l"},
        {"<b>🍵 Tea</b>, 🍵 Teas", "🍵 Tea", "<b>store</b>, 🍵 Teas"},
        {"Sale! Sales!", "Sale!", "store Sales!"},
        {"a caf&eacute;, caf&eacute;s", "café", "a store, caf&eacute;s"},
        {"one&nbsp;shop&nbsp;here", "shop", "one&nbsp;store&nbsp;here"},
    };
    for (const auto &c : cases) {
        m_source.setPlainText(c.source);
        lookFor(c.find);
        click("btnReplaceAll");
        EXPECT_EQ(m_source.toPlainText(), c.expected);
    }
    choose("&Whole words only", false); // it is remembered
}

TEST_F(FindInSource, KnowsTurkishCapitals)
{
    m_source.setPlainText("KIŞ İNDİRİMİ, kış indirimi, kil");
    lookFor("kış indirimi");
    click("btnReplaceAll");
    EXPECT_EQ(text(), "store, store, kil");
    m_source.undo();
    lookFor("kıl"); // another word than "kil"
    answer({QMessageBox::Ok});
    click("btnFind");
    EXPECT_EQ(m_questions, QStringList("Text not found"));
}

TEST_F(FindInSource, ReplacesWhatIsConfirmed)
{
    lookFor("shop");
    // The match at 4 is refused by the callback, and no question is asked about it. The two
    // answers therefore go to the matches at 14 and 20.
    m_locked = 4;
    answer({QMessageBox::No, QMessageBox::Yes});
    click("btnReplace");
    EXPECT_EQ(m_questions, QStringList({"Replace this occurrence of \"shop\"?", "Replace this occurrence of \"SHOP\"?"}));
    EXPECT_EQ(text(), "One shop, two shops\u2029store\u00a0three");
    m_source.moveCursor(QTextCursor::Start);
    lookFor("s");
    m_locked = -1;
    click("btnReplaceAll");
    // The inserted "store" starts with the "s" that is searched for, yet isn't searched again. One
    // undo takes back the whole run.
    EXPECT_EQ(text(), "One storehop, two storehopstore\u2029storetore\u00a0three");
    m_source.undo();
    EXPECT_EQ(text(), "One shop, two shops\u2029store\u00a0three");
}

TEST_F(FindInSource, ReplacesAllOnBothSidesOfTheCursor)
{
    // Selects "two" at 10, between the match at 4 and those at 14 and 20. After one Yes the match
    // before the cursor is replaced too.
    m_source.find("two");
    lookFor("shop");
    answer({QMessageBox::Yes});
    click("btnReplaceAll");
    EXPECT_EQ(text(), "One store, two stores\u2029store\u00a0three");
}

TEST_F(FindInSource, ReplacesAllOfEachWordWhileTheDialogStaysOpen)
{
    m_source.setPlainText("pear apple\napple pear\npear apple");
    const auto replaceAll = [this](const char *from, const char *to) {
        lookFor(from);
        find<QComboBox>("cbReplaceText")->setEditText(to);
        click("btnReplaceAll");
    };
    // Selects the first two lines, which become the range for the replacements that follow. "plum"
    // is shorter than "apple", so the range has to move with the text for the second run to fit.
    m_source.moveCursor(QTextCursor::Down, QTextCursor::KeepAnchor);
    m_source.moveCursor(QTextCursor::EndOfLine, QTextCursor::KeepAnchor);
    m_dialog.replace(); // "Selected text only"
    replaceAll("apple", "plum");
    replaceAll("pear", "fig");
    EXPECT_EQ(text(), "fig plum\u2029plum fig\u2029pear apple");
    m_source.moveCursor(QTextCursor::End);
    m_source.moveCursor(QTextCursor::StartOfLine, QTextCursor::KeepAnchor);
    // In the last line "pear" becomes "plum" and then "pear" again. The "plum" of the other lines
    // would change too if the range were lost in between.
    replaceAll("pear", "plum");
    replaceAll("plum", "pear");
    EXPECT_EQ(text(), "fig plum\u2029plum fig\u2029pear apple") << "in what is selected now";

    m_source.moveCursor(QTextCursor::End);
    m_dialog.replace();
    find<QAbstractButton>("cbSearchFromCursor")->setChecked(false);
    lookFor("plum");
    // Searching selects its matches. Such a selection must not become the range, or the next run
    // would miss the other "plum".
    click("btnFind");
    click("btnFind");
    replaceAll("plum", "nut");
    replaceAll("fig", "date");
    EXPECT_EQ(text(), "date nut\u2029nut date\u2029pear apple");
    find<QAbstractButton>("cbSearchFromCursor")->setChecked(true);

    m_source.moveCursor(QTextCursor::Start);
    // A single selected word doesn't limit the run: "date" changes in the second line as well.
    m_source.moveCursor(QTextCursor::EndOfWord, QTextCursor::KeepAnchor);
    m_dialog.replace();
    replaceAll("date", "fig");
    EXPECT_EQ(text(), "fig nut\u2029nut fig\u2029pear apple") << "the selected word as well";
}

TEST_F(FindInSource, TakesAnyExpression)
{
    const QString words = QString("some words ").repeated(5000);
    // The first case inserts a group that itself contains "$1", which must not be expanded again,
    // and keeps a lone "$". The second lets a group repeat over 55,000 characters. In the third
    // only the "z" is replaced, not the empty matches around it.
    const struct { const char *what; QString source, find, with, expected; } cases[] = {
        {"groups that look like others", "Tea: $15, cup: $20", "(\\w+): (\\$\\d+)", "$2 for $1, $", "$15 for Tea, $, $20 for cup, $"},
        {"a long match", "<!--" + words + "-->a<!--b-->", "<!--(.|\\s)*?-->", "-", "-a-"},
        {"an empty match at the end", "az", "z*", "-", "a-"},
    };
    find<QAbstractButton>("cbSearchFromCursor")->setChecked(false);
    choose("Regular e&xpression");
    for (const auto &c : cases) {
        m_source.setPlainText(c.source);
        lookFor(qPrintable(c.find));
        find<QComboBox>("cbReplaceText")->setEditText(c.with);
        click("btnReplaceAll");
        EXPECT_EQ(text(), c.expected) << c.what;
    }
    m_source.setPlainText(words + "-!");
    // The prefix makes PCRE give up after 99 steps, so the search ends with an error instead of a
    // result. No answer is queued, as a box saying that nothing was found would be wrong.
    lookFor("(*LIMIT_MATCH=99)(\\w+\\s*)+!");
    click("btnFind");
    EXPECT_EQ(m_questions, QStringList()) << "it isn't known whether there is any";
}

} // namespace
