/*
 * Plays a user who works through the ranking profile editor and its nested dialogs, then checks
 * what reached the store. The dialogs are modal, so a test hands its steps to inDialog or answer
 * before the action that opens the dialog; steps for a nested dialog are registered inside those
 * of the outer one. Tests on the first fixture share a project store and one options object, whose
 * profile id is updated after an edit so that the next one opens the same profile. A derived
 * fixture adds a local web server posing as a search engine and collects log messages. The last
 * tests call the location dialog, the location states and the favorites directly, without a
 * project.
 */
#include "FakeEngines.h"
#include "JXSECmn/SeData.h"
#include "JXSEPhrases/uPhraseFrame.h"
#include "NewProject.h"
#include "Pickframe/Pickframe.h"
#include "Posicore/Garbage.h"
#include "Posicore/ProjectStore.h"
#include "Posicore/scan/uZaraziCheckLocation.h"
#include "Posidash/uEditor.h"
#include "Posiframe/Favorites.h"
#include "Posiframe/Posiframe.h"
#include "Posiprofile/Posiprofile.h"
#include "WebServer.h"
#include "jxFactory/Data.h"
#include "modal.h"
#include "platform/system/Files.h"
#include "platform/system/Registry.h"
#include "print.h"
#include "zqDataStore/uIdStoreTools.h"
#include <QMenu>
#include <QMessageBox>
#include <QTest>
#include <gmock/gmock.h>

using namespace Posicore;
using namespace Posiprofile;
using Posiframe::TSetupFrame;
using testing::ElementsAre;
using testing::UnorderedElementsAre;
using zqStSkinTree::TTree;

namespace {

// Negative ids, the form in which profiles, weights and favorites refer to engines; the favorites
// test writes the same numbers out as text.
constexpr int google = -1604, yahoo = -1381, duck = -1441;
constexpr auto Ok = QDialogButtonBox::Ok, Cancel = QDialogButtonBox::Cancel;

// Walks all descendants of the page, not the page itself, and tests each with dynamic_cast, so
// Widget may also be an interface that findChildren could not search for. The first match wins. A
// missing control ends the whole run through qFatal, hence no return after it.
template<class Widget>
Widget &inside(QWidget &page)
{
    for (QWidget *each : page.findChildren<QWidget *>()) {
        if (const auto found = dynamic_cast<Widget *>(each))
            return *found;
    }
    qFatal("The page lacks a control");
}

// The list replaces the checks made so far: a profile with Google ends up with Yahoo alone after
// {yahoo}. Engines the page doesn't offer are out of its reach.
void checkEngines(QWidget &page, const QList<int> &engines)
{
    QStringList ids;
    for (const int engine : engines)
        ids += QString::number(engine);
    inside<Pickframe::IPickframe>(page).SetChecked(ids);
}

// Takes one keyword per line and adds them to those already listed. The steps are registered first
// because the click opens the dialog and they run while it is open.
void typeKeywords(QWidget &page, const QString &lines)
{
    inDialog("Keywords", [lines](QDialog &dialog) {
        control<QPlainTextEdit>(dialog, "MultiEdit").setPlainText(lines);
        press(dialog, Ok);
    });
    control<QPushButton>(page, "btnKeyAdd").click();
}

// Needs an open location dialog. The add action starts a new row, the keys go into its in-place
// editor, and Return completes the entry.
void typeLocation(QDialog &dialog, const QString &text)
{
    control<QAction>(dialog, "acAdd").trigger();
    QTest::keyClicks(&control(dialog, "edListItem"), text);
    QTest::keyClick(&control(dialog, "edListItem"), Qt::Key_Return);
}

QStringList texts(const QList<TPhrase> &phrases)
{
    QStringList texts;
    for (const TPhrase &phrase : phrases)
        texts += phrase.Text;
    return texts;
}

// Gives each test a project of its own with no profile in it. A test that needs an existing one
// calls storeProfile() first; otherwise edit() starts with a new profile.
class ProfileEditor : public testing::Test
{
protected:
    // Registers the steps, opens the editor and returns its result. The steps have to close the
    // dialog themselves, by a button or reject(), since the call blocks until then.
    TProfEditResult edit(const std::function<void(QDialog &)> &act)
    {
        inDialog("Profile manager", act);
        // The name goes to a newly made profile; one that is already stored keeps its own.
        const TProfEditResult result = EditStoredProfile(options, "Mine");
        options.ProfileId = result.profileId;
        return result;
    }
    // Adds a profile built from the given settings, but with a fixed name, Google added to the
    // engines and two fixed keywords. A second call adds another profile and points the options at
    // that one.
    void storeProfile(const TNamedProfile &settings = {})
    {
        store.ProfileChange([&](TProfileDocument &document) {
            TNamedProfile profile = settings;
            profile.Name = "Stored";
            profile.Engines += google;
            // A profile holds keyword ids, so the phrases are put into the document first. Tests
            // rely on this order: Keywords[0] is "black tea", the one with a mark.
            profile.Keywords = {document.PutKeyword({.Text = "black tea", .Mark = 2}), document.PutKeyword({.Text = "green tea"})};
            options.ProfileId = document.PutProfile(options.Report, profile);
        });
    }
    // Asks the store at each call, so a test sees what was saved and not what the editor still
    // holds.
    TSelection selection() const { return store.Select(options.Report, options.ProfileId); }

