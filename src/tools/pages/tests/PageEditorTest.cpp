/*
 * These tests drive the page editor from outside: they set a page's source, choose a part of it,
 * send keys, clicks or clipboard actions to the source view or the preview, and compare the
 * resulting source text. The source is the common ground, since what is typed into the preview is
 * checked there as well. The tests of downloads run against small local web servers and wait for
 * the answer, while those of the meta tags fill the tag panels and read back the changes that
 * would be written. Many tests walk through a table of cases with the same widgets, so in some of
 * them a case starts from what the one before has left. The clipboard, the registry, the saved
 * logins and the default locale lie outside the widgets.
 */
#include "Headedit/ContentEditor.h"
#include "Headedit/DetailsPage.h"
#include "Headedit/FormatTags.h"
#include "Headedit/MetaEditor.h"
#include "Headedit/PagePreview.h"
#include "WebServer.h"
#include "platform/network/Logins.h"
#include "platform/system/Registry.h"
#include "print.h"
#include "zqBase/uKernelConsts.h"
#include "zqSourceEdit/SourceEdit.h"
#include <QAbstractButton>
#include <QClipboard>
#include <QComboBox>
#include <QDateEdit>
#include <QLabel>
#include <QLineEdit>
#include <QMimeData>
#include <QTest>
#include <QTextBlock>
#include <QTextLayout>
#include <QTimer>
#include <gmock/gmock.h>

using namespace Headedit;
using zqSourceEdit::SourceEdit;

namespace {

// What is chosen in a page stands between brackets.
struct Part
{
    // Both offsets are taken while the brackets are still in the text. The closing one is then
    // reduced by one, because the opening bracket in front of it goes away as well. "big [world]
    // map" has its brackets at 4 and 10, which gives 4 to 9 in "big world map". An empty pair "[]"
    // gives two equal offsets, a mere cursor. A page needs one pair and may hold no other
    // brackets, as remove() takes out every one it finds.
    explicit Part(const QString &text) : page(text), from(int(page.indexOf('['))), to(int(page.indexOf(']')) - 1)
    {
        page.remove('[').remove(']');
    }
    // It has to stay declared before the offsets: members are initialised in the order of their
    // declaration, and from and to are computed from the page.
    QString page;
    int from, to;
};

} // namespace

// Each case checks two functions on the same choice: whether the text there counts as bold, and
// which single replacement switches bold on or off. The result is compared with its brackets put
// back, so a choice that moves is noticed as well as a wrong tag.
TEST(FormatTags, AreSetAndTakenAway)
{
    // New tags are expected as capital "<B>", and the pages that start without bold text use a
    // small "<b" for the rest, such as an empty icon. The check for existing bold text below
    // relies on this difference, so a new case has to keep to it.
    const struct { const char *what, *page; bool wanted; const char *expected; } cases[] = {
        {"a plain word", "big [world] map", true, "big <B>[world]</B> map"},
        {"the word alone in its tag", "big <b>[world]</b> map", false, "big [world] map"},
        {"the tag chosen as well", "big [<b>world</b>] map", false, "big [world] map"},
        {"a part of a bold text", "<B>big [world] map</B>", false, "<B>big </B>[world]<B> map</B>"},
        {"it begins bold", "<B>big [world</B> map]", true, "<B>big [world map]</B>"},
        {"it ends bold", "[big <B>world] map</B>", true, "<B>[big world] map</B>"},
        {"it ends bold, and shall not be", "[big <B>world] map</B>", false, "[big world]<B> map</B>"},
        {"around an icon", "[big <b class=x></b> world] map", true, "<B>[big <b class=x></b> world]</B> map"},
        {"behind an icon", "<b class=x></b>[world] map", true, "<b class=x></b><B>[world]</B> map"},
        {"with attributes", "[big <b class=x>world]</b> map", false, "[big world] map"},
        {"cells of a table", "<td>big [world</td>\n<td></td><td class=x>map]</td>", true, "<td>big <B>[world</B></td>\n<td></td><td class=x><B>map]</B></td>"},
        {"the same, no longer", "<td><b>[world</b></td><td><b>map]</b></td>", false, "<td>[world</td><td>map]</td>"},
        {"the rest keeps its attributes", "<b class=x>[big] world</b>", false, "[big]<b class=x> world</b>"},
    };
    for (const auto &c : cases) {
        auto [page, from, to] = Part(c.page);
        // Where bold is to be taken away, the choice has to count as bold already. Where it is
        // wanted, it counts as bold only in the pages written with "<B>", which are the two that
        // begin or end in bold text. An icon such as "<b class=x></b>" must not count.
        EXPECT_EQ(IsFormatTagAt(page, "B", from, to), !c.wanted || QString(c.page).contains("<B>")) << c.what;
        // The change's place and length refer to the page as it was, but its new selection refers
        // to the page after the replacement. "big world map" becomes "big <B>world</B> map" with
        // the selection from 7 to 12.
        const TextChange change = ToggleFormatTag(page, "B", from, to, c.wanted);
        page.replace(change.from, change.length, change.text);
        // The closing bracket goes in first. Put in at the smaller offset, the opening one would
        // shift the text and make selectTo point one character too early.
        EXPECT_EQ(page.insert(change.selectTo, ']').insert(change.selectFrom, '['), c.expected) << c.what;
    }
}

// The page mixes line ends, a lone carriage return, a non-breaking space and a line separator,
// which an editor's document easily makes uniform. What nobody has touched must come back
// character by character, and loading a page must not count as a modification.
TEST(SourceEdit, GivesBackWhatWasNotEdited)
{
    const QString page = QString("one\r\ntwo\nthree\u00a0\u2028\r\n\rfour\r\n \t\r\n");
    SourceEdit edit;
    edit.setSource(page);
    EXPECT_EQ(edit.source(), page);
    EXPECT_FALSE(edit.document()->isModified());

    // The offset is looked up in text(), not in the page, because replace() counts in the editor's
    // text and the line ends may have another length there. The new line break is expected as
    // "\r\n", although "two" itself is followed by a bare "\n".
    edit.replace(int(edit.text().indexOf("two")), 3, "five\nsix");
    EXPECT_EQ(edit.source(), QString(page).replace("two", "five\r\nsix"));
    edit.replace(0, int(edit.text().size()), {});
    EXPECT_EQ(edit.source(), "");
    // One undo for the clearing and one for the replacement: each replace() has to be a single
    // step, and the original line ends have to return with them.
    edit.undo();
    edit.undo();
    EXPECT_EQ(edit.source(), page);
}

