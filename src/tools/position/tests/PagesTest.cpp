// What all report pages share, shown by two small pages of the test's own.
#include "Crawlcfg/uConfObjIntf.h"
#include "JXSEBaseDlg/HistoryBaseForm.h"
#include "JXSEBaseDlg/ReportOutput.h"
#include "JXSECmn/Common.h"
#include "JXSECmn/Tools.h"
#include "JXSEDlg/ReportNodes.h"
#include "Pickframe/Pickframe.h"
#include "Posicore/reports/RankDocframe.h"
#include "Posicore/reports/RankReports.h"
#include "TeaShop.h"
#include "ToolWindow.h"
#include "core/Fields.h"
#include "framework/contracts/Renderers.h"
#include "framework/contracts/Report.h"
#include "jxFactory/Data.h"
#include "platform/system/Files.h"
#include "shoot.h"
#include "zqExport/ExportSave.h"
#include "zqExport/SaveDlgEx.h"
#include "zqTreeTable/uTreeTable.h"
#include <QCheckBox>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QScopedValueRollback>
#include <QTabBar>
#include <QToolButton>

using namespace JXSEBaseDlg;
using namespace Posicore;
using testing::HasSubstr;
using zqStSkinTree::TCell;

namespace {

// A row for each query, "engine keyword|position<position before"; its second view has Alpha only.
class TRatePage : public TRankDocframe
{
public:
    // Views and ViewIds go together by position: the first view is "_by_se", the second "_by_key".
    // The report engine puts the comparison before such an id, as in "best_by_se".
    explicit TRatePage(TReportManagerFrame &manager)
        : TRankDocframe(manager, {.Page = {.SettingsName = "Zarazi\\Reports\\Test\\", .NoDataPage = "Templates/Zarazi/ZaraziMySiteReport.htm",
                                      .Views = {"All", "Alpha"}, .ReportId = "RK12", .FullName = "Ranking Analysis"},
                                     .Editor = {.se = true, .keyword = true}, .ViewIds = {"_by_se", "_by_key"}})
    {
        // Takes the place of a filter editor. The assignment sets the condition and its value,
        // true, accepts the filter, so each new filter in these tests lets through the queries
        // that have fallen.
        UseFilters([](TRankFilter &filter) { return filter.MovedDown = true; });
        // The action does nothing; it is there so that the page has a history button to be
        // enabled, disabled and reached by Tab.
        AddHistoryAction("Changes history", [] {});
    }

private:
    std::shared_ptr<TComparedScans> NewData() const override { return std::make_shared<TRankData>(Project(), Selection()); }
    // The cells hold nothing but the index of their row, and the text is made when a cell is
    // drawn. Filter and view are therefore settled here, by which indexes get into the table.
    void BuildView(TReportThread &view) override
    {
        const TCmpDataArr &rows = Data<TRankData>().Top();
        const auto table = view.Table = zqTreeTable::TreeTable();
        for (int column = 0; const char *caption : {"Query", "Position"}) {
            table->Columns().Add(column);
            table->Columns().SetCaption(caption);
            // The rows are captured by reference and belong to the page's data, so the table may
            // be drawn only as long as these data live. The column is captured by value, since the
            // loop goes on changing it.
            table->SetDraw(0, column, zqTreeTable::CellDraw([&rows, column, this](qintptr index, TCell &cell) {
                const TCmpData &row = rows[index];
                const TSelection &all = Data().Selection();
                // For green tea on Alpha, now at 3 and at 5 before, the two cells are "Alpha green
                // tea" and "3<5". A query whose answer is still awaited shows dots instead.
                cell.text = !column ? all.Engines[all.EngineIndex(row.Engine)].Name + ' ' + all.Keywords[all.KeywordIndex(row.Keyword)].Text
                    : row.IsPending() ? "..." : QString("%1<%2").arg(row.Current.Position).arg(row.Compared.Position);
            }));
            ++column;
        }
        // Without a scan date no row is added, which leaves the table empty and lets the page show
        // its message instead.
        for (int i = 0; i < rows.size() && !view.Dates.isEmpty(); ++i) {
            if (Filter().Passes(rows[i]) && (view.SubType == 0 || rows[i].Engine == TeaShop::Alpha) && table->Row(i)) {
                table->Cell(0).SetValue(i);
                table->Cell(1).SetValue(i);
            }
        }
        // The summary is made from all rows that pass the filter, whichever view is chosen, so the
        // counters stay the same when the view changes.
        SetSummary(view, Summarize(rows, Filter()));
    }
};

// Does at once what its script says for each run: "ok", "fail", "wait" until it is stopped, or "throw".
struct ScriptedScan : Object<JXSEIntf::IJXSEScan>
{
    // Static, as the page creates the scanner itself and a test has no way to reach the object.
    // Each test case must set the script and clear the runs, or it would go on with those of the
    // one before.
    static inline QStringList script, runs;
    static inline int phases = 1;

