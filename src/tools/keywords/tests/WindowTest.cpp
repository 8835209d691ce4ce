/*
 * Drives a KeywordWindow through its named controls and checks the trees, labels, hints and
 * dialogs that follow. The fixture makes a project for each test; a test usually prepares settings
 * and keywords in m_dat, calls open() for a page and then clicks as a user would. A click that
 * raises a modal dialog doesn't return until the dialog is closed, so the dialog's handler is set
 * up before the click. Searches and analyses go on after the click has returned, hence the waits
 * before their results are read. The answers come from FakeEngines, a WebServer or a LoggedOn
 * service, whichever the test creates.
 */
#include "FakeEngines.h"
#include "KeywordWindow.h"
#include "NewProject.h"
#include "Termcore/Lists.h"
#include "core/Coreinst.h"
#include "core/Extensions.h"
#include "framework/contracts/Report.h"
#include "jxFactory/Data.h"
#include "online/Keywords.h"
#include "online/LoggedOn.h"
#include "shoot.h"
#include "zqVaxoCtrls/uJXReportMgr.h"
#include <QCheckBox>
#include <QClipboard>
#include <QComboBox>
#include <QDoubleSpinBox>
#include <QInputDialog>
#include <QMessageBox>
#include <QPlainTextEdit>
#include <QToolButton>

using namespace Termcore;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::UnorderedElementsAre;

namespace {

// googletest builds a new fixture for each test, so the project, m_dat and the window aren't
// shared between tests. The clipboard and the saved highlighting settings outlive a test, and a
// test that changes those settings has to turn them back.
class Window : public testing::Test
{
protected:
    Window() { m_dat.OpenProject(m_project, m_url); }
    // The reference is good until the next call, which destroys the window that it refers to.
    KeywordWindow &open(const char *page)
    {
        // The former window is gone before its successor is built. What a second open() shows
        // therefore can't come from the first window's widgets, but must have been kept elsewhere.
        m_tool.reset();
        m_tool.emplace(m_project, m_url).open(page);
        return *m_tool;
    }
    void useEngine(FakeEngines::Id engine)
    {
        const TQuerySettings settings(m_dat, vwSummary);
        // Without Clear the engines that are chosen already would stay so beside the given one.
        // Store has to follow both changes, as it takes them over into m_dat.
        settings.Profile()->GetChild(-101)->Clear();
        settings.Profile()->GetChild(-101)->SetValue(engine, true);
        settings.Store(m_dat);
        // A copy is changed and set back whole, so that the other options keep their values.
        TOptions options = m_dat.Options();
        options.Links = false;
        m_dat.SetOptions(options);
    }
    // Has to be called before the action that raises the message. The text need be just a part of
    // the message's own. The cast to a reference throws std::bad_cast if another kind of dialog
    // turns up.
    static void expectMessage(const QString &text, QDialogButtonBox::StandardButton button = QDialogButtonBox::Ok)
    {
        // The handler runs after this function has returned, so it captures copies of the text and
        // the button.
        inDialog({}, [=](QDialog &dialog) {
            EXPECT_THAT(dynamic_cast<QMessageBox &>(dialog).text().toStdString(), HasSubstr(text.toStdString()));
            press(dialog, button);
        });
    }
    // Like expectMessage, it is called ahead of the action that opens the dialog.
    static void typeName(const QString &name)
    {
        inDialog({}, [=](QDialog &dialog) {
            dynamic_cast<QInputDialog &>(dialog).setTextValue(name);
            dialog.accept();
        });
    }

