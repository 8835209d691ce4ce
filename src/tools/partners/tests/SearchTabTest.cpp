/*
 * Drives the search tab through its window, with engines and sites that answer from this machine,
 * and compares the rows, dialogs and stored data. Most tests store a profile, say what the engines
 * find, open the window and press the start button; findThree() does all of this at once. A dialog
 * holds up the call that opens it, so inDialog() and answer() come before the click. click(),
 * trigger() and choose() wait until the tab is idle; a test that looks at the moment in between
 * uses the control directly.
 */
#include "Allycore/Database.h"
#include "Allycore/KernelEvaluation.h"
#include "Allycore/KernelPartners.h"
#include "AllyscoutProfile/SearchProfile.h"
#include "PartnerEngines.h"
#include "PartnerProject.h"
#include "PartnerWindow.h"
#include "JXSEPhrases/uPhraseFrame.h"
#include "Pickframe/Pickframe.h"
#include "core/Extensions.h"
#include "JXSECmn/Tools.h"
#include "framework/contracts/Renderers.h"
#include "framework/contracts/Report.h"
#include "jxFactory/Data.h"
#include "platform/system/Application.h"
#include "shoot.h"

using namespace Allycore;
using namespace std::chrono_literals;
using zqStSkinTree::TTree;

namespace {

// The order matters at the end: tool is destroyed first and closes the window, then project
// deletes its data, and the servers of the base class go last.
struct SearchTab : testing::Test, PartnerEngines
{
    const PartnerProject project;
    std::optional<PartnerWindow> tool;