    // Notes the call, then takes the next step off the script; a script that has run out means
    // "ok". A throw comes before any progress is told, and "wait" tells its progress but doesn't
    // finish, so the scan stays open until Stop.
    void run(const char *kind)
    {
        runs += kind;
        const QString step = script.isEmpty() ? "ok" : script.takeFirst();
        if (step == "throw")
            throw Exception("No connection");
        JXSEJobCmn::TJXSEJobCmpProgressEventData data;
        data.Progress.Details.append(JXSEJobCmn::TSEWorkProgressDetailRecord{.State = step == "fail" ? JXSEJobCmn::tsFailed : JXSEJobCmn::tsDone});
        connector->DoScanProgress(data);
        if (step != "wait")
            connector->DoFinish();
    }
    void Init(JXSEIntf::TJXSEScanTaskConnectorCmp *given) override { connector = given; }
    void Start() override { run("start"); }
    void RescanErrors() override { run("rescan"); }
    bool HasNextPhase() override { return phases > 1; }
    bool CanStartNextPhase(QString &) override { return true; }
    // Counts down before it runs, so two phases mean one start and one further phase, after which
    // HasNextPhase is false.
    void StartNextPhase() override { --phases, run("phase"); }
    void Stop(bool) override { runs += "stop", connector->DoFinish(); }
    void StartUp() override {}
    void DeStartUp() override {}
    void Suspend() override {}
    void Resume() override {}
    bool IsSuspended() override { return false; }
    bool GetCurrentStatus() override { return false; }
    JXSEIntf::TJXSEScanTaskConnectorCmp *connector = nullptr;
};

class TCountPage : public TBaseZaraziDocframe
{
public:
    // Static for the same reason as the script: the builder is made inside the page. Whoever sets
    // it has to reset it, as it would break each later build in the program.
    static inline bool isBroken = false;
    explicit TCountPage(TReportManagerFrame &manager) : TBaseZaraziDocframe(manager, {{.SettingsName = "Zarazi\\Reports\\Count\\"}}) {}
    void ErrorScan() override {}

private:
    struct TBuilder : TReportThread
    {
        // Fails in the step that fetches the data, before FillReport, so the report that was built
        // earlier is still whole when the error arrives.
        void MakeData() override
        {
            if (isBroken)
                throw Exception("The <disk> is gone");
        }
        void FillReport() override
        {
            const auto row = new JXSEDlg::TTextDataNode(NewRoot());
            // The name looks like a formula, contains markup and resembles a variable of the
            // template. Whoever writes it to a file has to treat it as plain text in all three
            // respects.
            row->SetName("=1+1 <b> Var_ReportDescription");
            const auto count = new JXSEDlg::TChangesDataSubNode(row, 1);
            // Too large for 32 bits. Compared with 1 the change is 4999999999, which the export
            // has to show in full.
            count->Value = 5'000'000'000;
            count->CompareValue = 1;
            Counters = {.Found = 2, .NotFound = 3, .Up = 1};
        }
        void BuildTree(zqStSkinBaseControl::TstVTree &tree) override
        {
            // May be called again for the same tree, so it adds only the titles that are missing:
            // "Site" while there is none, then "Pages".
            while (tree.GetTitles().GetColumnCount() < 2)
                tree.GetTitles().AddColumn(tree.GetTitles().GetColumnCount() ? "Pages" : "Site", 200);
        }
    };
    std::shared_ptr<TReportThread> CreateNewBuildReportThread() override { return std::make_shared<TBuilder>(); }
    Ref<JXSEIntf::IJXSEScan> CreateScanner() override { return std::make_shared<ScriptedScan>(); }
};

// An ordinary function for each page class, since the table of pages below holds functions that
// create a page and a constructor can't be one.
template<class Page>
TBaseDocframe *make(TReportManagerFrame &manager)
{
    return new Page(manager);
}
const ToolWindow::Pages pages{{"ZaraziMySiteRateReport", make<TRatePage>}, {"ZaraziIdxMySiteReport", make<TCountPage>}};

// The counts are on the second tab. Switching starts a build, hence the wait.
void openCounts(const ToolWindow &tool)
{
    tool.control<QTabBar>("ReportTBXPageControl").setCurrentIndex(1);
    tool.waitUntilIdle();
}

QString buttonText(const ToolWindow &tool, const char *name = "StartStopTBXButton")
{
    return tool.control<QAbstractButton>(name).text();
}

} // namespace

TEST(Pages, OfferToConfigureUntilAProfileCanScan)
{
    // The store outlives the program's run, so a profile left behind would make the page ready
    // from the start.
    TProjectStore("https://new.test/").Remove();
    const ToolWindow tool("https://new.test/", pages);
    EXPECT_EQ(buttonText(tool), "Configure");
    EXPECT_TRUE(tool.message().contains("Press <b>Configure</b>"));
    EXPECT_TRUE(tool.status().startsWith("Not ready for scanning."));

    // A second store object for the same address changes the profile past the window. The window
    // has to notice this by itself and turn from "Configure" to "Start".
    TProjectStore("https://new.test/").ProfileChange([](TProfileDocument &document) { // as another window would
        document.PutProfile(repMySite, {.Name = "Mine", .Engines = {TeaShop::Alpha}, .Keywords = {document.PutKeyword({.Text = "tea"})}});
    });
    tool.waitUntilIdle();
    EXPECT_EQ(buttonText(tool), "Start");
    EXPECT_EQ(buttonText(tool, "btnProfile"), "Mine");
    EXPECT_TRUE(tool.message().contains("No results yet"));
}

