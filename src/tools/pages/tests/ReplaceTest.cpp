/*
 * Replaces text in page files, first through ReplaceInPage alone and then through the panel that a
 * person clicks. The first fixture writes a page to a temporary file, runs one replacement and
 * hands back the bytes on disk, so that line ends and character sets are compared too. The second
 * builds on it with three pages and a live panel. The panel works on after a click has returned,
 * so its tests wait for a shown match or for the end of the run before they look at the files.
 */
#include "Headedit/FindReplace.h"
#include "modal.h"
#include "platform/system/Files.h"
#include "print.h"
#include <QAbstractButton>
#include <QCheckBox>
#include <QMdiArea>
#include <QMessageBox>
#include <QPlainTextEdit>
#include <QTemporaryDir>
#include <QTest>

using namespace Headedit;

namespace {

class Replacing : public testing::Test
{
protected:
    // Without a question the matches are replaced unasked. The function doesn't reset m_result, so
    // tests read the counts after their first run. The lock is passed as a callback that reads
    // m_keepLocked when it is called, so a test sets the flag before it calls this.
    QByteArray replaced(
        const QByteArray &page, const QString &find, const QString &with, int options = 0, ReplaceQuestion question = {})
    {
        platform::writeFile(m_file, page);
        m_goesOn = ReplaceInPage(m_file, {FindPattern(find, options), with, [this] { return m_keepLocked; }}, question, m_result);
        return platform::readFile(m_file);
    }

