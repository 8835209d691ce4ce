/*
 * Checks the HTML view, the page layout below it, printing and the print preview. View tests send
 * events to spots that at() finds by laying out the same HTML again. Page tests lay a page out at
 * a fixed width, then read its words, breaks or pixels; printing tests write PDF files into
 * temporary folders and count sheets. Tests that change resource limits, the environment or
 * platform::longestPatience reset them before they end, since later tests run in the same process.
 */
#include "WebServer.h"
#include "modal.h"
#include "painted.h"
#include "print.h"
#include "jxaddctl/JXHtmlViewUnit.h"
#include "platform/objects/Exception.h"
#include "platform/system/Files.h"
#include "platform/system/Responds.h"
#include "zqHtmlPreview/HtmlPage.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqHtmlPreview/HtmlViewerPreview.h"
#include "zqHtmlPreview/PrintPreviewForm.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkins/uSkinManager.h"
#include "zqVaxoUtils/OwnFiles.h"
#include <QDir>
#include <QElapsedTimer>
#include <QLineEdit>
#include <QPainter>
#include <QPicture>
#include <QPrintDialog>
#include <QPrinter>
#include <QPrintPreviewWidget>
#include <QProgressDialog>
#include <QScrollBar>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <csignal>
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/stat.h>

using namespace zqHtmlPreview;

namespace {

// The middle of a word on the screen.
QPoint at(const HtmlView &view, const QString &word)
{
    // Repeats the view's layout at the viewport's width, so the rectangles agree with what is
    // shown. The view needs its content and size before this is called.
    HtmlPage page(view.html(), {view.folder()});
    page.layOut(view.viewport()->width());
    for (const HtmlPage::Word &each : page.words()) {
        // The first word with this text wins. Rectangles are in page coordinates, so the scroll
        // position is taken off.
        if (each.text == word)
            return each.rect.center() - QPoint(0, view.verticalScrollBar()->value());
    }
    ADD_FAILURE() << "no word " << word.toStdString();
    return {};
}

class HtmlViews : public testing::Test
{
protected:
    HtmlViews()
    {
        // A fixed small size makes wrapping, scrolling and the corner pixel at (299, 99)
        // predictable.
        view.resize(300, 100);
        view.show();
    }
    void click(const QString &word) { QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, at(view, word)); }

    QStringList followed;
    // Declared after the list that its handler fills, so the view is destroyed first.
    HtmlView view{[this](const QString &address) { followed += address; }};
};

TEST_F(HtmlViews, LinksReachTheHandlerAsWritten)
{
    // The entity in the address is decoded to "&", but "%20" reaches the handler unchanged. "See"
    // is plain text, so clicking it adds nothing.
    view.setHtml("<p>See <a href='action://HostForm/Open?A=1&amp;b=%20'><b>here</b></a> or <a href='Page 2.htm'>there</a>.");
    click("See");
    click("here");
    click("there");
    EXPECT_EQ(followed, QStringList({"action://HostForm/Open?A=1&b=%20", "Page 2.htm"}));

    followed.clear();
    view.setFocus();
    // The first Tab goes to "here" and the second to "there", which the accessible description
    // then names and Return follows.
    QTest::keyClick(&view, Qt::Key_Tab);
    QTest::keyClick(&view, Qt::Key_Tab);
    EXPECT_EQ(view.accessibleDescription(), "there");
    QTest::keyClick(&view, Qt::Key_Return);
    EXPECT_EQ(followed, QStringList({"Page 2.htm"}));
}

TEST_F(HtmlViews, TellWhereALinkToTheWebLeads)
{
    view.setHtml("<p><a href='https://a.test/?x=%3Cb&amp;y=1'>web</a> <a href='action://HostForm/Open'>command</a> text");
    // The tip is rich text, so "&" is escaped in it. The web link comes first; the empty tips
    // after it also show that the old one is cleared.
    for (const auto &[word, tip] : {std::pair("web", "<span>https://a.test/?x=%3Cb&amp;y=1</span>"), {"command", ""}, {"text", ""}}) {
        QTest::mouseMove(view.viewport(), at(view, word));
        EXPECT_EQ(view.viewport()->toolTip(), tip) << word;
    }
}

TEST_F(HtmlViews, ShowWhetherTheyHaveTheFocus)
{
    QLineEdit other(&view);
    other.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&view));
    // The view comes at both ends of the list, so losing the focus to the field and getting it
    // back both have to repaint something.
    for (QWidget *next : std::initializer_list<QWidget *>{&view, &other, &view})
        EXPECT_FALSE(painted(*view.viewport(), [next] { next->setFocus(); }).isEmpty());
}

TEST_F(HtmlViews, LinksWithinThePageScroll)
{
    // The target lies below 500 px of filling, and as much follows it, so the page can scroll far
    // enough to bring it up. The handler isn't asked about an address within the page.
    view.setHtml("<a href='#end'>down</a><p style='height: 500px'>x</p><p id='end'>End</p><p style='height: 500px'>x</p>");
    click("down");
    EXPECT_GT(view.verticalScrollBar()->value(), 400);
    EXPECT_TRUE(followed.isEmpty());
}