TEST(Pages, ShowWhatWithdrawnEnginesHaveFound)
{
    const TeaShop shop;
    // An id that no known engine has. The name shown for it is made from the number without its
    // sign.
    constexpr int withdrawn = -999999;
    shop.changeProfile(repMySite, [](TNamedProfile &profile) { profile.Engines = {withdrawn}, profile.Keywords = {TeaShop::Green}; });
    // A result from the time when the engine could still be asked: position 3 and nothing before
    // it. It must stay readable although no new scan is possible.
    shop.store.StoreResults(repMySite, shop.third, {{withdrawn, TeaShop::Green, 0, {}, {TeaShop::hit(3, "/green")}}});
    const ToolWindow tool(shop.url, pages);
    EXPECT_EQ(tool.rows(), QStringList({"Search engine 999999 green tea|3<0"}));
    EXPECT_TRUE(tool.control("pnWithdrawn").isVisible());
    EXPECT_EQ(buttonText(tool), "Configure") << "nobody can be asked";
    // A loaded copy: the places are added to it and selected from it, and nothing here writes them
    // back to the store.
    TProfileDocument document = shop.store.ProfileLoad();
    QList<int> places;
    for (const char *place : {"Oslo", "Bergen"})
        places += document.PutLocation({.Engine = withdrawn, .Text = place});
    const int id = document.PutProfile(repMySite, {.Name = "Places", .Engines = places});
    QStringList names;
    for (const TEngine &engine : Select(document, repMySite, id).Engines)
        names += engine.Name;
    EXPECT_EQ(names, QStringList({"Search engine 999999 (Oslo)", "Search engine 999999 (Bergen)"}));

    // One engine that can be asked is enough for "Start". The old result belongs to the withdrawn
    // engine alone, so the panel goes and the page says that there are no results yet.
    shop.changeProfile(repMySite, [](TNamedProfile &profile) { profile.Engines = {withdrawn, TeaShop::Alpha}; });
    tool.waitUntilIdle();
    EXPECT_EQ(tool.message().contains("No results yet"), true);
    EXPECT_FALSE(tool.control("pnWithdrawn").isVisible());
    EXPECT_EQ(buttonText(tool), "Start");
}

TEST(Pages, OfferOnlyAnotherTryWhileTheirProfilesCantBeRead)
{
    const TeaShop shop;
    shop.storeThreeDays();
    const auto database = JXSECmn::ToolDatabase("zarazi");
    const auto setDocument = [&](const QString &sql) { execute(*database, "UPDATE TAB_PROFILES SET DOC = " + sql + " WHERE ID = :ID", {{"ID", shop.store.Id()}}); };
    const ToolWindow tool(shop.url, pages);
    // A character in front makes the document unreadable without losing any of it, so that cutting
    // off the first character later restores it exactly.
    setDocument("'x' || DOC");
    // Leaving the page and coming back makes it load the profile again, which now fails.
    openCounts(tool);
    tool.control<QTabBar>("ReportTBXPageControl").setCurrentIndex(0);
    tool.waitUntilIdle();
    for (const char *control : {"btnFilter", "btnProfile", "StartStopTBXButton"})
        EXPECT_FALSE(tool.control(control).isEnabled()) << control;
    // A profile that can't be read must not pass for one that is missing. The page would otherwise
    // invite the user to configure anew and to overwrite what is only unreadable for now.
    EXPECT_TRUE(tool.page().View().ShowsReport()) << "it asks to be configured";

    setDocument("SUBSTRING(DOC FROM 2)");
    // The button on the failure panel tries again. The filter below works only if the profile has
    // really been loaded.
    tool.control("pnFailure").findChild<QPushButton *>()->click();
    tool.waitUntilIdle();
    EXPECT_FALSE(tool.control("pnFailure").isVisible());
    tool.choose("btnFilter", "New filter", "Fallen");
    EXPECT_EQ(tool.rows(), QStringList({"Alpha black tea|12<4"}));
}

TEST(Pages, KeepViewComparisonAndFilterByProject)
{
    const TeaShop shop;
    shop.storeThreeDays();
    const auto day = [](QDate date) { return JXSECmn::FormatDateShort(date); };
    int project = 0;
    {
        // The block closes the first window, so that the second one can get its state only from
        // what was stored.
        const ToolWindow tool(shop.url, pages);
        project = tool.project;
        // A folder with the name of the file that is written first makes each attempt to save the
        // settings fail for as long as it exists.
        const QString inTheWay = platform::programFolder() + "/registry.json.new"; // a full disk changes nothing of it
        ASSERT_TRUE(QDir().mkdir(inTheWay));
        // Declared after the window and so destroyed before it: the folder is gone by the time the
        // window closes. It also goes when an assertion leaves the test early.
        const auto free = qScopeGuard([&] { QDir().rmdir(inTheWay); });
        EXPECT_EQ(tool.rows().first(), "Alpha green tea|3<5");
        EXPECT_EQ(tool.status(), "Last scan date: " + day(shop.third) + "|Comparing to the scan of: " + day(shop.second));
        EXPECT_EQ(tool.control<QLabel>("lblFound").text(), "4");
        EXPECT_TRUE(tool.control("pnAbsent").isVisible());

        tool.control("pnAbsent").findChild<QToolButton *>()->click();
        // The second button is the view "Alpha", which halves the six rows of two engines and
        // three keywords.
        tool.control("Tab").findChildren<QAbstractButton *>()[1]->click();
        tool.choose("btnComp", day(shop.first));
        // Compared with the first day, green tea went from 2 to 3 and black tea from 4 to 12.
        // Nothing has risen, so the filter for risen queries leaves no row and the message must
        // blame the filter, not a missing scan.
        tool.choose("btnFilter", DefaultFilters()[4].Name);
        tool.click("btSumClose");
        // The filter was chosen by its place in the list, and this makes sure that the place still
        // holds the one that is meant.
        ASSERT_EQ(DefaultFilters()[4].Id, TRankFilter::OnlyUp);
        EXPECT_TRUE(tool.message().contains("No results match the filter"));
        tool.choose("btnFilter", "New filter", "Fallen");
        EXPECT_EQ(tool.rows(), QStringList({"Alpha green tea|3<2", "Alpha black tea|12<4"}));
    }
    const ToolWindow tool(shop.url, pages, project);
    EXPECT_EQ(tool.rows(), QStringList({"Alpha green tea|3<2", "Alpha black tea|12<4"}));
    EXPECT_EQ(buttonText(tool, "btnFilter"), "Fallen");
    EXPECT_FALSE(tool.control("pnSum").isVisible());
    EXPECT_FALSE(tool.control("pnAbsent").isVisible());

    // The same address under another project number. View, comparison and filter are kept by
    // project, so this one starts with the defaults and shows all six rows.
    query<core::IProjectForm>(tool.window)->SetProject(std::make_shared<ToolWindow::Site>(9000, shop.url));
    tool.waitUntilIdle();
    EXPECT_EQ(tool.rows().size(), 6) << "another project has its own";
}