    QTemporaryDir m_folder;
    // Has to stand after m_folder: members are initialised in the order of their declaration, and
    // this one asks the folder for its path.
    const QString m_file = m_folder.filePath("page.html");
    ReplaceResult m_result;
    bool m_goesOn = false, m_keepLocked = false;
};

TEST_F(Replacing, FindsTheTextAsWished)
{
    // With options 0 the text is a regular expression, so 'a.b' finds 'axb'; with ExactMatch it is
    // literal. Exact text is found in whole words, with differing white space and letter case: 'My
    // Best Product' matches 'my  best' and 'product' across a line end, but not 'My Best
    // Products'. Later rows show where a match counts: 'card' changes in titles and alt texts, but
    // not in tag names, classes, file names or scripts. Text that looks like code or an
    // identifier, such as 'UA-12345-1', is replaced in those places as well.
    const struct { const char *what, *find; int options; const char *page, *expected; } cases[] = {
        {"white space between whole words", "My Best Product", ExactMatch, "my  best\r\nproduct, My Best Products",
            "X, My Best Products"},
        {"letter case", "Best", ExactMatch | MatchCase, "best Best", "best X"},
        {"punctuation", "<b>a.b</b>", ExactMatch, "<b>axb</b><b> a.b</b>", "<b>axb</b>X"},
        {"a regular expression", "a.b", 0, "axb", "X"},
        {"a line end is any", "a\nb", 0, "a\r\nb a\nb", "X X"},
        {"Unicode", "жук", ExactMatch, "€ЖУК жуки 😀жук", "€X жуки 😀X"},
        {"words without blanks between", "绿茶", ExactMatch, "买绿茶，选茗香", "买X，选茗香"},
        {"replacements are literal", "(a)", 0, "a", "X"},
        {"nothing empty", "z*", 0, "az", "aX"},
        {"Turkish capitals", "kış indirimi", ExactMatch, "KIŞ İNDİRİMİ, Kış indirimi, kiş indirimi", "X, X, kiş indirimi"},
        {"code stays", "card", ExactMatch,
            "<title>Card</title><card card=1 class='card x'>card<img src=/card/a-card.png alt='a card'></card><meta content='a; b=card'>"
            "<style>.card{}</style><script>if(a<b)f(card)</script><?php card() ?>",
            "<title>X</title><card card=1 class='card x'>X<img src=/card/a-card.png alt='a X'></card><meta content='a; b=card'>"
            "<style>.card{}</style><script>if(a<b)f(card)</script><?php card() ?>"},
        {"unless it is meant", "<h2", 0, "<h2>", "X>"},
        {"several words", "new date", ExactMatch, "<p class='new date'>New date<input type=submit value='New date'><script>new Date()</script>",
            "<p class='new date'>X<input type=submit value='X'><script>new Date()</script>"},
        {"a year", "2026", ExactMatch, "(c) 2026<img src=/2026/a.jpg><meta property=og:image content='/2026/a.jpg'>",
            "(c) X<img src=/2026/a.jpg><meta property=og:image content='/2026/a.jpg'>"},
        {"a price", "9.99", ExactMatch, "$9.99<meta itemprop=price content=9.99><svg><path d='M12 2s4.47 10 9.99 10'></svg>",
            "$X<meta itemprop=price content=X><svg><path d='M12 2s4.47 10 9.99 10'></svg>"},
        {"a fraction", "1/2", ExactMatch, "<p class='w-1/2'>1/2 cup", "<p class='w-1/2'>X cup"},
        {"a product's number", "12", ExactMatch, "<button type=submit value=12>12</button>", "<button type=submit value=12>X</button>"},
        {"a folder", "/shop/", ExactMatch, "<a href='/shop/a'>shop</a>", "<a href='Xa'>shop</a>"},
        {"separators", " | ", ExactMatch, "<title>Tea | Shop</title>a|b<script>a||b, a | b</script>",
            "<title>TeaXShop</title>a|b<script>a||b, a | b</script>"},
        {"signs", "$", ExactMatch, "$5<a href=/?$>$</a><script>$(f)</script><?php $a ?>", "X5<a href=/?$>X</a><script>$(f)</script><?php $a ?>"},
        {"percentages", "50%", ExactMatch, "-50%<p style='width:50%;background:url(http://a.test/b)'>50 %",
            "-X<p style='width:50%;background:url(http://a.test/b)'>X"},
        {"abbreviations", "min.", ExactMatch, "45 min.<script src=jquery.min.js></script>", "45 X<script src=jquery.min.js></script>"},
        {"several of them", "a.m.", ExactMatch, "9 a.m.<script>a.m.b()</script>", "9 X<script>a.m.b()</script>"},
        {"character references", "euro", ExactMatch, "5 Euro, 5 &euro;", "5 X, 5 &euro;"},
        {"one of these", "&nbsp;", ExactMatch, "a&nbsp;b", "aXb"},
        {"an empty paragraph", "<p></p>", ExactMatch, "<p> </p><p>&nbsp;</p>", "X<p>&nbsp;</p>"},
        {"a sign that is written as one", "© 2026", ExactMatch, "© 2026, &copy; 2026, &#169;&nbsp;2026, &reg; 2026", "X, X, X, &reg; 2026"},
        {"text written as them", "&Eacute;t&eacute;", ExactMatch, "&Eacute;t&eacute;<script>f('&Eacute;t&eacute;')</script>", "X<script>f('&Eacute;t&eacute;')</script>"},
        {"the sign that begins them", "Tea & Cups", ExactMatch, "Tea &amp; Cups, Tea & Cups&nbsp;&amp;, Tea &#038; Cups", "X, X&nbsp;&amp;, X"},
        {"that one at the end", "Tea &", ExactMatch, "Tea &amp; Cups, Tea & Cups", "X Cups, X Cups"},
        {"letters written as them", "Café Öl", ExactMatch, "Café Öl, caf&eacute; &Ouml;l, <b>Caf&#233;&nbsp;&ouml;l</b>", "X, X, <b>X</b>"},
        {"whole words of these", "é", ExactMatch, "&eacute;s caf&eacute; &eacute;, &eacute;&nbsp;é", "&eacute;s caf&eacute; X, X&nbsp;X"},
        {"quotes", "Ben's \"Tea\"", ExactMatch, "Ben's \"Tea\", Ben&apos;s &quot;Tea&quot;, Ben&#8217;s \"Tea\"", "X, X, X"},
        {"an emoji", "🍵 Tea", ExactMatch, "<h1>🍵 Tea</h1>", "<h1>X</h1>"},
        {"a word behind one", "Tea", ExactMatch, "<h1>☕️Tea</h1>", "<h1>☕️X</h1>"},
        {"vowel signs", "की", ExactMatch, "चाय की कीमत", "चाय X कीमत"},
        {"several words with them", "हिन्दी चाय", ExactMatch, "हिन्दी चाय की", "X की"},
        {"that one alone", "&", ExactMatch, "Tea & Cups&nbsp;", "Tea X Cups&nbsp;"},
        {"a domain", "tea.test", ExactMatch, "<a href=http://www.tea.test/>ann@tea.test</a><script>u='//tea.test'</script>",
            "<a href=http://www.X/>ann@X</a><script>u='//X'</script>"},
        {"a name that is also in addresses", "tea", ExactMatch, "Tea. Write to ann@tea.test or see www.tea.test/tea, tea-shop.test. 'Tea'",
            "X. Write to ann@tea.test or see www.tea.test/tea, tea-shop.test. 'X'"},
        {"a telephone number", "555-123-4567", ExactMatch, "<a href='tel:555-123-4567'>555-123-4567</a><script>{\"telephone\":\"555-123-4567\"}</script>",
            "<a href='tel:X'>X</a><script>{\"telephone\":\"X\"}</script>"},
        {"years", "2025-2026", ExactMatch, "<img src=/2025-2026/a.jpg>2025-2026", "<img src=/2025-2026/a.jpg>X"},
        {"a counter's number", "UA-12345-1", ExactMatch, "<script src=//g.test/js?id=UA-12345-1></script><script>count('UA-12345-1')</script>",
            "<script src=//g.test/js?id=X></script><script>count('X')</script>"},
        {"parts of words", "tl", 0, "<title>5TL<img src=/tl/tlb.png alt=5tl>", "<title>5X<img src=/tl/tlb.png alt=5X>"},
    };
    for (const auto &c : cases)
        EXPECT_EQ(replaced(c.page, c.find, "X", c.options), c.expected) << c.what;
    // The same words in places with different rules for quotes: element text, attributes in single
    // and double quotes, a JSON block, a script string and a PHP string.
    const QByteArray everywhere = "<title>Tea House</title><meta content='Tea House'><img alt=\"Tea House\" title=\"Tea House\"><p>Tea House"
        "<script type=application/ld+json>{\"name\":\"Tea House\"}</script><script>f('Tea House')</script><?php f('Tea House') ?>";
    // The apostrophe would end the attribute in single quotes, so it is written there as a
    // character reference. In double quotes and in running text it can stay as it is. Scripts and
    // PHP keep the old words.
    EXPECT_EQ(replaced(everywhere, "tea house", "Ben's", ExactMatch), "<title>Ben's</title><meta content='Ben&#39;s'><img alt=\"Ben's\" "
        "title=\"Ben's\"><p>Ben's<script type=application/ld+json>{\"name\":\"Tea House\"}</script><script>f('Tea House')</script>"
        "<?php f('Tea House') ?>") << "strings of scripts would end";
    // The wanted blanks and ampersand are also found when the page writes them as character
    // references. The one in the script stays, since the new apostrophe would end its string.
    EXPECT_EQ(replaced("<img alt='A &amp; B'>A&nbsp;&amp;&nbsp;B<script>f('A &amp; B')</script>", "A & B", "Ben's", ExactMatch),
        "<img alt='Ben&#39;s'>Ben's<script>f('A &amp; B')</script>");
    // New quotes are encoded inside the alt text, whose own quotes they would end, and are plain
    // in running text, even where the page had written them as references.
    EXPECT_EQ(replaced("<img alt=\"Our &quot;Tea Bar&quot;\">&quot;Tea Bar&quot; \"Tea Bar\"<?php f(\"&quot;Tea Bar&quot;\") ?>",
        "\"Tea Bar\"", "\"Cups\"", ExactMatch),
        "<img alt=\"Our &quot;Cups&quot;\">\"Cups\" \"Cups\"<?php f(\"&quot;Tea Bar&quot;\") ?>");
    // Only the real attribute of the tag changes. The same characters written as references within
    // data-text are a value, and stay.
    EXPECT_EQ(replaced("<a href=\"/a\" data-text=\"&lt;a href=&quot;/a&quot;&gt;\">", "href=\"/a\"", "href=\"/b\"", ExactMatch),
        "<a href=\"/b\" data-text=\"&lt;a href=&quot;/a&quot;&gt;\">");
    // The replacement already holds a character reference and goes in as typed; its ampersand
    // isn't encoded a second time.
    EXPECT_EQ(replaced("<a href='/?a=1&amp;b=2'>", "a=1&b=2", "a=1&amp;b=3", ExactMatch), "<a href='/?a=1&amp;b=3'>");
    // Here the wanted text runs across an end tag, and the new text is markup. It goes into the
    // page as markup, not as visible angle brackets.
    EXPECT_EQ(replaced("<p>&copy; Tea</p>", "&copy; Tea</p>", "<a href=\"/\">Tea</a></p>", ExactMatch), "<p><a href=\"/\">Tea</a></p>");
    // An apostrophe matters only where it ends a string: the strings in single quotes stay, while
    // the PHP string in double quotes is changed. The apostrophes in the two comments begin no
    // string. Were they counted as quotes, inside and outside would be mixed up for what follows.
    EXPECT_EQ(replaced("<b>Tea</b><?php /* it's */ echo '<b>Tea</b>', \"<b>Tea</b>\" ?><script><!--\n// it's\nf('<b>Tea</b>')//--></script><br title='a'><b>Tea</b>",
        "<b>Tea</b>", "<b>Ben's</b>", ExactMatch), "<b>Ben's</b><?php /* it's */ echo '<b>Tea</b>', \"<b>Ben's</b>\" ?><script><!--\n// it's\n"
        "f('<b>Tea</b>')//--></script><br title='a'><b>Ben's</b>") << "the server could run none of the page";
    // The new quotes would end the style attribute, so that is left alone, while the style element
    // can take them.
    EXPECT_EQ(replaced("<p style=\"font:1em Arial;\"><style>p{font:1em Arial;}</style>", "font:1em Arial;", "font:1em \"Open Sans\";", ExactMatch),
        "<p style=\"font:1em Arial;\"><style>p{font:1em \"Open Sans\";}</style>");
    EXPECT_EQ(replaced("<img alt=\"Tea; cups\">Tea; cups", "Tea; cups", "\"Tea\"", ExactMatch), "<img alt=\"&quot;Tea&quot;\">\"Tea\"");
    // The match lies in PHP code and not in a string, because the empty string before it is closed
    // again. There new quotes do no harm.
    EXPECT_EQ(replaced("<?php $a = ''; $b = 0; f('') ?>", "$b = 0;", "$b = '0';", ExactMatch), "<?php $a = ''; $b = '0'; f('') ?>");
    // Arguments of Blade directives such as @section are PHP without PHP tags. The @ of the mail
    // address in the paragraph begins no directive.
    const QByteArray laravel = "@section('title', 'Tea House')<p>Tea House (x@tea.test)</p>@include('a', ['b' => f('Tea House')])";
    EXPECT_EQ(replaced(laravel, "Tea House", "Ben's", ExactMatch), QByteArray(laravel).replace("<p>Tea House", "<p>Ben's")) << "it is PHP";
    // Without an apostrophe in the new text nothing can end a string, so the directives are
    // changed as well.
    EXPECT_EQ(replaced(laravel, "Tea House", "Ben", ExactMatch), QByteArray(laravel).replace("Tea House", "Ben"));
    // With its quotes the wanted text is a whole string, which is replaced together with them. The
    // paragraph has no quotes and stays.
    EXPECT_EQ(replaced(laravel, "'Tea House'", "'Ben'", ExactMatch), QByteArray(laravel).replace("'Tea House'", "'Ben'"));
    EXPECT_EQ(replaced("<img alt=tea>tea", "tea", "green tea", ExactMatch), "<img alt=tea>green tea") << "as would the value";
    EXPECT_EQ(replaced("<img alt=tea src=a.jpg>tea", "tea", "", ExactMatch), "<img alt=tea src=a.jpg>") << "'src=a.jpg' would be it";
    // A telephone number is normally replaced in its link too, as in the table above, but tags
    // can't stand in an address.
    EXPECT_EQ(replaced("<a href='tel:123456'>123456</a>", "123456", "<b>1</b>", ExactMatch), "<a href='tel:123456'><b>1</b></a>");
    // Tags make sense only in running text, so the title, the attributes, the scripts and the PHP
    // keep the old words.
    EXPECT_EQ(replaced(everywhere, "tea house", "<b>T</b>", ExactMatch), QByteArray(everywhere).replace("<p>Tea House", "<p><b>T</b>"));
    // The wanted text is itself code, so it is replaced in the script and in the PHP, quotes
    // included.
    EXPECT_EQ(replaced(everywhere, "f('Tea House')", "g(\"T\")", ExactMatch), QByteArray(everywhere).replace("f('Tea House')", "g(\"T\")"));
    // Neither the backslash with its digit nor the dollar sign refers to a group. The line feed
    // becomes the line end of the page, here a carriage return and a line feed.
    EXPECT_EQ(replaced("a\r\nb", "b", "\\1\n$"), "a\r\n\\1\r\n$");
    // 55,000 characters, over which the pattern below repeats a group one character at a time.
    // That must not run into a limit of the matcher.
    const QByteArray words = QByteArray("some words ").repeated(5000);
    EXPECT_EQ(replaced("<!--" + words + "-->a<!--b-->", "<!--(.|\\s)*?-->", "-"), "-a-");
    // The option at its start lets PCRE give up after 99 match steps. The hyphen before the
    // exclamation mark makes each attempt fail, so the limit is reached, and that must be an error
    // and not a page without matches.
    EXPECT_THROW(replaced(words + "-!", "(*LIMIT_MATCH=99)(\\w+\\s*)+!", "-"), Exception) << "nothing found would be wrong";
    EXPECT_THROW(FindPattern("(", 0), Exception);
    EXPECT_NO_THROW(FindPattern("(", ExactMatch));
    // Exact text of nothing but blanks is refused, as it would leave no word to look for.
    EXPECT_THROW(FindPattern("  ", ExactMatch), Exception);
    EXPECT_NO_THROW(FindPattern(QString("чайник ").repeated(300), ExactMatch)) << "a paragraph";
}

TEST_F(Replacing, AsksForEachMatch)
{
    using enum ReplaceAnswer;
    // One answer for each question that is expected. The callback takes the front one without
    // asking whether there is any, so a question too many breaks the test.
    std::vector<ReplaceAnswer> answers;
    QStringList seen;
    const auto question = [&](ReplaceStep &step) {
        // Puts the match in brackets and the new text behind it. 'bb [a]bb' is the second match of
        // a line whose first was already replaced.
        seen += step.before.left(step.place) + '[' + step.before.mid(step.place, step.length) + ']'
            + step.after.mid(step.place, step.newLength);
        if (answers.size() == 1)
            step.after += '!'; // the rest of the line isn't as it was
        const ReplaceAnswer answer = answers.front();
        answers.erase(answers.begin());
        return answer;
    };
    answers = {Replace, Ignore, Replace, Cancel};
    EXPECT_EQ(replaced("a a a\r\n a a", "a", "bb", 0, question), "bb a bb\r\n a a");
    // A step holds one line, so the fourth begins with the blank of the second line. Places move
    // along with earlier replacements: the third match was at 4 and is now at 5, behind the longer
    // 'bb'.
    EXPECT_EQ(seen, QStringList({"[a]bb", "bb [a]bb", "bb a [a]bb", " [a]bb"}));
    EXPECT_FALSE(m_goesOn);
    // Cancel at the fourth match ends the search: that one is counted, the fifth is never reached,
    // and the two replacements already made are still written.
    EXPECT_EQ(m_result.found, 4);
    EXPECT_EQ(m_result.replaced, 2);

    answers = {Ignore, ReplaceAll, Cancel};
    // ReplaceAll covers its own match and the rest without further questions, so the Cancel behind
    // it is never used.
    EXPECT_EQ(replaced("a a\na", "a", "b", 0, question), "a b\nb");
    answers = {Replace};
    // The only answer is also the last, so the callback has changed the line. The changed line is
    // written as it is, and the second 'a' in it isn't asked about.
    EXPECT_EQ(replaced("a a\n", "a", "b", 0, question), "b a!\n");
    // Only the alt text and the running text are asked about. If the PHP string came up as well,
    // Cancel would meet the third match and leave 'Tea' at the end.
    answers = {Replace, Replace, Cancel};
    EXPECT_EQ(replaced("<?php f('Tea') ?><img alt='Tea'>Tea", "Tea", "Ben's", 0, question), "<?php f('Tea') ?><img alt='Ben&#39;s'>Ben's")
        << "no server could run 'Ben's'";
}

TEST_F(Replacing, LeavesLockedPartsAndUnknownSetsAlone)
{
    m_keepLocked = true;
    // Looking ahead for a tag or the end of the page keeps the many letters 'a' in the markup out
    // of the matches. Three remain: one in the locked part of the template, one in the editable
    // region and one behind the template.
    EXPECT_EQ(replaced("<meta charset=klingon><!-- InstanceBegin template=\"t\" -->a<!-- InstanceBeginEditable name=\"n\" -->a"
                       "<!-- InstanceEndEditable --><!-- InstanceEnd -->a", "a(?=<|$)", "b"),
        "<meta charset=klingon><!-- InstanceBegin template=\"t\" -->a<!-- InstanceBeginEditable name=\"n\" -->b"
        "<!-- InstanceEndEditable --><!-- InstanceEnd -->b");
    // The locked match is found but not replaced, so the two counts differ by one. The unknown
    // character set doesn't stop the replacement either.
    EXPECT_EQ(m_result.found, 3);
    EXPECT_EQ(m_result.replaced, 2);
}

// What a person does and sees.
class ReplacePanel : public Replacing
{
protected:
    // Each page has 'old shop' once in both of its lines. The word 'times' stands only in the
    // second line, so tests can tell by it which match is shown.
    ReplacePanel()
    {
        for (int i = 0; i < 3; ++i) {
            m_pages.files += m_folder.filePath(QString("%1.html").arg(i));
            platform::writeFile(m_pages.files.back(), "<p>old shop</p>\n<p>old\u00a0times of the old shop</p>\n");
        }
        m_pages.root = m_folder.path();
        QObject::connect(&m_panel, &TFindReplacePanel::finished, [this](const QStringList &changed) { m_changed = changed; });
    }
    template<class Widget> Widget *find(const char *name) { return m_panel.findChild<Widget *>(name); }
    void click(const char *name) { find<QAbstractButton>(name)->click(); }
    // Waits until a match is shown or the run is over, and then returns the line as it would
    // become. Right after an answer the pane may still show the previous line, so tests wait for
    // the text they expect.
    QString steps() // how often it asked, with the new line shown
    {
        return QTest::qWaitFor([&] { return !m_panel.running() || find<QWidget>("reReplacingAfter")->isVisible(); })
            ? find<QPlainTextEdit>("reReplacingAfter")->toPlainText() : "nothing happens";
    }
    // Leaves the run waiting at the first match of the first page. The test that calls this has to
    // answer or cancel it.
    void showFirstMatch()
    {
        m_panel.show();
        find<QPlainTextEdit>("edFindText")->setPlainText("old shop");
        find<QPlainTextEdit>("edReplaceText")->setPlainText("new shop");
        click("btnStepByStepReplace");
        EXPECT_EQ(steps(), "<p>new shop</p>");
    }
    QByteArray page(int index) const { return platform::readFile(m_pages.files[index]); }