    const int m_project = newProject()->GetId();
    const QString m_url = "http://shop.test/";
    TDat m_dat; // prepares what the window finds
    // Declared last and so destroyed first, while m_dat still exists. It outlives the locals of a
    // test body, though.
    std::optional<KeywordWindow> m_tool;
};

// No LoggedOn is created here, so what depends on the service has to be absent from the window.
// findChild finds hidden widgets too, so hiding them wouldn't pass.
TEST_F(Window, HasNothingOfTheServiceWithoutOne)
{
    KeywordWindow &tool = open("pgSpyCompetitors");
    for (const char *absent : {"pgGetSuggestions", "pgSuggestionsPomvia", "pgSuggestionsAnalytics", "pgAnalizePPC", "imgRefreshBasket", "btnStartCombo"})
        EXPECT_FALSE(tool.window->findChild<QWidget *>(absent)) << absent;
    EXPECT_EQ(tool.captions("SpyTickerTree"), "Keywords|Frequency");
    EXPECT_EQ(tool.captions("BasketTree"), "Keywords");
    EXPECT_TRUE(tool.hint("BasketTree").contains("This basket is empty"));
    // Nothing has been typed into Edit1 yet, and a search can't be started in that state.
    EXPECT_FALSE(tool.control("btnStart").isEnabled());

    tool.open("pgAnalizeVaxoSummary");
    EXPECT_EQ(tool.captions("AnalyzeVaxoSTree"), "Keywords|My rankings on Google|Pages with keyword|Titles with keyword");
    // Clicking toggles the boxes: cbRankings takes the column "My rankings on Google" away, and
    // cbExactMatch puts the word keyword in the other two captions in quotation marks.
    inDialog("Keywords::Summary report options", [](QDialog &dialog) {
        EXPECT_FALSE(dialog.findChild<QWidget *>("cbSearches") || dialog.findChild<QWidget *>("pnlVisitsCommon"));
        control<QCheckBox>(dialog, "cbExactMatch").click();
        control<QCheckBox>(dialog, "cbRankings").click();
        dialog.accept();
    });
    tool.click("btnAnalyzeOptions");
    EXPECT_EQ(tool.captions("AnalyzeVaxoSTree"), "Keywords|Pages with \"keyword\"|Titles with \"keyword\"");
}

TEST_F(Window, AfterSeveralDeletedKeywordsTheNextHasTheFocus)
{
    KeywordWindow &tool = open("pgSpyCompetitors");
    QApplication::clipboard()->setText("a\nb\nc\nd");
    tool.choose("btnImportFrom", {"Paste"});
    auto &tree = tool.control<KeywordWindow::Tree>("BasketTree");
    tree.Sort(0);
    // Taken after the sort, so rows[0] is a and rows[1] is b.
    const auto rows = tree.Root()->shown();
    // The focus is on the second of the rows to be deleted, index 1. Once a and b are gone, c
    // moves up to index 0 and has to get the focus; a window that kept the old index would land on
    // d.
    tree.SetNodeFocused(rows[1]);
    tree.setSelected({rows[0], rows[1]});
    expectMessage("the selected keywords from", QDialogButtonBox::Yes);
    tool.choose("BasketTree", {"Delete"});
    EXPECT_THAT(tool.rows("BasketTree"), ElementsAre("c", "d"));
    EXPECT_EQ(tree.currentIndex().row(), 0);
}

// The steps build on each other: each expected list rests on the imports, moves and deletions
// before it, so none can be left out or moved by itself.
TEST_F(Window, FillsCopiesMovesAndDeletesBaskets)
{
    KeywordWindow &tool = open("pgSpyCompetitors");
    // A blank, a comma and a line break are nothing but separators, so no keyword remains.
    QApplication::clipboard()->setText(" ,\n");
    expectMessage("No keywords / key phrases found in the clipboard!");
    tool.choose("btnImportFrom", {"Paste"});
    // Commas and line breaks both separate keywords. The first three are added, B&B in small
    // letters as the list below shows, while the row of 81 characters is one over the limit of 80
    // and makes up the "Left out: 1".
    QApplication::clipboard()->setText("B&B, <b>tea</b>\n緑茶," + QString(81, u'x'));
    expectMessage("Keywords with more than 80 characters can't be added. Left out: 1");
    tool.choose("btnImportFrom", {"Paste"});
    // Of each line with tabs just the third cell is taken: "tea, green" keeps its comma there, and
    // neither the addresses nor the figures become keywords. The basket has b&b already, so it
    // isn't listed twice.
    QApplication::clipboard()->setText("Teas\thttp://a.test/1\ttea, green\t5,400\nTeas\thttp://a.test/2\tb&b\t< 10"); // out of a table
    // The trigger raises an exception at each insert into KW_BASKET_LIST, so that saving fails. It
    // belongs to the database and not to this connection, so it works on the window's inserts too
    // and has to be dropped before any of them can succeed again.
    const auto setDiskFull = [](bool isFull) {
        auto database = platform::openDatabase("Termhunter.dll");
        platform::execute(database, isFull ? "CREATE TRIGGER FULL_DISK FOR KW_BASKET_LIST BEFORE INSERT AS BEGIN EXCEPTION IDENT; END" : "DROP TRIGGER FULL_DISK");
    };
    // The handlers are nested in the order in which the dialogs come up: a refused attempt to
    // leave, an OK whose saving fails, the message about it, and at last the OK that saves the
    // same text.
    inDialog("Sorvane :: Manually Add", [=](QDialog &dialog) {
        control<QPlainTextEdit>(dialog, "edKeyword").paste();
        // Set up before reject(), which asks for confirmation because there is text in the dialog.
        // No keeps the dialog open for the steps below.
        answer("Confirmation", QDialogButtonBox::No);
        dialog.reject(); // by Escape, say
        setDiskFull(true);
        inDialog({}, [=](QDialog &message) {
            // Inserts have to work again before the second OK is pressed.
            setDiskFull(false);
            answer("Sorvane :: Manually Add", QDialogButtonBox::Ok); // all that was typed is still there
            press(message, QDialogButtonBox::Ok);
        });
        press(dialog, QDialogButtonBox::Ok);
    });
    tool.choose("btnImportFrom", {"Add keywords manually"});
    tool.control<KeywordWindow::Tree>("BasketTree").Sort(0);
    EXPECT_THAT(tool.rows("BasketTree"), ElementsAre("<b>tea</b>", "b&b", "tea, green", "緑茶"));

    typeName("R&D");
    tool.choose("ProfileMenuButton", {"New basket"});
    // Qt reads a single ampersand in a button or menu text as the mark of a shortcut, so the
    // window doubles it for display. The basket's own name has one.
    EXPECT_EQ(tool.control<QPushButton>("ProfileMenuButton").text(), "R&&D");
    // The new basket has become the current one, and the keywords to be moved are in General.
    tool.choose("ProfileMenuButton", {"General"});
    // The rows are <b>tea</b>, b&b, "tea, green" and 緑茶, so row 1 is b&b. Its move away shifts 緑茶
    // from row 3 to row 2, which is why 2 is selected next.
    tool.select("BasketTree", 1);
    tool.choose("BasketTree", {"Move to", "R&&D"});
    tool.select("BasketTree", 2);
    tool.choose("BasketTree", {"Copy to", "R&&D"});
    tool.choose("BasketTree", {"Copy phrases"});
    EXPECT_EQ(QApplication::clipboard()->text().trimmed(), "緑茶");
    // One row is selected, hence "keyword" and not "keywords". Only General's 緑茶 goes; the copy in
    // R&D turns up again at the end of the test.
    expectMessage("the selected keyword from", QDialogButtonBox::Yes);
    tool.choose("BasketTree", {"Delete"});
    EXPECT_THAT(tool.rows("BasketTree"), ElementsAre("<b>tea</b>", "tea, green"));
    EXPECT_EQ(tool.control<QLabel>("lbBasketTotal").text(), "Keywords in current basket: 2. Selected: 1"); // the next one

    inDialog("Rename", [](QDialog &dialog) {
        dynamic_cast<QInputDialog &>(dialog).setTextValue("r&d");
        // Names that differ in case alone count as the same, so r&d collides with R&D. After No
        // the basket keeps its old name, by which the question about deleting it still calls it
        // below.
        expectMessage("Basket \"r&d\" already exists!", QDialogButtonBox::No);
        dialog.accept();
    });
    tool.choose("ProfileMenuButton", {"Rename"});
    // Return presses the default button of the question, and that mustn't be the one that deletes.
    inDialog("", [](QDialog &question) { QTest::keyClick(&question, Qt::Key_Return); });
    tool.choose("ProfileMenuButton", {"Delete basket"});
    EXPECT_THAT(tool.rows("BasketTree"), ElementsAre("<b>tea</b>", "tea, green")) << "one key too many";
    expectMessage("delete this Basket \"General basket\"", QDialogButtonBox::Yes);
    tool.choose("ProfileMenuButton", {"Delete basket"});
    // With General deleted, R&D is shown, with the keyword that was moved there and the one that
    // was copied.
    EXPECT_THAT(tool.rows("BasketTree"), ElementsAre("b&b", "緑茶"));
    // R&D is now the last basket, so it can't be deleted and there is no other to import from.
    // choose throws for an entry that can't be chosen.
    EXPECT_THROW(tool.choose("ProfileMenuButton", {"Delete basket"}), Exception);
    EXPECT_THROW(tool.choose("btnImportFrom", {"Import from another"}), Exception);
}

TEST_F(Window, SpiesAndKeepsTheList)
{
    WebServer rival, bare;
    // oolong stands on both pages and assam on the first alone, which makes 2 and 1. The search
    // has to follow the link to /more to get there.
    rival.set("/", {.lines = {"Content-Type: text/html"}, .body = "<meta name=keywords content='assam, oolong'><a href='/more'>more</a>"});
    rival.set("/more", {.lines = {"Content-Type: text/html"}, .body = "<meta name=keywords content='oolong'>"});
    bare.set("/", {.lines = {"Content-Type: text/html"}, .body = "<p>Tea"});
    // It goes through m_tool because no window is open yet when the lambda is defined. ASSERT_TRUE
    // returns from the lambda alone, so the test goes on even after a search that doesn't finish.
    const auto search = [this](const QString &text) {
        m_tool->control<QComboBox>("Edit1").setEditText(text);
        m_tool->click("btnStart");
        // The basket can't be changed as long as the search runs.
        EXPECT_FALSE(m_tool->control("ProfileMenuButton").isEnabled());
        ASSERT_TRUE(m_tool->waitUntilIdle());
    };
    open("pgSpyCompetitors");
    search(bare.url());
    EXPECT_TRUE(m_tool->hint("SpyTickerTree").contains("no META keywords"));
    search(rival.url());
    EXPECT_THAT(m_tool->rows("SpyTickerTree"), ElementsAre("oolong|2", "assam|1"));

    // A second window, which didn't do the search itself, has to show the same list.
    KeywordWindow &tool = open("pgSpyCompetitors");
    EXPECT_THAT(tool.rows("SpyTickerTree"), ElementsAre("oolong|2", "assam|1"));
    // Row 1 is assam, the one keyword that may then be in the basket.
    tool.select("SpyTickerTree", 1);
    tool.click("btnCopyToReport");
    EXPECT_THAT(tool.rows("BasketTree"), ElementsAre("assam"));
    EXPECT_EQ(tool.control<QLabel>("lbTickerTotal").text(), "Keywords found: 2. Selected: 1");
}

TEST_F(Window, LooksForThePresentAddressOfItsProject)
{
    FakeEngines engines;
    // The engine lists the new address alone. A run that looked for the address with which the
    // window was opened would find no ranking, so the 2 below proves that the new one was used.
    engines.show(FakeEngines::Alpha, "green tea", {{2, "https://moved.test/green"}});
    useEngine(FakeEngines::Alpha);
    m_dat.AddPhrases({"green tea"});
    KeywordWindow &tool = open("pgAnalizeVaxoSummary");
    // The window is given the project before the move. It therefore has to look the address up
    // again when the analysis starts.
    dynamic_cast<core::IProjectForm &>(*tool.window).SetProject(core::SiteManager()->ById(m_project));
    moveProject(m_project, "https://moved.test/");
    tool.click("btnCheckAll");
    tool.click("btnAnalyze");
    ASSERT_TRUE(tool.waitUntilIdle());
    // The total is formatted by the locale of the machine, since separators for thousands differ.
    EXPECT_THAT(tool.rows("AnalyzeVaxoSTree"), ElementsAre("green tea|2|" + QLocale().toString(FakeEngines::Total)));
}

TEST_F(Window, ShowsRankingsWithTheirChangeAndSortsTheUnknownLast)
{
    FakeEngines engines;
    // An entry that starts with "ad" takes a place but isn't counted as a result, so the page at
    // place 4 is expected to have rank 3.
    engines.show(FakeEngines::Alpha, "green tea", {{1, "ad http://shop.test/offer"}, {4, "https://shop.test/green"}});
    engines.show(FakeEngines::Alpha, "white tea", {{1, "http://shop.test/"}});
    useEngine(FakeEngines::Alpha);
    m_dat.AddPhrases({"assam", "black tea", "green tea", "white tea"});
    const QString position = TViewData(m_dat, vwSummary).Name(meRanking);
    // Of the four keywords, green tea and black tea get a ranking of yesterday. Thus the run can
    // show a rise, a loss and, for white tea, no change at all.
    for (const TKeyword &keyword : m_dat.Keywords()) {
        if (keyword.Phrase == u"green tea" || keyword.Phrase == u"black tea")
            m_dat.Store({{keyword.Id, position, TPositionValue{{QDateTime::currentDateTime().addDays(-1), "nnnnn!."}}.ToText()}});
    }

    KeywordWindow &tool = open("pgAnalizeVaxoSummary");
    auto &tree = tool.control<KeywordWindow::Tree>("AnalyzeVaxoSTree");
    tool.click("btnCheckAll");
    tool.select("AnalyzeVaxoSTree", 0);
    // All rows are checked at this point, so Space on the whole selection unchecks them all, and
    // the analysis has nothing to do.
    tree.selectAll();
    QTest::keyClick(&tree, Qt::Key_Space);
    expectMessage("Select at least one keyword");
    tool.click("btnAnalyze");
    tool.click("btnCheckAll");
    // Sorted by name, row 0 is assam. Space unchecks it, so the run covers the other three and
    // assam stays without figures.
    tree.Sort(0);
    tool.select("AnalyzeVaxoSTree", 0);
    QTest::keyClick(&tree, Qt::Key_Space);
    tool.click("btnAnalyze");
    ASSERT_TRUE(tool.waitUntilIdle());

    const QString total = QLocale().toString(FakeEngines::Total);
    // Descending order puts 3 before 1. The keyword that wasn't found and the one that wasn't
    // analysed still come after both, instead of changing ends with the direction.
    tree.Sort(1, zqStSkinTree::stDesc);
    EXPECT_THAT(tool.rows("AnalyzeVaxoSTree"), ElementsAre("green tea|3|" + total, "white tea|1|" + total, "black tea|-|" + total, "assam"));
    const auto change = [&](int row) { return tool.cell("AnalyzeVaxoSTree", row, 1).change; };
    // Up by 2 to rank 3, so yesterday's stored ranking counts as 5.
    EXPECT_EQ(std::pair(change(0).kind, change(0).by), std::pair(zqStSkinTree::TChange::Up, 2LL));
    EXPECT_EQ(change(1).kind, zqStSkinTree::TChange::None); // there is nothing to compare with
    EXPECT_EQ(change(2).kind, zqStSkinTree::TChange::Removed);
    EXPECT_THAT(tool.cell("AnalyzeVaxoSTree", 2, 1).toolTip.toStdString(), HasSubstr(", not found. Result pages searched: 1")); // it may stand further down
    EXPECT_FALSE(tool.control("btnShowAnalyzeError").isVisible());

    // The filter hides the unchecked assam. Row 0 is then green tea, and it disappears too as soon
    // as Space unchecks it.
    tool.click("cbShowSelectedOnly");
    tool.select("AnalyzeVaxoSTree", 0);
    QTest::keyClick(&tree, Qt::Key_Space);
    EXPECT_THAT(tool.rows("AnalyzeVaxoSTree"), ElementsAre("white tea|1|" + total, "black tea|-|" + total));

    // The engine no longer has a result for white tea, but it refuses the request, so the run
    // doesn't learn that. The former 1 has to stay, and the failure is shown by
    // btnShowAnalyzeError.
    engines.show(FakeEngines::Alpha, "white tea", {});
    engines.refuse(FakeEngines::Alpha, 1);
    tool.click("btnAnalyze");
    ASSERT_TRUE(tool.waitUntilIdle());
    EXPECT_TRUE(tool.control("btnShowAnalyzeError").isVisible());
    EXPECT_EQ(tool.cell("AnalyzeVaxoSTree", 0, 1).text, "1");
}

TEST_F(Window, TellsHowOldItsFiguresAre)
{
    useEngine(FakeEngines::Alpha);
    m_dat.AddPhrases({"black tea", "green tea"});
    const QDate today = QDate::currentDate(), before = today.addDays(-40);
    for (const TKeyword &keyword : m_dat.Keywords())
        m_dat.Store({{keyword.Id, TViewData(m_dat, vwSummary).Name(mePages), "12"}});
    platform::Database database = platform::openDatabase("Termhunter.dll");
    // Both keywords were stored just now. The first one's row is made 40 days old directly in the
    // table, where BASKET_ID holds the keyword's Id.
    platform::execute(database, "UPDATE KW_ANALYZE SET PTIMESTAMP = :DAY WHERE BASKET_ID = :ID",
                      {{"DAY", before.startOfDay()}, {"ID", m_dat.Keywords().first().Id}});
    // The newer entry comes first. The other one, 7 days old, gives the date of comparison that
    // the report names.
    const TPositionValue ranking{{today.startOfDay(), "n."}, {today.addDays(-7).startOfDay(), "n."}};
    m_dat.Store({{m_dat.Keywords().last().Id, TViewData(m_dat, vwSummary).Name(meRanking), ranking.ToText()}});
    m_dat.SetChecked(vwSummary, {m_dat.Keywords().last().Id}, true);

    const KeywordWindow &tool = open("pgAnalizeVaxoSummary");
    const auto shown = [](QDate day) { return QLocale().toString(day, QLocale::ShortFormat); };
    EXPECT_TRUE(tool.waitForDays("Analyzed on " + shown(today) + ", oldest figures of " + shown(before)));
    shoot(*tool.window, "keywords-days");
    const QObjectList children = tool.window->children();
    // The report manager is recognised by its type. It has to be a direct child of the window,
    // since children() doesn't go deeper.
    const auto commands = std::ranges::find_if(children, [](QObject *each) { return dynamic_cast<zqVaxoCtrls::TjxReportMgr *>(each); });
    const auto head = query<jxReport::IjxReport>(static_cast<zqVaxoCtrls::TjxReportMgr *>(*commands)->GetReports())->GetData()->Params();
    EXPECT_EQ(head->GetValue("report::info_value_1").toDate(), today);
    EXPECT_EQ(head->GetValue("report::info_value_2").toDate(), before);
    EXPECT_EQ(head->GetValue("report::info_value_3").toDate(), today.addDays(-7)) << "with which its rankings are compared";
    EXPECT_TRUE(head->GetValue("report::info_name_4").toString().contains("a dash when"));

    // The last keyword is the one checked, and its figures are of today. With the first hidden,
    // nothing older is in view and the second half of the sentence has to go.
    tool.click("cbShowSelectedOnly");
    EXPECT_TRUE(tool.waitForDays("Analyzed on " + shown(today)));
}

TEST_F(Window, ListsTheChosenCompetitors)
{
    m_dat.AddPhrases({"green tea"});
    const int id = m_dat.Keywords().first().Id;
    const TViewData details(m_dat, vwDetails);
    m_dat.Store({{id, details.Name(meRanking), TPositionValue{{QDateTime::currentDateTime(), "annnn."}}.ToText()}, {id, details.Name(meLinks, id, 2), "1"}});
    // The number in the address is position - 1, the number that the window shows: position 2
    // gives rival1.test/tea, 3 blog.shop.test/2, 4 rival3.test/tea, and 5 rival4.test without a
    // path.
    for (int position = 2; position <= 5; ++position)
        m_dat.Store({{id, details.AddressName(position), QString(position == 3 ? "blog.shop.test/%1" : position < 5 ? "rival%1.test/tea" : "rival%1.test").arg(position - 1)}});

    KeywordWindow &tool = open("pgAnalizeVaxoCompetitor");
    EXPECT_EQ(tool.captions("AnalyzeVaxoDTree"), "Keyword / Competitors # 3-5|Pages that name the address");
    // Results 3 to 5 are chosen at first. The clicks add 1 and 2 and take away 3 and 5, which
    // leaves 1, 2 and 4.
    inDialog("Keywords::Advanced", [](QDialog &dialog) {
        control<QCheckBox>(dialog, "cbResult1").click();
        // Choosing result 1 brings up the alert. Once its button has been pressed, choosing
        // another result mustn't bring it back.
        EXPECT_TRUE(control(dialog, "pnAlert").isVisible());
        control(dialog, "pnAlert").findChild<QToolButton *>()->click();
        control<QCheckBox>(dialog, "cbResult2").click();
        EXPECT_FALSE(control(dialog, "pnAlert").isVisible());
        for (const char *name : {"cbResult3", "cbResult5"})
            control<QCheckBox>(dialog, name).click();
        dialog.accept();
    });
    tool.click("btnAnalyzeOptions");
    EXPECT_TRUE(tool.captions("AnalyzeVaxoDTree").contains("# 1, 2, 4|"));
    EXPECT_TRUE(tool.waitForDays("Results on Google. Analyzed on " + QLocale().toString(QDate::currentDate(), QLocale::ShortFormat)));
    // The rows with a leading blank are children of the keyword. Result 3 isn't chosen and is
    // missing; a subdomain of the project's host counts as the user's site, and an address without
    // a path as an undisclosed page.
    EXPECT_THAT(tool.rows("AnalyzeVaxoDTree"), ElementsAre("green tea", " rival1.test/tea|1", " blog.shop.test/2 (your site)", " rival4.test (page not disclosed)"));
    auto &tree = tool.control<KeywordWindow::Tree>("AnalyzeVaxoDTree");
    // The address was stored without a scheme, and the link adds one so that it can be opened.
    EXPECT_EQ(tree.Items().cell(*tree.Root()->shown()[0]->shown()[0], 0).link, "http://rival1.test/tea");
}

TEST_F(Window, AsksBeforeItClosesDuringARun)
{
    FakeEngines engines;
    // The engine keeps back its answer, so the run is sure to be going on when the window is
    // closed.
    engines.hold("green tea", 1);
    useEngine(FakeEngines::Alpha);
    m_dat.AddPhrases({"green tea"});
    m_dat.SetAllChecked(vwSummary, true);
    KeywordWindow &tool = open("pgAnalizeVaxoSummary");
    tool.click("btnAnalyze");
    ASSERT_TRUE(QueryToolWindow::waitFor([&] { return engines.isHolding() && tool.cell("AnalyzeVaxoSTree", 0, 1).text == u"Scanning..."; }));

    expectMessage("cancel the request?", QDialogButtonBox::No);
    // No makes the window ignore the close event, so close() returns false and the run can still
    // be stopped.
    EXPECT_FALSE(tool.window->parentWidget()->close());
    EXPECT_TRUE(tool.control("btnAnalyzeStop").isVisible());
    expectMessage("cancel the request?", QDialogButtonBox::Yes);
    tool.window->parentWidget()->close();
    // After Yes the window may go later than close() returns, when the run has wound up. So its
    // disappearance is awaited and not checked at once.
    EXPECT_TRUE(QueryToolWindow::waitFor([&] { return !tool.window; }));
}

TEST_F(Window, HighlightsTheKeiAsTheSettingsSay)
{
    const LoggedOn service;
    // The expected KEIs agree with Searches squared / (925 * Competition): 925 gives 0.100, 500
    // gives 250000 / 8556250 = 0.029, and 1 is below the smallest figure shown. The last keyword
    // has no figures and gets no KEI.
    const QList<TNewKeyword> teas{{{.Phrase = "tea", .Searches = 925, .Competition = 9250, .Exact = true}}, // a KEI of 0.1
                                  {{.Phrase = "green tea", .Searches = 500, .Competition = 9250}},
                                  {{.Phrase = "rare tea", .Searches = 1, .Competition = 9250}}, {{.Phrase = "new tea"}}};
    // The last search and the key of the stored suggestions are both "tea", so the page finds its
    // list on opening, without a search.
    m_dat.SetInputs({.LastKeywords = "tea", .LastDomains = {}, .RecentKeywords = {}, .RecentDomains = {}});
    m_dat.ReplaceSuggestions(SearchKey(vwSuggestions, "tea", m_project), teas);
    m_dat.Add(teas);
    KeywordWindow &tool = open("pgGetSuggestions");
    const QString pages = QLocale().toString(9250);
    EXPECT_THAT(tool.rows("SuggestTickerTree"),
        UnorderedElementsAre("tea|925|" + pages + "|0.100", "green tea|500|" + pages + "|0.029", "rare tea|1|" + pages + "|< 0.001", "new tea"));
    // Column 3 is the KEI, and a highlighted cell is one with slices. Both trees hold the same
    // four keywords, so one row count serves for either.
    const auto highlighted = [&](const char *tree) {
        QStringList phrases;
        for (int row = 0; row < teas.size(); ++row) {
            if (tool.cell(tree, row, 3).slices)
                phrases += tool.cell(tree, row, 0).text;
        }
        return phrases;
    };
    EXPECT_THAT(highlighted("SuggestTickerTree"), ElementsAre("tea"));
    EXPECT_THAT(highlighted("BasketTree"), ElementsAre("tea"));

    using Create = Ref<core::IPluginExtension>(const Ref<core::IPluginHelper> &, const Ref<IInterface> &);
    // The settings page comes from the library's exported function and knows nothing of the window
    // above. The open window has to take over what Save stores.
    const auto settings = query<core::IPluginConfigurator>(platform::exported<Create>("Termhunter", "CreatePluginConfigurator")({}, {}));
    const std::unique_ptr<QWidget> page(settings->CreatePage(nullptr));
    settings->Load();
    // Range 2 can't be switched on while range 1 is off.
    EXPECT_FALSE(control(*page, "cbHighlightRange2").isEnabled());
    // The first click switches range 1 on, which takes in green tea with its 0.029. The second
    // ends the highlighting in the basket, the tree on the right.
    control<QCheckBox>(*page, "cbHighlightRange1").click();
    control<QCheckBox>(*page, "cbEnableHighlightingRight").click();
    settings->Save();
    EXPECT_THAT(highlighted("SuggestTickerTree"), UnorderedElementsAre("tea", "green tea"));
    EXPECT_THAT(highlighted("BasketTree"), ElementsAre());

    // The ranges mustn't overlap, so range 1 ends 0.001 below the low end of range 0: 0.089 goes
    // with a low end of 0.090.
    control<QDoubleSpinBox>(*page, "edHighlightLow0").stepDown();
    EXPECT_EQ(control<QLabel>(*page, "lbHighlightHigh1").text(), "to 0.089");
    // At 0.01 range 0 would swallow the low end of range 1, which therefore moves down to 0.009.
    control<QDoubleSpinBox>(*page, "edHighlightLow0").setValue(0.01);
    EXPECT_DOUBLE_EQ(control<QDoubleSpinBox>(*page, "edHighlightLow1").value(), 0.009);
    // Load drops the unsaved bounds. The two clicks then undo those that were saved before.
    settings->Load(); // as the next test expects it
    control<QCheckBox>(*page, "cbHighlightRange1").click();
    control<QCheckBox>(*page, "cbEnableHighlightingRight").click();
    settings->Save();
    // service is a local and ends with this body, before the fixture's members do, so the window
    // is closed while the service still exists.
    m_tool.reset();
}

TEST_F(Window, ShowsWhatItHasFoundWhileTheFiguresCome)
{
    LoggedOn service;
    addKeywordCommands(service);
    // The figures are held up for five minutes, so the keyword found has to appear without them.
    service.next("searchq_rescan", {.delay = std::chrono::minutes(5)});
    WebServer site;
    site.set("/", {.body = "<meta name=keywords content=tea>"});
    KeywordWindow &tool = open("pgSpyCompetitors");
    tool.control<QComboBox>("Edit1").setEditText(site.address());
    tool.click("btnStart");
    // Both are needed: the request shows that the search has got as far as the figures, and the
    // empty hint that the list is no longer waiting for them.
    EXPECT_TRUE(QueryToolWindow::waitFor([&] { return !service.requests("searchq_rescan").isEmpty() && tool.hint("SpyTickerTree").isEmpty(); }));
    EXPECT_EQ(tool.rows("SpyTickerTree").size(), 1);
    // The run is still on while it waits for the figures. Stopping it spares the test the five
    // minutes.
    EXPECT_FALSE(tool.control("btnStop").isHidden());
    tool.click("btnStop");
    ASSERT_TRUE(tool.waitUntilIdle());
    m_tool.reset();
}

TEST_F(Window, GetsSuggestionsAndEstimatesWithACaptcha)
{
    LoggedOn service;
    const auto base = addKeywordCommands(service);
    base->phrases = {{"green tea", "400", "800"}};
    // With a captcha set, the analysis below halts until its text is entered.
    base->captcha = "picture";
    KeywordWindow &tool = open("pgGetSuggestions");
    tool.control<QComboBox>("Edit1").setEditText("green tea");
    tool.click("btnStart");
    ASSERT_TRUE(tool.waitUntilIdle());
    tool.choose("SuggestTickerTree", {"Select all"});
    tool.click("btnCopyToReport");
    EXPECT_THAT(tool.rows("BasketTree"), ElementsAre("green tea|400|800|0.216"));

    tool.open("pgAnalizePPC");
    tool.click("btnCheckAll");
    tool.click("btnAnalyze");
    // The input field is created in the course of the run, so it is looked for until it exists.
    ASSERT_TRUE(QueryToolWindow::waitFor([&] { return tool.window->findChild<QWidget *>("edPassword"); }));
    // An empty answer can't be sent.
    EXPECT_FALSE(tool.control("btnOKPassword").isEnabled());
    tool.control<QLineEdit>("edPassword").setText(base->captchaText);
    tool.click("btnOKPassword");
    ASSERT_TRUE(tool.waitUntilIdle());
    EXPECT_THAT(tool.rows("AnalyzePPCTree"), ElementsAre("green tea|400|0.850|0.400|0.340|0.400"));
    // The bar has the same value as the text of its cell, 0.400.
    EXPECT_DOUBLE_EQ(tool.cell("AnalyzePPCTree", 0, 5).bar, 0.4);
    m_tool.reset();
}

} // namespace