TEST(Pages, AskOnceForTheScanThatNewRulesNeed)
{
    const TeaShop shop;
    shop.storeThreeDays();
    const ToolWindow tool(shop.url, pages);
    for (const bool hasNewRules : {false, true}) {
        // The mark is kept by project and profile. While it is set, the page must not also show
        // its panel about absent queries.
        core::writeValues(QString("Zarazi\\Reports\\Test\\%1\\rescan").arg(tool.project), {{QString::number(tool.page().ProfileId()), hasNewRules}});
        tool.page().BuildReportPartial();
        tool.waitUntilIdle();
        EXPECT_NE(tool.control("pnAbsent").isVisible(), hasNewRules);
    }
}

TEST(Pages, AreWalkedByTabAsTheyAreSeen)
{
    const TeaShop shop;
    shop.storeThreeDays();
    const ToolWindow tool(shop.url, pages);
    // Key presses go to the focused widget, and there is none before the window is active.
    ASSERT_TRUE(QTest::qWaitForWindowActive(tool.window->window()));
    tool.control("ReportTBXPageControl").setFocus();
    QStringList stops;
    // Ends at the history button, or after 20 steps if the chain never gets there. Widgets without
    // a name are dropped afterwards, as only the order of the named ones counts.
    for (int i = 0; i < 20 && !stops.contains("btnHistory"); ++i) {
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Tab);
        stops += QApplication::focusWidget()->objectName();
    }
    stops.removeAll(QString());
    EXPECT_EQ(stops.join(u' '), "lbTeachMe btnFilter btnProfile btnNone btnComp btnBest Report btSumClose StartStopTBXButton btnHistory");
}

TEST(Pages, CopyRenameAndDeleteProfilesWithoutUndoingOthersEdits)
{
    const TeaShop shop;
    const ToolWindow tool(shop.url, pages);
    // With a single profile there must be nothing to delete, since the page always needs a current
    // one.
    EXPECT_FALSE(ToolWindow::entry(tool.control("btnProfile").findChild<QMenu *>(), "Delete")->isEnabled());
    int oslo = 0; // of an engine that isn't checked now
    // Reads the stored selection itself. An engine that is known but not checked doesn't show in
    // the list of selected engines, yet it has to be carried along.
    const auto enginesOf = [](const TProfileDocument &document, int profile) {
        return Profile_Init(document.Root(), repMySite)->GetChild(profile)->GetChild(field::SelectedEngines);
    };
    // Edits the document behind the window's back: a fourth keyword, and a place that is listed
    // but not checked. Copying from what the window had loaded would lose both.
    shop.store.ProfileChange([&](TProfileDocument &document) {
        document.PutKeyword({.Text = "oolong"});
        oslo = document.PutLocation({.Engine = TeaShop::Alpha, .Text = "Oslo"});
        enginesOf(document, document.CurrentProfile(repMySite)->Id)->SetValue(oslo, false);
    });
    tool.choose("btnProfile", "Save profile as", "Copy");
    tool.choose("btnProfile", "Rename", "Weekly");
    const TNamedProfile current = *shop.store.ProfileLoad().CurrentProfile(repMySite);
    EXPECT_EQ(current.Name, "Weekly");
    // The copy has the three keywords of its model, not the fourth, which no profile has selected.
    EXPECT_EQ(current.Keywords.size(), 3);
    EXPECT_TRUE(enginesOf(shop.store.ProfileLoad(), current.Id)->IsValue(oslo));
    EXPECT_EQ(tool.page().ProfileId(), current.Id);

    answer("Confirm", QDialogButtonBox::Yes);
    tool.choose("btnProfile", "Delete");
    EXPECT_EQ(buttonText(tool, "btnProfile"), "Teas");
    EXPECT_EQ(shop.store.ProfileLoad().Profiles(repMySite).size(), 1);
    // Deleting a profile leaves the keywords alone, as these belong to the project and not to one
    // profile.
    EXPECT_EQ(shop.store.ProfileLoad().Keywords().size(), 4);
}