    // Must stand before m_panel, whose callback returns a copy of it on request.
    ReplacePages m_pages;
    TFindReplacePanel m_panel{7001, [this] { return m_pages; }};
    QStringList m_changed;
};

TEST_F(ReplacePanel, TypingReplacesTheCopiedText)
{
    m_panel.show();
    m_panel.updateButtons();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&m_panel));
    auto *wanted = find<QPlainTextEdit>("edFindText");
    wanted->setFocus();
    QTest::keyClicks(wanted, "pounds");
    QTest::keyClick(wanted, Qt::Key_Tab);
    auto *with = find<QPlainTextEdit>("edReplaceText");
    ASSERT_TRUE(with->hasFocus());
    // What is typed as wanted text is copied to the replacement until the user enters something
    // there.
    EXPECT_EQ(with->toPlainText(), "pounds");
    wanted->setFocus();
    const auto click = [&] { QTest::mouseClick(with->viewport(), Qt::LeftButton, {}, with->viewport()->rect().center()); };
    // The first click selects the copied text, so typing replaces it and gives 'dollar', not a
    // mixture with 'pounds'.
    click();
    QTest::keyClicks(with, "dollar");
    EXPECT_EQ(with->toPlainText(), "dollar");
    wanted->setFocus();
    click();
    QTest::keyClicks(with, "s");
    EXPECT_EQ(with->toPlainText(), "dollars") << "the user's own text is only added to";
    QTest::keyClick(with, Qt::Key_Backtab);
    // Unlike a click, the Tab key selects even the user's own text, so 'euros' takes the place of
    // 'dollars'.
    QTest::keyClick(wanted, Qt::Key_Tab);
    QTest::keyClicks(with, "euros");
    EXPECT_EQ(with->toPlainText(), "euros");
}