    // The order of these three members matters: the store is opened by the site's address, and the
    // options take ids from both.
    const Ref<core::ISiteGeneric> site = newProject();
    const TProjectStore store{site->GetUrl()};
    TProfEditOptions options{.se = true, .keyword = true, .scan = true, .score = true, .SeLocation = true, .Mirror = true, .ScanFirst = true,
        .ScanDomain = true, .ScanSubDomain = true, .SpecShow = true, .SpecImage = true, .Header = "Set up a profile to monitor your rankings",
        .Info = "Set up or edit a ranking profile", .ProjectGlobalId = site->GetId(), .ProjectDb = store.Id(), .Report = repMySite};
};

TEST_F(ProfileEditor, MakesAProfileOnlyWhenAllListsAreFilled)
{
    // Competitors become a third list to fill, and the profile is looked up under their report, so
    // both options change together.
    options.competition = true;
    options.Report = repCompetitors;
    EXPECT_FALSE(edit([](QDialog &editor) { press(editor, Cancel); }).changed);
    EXPECT_TRUE(store.ProfileLoad().Profiles(repCompetitors).isEmpty());

    const auto result = edit([](QDialog &editor) {
        checkEngines(editor, {google, yahoo});
        // With engines checked but no keywords, OK brings a warning and then turns to the keywords
        // page. The answer has to be lined up before the press, which doesn't return until the
        // warning is closed.
        answer("Warning", Ok);
        press(editor, Ok);
        EXPECT_TRUE(control(editor, "KeyPage").isVisible());
        // The second line looks like a spreadsheet formula and has to come through as plain text.
        typeKeywords(control(editor, "KeyPage"), "green tea\n=1+1");
        // Leaving with unsaved input asks first; No keeps the editor open, and the steps below go
        // on in it.
        answer("Confirmation", QDialogButtonBox::No);
        editor.reject(); // by Escape, say

        inDialog("Website", [](QDialog &dialog) {
            control<QLineEdit>(dialog, "NameEdit").setText("no address");
            press(dialog, Ok);
            EXPECT_TRUE(dialog.isVisible());
            control<QLineEdit>(dialog, "NameEdit").setText("https://Rival.TEST/tea/index.html?srsltid=AfmB1&utm_source=x"); // as a browser shows it behind a result
            inDialog("Website mirror", [](QDialog &mirrors) {
                control<QPlainTextEdit>(mirrors, "edMirrors").setPlainText("http://rival.example/\n\n");
                // A click toggles the box. Subdomains turns out false below, so the box starts out
                // checked.
                control<QCheckBox>(mirrors, "chSubDomain").click();
                press(mirrors, Ok);
            });
            control<QPushButton>(dialog, "lbMirrors").click();
            press(dialog, Ok);
        });
        control<QPushButton>(control(editor, "CompPage"), "btnKeyAdd").click();
        // Commas and line breaks both separate addresses, while blanks and empty lines are
        // dropped: this text gives exactly two mirrors.
        control<QPlainTextEdit>(editor, "edScanDomain").setPlainText(" shop.example, tea.example \n\n");
        EXPECT_EQ(control<QLabel>(editor, "lblConfig").text(), "Search Engines - 2, Keywords - 2, Competitors - 1. Scan first 3 SE results pages.");
        press(editor, Ok);
    });
    EXPECT_TRUE(result.changed);
    EXPECT_FALSE(result.rescan);
    const TSelection chosen = selection();
    EXPECT_EQ(chosen.Profile.Name, "Mine");
    EXPECT_THAT(chosen.Profile.Engines, UnorderedElementsAre(google, yahoo));
    EXPECT_THAT(chosen.Profile.Mirrors, ElementsAre("shop.example", "tea.example"));
    EXPECT_THAT(texts(chosen.Keywords), ElementsAre("green tea", "=1+1"));
    // The typed address is cut down to host and folder: the scheme, "index.html" and the query go,
    // and the host becomes lower case.
    ASSERT_THAT(texts(chosen.Competitors), ElementsAre("rival.test/tea"));
    EXPECT_THAT(chosen.Competitors[0].Mirrors, ElementsAre("rival.example"));
    EXPECT_FALSE(chosen.Competitors[0].Subdomains);
    EXPECT_EQ(store.ProfileLoad().Competitors().size(), 2) << "the own site is there too, unchecked";

    // OK without an edit must not count as a change. Raising the number of pages from 3 to 11
    // does, and asks for a new scan as well.
    EXPECT_FALSE(edit([](QDialog &editor) { press(editor, Ok); }).changed);
    EXPECT_TRUE(edit([](QDialog &editor) {
        control<QSpinBox>(editor, "spnScanPages").setValue(10);
        // Ten pages is the last value without the notice, eleven the first with it. isHidden()
        // reads the label's own state, so the answer doesn't depend on whether its page is in
        // front.
        EXPECT_TRUE(control(editor, "lblScanMany").isHidden());
        control<QSpinBox>(editor, "spnScanPages").setValue(11);
        EXPECT_FALSE(control(editor, "lblScanMany").isHidden());
        press(editor, Ok);
    }).rescan);
}

// The editor saves its own changes on top of the current document instead of writing back the copy
// it opened with. The other write happens after the typing and before OK, when the editor's copy
// is already out of date.
TEST_F(ProfileEditor, KeepsWhatOthersHaveWrittenMeanwhile)
{
    storeProfile();
    edit([&](QDialog &editor) {
        typeKeywords(editor, "white tea\nOolong");
        store.ProfileChange([&](TProfileDocument &document) {
            TNamedProfile profile = *document.Profile(repMySite, options.ProfileId);
            profile.Name = "Renamed";
            profile.Keywords += document.PutKeyword({.Text = "mate"});
            // Known to the project but in no profile. The "Oolong" typed above has to find this
            // entry in spite of the capital and give it the new spelling.
            document.PutKeyword({.Text = "oolong"});
            document.PutProfile(repMySite, profile);
        });
        press(editor, Ok);
    });
    EXPECT_EQ(selection().Profile.Name, "Renamed");
    EXPECT_THAT(texts(selection().Keywords), UnorderedElementsAre("black tea", "green tea", "mate", "white tea", "Oolong"));
    // Two stored, plus "white tea", "mate" and one "Oolong"; a sixth would mean that the match by
    // text had become case-sensitive.
    EXPECT_EQ(store.ProfileLoad().Keywords().size(), 5);
}

// Deleting a keyword also touches the other profiles that use it, and typing it again, in whatever
// case, gives back the old id, to which earlier results are tied.
TEST_F(ProfileEditor, ADeletedKeywordComesBackWithItsHistory)
{
    storeProfile();
    const int id = selection().Keywords[0].Id;
    // Loads the document afresh at each call; a node kept from before the edit might not show the
    // new time.
    const auto other = [this] { return Profile_Default(Profile_Init(store.ProfileLoad().Root(), repScore)); };
    store.ProfileChange([&](TProfileDocument &document) {
        document.PutProfile(repScore, {.Name = "Other", .Keywords = {id}});
        // An old date is planted so that today's date, found below, can come from nothing but the
        // deletion.
        Profile_Default(Profile_Init(document.Root(), repScore))->SetValue(field::ChangeTime, QDateTime(QDate(2026, 3, 1), QTime(12, 0)));
    });
    edit([](QDialog &editor) {
        answer("Confirm", Ok);
        control<QAction>(editor, "aDelete").trigger();
        press(editor, Ok);
    });
    EXPECT_THAT(texts(selection().Keywords), ElementsAre("green tea"));
    EXPECT_EQ(other()->GetValue(field::ChangeTime).toDateTime().date(), QDate::currentDate()) << "the dashboard would keep its figures";
    edit([](QDialog &editor) {
        typeKeywords(editor, "Black Tea");
        press(editor, Ok);
    });
    // The id is the former one and the spelling is the new one. The mark of 2 is gone: the phrase
    // compared with has none.
    EXPECT_TRUE(selection().Keywords[0] == (TPhrase{.Id = id, .Text = "Black Tea"}));
}

TEST_F(ProfileEditor, WeightsOfZeroAreKeptAndAWrongFormulaIsRefused)
{
    const FakeEngines engines; // which show videos
    storeProfile();
    edit([](QDialog &editor) {
        inDialog("Score formula", [](QDialog &dialog) {
            QAbstractItemModel &engines = control<TTree>(dialog, "SeTable").Items();
            // Row 0 is Google and column 1 its weight, as the zero stored for it below confirms.
            EXPECT_EQ(engines.index(0, 1).data(Qt::EditRole), 125);
            engines.setData(engines.index(0, 1), 0);
            // The bracket is left open, so OK is refused and the dialog stays for the next
            // formula.
            control<QLineEdit>(dialog, "FormulaEdit").setText("Power(2");
            press(dialog, Ok);
            control<QLineEdit>(dialog, "FormulaEdit").setText(" Competition / Page ");
            inDialog("Formula testing", [](QDialog &test) {
                EXPECT_TRUE(control<QLabel>(test, "lblError").text().startsWith("Script execution error"));
                // Beyond the range of a 32-bit integer on purpose: 9000000000 / 9 has to give
                // 1000000000, written out without an exponent.
                control<QLineEdit>(test, "CompetitionEdit").setText("9000000000");
                control<QLineEdit>(test, "PageEdit").setText("9");
                EXPECT_EQ(control<QLabel>(test, "ResultEdit").text(), "1000000000");
                press(test, Ok);
            });
            control<QPushButton>(dialog, "btnTest").click();
            press(dialog, Ok);
        });
        control<QPushButton>(editor, "btnScoreFormula").click();

        control<QComboBox>(editor, "cbSpecResult").setCurrentIndex(1);
        inDialog("Select types", [](QDialog &dialog) {
            EXPECT_FALSE(dialog.findChild<QCheckBox *>("cbShow2")) << "images: no engine's rules know them";
            control<QCheckBox>(dialog, "cbShow1").click();
            // Two clicks leave the box as it was, yet not without a trace: see the masks checked
            // at the end.
            control<QCheckBox>(dialog, "cbShow3").click();
            control<QCheckBox>(dialog, "cbShow3").click();
            press(dialog, Ok);
        });
        control<QPushButton>(editor, "btnSpecResult").click();
        press(editor, Ok);
    });
    const TNamedProfile profile = selection().Profile;
    EXPECT_EQ(profile.Formula, "Competition / Page");
    // The fallback of -1 tells a stored zero from a missing entry, which would also read as 0.
    EXPECT_EQ(profile.EngineWeights.value(google, -1), 0);
    EXPECT_EQ(profile.EngineWeights.value(-2001), 125) << "Google Argentina, which weighs as much as Google";
    EXPECT_EQ(profile.EngineWeights.value(-2405), 1) << "one without a built-in weight";
    EXPECT_EQ(profile.PositionWeights.value(2), 90);
    // Bit n belongs to cbShow<n>, and a set bit means shown. Unchecking type 1 clears bit 1 in
    // both masks. Type 3 was unchecked and checked again: its show bit came back, its image bit
    // did not, hence 0b10 here and 0b1010 for the images.
    EXPECT_EQ(profile.SpecShow(), ~0b10u);
    EXPECT_EQ(profile.SpecImage(), ~0b1010u);
}

TEST_F(ProfileEditor, OffersExtraDataOnlyWithAService)
{
    storeProfile();
    options.stat = true;
    edit([](QDialog &editor) {
        // Without a service address the page isn't created at all, so findChild gives null even
        // though the option is on.
        EXPECT_FALSE(editor.findChild<QWidget *>("StatPage"));
        press(editor, Cancel);
    });
    const QString edition = platform::programFile("BIN/edition.ini");
    // The file belongs to the program and not to this test, so its content is kept to be put back
    // at the end.
    const QByteArray shipped = QFile::exists(edition) ? platform::readFile(edition) : QByteArray();
    platform::writeFile(edition, "[Service]\nAddress=http://127.0.0.1:1\n");
    edit([](QDialog &editor) {
        EXPECT_TRUE(control(editor, "lbStat0").isHidden());
        control<QCheckBox>(editor, "chStat1").click();
        EXPECT_FALSE(control(editor, "lbStat0").isHidden());
        control<QRadioButton>(editor, "chStat3").click();
        EXPECT_TRUE(control(editor, "lbStat0").isHidden());
        EXPECT_FALSE(control(editor, "lbStat1").isHidden());
        press(editor, Ok);
    });
    EXPECT_TRUE(selection().Profile.ShowVisits && selection().Profile.AnalyticsVisits && !selection().Profile.StatisticsVisits);
    // A second visit with a plain OK shows that the choices are read back just as they were
    // written.
    EXPECT_FALSE(edit([](QDialog &editor) { press(editor, Ok); }).changed);
    // The checks above are EXPECTs, which go on after a failure; an ASSERT would return early and
    // leave the test's address in place for later tests.
    platform::writeFile(edition, shipped);
}

TEST_F(ProfileEditor, KeepsEnginesThatAreNotOfferedJustNow)
{
    constexpr int withdrawn = -999999;
    // The id stands for an engine the page can't show. The user can't have unchecked it, so OK
    // must not drop it.
    storeProfile({.Engines = {withdrawn}, .EngineWeights = {{withdrawn, 7}}});
    edit([](QDialog &editor) {
        checkEngines(editor, {yahoo});
        // Confirming the formula dialog unchanged writes the weights anew from its table, where
        // the withdrawn engine has no row; its weight of 7 has to survive that too.
        inDialog("Score formula", [](QDialog &dialog) { press(dialog, Ok); });
        control<QPushButton>(editor, "btnScoreFormula").click();
        press(editor, Ok);
    });
    EXPECT_THAT(selection().Profile.Engines, UnorderedElementsAre(withdrawn, yahoo));
    EXPECT_EQ(selection().Profile.EngineWeights.value(withdrawn), 7);
}

// Here the profile is a node in a document made by the caller, so there is no project store and no
// stored id; EditProfile writes straight into the node.
TEST_F(ProfileEditor, EditsADocumentOfTheCallerWithOneEngine)
{
    const auto document = zqDataStore::IdStore_Create(), profile = document->GetChild(-13)->GetChild(0)->GetChild(1);
    // Selected engines are kept with the id as the key and true as the value.
    profile->GetChild(field::SelectedEngines)->SetValue(google, true);
    inDialog("Profile manager", [](QDialog &editor) {
        EXPECT_TRUE(control(editor, "cbCheckedOnly").isHidden());
        checkEngines(editor, {yahoo});
        control<QRadioButton>(editor, "rbScanResults").click();
        press(editor, Ok);
    });
    EXPECT_TRUE(EditProfile(profile, {.se = true, .scan = true, .SeOneSelect = true}).changed);
    EXPECT_THAT(ReadProfile(profile).Engines, ElementsAre(yahoo));
    EXPECT_FALSE(ReadProfile(profile).ByPages);
}

TEST_F(ProfileEditor, TheDashboardOffersToCreateAProfileAndThenShowsIt)
{
    // The editor and the dashboard exchange data through this object: the report and project go
    // in, the chosen profile's id comes out.
    const auto values = core::manager<jxFactory::IjxDataFactory>("jxFactory")->NewNamedValues();
    values->SetValue("report::id", "dash_SiteRankings");
    values->SetValue("project::localid", site->GetId());
    QWidget settings;
    Posidash::CreateEditor(&settings, values);
    settings.show();
    EXPECT_FALSE(control(settings, "btnProfile").isVisible());
    inDialog("Profile manager", [](QDialog &editor) {
        checkEngines(editor, {yahoo});
        typeKeywords(editor, "tea");
        press(editor, Ok);
    });
    // Sends the signal that a click on the link in the text would cause; the steps for the editor
    // it opens are registered just above.
    for (QLabel *label : control(settings, "lblNoProfile").findChildren<QLabel *>())
        Q_EMIT label->linkActivated("create");
    EXPECT_EQ(control<QComboBox>(settings, "btnProfile").currentText(), "Profile1");
    EXPECT_EQ(values->GetValue("profile::id").toInt(), store.Select(repMySite).Profile.Id);

    values->SetValue("report::id", "dash_Competitors");
    values->SetValue("top_level", 25);
    Posidash::CreateEditor(&settings, values);
    // The competitors' report doesn't take over the 25 set before; creating its editor changes the
    // shared value to 5.
    EXPECT_EQ(values->GetValue("top_level").toInt(), 5);

    CollectGarbage(site->GetId());
    EXPECT_FALSE(TProjectStore::Find(site->GetUrl())) << "the site's window was never open";
}

TEST_F(ProfileEditor, TheWizardAddsToWhatAnAddressAlreadyHas)
{
    // Nothing is set for "/" yet, so the first import meets a 404 answer.
    WebServer server;
    storeProfile();
    const TPhrase known = selection().Keywords[0];
    const Posiframe::TSetupParams params{.SiteUrl = [&] { return server.url("/"); }};
    const std::unique_ptr<TSetupFrame> engines(Posiframe::NewSesFrame(params)), keywords(Posiframe::NewKeywordsFrame(params));
    checkEngines(*engines, {yahoo});
    keywords->show();
    QAction *const import = control<QPushButton>(*keywords, "btnKeyImport").menu()->actions().first();
    inDialog("META Keywords scanner", [](QDialog &scanner) {
        // The message box has the same title as the scanner. Registered from inside the scanner's
        // steps, these apply to the next dialog of that name.
        inDialog("META Keywords scanner", [](QDialog &message) {
            EXPECT_TRUE(static_cast<QMessageBox &>(message).text().contains("404 Not Found")) << "why nothing was read";
            press(message, Ok);
        });
        press(scanner, Ok);
    });
    import->trigger();
    // Set between the two imports. The second finds two keywords, separated by a comma, and passes
    // through the scanner and then the keyword dialog.
    server.set("/", {.lines = {"Content-Type: text/html"}, .body = "<meta name=keywords content='Black tea, tea pots'>"});
    answer("META Keywords scanner", Ok);
    answer("Keywords", Ok);
    import->trigger();

    // The last argument decides whether the site's address is left in the registry for an
    // automatic scan: not with false, but with true.
    Posiframe::NewProfileQuery(site->GetId(), site->GetUrl(), {engines.get(), keywords.get()}, false);
    EXPECT_FALSE(platform::Registry::value("Software\\Sorvane\\Zarazi", "auto_scan_url").isValid());
    Posiframe::NewProfileQuery(site->GetId(), site->GetUrl(), {engines.get(), keywords.get()}, true);
    EXPECT_EQ(platform::Registry::value("Software\\Sorvane\\Zarazi", "auto_scan_url"), site->GetUrl());
    // The registry outlives the test, so the value is taken out again.
    platform::Registry::removeValue("Software\\Sorvane\\Zarazi", "auto_scan_url");
    const TSelection current = store.Select(repMySite);
    EXPECT_EQ(current.Profile.Name, "Profile2");
    ASSERT_EQ(current.Keywords.size(), 2);
    // "Black tea" from the page matches the stored "black tea", keeping its id and its mark.
    // Unlike a deleted keyword, this one was still in use.
    EXPECT_EQ(current.Keywords[0].Id, known.Id);
    EXPECT_EQ(current.Keywords[0].Mark, known.Mark);
    EXPECT_EQ(selection().Keywords.size(), 2) << "the former profile has its own";

    const Ref<core::ISiteGeneric> added = newProject();
    Posiframe::NewProfileQuery(added->GetId(), added->GetUrl(), {keywords.get()}, false);
    // Ids go on counting across projects, so the first keyword of a new project comes after the
    // last one of this project.
    EXPECT_GT(TProjectStore(added->GetUrl()).Select(repMySite).Keywords[0].Id, current.Keywords[1].Id) << "projects share no ids";
    CollectGarbage(added->GetId());
    EXPECT_FALSE(TProjectStore::Find(added->GetUrl())) << "the site's window was never open";
}

// An engine that knows every place but "Nowhere".
class Locations : public ProfileEditor
{
protected:
    // Makes DuckDuckGo's rules point to the local server, which repeats the place it was asked
    // for. The rules take a place as accepted when the page says "near" and that place; for
    // "Nowhere" the page says "near home", so the check fails.
    Locations()
    {
        m_server.serve("/search", [](const WebRequest &request) {
            // Takes what follows the last "=", so the location has to stay the last parameter of
            // the address in the rules. Looking for the word "Nowhere" alone works whether or not
            // the brackets around it are escaped.
            const QByteArray place = request.path.mid(request.path.lastIndexOf('=') + 1);
            return WebAnswer{.body = "<p>near " + (place.contains("Nowhere") ? "home" : place) + "</p><a href=\"http://a.test/\">A</a>"};
        });
        platform::Database knowledge = platform::openDatabase("SEKB");
        execute(knowledge, "UPDATE SE_QUERY SET RULES = :RULES WHERE SE_ID = :SE", {{"SE", duck}, {"RULES", QString("url = " + m_server.url("/search?q={phrase}&near={location}")
            + "\nlocated = near {location}\npause = 0\nresult n = <a href=\"(?<url>[^\"]+)\">(?<title>.*?)</a>")}});
    }
    // A location counts as an engine of its own here, listed by its caption, such as "DuckDuckGo
    // (Oslo)".
    QStringList engineNames() const
    {
        QStringList names;
        for (const TEngine &engine : selection().Engines)
            names += engine.Name;
        return names;
    }