TEST(Pages, StoreANewProfileOnlyWhenItsEditorIsLeftWithOk)
{
    const TeaShop shop;
    const ToolWindow tool(shop.url, pages);
    // Each dialog blocks the call that opens it, so the handlers are set from the outside in: the
    // one for the editor before the command, the one for the keywords before its button is
    // clicked. The result is the number of profiles in the store.
    const auto edit = [&](const QString &command, const QString &name, QDialogButtonBox::StandardButton button) {
        inDialog("Profile manager", [button, &tool](QDialog &editor) {
            EXPECT_FALSE(tool.control("ReportTBXPageControl").isEnabled()) << "its page has to stay";
            // The list of engines is found by its interface, since a search by widget type can't
            // name it.
            for (QWidget *each : editor.findChildren<QWidget *>()) {
                if (const auto engines = dynamic_cast<Pickframe::IPickframe *>(each))
                    engines->SetChecked({"-1604"});
            }
            inDialog("Keywords", [](QDialog &dialog) {
                control<QPlainTextEdit>(dialog, "MultiEdit").setPlainText("oolong");
                press(dialog, QDialogButtonBox::Ok);
            });
            control<QPushButton>(editor, "btnKeyAdd").click();
            press(editor, button);
        });
        tool.choose("btnProfile", command, name);
        return shop.store.ProfileLoad().Profiles(repMySite).size();
    };
    // A cancelled editor leaves no trace: still one profile, and the old one is current. After Ok
    // the new one is stored, current and ready to scan.
    EXPECT_EQ(edit("New", "Second", QDialogButtonBox::Cancel), 1);
    EXPECT_EQ(buttonText(tool, "btnProfile"), "Teas");
    EXPECT_EQ(edit("New", "Second", QDialogButtonBox::Ok), 2);
    EXPECT_EQ(buttonText(tool, "btnProfile"), "Second");
    EXPECT_EQ(buttonText(tool), "Start");

    // Cancel while editing an existing profile must not be taken for the cancelling of a new one,
    // which would remove it: both profiles stay.
    answer("Profile manager", QDialogButtonBox::Cancel);
    tool.choose("btnProfile", "Edit");
    EXPECT_EQ(shop.store.ProfileLoad().Profiles(repMySite).size(), 2);
}

TEST(Pages, OpenOnTheDashboardsReportAndProfile)
{
    const TeaShop shop;
    int other = 0;
    shop.store.ProfileChange([&](TProfileDocument &document) { other = document.PutProfile(repMySite, {.Name = "Other"}); });
    const ToolWindow tool(shop.url, pages);
    openCounts(tool);
    const auto layout = JXSECmn::NewNamedValues();
    layout->SetValue("report::id", "dash_SiteRankings");
    layout->SetValue("profile::id", other);
    // While the lock is held the window may note the wish but not carry it out.
    auto lock = tool.window->Lock(); // a command of the page waits for its work
    // Turns null if the page is deleted. The page must live on after ApplyLayout, since its own
    // command may still be running.
    const QPointer page = &tool.page();
    tool.window->ApplyLayout(layout);
    ASSERT_TRUE(page);
    EXPECT_EQ(tool.control<QTabBar>("ReportTBXPageControl").currentIndex(), 1);
    // Only now may the window change to the other tab and choose the profile, and it has to do so
    // without being asked again.
    lock.reset();
    EXPECT_TRUE(tool.waitFor([&] { return tool.control<QTabBar>("ReportTBXPageControl").currentIndex() == 0; }));
    tool.waitUntilIdle();
    EXPECT_EQ(buttonText(tool, "btnProfile"), "Other");
}

TEST(Pages, KeepTheirRowsWhileTheseArePrinted)
{
    const TeaShop shop;
    shop.storeThreeDays();
    const ToolWindow tool(shop.url, pages);
    const QStringList rows = tool.rows();
    // Starts a build that isn't finished when the lock is taken. Neither this one nor the one due
    // to the profile change may replace the rows under the printer.
    tool.page().BuildReportPartial(); // another view was chosen just before
    auto printing = tool.window->Lock();
    shop.changeProfile(repMySite, [](TNamedProfile &profile) { profile.Keywords = {TeaShop::Green}; });
    // Here the wait is expected to fail: in 700 milliseconds the rows must not change.
    EXPECT_FALSE(QTest::qWaitFor([&] { return tool.rows() != rows; }, 700));
    printing.reset();
    // Both conditions are needed, as a table that is just being rebuilt is empty and therefore has
    // fewer rows too.
    EXPECT_TRUE(tool.waitFor([&] { return tool.rows().size() < rows.size() && !tool.rows().isEmpty(); }));
}