TEST_F(ReplacePanel, ShowsEachMatchAndAsks)
{
    m_panel.show();
    EXPECT_FALSE(find<QWidget>("btnStepByStepReplace")->isEnabled());
    find<QPlainTextEdit>("edFindText")->setPlainText("old shop");
    EXPECT_EQ(find<QPlainTextEdit>("edReplaceText")->toPlainText(), "old shop");
    EXPECT_FALSE(find<QWidget>("cbMatchWord")->isEnabled());
    find<QPlainTextEdit>("edReplaceText")->setPlainText("new shop");
    click("btnStepByStepReplace");
    EXPECT_EQ(steps(), "<p>new shop</p>");
    // The user edits the suggested line itself. The edited line is written, so the first page gets
    // 'my shop' while the later ones get 'new shop'.
    find<QPlainTextEdit>("reReplacingAfter")->selectAll();
    find<QPlainTextEdit>("reReplacingAfter")->insertPlainText("<p>my shop</p>");
    click("btnReplace");
    EXPECT_TRUE(QTest::qWaitFor([&] { return steps().contains("times"); }));
    click("btnIgnore");
    // The second line of the first page was ignored. A line without 'times' means that the first
    // match of the next page is shown, and from there on the rest is replaced unasked.
    EXPECT_TRUE(QTest::qWaitFor([&] { return !steps().contains("times"); }));
    click("btnReplaceAll");
    EXPECT_TRUE(QTest::qWaitFor([&] { return !m_panel.running(); }));
    EXPECT_EQ(page(0), "<p>my shop</p>\n<p>old\u00a0times of the old shop</p>\n");
    EXPECT_EQ(page(2), "<p>new shop</p>\n<p>old\u00a0times of the new shop</p>\n");
    EXPECT_EQ(m_changed.size(), 3);
}