    // Gives three sites: "leaf" by keyword, "cup" by keyword and as a mention of the competitor,
    // and "gone", whose home page fails with 500. Beta has no list and finds nothing. The phrases
    // in list() have to equal the profile's texts.
    void findThree()
    {
        profile(project.Id, "Teas", {"green tea"}, {"pot.test"});
        list(Alpha, "green tea", {site("leaf", "Leaf and Bud") + "green", site("cup", "The Cup"), site("gone", {.status = 500})});
        list(Mentions, "pot.test", {site("cup", "The Cup") + "friends"});
        tool.emplace(project);
        tool->click("btnStart");
    }
    TTree &sitesList() const { return tool->control<TTree>("lstSites"); }
    // domain() of an empty name is the common end of the addresses, such as ".localhost:4000".
    // Without it the rows don't depend on the port, and names() can cut them at the first bar to
    // get "leaf".
    QStringList rows() const { return QueryToolWindow::rows(sitesList()).replaceInStrings(domain({}), ""); }
    QStringList names() const { return rows().replaceInStrings(QRegularExpression("\\|.*"), ""); }
    void trigger(const char *action) const
    {
        tool->control<QAction>(action).trigger();
        tool->waitUntilIdle();
    }
    // An entry of a selector's menu, and the name that it asks for.
    void choose(const char *button, const QString &entry, const QString &name = {}) const
    {
        // Prepared before the entry is triggered, because trigger() doesn't return while the
        // dialog is open.
        if (!name.isEmpty()) {
            inDialog({}, [name](QDialog &dialog) {
                dialog.findChild<QLineEdit *>()->setText(name);
                dialog.accept();
            });
        }
        QueryToolWindow::entry(tool->control(button).findChild<QMenu *>(), entry)->trigger();
        tool->waitUntilIdle();
    }
};

// Follows a new user: no profile, a cancelled editor, a profile after several refused attempts,
// then renaming and deleting it. The start button reads "Configure" as long as there is no profile
// and "Start" once there is one.
TEST_F(SearchTab, LeadsFromNothingToAProfile)
{
    tool.emplace(project);
    shoot(*tool->window, "search-empty");
    EXPECT_EQ(tool->control<QPushButton>("btnStart").text(), "Configure");
    answer("Search profile", QDialogButtonBox::Cancel);
    tool->click("btnStart");
    EXPECT_FALSE(ProjectHasProfile(project.Id));

    CreateProfile("Profile1", project.Id, -1); // the window doesn't hear of it
    inDialog("Search profile", [](QDialog &dialog) {
        auto &pages = control<QTabWidget>(dialog, "TabControl");
        control<QCheckBox>(dialog, "cbCompetitors").click();
        // Alpha is offered for keywords but not for links, so with competitors switched on the
        // first OK leads to the warning and to page 1.
        dynamic_cast<Pickframe::IPickframe &>(control(dialog, "SePage")).SetChecked({QString::number(Alpha)});
        dynamic_cast<JXSEPhrases::TPhraseFrame &>(control(dialog, "KeywordsPage")).AddPhrases({{.Text = "green tea"}});
        inDialog("Website", [](QDialog &website) {
            control<QLineEdit>(website, "NameEdit").setText("https://rival.test/index.html#teas");
            press(website, QDialogButtonBox::Ok);
        });
        control<QPushButton>(control(dialog, "CompetitorsPage"), "btnKeyAdd").click();
        for (int i = 0; i < pages.count(); ++i) {
            pages.setCurrentIndex(i);
            shoot(dialog, "profile-" + QString::number(i));
        }
        answer("Warning", QDialogButtonBox::Ok); // no engine for competitors
        press(dialog, QDialogButtonBox::Ok);
        EXPECT_EQ(pages.currentIndex(), 1);
        // The second click switches competitors off again. The one entered above is still saved,
        // as the check of "rival.test" shows, and its address is cut down to the domain.
        control<QCheckBox>(dialog, "cbCompetitors").click();
        // An unfinished bracket is no valid pattern, so OK has to leave the dialog open.
        control<QPlainTextEdit>(dialog, "edExclude").setPlainText("[open");
        press(dialog, QDialogButtonBox::Ok);
        EXPECT_TRUE(dialog.isVisible());
        // After setPlainText() the cursor is at the start, so the text is now "spam.test", a line
        // break and "[open".
        control<QPlainTextEdit>(dialog, "edExclude").insertPlainText("spam.test\n");
        // No to the question keeps the editor open, though Cancel was pressed.
        answer("Confirmation", QDialogButtonBox::No);
        press(dialog, QDialogButtonBox::Cancel);
        EXPECT_TRUE(dialog.isVisible()) << "with a list of domains";
        control<QPlainTextEdit>(dialog, "edExclude").setPlainText("*.spam.test");
        press(dialog, QDialogButtonBox::Ok);
    });
    tool->click("btnStart");
    EXPECT_EQ(tool->control<QPushButton>("btnStart").text(), "Start");
    EXPECT_EQ(GetProfileInfo(project.Id, "Profile1")->Keywords, "green tea\r\n");
    EXPECT_EQ(LoadProfile(project.Id, "Profile1")->Competitors.value(0).Text, "rival.test");

    choose("btnProfile", "Rename", QString(200, 'x')); // more than is stored
    EXPECT_EQ(GetActiveProfile(project.Id).size(), 150);
    choose("btnProfile", "Rename", "Teas");
    EXPECT_EQ(GetActiveProfile(project.Id), "Teas");
    answer("Confirm", QDialogButtonBox::Yes);
    choose("btnProfile", "Delete");
    EXPECT_EQ(tool->control<QPushButton>("btnStart").text(), "Configure");
}

// An engine may vanish from the knowledge base while a project still uses it. The test writes such
// an engine, its place in the profile and one result straight into the project's tables, then
// saves the profile in the editor without a change; neither the engine nor its result may be lost.
TEST_F(SearchTab, KeepsEnginesAndTheirResultsWhileTheKnowledgeBaseLacksThem)
{
    constexpr int withdrawn = -999999;
    const TSearchProfile teas = profile(project.Id, "Teas", {"green tea"});
    ExecSql("INSERT INTO SE VALUES (:SE)", {{"SE", withdrawn}});
    ExecSql("INSERT INTO PROFILE_SE (ID_SE, ID_PROFILE) VALUES (:SE, :PROFILE)", {{"SE", withdrawn}, {"PROFILE", teas.Id}});
    ExecSql("INSERT INTO SEARCH_KEYWORD (ID_SE, ID_KEYWORD, ID_SITE, URL) VALUES (:SE, :KEYWORD, :SITE, 'leaf.test/')",
        {{"SE", withdrawn}, {"KEYWORD", teas.Keywords[0].Id}, {"SITE", project.add("leaf.test")}});
    // The editor runs inside ProfileEditorShell(), so OK has to be arranged before that call.
    inDialog("Search profile", [](QDialog &dialog) { press(dialog, QDialogButtonBox::Ok); });
    EXPECT_TRUE(AllyscoutProfile::ProfileEditorShell("Teas", project.Id, nullptr));
    EXPECT_TRUE(LoadProfile(project.Id, "Teas")->Engines.contains(withdrawn));
    EXPECT_EQ(GetFindedDomainsForProfile(project.Id, "Teas"), QStringList("leaf.test"));
    EXPECT_EQ(GetProfileInfo(project.Id, "Teas")->Engines.count('\n'), 3);
}

TEST_F(SearchTab, FindsSitesToBeReviewed)
{
    findThree();
    shoot(*tool->window, "search");
    EXPECT_EQ(names(), QStringList({"cup", "leaf", "gone"}));
    // Title and description come from the home page that site() made out of the title.
    EXPECT_THAT(rows()[1].toStdString(), testing::EndsWith("|Leaf and Bud|All about Leaf and Bud"));
    EXPECT_TRUE(tool->control("btnErrors").isVisible());
    // A second search renews the list and has to leave the selection as it was.
    sitesList().selectAll();
    tool->click("btnStart");
    EXPECT_EQ(sitesList().getSelected().size(), 3);

    sitesList().SetNodeFocused(sitesList().Root()->shown()[0]);
    inDialog({}, [](QDialog &dialog) {
        auto &notes = control<QPlainTextEdit>(dialog, "edNotes");
        // 4 characters 20,000 times are 80,000, of which the field keeps 50,000.
        notes.insertPlainText(QString("tea ").repeated(20'000));
        EXPECT_EQ(notes.toPlainText().size(), 50'000) << "the site's details would take minutes to show it";
        notes.setPlainText("Ask\nAnn");
        shoot(dialog, "notes");
        dialog.accept();
    });
    trigger("acNotes");
    // The line break of the note is shown as a space, so that the row stays one line.
    EXPECT_TRUE(rows()[0].endsWith("|Ask Ann"));
    // Moves "cup" away, and the focus goes on to "leaf", which acDelete then removes without a new
    // choice. "gone" is left here, and "cup" turns up in the view of button 1.
    trigger("acMove3");
    answer("Partners", QDialogButtonBox::Yes);
    trigger("acDelete"); // the next one has the focus
    EXPECT_EQ(names(), QStringList{"gone"});
    tool->control<zqStSkinCtrls::ViewSwitch>("swStatus").button(1)->click();
    tool->waitUntilIdle();
    EXPECT_EQ(names(), QStringList{"cup"});

    const auto report = tool->window->CreateReport();
    EXPECT_EQ(report->GetData()->Params()->GetValue("report::info_value_3").toDate(), QDate::currentDate()) << "so the client reads it in his language";
    const auto renderer = report->Renderer<jxReport::IreportRendererHTML>();
    // Set before Render(), so that the page can be taken from the result by its name and no file
    // is read.
    renderer->SetInMemory(true);
    const QByteArray page = query<jxReport::IrenderedReportData>(renderer->Render())->GetData("index.htm");
    EXPECT_TRUE(page.contains("Sites in the trash") && page.contains("Ask Ann") && page.contains("Last search:"));
}

TEST_F(SearchTab, HasNoOldRowsForTheNextCommand)
{
    findThree();
    const auto click = [&](int view) { tool->control<zqStSkinCtrls::ViewSwitch>("swStatus").button(view)->click(); };
    sitesList().SetNodeFocused(sitesList().Root()->shown()[0]);
    for (const QStringList &left : {QStringList{"leaf", "gone"}, QStringList{"gone"}}) {
        // Triggered without waiting, unlike trigger(): the row has to be gone at once, and the
        // focus on the next one, or a quick second command would hit "cup" again.
        tool->control<QAction>("acMove3").trigger();
        EXPECT_EQ(names(), left);
    }
    click(1);
    // Right after the switch the list is empty; rows left from the first view could be taken for
    // those of the new one. They come when the tab is idle.
    EXPECT_TRUE(names().isEmpty()) << "of the other view";
    tool->waitUntilIdle();
    EXPECT_EQ(names(), QStringList({"cup", "leaf"}));
    sitesList().selectAll();
    trigger("acMove4");
    EXPECT_TRUE(PartnerIs(project.Id)) << "whose links are watched";
}

TEST_F(SearchTab, TellsOfErrorsWhenNothingWasFound)
{
    TSearchProfile teas = profile(project.Id, "Teas", {"green tea"});
    // With Alpha alone, its refusal is the whole outcome; Beta would have answered that there is
    // nothing.
    teas.Engines = {Alpha};
    SaveProfile(teas);
    // Page 1 is the refused one, so the first request already gets the robot page.
    list(Alpha, "green tea", {}, 1); // refused
    tool.emplace(project);
    tool->click("btnStart");
    EXPECT_TRUE(names().isEmpty());
    EXPECT_TRUE(std::ranges::any_of(sitesList().findChildren<QLabel *>(), [](const QLabel *label) { return label->text().contains("errors"); }));
    EXPECT_FALSE(GetScanningDate(project.Id).isValid()) << "an older list would be told to be of today";
}

TEST_F(SearchTab, KeepsTheUsersFilterAndLayout)
{
    findThree();
    // "New" leads through two dialogs, this one and the one that asks for the name, which choose()
    // takes care of.
    inDialog("Filter - ", [](QDialog &dialog) {
        control<QCheckBox>(dialog, "cbExclude").click();
        control<QPlainTextEdit>(dialog, "edExclude").setPlainText("gone.*");
        shoot(dialog, "filter");
        dialog.accept();
    });
    choose("btnFilter", "New", "Alive");
    choose("btnFilter", "Rename", "Living");
    sitesList().Header().resizeSection(0, 333);
    // emplace() destroys the old window before it makes the new one, so the filter, its new name
    // and the column's width can only come from what was stored.
    tool.emplace(project);
    EXPECT_EQ(names(), QStringList({"cup", "leaf"}));
    EXPECT_EQ(sitesList().Header().sectionSize(0), 333);
    // Only "cup" was found through Mentions. This filter comes with the tool, and its "Edit" is
    // disabled.
    choose("btnFilter", "Found by competitors");
    EXPECT_EQ(names(), QStringList{"cup"});
    EXPECT_FALSE(QueryToolWindow::entry(tool->control("btnFilter").findChild<QMenu *>(), "Edit")->isEnabled());
}

TEST_F(SearchTab, AfterSeveralSitesTheNextHasTheFocus)
{
    profile(project.Id, "Teas", {"green tea"});
    list(Alpha, "green tea", {site("a", "A"), site("b", "B"), site("c", "C"), site("d", "D"), site("e", "E")});
    tool.emplace(project);
    tool->click("btnStart");
    const QStringList before = names();
    ASSERT_EQ(before.size(), 5);
    const auto shown = sitesList().Root()->shown();
    sitesList().SetNodeFocused(shown[2]);
    // Rows 1 and 2 go, which leaves the old rows 0, 3 and 4. The focus belongs on old row 3, the
    // first one behind the moved ones, now at index 1.
    sitesList().setSelected({shown[1], shown[2]});
    trigger("acMove3");
    EXPECT_EQ(names()[sitesList().currentIndex().row()], before[3]);
}

TEST_F(SearchTab, AddsASiteAndShowsItsDetails)
{
    findThree();
    project.add("partner.test", ssPartner);
    inDialog("Add site", [&](QDialog &dialog) {
        for (const QString &url : {QString("ftp://a.test"), QString("www.partner.test"), site("own", "<i>Mine</i>")}) {
            EXPECT_TRUE(dialog.isVisible());
            control<QLineEdit>(dialog, "edUrl").setText(url);
            shoot(dialog, "add-site");
            dialog.accept();
        }
    });
    tool->click("btnAddSite");
    EXPECT_EQ(sitesList().currentIndex().row(), names().indexOf("own"));

    sitesList().SetNodeFocused(sitesList().Root()->shown()[0]);
    inDialog("Site details", [&](QDialog &dialog) {
        // The button is disabled while the details are fetched, so its return tells that they are
        // complete.
        const auto wait = [&] { EXPECT_TRUE(QueryToolWindow::waitFor([&] { return control(dialog, "btnUpdate").isEnabled(); })); };
        wait();
        EXPECT_EQ(control<QLabel>(dialog, "PAGEINDEXED_YAHOO").text(), QLocale().toString(1415));
        EXPECT_FALSE(dialog.findChild<QLabel *>("TRAFFIC_RANK") || dialog.findChild<QLabel *>("lblOwner"));
        EXPECT_EQ(QueryToolWindow::rows(control<TTree>(dialog, "lstMentions")), QStringList{domain("cup") + "/friends|pot.test"});
        // Replaces the home page before the update, so the new title in the list proves that the
        // page was fetched again.
        site("cup", "The New Cup");
        control<QPushButton>(dialog, "btnUpdate").click();
        wait();
        for (int i = 0; i < 5; ++i) {
            control<QTabWidget>(dialog, "TabControl").setCurrentIndex(i);
            shoot(dialog, "details-" + QString::number(i));
        }
        dialog.reject();
    });
    trigger("acDetails");
    EXPECT_TRUE(rows()[0].contains("The New Cup"));
}

// Needs neither a profile nor a search: the status chosen in the dialog is enough to make the site
// a tracked partner.
TEST_F(SearchTab, AddsAPartnerToTheTrackedOnes)
{
    tool.emplace(project);
    inDialog("Add site", [&](QDialog &dialog) {
        control<QLineEdit>(dialog, "edUrl").setText(site("own", "Mine"));
        control<QComboBox>(dialog, "cbStatus").setCurrentText("Partner");
        dialog.accept();
    });
    tool->click("btnAddSite");
    EXPECT_TRUE(PartnerIs(project.Id));
}

TEST_F(SearchTab, GoesOnBehindOtherTabsAndStopsWithTheWindow)
{
    profile(project.Id, "Teas", {"green tea", "black tea"});
    counts.set("/silent", {.delay = 1h});
    // Beta now asks an address that takes an hour to answer, so the search can't end during the
    // test, while Alpha's result comes in.
    setRules(Beta, tiKeywords, "nothing = Nothing\nurl = " + counts.url("/silent"));
    list(Alpha, "green tea", {site("leaf", "Leaf")});
    tool.emplace(project);
    auto &start = tool->control<QPushButton>("btnStart");
    // Not tool->click(), which would wait for a search that doesn't end. The tabs below are
    // changed without showTab() for the same reason.
    start.click();
    EXPECT_TRUE(QueryToolWindow::waitFor([&] { return names() == QStringList{"leaf"}; }));
    shoot(*tool->window, "searching");
    EXPECT_EQ(start.text(), "Stop");
    for (int i = 1; i < 4; ++i) {
        tool->control<QTabWidget>("PartnerTabs").setCurrentIndex(i);
        shoot(*tool->window, "tab-" + QString::number(i));
    }
    EXPECT_FALSE(start.isVisible());
    // The test ends in the middle of the search, so the window's destructor has to stop it and see
    // the form gone in time.
    EXPECT_TRUE(tool->window->IsBusy());
}

TEST_F(SearchTab, OffersProfilesToOtherToolsUntilTheProjectGoes)
{
    profile(project.Id, "Teas", {"green tea"});
    // Loads the extensions by library and function name, as another tool would, without the
    // window.
    const auto make = [](const char *library, const char *name) {
        return platform::exported<Ref<core::IPluginExtension>(const Ref<core::IPluginHelper> &, const Ref<IInterface> &)>(library, name)(std::make_shared<TestPlugin>("Partner"), {});
    };
    const auto exporter = [&](const char *type) {
        const auto values = JXSECmn::NewNamedValues();
        values->SetValue("project_id", project.GlobalId);
        values->SetValue("data_type", type);
        return query<core::IExportExtension>(make("AllyscoutExport", "CreateExportExtension"))->CreateExporter(values);
    };
    // The profile has no competitors, so there is no exporter for them; keywords get one.
    EXPECT_FALSE(exporter("competitors"));
    EXPECT_EQ(query<jxFactory::IjxData>(exporter("keywords")->GetData())->Table("data")->FirstRow()->GetValue("value"), "green tea");
    // After the project's data is collected, the exporter for its keywords has to be gone too.
    query<core::IGarbageCollector>(make("Allyscout", "CreateGarbageCollector"))->CollectGarbage(QString::number(project.GlobalId));
    EXPECT_FALSE(exporter("keywords"));
}

} // namespace