TEST(Pages, FollowAScanAndTellItsErrors)
{
    const TeaShop shop;
    shop.storeThreeDays();
    FakeEngines engines;
    // Alpha finds green tea at 2, Beta refuses, and the answer for white tea is held back, so that
    // the scan can be looked at halfway.
    engines.show(FakeEngines::Alpha, "green tea", {{2, "https://www.shop.test/green"}});
    engines.refuse(FakeEngines::Beta, 2);
    engines.hold("white tea", 1);
    const ToolWindow tool(shop.url, pages);
    tool.page().View().Tree().SetNodeFocused(tool.page().View().Tree().Root()->shown()[1]);
    tool.click("StartStopTBXButton");
    // Results show while the scan runs, compared with the last complete scan: green tea was at 3,
    // black tea was at 12 and is no longer found, and white tea still waits.
    EXPECT_TRUE(tool.waitFor([&] { return tool.rows().mid(0, 3) == QStringList{"Alpha green tea|2<3", "Alpha black tea|0<12", "Alpha white tea|..."}; }));
    EXPECT_EQ(buttonText(tool), "Stop");
    EXPECT_FALSE(tool.control<QTabBar>("ReportTBXPageControl").isTabEnabled(1));
    EXPECT_FALSE(tool.control("btnProfile").isEnabled());
    EXPECT_FALSE(tool.control("btnHistory").isEnabled());

    engines.release();
    tool.waitUntilIdle();
    EXPECT_EQ(buttonText(tool), "Start");
    // The rows were rebuilt several times since the second one was focused.
    EXPECT_EQ(tool.page().View().Tree().currentIndex().row(), 1) << "the reader stays where they were";
    EXPECT_TRUE(tool.status().startsWith("Last scan date: " + JXSECmn::FormatDateShort(shop.today)));
    EXPECT_TRUE(tool.control("ScanErrorTBXButton").isVisible());
    // Goes to the other tab and back. The errors belong to the page that has scanned, so the
    // button goes and comes again.
    for (const int tab : {1, 0}) {
        tool.control<QTabBar>("ReportTBXPageControl").setCurrentIndex(tab);
        tool.waitUntilIdle();
        EXPECT_EQ(tool.control("ScanErrorTBXButton").isVisible(), tab == 0) << "each tab has its own";
    }
    inDialog({}, [](QDialog &dialog) {
        EXPECT_EQ(dialog.findChild<zqStSkinTree::TTree *>("Errors")->Root()->children().size(), 3);
        dialog.close();
    });
    tool.click("ScanErrorTBXButton");
}

TEST(Pages, TellThatAFirstScanBroughtNoAnswer)
{
    const TeaShop shop;
    FakeEngines engines;
    for (const int engine : {FakeEngines::Alpha, FakeEngines::Beta})
        engines.refuse(engine, 1);
    // Opened without the list of test pages, so this one shows the tool's own.
    const ToolWindow tool(shop.url);
    tool.click("StartStopTBXButton");
    tool.waitUntilIdle();
    EXPECT_TRUE(tool.message().contains("No answers")) << tool.message().toStdString();
    EXPECT_TRUE(tool.control("ScanErrorTBXButton").isVisible());
    shoot(*tool.window, "no-answer");
}

TEST(Pages, ScanWhenTheWizardAsksAndStopBeforeClosing)
{
    const TeaShop shop;
    FakeEngines engines;
    engines.hold("black tea", 2);
    // The wizard leaves its order in the settings: the address and the report to scan. The window
    // has to find it there when it opens.
    JXSECmn::reg_SetWide("Zarazi", "auto_scan_url", shop.url);
    JXSECmn::reg_SetInt("Zarazi", "auto_scan_rep", repMySite);
    // Doesn't wait until the window is idle, since the scan that starts by itself is held by the
    // engine and the wait would not end.
    const ToolWindow tool(shop.url, pages, 0, ToolWindow::AtOnce);
    ASSERT_TRUE(tool.waitFor([&] { return engines.isHolding(); }));
    // The order is taken out as soon as it is followed, or the next window for this address would
    // scan again.
    EXPECT_EQ(JXSECmn::reg_GetWide("Zarazi", "auto_scan_url"), "");
    // The first attempt to close is refused, as the scan has to stop and store its results first.
    // The window then closes by itself, which the pointer shows by turning null.
    EXPECT_FALSE(tool.window->parentWidget()->close());
    EXPECT_TRUE(tool.waitFor([&] { return !tool.window; }));
    EXPECT_FALSE(shop.store.Day(repMySite, shop.today).Queries.isEmpty()) << "what was complete is stored";
}

TEST(Pages, RescanWhatFailedAndGoOnWithFurtherPhases)
{
    const TeaShop shop;
    const ToolWindow tool(shop.url, pages);
    openCounts(tool);
    const int tries = JXSECmn::GetRetryConnect();
    ASSERT_GT(tries, 0);
    // The first attempt and each retry need a failure of their own. With 2 retries that makes
    // three failures and the runs start, rescan, rescan.
    const QStringList allFail(tries + 1, "fail"), allTries = QStringList{"start"} + QStringList(tries, "rescan");
    // A phase follows even when errors remain after the last retry, and its success doesn't clear
    // them. A scan that can't start or is stopped goes on to no further phase and leaves no errors
    // to rescan.
    const struct { const char *what; QStringList script; int phases; QStringList runs; bool errors; } cases[] = {
        {"mended", {"fail", "ok"}, 1, {"start", "rescan"}, false},
        {"never mended", allFail, 1, allTries, true},
        {"errors of the first phase stay", allFail, 2, allTries + QStringList{"phase"}, true},
        {"can't start", {"throw"}, 2, {"start"}, false},
        {"stopped", {"wait"}, 2, {"start", "stop"}, false}};
    for (const auto &c : cases) {
        ScriptedScan::script = c.script;
        // Set anew for each case, because the scanner counts it down.
        ScriptedScan::phases = c.phases;
        ScriptedScan::runs.clear();
        tool.click("StartStopTBXButton");
        // The first click has left the scan waiting, so the button now means Stop.
        if (c.script.contains("wait"))
            tool.click("StartStopTBXButton");
        tool.waitUntilIdle();
        EXPECT_EQ(ScriptedScan::runs, c.runs) << c.what;
        EXPECT_EQ(tool.control("ScanErrorTBXButton").isVisible(), c.errors) << c.what;
        EXPECT_EQ(buttonText(tool), "Start") << c.what;
    }
}