TEST_F(ReplacePanel, TakesANumberFromATablesCell)
{
    platform::writeFile(m_pages.files[0], "<script>call('030 123456')</script>030 123456");
    // A cell copied from a table brings a line end with it. It must count in neither field, or the
    // number would not be found in the middle of a line.
    find<QPlainTextEdit>("edFindText")->setPlainText("030 123456\n");
    find<QPlainTextEdit>("edReplaceText")->setPlainText("040 987654\n");
    // Has to be prepared before the click, because the question is asked while the click is being
    // handled.
    inDialog({}, [&](QDialog &question) { press(question, QDialogButtonBox::Yes); });
    click("btnReplaceAllGlobal");
    EXPECT_TRUE(QTest::qWaitFor([&] { return !m_panel.running(); }));
    EXPECT_EQ(page(0), "<script>call('040 987654')</script>040 987654");
}

TEST_F(ReplacePanel, ShowsTheFirstMatchOfALongParagraph)
{
    // 40 links of 48 characters put 1,920 characters before the match on the same line, so it is
    // in sight only if both panes scroll to it.
    const QByteArray links = QByteArray("<li><a href=\"/tea/green.html\">Green tea</a></li>").repeated(40);
    platform::writeFile(m_pages.files[0], links + "<p>old shop " + QByteArray("and tea ").repeated(60) + "</p>");
    m_panel.resize(900, 600);
    m_panel.show();
    find<QPlainTextEdit>("edFindText")->setPlainText("old shop");
    click("btnStepByStepReplace");
    EXPECT_THAT(steps().toStdString(), testing::HasSubstr("old shop"));
    QCoreApplication::processEvents();
    for (const char *name : {"reReplacingBefore", "reReplacingAfter"}) {
        const auto *view = find<QPlainTextEdit>(name);
        EXPECT_TRUE(view->viewport()->rect().contains(view->cursorRect())) << name;
    }
    click("btnCancelReplace");
    EXPECT_TRUE(QTest::qWaitFor([&] { return !m_panel.running(); }));
}