TEST_F(HtmlViews, TextIsSelectedAndCopiedInReadingOrder)
{
    view.setHtml("<p>One two</p><table><tr><td>a</td><td>b</td></tr><tr><td>33.3&nbsp;%</td></tr></table><div style='display:none'>no</div>");
    view.selectAll();
    // Cells are joined by tabs and rows by line breaks, and the hidden part is left out.
    EXPECT_EQ(view.selectedText(), "One two\na\tb\n33.3 %");
    QTest::mousePress(view.viewport(), Qt::LeftButton, {}, {1, 1});
    // The drag ends 30 px right of the middle of "two", past its end, so that the whole word is
    // included.
    QTest::mouseMove(view.viewport(), at(view, "two") + QPoint(30, 0));
    QTest::mouseRelease(view.viewport(), Qt::LeftButton, {}, at(view, "two") + QPoint(30, 0));
    EXPECT_EQ(view.selectedText(), "One two");

    view.resize(300, 400);
    const QString sentence = QString("green tea ").repeated(20).trimmed(), address = "http://a.test/" + QString("green-tea/").repeated(20);
    // The newline put into the sentence is mere white space, and <wbr> only allows a break.
    // Neither may show up in the copied text, while <br>, rows and the lines of <pre> do break it.
    view.setHtml("<table><tr><td>1<td>" + QString(sentence).replace(" tea", "\ntea") + " <b>" + sentence + "</b><br>x<tr><td>2<td>"
                 + QString(address).replace("/", "/<wbr>") + "</table><pre>a\nb</pre>");
    view.selectAll();
    EXPECT_EQ(view.selectedText(), "1\t" + sentence + ' ' + sentence + "\nx\n2\t" + address + "\na\nb") << "lines that break for want of room stay one";

    // With break-after: avoid, a <br> is copied as a space, which keeps a figure and its caption
    // on one line of the cell.
    view.setHtml("<style>br { break-after: avoid }</style><table><tr><td><b>0</b><br>Important<td><b>15</b><br>In order</table>");
    view.selectAll();
    EXPECT_EQ(view.selectedText(), "0 Important\t15 In order") << "each figure with its own caption";

    view.resize(2000, 400);
    view.setHtml("<p>" + QString("green ").repeated(60) + "<p>Tea for two, and for each of the others, too");
    QTest::mouseDClick(view.viewport(), Qt::LeftButton, {}, at(view, "Tea"));
    EXPECT_EQ(view.selectedText(), "Tea");
    // At 2000 px the paragraph fits on far fewer lines than at 300, so the page is laid out anew.
    // A selection kept by position could then cover other text, and is dropped.
    view.resize(300, 400);
    EXPECT_EQ(view.selectedText(), "") << "rather than another word";
}

TEST_F(HtmlViews, PagesUseFilesOfTheirFolderAndTheInterfaceStyle)
{
    QTemporaryDir folder;
    QImage red(8, 8, QImage::Format_RGB32);
    red.fill(Qt::red);
    red.save(folder.filePath("a b.png"));
    platform::writeFile(folder.filePath("page.css"), "body { margin: 0; background-color: lime }");
    // The byte 0xCF is the letter П in windows-1251, so the selected text shows whether the
    // charset of the meta tag was obeyed. The picture is addressed with "%20" but its file name
    // has a space.
    platform::writeFile(folder.filePath("page.htm"),
        "<meta http-equiv='Content-Type' content='text/html; charset=windows-1251'><link rel=stylesheet href=page.css><img src='a%20b.png'><i>\xCF</i>"
        "<link rel=stylesheet href='%zuz_UI_css_style_file%'>");
    view.LoadFromFile(folder.filePath("page.htm"));
    // The placeholder for the interface style has to be replaced while loading, in whatever case
    // it is written.
    EXPECT_FALSE(view.html().contains("%zuz", Qt::CaseInsensitive));
    const QImage shown = view.viewport()->grab().toImage();
    // The far corner holds no content, so it shows the background that page.css sets.
    EXPECT_EQ(shown.pixelColor(299, 99), QColor(Qt::green));
    view.selectAll();
    EXPECT_EQ(view.selectedText(), QString(u'П'));
    EXPECT_THROW(view.LoadFromFile("missing.htm"), Exception);

    // This viewer doesn't throw when a file is missing but shows a page that names it.
    jxaddctl::TJXHTMLViewer tolerant;
    tolerant.JXLoadFromFile("missing.htm");
    EXPECT_THAT(tolerant.html().toStdString(), testing::HasSubstr("missing.htm"));
}