TEST(Pages, TellOfAFailedBuildAndKeepTheirReport)
{
    const TeaShop shop;
    const ToolWindow tool(shop.url, pages);
    openCounts(tool);
    // Puts the flag back at the end of the test, also when it ends early, so that the other tests
    // can build this page.
    const QScopedValueRollback broken(TCountPage::isBroken, true);
    tool.page().BuildReportFull();
    tool.waitUntilIdle();
    EXPECT_TRUE(tool.control("pnFailure").isVisible());
    // The row is that of the build before the failure. A partial build afterwards has no new data
    // either, so the failure must stay in sight.
    EXPECT_EQ(tool.rows().size(), 1);
    tool.page().BuildReportPartial();
    tool.waitUntilIdle();
    EXPECT_TRUE(tool.control("pnFailure").isVisible()) << "another view passes for the new data";
}

TEST(Pages, HandTheirViewToTheReportEngine)
{
    const TeaShop shop;
    shop.storeThreeDays();
    const ToolWindow tool(shop.url, pages);
    tool.choose("btnBest", "Ever");
    const auto report = tool.page().CreateJXReport();
    // The comparison and the id of the first view joined together, which is the table that a
    // mailed report shows.
    EXPECT_EQ(report->GetData()->Table("mail_options")->FirstRow()->GetValue("data"), "best_by_se");
    // Renders in memory and takes the main page out of the result, so no file is left over.
    const auto page = [](jxReport::IjxReport &made) {
        const auto renderer = made.Renderer<jxReport::IreportRendererHTML>();
        renderer->SetInMemory(true);
        return query<jxReport::IrenderedReportData>(renderer->Render())->GetData("index.htm").toStdString();
    };
    // Green tea is now at 3 and its best was 2, and the sign between them has to arrive escaped.
    // Counters of 0 are shown here, as there is something to compare with.
    for (const char *text : {"Ranking Analysis", "Comparing to the best scan ever", "3&lt;2", "<b>4</b><br>Found", "<b>0</b><br>"})
        EXPECT_THAT(page(*report), HasSubstr(text));
    EXPECT_THAT(page(*report), testing::Not(HasSubstr("Filter:")));
    tool.choose("btnFilter", "Ranked");
    EXPECT_THAT(page(*tool.page().CreateJXReport()), HasSubstr("Filter:</td><td class=\"value\">Ranked"));

    // Without a comparison nothing can have moved, so the counters of movement must be left out
    // instead of showing 0.
    const auto uncompared = JXSECmn::NewJXReport("RK12");
    FillReport(*uncompared, shop.store, shop.store.Select(repMySite), {.Mode = JXSECmn::rcNone}, 0);
    EXPECT_THAT(page(*uncompared), testing::AllOf(HasSubstr("<br>Found"), testing::Not(HasSubstr("<b>0</b><br>"))));

    // A query stored without any answer is unknown, not "not found". Neither the page's own report
    // nor the mailed one may turn it into a counter of 0, though both have to list the keyword.
    shop.store.StoreResults(repMySite, shop.today, {{TeaShop::Beta, TeaShop::Green}}); // stopped before anything was found
    const ToolWindow stopped(shop.url, pages);
    const auto mailed = JXSECmn::NewJXReport("RK12");
    FillReport(*mailed, shop.store, shop.store.Select(repMySite), {}, 0);
    for (const auto &made : {stopped.page().CreateJXReport(), mailed})
        EXPECT_THAT(page(*made), testing::AllOf(HasSubstr("green tea"), testing::Not(HasSubstr("<b>0</b><br>"))));
}

TEST(Pages, WithoutAReportOfTheEnginesFillTheTemplate)
{
    const TeaShop shop;
    const ToolWindow tool(shop.url, pages);
    openCounts(tool);
    TReportFiles files(*tool.window, tool.window->GetMainReportData());
    const QString fileName = files.WritePage();
    const std::string page = platform::readFile(fileName).toStdString();
    for (const char *text : {"Indexed pages", "Teas &lt;&amp;&gt; more", "For:", "Teas", "=1+1 &lt;b&gt; Var_ReportDescription", "Not Found ( - ): 3"})
        EXPECT_THAT(page, HasSubstr(text));
    // No placeholder of the template may remain. The row's own "Var_ReportDescription" passes, as
    // the pattern looks for "var_" and "VAR_" but not for this mix of cases.
    EXPECT_THAT(page, Not(testing::ContainsRegex("RUD_|rud_|var_|VAR_|%[A-Za-z_]+%")));
    // The callback is asked during the writing. Once it cancels, no file name comes back.
    EXPECT_EQ(files.WritePage([](bool &cancel, int, int) { cancel = true; }), "");

    files.WriteCsv(fileName + ".csv");
    // The mark at the start tells readers that the text is UTF-8. The apostrophe keeps a
    // spreadsheet from running the name as a formula. The change, 5000000000 less 1, gets a column
    // of its own without a title.
    EXPECT_EQ(platform::readFile(fileName + ".csv"), "\xEF\xBB\xBF\"Site\",\"Pages\",\r\n\"'=1+1 <b> Var_ReportDescription\",\"5000000000\",\"(▲4,999,999,999)\"\r\n");
}

TEST(Pages, TellThatTheUsersLogoIsGone)
{
    const TeaShop shop;
    const ToolWindow tool(shop.url, pages);
    openCounts(tool);
    QString log;
    const core::Subscription logged{"log::messages", [&](const auto &, int, const QVariant &item) { log += fromVariant<core::ILogItem>(item)->Record().text; }};
    const auto settings = Crawlcfg::ConfigManager()->GetRoot();
    settings->SetValue("Rpt_Logo_Enabled", true);
    settings->SetValue("Rpt_Logo", "/gone/logo.png");
    TReportFiles(*tool.window, tool.window->GetMainReportData()).WritePage();
    // The settings belong to the whole program, so the logo is switched off as soon as the page is
    // written. The message may come later, hence the wait.
    settings->SetValue("Rpt_Logo_Enabled", false);
    EXPECT_TRUE(QTest::qWaitFor([&] { return log.contains("/gone/logo.png"); })) << log.toStdString();
}