TEST_F(ReplacePanel, TakesADoubleClickForOneAnswer)
{
    showFirstMatch();
    click("btnReplace");
    // Sleeping blocks the thread of the window, so the search can go on while the panel can't show
    // its result. The second click must not answer a match that nobody has seen.
    QThread::msleep(50); // the next match is found, and not shown yet
    click("btnReplace");
    EXPECT_TRUE(QTest::qWaitFor([&] { return steps().contains("times"); }));
    QTest::qWait(50);
    click("btnCancelReplace");
    EXPECT_TRUE(QTest::qWaitFor([&] { return !m_panel.running(); }));
    // Had the second click counted, the second line would say 'new shop' too.
    EXPECT_EQ(page(0), "<p>new shop</p>\n<p>old\u00a0times of the old shop</p>\n");
}

TEST_F(ReplacePanel, KeepsWhatAnotherProgramWritesMeanwhile)
{
    showFirstMatch();
    // The page changes on disk while its question is open. Replacing from the text read earlier
    // would undo the other program's work, so this page is left out and isn't reported as changed.
    platform::writeFile(m_pages.files[0], "<p>corrected</p>");
    click("btnReplaceAll");
    EXPECT_TRUE(QTest::qWaitFor([&] { return !m_panel.running(); }));
    EXPECT_EQ(page(0), "<p>corrected</p>");
    m_changed.sort(); // they are read side by side
    EXPECT_EQ(m_changed, m_pages.files.mid(1));
}