// QTextDocument's plain text turns non-breaking spaces into ordinary blanks, so cut and paste has
// to carry the source itself. The "\r\n" has to survive the way through the clipboard too.
TEST(SourceEdit, PastesWhatWasCut)
{
    const QString page = "<p>10\u00a0000 \u00ab\u00a0tea\u00a0\u00bb\r\n<p>";
    SourceEdit edit;
    edit.setSource(page);
    edit.selectAll();
    edit.cut();
    EXPECT_EQ(edit.source(), "");
    edit.paste();
    EXPECT_EQ(edit.source(), page);
}

// The first line has 400,005 characters and is expected to stay without colours. The comment that
// it opens must be remembered nevertheless, because the next line begins inside it.
TEST(SourceEdit, ColoursTheLineAfterAHugeOne)
{
    SourceEdit edit;
    edit.setSource("<!-- " + QString("tea ").repeated(100'000) + "\ntea --> tea");
    const auto colours = [](const QTextBlock &line) { return line.layout()->formats(); };
    EXPECT_TRUE(colours(edit.document()->firstBlock()).isEmpty());
    // There is one coloured range, the rest of the comment: "tea -->" has 7 characters, and the
    // "tea" behind it is ordinary text. This is an ASSERT because the next line reads the first
    // element.
    ASSERT_EQ(colours(edit.document()->lastBlock()).size(), 1);
    EXPECT_EQ(colours(edit.document()->lastBlock())[0].length, 7);
}

TEST(ContentEditor, MayGoWhileItsMenuIsOpen)
{
    Downloads downloads;
    auto *editor = new ContentEditor(&downloads);
    // The timer fires as soon as events are processed. If the menu runs an event loop of its own,
    // that happens while the signal below is still being handled, so the editor disappears under
    // its own open menu. If the menu merely pops up, the later processEvents() lets the timer
    // fire. With the editor as its context, the timer is dropped if the editor is gone earlier.
    QTimer::singleShot(0, editor, [=] { delete editor; });
    Q_EMIT editor->source()->customContextMenuRequested({});
    QCoreApplication::processEvents();
    EXPECT_FALSE(QApplication::activePopupWidget());
}

TEST(ContentEditor, FormatsWhatIsTypedNext)
{
    Downloads downloads;
    ContentEditor editor(&downloads);
    editor.show();
    editor.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&editor)); // or its shortcuts do nothing
    editor.setProtected(false, {});
    auto *preview = editor.findChild<PagePreview *>("Viewer");
    // The same keys go to the preview and to the source view, which must act alike. Ctrl+B without
    // a choice puts nothing around existing text but applies to the letters that follow. Position
    // 6 in "<p>Tea and cups</p>" is right behind "Tea", so the tags have to open and close there
    // around "xy".
    for (QWidget *view : {static_cast<QWidget *>(preview), static_cast<QWidget *>(editor.source())}) {
        editor.source()->setSource("<p>Tea and cups</p>");
        preview->RefreshPreview();
        editor.source()->select(6, 6);
        view->setFocus();
        QTest::keyClick(view, Qt::Key_B, Qt::ControlModifier);
        QTest::keyClicks(view, "xy");
        EXPECT_EQ(editor.source()->text(), "<p>Tea<B>xy</B> and cups</p>") << view->objectName();
        QTest::keyClick(view, Qt::Key_Z, Qt::ControlModifier);
        // One undo has to take away both letters. Whether an empty pair of tags stays behind is
        // left open here, and so is it after the redo.
        EXPECT_FALSE(editor.source()->text().contains("xy"));
        QTest::keyClick(view, Qt::Key_Y, Qt::ControlModifier);
        EXPECT_TRUE(editor.source()->text().contains("xy")) << view->objectName();
    }

    editor.source()->setSource("<p>Tea<a href=cups.html>mugs</a></p>");
    // Positions 14 to 18 are "cups" within the address of the link, which the preview does not
    // show as text. Making this bold must not put tags inside the attribute.
    editor.source()->select(14, 18); // as a search does
    preview->RefreshPreview();
    preview->setFocus();
    QTest::keyClick(preview, Qt::Key_B, Qt::ControlModifier);
    EXPECT_TRUE(editor.source()->text().contains("<a href=cups.html>mugs</a>")) << editor.source()->text();

    editor.source()->setSource("<p>Tea and cups</p>");
    preview->RefreshPreview();
    // This chooses "Tea". The keys then follow one another at once: bold is applied to the word,
    // End leaves it for the end of the line, and the letter has to land behind "cups" as plain
    // text.
    editor.source()->select(3, 6);
    for (const QKeyCombination key : {Qt::CTRL | Qt::Key_B, QKeyCombination(Qt::Key_End), QKeyCombination(Qt::Key_X)}) // faster than the view is laid out
        QTest::keyClick(preview, key.key(), key.keyboardModifiers());
    EXPECT_EQ(editor.source()->text(), "<p><B>Tea</B> and cupsx</p>");
}

TEST(KeywordCounts, TakeWhatVisitorsRead)
{
    Downloads downloads;
    ContentEditor editor(&downloads);
    editor.show();
    // The count covers the words that a browser shows in the body: titles, styles, scripts,
    // templates and noframes do not add to it. "Green tea" and "Tea is good. Tea is green" make 2
    // + 6 = 8. The warning is for a keyword that follows itself directly, as in "Tea, <b>tea</b>",
    // even across a comma and a tag. The end of a heading or a link between the two prevents it.
    const struct { const char *page, *words; bool repeats; } cases[] = {
        {"<title>Teas</title><body>Tea <b>shop</b><style>.tea { color: red }</style><script>tea()</script><template>tea</template>", "2", false},
        {"<!doctype html><title>Teas</title><meta charset=utf-8><p>Tea shop", "2", false},
        {"<h1>Green tea</h1><p>Tea is good. Tea is green", "8", false},
        {"<p>Tea, <b>tea</b>", "2", true},
        {"<p><a href=a>Green tea</a><a href=b>Tea cups</a><script>add(`</p>tea`)</script><noframes>tea</noframes>", "4", false},
    };
    for (const auto &c : cases) {
        editor.source()->setSource(c.page);
        editor.setKeywords({"tea"});
        EXPECT_EQ(editor.findChild<QLabel *>("lbWordsInBody")->text(), c.words) << c.page;
        EXPECT_EQ(editor.findChild<QLabel *>("lbcWarnings")->isVisibleTo(&editor), c.repeats) << c.page;
    }

    // The keyword stands twice in the class attribute and once in the text. Both tables must count
    // 1, so neither attributes nor the nested span may add to the figure.
    const QString heading = "<h1><span class='tea big-tea'>Tea</span></h1>";
    DetailsPage headings(DetailsPage::Headings);
    headings.show(AnalysePage(heading));
    JXHtmlLib::TjxWideHTMLParser parser;
    parser.Parse(heading);
    headings.countKeywords({"tea"}, parser);
    for (const char *name : {"dbgrOptimizationHeadings1", "dbgrOptimizationHeadings2"}) {
        const auto *table = headings.findChild<KeywordTable *>(name);
        EXPECT_EQ(table->Items().cell(*table->Root()->children()[0], 1).value, 1) << name;
    }
}