    // Declared before the subscription that fills it, and so destroyed after it: no late message
    // can reach a list that is gone.
    QStringList notices;

private:
    WebServer m_server;
    const core::Subscription m_log{"log::messages", [this](const auto &, int, const QVariant &item) {
        notices += fromVariant<core::ILogItem>(item)->Record().text;
    }};
};

TEST_F(Locations, AreCheckedAndANoticeLeadsBackToThem)
{
    options.ProfileId = edit([](QDialog &editor) { // a new one
        checkEngines(editor, {google, duck});
        inDialog("Set location-based", [](QDialog &dialog) {
            // Three entries make two locations: blanks are trimmed, and "OSLO" repeats the first
            // in another case.
            for (const char *place : {"  Oslo ", "<Nowhere>", "OSLO"})
                typeLocation(dialog, place);
            press(dialog, Ok);
        });
        dynamic_cast<TSetupFrame &>(control(editor, "SePage")).EditLocations(duck);
        typeKeywords(editor, "green tea");
        press(editor, Ok);
    }).profileId;
    EXPECT_THAT(engineNames(), UnorderedElementsAre("Google", "DuckDuckGo", "DuckDuckGo (Oslo)", "DuckDuckGo (<Nowhere>)"));
    EXPECT_EQ(SeLocationInfo()->getState(duck, "oslo"), JXSEJobCmn::lsApplied);
    EXPECT_EQ(SeLocationInfo()->getState(duck, "<nowhere>"), JXSEJobCmn::lsNotAccepted);
    ASSERT_EQ(notices.size(), 1);
    // The notice is HTML, so the brackets of the place have to appear escaped.
    EXPECT_TRUE(notices[0].contains("DuckDuckGo shows no results for <b>&lt;Nowhere&gt;.</b>"));
    EXPECT_TRUE(notices[0].contains("a region such as de-de")) << "how this engine names places";

    inDialog("Set location-based", [](QDialog &dialog) {
        auto &list = control<TTree>(dialog, "ListView");
        // Row 0 is the engine without a location, row 1 Oslo and row 2 the refused place, marked
        // in red.
        EXPECT_EQ(list.Items().cell(*list.Root()->children()[2], 0).style, "red");
        list.SetNodeFocused(list.Root()->children()[2]);
        control<QAction>(dialog, "acEdit").trigger();
        QTest::keyClicks(&control(dialog, "edListItem"), "Bergen");
        press(dialog, Ok);
    });
    // Follows the notice's link as a click would. section() cuts the text at the quotation marks
    // and takes the piece between the first two, the link's target.
    core::EventManager()->Channel("ui.notify.forms")->Post({}, 10, notices[0].section('"', 1, 1));
    EXPECT_TRUE(QTest::qWaitFor([&] { return engineNames().contains("DuckDuckGo (Bergen)"); }, 30'000));
    // Bergen has taken the place of "<Nowhere>" and not been added to it, so there are four names
    // as before.
    EXPECT_EQ(engineNames().size(), 4);
}

// While the locations of another profile are open, the link can't lead to its own. The notice is
// then posted once more, so the count goes from one to two and the user can return to it later.
TEST_F(Locations, KeepANoticeWhileThoseOfAnotherProfileAreEdited)
{
    storeProfile({.Engines = {duck}});
    edit([](QDialog &editor) {
        inDialog("Set location-based", [](QDialog &dialog) {
            typeLocation(dialog, "<Nowhere>");
            press(dialog, Ok);
        });
        dynamic_cast<TSetupFrame &>(control(editor, "SePage")).EditLocations(duck);
        press(editor, Ok);
    });
    ASSERT_TRUE(QTest::qWaitFor([&] { return notices.size() == 1; }, 30'000));
    storeProfile({.Engines = {duck}}); // another one
    edit([&](QDialog &editor) {
        inDialog("Set location-based", [&](QDialog &dialog) {
            core::EventManager()->Channel("ui.notify.forms")->Post({}, 10, notices[0].section('"', 1, 1));
            EXPECT_TRUE(QTest::qWaitFor([&] { return notices.size() == 2; }, 30'000));
            press(dialog, Cancel);
        });
        dynamic_cast<TSetupFrame &>(control(editor, "SePage")).EditLocations(duck);
        press(editor, Cancel);
    });
}

TEST_F(Locations, OutlastUncheckingAndGoOnlyAfterAWarning)
{
    int oslo = 0;
    // The id returned for the location is used like an engine id in the profile below.
    store.ProfileChange([&](TProfileDocument &document) { oslo = document.PutLocation({.Engine = duck, .Text = "Oslo", .Caption = "North", .HasResults = true}); });
    storeProfile({.Engines = {oslo}});
    // First Google alone is checked, which hides the location; then DuckDuckGo is checked again
    // and comes back as "North", not as the plain engine. Unchecking therefore doesn't delete
    // locations.
    for (const QList<int> &engines : {QList{google}, QList{duck}}) {
        edit([&](QDialog &editor) {
            checkEngines(editor, engines);
            press(editor, Ok);
        });
        EXPECT_THAT(engineNames(), ElementsAre(engines[0] == google ? "Google" : "North"));
    }
    Posiframe::TEngineLocations from{.Default = false, .Locations = store.ProfileLoad().Locations()};
    inDialog("Set location-based", [](QDialog &dialog) {
        // Restoring empties the list, but the loss is questioned only at OK. Cancel keeps the
        // dialog open, and once "oslo" is typed again OK goes through.
        control<QAction>(dialog, "acRestore").trigger();
        answer("Confirmation", Cancel);
        press(dialog, Ok);
        EXPECT_TRUE(dialog.isVisible());
        typeLocation(dialog, "oslo");
        press(dialog, Ok);
    });
    ASSERT_TRUE(Posiframe::EditSeLocations(duck, from));
    store.ProfileChange([&](TProfileDocument &document) {
        Posiframe::WriteEngines(Profile_Init(document.Root(), repMySite)->GetChild(options.ProfileId), {{duck, {true, from}}});
    });
    // Restoring also switched the plain engine on, so it stands beside the location, which has its
    // former id although it was retyped in lower case.
    EXPECT_THAT(selection().Profile.Engines, ElementsAre(duck, oslo));
}

TEST(LocationDialog, IsFilledByKeysAlone)
{
    Posiframe::TEngineLocations from;
    inDialog("Set location-based", [](QDialog &dialog) {
        QWidget *const editor = &control(dialog, "edListItem");
        control<QAction>(dialog, "acAdd").trigger();
        // Tab goes from the place to its caption and on to a new row; Up and Down change rows in
        // the same column. So "Bergen" overwrites "Oslo", the empty entry leaves "Rome" as it is,
        // and Escape discards the last row. Rome, given no caption, gets "DuckDuckGo (Rome)".
        for (const auto &[text, key] : {std::pair("Oslo", Qt::Key_Tab), {"North", Qt::Key_Tab}, {"Rome", Qt::Key_Up}, {"Bergen", Qt::Key_Down},
                                        {"", Qt::Key_Down}, {"dropped", Qt::Key_Escape}}) {
            QTest::keyClicks(editor, text);
            QTest::keyClick(editor, key);
        }
        press(dialog, Ok);
    });
    ASSERT_TRUE(Posiframe::EditSeLocations(duck, from));
    EXPECT_TRUE(from == (Posiframe::TEngineLocations{.Locations = {{.Engine = duck, .Text = "Bergen", .Caption = "North"},
                                                                  {.Engine = duck, .Text = "Rome", .Caption = "DuckDuckGo (Rome)"}}}));
}

TEST(LocationDialog, DeletesTheNewRowAndNoOther)
{
    Posiframe::TEngineLocations from{.Locations = {{.Engine = duck, .Text = "Oslo"}, {.Engine = duck, .Text = "Rome"}}};
    inDialog("Set location-based", [](QDialog &dialog) {
        const auto buttons = dialog.findChildren<QPushButton *>();
        QPushButton *const remove = *std::ranges::find(buttons, "&Delete", &QPushButton::text);
        // The new row is deleted once while still empty and once with text in its open editor.
        // Neither case may take "Rome", the row before it, along.
        for (const char *typed : {"", "Bergen"}) {
            control<QAction>(dialog, "acAdd").trigger();
            QTest::keyClicks(&control(dialog, "edListItem"), typed);
            QTest::mouseClick(remove, Qt::LeftButton);
        }
        press(dialog, Ok);
    });
    ASSERT_TRUE(Posiframe::EditSeLocations(duck, from));
    ASSERT_EQ(from.Locations.size(), 2);
    EXPECT_EQ(from.Locations[1].Text, "Rome");
}

TEST(LocationStates, AreKeptForTenDays)
{
    const QString file = platform::programFile("CACHE/selocation.qds");
    const auto info = SeLocationInfo();
    info->setState(-5, "Old", 2);
    info->setState(-6, "Older", 4);
    // Set twice under two spellings that count as one place; after the second state nothing of it
    // is left once the file is read again, and the answer is 0, as for an unknown place.
    info->setState(-7, "Mended", 4);
    info->setState(-7, "mended", 3);
    info->Save();
    const auto stored = zqDataStore::IdStore_Create();
    ASSERT_TRUE(IdStore_LoadFromFile(stored, file));
    for (const auto &[engine, days] : {std::pair(-5, 10), {-6, 11}}) {
        // Field 4 counts days, so lowering it in the saved file makes an entry look older without
        // waiting. Each of these engine ids has a single entry, which makes the first slot the
        // right one.
        const auto entry = stored->GetChild(engine)->slots().begin()->second.child;
        entry->SetValue(4, entry->GetValue(4).toInt() - days);
    }
    IdStore_SaveToFile(stored, file);
    info->Load();
    // Ten days is still within the limit, eleven is past it.
    EXPECT_EQ(info->getState(-5, "old"), 2);
    EXPECT_EQ(info->getState(-6, "Older"), 0);
    EXPECT_EQ(info->getState(-7, "Mended"), 0);
}

TEST(FavoriteEngines, ComeFromTheOlderFormAndBringTheirLocations)
{
    JXSECmn::TFib fib("SEDATA");
    JXSECmn::db_SetVarValue(fib, "SEFavorites", "North=-1441,x,-1604\r\nOne=-1381");
    auto favorites = Posiframe::TFavorites::Load();
    // The older form is one "name=ids" line per favorite. The "x" is no number and is skipped, and
    // the ids come out in ascending order.
    EXPECT_THAT(favorites.Lines(), ElementsAre("North=-1604,-1441", "One=-1381"));
    // Found in spite of the lower case; otherwise this would add a third favorite. Default is
    // false, so the choice brings Oslo without the plain engine.
    favorites["north"].Locations[duck] = {.Default = false, .Locations = {{.Engine = duck, .Text = "Oslo", .Caption = "Duck in Oslo"}}};
    favorites.Save();

    const std::unique_ptr<TSetupFrame> page(Posiframe::NewSesFrame({.Locations = true}));
    QMenu *const menu = control<QPushButton>(*page, "btnFavorites").menu();
    // The menu is filled when it is about to show, so the signal has to come before its actions
    // are looked up.
    Q_EMIT menu->aboutToShow();
    menu->actions().first()->trigger();
    EXPECT_THAT(page->CheckedNames(), ElementsAre("Google", "Duck in Oslo"));

    inDialog("Favorites", [](QDialog &dialog) {
        answer("Confirmation", QDialogButtonBox::Yes);
        control<QPushButton>(dialog, "btnDeleteFavorite").click();
        press(dialog, Ok);
    });
    menu->actions().last()->trigger();
    EXPECT_THAT(Posiframe::TFavorites::Load().Lines(), ElementsAre("One=-1381")); // though the profile isn't saved

    // A saved empty list has to load as empty and not fall back on the older form written above.
    // It also leaves no favorites behind for other tests.
    Posiframe::TFavorites().Save();
    EXPECT_TRUE(Posiframe::TFavorites::Load().Lines().isEmpty());
}

} // namespace
