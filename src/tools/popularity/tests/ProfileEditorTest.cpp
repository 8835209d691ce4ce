/*
 * Drives the profile editor and the links window through their dialogs and checks what reaches the
 * project database. A handler for a modal dialog is registered before the click or call that opens
 * it, and handlers nest where one dialog opens another. The helpers tick an engine, paste
 * addresses, or open the editor on a stored profile; the tests then compare stored phrases,
 * profiles and counts with what was entered. Most of them start from a fresh LinksProject, so no
 * test relies on the order in which the tests run.
 */
#include "Crawlcommon/ScannerConsts.h"
#include "JXSEPhrases/uPhraseFrame.h"
#include "LinksWindow.h"
#include "Pickframe/Pickframe.h"
#include "Refcore/Counts.h"
#include "Refcore/Garbage.h"
#include "Refprofile/PhraseLists.h"
#include "WebServer.h"
#include "shoot.h"
#include <QClipboard>
#include <QMessageBox>

using namespace JXSECmn;
using namespace Refcore;
using testing::ElementsAre;
using testing::UnorderedElementsAre;
using zqStSkinTree::TTree;

namespace {

constexpr auto Ok = QDialogButtonBox::Ok, Cancel = QDialogButtonBox::Cancel;

// The dynamic cast asks each child widget for the list interface, so neither the object name nor
// the concrete class of a list has to be known here. SetChecked gets the id as text in a list of
// one.
void checkEngine(QDialog &editor, int engine)
{
    for (QWidget *each : editor.findChildren<QWidget *>()) {
        if (const auto list = dynamic_cast<Pickframe::IPickframe *>(each))
            list->SetChecked({QString::number(engine)});
    }
}

// Replaces the contents of the clipboard. The callback runs after the paste but before OK, which
// is the moment to register a handler for a dialog that OK itself opens, such as the one about
// wrong addresses.
void pasteLines(QDialog &editor, const QString &lines, const std::function<void()> &then = [] {})
{
    // The handler is registered before the click at the end, and copies the lines and the callback
    // so that it holds no references to the parameters.
    inDialog("Pages", [=](QDialog &dialog) {
        QApplication::clipboard()->setText(lines);
        control<QPlainTextEdit>(dialog, "MultiEdit").paste();
        then();
        press(dialog, Ok);
    });
    control<QPushButton>(editor, "btnKeyAdd").click();
}

QStringList names(const TDescriptions &phrases)
{
    QStringList texts;
    std::ranges::transform(phrases, std::back_inserter(texts), &TDescription::Name);
    return texts;
}

// Opens the editor on the first profile of the analysis, or on an unsaved one named "Mine" if
// there is none. The result is empty when nothing was saved, for example after OK without a
// change, so callers can test it like a bool.
std::optional<int> edit(LinksProject &shop, TScanCode analysis, const std::function<void(QDialog &)> &act)
{
    const TTextProfile stored = shop.profiles(analysis).value(0, {.Name = "Mine"});
    inDialog("Profile manager", act);
    return Refprofile::CreateRefprofile({.Analysis = analysis, .ProjectGlobalId = shop.site->GetId(), .ProjectUrl = shop.url,
                                         .Profile = {stored.Id, stored.Name, Crawlcommon::CommaText(stored.Lines)}});
}

TEST(ProfileEditor, KeepsPagesAsPathsBelowTheProject)
{
    // An empty expectation means that the entry is refused. Host and project directory match
    // without regard to case, scheme or a leading www, but the rest keeps its case:
    // a.test/Shop/A.html below /shop/ gives /A.html. The directory has to end at a slash, hence
    // /shopping is refused. A trailing slash goes from a path but not from a query. Tracking
    // parameters are dropped, and ref only when it names a site: ref=blog24.test goes, ref=A12
    // stays.
    const struct { const char *project, *entered, *expected; } cases[] = {
        {"http://a.test/", "https://A.test/dir/a.html#top", "/dir/a.html"},
        {"http://a.test/", "a.test/Dir/", "/Dir"},
        {"http://a.test/", "https://www.a.test/a.html", "/a.html"},
        {"http://www.a.test/", "a.test/a.html", "/a.html"},
        {"http://a.test/", "a.test", "/"},
        {"http://a.test", "http://a.test/?p=a/", "/?p=a/"},
        {"http://a.test/", "/product.html", "/product.html"},
        {"http://a.test/", "product.html", ""},
        {"http://a.test/", "http://b.test/x", ""},
        {"http://a.test/", "ftp://a.test/x", ""},
        {"http://a.test/shop/", "a.test/shop/a.html", "/a.html"},
        {"http://a.test/shop", "a.test/shop/a.html", "/a.html"},
        {"http://a.test/shop/", "a.test/Shop", "/"},
        {"http://a.test/shop/", "a.test/Shop/A.html", "/A.html"},
        {"http://a.test/shop/", "/shop/a.html", "/a.html"},
        {"http://a.test/shop/", "/a.html", "/a.html"},
        {"http://a.test/shop", "a.test/shopping/a.html", ""},
        {"http://a.test/shop/", "a.test/blog/a.html", ""},
        {"http://a.test/%C3%A9t%C3%A9/", "http://a.test/été/x", "/x"},
        {"http://a.test/%C3%A9t%C3%A9/", "http://a.test/%c3%a9t%c3%a9/x", "/x"},
        {"http://a.test/", "https://www.a.test/a?id=1&utm_source=letter&utm_medium=x&ref=blog24.test", "/a?id=1"},
        {"http://a.test/", "/a?fbclid=Iw1&ref=A12", "/a?ref=A12"}};
    for (const auto &c : cases)
        EXPECT_EQ(Refprofile::NormalizePage(c.project, c.entered), c.expected) << c.project << ' ' << c.entered;
    EXPECT_EQ(Refprofile::NormalizePage("http://a.test/", u'/' + QString(300, u'x')), "") << "it would be stored cut";
    // The escapes alone take 300 characters, but decoded they are 50 letters, so the length has to
    // be judged after decoding. %26 must stay escaped: as a plain ampersand it would begin another
    // parameter.
    const QString title(50, u'ч');
    EXPECT_EQ(Refprofile::NormalizePage("http://a.test/", "http://a.test/" + QString("%D1%87").repeated(50) + "/?a=1%262"), u'/' + title + "/?a=1%262");
}

TEST(ProfileEditor, ConfigureMakesTheFirstProfileOnceItIsComplete)
{
    LinksProject shop;
    const LinksWindow tool(shop.url, scanMySite);
    EXPECT_TRUE(tool.message().contains("Count the links to your site"));
    shoot(*tool.window, "links-first");
    // Cancelling must leave no half-made profile behind, so the next click begins with Profile1
    // again.
    answer("Profile manager", Cancel);
    tool.click("StartStopTBXButton");
    EXPECT_TRUE(shop.profiles(scanMySite).isEmpty());

    inDialog("Profile manager - Profile1", [&](QDialog &editor) {
        checkEngine(editor, LinkEngines::Alpha);
        shoot(editor, "links-engines");
        // An engine alone does not make a profile complete: OK brings this warning and the editor
        // stays open for the pages.
        inDialog("Warning", [](QDialog &box) {
            EXPECT_TRUE(static_cast<QMessageBox &>(box).text().contains("No web pages checked!"));
            box.accept();
        });
        press(editor, Ok);
        // Of the five lines the blank one is skipped, the foreign one is reported and the second
        // /teas is a duplicate. What follows the tab is no part of the address. /Teas and /teas
        // differ in case and both stay, which makes the two pages in the label below.
        pasteLines(editor, shop.url + "Teas/\tAll teas\n/teas\n \nhttp://other.test/x\n/teas", [] {
            inDialog("Incorrect URL entered", [](QDialog &errors) {
                EXPECT_EQ(control<QPlainTextEdit>(errors, "ErrorsEdit").toPlainText(), "http://other.test/x");
                shoot(errors, "links-errors");
                press(errors, Ok);
            });
        });
        EXPECT_EQ(control<QLabel>(editor, "lblConfig").text(), "Search Engines - 1, Web pages - 2.");
        shoot(editor, "links-pages");
        // Answering No keeps the editor open with its entries; otherwise the OK after it would
        // have nothing to save.
        answer("Confirmation", QDialogButtonBox::No);
        editor.reject(); // by Escape, say
        press(editor, Ok);
    });
    tool.click("StartStopTBXButton");
    tool.waitUntilIdle();
    // The project's own pages include the root besides the two entered, while the table shows just
    // the pages of the profile.
    EXPECT_THAT(names(shop.phrases(ptOwnPage)), ElementsAre("/", "/Teas", "/teas"));
    EXPECT_THAT(tool.rows(), UnorderedElementsAre("/Teas|Not scanned", "/teas|Not scanned"));
    EXPECT_EQ(tool.control<QAbstractButton>("StartStopTBXButton").text(), "Start");

    const auto before = shop.profiles(scanMySite);
    EXPECT_FALSE(edit(shop, scanMySite, [](QDialog &editor) { press(editor, Ok); }));
    EXPECT_EQ(shop.profiles(scanMySite), before);
}

TEST(ProfileEditor, GoesOnWithAProjectThatHasMovedMeanwhile)
{
    LinksProject shop;
    const LinksWindow tool(shop.url, scanMySite);
    // The window has to know the site before the move, so that the click below works with an
    // address that is out of date by then.
    tool.window->SetProject(shop.site);
    RememberSite(shop.site->GetId(), shop.url);
    moveProject(shop.site->GetId(), "https://moved.test/");
    EXPECT_EQ(DezariProjectId("https://moved.test/"), shop.id) << "a task looks for it";
    answer("Profile manager", Cancel);
    tool.click("StartStopTBXButton");
    EXPECT_EQ(doCheckProject(shop.fib, "Dezari_" + shop.url, false), 0) << "a new project, without pages and competitors";
}

TEST(ProfileEditor, DeletesACompetitorWithItsHistoryAndKeepsDescriptionsOnImport)
{
    LinksProject shop;
    const int engine = LinkEngines::Alpha;
    TDescriptions rivals{{.Name = "a.test", .State = TDescription::New}, {.Name = "b.test", .Description = "Big rival", .State = TDescription::New}};
    db_SavePhrase(shop.fib, shop.store, ptLinkCompetitor, rivals);
    // Two profiles share the first competitor. The editor opens the first one, so the second shows
    // what a deletion does to profiles that are not being edited.
    shop.addProfile(scanCompetitors, {engine}, {rivals[0].Id});
    shop.addProfile(scanCompetitors, {engine}, {rivals[0].Id});
    for (const TDescription &rival : std::as_const(rivals))
        TLinkStore(QDate::currentDate()).StoreCount({engine, rival.Id}, 7);

    EXPECT_TRUE(edit(shop, scanCompetitors, [](QDialog &editor) {
        TTree &list = control<TTree>(control(editor, "CompPage"), "Tree");
        // Deleting acts on the focused node, here a.test.
        list.SetNodeFocused(list.Root()->shown()[0]);
        answer("Confirm", Ok);
        control<QPushButton>(editor, "btnKeyDelete").click();
        // The first address comes down to b.test, which is already stored with a description, and
        // so must not become a second entry. Port and directory of the other one are part of its
        // name.
        QApplication::clipboard()->setText("https://b.test/index.php?gclid=Cj0\nhttp://c.test:8080/Shop");
        answer("Website", Ok);
        control<QAction>(editor, "acPasteClipboard").trigger();
        press(editor, Ok);
    }));
    const TDescriptions stored = shop.phrases(ptLinkCompetitor);
    ASSERT_THAT(names(stored), ElementsAre("b.test", "c.test:8080/Shop"));
    EXPECT_EQ(stored[0].Description, "Big rival");
    EXPECT_NE(GetProfileParam(shop.profiles(scanCompetitors)[1].Lines, "Date"), "") << "the dashboard would keep its figures";
    EXPECT_EQ(GetProfileParam(shop.profiles(scanCompetitors)[0].Lines, "URLsChecked"), LinksProject::list({stored[0].Id, stored[1].Id}));
    const TLinkCounts counts({.SeIds = {engine}, .PhraseIds = {rivals[0].Id, rivals[1].Id}});
    // -1 means that no count is stored: the history went with the competitor, while the 7 of
    // b.test is still there.
    EXPECT_EQ(counts.Last({engine, rivals[0].Id}).Count, -1);
    EXPECT_EQ(counts.Last({engine, rivals[1].Id}).Count, 7);
}

TEST(ProfileEditor, StoresOnlyValidMasks)
{
    LinksProject shop;
    shop.addProfile(scanLinkingPages, {LinkEngines::Alpha}, shop.addPhrases(ptOwnPage, {"/"}));
    edit(shop, scanLinkingPages, [](QDialog &editor) {
        EXPECT_FALSE(editor.findChild<QWidget *>("cbAlexaRank")) << "nobody can be asked for it";
        // Two masks on a line, a whole address and an unclosed bracket. Each follows a valid mask,
        // so a single bad line has to be enough to keep the editor open.
        for (const char *wrong : {"a.test, b.test", "http://a.test/", "[a-.test"}) {
            control<QPlainTextEdit>(editor, "ScanEdit").setPlainText(QString("*.spam.test\n") + wrong);
            press(editor, Ok);
            ASSERT_TRUE(editor.isVisible()) << wrong;
        }
        shoot(editor, "links-rules");
        auto &domains = control<QPlainTextEdit>(editor, "ScanEdit");
        domains.selectAll();
        // Neither the empty line nor the invisible direction marks around the second mask may
        // reach the stored filter, where the marks would keep it from matching.
        QGuiApplication::clipboard()->setText(u"*.spam.test\n\n\u200Fforum.*\u200F"_qs); // as copied among Hebrew words
        domains.paste();
        press(editor, Ok);
    });
    EXPECT_THAT(ReadScanRecord(scanLinkingPages, shop.id, shop.url, shop.profiles(scanLinkingPages)[0].Lines).DomainFilter, ElementsAre("*.spam.test", "forum.*"));
}

TEST(ProfileEditor, ListsThePagesThatACrawlFinds)
{
    WebServer server;
    const auto page = [&](const QByteArray &path, const QByteArray &body) { server.set(path, {.lines = {"Content-Type: text/html"}, .body = body}); };
    // Four links leave the start page: two lead to pages within /shop/, one to a page the server
    // does not have and one out of the project. With the start page itself that leaves three to
    // list.
    page("/shop/", "<a href=green.html>1</a><a href='list?p=2'>2</a><a href=gone.html>3</a><a href=/blog.html>4</a>");
    page("/shop/green.html", "<a href=./>home</a>");
    page("/shop/list?p=2", "<a href=green.html>again</a>");
    page("/blog.html", "outside the project");
    LinksProject shop(server.url("/shop/"));
    edit(shop, scanMySite, [](QDialog &editor) {
        checkEngine(editor, LinkEngines::Alpha);
        answer("Add pages by scanning links", Ok);
        QTimer user; // the crawl waits inside the dialog, so nothing here may wait for it
        QObject::connect(&user, &QTimer::timeout, [] {
            const auto dialog = qobject_cast<QDialog *>(QApplication::activeModalWidget());
            const auto lines = dialog ? dialog->findChild<QPlainTextEdit *>("MultiEdit") : nullptr;
            // OK is pressed once the field is enabled and holds the three expected lines; an
            // earlier press could take an incomplete list. When the dialog has closed, later ticks
            // find no such field and do nothing.
            if (lines && lines->isEnabled() && lines->blockCount() >= 3)
                press(*dialog, Ok);
        });
        user.start(5);
        // The timer has to be running by now, because trigger returns only when the crawl dialog
        // has been closed.
        LinksWindow::entry(control(editor, "btnKeyImport").findChild<QMenu *>(), "My site")->trigger();
        press(editor, Ok);
    });
    EXPECT_THAT(names(shop.phrases(ptOwnPage)), UnorderedElementsAre("/", "/green.html", "/list?p=2"));
}

} // namespace
