// The analyser's window and its page of the settings, used as a person does.
#include "Coreforms/Plugformbase.h"
#include "Gradecommon/AnCache.h"
#include "Gradecommon/AnData.h"
#include "Pagegrader/AnDB.h"
#include "Pagegrader/Archives.h"
#include "WebServer.h"
#include "core/Coreinst.h"
#include "core/Sites.h"
#include "modal.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "plugin.h"
#include "print.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqctrls/ATCheckedComboBox.h"
#include "zqie/Browser.h"
#include <QListWidget>
#include <QMdiArea>
#include <QMessageBox>
#include <QTabBar>
#include <QTemporaryDir>
#include <QTest>
#include <gmock/gmock.h>

using namespace Pagegrader;
using namespace std::chrono_literals;
using zqStSkinTree::TTree;

using Constructor = Ref<core::IPluginExtension>(const Ref<core::IPluginHelper> &, const Ref<IInterface> &);
// Constructor is a function type, not a pointer, so this one line declares two functions. With C
// linkage the signature is not part of the symbol's name, so a definition with other parameters
// would still link and fail only when called.
extern "C" Constructor CreatePluginForm, CreatePluginConfigurator;

namespace {

// The least that the window can be given as a site: an id, an address and a fixed description. A
// property asked for through Value comes back as an invalid QVariant.
struct Project : Object<core::ISiteGeneric>
{
    Project(int id, const QString &url) : id(id), url(url) {}
    int GetId() const override { return id; }
    int GetServerId() const override { return 0; }
    QString GetUrl() const override { return url; }
    QString GetDescription() const override { return "Teas"; }
    QVariant Value(const QString &) const override { return {}; }
    const int id;
    const QString url;
};

// Gives each test a window over a project of its own with two pages. Tests find controls by object
// name, click and type as a user would, then compare what the window shows or what a fresh read of
// the database returns. The members are destroyed in reverse order, so the form goes before the
// area, the data and the server it was set up with.
class AnalyserWindow : public testing::Test
{
protected:
    // go passes these values to the tab bar as indexes, so their order must be that of the tabs.
    enum Tab { Setup, Advice, Density, SEView, History };

