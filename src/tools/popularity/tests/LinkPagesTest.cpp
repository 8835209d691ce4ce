// The tabs of linking pages, link texts and linking sites, on the three days of LinkShop.
#include "JXSEBaseDlg/ReportOutput.h"
#include "LinkShop.h"
#include "LinksWindow.h"
#include "Refcore/LinkViews.h"
#include "platform/system/Files.h"
#include "shoot.h"
#include "zqStSkinCtrls/Blocks.h"
#include <QClipboard>
#include <QGuiApplication>

using namespace JXSECmn;
using namespace Refcore;
using testing::ElementsAre, testing::HasSubstr, testing::Not;
using zqStSkinTree::TTree;

namespace {

// Numbers of the two engines, under which answers are stored and counts are looked up.
constexpr int Alpha = LinkShop::Alpha, Beta = LinkShop::Beta;
constexpr char unread[] = "Not read: The server answered: 503 Service Unavailable";

// Gives each test a LinkShop of its own. Some tests fill it with storeThreeDays, others store the
// few answers they need; the results are then read from a window's rows or, without a window,
// through viewOf.
struct LinkPages : testing::Test
{
    // Works on the window and on the history dialog alike, as both name their labels the same. "0
    // 0 0 1 1 1" therefore reads as one down, one added and one removed.
    static QString summary(const QWidget &window) // found, both ways, up, down, added, removed
    {
        QStringList counts;
        for (const char *kind : {"lblFound", "lblUpDn", "lblUp", "lblDn", "lblAdd", "lblDrop"})
            counts += control<QLabel>(window, kind).text();
        return counts.join(u' ');
    }
    // The rows may be read only after the window is idle again, because the click makes it build
    // another view.
    static QStringList view(const LinksWindow &tool, int number)
    {
        tool.control<zqStSkinCtrls::ViewSwitch>("Tab").button(number)->click();
        tool.waitUntilIdle();
        shoot(*tool.window, qPrintable(QString("links-view%1-%2").arg(tool.page().Setup().ReportKind).arg(number)));
        return tool.rows();
    }
    // Rows are counted among the shown nodes, so a filter or comparison shifts them. With child -1
    // the top row itself is chosen; the column matters where columns stand for competitors.
    static void focus(const LinksWindow &tool, int row, int child = -1, int column = 0)
    {
        TTree &tree = tool.page().View().Tree();
        const auto *node = tree.Root()->shown()[size_t(row)];
        tree.setCurrentIndex(tree.Items().index(child < 0 ? node : node->shown()[size_t(child)], column));
    }
    static QStringList rows(QDialog &dialog) { return LinksWindow::rows(control<TTree>(dialog, "Report")); }

    // Reads the stored days anew at each call, so a test can store another answer and call it
    // again to see what that one changes.
    TLinkView viewOf(TScanCode scan, int number, const QString &filter = {}, TComparison comparison = {}) const
    {
        const TDezariScanRecord record = shop.record(scan);
        return {std::make_shared<TLinks>(record, DatesCheck(ScanDays(record), comparison)), number, TFilterRec::FromData(scan, filter)};
    }