TEST(HtmlPages, OfStrangersGetAtNoFilesAndAreLaidOutInTime)
{
    QTemporaryDir folder;
    QImage(8, 8, QImage::Format_RGB32).save(folder.filePath("a.png"));
    platform::writeFile(folder.filePath("a.svg"), "<svg xmlns='http://www.w3.org/2000/svg' width='8' height='8'/>");
    // Opening a pipe without a writer blocks, so the test would hang if the page tried to read
    // this "picture".
    ASSERT_EQ(mkfifo(qPrintable(folder.filePath("endless.png")), 0600), 0);
    const QString place = QUrl::fromLocalFile(folder.path()).toString() + '/', picture = "<img src='%1'>";
    // Each sheet imports a.css and its own address with ".css" added. The second gives a new
    // address at each level, a.css.css and so on, so remembering the sheets already loaded
    // wouldn't end the chain.
    const auto web = [](const QString &address) -> QByteArray {
        if (address.endsWith("comment"))
            return "\n/* a";
        return address.endsWith(".css") ? "@import 'http://a.test/a.css'; @import '" + address.toUtf8() + ".css'; p { color: red }" : "";
    };
    // The last field is the number of words expected, where a loaded picture counts as one. The
    // first cases allow a site's copy its own picture, but not a pipe or SVG, nor local files to a
    // page from the web. The others grow out of hand if done naively: measuring each of 40 nested
    // tables twice would take 2^40 passes, and a cell spanning 10,000,000 columns and rows can't
    // be stored slot by slot. Unfinished comments and styles must not swallow the text before
    // them.
    const struct { const char *what; QString html, folder; int words; } cases[] = {
        {"a site's copy", picture.arg("a.png"), folder.path(), 1},
        {"a device", picture.arg("endless.png"), folder.path(), 0},
        {"SVG", picture.arg("a.svg"), folder.path(), 0},
        {"a page's file", picture.arg(place + "a.png"), "http://a.test/", 0},
        {"a page with a local base", "<base href='" + place + "'>" + picture.arg("a.png"), "http://a.test/", 0},
        {"sheets that import themselves", "<link rel=stylesheet href=a.css><p>x", "http://a.test/", 1},
        {"nested tables", QString("<table><tr><td>").repeated(40) + 'x', "http://a.test/", 1},
        {"nested boxes", QString("<div style='display: inline-block'><div style='float: left'>").repeated(40) + 'x', "http://a.test/", 1},
        {"a page that is a cell", "<html style='display: table-cell !important'><style>* { display: table-row !important }</style><p>x", "http://a.test/", 1},
        {"unclosed tags", QString("<font><blockquote>").repeated(1000) + "x", "http://a.test/", 1},
        {"a list whose entries aren't closed", "<style>*::after { content: '' }</style>" + QString("<div><b>x</b>").repeated(150), "http://a.test/", 150},
        {"open formats", QString("<font size=1><p><font size=2><p><b><p><i><p>").repeated(500) + "x", "http://a.test/", 1},
        {"floating boxes, of which a notice tells", "<style>* { float: left; display: table }</style>" + QString("<span>x y").repeated(200), "http://a.test/", 24},
        {"hidden parts", "x<svg/>x<svg><text>no</text></svg><template><template>no</template>no</template>x<svg>", "http://a.test/", 3},
        {"hidden parts without an end", QString("<select>").repeated(60'000) + "x", "http://a.test/", 1},
        {"a comment that somebody is typing", "<p>x<style>\n/* a", "http://a.test/", 1},
        {"the same below a tag with an angle bracket", "<p>x<style media=\"(width > 600px)\">\n/* a", "http://a.test/", 1},
        {"a page below a <style> that somebody is typing", "<p>x<style>" + QString("<b>y</b> ").repeated(100'000) + "{}", "http://a.test/", 1},
        {"the same after a quote", "<p>x<style media=\"</style><p class=\"a\">" + QString("<b>y</b> ").repeated(100'000) + "{}", "http://a.test/", 1},
        {"a media query that somebody is typing", "<p>x<style>@media screen and ( { p { color: red } }</style>", "http://a.test/", 1},
        {"variables that need themselves", "<style>:root{/**/--a:var(--a)} p{--b:var(--c);--c:calc(1px + var( --b ))}</style><p style='color:var(--a);width:var(--b)'>x", "http://a.test/", 1},
        {"a sheet with such a comment", "<link rel=stylesheet href=comment><p>x", "http://a.test/", 1},
        {"wide cells", "<table><tr>" + QString("<td colspan=10000000 rowspan=10000000>x").repeated(50), "http://a.test/", 50},
    };
    for (const auto &c : cases) {
        // The folder is a local path in some cases and a web address in others, which decides what
        // a page may load.
        HtmlPage page(c.html, {.folder = c.folder, .web = web, .isWebPage = true});
        page.layOut(400);
        EXPECT_EQ(page.words().size(), size_t(c.words)) << c.what;
    }
}

TEST(HtmlPages, ShowTheLogoOfAReportFromAnotherMachine)
{
    const QTemporaryDir folder;
    const QString logo = folder.filePath("logo.png");
    QImage(8, 8, QImage::Format_RGB32).save(logo);
    // The file has to be kept while it still exists. After its removal the page finds the picture
    // under the old address, and the picture counts as the one word.
    zqVaxoUtils::KeepReportFile(logo);
    ASSERT_TRUE(QFile::remove(logo));
    HtmlPage page("<img src='" + QUrl::fromLocalFile(logo).toString() + "'>", {folder.path()});
    page.layOut(400);
    EXPECT_EQ(page.words().size(), 1u);
}

QImage drawn(HtmlPage &page)
{
    // Leaves the page laid out at 100 px, so callers can use the word rectangles on the returned
    // picture. Places that the page doesn't paint stay white.
    page.layOut(100);
    QImage screen(100, 100, QImage::Format_RGB32);
    screen.fill(Qt::white);
    QPainter painter(&screen);
    page.draw(painter, screen.rect());
    return screen;
}

TEST(HtmlPages, DrawPicturesOfWhateverSizeIsAskedFor)
{
    QTemporaryDir folder;
    QImage red(8, 8, QImage::Format_RGB32);
    red.fill(Qt::red);
    red.save(folder.filePath("a.png"));
    // The background scaled in full would have 40 billion pixels, about 160 GB at four bytes each,
    // so only the visible part can be drawn. Without a margin, x = 2 lies within the picture that
    // is 4 px wide.
    for (const char *html : {"<img width=4 height=400000000 src=a.png>",
                             "<div style='height: 100px; background: url(a.png); background-size: 200000px 200000px'></div>"}) {
        HtmlPage page(QString("<body style='margin: 0'>") + html, {.folder = folder.path(), .isWebPage = true});
        const QImage screen = drawn(page);
        EXPECT_EQ(screen.pixelColor(2, 50), QColor(Qt::red)) << html;
    }
}

TEST(HtmlPages, AreSeenWithTheColorsOfToday)
{
    // A color that isn't understood, is missing or is fully transparent leaves the page white. The
    // gradient ends in black at the right edge, yet green is expected there: its first color
    // stands for the whole.
    const struct { const char *style; QColor background; } cases[] = {
        {":root { --page: 0 0% 100% } body { background-color: hsl(var(--page)) }", Qt::white},
        {"body { background-color: hsl(120, 100%, 50%) }", Qt::green},
        {"body { background: rgb(0 255 0 / 100%) }", Qt::green},
        {"body { background: linear-gradient(90deg, hsl(120deg 100% 50%), #000) }", Qt::green},
        {"body { background:#0000 }", Qt::white},
        {"/* below <body> */ body { background: #0f0 }", Qt::green},
        {"body { background: #0f0 none repeat scroll 0 0 }", Qt::green},
        {"body { background: #0f0 url(missing.jpg) center / cover !important }", Qt::green},
        {"body { background-color: #00ff00ff; }", Qt::green},
        {"body { background-color: oklch(1 0 0) }", Qt::white},
        {"body { background-color: var(--missing) }", Qt::white},
        {"body { background-color: initial }", Qt::white},
        {"p { color: rgb(17 24 39 / var(--opacity, 1)) }", Qt::white},
        {"p { color: rgba(13, 110, 253, var(--opacity, 1)) }", Qt::white},
        {"p { color: transparent }", Qt::white},
    };
    for (const auto &c : cases) {
        HtmlPage page(QString("<style>%1</style><p>Tea").arg(c.style), {.folder = {}, .isWebPage = true});
        const QImage screen = drawn(page);
        // The short word at the left doesn't reach x = 98, so this pixel is pure background.
        EXPECT_EQ(screen.pixelColor(98, 20), c.background) << c.style;
        ASSERT_EQ(page.words().size(), 1u);
        // The word's area must differ from the same area filled with the background, or the text
        // can't be seen. This holds for transparent text too.
        QImage empty = screen.copy(page.words()[0].rect);
        const QImage word = empty;
        empty.fill(c.background);
        EXPECT_NE(word, empty) << c.style;
    }
}

TEST(HtmlPages, AreSeenWithoutTheirScripts)
{
    // Without scripts a curtain would stay up and a title would stay hidden. The white texts need
    // a dark ground, either the one the page meant or some other way to stand out.
    const std::pair<const char *, const char *> cases[] = {
        {"a curtain until all is loaded", "<div style='position: fixed; top: 0; left: 0; width: 100%; height: 100%; background: #fff'></div><p>Tea"},
        {"on a cover", "<div style='display: flex; position: relative; min-height: 50px; color: #fff'><span style='position: absolute; top: 0; left: 0; right: 0; "
            "bottom: 0; background: #000'></span><p style='position: relative'>Tea</p></div>"},
        {"white on a gradient of variables", "<style>div { --stops: var(--a), var(--b); background-image: linear-gradient(90deg, var(--stops)); color: #fff }</style><div>Tea</div>"},
        {"white on a color whose class has an escaped name", "<style>.bg-\\[\\#036\\] { background: #036 }</style><div class='bg-[#036]' style='color: #fff'>Tea</div>"},
        {"white on a black picture", "<div style='background-image: url(data:image/gif,%47%49%46%38%39%61%01%00%01%00%80%00%00%00%00%00%00%00%00%21%F9%04%00%00%00%00%00%2C%00%00%00%00%01%00%01%00%00%02%02%44%01%00%3B); color: #fff'>Tea</div>"},
        {"white below a dark part that is cut off", "<div style='height: 20px; overflow: hidden'><div style='height: 90px; background: #000'></div></div><p style='color: #fff'>Tea"},
        {"a title that will fade in", "<style>.elementor-invisible { visibility: hidden }</style><h1 class=elementor-invisible>Tea</h1>"},
    };
    for (const auto &[what, html] : cases) {
        HtmlPage page(html, {.folder = {}, .isWebPage = true});
        const QImage screen = drawn(page);
        ASSERT_FALSE(page.words().empty()) << what;
        QImage empty = screen.copy(page.words().back().rect);
        const QImage word = empty;
        // The background differs from case to case, so the corner of the word's area stands for
        // it. An area of one color would mean that no letter is visible.
        empty.fill(word.pixelColor(0, 0));
        EXPECT_NE(word, empty) << what;
    }
}

TEST(HtmlPages, BreakBetweenLines)
{
    HtmlPage page(QString("<p>word</p>").repeated(60), {});
    page.layOut(400);
    const auto breaks = page.pageBreaks(310);
    ASSERT_GT(breaks.size(), 3u);
    // A break at y cuts a word if the word starts above y and reaches y or beyond. A word whose
    // top is exactly at the break belongs to the next page.
    for (const HtmlPage::Word &word : page.words())
        for (const int at : breaks)
            EXPECT_FALSE(word.rect.top() < at && word.rect.bottom() >= at) << at;
}

TEST(HtmlPages, EndWithoutABlankSheet)
{
    for (const char *last : {"<div style='margin-top: 40px; padding-top: 12px; border-top: 1px solid red'></div>", "<p style='margin-top: 40px'>word</p>"}) {
        HtmlPage page(QString("<p>word</p>").repeated(10) + last, {});
        // The sheet is 30 px shorter than the page. The empty box with its margin and padding may
        // be cut off there, which leaves one page, or two breaks: start and end. A last word must
        // not be lost, so it gets a second page and a third break.
        const int height = page.layOut(400).height() - 30;
        const auto breaks = page.pageBreaks(height);
        EXPECT_EQ(breaks.size(), QString(last).contains("word") ? 3u : 2u) << last;
        EXPECT_LE(breaks[1], height) << last;
    }
}

TEST(HtmlPages, LinesAndTableHeadsStandBelowEachOther)
{
    HtmlPage page("a<br>b<table><thead><tr><th>c</th><th>d</th></tr></thead><tr><td>e</td><td>f</td></tr></table>", {});
    page.layOut(400);
    // Keyed by text, so each word in this page has to be different.
    QMap<QString, QRect> at;
    for (const HtmlPage::Word &word : page.words())
        at[word.text] = word.rect;
    EXPECT_GE(at["b"].top(), at["a"].bottom());
    EXPECT_EQ(at["c"].top(), at["d"].top());
    EXPECT_GE(at["d"].left(), at["c"].right());
    EXPECT_GE(at["e"].top(), at["c"].bottom());
}

TEST(HtmlPages, ColumnsShareTheSpareWidth)
{
    HtmlPage page("<table style='width: 100%'><tr><td>a</td><td>b</td><td>c</td></tr></table>", {});
    // Of 616 px the usual body margin takes 8 on each side. The remaining 600 give 200 a column,
    // and the tolerance covers spacing and padding.
    page.layOut(616);
    QList<int> at;
    for (const HtmlPage::Word &word : page.words())
        at += word.rect.left();
    ASSERT_EQ(at.size(), 3);
    EXPECT_NEAR(at[1] - at[0], 200, 10);
    EXPECT_NEAR(at[2] - at[1], 200, 10);
}

TEST(HtmlPages, CutNoRowAndRepeatTheCaptions)
{
    const QString rows = QString("<tr><td>a<br>b</td><td><table><tr><td>c</td></tr></table></td></tr>").repeated(41);
    for (const char *look : {"border=1 cellpadding=6 style='border-collapse: collapse'", "border=1", ""}) {
        HtmlPage page(QString("<table %1><thead><tr><th>d</th><th>e</th></tr></thead>%2</table><p>f</p>").arg(look, rows), {});
        page.layOut(400);
        constexpr int height = 300;
        const std::vector<int> breaks = page.pageBreaks(height);
        ASSERT_GT(breaks.size(), 4u);
        // Leaves out the first and last break, the start and end of the page, where no captions
        // are repeated.
        for (size_t i = 1; i + 1 < breaks.size(); ++i) {
            const QRect captions = page.captionsAt(breaks[i], height);
            // The first word below a break has to be the "a" that opens a row. Finding "b" or "c"
            // there would mean that a row was cut.
            const auto next = std::ranges::find_if(page.words(), [&](const auto &word) { return word.rect.top() >= breaks[i]; });
            EXPECT_EQ(next->text, "a") << look;
            EXPECT_TRUE(captions.contains(page.words().front().rect)) << look;
            // Repeated captions take room from the sheet, so rows and captions together have to
            // fit. A page followed by another must also be over half full; the last one need only
            // hold something.
            EXPECT_LE(breaks[i + 1] - breaks[i] + captions.height(), height) << look;
            EXPECT_GT(breaks[i + 1] - breaks[i], i + 2 < breaks.size() ? height / 2 : 0) << look;
        }
        EXPECT_TRUE(page.captionsAt(0, height).isNull() && page.captionsAt(breaks.back(), height).isNull()) << look;
    }
}

TEST(HtmlPages, PutHebrewWordsFromRightToLeft)
{
    HtmlPage page("<p>see אופני טיולים, 2026 שלום 7 now</p>", {});
    page.layOut(600);
    QStringList seen;
    std::vector<HtmlPage::Word> words = page.words();
    std::erase_if(words, [](const auto &word) { return word.text.trimmed().isEmpty(); });
    // Sorting by the left edge gives the order seen on screen. In this left-to-right sentence the
    // Hebrew stretch runs backwards, and the 7 at its end lands at its left, right after "see".
    std::sort(words.begin(), words.end(), [](const auto &a, const auto &b) { return a.rect.left() < b.rect.left(); });
    for (const auto &word : words)
        seen += word.text;
    EXPECT_EQ(seen, (QStringList{"see", "7", "שלום", "2026", "טיולים,", "אופני", "now"}));

    // The comma of "A, A" stands left of the first word. One before a single word stays there, as the "/" of an address, also on paper.
    for (const char *text : {"אא, אא", ",אא"}) {
        // The painter's own direction must not change the result, so both are tried.
        for (const Qt::LayoutDirection direction : {Qt::LeftToRight, Qt::LayoutDirectionAuto}) {
            HtmlPage line(QString("<p style='font-size: 40px'>") + text, {});
            line.layOut(600);
            const HtmlPage::Word &word = line.words().front();
            QImage image(600, 200, QImage::Format_Grayscale8);
            image.fill(Qt::white);
            QPainter painter(&image);
            painter.setLayoutDirection(direction);
            line.draw(painter, image.rect());
            // One byte is one pixel in this format, so the x coordinates of the word index the
            // line directly.
            const uchar *below = image.constScanLine(word.rect.top() + QFontMetrics(word.font).ascent() + 3); // where only the comma reaches
            const auto isInked = [&](int from, int to) { return std::any_of(below + from, below + to, [](uchar grey) { return grey < 128; }); };
            EXPECT_TRUE(isInked(word.rect.left(), word.rect.center().x())) << text << direction;
            EXPECT_FALSE(isInked(word.rect.center().x(), word.rect.right())) << text << direction;
        }
    }

    HtmlPage highlighted("<p style='font-size: 40px'><b style='background-color: #ff0'>אא</b> בב גג <b style='background-color: #ff0'>דד tea</b>", {});
    highlighted.layOut(600);
    QImage image(600, 200, QImage::Format_RGB32);
    image.fill(Qt::white);
    QPainter painter(&image);
    highlighted.draw(painter, image.rect());
    QString marked;
    for (const HtmlPage::Word &word : highlighted.words()) {
        // Sampled near the lower edge, beside the letters. The words come in logical order, so the
        // marked ones read "אא", "דד tea", and "בב גג" stays out although the stretch is reversed
        // on screen.
        if (image.pixelColor(word.rect.center().x(), word.rect.bottom() - 3) == QColor(Qt::yellow))
            marked += word.text;
    }
    EXPECT_EQ(marked, "אאדד tea");

    // The print preview keeps its pages as pictures.
    HtmlPage brackets("<p style='font-size: 40px'>אא (בב)", {});
    brackets.layOut(600);
    const auto inked = [&](bool asPicture) {
        QImage shown(600, 200, QImage::Format_Grayscale8);
        shown.fill(Qt::white);
        QPicture picture;
        QPainter direct(&shown), kept(&picture);
        brackets.draw(asPicture ? kept : direct, shown.rect());
        // A picture is complete once its painter has ended, so this has to come before it is
        // replayed. When the page was drawn directly the picture is empty and adds nothing.
        kept.end();
        direct.drawPicture(0, 0, picture);
        return shown;
    };
    const QImage direct = inked(false), kept = inked(true);
    int others = 0;
    // Replaying may smooth edges differently. Only differences above 160 of 255 count, as from ink
    // in another place, such as a bracket turned the wrong way.
    for (qsizetype i = 0; i < direct.sizeInBytes(); ++i)
        others += std::abs(direct.constBits()[i] - kept.constBits()[i]) > 160;
    EXPECT_LT(others, 20);
}

TEST(HtmlPages, AreCutIntoPagesThatLookTheSame)
{
    // Combines what is hard to cut: a list marker, cells of different line height with borders and
    // background, and a box that hides the part of its content beyond 30 px.
    const QString piece = "<ul><li>one <b>two</b></ul><table border=1 bgcolor=#ddeeff><tr><td>a<br>b<td style='font-size: 30px'>c</table>"
                          "<div style='overflow: hidden; height: 30px; background: red'>d<br>e<br>f</div>";
    HtmlPage page("<body bgcolor=#ffffcc>" + piece.repeated(6), {});
    page.layOut(200);
    const std::vector<int> breaks = page.pageBreaks(110);
    const auto pages = page.pages(breaks);
    ASSERT_GT(pages.size(), 5u);
    for (size_t i = 0; i < pages.size(); ++i) {
        // There is one break more than there are pages, so breaks[i + 1] exists for the last page
        // too.
        const QRect part(0, breaks[i], 200, breaks[i + 1] - breaks[i]);
        for (const HtmlPage::Word &word : page.words())
            EXPECT_FALSE(word.rect.top() < part.top() && word.rect.bottom() >= part.top()) << word.text.toStdString();
        const auto picture = [&](const HtmlPage::Drawing &draw) {
            QImage image(part.size(), QImage::Format_RGB32);
            image.fill(Qt::white);
            QPainter painter(&image);
            // Moves the part's top to the top of the image and clips to it, so a page drawn on its
            // own can be compared pixel by pixel with the same strip of the whole.
            painter.translate(-part.topLeft());
            painter.setClipRect(part);
            draw(painter);
            return image;
        };
        EXPECT_TRUE(picture(pages[i]) == picture([&](QPainter &painter) { page.draw(painter, part); })) << i;
    }
}

TEST(HtmlPages, EndWithoutAHeading)
{
    // A heading, and a row marked break-after: avoid, need something after them on the same page.
    HtmlPage page(QString("<h2>Heading</h2><table><tr><th>Column<tr><td>cell<br>more<tr style='break-after: avoid'><td>Group<tr><td>cell</table><p>text</p>").repeated(20), {});
    page.layOut(200);
    // Steps of 7 px shift the breaks through the repeated block, so that they would fall behind
    // headings and "Group" rows at some heights.
    for (int height = 150; height < 250; height += 7) {
        for (const int end : page.pageBreaks(height)) {
            const auto next = std::ranges::find_if(page.words(), [end](const auto &word) { return word.rect.top() >= end; });
            // The first break has no word before it and the last none after it, so neither can
            // separate a heading from its text.
            const bool isWithin = next != page.words().begin() && next != page.words().end();
            EXPECT_FALSE(isWithin && (std::prev(next)->isHeading || std::prev(next)->text == "Group")) << height;
        }
    }
    // When headings alone follow each other, the rule can't be kept. Sheets of a quarter of the
    // height need at least four pages, or five breaks; under eight shows that the pages are still
    // filled.
    HtmlPage list(QString("<h2>Heading</h2>").repeated(100), {});
    const int all = list.layOut(200).height();
    EXPECT_LT(list.pageBreaks(all / 4).size(), 8u) << "not a page for each";
}

TEST(HtmlPages, ArePrinted)
{
    QTemporaryDir folder;
    QPrinter printer(QPrinter::HighResolution);
    printer.setOutputFileName(folder.filePath("out.pdf"));
    HtmlPage page("<table width=1500><tr><td>left</td><td align=right>right</td></tr></table>" + QString("<p>word</p>").repeated(90), {});
    // By default the 1500 px wide table makes the whole page shrink. At scale 1 it keeps its size
    // and takes more sheets.
    const int shrunk = PrintHtml(printer, page, {.footer = true}), full = PrintHtml(printer, page, {.scale = 1});
    EXPECT_GT(shrunk, 1);
    EXPECT_GT(full, shrunk);
    EXPECT_EQ(CountPages(printer, page, {.footer = true}), shrunk);
    EXPECT_GT(QFileInfo(folder.filePath("out.pdf")).size(), 5000);

    int last = 0;
    // Called with the page's number before it is printed; false stops the job. Page 1 gives 1 < 2
    // and goes on, page 2 stops, so 2 is the last number seen.
    PrintHtml(printer, page, {.before = [&](int page, int) { return (last = page) < 2; }});
    EXPECT_EQ(last, 2);

    QImage picture(40, 20, QImage::Format_RGB32);
    picture.fill(Qt::red);
    ASSERT_TRUE(picture.save(folder.filePath("a.png")));
    HtmlPage withPicture("<p>above</p><img src='a.png'>", {folder.path()});
    PrintHtml(printer, withPicture);
    QFile paper(folder.filePath("out.pdf"));
    ASSERT_TRUE(paper.open(QIODevice::ReadOnly));
    const QByteArray drawn = paper.readAll();
    // Looks for PDF objects in the raw file: the picture has to be embedded as an image, not
    // painted as a pattern.
    EXPECT_TRUE(drawn.contains("/Subtype /Image"));
    EXPECT_FALSE(drawn.contains("/PatternType")) << "a pattern begins at the wrong place";

    QList<int> printed;
    printer.setPageRanges(QPageRanges::fromString("1,3"));
    printer.setPageOrder(QPrinter::LastPageFirst);
    printer.setCopyCount(2);
    // Pages 1 and 3, last first, in two copies make 3, 1, 3, 1. The total passed has to be those
    // four sheets, or the callback returns false and the list ends after one entry.
    PrintHtml(printer, page, {.scale = 1, .before = [&](int page, int sheets) { return printed << page, sheets == 4; }});
    EXPECT_EQ(printed, (QList{3, 1, 3, 1}));
}

TEST(HtmlPages, GoOnBesideTheSheetWhenTheyAreTooWide)
{
    QTemporaryDir folder;
    QPrinter printer(QPrinter::HighResolution);
    printer.setOutputFileName(folder.filePath("out.pdf"));
    // No-break spaces keep the cells from wrapping, so 200 of them are too wide even for a
    // shrunken page and go on over further sheets.
    HtmlPage page("<h1>Snippets</h1><table border=1><tr>" + QString("<td>tea from the mountains</td>").replace(' ', "&nbsp;").repeated(200) + "</table>", {});
    const int sheets = PrintHtml(printer, page);
    EXPECT_GT(sheets, 5);
    EXPECT_EQ(CountPages(printer, page), sheets);
    const std::vector<int> breaks = page.columnBreaks(1000);
    // Both edges of a word have to lie between the same two column breaks, so the next break
    // beyond them is the same.
    for (const auto &word : page.words())
        EXPECT_EQ(std::ranges::upper_bound(breaks, word.rect.left()), std::ranges::upper_bound(breaks, word.rect.right())) << "is cut";
    // Such a word can't wrap. At these lengths it has to shrink onto one sheet rather than run on
    // to a second.
    for (int letters = 100; letters < 200; ++letters) {
        HtmlPage line(QString(letters, 'm'), {});
        EXPECT_EQ(CountPages(printer, line), 1) << letters << " letters fit when they are printed smaller";
    }
    const QSizeF paper = printer.pageLayout().fullRect(QPageLayout::Millimeter).size();
    // Left and right margins of half the width each leave no printable width. The count has to
    // stay bounded although nothing fits across.
    ASSERT_TRUE(printer.setPageMargins({paper.width() / 2, 0, paper.width() / 2, 0}, QPageLayout::Millimeter));
    EXPECT_LT(CountPages(printer, page, {.scale = 1}), 1000) << "the margins leave nothing";
}

TEST(HtmlPages, FoldLongAddressesOnPaper)
{
    const QString name(100, 'x'), address = "https://a.test/?" + QString("name=value&").repeated(40) + name;
    // On paper the rule for screens doesn't apply, so the link is visible.
    HtmlPage page("<title>" + name + "</title><style>@media screen { a { display: none } }</style><a title='" + name + "'>" + address.toHtmlEscaped() + "</a>", {.folder = {}, .isPaper = true});
    EXPECT_LE(page.layOut(600).width(), 600);
    QString shown;
    for (const auto &word : page.words())
        shown += word.text;
    // Folding may not add or drop a character, so the pieces joined again give the exact address.
    // The title attribute must not appear among them.
    EXPECT_EQ(shown, address);
    EXPECT_EQ(page.title(), name);
}

TEST(HtmlPages, ProposeAPdfFileThatCanBeWritten)
{
    QPrinter printer(QPrinter::HighResolution);
    printer.setDocName("Compare to http://a.test/ on Google");
    QPrintDialog dialog(&printer);
    ProposePdf(dialog);
    // The colon and both slashes after "http" turn into three underscores and the slash after
    // "test" into one. Spaces and dots stay, and the file is placed in the home folder.
    EXPECT_EQ(dialog.findChild<QLineEdit *>("filename")->text(), QDir::home().filePath("Compare to http___a.test_ on Google.pdf"));
}

TEST(HtmlPages, ReplaceAPdfFileOnlyWhenWhole)
{
    QTemporaryDir folder;
    const QString file = folder.filePath("out.pdf");
    platform::writeFile(file, "last month's");
    QPrinter printer(QPrinter::HighResolution);
    printer.setOutputFileName(file);
    HtmlPage page(QString("<p>word</p>").repeated(200), {});
    // The callback prints first and then returns the flag; false means cancelled, which must leave
    // the old file in place.
    const auto print = [&](bool all = true) { PrintWhole(printer, [&] { return PrintHtml(printer, page), all; }); };
    rlimit usual;
    getrlimit(RLIMIT_FSIZE, &usual);
    // Lowers only the soft limit, so it can be raised again afterwards.
    const rlimit small{5000, usual.rlim_max}; // as good as a full disk
    // A write beyond the limit raises SIGXFSZ, which would end the process. Ignored, the write
    // fails with an error that can become an exception.
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    EXPECT_THROW(print(), Exception);
    setrlimit(RLIMIT_FSIZE, &usual);
    std::signal(SIGXFSZ, handler);
    print(false);
    // The old content has survived both the failed and the cancelled run.
    EXPECT_EQ(platform::readFile(file), "last month's") << "cancelled";
    print();
    EXPECT_EQ(platform::readFile(file).first(4), "%PDF");
}

TEST(HtmlPages, TooLongForPaperAreRefused)
{
    QTemporaryDir folder;
    // One byte more than 50 million. The constructor itself refuses the file, before a window is
    // shown.
    platform::writeFile(folder.filePath("a.htm"), QByteArray(50'000'001, ' '));
    EXPECT_THROW(TfmPrintPreview(folder.filePath("a.htm")), Exception);
}

TEST(HtmlPages, DontWaitForASilentPrintServer)
{
    WebServer server;
    // The server accepts requests but answers after an hour, far beyond the 300 ms of patience set
    // below.
    server.set("/", {.delay = std::chrono::hours(1)});
    QTemporaryDir folder;
    platform::writeFile(folder.filePath("a.htm"), "word");
    // Has to be set before the preview is constructed, since CUPS takes the server's address from
    // the environment.
    qputenv("CUPS_SERVER", "127.0.0.1:" + QByteArray::number(server.port()));
    platform::longestPatience = std::chrono::milliseconds(300);
    QElapsedTimer timer;
    timer.start();
    TfmPrintPreview(folder.filePath("a.htm"));
    // Far more than 300 ms, as several requests may each use up their time on a slow machine, but
    // far less than the hour.
    EXPECT_LT(timer.elapsed(), 20'000);
    platform::longestPatience = std::chrono::milliseconds::max();
    qunsetenv("CUPS_SERVER");
    EXPECT_NO_THROW(TfmPrintPreview(folder.filePath("a.htm")));
}

TEST(HtmlPages, LongReportsCanBeCancelledWhileTheyAreRead)
{
    QTemporaryDir folder;
    // 2000 rows of 1000 letters without a break keep the reading busy long enough for the progress
    // dialog to appear.
    platform::writeFile(folder.filePath("a.htm"), "<table>" + QByteArray("<tr><td>" + QByteArray(1000, 'x')).repeated(2000) + "</table>");
    QTimer timer;
    // Runs while the constructor below is still at work and tries again at each tick until the
    // dialog is there. Cancelling ends the constructor with Abort.
    timer.callOnTimeout([] {
        if (auto *progress = qobject_cast<QProgressDialog *>(QApplication::activeModalWidget()))
            progress->cancel();
    });
    timer.start(120); // not at once
    EXPECT_THROW(TfmPrintPreview(folder.filePath("a.htm")), Abort);
}

TEST(HtmlPages, ArePreviewedOnThePaperThatThePrintDialogChose)
{
    const QTemporaryDir folder;
    platform::writeFile(folder.filePath("a.htm"), QByteArray("<p>word</p>").repeated(200));
    TfmPrintPreview preview(folder.filePath("a.htm"));
    preview.show();
    auto &number = control<QLineEdit>(preview, "tbiCurrentPage");
    // The pages are made after show() returns, so the count is awaited before a number is typed.
    EXPECT_TRUE(QTest::qWaitFor([&] { return preview.GetPageCount() > 1; }));
    number.selectAll();
    QTest::keyClicks(&number, "99");
    EXPECT_EQ(preview.findChild<QPrintPreviewWidget *>()->currentPage(), preview.GetPageCount()) << "the last, as the number says";
    // Prepared before the dialog opens, as Print() below blocks until it is closed. It is in place
    // before Enter too, so a print started by Enter would leave a file for the next check to find.
    inDialog("Print", [&](QDialog &dialog) {
        // Changes the printer itself, not a field of the dialog; the preview has to take over the
        // new orientation.
        static_cast<QPrintDialog &>(dialog).printer()->setPageOrientation(QPageLayout::Landscape); // as its properties do
        control<QLineEdit>(dialog, "filename").setText(folder.filePath("a.pdf"));
        dialog.accept();
    });
    QTest::keyClick(&number, Qt::Key_Return);
    ASSERT_FALSE(QFile::exists(folder.filePath("a.pdf"))) << "Enter after a page's number prints nothing";
    preview.Print();
    EXPECT_TRUE(QTest::qWaitFor([&] { return preview.findChild<zqStSkinCtrls::ViewSwitch *>()->current() == 1; }));
}

TEST(HtmlPages, CanBePreviewedAfterCancel)
{
    QTemporaryDir folder;
    // 20,000 paragraphs take long enough that the progress dialog appears and can be cancelled.
    platform::writeFile(folder.filePath("a.htm"), QByteArray("<p>word</p>").repeated(20'000));
    TfmPrintPreview preview(folder.filePath("a.htm"));
    int canceled = 0;
    QTimer timer;
    timer.callOnTimeout([&] {
        if (auto *progress = qobject_cast<QProgressDialog *>(QApplication::activeModalWidget())) {
            ++canceled;
            progress->cancel();
        }
    });
    // An interval of zero fires on each pass of the event loop, which catches the dialog soon
    // after it opens.
    timer.start(0);
    preview.show();
    EXPECT_TRUE(QTest::qWaitFor([&] { return canceled > 0; }, 60'000));
    // Stopped before grab(), or a further attempt to make the pages would be cancelled as well and
    // the count would stay at zero.
    timer.stop();
    preview.grab();
    EXPECT_GT(preview.GetPageCount(), 0);
}

} // namespace