TEST(History, HasGapsForUnknownDaysAndGivesTheWindowItsReportBack)
{
    struct History : THistoryBaseForm
    {
        History(TBaseForm &window, const TeaShop &shop)
            : THistoryBaseForm(window, {.Caption = "Position history", .SettingsName = "TestHistory", .ColumnsName = "TestColumns",
                                           .NoDataPage = "Templates/Zarazi/History1.htm", .NoDataStatus = "No history"})
        {
            Tree().GetTitles().AddColumn("Date", 100);
            const auto root = ClearAndInitVT();
            // With no data given the form counts as empty, and Print has to be off. The second
            // call, after the row and the chart are in, makes it a report.
            CheckTreeReportState({});
            EXPECT_FALSE(findChild<QWidget *>("PrintAction")->isEnabled());
            new JXSEDlg::TDateDataNode(root, shop.third);
            // The days are out of order on purpose, and Beta has none for the first day. The chart
            // has to sort them and to tell a day without a scan, or a position of 0, from a real
            // position.
            BuildChartByPos({{"Alpha", {{shop.third, 3}, {shop.first, 10}, {shop.second, 7}}}, {"Beta", {{shop.second, 0}, {shop.third, 1}}}});
            CheckTreeReportState("History for 'tea'.", {.Found = 3, .Up = 1});
        }
        using THistoryBaseForm::View;
    };
    const TeaShop shop;
    const ToolWindow tool(shop.url, pages);
    openCounts(tool);
    History history(*tool.window, shop);
    const auto &chart = history.View().Chart()->Chart();
    // The axis ends above the lowest rank, 10, so that its point isn't cut off. Sorted by day,
    // that 10 of the first day comes first although it was given second.
    EXPECT_DOUBLE_EQ(chart.axes.left.Maximum(), 11.55);
    EXPECT_EQ(chart.Series(0).points[0].y, 10);
    QList<bool> drawn;
    for (const auto &point : chart.Series(1).points)
        drawn += point.drawn();
    // Of Beta's three days the first is unknown and the second has position 0. Both are gaps, and
    // only the 1 of the third day is drawn.
    EXPECT_EQ(drawn, QList({false, false, true}));

    const QTemporaryDir folder;
    // Runs inside Go, once the form is open, and closes it at the end. Without that Go would not
    // return.
    inDialog("Position history", [&](QDialog &) {
        for (const auto &[format, name] : {std::pair(zqExport::ExcelSheet, "history.xls"), {zqExport::WebArchive, "history.mht"}}) {
            inDialog("Save Report", [&, format = format, name = name](QDialog &modal) {
                auto &save = dynamic_cast<zqExport::TSaveDialogEx &>(modal);
                save.CheckBox().setChecked(false);
                save.selectNameFilter(format.Filter);
                save.findChild<QLineEdit *>("fileNameEdit")->setText(folder.filePath(name));
                modal.accept();
            });
            history.findChild<QAbstractButton *>("ExportAction")->click();
            // The export goes on after its dialog has closed. The next one, and the closing of the
            // form, must wait until the window is free.
            EXPECT_TRUE(tool.waitFor([&] { return !tool.window->IsBusy(); }));
        }
        history.findChild<QAbstractButton *>("btnChart")->click();
        history.findChild<QAbstractButton *>("btnTable")->click();
        history.close();
    });
    history.Go();
    EXPECT_TRUE(platform::readFile(folder.filePath("history.xls")).contains("PNG")) << "with its chart";
    // The sheet may hold its text with two bytes for each character; without the zero bytes plain
    // letters can be found.
    EXPECT_TRUE(platform::readFile(folder.filePath("history.xls")).replace('\0', "").contains("Profile: ")) << "whose figures these are";
    EXPECT_TRUE(platform::readFile(folder.filePath("history.mht")).contains("image/png"));
    EXPECT_TRUE(history.View().State().ShowChart) << "one of the two always shows";
    // While it was open the history was the window's main report. Closing it has to give this role
    // back to the page below.
    EXPECT_EQ(tool.window->GetMainReportData().Title, "Indexed pages");

    const QString late = folder.filePath("late.mht");
    {
        History ending(*tool.window, shop);
        // Fires once Go runs its event loop. With the form as its context the timer can't fire
        // after the form is gone.
        QTimer::singleShot(0, &ending, [&] {
            inDialog("Save Report", [&](QDialog &save) {
                save.findChild<QLineEdit *>("fileNameEdit")->setText(late);
                save.accept();
            });
            ending.findChild<QAbstractButton *>("ExportAction")->click();
            // The qualified name calls the base version and passes over what the form's own
            // closing does, right after an export has begun. The form is then destroyed with that
            // export unfinished.
            ending.QDialog::done(0); // as the program's end does
        });
        ending.Go();
    }
    // The window must become free again although the form that was exporting no longer exists, and
    // the abandoned export must leave no file.
    EXPECT_TRUE(tool.waitFor([&] { return !tool.window->IsBusy(); }));
    EXPECT_FALSE(QFile::exists(late));
}