    // Google Test runs this once, before the first fixture object is constructed, so the storage
    // is configured before any m_data exists.
    static void SetUpTestSuite() { core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb")); }
    void SetUp() override
    {
        const auto page = [](const QByteArray &html) { return WebAnswer{.lines = {"Content-Type: text/html"}, .body = html}; };
        // The keywords hold a blank entry and a second "Green Tea" that differs only in case;
        // RetrievesAPagesKeywords expects both to be dropped.
        m_server.set("/a", page("<title>Green tea</title><meta name=keywords content='green tea, ,Green Tea,pots'><h1>Fine green tea</h1>"));
        m_server.set("/b", page("<title>Cups</title>"));
        // The answer comes a minute late, which leaves time to stop a run or close the window
        // while it is still waiting.
        m_server.set("/slow", {.body = "late", .delay = 60s});
        m_data.open(m_project);
        // This order is what choosePage and stored count by: place 0 is /a and place 1 is /b.
        m_data.setList(false, {{{m_server.url("/a")}, {m_server.url("/b")}}});
        m_area.resize(1300, 760);
        m_area.show();
        m_area.activateWindow();
        // The area has to be known before the form is created below, and TearDown takes it back
        // because m_area dies with the fixture.
        Coreforms::SetWindowArea(&m_area);
        m_form = query<core::IPluginForm>(
            CreatePluginForm(std::make_shared<TestPlugin>(PluginName), std::make_shared<Project>(m_project, m_server.url())));
        m_window = m_form->GetWindow();
    }
    void TearDown() override
    {
        // A test may have closed the window itself, as StopsARunBeforeItCloses does; the QPointer
        // is null by then.
        if (m_window)
            m_window->parentWidget()->close();
        // The window may be deleted only after events have been handled, so this waits for it. The
        // area is withdrawn after that, not while a window could still be using it.
        EXPECT_TRUE(waitFor([this] { return !m_window; }));
        Coreforms::SetWindowArea(nullptr);
    }

    // qWaitFor handles events between its checks, so timers and network answers go on. It returns
    // as soon as the condition holds, or false after a minute.
    static bool waitFor(const std::function<bool()> &condition) { return QTest::qWaitFor(condition, 60'000); }
    template<class Control = QAbstractButton>
    Control &get(const char *name, const char *within = nullptr)
    {
        // The cast is to a reference, so a control of another type throws std::bad_cast here
        // instead of giving a null pointer. Pass within for names that occur in several boxes,
        // such as "WB", which is looked up in each report box.
        return dynamic_cast<Control &>(control(within ? control(*m_window, within) : *m_window, name));
    }
    void go(Tab tab) { get<QTabBar>("TopPageControl").setCurrentIndex(tab); }
    void choosePage(size_t place) { get<TTree>("dbgrSetupPages").SetNodeFocused(get<TTree>("dbgrSetupPages").Root()->children()[place]); }
    // Reads the page again from the database by its id, so it tells what the window has saved and
    // not what its fields show.
    TPageRow stored(size_t place = 0) { return m_data.page(m_data.checkedPages(false)[place].Id); }
    void type(const char *field, const QString &text) { QTest::keyClicks(&get<QWidget>(field), text); }
    // The tab bar is disabled while a run goes on, which makes it the tests' sign for a run that
    // has ended.
    bool isIdle() { return get<QWidget>("TopPageControl").isEnabled(); }
    void start()
    {
        get("StartStopTBXButton").click();
        // Without this wait a test would read the report before the run has written it. During a
        // run the same button stops it, so then this waits for the stop.
        EXPECT_TRUE(waitFor([this] { return isIdle(); }));
    }
    QString refusal() // of Start
    {
        // Stays empty if no box appears, so the callers' checks of its beginning fail instead of
        // passing unnoticed. The handler is registered before the click, since the box opens
        // during it.
        QString text;
        inDialog("Sorvane", [&](QDialog &box) {
            text = static_cast<QMessageBox &>(box).text();
            box.reject();
        });
        get("StartStopTBXButton").click();
        EXPECT_TRUE(isIdle());
        return text;
    }
    std::string shown(const char *box) { return get<zqHtmlPreview::HtmlView>("WB", box).html().toStdString(); }
    // Opens the archive anew on each call, so the count follows what was added or deleted since
    // the last one.
    size_t reports() const
    {
        TArchives archives;
        archives.open(ReportFolder(m_project));
        return archives.reports().size();
    }

    static inline int s_projects = 2000;
    // Steps by two so that the next number is free for a test that switches projects: the first
    // test gets 2002 and may use 2003, the second gets 2004.
    const int m_project = s_projects += 2;
    WebServer m_server;
    TANDB m_data;
    QMdiArea m_area;
    Ref<core::IPluginForm> m_form;
    QPointer<QWidget> m_window;
};

using testing::HasSubstr;

TEST_F(AnalyserWindow, KeepsWhatIsBeingTypedWithItsOwnPage)
{
    type("dbedKeyword1", "tea");
    type("memKeywords", "pots");
    // Nothing has confirmed the typed text yet; moving to another page has to store it with the
    // page it was typed for.
    choosePage(1);
    EXPECT_EQ(get<QLineEdit>("dbedKeyword1").text(), "");
    type("dbedKeyword2", "cups");
    // The same for a change of project: "cups" must reach page 1 of the old project, not the new
    // one.
    query<core::IProjectForm>(m_form)->SetProject(std::make_shared<Project>(m_project + 1, "http://other.test"));
    // keywords() leaves out empty fields, and the additional list is appended as the last entry.
    // So below, "cups" typed into the second field comes first, followed by an empty list.
    EXPECT_EQ(stored(0).keywords() << stored(0).KeywordList, QStringList({"tea", "pots"}));
    EXPECT_EQ(stored(1).keywords() << stored(1).KeywordList, QStringList({"cups", ""}));
    go(Density);
    // The new project has no pages, so there is nothing to run and the report box asks for some.
    EXPECT_FALSE(get("StartStopTBXButton").isEnabled());
    EXPECT_THAT(shown("DensityReportBox"), HasSubstr("Add pages"));
}

TEST_F(AnalyserWindow, RetrievesAPagesKeywords)
{
    type("dbedKeyword3", "old");
    get("btnGetKeywords").click();
    ASSERT_TRUE(waitFor([this] { return isIdle(); }));
    // The retrieved words replace all three fields, with an empty one where the page has too few.
    // The former "old" is not lost: it moves to the front of the additional list, before the
    // retrieved words.
    EXPECT_EQ(stored().Keywords, Pagelists::Keywords({"green tea", "pots", ""}));
    EXPECT_EQ(stored().KeywordList, "old, green tea, pots");
}

TEST_F(AnalyserWindow, ShowsWholeAddressesAsSoonAsTheSettingsSaySo)
{
    const auto firstPage = [this] { return get<TTree>("dbgrSetupPages").model()->index(0, 0).data().toString(); };
    const auto settings = core::Storage()->Section(PluginName);
    // The settings outlive this test, so the guard puts the value back however the test ends.
    const auto restore = qScopeGuard([&] { settings->Write("Show Full Path", false); });
    EXPECT_FALSE(firstPage().contains("://"));
    settings->Write("Show Full Path", true);
    // The list must already be redrawn when Post returns, since the next line reads it without
    // waiting for events.
    core::EventManager()->Channel("hubcfg::changes")->Post({}, 1);
    EXPECT_EQ(firstPage(), m_server.url("/a"));
}

TEST_F(AnalyserWindow, LoadsKeywordsFromFilesOfAnyEncoding)
{
    const QTemporaryDir folder;
    // The same word in a one-byte encoding, in UTF-8 and in UTF-16 with a byte order mark, then a
    // table with a header. The third needs its length of 8 because it contains zero bytes, at the
    // first of which the constructor would otherwise stop.
    for (const QByteArray &bytes : {QByteArray("th\xE9\r\n"), QByteArray("th\xC3\xA9"), QByteArray("\xFF\xFEt\0h\0\xE9\0", 8),
                                    QByteArray("Word,Visits\nthe,2\n")}) {
        platform::writeFile(folder.filePath("words.txt"), bytes);
        inDialog("Choose file with keywords", [&](QDialog &dialog) {
            dialog.findChild<QLineEdit *>("fileNameEdit")->setText(folder.filePath("words.txt"));
            dialog.accept();
        });
        get("btnLoadKeywords").click();
    }
    // Each load appends to the list and duplicates stay. Of the table only the first column is
    // taken, without its header.
    EXPECT_EQ(stored().KeywordList, "thé, thé, thé, the");
}

TEST_F(AnalyserWindow, KeepsTheChoicesOfEachPageWithinTheirLimits)
{
    type("dbedKeyword2", "tea");
    go(Advice);
    get("ReportConfKey2TBXCheckBox").click();
    // The click should have cleared the box, but a run needs a keyword and this is the only one
    // there is.
    EXPECT_TRUE(get("ReportConfKey2TBXCheckBox").isChecked()) << "the only keyword";
    get("ReportConfLeaderTBXRadioButton").click();
    for (int rank = 4; rank < 10; ++rank)
        get<zqctrls::TATCheckedComboBox>("ReportConfCompLeadCheckedCombo").SetCheck(rank, true);
    go(Density);
    for (const char *box : {"DensityConfPhrase1TBXCheckBox", "DensityConfPhrase2TBXCheckBox", "DensityConfPhrase4TBXCheckBox",
                            "DensityConfPhrase3TBXCheckBox"})
        get(box).click();
    choosePage(1);
    // The loop asks for ranks 4 to 9, but only bits 4 to 7 are stored: 8 and 9 go beyond the
    // number allowed. Bits 0 and 10 don't come from the loop.
    EXPECT_EQ(stored(0).AdviceRanks, 0b10011110001);
    EXPECT_EQ(stored(0).AdviceComparison.Type, ctRanked);
    // Bit 0 stands for phrases of one word, so bits 0, 1 and 3 are off after their clicks and bit
    // 2, for the box clicked last, is on.
    EXPECT_EQ(stored(0).DensityLengths, 0b10100);
    // Page 1 was never changed, so it must still have the defaults and take nothing over from page
    // 0.
    EXPECT_EQ(stored(1).AdviceComparison.Type, ctNone);
    EXPECT_TRUE(get("DensityConfPhrase1TBXCheckBox").isChecked());
}

TEST_F(AnalyserWindow, TellsWhatARunLacks)
{
    go(Advice);
    EXPECT_TRUE(refusal().startsWith("Keywords not specified to run optimization"));
    go(SEView);
    EXPECT_TRUE(refusal().startsWith("Keywords not specified to run SE View"));
    go(Density);
    get("DensityConfLeaderTBXRadioButton").click();
    EXPECT_TRUE(refusal().startsWith("Enter keyword 1"));
    get("DensityConfURLTBXRadioButton").click();
    EXPECT_TRUE(refusal().startsWith("Enter your competition URL"));
    auto &address = get<QComboBox>("DensityConfURLCombo");
    address.setEditText("file:///etc/passwd");
    EXPECT_TRUE(refusal().contains("Examples:"));

    // Cuts off the seven characters of the scheme with its slashes, so that the address is typed
    // as people often do. The stored one must have them again.
    address.setEditText(m_server.url("/b").mid(7));
    answer("Sorvane", QDialogButtonBox::Yes);
    start();
    // The addresses are kept one to a line, and the one used last is the first line.
    EXPECT_EQ(stored().DensityComparison.Competitors.section(u'\n', 0, 0), m_server.url("/b"));
    EXPECT_THAT(shown("DensityReportBox"), HasSubstr(">cups<"));

    address.setEditText("http://https://shop.test/"); // pasted behind what the field offers
    // Qt emits this on Return or when the field loses focus, not for setEditText, so the test has
    // to do it by hand.
    Q_EMIT address.lineEdit()->editingFinished();
    EXPECT_EQ(stored().DensityComparison.Competitors.section(u'\n', 0, 0), "https://shop.test/");
}

TEST_F(AnalyserWindow, ShowsPagesAsABrowserDoes)
{
    m_server.set("/b", {.lines = {"Content-Type: text/html"}, .body = "<title>Cups</title><script>document.title = 'Scripts'</script>"});
    choosePage(1);
    const auto title = [this] {
        // The browser view may not exist yet; an empty title keeps the wait going until it does.
        const auto *browser = get<QWidget>("PreviewWB").findChild<zqie::BrowserView *>();
        return browser ? browser->title() : QString();
    };
    EXPECT_TRUE(waitFor([&] { return title() == "Cups"; })) << title().toStdString();

    // The address now answers differently. Only a page read by the run, not the one previewed
    // before, has the title "Mugs".
    m_server.set("/b", {.lines = {"Content-Type: text/html"}, .body = "<title>Mugs</title>"});
    type("dbedKeyword1", "tea");
    go(SEView);
    start();
    go(Setup);
    EXPECT_TRUE(QTest::qWaitFor([&] { return title() == "Mugs"; }, 20000)) << "what was read is shown";

    go(SEView);
    start();
    query<core::IProjectForm>(m_form)->SetProject(std::make_shared<Project>(m_project + 1, "http://other.test"));
    go(Setup);
    EXPECT_TRUE(get<QWidget>("PreviewWB").findChild<zqie::BrowserView *>()->isHidden()) << "no page of the project before";
}

TEST_F(AnalyserWindow, ShowsTheBeginningOfALongPagesLists)
{
    QByteArray page = "<title>Long</title>";
    // One link for each number from 0 to 3999. The report shows the first 200, so /page199 is the
    // last one listed and 3800 rows remain.
    for (int i = 0; i < 4000; ++i)
        page += "<a href=/page" + QByteArray::number(i) + ">green tea " + QByteArray::number(i) + "</a> ";
    m_server.set("/b", {.body = page + "<img src=last.png>"});
    choosePage(1);
    type("dbedKeyword1", "green tea");

    go(SEView);
    start();
    auto &view = get<zqHtmlPreview::HtmlView>("WB", "SEReportBox");
    for (const char *text : {"/page199<", "More rows: 3800.", "last.png"})
        EXPECT_TRUE(view.html().contains(text)) << text;
    EXPECT_EQ(view.html().count("Show the whole report"), 2);
    auto &tabs = get<QTabBar>("TopPageControl"); // the first report has brought the last tab
    EXPECT_TRUE(waitFor([&] { return tabs.rect().contains(tabs.tabRect(History).center()); }));
    // The leading space makes this match the link's text, "green tea 3999", and not its address.
    EXPECT_FALSE(view.html().contains(" 3999"));
    // Openings with attributes must be as many as the closings that are left for them: the cut may
    // not fall inside a marked keyword and leave it open.
    EXPECT_EQ(view.html().count("<b "), view.html().count("</b>") - view.html().count("<b>"));

    view.setFocus();
    QTest::keyClick(&view, Qt::Key_Tab);
    // The text before the words includes the href of their own link. With n of them, the first Tab
    // has reached link 1 and the loop adds n - 1 more, which ends on the link to the whole report.
    for (qsizetype links = view.html().section("Show the whole", 0, 0).count("href="); links > 1; --links)
        QTest::keyClick(&view, Qt::Key_Tab);
    QTest::keyClick(&view, Qt::Key_Return);
    EXPECT_TRUE(view.html().contains("/page3999<"));
}

TEST_F(AnalyserWindow, StoresOnlyAreasThatDifferFromTheEngines)
{
    go(Density);
    const auto edit = [this](const char *button) {
        inDialog("Density analysis settings - Google", [button](QDialog &dialog) {
            control<QAbstractButton>(dialog, button).click();
            press(dialog, QDialogButtonBox::Ok);
        });
        get("DensitySEConfBtn").click();
        // With no record stored, a default TDensityAreas is compared instead, so the caller
        // needn't tell the two apart.
        return m_data.densityAreas(0).value_or(TDensityAreas()).Areas;
    };
    EXPECT_EQ(edit("TitleCB_0"), 1212);
    EXPECT_EQ(edit("BtnSetDef"), 0);
}

TEST_F(AnalyserWindow, ShowsAndDeletesReports)
{
    auto &tabs = get<QTabBar>("TopPageControl");
    EXPECT_FALSE(tabs.isTabVisible(History));
    type("dbedKeyword1", "green tea");
    // Four reports for page 0, two of them on density. The later run for page 1 makes five.
    for (const Tab tab : {SEView, Advice, Density, Density}) {
        go(tab);
        start();
    }
    EXPECT_THAT(shown("OptimizeReportBox"), HasSubstr("Web page analysis"));
    EXPECT_THAT(shown("SEReportBox"), HasSubstr(">green tea</b>"));
    choosePage(1);
    EXPECT_THAT(shown("DensityReportBox"), HasSubstr("No report yet"));
    start();

    choosePage(0);
    auto &list = get<QListWidget>("List", "DensityReportBox");
    // The list under the density report has neither the other kinds of report nor those of other
    // pages.
    ASSERT_EQ(list.count(), 2);
    list.item(1)->setCheckState(Qt::Checked);
    answer("Confirmation", QDialogButtonBox::Yes);
    get("btDeleteSelected", "DensityReportBox").click();
    EXPECT_EQ(reports(), 4u);

    go(History);
    EXPECT_THAT(shown("FArchive"), HasSubstr("Web page analysis"));
    auto &tree = get<TTree>("htvArc");
    // Child 1 is the page with the older reports. Deleting one of the four leaves three: one for
    // the newer page and two for this one.
    tree.SetNodeFocused(tree.Root()->children()[1]->children()[0]);
    answer("Confirmation", QDialogButtonBox::Yes);
    get("tbbDelete").click();
    EXPECT_THAT(shown("FArchive"), testing::Not(HasSubstr("Web page analysis"))) << "a further click must not delete the newest report";
    for (const size_t left : {2u, 0u}) { // the newer page is on top
        tree.setSelected({tree.Root()->children().front()});
        // all is computed when the handler is made, before anything is deleted: 3 - 2 = 1 report
        // in the first round, 2 - 0 = 2 in the second. The question has a line break for each
        // report and one more.
        inDialog("Confirmation", [&, all = reports() - left](QDialog &question) {
            EXPECT_EQ(static_cast<QMessageBox &>(question).text().count(u'\n'), int(all) + 1) << "all reports of the page";
            press(question, QDialogButtonBox::Yes);
        });
        get("tbbDelete").click();
        EXPECT_EQ(reports(), left);
    }
    EXPECT_EQ(QDir(ReportFolder(m_project)).entryList({"*.htm"}), QStringList());
    // With the last report gone the tab has nothing to show, so it hides and the window returns to
    // the first tab.
    EXPECT_FALSE(tabs.isTabVisible(History));
    EXPECT_EQ(tabs.currentIndex(), Setup);
}

TEST_F(AnalyserWindow, IsWalkedByTabInTheOrderOfItsPicture)
{
    type("dbedKeyword1", "tea");
    go(Advice);
    // Tab moves the focus only in an active window, so without one the rest would tell nothing.
    ASSERT_TRUE(QTest::qWaitForWindowActive(&m_area, 60'000));
    get<QWidget>("dbgrSetupPages").setFocus();
    for (const char *next : {"ManageBtn", "ReportConfKey1TBXCheckBox", "ReportConfDontCompTBXRadioButton", "cbxAnalyseODP", "WB",
                             "StartStopTBXButton"}) {
        // The key goes to whatever has the focus now, so one wrong stop makes the later
        // expectations fail too. Look at the first failure.
        QTest::keyClick(m_window->focusWidget(), Qt::Key_Tab);
        EXPECT_EQ(m_window->focusWidget()->objectName().toStdString(), next);
    }
}

TEST_F(AnalyserWindow, StopsARunBeforeItCloses)
{
    go(Density);
    get("DensityConfURLTBXRadioButton").click();
    get<QComboBox>("DensityConfURLCombo").setEditText(m_server.url("/slow"));
    get("StartStopTBXButton").click();
    start(); // which is Stop now
    get("StartStopTBXButton").click();
    // The first close is answered with No and must leave both the window and its run alive.
    answer("Sorvane", QDialogButtonBox::No);
    m_window->parentWidget()->close();
    EXPECT_FALSE(isIdle());
    const QString locks = platform::programFile("locks"); // meanwhile the disk fails
    // A plain file takes the folder's place, so that nothing can be created under that name. The
    // window must close all the same.
    ASSERT_TRUE(QFile::rename(locks, locks + u'2'));
    platform::writeFile(locks, {});
    answer("Sorvane", QDialogButtonBox::Yes);
    m_window->parentWidget()->close();
    EXPECT_TRUE(waitFor([this] { return !m_window; }));
    // The file has to go before the folder can have its name back, and later tests need the
    // folder.
    EXPECT_TRUE(QFile::remove(locks) && QFile::rename(locks + u'2', locks));
    EXPECT_EQ(reports(), 0u);
}

TEST(AnalyserReports, BelongToOnePage)
{
    // Neither the case of the host nor a slash at the end makes another page, while the case of a
    // path does, as two checks below show.
    EXPECT_TRUE(SameAddress("http://Shop.test/teas/", "http://shop.test/teas"));
    EXPECT_TRUE(SameAddress("http://shop.test/teas", "https://www.teashop.test/teas")) << "it has moved";
    EXPECT_FALSE(SameAddress("http://shop.test/teas", "/teas")) << "a local page";
    EXPECT_FALSE(SameAddress("http://shop.test/Teas", "http://shop.test/teas"));
    EXPECT_FALSE(SameAddress("/site/Teas.html", "/site/teas.html"));
}

TEST(AnalyserSettings, AreSavedAndReset)
{
    QWidget dialog;
    const auto page = query<core::IPluginConfigurator>(CreatePluginConfigurator(std::make_shared<TestPlugin>(PluginName), {}));
    page->CreatePage(&dialog);
    page->Load();
    for (const char *box : {"FrenchCB", "CompOnThePageCB", "CompOffThePageCB"})
        control<QAbstractButton>(dialog, box).click();
    control<QSpinBox>(dialog, "CacheActiveSpeenEdit").setValue(9);
    // Reads everything back through a new cache object, so that values merely held by the page
    // can't pass for saved ones.
    const auto saved = [] {
        Gradecommon::TAnCache cache(platform::programFolder() + "/Cache/Analyser/");
        cache.ReadUserParams();
        return Gradecommon::GetAnSettings().Dictionaries
            << cache.UserParams["COMPONTHEPAGE"] << cache.UserParams["COMPOFFTHEPAGE"] << QString::number(cache.LifeTime);
    };
    page->Save();
    // Both comparison boxes were clicked, yet the second is still 1: the two can't be off
    // together.
    EXPECT_EQ(saved(), QStringList({"English", "French", "0", "1", "9"}));
    // This button stores the defaults at once; no Save follows before they are read.
    control<QAbstractButton>(dialog, "SetDefaultBtn").click();
    EXPECT_EQ(saved(), QStringList({"English", "1", "1", "3"}));
}

} // namespace