// Names under .test are reserved and do not exist in the public DNS, so an answer can only come
// from the proxy entered in the settings.
TEST(Preview, LoadsThroughTheUsersProxy)
{
    WebServer proxy;
    platform::Registry::setValue(zqBase::RegDefaultProfileKey(), "Proxy_Mode", int(platform::Connection::Manual));
    platform::Registry::setValue(zqBase::RegDefaultProfileKey(), "HTTP_Proxy", proxy.address());
    Downloads downloads;
    // get() starts the download and gives null until there is an answer, so qWaitFor() calls it
    // repeatedly. The single request counted afterwards shows that these calls share one download.
    EXPECT_TRUE(QTest::qWaitFor([&] { return downloads.get("http://shop.test/") != nullptr; }, 60'000));
    EXPECT_EQ(proxy.requests().size(), 1);
    platform::Registry::removeValue(zqBase::RegDefaultProfileKey(), "Proxy_Mode");
}

// The server announces a body of 2000 bytes and breaks the connection after 1000. A result has to
// arrive nonetheless, as otherwise the waiting would not end, but it must not carry the status 200
// of a complete page.
TEST(Preview, TakesNoHalfPageForAWholeOne)
{
    WebServer server;
    server.set("/", {.body = QByteArray(2000, 'x'), .breakAfter = 1000});
    Downloads downloads;
    ASSERT_TRUE(QTest::qWaitFor([&] { return downloads.get(server.url()) != nullptr; }, 60'000));
    EXPECT_NE(downloads.get(server.url())->status, 200);
}

// The competitor's page redirects to the user's own server, which asks for a password that is
// saved. Following the redirect is allowed, but the password must not be sent along, neither at
// once nor in a second request after the 401.
TEST(Preview, LogsInNowhereForACompetitor)
{
    WebServer own, competitor;
    own.set("/", {.status = 401, .lines = {"WWW-Authenticate: Basic realm=\"Staff\""}});
    competitor.set("/", {.status = 302, .lines = {"Location: " + own.url().toLatin1()}});
    const platform::SavedLogin login{.server = own.address(), .user = "me", .password = "secret"};
    platform::saveLogin(login);
    Downloads downloads;
    // Both servers run on this computer and differ only in their ports. Calling one of them
    // "localhost" gives them different host names, as two real sites have.
    const QString page = competitor.url().replace("127.0.0.1", "localhost");
    EXPECT_TRUE(QTest::qWaitFor([&] { return downloads.get(page) != nullptr; }, 60'000));
    // The login is removed before the ASSERT, which leaves the test when it fails and would
    // otherwise keep the login stored.
    platform::removeLogin(login);
    ASSERT_EQ(own.requests().size(), 1);
    EXPECT_EQ(own.requests()[0].value("Authorization"), "");
}

// A page that comes from a public address must not make the preview call an address in the local
// network, since a mere image request can trigger something there, like "/reset" on a router. A
// page from a folder on the user's own disk may do so.
TEST(Preview, LeadsNoStrangersPageIntoThePrivateNetwork)
{
    for (const QString folder : {"http://8.8.8.8/page.htm", "/home/anna"}) {
        WebServer router;
        Downloads downloads;
        SourceEdit source;
        PagePreview preview(&source, &downloads);
        bool isOver = false;
        // The signal has to come in both cases, also when the image is refused, or the waiting
        // below runs into its limit.
        QObject::connect(&downloads, &Downloads::finished, [&] { isOver = true; });
        preview.setSources(folder, {});
        preview.show();
        source.setSource("<img src='" + router.url("/reset") + "'>");
        preview.RefreshPreview();
        EXPECT_TRUE(QTest::qWaitFor([&] { return isOver; }, 60'000));
        // The comparison yields 0 or 1 and serves as the expected number of requests: none for the
        // page with a web address, one for the page in a local folder.
        EXPECT_EQ(router.requests().size(), folder.startsWith('/')) << folder;
    }
}

// What is typed in the rendered page has to change the right place of the source and leave its
// tags, comments and server code intact. Each case sets a page, puts the cursor or a choice into
// the source, sends keys to the preview and compares the whole source, so damage far from the
// cursor shows up too.
TEST(Preview, TypesIntoTheSource)
{
    Downloads downloads;
    SourceEdit source;
    PagePreview preview(&source, &downloads);
    preview.resize(600, 400);
    preview.show();
    preview.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&preview)); // or its shortcuts do nothing
    // This has 40,000 characters, more than the preview shows. It stands for LONG in the cases,
    // whose expected text equals the page: typing at a place that is not shown must change
    // nothing.
    const QString longText = QString("word<br>").repeated(5000);
    // The keys are sent in their order, and composed text follows them. Example: in "Big
    // <b>[]round</b> world" the first Backspace removes the blank and the second the "g", which
    // gives "Bi<b>round</b> world" with the tags untouched. Right followed by Left returns to the
    // same place, but the cursor then stands there by moves within the preview and not by the
    // selection in the source. That matters where the same word also occurs in something the
    // preview does not show as text.
    const struct { const char *what, *page; QList<QKeyCombination> keys; const char *expected, *composed = ""; } cases[] = {
        {"a letter", "Big <b>round</b> [world] map", {Qt::Key_X}, "Big <b>round</b> x map"},
        {"what a tag begins with", "Big [world] map", {Qt::Key_Less}, "Big &lt; map"},
        {"a letter of two keys", "Big [world] map", {}, "Big é map", "é"},
        {"a composed word", "Big [] map", {}, "Big R&amp;D map", "R&D"},
        {"a composed word beyond what is shown of a long page", "LONG[] world", {}, "LONG world", "é"},
        {"a paragraph", "Big [world] map", {Qt::Key_Return}, "Big <p> map"},
        {"Backspace after bold text", "<title>Big</title>Big <b>round</b>[] world", {Qt::Key_Right, Qt::Key_Left, Qt::Key_Backspace},
            "<title>Big</title>Big <b>roun</b> world"},
        {"the same with Shift still down", "Big <b>round</b>[] world", {Qt::Key_Right, Qt::Key_Left, Qt::SHIFT | Qt::Key_Backspace}, "Big <b>roun</b> world"},
        {"Backspace of whole words", "A big <b>round</b>[] world", {Qt::Key_Right, Qt::Key_Left, Qt::CTRL | Qt::Key_Backspace, Qt::CTRL | Qt::Key_Backspace}, "A  <b></b> world"},
        {"Delete of a whole word", "Big []<b>round</b> world", {Qt::CTRL | Qt::Key_Delete}, "Big <b></b> world"},
        {"a letter in place of a chosen word", "Big []round world map", {Qt::CTRL | Qt::Key_Right, Qt::CTRL | Qt::SHIFT | Qt::Key_Right, Qt::Key_X}, "Big roundx map"},
        {"Delete of the number pad", "Big []<b>round</b> world", {Qt::KeypadModifier | Qt::Key_Delete}, "Big <b>ound</b> world"},
        {"a key that deletes the rest of the source's line", "Big []round <b>world</b>", {Qt::CTRL | Qt::Key_K}, "Big round <b>world</b>"},
        {"Backspace after Return", "<p>Big.[] <b>round</b> world", {Qt::Key_Return, Qt::Key_Return, Qt::Key_Backspace, Qt::Key_Backspace}, "<p>Big. <b>round</b> world"},
        {"Backspace after a new line", "<p>Big.[] round world", {Qt::SHIFT | Qt::Key_Return, Qt::Key_Backspace}, "<p>Big. round world"},
        {"a paragraph below a heading", "<h1><b>Big[]</b></h1><p>round", {Qt::Key_Return, Qt::Key_X}, "<h1><b>Big</b></h1><p>x<p>round"},
        {"Backspace instead", "<h1>Big[]</h1><p>round", {Qt::Key_Return, Qt::Key_Backspace, Qt::Key_Backspace}, "<h1>Bi</h1><p>round"},
        {"Backspace after what is typed then", "Big[] world", {Qt::Key_Return, Qt::Key_Backspace, Qt::Key_X, Qt::Key_Y, Qt::Key_Backspace}, "Bigx world"},
        {"the same where a point begins", "<li>Big<li><b>[]round</b>", {Qt::Key_Return, Qt::Key_X, Qt::Key_Backspace, Qt::Key_Backspace}, "<li>Big<li><b>round</b>"},
        {"a new heading after the first one was deleted", "<body><h1>[Big]</h1><p>round world", {Qt::Key_Delete, Qt::Key_X}, "<body><h1>x</h1><p>round world"},
        {"Backspace where a paragraph begins", "<p>Big</p>\n<p class=a>\n  []round</p>", {Qt::Key_Backspace}, "<p>Big\n  round</p>"},
        {"Delete where one ends", "<p>Big[]</p><!-- </p><p> --><br>\n<p>round</p>", {Qt::Key_Delete, Qt::Key_Delete}, "<p>Big</p><!-- </p><p> -->\n<p>round</p>"},
        {"Delete before a picture further on", "<p>Big[] <?= $round ?></p>\n<img src=a.jpg>\n<p>world</p>", {Qt::Key_Delete, Qt::Key_Delete},
            "<p>Big<?= $round ?></p>\n<img src=a.jpg>\n<p>world</p>"},
        {"Delete before a line's end that the server repeats", "Big:[] <?php foreach ($a as $b) { ?><?= $b ?><br><?php } ?>world", {Qt::Key_Delete, Qt::Key_Delete},
            "Big:<?php foreach ($a as $b) { ?><?= $b ?><br><?php } ?>world"},
        {"Backspace behind a picture and a blank", "Big<a href=a><img src=a.jpg></a> []round", {Qt::Key_Backspace, Qt::Key_Backspace}, "Big<a href=a></a>round"},
        {"Backspace where a cell begins", "<tr><td>Big</td>\n<td>[]round</td>", {Qt::Key_Backspace}, "<tr><td>Big</td>\n<td>round</td>"},
        {"Backspace after a reference", "Big &amp;[] round", {Qt::Key_Backspace}, "Big  round"},
        {"Delete within one", "<p>Big &a[]mp; <img alt=\"a > b\">round</p><p>world</p>", {Qt::Key_Delete, Qt::Key_Delete, Qt::Key_Delete}, "<p>Big round</p><p>world</p>"},
        {"Backspace after an emoji", "Big 😀[] round", {Qt::Key_Backspace}, "Big  round"},
        {"a letter beside an emoji", "Big 😀[] round", {Qt::Key_Left, Qt::Key_X}, "Big 😀x round"},
        {"a letter at the end of the line", "<p>Big []round world<p>map", {Qt::Key_End, Qt::Key_X}, "<p>Big round worldx<p>map"},
        {"a letter at its beginning", "<p>Big<p>round world[] map", {Qt::Key_Home, Qt::Key_X}, "<p>Big<p>xround world map"},
        {"a letter within a price", "Big 5&nbsp;€[] world", {Qt::Key_Left, Qt::Key_X}, "Big 5&nbsp;x€ world"},
        {"Backspace after a non-breaking blank", "Big&nbsp;[]round world", {Qt::Key_Right, Qt::Key_Left, Qt::Key_Backspace}, "Biground world"},
        {"Backspace beyond what is shown of a long page", "LONG[] world", {Qt::Key_Backspace}, "LONG world"},
        {"Backspace behind server code", "Big <?php if ($page->isBig) { ?>[]world", {Qt::Key_Right, Qt::Key_Left, Qt::Key_Backspace},
            "Bi <?php if ($page->isBig) { ?>world"},
        {"Backspace before bold text", "Big <b>[]round</b> world", {Qt::Key_Backspace, Qt::Key_Backspace}, "Bi<b>round</b> world"},
        {"Backspace between two links", "<a href=a>Big</a> <a href=b>[]round</a>", {Qt::Key_Backspace}, "<a href=a>Big</a><a href=b>round</a>"},
        {"Backspace behind a name that the server writes", "Big <?= $name ?>[], round", {Qt::Key_Backspace}, "Big <?= $name ?>, round"},
        {"Delete after it", "Big <b>round[]</b> world", {Qt::Key_Delete, Qt::Key_Delete}, "Big <b>round</b>orld"},
        {"a letter before anybody has clicked", "[]<!doctype html><title>Big</title><p>world", {Qt::Key_X}, "<!doctype html><title>Big</title><p>xworld"},
        {"a letter behind a drawing that has the same word", "<svg><text>Big</text></svg><p>[]Big map", {Qt::Key_Right, Qt::Key_Left, Qt::Key_X},
            "<svg><text>Big</text></svg><p>xBig map"},
        {"a letter behind a menu for phones that has the same word", "<a>Map</a><ul style='display:none'><li>Big<li>map</ul><p>[]Big map",
            {Qt::Key_Right, Qt::Key_Left, Qt::Key_X}, "<a>Map</a><ul style='display:none'><li>Big<li>map</ul><p>xBig map"},
        {"a letter behind a formula that has the same word", "<math><mi>Big</mi></math><p>[]Big map",
            {Qt::Key_Right, Qt::Key_Left, Qt::Key_X}, "<math><mi>Big</mi></math><p>xBig map"},
        {"a letter behind a link with a quote too many", "<a href=\"#a\"\">Map</a> <p>Big []round <b class=\"a\">map</b><p class=\"a\">Big",
            {Qt::Key_Right, Qt::Key_Left, Qt::Key_X}, "<a href=\"#a\"\">Map</a> <p>Big xround <b class=\"a\">map</b><p class=\"a\">Big"},
        {"a letter in a text that is shown before its table", "<table>Big []map<tr><td>Big map</table>", {Qt::Key_Right, Qt::Key_Left, Qt::Key_X},
            "<table>Big xmap<tr><td>Big map</table>"},
        {"a letter between Chinese ones", "<p>绿茶<p>绿[]茶", {Qt::Key_Right, Qt::Key_Left, Qt::Key_X}, "<p>绿茶<p>绿x茶"},
        {"a letter in an empty page", "[]<!doctype html><title>Big</title><body class=a><div id=app></div>", {Qt::Key_X},
            "<!doctype html><title>Big</title><body class=a>x<div id=app></div>"},
        {"a letter where there is only code", "[]<?php session_start();", {Qt::Key_X}, "<?php session_start();"},
        {"a letter in place of all text", "<title>Big</title><p>[]Big world</p><!-- end -->", {Qt::CTRL | Qt::Key_A, Qt::Key_X}, "<title>Big</title><p>x</p><!-- end -->"},
        {"the same below what only browsers without scripts show", "<noscript>Please</noscript><p>Big []world</p>", {Qt::CTRL | Qt::Key_A, Qt::Key_X},
            "<noscript>Please</noscript><p>x</p>"},
        {"a letter in place of half a bold text and more", "Big <b>ro[und</b> wor]ld", {Qt::Key_X}, "Big <b>rox</b>ld"},
        {"Delete over unseen code", "<p>Big [a</p><?php if ($a > 1): ?><script>f()</script><p><b>round</b> <img src=a>world</p><?php endif ?><p>b] map",
            {Qt::Key_Delete}, "<p>Big </p><?php if ($a > 1): ?><script>f()</script><?php endif ?><p> map"},
        {"Delete over several points of lists", "<ul><li>Big [a</li>\n<li>round</li>\n<li>b] map</li></ul><ul><li>c<li>d",
            {Qt::Key_Delete}, "<ul><li>Big  map</li></ul><ul><li>c<li>d"},
        {"Delete before bold text", "Big []<b>round</b> <!-- Big --> world", {Qt::Key_Delete}, "Big <b>ound</b> <!-- Big --> world"},
    };
    for (const auto &c : cases) {
        // LONG is replaced before the brackets are looked up, so that the offsets count the long
        // text in front of them.
        const Part part(QString(c.page).replace("LONG", longText));
        source.setSource(part.page);
        // The selection is made in the source before the preview is refreshed, which has to take
        // it over.
        source.select(part.from, part.to);
        preview.RefreshPreview();
        // The preview must show the same text as chosen. This can be compared directly only while
        // no tag is part of the choice, as tags are not among the text that the preview shows.
        if (const QString chosen = part.page.mid(part.from, part.to - part.from); !chosen.contains('<'))
            EXPECT_EQ(preview.selectedText(), chosen) << c.what;
        for (const QKeyCombination key : c.keys)
            QTest::keyClick(&preview, key.key(), key.keyboardModifiers());
        // Letters made of several keys and words from an input method arrive as such an event
        // instead of key presses. It is sent only where the preview accepts input, as an input
        // method would do. Like typed letters, the text has to be escaped: "R&D" becomes
        // "R&amp;D".
        if (preview.testAttribute(Qt::WA_InputMethodEnabled)) {
            QInputMethodEvent composed;
            composed.setCommitString(c.composed);
            QApplication::sendEvent(&preview, &composed);
        }
        EXPECT_EQ(source.text(), QString(c.expected).replace("LONG", longText)) << c.what;
    }

    // "map" is first found in an address and then in a hidden list, neither of which the reader
    // sees. The letter must not replace it there but goes behind "Big", the visible word before
    // it.
    for (const QString unseen : {"<p>Big <a href=map>world</a>", "<p>Big<ul style='display:none'><li>Big map</ul>world"}) {
        source.setSource(unseen);
        source.select(int(unseen.indexOf("map")), int(unseen.indexOf("map")) + 3); // as a search does
        preview.RefreshPreview();
        QTest::keyClick(&preview, Qt::Key_X);
        EXPECT_EQ(source.text(), QString(unseen).replace("<p>Big", "<p>Bigx"));
    }
}

// As of what was changed in the source, below the part that the preview shows.
TEST(Preview, UndoesInALongPage)
{
    Downloads downloads;
    SourceEdit source;
    PagePreview preview(&source, &downloads);
    preview.show();
    // The page has 30,000 characters and the addition goes to its very end, so the change to be
    // undone is not in sight. Undo in the preview must still reach it in the source.
    const QString page = QString("<p>tea").repeated(5000);
    source.setSource(page);
    source.moveCursor(QTextCursor::End);
    source.insertPlainText(" and more");
    preview.RefreshPreview();
    // Without this the test could pass with a preview that shows the whole page and would prove
    // nothing about long ones.
    ASSERT_TRUE(preview.isCut());
    QTest::keySequence(&preview, QKeySequence::Undo);
    EXPECT_EQ(source.text(), page);
    QTest::keySequence(&preview, QKeySequence::Redo);
    EXPECT_EQ(source.text(), page + " and more");
}

// A click has to reach the text that is visible under the mouse, although hidden menus, texts for
// screen readers or pictures occupy the same place in the layout.
TEST(Preview, TypesIntoWhatIsSeen)
{
    Downloads downloads;
    SourceEdit source;
    PagePreview preview(&source, &downloads);
    preview.resize(600, 400);
    preview.show();
    // Without margins and with lines of 20 pixels, the second line reaches from 20 to 40. The
    // click at a height of 30 therefore meets it in each case. The menu's list also begins at 20
    // but becomes visible only while the mouse is over its title.
    const QString style = "<style>body, p { margin: 0; line-height: 20px } div { position: relative; height: 20px }"
                          " ul { position: absolute; top: 0; margin: 20px 0; padding: 0; visibility: hidden } div:hover ul { visibility: visible }"
                          " .spoken { position: absolute; overflow: hidden; width: 1px; height: 1px } .shut { height: 0; overflow: hidden }"
                          " .a:before { content: 'New' } .a:hover:before { content: 'Newest' }</style>";
    // The last field is the height at which the mouse rests before the click: -1 is above the
    // view, so nothing is hovered, and 10 is in the first line. There it opens the menu, and
    // "Green" then covers the place of "Welcome", so the letter belongs to the menu.
    const struct { const char *what, *page, *expected; int hover = -1; } cases[] = {
        {"below a menu's title", "<div>Teas<ul><li>Green<li>Black</ul></div><p>Welcome<p>to us", "<div>Teas<ul><li>Green<li>Black</ul></div><p>xWelcome<p>to us"},
        {"in the menu, once it is open", "<div>Teas<ul><li>Green<li>Black</ul></div><p>Welcome<p>to us",
            "<div>Teas<ul><li>xGreen<li>Black</ul></div><p>Welcome<p>to us", 10},
        {"behind a sign that the style adds, and changes under the mouse", "<b class=a>Teas</b><p>Welcome", "<b class=a>Teas</b><p>xWelcome", 10},
        {"over a text for those who only listen", "<p>Teas<p><a class=spoken>Skip to content</a>Welcome", "<p>Teas<p><a class=spoken>Skip to content</a>xWelcome"},
        {"on a picture", "<p>Teas<div><img style='position: absolute; top: -15px' width=99 height=35 src=a.jpg><p style='position: relative'>Welcome</div>",
            "<p>Teas<div><img style='position: absolute; top: -15px' width=99 height=35 src=a.jpg><p style='position: relative'>xWelcome</div>"},
        {"below a question whose answer is hidden", "<p>Teas<p class=shut>Green</p><p>Welcome", "<p>Teas<p class=shut>Green</p><p>xWelcome"},
    };
    for (const auto &c : cases) {
        source.setSource(style + c.page);
        preview.RefreshPreview();
        // The movement is sent by hand, so the hovered element is settled before the click and
        // does not depend on the real mouse.
        QMouseEvent move(QEvent::MouseMove, QPointF(5, c.hover), preview.mapToGlobal(QPointF(5, c.hover)), Qt::NoButton, {}, {});
        QApplication::sendEvent(preview.viewport(), &move);
        QTest::mouseClick(preview.viewport(), Qt::LeftButton, {}, {3, 30});
        // Home makes the result independent of the letter that was hit: the "x" stands at the
        // beginning of the clicked line, whatever the width of the font.
        QTest::keyClick(&preview, Qt::Key_Home);
        QTest::keyClick(&preview, Qt::Key_X);
        EXPECT_EQ(source.text(), style + c.expected) << c.what;
    }
}

// The page is laid out for a width of 2000 and the window then shrinks to 300, where the long
// paragraph needs many more lines. A click into the lower right corner must be judged by the new
// layout, without another RefreshPreview(). It has to put the cursor behind "end", the last text
// of the source.
TEST(Preview, TypesWhereItStandsInANarrowerWindow)
{
    Downloads downloads;
    SourceEdit source;
    PagePreview preview(&source, &downloads);
    preview.resize(2000, 400);
    preview.show();
    source.setSource("<p>" + QString("word ").repeated(60) + "<p>end");
    preview.RefreshPreview();
    preview.resize(300, 400);
    QTest::mouseClick(preview.viewport(), Qt::LeftButton, {}, {290, 390});
    EXPECT_EQ(source.selectionStart(), source.text().size());
}

TEST(Preview, TakesWholeTagsAlong)
{
    Downloads downloads;
    SourceEdit source;
    PagePreview preview(&source, &downloads);
    preview.show();
    preview.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&preview)); // or its shortcuts do nothing
    source.setSource("<p>Read <a href=x>our <b>new</b> tips</a> today");
    // 3 to 32 is "Read <a href=x>our <b>new</b>": the bold text is complete, but the link is only
    // opened there and ends outside. The copy therefore keeps the bold tags and drops the link,
    // and the cut leaves "<a href=x>" in the page, because its end remains as well.
    source.select(3, 32);
    preview.RefreshPreview();
    QTest::keySequence(&preview, QKeySequence::Copy);
    EXPECT_EQ(QApplication::clipboard()->text(), "Read our new") << "for the page's title";
    EXPECT_TRUE(QApplication::clipboard()->mimeData()->html().endsWith(">Read our <b>new</b>")) << "for letters and text documents";
    QTest::keySequence(&preview, QKeySequence::Cut);
    EXPECT_EQ(source.text(), "<p><a href=x> tips</a> today");
    source.moveCursor(QTextCursor::End);
    QTest::keySequence(&preview, QKeySequence::Paste);
    EXPECT_EQ(source.text(), "<p><a href=x> tips</a> todayRead our <b>new</b>");
    QTest::keySequence(&preview, QKeySequence::Undo);
    // A new selection between the two undos must not disturb them: the first takes back the paste,
    // the second the cut.
    source.selectAll();
    QTest::keySequence(&preview, QKeySequence::Undo);
    EXPECT_EQ(source.text(), "<p>Read <a href=x>our <b>new</b> tips</a> today");

    // This replaces what the editor copied by plain text as from another program. Pasted into the
    // preview, it must look the same there: "<" and "&" are escaped, the line break becomes
    // "<br>", and the one at the end is dropped.
    QApplication::clipboard()->setText("The <title> tag\nAnn & Ben\n");
    source.moveCursor(QTextCursor::End);
    QTest::keySequence(&preview, QKeySequence::Paste);
    EXPECT_EQ(source.text(), "<p>Read <a href=x>our <b>new</b> tips</a> todayThe &lt;title&gt; tag<br>\nAnn &amp; Ben") << "as it reads elsewhere";
    // These three characters are "<p>", copied in the source view. They have to arrive as a tag
    // and not as "&lt;p&gt;", unlike the same characters from elsewhere.
    source.select(0, 3);
    source.copy();
    source.moveCursor(QTextCursor::End);
    QTest::keySequence(&preview, QKeySequence::Paste);
    EXPECT_TRUE(source.text().endsWith("Ben<p>")) << "the page's own source";

    // Where the tags between two pieces are left out, a blank has to keep the pieces apart, or
    // "Tea" and "8.50" would run together. A table that lies wholly within the choice stays a
    // table, while the one around it, chosen in part, is dropped.
    const std::pair<QString, QString> parts[] = {{"<h3>[Tea</h3><p>8.50]</p>", "Tea 8.50"},
        {"<table><tr><td>[Tea</td><td>Japan</td><td>8.50]</td></tr></table>", "Tea Japan 8.50"},
        {"<table><tr><td>[Tea<table><tr><td>Japan</td></tr></table></td></tr></table>8.50]", "Tea<table><tr><td>Japan</td></tr></table> 8.50"}};
    for (const auto &[page, copied] : parts) {
        source.setSource(page);
        // Here the brackets stay in the page, unlike with Part, so the choice begins one behind
        // the opening bracket and ends at the closing one.
        source.select(int(page.indexOf('[')) + 1, int(page.indexOf(']')));
        preview.RefreshPreview();
        QTest::keySequence(&preview, QKeySequence::Copy);
        EXPECT_TRUE(QApplication::clipboard()->mimeData()->html().endsWith('>' + copied)) << page;
    }
}

namespace {

// The fixture fills the editor as if pages had been selected and reads back what would be written.
// Each test gets a new editor, but several calls of show() within one test go to the same one.
class Tags : public testing::Test
{
protected:
    // Each page hands over every tag. One that is missing in its map comes as an empty value, so
    // show({{}}) stands for one page without tags. The first page is recognised by its address in
    // the list and flagged for the editor, which compares the following ones with it. The markers
    // are updated once all values are in.
    void show(const QList<QMap<MetaTag, QString>> &pages)
    {
        for (const auto &page : pages) {
            for (int tag = 0; tag < MetaTagCount; ++tag)
                editor.ShowTagValue(MetaTag(tag), page.value(MetaTag(tag)), &page == &pages.front(), false);
        }
        editor.UpdateTemplateMarkers();
    }
    // Searches both panels for an object of this type and name, and gives null if neither has it.
    // The tests use the result unchecked, so a misspelt name ends in a crash rather than in a
    // failed comparison.
    template<class Control> Control *control(const char *name)
    {
        Control *found = editor.importantTags()->findChild<Control *>(name);
        return found ? found : editor.optionalTags()->findChild<Control *>(name);
    }
    // Gives the tag as it would be written, "deleted" for a change with an empty tag, and "none"
    // if there is no change of this name. This keeps a removed tag apart from an untouched one.
    QString change(const char *name) const
    {
        for (const TagChange &change : editor.changes()) {
            if (change.name == name)
                return change.tag.isEmpty() ? "deleted" : change.tag;
        }
        return "none";
    }
    MetaEditor editor;
};

// The former locale is kept by a member that is initialised before the constructor's body runs: a
// default-constructed QLocale is the default of that moment. The destructor puts it back, so that
// later tests do not run in a foreign locale.
struct Abroad : testing::WithParamInterface<std::pair<const char *, const char *>> // the user's locale, and what he types
{
    Abroad() { QLocale::setDefault(QLocale(QLatin1StringView(GetParam().first))); }
    ~Abroad() { QLocale::setDefault(former); }
    const QLocale former;
};
// Abroad has to come first among the bases. It is built before Tags, so the editor and its widgets
// are created in the foreign locale, and destroyed after it, so the locale changes back when the
// editor is gone.
class TagsAbroad : public Abroad, public Tags {};
// The three texts name the same day, 5 January 2031, in the order and with the signs usual there:
// the American one begins with the month, the Swedish one with the year.
INSTANTIATE_TEST_SUITE_P(, TagsAbroad, testing::Values(std::pair("de", "5.1.2031"), std::pair("en_US", "1/5/2031"), std::pair("sv", "2031-01-05")));

} // namespace

TEST_F(Tags, BecomeChangesWhenTheyAreEdited)
{
    show({{}});
    // The order of the rows matters, since the fields keep their contents. The address "next.htm"
    // first gives a delay of 0, and the later rows change only the delay and keep the address.
    // Emptying the address deletes the tag although a delay is still entered. Further rules are
    // that "2,5 sec" is read as 2.5, digits of another script as ordinary ones, and that an
    // existing "&amp;" and server code are not escaped again.
    const struct { const char *control, *text, *name, *expected; } cases[] = {
        {"edTitle", "Black & White", "Title", "<title>Black &amp; White</title>"},
        {"edTitle", "Tea & <?= $a[\"b\"] ?>", "Title", "<title>Tea &amp; <?= $a[\"b\"] ?></title>"},
        {"edAuthor", "A &amp; B \"C\"", "Author", "<meta name=\"Author\" content=\"A &amp; B &quot;C&quot;\">"},
        {"edRevisit_After", "7", "Revisit-After", "<meta http-equiv=\"Revisit-After\" content=\"7 days\">"},
        {"edRevisit_After", "7 days ", "Revisit-After", "<meta http-equiv=\"Revisit-After\" content=\"7 days\">"},
        {"edRevisit_After", "۱۴", "Revisit-After", "<meta http-equiv=\"Revisit-After\" content=\"14 days\">"},
        {"edRefresh1", "next.htm", "Refresh", "<meta http-equiv=\"Refresh\" content=\"0;url=next.htm\">"},
        {"edRefresh2", "5", "Refresh", "<meta http-equiv=\"Refresh\" content=\"5;url=next.htm\">"},
        {"edRefresh2", "2,5 sec", "Refresh", "<meta http-equiv=\"Refresh\" content=\"2.5;url=next.htm\">"},
        {"edRefresh2", "۱۰", "Refresh", "<meta http-equiv=\"Refresh\" content=\"10;url=next.htm\">"},
        {"edRefresh2", "0", "Refresh", "<meta http-equiv=\"Refresh\" content=\"0;url=next.htm\">"},
        {"edRefresh1", "www.tea.test/new", "Refresh", "<meta http-equiv=\"Refresh\" content=\"0;url=http://www.tea.test/new\">"},
        {"edRefresh1", "", "Refresh", "deleted"},
        {"edAuthor", "", "Author", "deleted"},
    };
    for (const auto &c : cases) {
        control<QLineEdit>(c.control)->setText(c.text);
        EXPECT_EQ(change(c.name), c.expected) << c.control << ' ' << c.text;
    }
    control<QComboBox>("edLanguage")->setCurrentText("German (Germany) [de]");
    EXPECT_EQ(change("Language"), "<meta name=\"Language\" content=\"de\">");
    control<QComboBox>("edCharset")->setEditText("UTF-8");
    EXPECT_EQ(change("Content-Type"), "<meta http-equiv=\"Content-Type\" content=\"text/html; charset=UTF-8\">");
    // Deleting the character set must not remove the whole tag, because the media type in it
    // remains valid.
    control<QAbstractButton>("btnDelCharset")->click();
    EXPECT_EQ(change("Content-Type"), "<meta http-equiv=\"Content-Type\" content=\"text/html\">");
}

TEST_F(Tags, OfSeveralPagesShowWhatTheyShare)
{
    // The title differs, and Robots exists in the first page only, which counts as a difference
    // too. Both fields stay empty and say so in the placeholder. The common Refresh value is split
    // into its delay and address even without "url=".
    show({{{Title, "A"}, {Robots, "all"}, {Language, "de"}, {Refresh, "5; next.htm"}},
        {{Title, "B"}, {Language, "de"}, {Refresh, "5; next.htm"}}});
    EXPECT_EQ(control<QLineEdit>("edTitle")->text(), "");
    EXPECT_EQ(control<QLineEdit>("edTitle")->placeholderText(), "<This tag is not the same in selected pages>");
    EXPECT_EQ(control<QComboBox>("edRobots")->placeholderText(), "<This tag is not the same in selected pages>");
    EXPECT_EQ(control<QComboBox>("edLanguage")->currentText(), "German (Germany) [de]");
    EXPECT_EQ(control<QLineEdit>("edRefresh1")->text(), "next.htm");
    EXPECT_EQ(control<QLineEdit>("edRefresh2")->text(), "5");
    EXPECT_TRUE(editor.changes().empty()) << "nobody has typed anything";

    // The field is already empty, yet the button has to produce a deletion for the pages that do
    // have the tag. The title, which differs as well, must stay untouched.
    control<QAbstractButton>("btnDelRobots")->click();
    EXPECT_EQ(change("Robots"), "deleted");
    EXPECT_EQ(change("Title"), "none");
}

TEST_F(Tags, AreReadInAnyCase)
{
    show({{{ContentType, "TEXT/HTML; CHARSET=KOI8-R"}, {RevisitAfter, "7 Days"}}});
    EXPECT_EQ(control<QComboBox>("edCharset")->currentText(), "KOI8-R");
    EXPECT_EQ(control<QLineEdit>("edRevisit_After")->text(), "7");
}

TEST_F(Tags, TakeTheDateOfExpiryAsItIsTyped)
{
    show({{{Expires, "Wed, 02 Jun 2027 10:20:30 GMT"}}});
    editor.optionalTags()->show();
    editor.optionalTags()->activateWindow();
    // The second row builds on the first: the hour changes to 08 while the 17th stays. The weekday
    // has to follow the day, from Wednesday the 2nd to Thursday the 17th.
    const struct { const char *control, *digits, *expected; } cases[] = {
        {"edExpiresDate", "17", "Thu, 17 Jun 2027 10:20:30 GMT"}, {"edExpiresTime", "08", "Thu, 17 Jun 2027 08:20:30 GMT"}};
    for (const auto &c : cases) {
        auto line = control<QWidget>(c.control)->findChild<QLineEdit *>();
        // Eight pixels from the left edge the click lands in the first section, the day or the
        // hour, so that the two digits typed next replace just this part.
        QTest::mouseClick(line, Qt::LeftButton, {}, QPoint(8, line->height() / 2));
        QTest::keyClicks(line, c.digits);
        EXPECT_EQ(change("Expires"), "<meta http-equiv=\"Expires\" content=\"" + QString(c.expected) + "\">");
    }

    show({{}});
    auto date = control<QDateEdit>("edExpiresDate");
    control<QLineEdit>("edExpires")->setFocus();
    // Without an earlier date the missing parts are taken from today, and the 17th exists in every
    // month.
    QTest::keyClicks(date, "17");
    const QDate today = QDate::currentDate();
    EXPECT_EQ(date->date(), QDate(today.year(), today.month(), 17)) << "there was none";
}

TEST_F(Tags, TakeADateOfExpiryWhereThereWasNone)
{
    editor.optionalTags()->show();
    editor.optionalTags()->activateWindow();
    // Moving the focus from field to field takes effect only in the active window, and the date
    // field depends on it.
    ASSERT_TRUE(QTest::qWaitForWindowActive(editor.optionalTags()));
    show({{}});
    control<QLineEdit>("edExpires")->setFocus();
    QTest::keyClicks(control<QDateEdit>("edExpiresDate"), "5 Jan 2031");
    // Leaving the field completes the entry. The day then counts from midnight, and its weekday is
    // added.
    control<QLineEdit>("edAuthor")->setFocus();
    EXPECT_EQ(change("Expires"), "<meta http-equiv=\"Expires\" content=\"Sun, 5 Jan 2031 00:00:00 GMT\">");
}

// The user types in the manner of his country, but the tag must have the same English wording in
// each locale, as HTTP dates do not follow the user's language.
TEST_P(TagsAbroad, TakeADateOfExpiryAsItIsTypedThere)
{
    editor.optionalTags()->show();
    editor.optionalTags()->activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(editor.optionalTags()));
    show({{}});
    control<QLineEdit>("edExpires")->setFocus();
    QTest::keyClicks(control<QDateEdit>("edExpiresDate"), GetParam().second);
    control<QLineEdit>("edAuthor")->setFocus();
    EXPECT_EQ(change("Expires"), "<meta http-equiv=\"Expires\" content=\"Sun, 5 Jan 2031 00:00:00 GMT\">");
}

TEST_F(Tags, KeepAnExpiryInSightThatNamesNoDayToChoose)
{
    editor.optionalTags()->show();
    editor.optionalTags()->activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(editor.optionalTags()));
    // These values name no day that could be offered for editing: an empty one, a bare number and
    // the beginning of the Unix epoch. The text field must keep them visible when it is entered
    // and left, and merely looking at them must not produce a change.
    for (const char *value : {"", "0", "Thu, 01 Jan 1970 00:00:00 GMT"}) {
        show({{{Expires, value}}});
        auto text = control<QLineEdit>("edExpires");
        EXPECT_TRUE(text->isVisible()) << value;
        text->setFocus();
        EXPECT_TRUE(control<QDateEdit>("edExpiresDate")->isVisible()) << value;
        control<QLineEdit>("edAuthor")->setFocus();
        EXPECT_TRUE(text->isVisible()) << value;
        EXPECT_EQ(text->text(), value);
        EXPECT_EQ(change("Expires"), "none");
    }
}

TEST(ExpiryDates, AreReadAndWrittenAsHttpDoes)
{
    const QString text = "Tue, 5 Jan 2010 10:00:00 GMT";
    // The expected QDateTime names no time zone and is thus local time. In a zone other than GMT
    // the two are equal only if the parser keeps 10:00 as it is written, without converting it.
    EXPECT_EQ(ParseExpiresDate(text), QDateTime({2010, 1, 5}, {10, 0}));
    EXPECT_EQ(FormatExpiresDate(ParseExpiresDate(text)), text);
    // The older form with a full weekday, hyphens and a year of two digits has to give the same
    // moment, with 10 read as 2010.
    EXPECT_EQ(ParseExpiresDate("Tuesday, 05-Jan-10 10:00:00 GMT"), QDateTime({2010, 1, 5}, {10, 0}));
    EXPECT_FALSE(ParseExpiresDate("0").isValid());
}