    const LinkShop shop;
};

TEST_F(LinkPages, CountThePagesOfEachSite)
{
    shop.storeThreeDays();
    const LinksWindow tool(shop.url, scanLinkingPages);
    // Leading blanks give the depth: own page, linking site, linking address. Then comes one cell
    // for Alpha and one for Beta, with empty cells at the end left off. So " a.test||1" is a site
    // that Beta alone has found for /green.
    EXPECT_THAT(tool.rows(), ElementsAre("/||Not scanned", " a.test|2", "  http://a.test/1|Found", "  http://a.test/2|No longer found", "  http://a.test/3|Found",
        " c.test|1", "  http://c.test/1|Found", " d.test|1", "  http://d.test/1|Added", "/green", " a.test||1", "  http://a.test/2||Found", " b.test|-",
        "  http://b.test/1|No longer found"));
    // Sites are counted here, not addresses: a.test goes down from 3 pages to 2, d.test is added
    // and b.test is removed.
    EXPECT_EQ(summary(tool.page()), "0 0 0 1 1 1") << "what Beta wasn't asked isn't lost, and its first answer isn't new";
    TTree &tree = tool.page().View().Tree();
    EXPECT_THAT(tree.Items().cell(*tree.Root()->shown()[0]->shown()[0], 1).toolTip.toStdString(),
                HasSubstr("No longer found:\n   http://a.test/2\nNo changes:\n   http://a.test/1\n   http://a.test/3"));
    shoot(*tool.window, "links-linking-pages");

    // Writes one group for each own page, its own sign first and then those of its sites. "+---
    // +--" is an open page with three closed sites, then an open page with two.
    const auto open = [&] {
        QStringList groups;
        for (const auto *page : tree.Root()->shown()) {
            groups += page->isOpen() ? "+" : "-";
            for (const auto *site : page->shown())
                groups.last() += site->isOpen() ? '+' : '-';
        }
        return groups.join(u' ').toStdString();
    };
    EXPECT_EQ(open(), "+--- +--");
    tree.Root()->shown()[0]->shown()[1]->setOpen(true);
    tree.Root()->shown()[1]->setOpen(false);
    // Building the report again must not fold the tree back to how it first stood: the second site
    // of "/" stays open and /green stays closed.
    tool.page().BuildReportFull();
    tool.waitUntilIdle();
    EXPECT_EQ(open(), "+-+- ---") << "as the reader has left them";
    shoot(*tool.window, "links-linking-pages-open");

    focus(tool, 0, 0);
    // The handler has to be in place before btnHistory is clicked, as that click opens the dialog.
    // It also has to close the dialog itself.
    inDialog("Pages linking to your site", [](QDialog &dialog) {
        EXPECT_THAT(rows(dialog), ElementsAre("/1|/|Found|Not scanned", "/2|/green||Found", "/3|/|Found|Not scanned"));
        shoot(dialog, "links-pages-details");
        // The one page of b.test is no longer found, so there is nothing to print for it.
        control<QComboBox>(dialog, "cbDomain").setCurrentText("b.test");
        EXPECT_FALSE(control(dialog, "PrintAction").isEnabled());
        dialog.reject();
    });
    tool.click("btnHistory");

    // Without a comparison nothing can be lost, so the row of b.test, which stood there just for
    // its lost page, has to go.
    tool.click("btnNone");
    tool.waitUntilIdle();
    EXPECT_THAT(tool.rows(), Not(testing::Contains(" b.test|-")));
    // The same last answers, measured from the first day instead of the previous answer, give one
    // site that went both ways, two added and two removed.
    const JXSEIntf::TChangeSummary sinceFirst = viewOf(scanLinkingPages, 0, {}, {.Mode = rcDate, .Day = LinkShop::Day1}).Summary;
    EXPECT_EQ(QList({sinceFirst.UpDown, sinceFirst.Added, sinceFirst.Removed}), QList({1, 2, 2}));

    TDezariScanRecord record = shop.record(scanLinkingPages);
    record.DomainFilter = {"www.b.test"};
    const TLinkView without(std::make_shared<TLinks>(record, DatesCheck(ScanDays(record), {.Mode = rcPrev})), 0, {});
    EXPECT_EQ(QList({without.Summary.Added, without.Summary.Removed}), QList({1, 0})) << "what the profile leaves out since then isn't lost";
}

TEST_F(LinkPages, MarkWhichCompetitorsASiteLinksTo)
{
    shop.storeThreeDays();
    const LinksWindow tool(shop.url, scanLinkingSites);
    // After the name comes the number of competitors linked to, then one cell for each competitor.
    // Page /2 has lost its link to the first and keeps that to the second, so it counts 1; a.test
    // as a whole reaches both, hence 2 in the summary.
    EXPECT_THAT(view(tool, rtDetail), ElementsAre("a.test", " /1|1|Found", " /2|1|No longer found|Found", " /3|1|Found", "b.test", "c.test", " /1|1|Found",
                                                  "d.test", " /1|1|Added"));
    EXPECT_THAT(view(tool, rtSummary), ElementsAre("a.test|2|Found|Found", "b.test|||No longer found", "c.test|1|Found", "d.test|1|Added"));
    // Cells are counted, not rows: Found stands twice for a.test and once for c.test, which makes
    // 3. The added one is of d.test, the removed one of b.test.
    EXPECT_EQ(summary(tool.page()), "3 0 0 0 1 1");
    const QByteArray printed = platform::readFile(JXSEBaseDlg::TReportFiles(*tool.window, tool.window->GetMainReportData()).WritePage());
    EXPECT_TRUE(printed.contains("Not scanned:</strong> Beta")) << "which may know more sites";

    inDialog("Link details for competition", [](QDialog &dialog) {
        EXPECT_THAT(rows(dialog), ElementsAre("/1|Found|Not scanned", "/3|Found|Not scanned")) << "without a chosen row, the first one's competitor";
        dialog.reject();
    });
    tool.click("btnHistory");

    // Column 3 belongs to the second competitor, so the dialog must open with that one, to which
    // /2 alone links. Choosing The Leaf in the dialog then brings back the rows of the first.
    focus(tool, 0, -1, 3);
    EXPECT_EQ(tool.page().View().OnGetURL(), "http://a.test");
    inDialog("Link details for competition", [](QDialog &dialog) {
        EXPECT_THAT(rows(dialog), ElementsAre("/2||Found"));
        control<QComboBox>(dialog, "boxCompetition").setCurrentText("The Leaf");
        EXPECT_THAT(rows(dialog), ElementsAre("/1|Found|Not scanned", "/3|Found|Not scanned"));
        shoot(dialog, "links-sites-details");
        dialog.reject();
    });
    tool.click("btnHistory");
}

TEST_F(LinkPages, ShowLinkTextsInFiveViews)
{
    shop.storeThreeDays();
    const LinksWindow tool(shop.url, scanLinkTexts);
    // The cells are word, link type, total, Alpha and Beta. "tea" has a total of 2, one from
    // Alpha's "Good tea" and one from Beta's "tea shop". "Tea" keeps a row of its own, since case
    // and link type both set words apart.
    EXPECT_THAT(view(tool, rtSummaryByKeyword), ElementsAre("<script>|text|1|1|Not scanned", "=1+1|text|1|1|Not scanned", "banner|image|-|-|Not scanned", "Good|text|1|1|Not scanned",
        "shop|text|1|-|1", "Tea|image|-|-|Not scanned", "tea|text|2|1|1"));
    // A history follows one whole link text, and a row of this view is a single word.
    EXPECT_FALSE(LinksWindow::entry(&tool.page().View().Menu(), "Text history")->isEnabled());
    EXPECT_THAT(view(tool, rtByReferrer), ElementsAre("a.test", " http://a.test/1|text|Good tea|/|Found|Not scanned",
        " http://a.test/1|image|<no link text>|/|Found|Not scanned", " http://a.test/2|text|tea shop|/|Removed|Not scanned", " http://a.test/2|text|tea shop|/green||Found",
        " http://a.test/3|text|=1+1|/|Added|Not scanned", " http://a.test/3|text|Good tea|/|Removed|Not scanned", "b.test",
        " http://b.test/1|image|Tea banner|/green|Removed", "c.test", QString(" http://c.test/1|<not detected>|%1|/|Found|Not scanned").arg(unread),
        "d.test", " http://d.test/1|<not detected>|<no link>|/|Added|Not scanned"));
    // Of the four cells that read Found, the unread page of c.test is left out, which makes 3. Of
    // the two that read Added, d.test's page without a link is left out, which makes 1.
    EXPECT_EQ(summary(tool.page()), "3 0 0 0 1 3") << "the link of the page that can't be read isn't lost, and a page without one adds none";
    // The first eight rows are "/" and its seven links, so mid(8) begins at /green.
    EXPECT_THAT(view(tool, rtByPage).mid(8), ElementsAre("/green", " http://a.test/2|text|tea shop||Found", " http://b.test/1|image|Tea banner|Removed"));
    EXPECT_THAT(view(tool, rtByPhrase).join(u'\n').toStdString(),
                HasSubstr("\nGood tea\n text|/|http://a.test/1|Found|Not scanned\n text|/|http://a.test/3|Removed|Not scanned\n"));
    // The page of c.test stands here twice: under the note that it wasn't read, and under
    // <script>, its last known text, which is why no link row above shows <script>.
    EXPECT_THAT(view(tool, rtSummaryByPhrase), ElementsAre("<no link>|<not detected>|1|1|Not scanned", "=1+1|text|1|1|Not scanned",
        "Tea banner|image|-|-|Not scanned", "<no link text>|image|1|1|Not scanned", "<script>|text|1|1|Not scanned", "Good tea|text|1|1|Not scanned",
        "tea shop|text|1|-|1", QString("%1|<not detected>|1|1|Not scanned").arg(unread))) << "the page that can't be read counts with its last known text";
    // Row 5 of this view is "Good tea"; column 2 holds its total and column 3 Alpha's count.
    const auto hint = [&tree = tool.page().View().Tree()](int column) { return tree.Items().cell(*tree.Root()->shown()[5], column).toolTip; };
    // Alpha had "Good tea" on /1 and /3 of a.test before, hence the 2, and now has it on /1 alone.
    EXPECT_THAT(hint(3).toStdString(), testing::AllOf(HasSubstr("Previous scan"), HasSubstr(": 2\n")));
    EXPECT_THAT(hint(2).toStdString(), Not(HasSubstr("Previous scan"))) << "Beta was asked for other pages then";

    focus(tool, 5);
    inDialog("Keyword theme analysis", [](QDialog &dialog) {
        // The dialog writes dates in the style of the system, so the expected ones are formed by
        // the same locale instead of being spelled out.
        const auto march = [](int day) { return QLocale().toString(QDate(2026, 3, day), QLocale::ShortFormat); };
        // The total counts a page once even if both engines know it: on 9 March Alpha has 2 and
        // Beta 1, yet the total is 2. On the last day Beta's cell is missing, which is not the
        // same as a count of none.
        EXPECT_THAT(rows(dialog), ElementsAre(QString(march(2) + "|1|1|1"), QString(march(9) + "|2|2|1"), QString(march(16) + "|1|1")));
        // Alpha's counts of 1, 2 and 1 make one rise and one fall.
        EXPECT_EQ(summary(dialog), "0 0 1 1 0 0") << "Beta's page wasn't asked for on the last day";
        shoot(dialog, "links-text-history");
        control<QComboBox>(dialog, "TextComboBox").setCurrentText("<no link>");
        control<QComboBox>(dialog, "LinkTypeComboBox").setCurrentText("<not detected>");
        EXPECT_EQ(rows(dialog).last(), QString(march(16) + "|1|1|-"));
        dialog.reject();
    });
    tool.click("btnHistory");
    // Column 4 is Beta's, where many rows have no answer. Such a row must not come first in either
    // direction, or it would push the real numbers out of sight.
    for (const auto order : {zqStSkinTree::stASC, zqStSkinTree::stDesc}) {
        tool.page().View().Tree().Sort(4, order);
        EXPECT_THAT(tool.rows().first().toStdString(), Not(HasSubstr("Not scanned")));
    }
}

TEST_F(LinkPages, PartTheWordsOfThaiLinkTexts)
{
    // Thai puts no blanks between words, so the first text has to come apart into three, two of
    // them from one unbroken run. The second is parted at its blanks alone: "tea-shop," keeps its
    // hyphen and comma. Together that makes six rows.
    TLinkStore(LinkShop::Day2).StoreLinks({Alpha, shop.home}, {{"http://a.test/1", ltText, "ชาเขียว ดี"}, {"http://a.test/2", ltText, "緑茶 tea-shop, 12"}});
    const LinksWindow tool(shop.url, scanLinkTexts);
    QStringList words;
    for (const QString &row : view(tool, rtSummaryByKeyword))
        words += row.section('|', 0, 0);
    EXPECT_THAT(words, testing::UnorderedElementsAre("12", "tea-shop,", "ชา", "ดี", "เขียว", "緑茶"));
}

TEST_F(LinkPages, LoseNothingThatNobodyHasLookedFor)
{
    const TLinkStore before(LinkShop::Day1), last(LinkShop::Day2);
    for (const int engine : {Alpha, Beta})
        before.StorePages(scanLinkingSites, {engine, shop.leaf}, {"http://a.test/1"});
    // Alpha's empty answer alone loses nothing, because Beta has found the page too and hasn't
    // answered since. Once Beta's answer is empty as well, the page counts as removed.
    last.StorePages(scanLinkingSites, {Alpha, shop.leaf}, {});
    EXPECT_EQ(viewOf(scanLinkingSites, rtSummary).Summary.Removed, 0);
    last.StorePages(scanLinkingSites, {Beta, shop.leaf}, {});
    EXPECT_EQ(viewOf(scanLinkingSites, rtSummary).Summary.Removed, 1);

    // The two pages change places: the first can be read on the second day only, the other on the
    // first day only. Neither may count as a link added or removed, so Found is 1 for the text
    // that is now read and the other two are 0.
    before.StoreLinks({Alpha, shop.home}, {{"http://a.test/1", ltUnread, "Timeout"}, {"http://a.test/2", ltText, "Tea"}});
    last.StoreLinks({Alpha, shop.home}, {{"http://a.test/1", ltText, "Tea"}, {"http://a.test/2", ltUnread, "Timeout"}});
    // If this empty answer from a day still to come were taken as the last one, both links would
    // seem lost.
    TLinkStore(QDate::currentDate().addDays(9)).StoreLinks({Alpha, shop.home}, {}); // the clock was ahead
    const JXSEIntf::TChangeSummary changes = viewOf(scanLinkTexts, rtByPage).Summary;
    EXPECT_EQ(QList({changes.Found, changes.Added, changes.Removed}), QList({1, 0, 0}));
    const TLinkView texts = viewOf(scanLinkTexts, rtSummaryByPhrase);
    const auto counts = TextHistory(texts.Links->Record, texts.Links->TextIds[texts.Rows[0].Text], ltText).last().Counts;
    // The text must show no change, although it was read on a different page each day.
    EXPECT_EQ(counts[0].Pages, counts[0].Before);
    // No link texts were stored for Beta, so it has to be absent rather than stand there with a
    // count of 0.
    EXPECT_FALSE(counts.contains(Beta));

    TDezariScanRecord without = texts.Links->Record;
    // The filter of a record takes masks too. This one covers both pages, so none is left to
    // count.
    without.DomainFilter = {"a.*"};
    EXPECT_EQ(TextHistory(without, texts.Links->TextIds[texts.Rows[0].Text], ltText).last().Counts[0].Pages, 0);
}

TEST_F(LinkPages, CompareWithTheLastAnswerOfAnEngineThatHadRefused)
{
    // Stores the same addresses as the answer to all three kinds of scan, so that one story can be
    // checked in each. Linking sites belong to the competitor's address, the other two to the
    // shop's own page.
    const auto store = [this](QDate day, int engine, const QStringList &urls) {
        QList<TStoredLink> links;
        for (const QString &url : urls)
            links.append({url, ltText, "Tea"});
        TLinkStore(day).StorePages(scanLinkingPages, {engine, shop.home}, urls);
        TLinkStore(day).StorePages(scanLinkingSites, {engine, shop.leaf}, urls);
        TLinkStore(day).StoreLinks({engine, shop.home}, links);
    };
    // Alpha answers the same on all three days, so any change counted below comes from Beta, which
    // has no answer of the second day.
    for (const QDate day : {LinkShop::Day1, LinkShop::Day2, LinkShop::Day3})
        store(day, Alpha, {"http://a.test/1"});
    store(LinkShop::Day1, Beta, {"http://b.test/1", "http://b.test/2", "http://c.test/1"});
    store(LinkShop::Day3, Beta, {"http://b.test/1", "http://d.test/1"});
    for (const TScanCode scan : {scanLinkingPages, scanLinkingSites, scanLinkTexts}) {
        const int view = scan == scanLinkTexts ? int(rtByPage) : int(rtSummary);
        const JXSEIntf::TChangeSummary previous = viewOf(scan, view).Summary, chosen = viewOf(scan, view, {}, {.Mode = rcDate, .Day = LinkShop::Day2}).Summary;
        EXPECT_EQ(QList({previous.Added, previous.Removed}), QList({1, scan == scanLinkTexts ? 2 : 1})) << scan;
        EXPECT_EQ(QList({chosen.Added, chosen.Removed}), QList({0, 0})) << scan << ": Beta has no answer of the chosen day";
    }
    const TLinkView texts = viewOf(scanLinkTexts, rtSummaryByPhrase);
    const TTextDay last = TextHistory(texts.Links->Record, texts.Links->TextIds[texts.Rows[0].Text], ltText).last();
    // The two pages of the third day are measured against the three of the first, not against an
    // empty second day.
    EXPECT_EQ(QList({last.Counts[Beta].Pages, last.Counts[Beta].Before}), QList({2, 3}));
}

TEST_F(LinkPages, CountALostLinkOnceForAllEngines)
{
    // Both engines tell the same: on one page "Tea" has become "Pot", on the other "Cup" stays.
    // Adding up the engines would give 2 where 1 is right.
    for (const int engine : {Alpha, Beta}) {
        TLinkStore(LinkShop::Day1).StoreLinks({engine, shop.home}, {{"http://a.test/1", ltText, "Tea"}, {"http://a.test/2", ltText, "Cup"}});
        TLinkStore(LinkShop::Day2).StoreLinks({engine, shop.home}, {{"http://a.test/1", ltText, "Pot"}, {"http://a.test/2", ltText, "Cup"}});
    }
    const JXSEIntf::TChangeSummary texts = viewOf(scanLinkTexts, rtSummaryByPhrase).Summary;
    EXPECT_EQ(QList({texts.Added, texts.Removed}), QList({1, 1}));
    EXPECT_EQ(viewOf(scanLinkTexts, rtSummaryByKeyword).Summary.Removed, 1);
    const JXSEIntf::TChangeSummary links = viewOf(scanLinkTexts, rtByReferrer).Summary;
    // "Cup" is the link found, "Pot" the one added and "Tea" the one removed. An added link isn't
    // counted among the found ones as well.
    EXPECT_EQ(QList({links.Found, links.Added, links.Removed}), QList({1, 1, 1}));

    for (const int engine : {Alpha, Beta}) {
        TLinkStore(LinkShop::Day1).StorePages(scanLinkingPages, {engine, shop.home}, {"http://a.test/1", "http://b.test/1"});
        // Alpha loses both sites and Beta just a.test, so a.test is the single one that no engine
        // finds any more.
        TLinkStore(LinkShop::Day2).StorePages(scanLinkingPages, {engine, shop.home}, engine == Alpha ? QStringList() : QStringList{"http://b.test/1"});
    }
    const JXSEIntf::TChangeSummary pages = viewOf(scanLinkingPages, 0).Summary;
    EXPECT_EQ(QList({pages.Down, pages.Removed}), QList({0, 1})) << "Beta still finds the other one";
}

TEST_F(LinkPages, FiltersChooseTheLinks)
{
    shop.storeThreeDays();
    // Filters are written as they are saved: settings divided by commas, with quotes around a list
    // that runs over several lines. What should be left is given by the first letters of the
    // sites. The first case takes a, c and d and then drops d, which leaves "a c a", because
    // a.test stands under both "/" and /green. Where phrases with an n are dropped, b.test goes
    // for "Tea banner", but c.test and d.test stay, as theirs are placeholders.
    const struct { const char *what; TScanCode scan; int view; const char *filter, *left; } cases[] = {
        {"masks ignore case", scanLinkingPages, 0, "IncludeOn=1,\"Include=A.*\r\n[cd].test\",ExcludeOn=1,Exclude=d*", "a c a"},
        {"sites as their address reads", scanLinkingPages, 0, "IncludeOn=1,\"Include=www.a.test\r\n*.c.test\"", "a c a"},
        {"an empty list", scanLinkingPages, 0, "IncludeOn=1", ""},
        {"switched off", scanLinkingSites, rtSummary, "ExcludeOn=yes,Exclude=*", "a b c d"},
        {"competitors", scanLinkingSites, rtSummary, "DomainCntOn=1,DomainCnt=2", "a"},
        {"links of a page", scanLinkingSites, rtDetail, "DomainCntOn=1,DomainCnt=2", ""},
        {"phrases regard case", scanLinkTexts, rtByPage, "IncludePhrasesOn=1,\"IncludePhrases=Tea \r\n \"", "b"},
        {"exact phrases", scanLinkTexts, rtByPage, "IncludePhrasesOn=1,\"IncludePhrases=tea\r\n=1+1 \",IncludeExactOn=1", "a"},
        {"placeholders are no texts", scanLinkTexts, rtByPage, "ExcludePhrasesOn=1,ExcludePhrases=n,ExcludeDomainsOn=1,ExcludeDomains=a*", "c d"},
        {"types", scanLinkTexts, rtByPage, "ShowOnlyLinksOn=1,TextLinkOn=0,NotDetectedLinkOn=0", "a b"},
        {"new pages", scanLinkTexts, rtByPage, "SEsOn=1,SEDropped=0,SENotChanged=0", "d"},
        {"dropped phrases", scanLinkTexts, rtByPage, "TextsOn=1,TextAdded=0,TextNotChanged=0", "b"}};
    for (const auto &c : cases) {
        // The filter is read, written out and read again before it is used, so a setting that is
        // lost in saving shows up as a wrong result.
        const TLinkView shown = viewOf(c.scan, c.view, TFilterRec::FromData(c.scan, c.filter).Data(c.scan));
        QStringList sites;
        for (const TLinkRow &row : shown.Rows) {
            // Picks the rows that stand for a result. For linking pages these are the sites below
            // an own page, neither the page nor the addresses. For link texts they are the links
            // below a heading, and for linking sites all rows count.
            if (c.scan == scanLinkingPages ? row.Parent >= 0 && row.Url < 0 : row.Parent >= 0 || c.scan == scanLinkingSites)
                sites += shown.Links->Sites[row.Site].left(1);
        }
        EXPECT_EQ(sites.join(u' '), c.left) << c.what;
    }
}

TEST_F(LinkPages, FilterDialogsRefuseWrongMasks)
{
    shop.storeThreeDays();
    for (const TScanCode scan : {scanLinkingSites, scanLinkTexts}) {
        const LinksWindow tool(shop.url, scan);
        // The handler waits for the dialog that choosing Edit opens further below, and runs
        // through its whole use: wrong masks, leaving it, emptying, pasting and finally accepting.
        inDialog("Filter (Filter1)", [scan](QDialog &dialog) {
            // One mask has a bracket that isn't closed, the other is an address where a site is
            // wanted. Accepting must leave the dialog open for both.
            for (const char *wrong : {"[x", "http://a.test/"}) {
                control<QPlainTextEdit>(dialog, "IncludeRichEdit").setPlainText(wrong);
                dialog.accept();
                EXPECT_TRUE(dialog.isVisible()) << wrong;
            }
            control<QPlainTextEdit>(dialog, "IncludeRichEdit").appendPlainText("b.test");
            // The answer has to be ready before reject, which brings up the question. No keeps the
            // dialog and what was typed.
            answer("Confirmation", QDialogButtonBox::No);
            dialog.reject();
            EXPECT_TRUE(dialog.isVisible()) << "typed lists aren't dropped unasked";
            control<QPlainTextEdit>(dialog, "IncludeRichEdit").clear();
            // An include list that is switched on but empty lets no row through, as the case "an
            // empty list" above shows, so clearing the text must switch it off.
            EXPECT_FALSE(control<QCheckBox>(dialog, "IncludeDomainsTBXCheckBox").isChecked()) << "an emptied list would hide everything";
            // A row copied from a table, with tabs between its cells. Just the cell that holds a
            // site may arrive in the list.
            QGuiApplication::clipboard()->setText("Tea shop\trival.test\t7\n");
            control<QPlainTextEdit>(dialog, "IncludeRichEdit").paste();
            EXPECT_EQ(control<QPlainTextEdit>(dialog, "IncludeRichEdit").toPlainText().trimmed(), "rival.test") << "of a table";
            // Typing a mask switches the list on again by itself, and the blanks around it must
            // not keep the dialog from being accepted at the end.
            control<QPlainTextEdit>(dialog, "IncludeRichEdit").setPlainText(" x.* ");
            EXPECT_TRUE(control<QCheckBox>(dialog, "IncludeDomainsTBXCheckBox").isChecked());
            QTabWidget *const pages = dialog.findChild<QTabWidget *>();
            // A dialog without tabs is still shot once, as page 0.
            for (int page = 0; page < (pages ? pages->count() : 1); ++page) {
                if (pages)
                    pages->setCurrentIndex(page);
                shoot(dialog, qPrintable(QString("links-filter%1-%2").arg(scan).arg(page)));
            }
            dialog.accept();
        });
        tool.choose("btnFilter", "Edit");
        // No site of the shop matches x.*, so the window has to say that the filter is what hides
        // the rows.
        EXPECT_THAT(tool.message().toStdString(), HasSubstr("filter"));
        EXPECT_THAT(tool.window->GetMainReportData().Compare({}).toStdString(), HasSubstr("Filter:</strong> Filter1"));
    }
}

TEST_F(LinkPages, FollowBothStagesOfAScan)
{
    shop.storeThreeDays();
    LinkEngines web;
    const QByteArray link = "<a href='" + shop.url.toUtf8() + "'>Fresh tea</a>";
    // Alpha's list leads to three kinds of page: one with a readable link, one that is nothing but
    // a script, and an address with no page behind it, which ends in an error.
    web.list(Alpha, shop.site, {web.page("blog", "/1", link.constData()), web.page("app", "/app", "<div id=app></div><script src=app.js></script>"), web.url("other", "/gone")});
    web.refuse(Beta, 1);
    // Holds back one query, so that the first stage is still running while it is looked at.
    web.hold(shop.site + "/green 1");
    const LinksWindow tool(shop.url, scanLinkTexts);
    // Waits until some row of the progress list contains the text, because the scan goes on while
    // the test watches.
    const auto shows = [&](const QString &text) {
        return LinksWindow::waitFor([&] { return !LinksWindow::rows(tool.control<TTree>("ScanProgressVTree")).filter(text).isEmpty(); });
    };
    tool.click("StartStopTBXButton");
    ASSERT_TRUE(shows("/green|Scanning..."));
    ASSERT_TRUE(LinksWindow::waitFor([&] { return !tool.message().isEmpty(); })) << "the last scan's links have gone from the screen";
    shoot(*tool.window, "links-stage1");
    // From here on the blog's page is held instead, which keeps the second stage open until its
    // error and title have been checked.
    web.hold("/1");
    ASSERT_TRUE(shows("/gone|Error..."));
    EXPECT_EQ(tool.control<QGroupBox>("boxProgress").title(), "Pages scanning (stage 2 of 2)");
    shoot(*tool.window, "links-stage2");
    web.release();
    tool.waitUntilIdle();
    EXPECT_FALSE(tool.control("boxProgress").isVisible());
    // Alpha's new answer has replaced its old one, and Beta, which refused, has no part in this
    // text.
    EXPECT_THAT(tool.rows(), testing::Contains("Fresh tea|text|1|1|Not scanned"));
    EXPECT_THAT(tool.rows().filter("tea shop"), testing::IsEmpty()) << "only Beta had it";
    EXPECT_THAT(tool.rows().filter("Not read: A script"), testing::SizeIs(1));

    inDialog("Errors during scanning", [](QDialog &dialog) {
        // Both buttons have something to show: Beta's refusal is an error of an engine, /gone one
        // of a page.
        EXPECT_TRUE(control(dialog, "SEErrorTBXButton").isEnabled() && control(dialog, "PageErrorTBXButton").isEnabled());
        shoot(dialog, "links-scan-errors");
        dialog.reject();
    });
    tool.click("ScanErrorTBXButton");
}

TEST_F(LinkPages, TellThatAFirstScanBroughtNoAnswer)
{
    LinkEngines web;
    web.refuse(Alpha, 1);
    web.refuse(Beta, 1);
    // Nothing has been stored for this shop, so the window has no older answer to fall back on
    // when both engines refuse.
    const LinksWindow tool(shop.url, scanLinkingSites);
    tool.click("StartStopTBXButton");
    tool.waitUntilIdle();
    EXPECT_THAT(tool.message().toStdString(), HasSubstr("No answers"));

    web.refuse(Alpha, 1, 1);
    web.refuse(Beta, 0, 0);
    web.list(Alpha, "leaf.test", QStringList(25, "http://blog.test/"));
    web.hold("leaf.test 2"); // which is only reached when the query is repeated
    tool.click("StartStopTBXButton");
    // The same button starts and stops a scan. The second click must wait until a query is really
    // being held, or it might come before the failure that is to be reported.
    ASSERT_TRUE(LinksWindow::waitFor([&] { return web.isHolding(); }));
    tool.click("StartStopTBXButton");
    // The held query has to be let go after the stop, as the window can't become idle before that.
    web.release();
    tool.waitUntilIdle();
    EXPECT_TRUE(tool.control("ScanErrorTBXButton").isVisible()) << "stopped, the query has still failed";
}

TEST_F(LinkPages, ShowRanksOfLinkingSites)
{
    LinkEngines web;
    web.offerRanks();
    web.list(Alpha, "leaf.test", {"http://blog.test/1"});
    web.list(Alpha, shop.site, {"http://blog.test/1"});
    for (const TScanCode scan : {scanLinkingSites, scanLinkingPages}) {
        TFib fib("SEDATA");
        // The saved profile puts the rank in Beta's place. It must be saved before the window
        // opens on it.
        db_ProfileSave(fib, shop.profiles[scan], shop.lines(scan, {Alpha, seTrafficRank}));
        const LinksWindow tool(shop.url, scan);
        tool.click("StartStopTBXButton");
        tool.waitUntilIdle();
        // The rank of 9 stands after the number of competitors among the linking sites, but before
        // Alpha's count of pages among the linking pages.
        EXPECT_THAT(tool.rows(), testing::Contains(scan == scanLinkingSites ? "blog.test|1|9|Found" : " blog.test|9|1"));
    }
}

} // namespace