TEST_F(ReplacePanel, LeavesTheKeyboardInAnotherTool)
{
    find<QPlainTextEdit>("edFindText")->setPlainText("old");
    QMdiArea area;
    area.addSubWindow(&m_panel);
    auto *typing = new QPlainTextEdit;
    area.addSubWindow(typing);
    area.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&area));
    click("btnStepByStepReplace");
    // Set after the click and before the first match appears, as when someone goes on typing
    // elsewhere. The panel may take the keyboard only while it is the tool in use.
    typing->setFocus();
    EXPECT_EQ(steps(), "<p>old shop</p>");
    EXPECT_TRUE(typing->hasFocus()) << "the next space would replace";
    click("btnCancelReplace");
    EXPECT_TRUE(QTest::qWaitFor([&] { return !m_panel.running(); }));
    // The area would delete its children at the end of the test, and the panel is a member of the
    // fixture and must not be deleted that way.
    m_panel.setParent(nullptr);
}

TEST_F(ReplacePanel, WarnsBeforeMoreIsReplacedThanMeant)
{
    // A case with an empty warning expects only the general question. 'old.htm' is one of these,
    // although its dot has a meaning in a regular expression.
    const struct { const char *text; bool exact; const char *warning; } cases[] = {{"[old]", false, "regular expression"}, {"[old]", true, ""},
        {"old.htm", false, ""}, {"old shop", true, "what visitors read"}, {"old", false, "within longer words"}};
    for (const auto &c : cases) {
        find<QPlainTextEdit>("edFindText")->setPlainText(c.text);
        find<QCheckBox>("cbMatchWord")->setChecked(c.exact);
        QString asked;
        inDialog({}, [&](QDialog &question) {
            asked = static_cast<QMessageBox &>(question).text();
            // Declining keeps the pages as they are for the next case.
            press(question, QDialogButtonBox::No);
        });
        click("btnReplaceAllGlobal");
        EXPECT_TRUE(asked.contains("cannot be undone"));
        EXPECT_TRUE(asked.endsWith(QFileInfo(m_pages.files.last()).fileName())) << "which pages it is about";
        EXPECT_TRUE(asked.contains(c.warning)) << c.text << c.exact;
        // A warning stands before the general question. An empty one is contained in any text, so
        // only this line proves that there was none.
        EXPECT_EQ(asked.startsWith("This operation"), !*c.warning) << c.text << c.exact;
    }
}

TEST_F(ReplacePanel, StopsWhenTold)
{
    find<QPlainTextEdit>("edFindText")->setPlainText("(");
    click("cbMatchWord");
    // With the exact match switched off, a lone bracket is a broken regular expression, so the run
    // doesn't even start.
    click("btnStepByStepReplace");
    EXPECT_FALSE(m_panel.running());
    find<QPlainTextEdit>("edFindText")->setPlainText("old");
    // Emptied on purpose, as the wanted text was copied here. An empty replacement deletes the
    // match.
    find<QPlainTextEdit>("edReplaceText")->setPlainText("");
    m_panel.show();
    click("btnStepByStepReplace");
    EXPECT_EQ(steps(), "<p> shop</p>");
    click("btnCancelReplace");
    EXPECT_TRUE(QTest::qWaitFor([&] { return !m_panel.running(); }));
    // Showing a match writes nothing: cancelled before the first answer, the run reports no page
    // and the file is as before.
    EXPECT_TRUE(m_changed.isEmpty());
    EXPECT_TRUE(page(0).startsWith("<p>old"));
}

} // namespace
