/*
 * Drives the submission window through its own widgets and checks what its trees show and what the
 * project's data hold afterwards. A test usually arranges engines, pages and server replies on the
 * shop first, because open() builds the window on shop.project as it is at that moment. It then
 * moves about with showTab() and clicks controls found by name. Dialogs block the click that opens
 * them, so inDialog() and answer() are armed before that click. Results are read back through
 * cells() for trees and through a fresh shop.data() for stored values, so a check doesn't rest on
 * what the widgets merely display.
 */
#include "Announcer/ReportRows.h"
#include "Announcer/Submit1.h"
#include "SmallFiles.h"
#include "SubmittedShop.h"
#include "core/Corebase.h"
#include "framework/contracts/Host.h"
#include "framework/contracts/Renderers.h"
#include "framework/contracts/Report.h"
#include "modal.h"
#include "platform/system/Registry.h"
#include "print.h"
#include "zqBase/uKernelConsts.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqVaxoCtrls/uJXReportMgr.h"
#include "zqie/Browser.h"
#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QMessageBox>
#include <QPlainTextEdit>
#include <QTabWidget>
#include <QTest>
#include <QTimer>
#include <QToolButton>

using namespace Announcer;
using zqie::BrowserView;

namespace {

// The framework builds a fresh fixture for each test, so shop and window aren't carried over.
// Settings kept outside it, such as the registry value or the registered host, have to be put back
// by the test that changes them.
class SubmissionWindow : public testing::Test
{
protected:
    // Project data that the window should find at its start must be in place before this call. The
    // events processed at the end deliver pending layout and show events, so that visibility
    // checks are meaningful straight afterwards.
    void open()
    {
        window = std::make_unique<TSubmit>(std::make_shared<TestPlugin>("Submission"), shop.project);
        window->show();
        window->StartUp();
        window->resize(1200, 700);
        QCoreApplication::processEvents();
    }
    // Without a type argument this yields a button, which is enough for click(). The type must fit
    // the object and not the look of its name: "acSubmit" is fetched as a button, "acExclude" as a
    // QAction.
    template<class Control = QAbstractButton>
    Control &the(const char *name) { return control<Control>(*window, name); }
    // Sections 0 and 1 have inner pages; for higher sections the page argument is ignored.
    // showTab(1, 2) sets the outer tab to 1 and "pgcXAutoSubmission" to 2, while showTab(1) sends
    // the inner one back to 0. The window may refuse to leave a section with unfinished input, so
    // a caller that expects this checks the current index itself.
    void showTab(int section, int page = 0)
    {
        the<QTabWidget>("pgcXMain").setCurrentIndex(section);
        if (section < 2)
            the<QTabWidget>(section ? "pgcXAutoSubmission" : "pgcXSetup").setCurrentIndex(page);
        QCoreApplication::processEvents();
    }
    // Renders the top-level shown rows as one string, with a space between columns and a bar
    // between rows, as in "A OK 1|A Failed 2". Children of a row are left out. An empty tree gives
    // an empty string, and an empty last cell leaves a trailing space.
    QString cells(const char *name, const QList<int> &columns)
    {
        const TTree &tree = the<TTree>(name);
        QStringList rows;
        for (const TNode *row : tree.Root()->shown()) {
            QStringList texts;
            for (const int column : columns) {
                const TCell cell = tree.Items().cell(*row, column);
                // Some cells carry only a value and no text; without this fallback they would come
                // out blank.
                texts += cell.text.isEmpty() ? cell.value.toString() : cell.text;
            }
            rows += texts.join(u' ');
        }
        return rows.join(u'|');
    }
    // Triggers an entry without popping the menu up, which would block. The text must equal that
    // of an existing action exactly, dots included.
    void choose(QMenu &menu, const QString &text)
    {
        // Nothing else sends this signal while the menu stays closed, and entries built on demand
        // depend on it. The actions are therefore read only afterwards.
        Q_EMIT menu.aboutToShow();
        const QList<QAction *> actions = menu.actions();
        (*std::ranges::find(actions, text, &QAction::text))->trigger();
    }
    // Starts a run and waits for its end, for which the return of the button is the sign.
    // isVisible() also needs every parent to be visible, so the automatic submission section must
    // be showing. A failed ASSERT here leaves only this helper; the calling test goes on.
    void submit()
    {
        the("acSubmit").click();
        ASSERT_TRUE(QTest::qWaitFor([this] { return the("acSubmit").isVisible(); }, 30'000));
    }
    // Turns the asynchronous runScript() into a call that returns its result. A timeout and a
    // script without a result both give an empty string, so callers poll for the exact text they
    // expect.
    QString script(BrowserView &browser, const QString &text)
    {
        // The callback shares ownership of the result: if it comes after the five seconds, it
        // still has somewhere to write although this function has returned.
        const auto value = std::make_shared<std::optional<QString>>();
        browser.runScript(text, [value](const QVariant &result) { *value = result.toString(); });
        (void)QTest::qWaitFor([&] { return value->has_value(); }, 5000);
        return value->value_or(QString());
    }
    // Does nothing unless SCREENSHOTS names a folder. An open modal dialog is taken in preference
    // to the window, so the same call works inside an inDialog() handler.
    void look(const char *name)
    {
        if (const QString folder = qEnvironmentVariable("SCREENSHOTS"); !folder.isEmpty()) {
            QTest::qWait(300);
            (QApplication::activeModalWidget() ? QApplication::activeModalWidget() : window.get())->grab().save(folder + u'/' + name + ".png");
        }
    }

    SubmittedShop shop;
    // Declared after shop and so destroyed before it: the window works on shop.project to the end.
    std::unique_ptr<TSubmit> window;
};

} // namespace

// One continuous pass from page details over the choice of engines to a failed run, its repetition
// and the reports. Each stage works on what the one before has stored, so the order of the blocks
// matters.
TEST_F(SubmissionWindow, LeadsFromAnEmptySetupToTheReport)
{
    // Even with no engines given, IndexNow remains on offer; it is the one row in the trees below.
    shop.setEngines({});
    shop.site.set("/", {.body = "<title>Green tea</title><meta name=description content='Loose teas'><meta name=keywords content='tea, teas'>"});
    shop.site.set("/indexnow.txt", {.body = "tea-key-123"});
    open();
    showTab(0);
    EXPECT_FALSE(the<QLabel>("lbMandatoryMessage").isVisible()); // IndexNow takes none of that
    look("general");

    showTab(0, 1);
    the("btnPopulatePages").click();
    EXPECT_EQ(the<QPlainTextEdit>("edKeywords").toPlainText(), "tea, teas");
    shop.site.set("/", {.body = "<title>Black tea</title>"});
    the("btnPopulatePages").click();
    EXPECT_EQ(the<QPlainTextEdit>("edTitle").toPlainText(), "Black tea");
    EXPECT_EQ(the<QPlainTextEdit>("edKeywords").toPlainText(), "tea, teas") << "the page names none";
    shop.site.set("/", {.body = "<title>Slow tea</title>", .delay = std::chrono::seconds(2)});
    // The click on the next line doesn't return until populating is over, so the stop has to be
    // queued beforehand. It fires from the event loop that runs during that click, well within the
    // two seconds of the slow page.
    QTimer::singleShot(0, [this] { the("acPopulateStop").click(); });
    the("btnPopulatePages").click();
    EXPECT_EQ(the<QPlainTextEdit>("edTitle").toPlainText(), "Black tea") << "the window lives on, so that one can stop it";
    shop.site.set("/", {.status = 503});
    answer("Sorvane", QDialogButtonBox::Ok);
    the("btnPopulatePages").click();
    // No save button was pressed up to here: populating stores the details by itself, and the
    // failed attempt has left the earlier ones in place.
    EXPECT_EQ(shop.data().Pages().first().Details.Title, "Black tea");
    auto &keywords = the<QPlainTextEdit>("edKeywords");
    // Line breaks count as separators, and a comma followed by a line break counts once: "green
    // tea", "teapots," and the typed line are stored as three keywords joined by ", ".
    keywords.setPlainText("green tea\nteapots,"); // a column
    // setPlainText() leaves the cursor at the start, where the typed keyword would land in front
    // of the others.
    keywords.moveCursor(QTextCursor::End);
    QTest::keyClick(&keywords, Qt::Key_Return);
    QTest::keyClicks(&keywords, "tea from China");
    the("btnSavePageDetails").click();
    EXPECT_EQ(shop.data().Pages().first().Details.KeyWords, "green tea, teapots, tea from China");
    look("details");

    showTab(1);
    inDialog("Search Engines List", [this](QDialog &dialog) {
        TTree &list = *dialog.findChild<TTree *>();
        // The space key acts on the focused row, so the focus has to be set first.
        list.SetNodeFocused(list.Root()->shown().front());
        QTest::keyClick(&list, Qt::Key_Space);
        look("choose");
        press(dialog, QDialogButtonBox::Ok);
    });
    the("btnSpiderList").click();
    look("engines");

    showTab(1, 1);
    EXPECT_EQ(cells("SEListSubmitTree", {0, 2, 3, 5}), "IndexNow -- 1 1");
    // The engines' server has been given no reply for "/indexnow" so far, and the run ends with
    // "Failed" in place of "--". The reply set further down is what lets the repetition succeed.
    submit();
    EXPECT_EQ(cells("SEListSubmitTree", {0, 2, 3, 5}), "IndexNow Failed 1 1");
    look("submission");
    showTab(3);
    EXPECT_EQ(cells("SummaryReportTree", {0, 2, 3}), "IndexNow Failed 1");
    showTab(1, 2);
    TTree &responses = the<TTree>("SEResponsesTree");
    // The tree has two levels, engines and below them their pages. An answer belongs to a page,
    // hence the second step down.
    responses.SetNodeFocused(responses.Root()->shown().front()->shown().front());
    look("responses");
    shop.engines.set("/indexnow", {});
    EXPECT_TRUE(QTest::qWaitFor([this] { return the<QWidget>("AnswerSummary").isVisible(); }, 30'000));
    the("acResubmit").click();
    ASSERT_TRUE(QTest::qWaitFor([this] { return the("acSubmit").isVisible(); }, 30'000));
    EXPECT_EQ(the<QLabel>("lbSection").text(), "SE - 1.  Submissions: OK - 1, failed - 0, ready - 0");

    showTab(3);
    EXPECT_EQ(cells("SummaryReportTree", {0, 2, 3}), "IndexNow OK 1");
    // The single IndexNow row of the summary is broken up here into the engines that share in it.
    EXPECT_EQ(cells("DetailedReportTree", {0}), "Bing|Naver|Seznam|Yandex|Yep");
    look("reports");
    the<zqStSkinCtrls::ViewSwitch>("pgcXReports").setCurrent(1);
    choose(*the<QPushButton>("btnProfile").menu(), "Successful submissions");
    // The report manager is no widget with a name to look for, so it is picked by its type from
    // the direct children of the window.
    const auto commands = std::ranges::find_if(window->children(), [](QObject *each) { return dynamic_cast<zqVaxoCtrls::TjxReportMgr *>(each); });
    const auto renderer = query<jxReport::IjxReport>(static_cast<zqVaxoCtrls::TjxReportMgr *>(*commands)->GetReports())->Renderer<jxReport::IreportRendererHTML>();
    // The report lands beside the screenshots if a folder is set for them, otherwise in the
    // program folder.
    const QString file = qEnvironmentVariable("SCREENSHOTS", platform::programFolder()) + "/report.html";
    renderer->SetFileName(file);
    renderer->Render();
    for (const char *part : {"Submission detailed report", "- successful", "Seznam", "Successful submissions"})
        EXPECT_TRUE(platform::readFile(file).contains(part)) << part;
}

// Selecting several pages merges their details in one form. What is edited there goes to all of
// them; what differs and stays untouched must keep its value on each page.
TEST_F(SubmissionWindow, EditsSeveralPagesAtOnce)
{
    SubmittedShop::Entry directory = shop.plainEngine("A");
    directory["RegMask"] = R"(TMGET?u="Url"&k="KeyWords")";
    shop.setEngines({directory});
    shop.fillIn({"A"}, 3);
    auto data = shop.data();
    QList<TPage> pages = data.Pages();
    pages[0].Details = {"One", "Same", "a"};
    pages[1].Details = {"Two", "Same", ""};
    data.WritePageDetails(pages);
    // The return value lists the addresses that were refused. Only the one on another host is; the
    // escaped address is accepted as a further page.
    EXPECT_EQ(data.ImportPageList({{pages[0].Address}, {pages[1].Address}, {pages[2].Address}, {pages[2].Address + "%D1%87%D0%B0%D0%B9"}, {"http://other.test/p0"}}),
              QStringList{"http://other.test/p0"});
    open();
    the<QTabWidget>("pgcXMain").setCurrentIndex(0);
    the<QTabWidget>("pgcXSetup").setCurrentIndex(1);
    the("acSelectAllPages").click();
    QCoreApplication::processEvents();
    EXPECT_EQ(the<QCheckBox>("edAutoPopulate").checkState(), Qt::PartiallyChecked);
    auto &description = the<QPlainTextEdit>("edDescription");
    // CloseQuery() merely asks whether the window may close, so it can be called in each pass.
    // Cancel forbids closing and keeps the typed text; No allows it and drops the text. Neither
    // changes what is stored.
    for (const auto button : {QDialogButtonBox::Cancel, QDialogButtonBox::No}) {
        description.setPlainText("New");
        look("pages");
        answer("Sorvane", button);
        EXPECT_EQ(window->CloseQuery(), button == QDialogButtonBox::No);
        EXPECT_EQ(shop.data().Pages()[0].Details.Description, "Same");
        EXPECT_EQ(description.toPlainText(), button == QDialogButtonBox::No ? "" : "New");
    }
    description.setPlainText("New");
    // Leaving the section raises two dialogs, told apart by their titles: first the question
    // whether to save, then a notice. Both replies must be armed before showTab(). The question
    // shows the page's name in readable letters although its address was imported in escaped form.
    inDialog("Sorvane", [](QDialog &dialog) {
        EXPECT_TRUE(dynamic_cast<QMessageBox &>(dialog).text().contains("чай"));
        press(dialog, QDialogButtonBox::Yes);
    });
    answer("Submission", QDialogButtonBox::Ok); // the second has no keywords
    showTab(1);
    const QList<TPage> stored = shop.data().Pages();
    // The two titles have survived and the description has been written. The tick box showed a
    // mixed state and wasn't touched, so the two pages still differ in AutoPopulate as well.
    EXPECT_EQ(stored[0].Details.Title + stored[1].Details.Title + stored[2].Details.Description, "OneTwoNew");
    EXPECT_FALSE(stored[0].Details.AutoPopulate);
    EXPECT_TRUE(stored[1].Details.AutoPopulate);
}

// When the session ends, nobody is there to answer a question: CloseQuery() must store the input
// and agree by itself.
TEST_F(SubmissionWindow, KeepsWhatIsTypedWhenTheSessionEnds)
{
    struct LoggingOut : Object<core::IHost>
    {
        bool sessionEnds() override { return true; }
    };
    shop.setEngines({});
    open();
    showTab(0);
    the<QLineEdit>("edContact").setText("Anna"); // else asked for her last name
    // If a question does come up, this timer closes it within some 20 ms. Otherwise its modal loop
    // would hold the test forever; this way the checks below decide.
    QTimer nobody;
    nobody.callOnTimeout([] {
        if (QWidget *question = QApplication::activeModalWidget())
            question->close();
    });
    nobody.start(20);
    core::Core()->Register("host", query<IInterface>(std::make_shared<LoggingOut>()));
    EXPECT_TRUE(window->CloseQuery());
    // The registration is global to the process. Left in place, it would make later tests believe
    // that the session is ending.
    core::Core()->Register("host", {});
    EXPECT_EQ(shop.data().Settings().Info["Contact"], "Anna");
}

TEST_F(SubmissionWindow, ImportsTheDetailsOfTheClientWhoIsMeant)
{
    SubmittedShop other; // it is called "Tea", too
    other.fillIn({});
    open();
    inDialog("Import of submission information", [&](QDialog &dialog) {
        // Projects sit below folders, so the names are gathered from the second level. They are
        // checked inside the handler because the tree belongs to the dialog.
        const TTree &projects = control<TTree>(dialog, "ImportProjectsTree");
        QStringList names;
        for (const TNode *folder : projects.Root()->shown()) {
            for (const TNode *row : folder->shown())
                names += projects.Items().cell(*row, 0).text;
        }
        EXPECT_TRUE(names.contains("Tea (" + other.site.address() + ')')) << names.join(u'\n').toStdString();
        dialog.reject();
    });
    the("acImportInfo").click();
}

TEST_F(SubmissionWindow, ListsNoPagesThatAreClosedToSearchEngines)
{
    open();
    showTab(0, 1);
    inDialog("Page list manager", [](QDialog &dialog) {
        // The inner dialog opens from a menu of the outer one, so its handler is armed from within
        // the outer handler, just before the action is triggered.
        inDialog("Add pages by scanning links", [](QDialog &scan) {
            EXPECT_TRUE(control<QCheckBox>(scan, "cbRobots").isChecked());
            press(scan, QDialogButtonBox::Cancel);
        });
        control<QPushButton>(dialog, "ImportBtn").menu()->actions().first()->trigger();
        press(dialog, QDialogButtonBox::Cancel);
    });
    the("btnManageList").click();
}

// Pages p0 to p5 are asked in order. p0 is silent, p1 answers and starts the count again, then p2,
// p3 and p4 are silent: three in a row, so p5 is no longer asked. That makes five requests out of
// six.
TEST_F(SubmissionWindow, GivesUpAfterThreeSilentPagesInARow)
{
    shop.fillIn({}, 6);
    for (const int silent : {0, 2, 3, 4, 5})
        shop.site.set("/p" + QByteArray::number(silent), {.delay = std::chrono::seconds(30)});
    // Far shorter than the delay of the silent pages, so that they count as silent. The value is
    // kept outside the shop and is removed right after the click, before the check, so that a
    // failure there can't leave it behind.
    platform::Registry::setValue(zqBase::RegDefaultProfileKey(), "Timeout", 1);
    open();
    showTab(0, 1);
    the("acSelectAllPages").click();
    QCoreApplication::processEvents();
    answer("Sorvane", QDialogButtonBox::Ok);
    the("btnPopulatePages").click();
    platform::Registry::removeValue(zqBase::RegDefaultProfileKey(), "Timeout");
    EXPECT_EQ(shop.site.requests().size(), 5) << "the second one has answered";
}

TEST_F(SubmissionWindow, ClosesWhenTheDiskFailsDuringItsRun)
{
    shop.setEngines({shop.plainEngine("A")});
    shop.fillIn({"A"}, 2);
    // The delay keeps the run busy while the window is being closed. The wait for the first
    // request makes sure that it has really begun.
    shop.engines.set("/A", {.delay = std::chrono::seconds(2)});
    open();
    showTab(1, 1);
    the("acSubmit").click();
    ASSERT_TRUE(QTest::qWaitFor([this] { return !shop.engines.requests().isEmpty(); }, 10'000));
    showTab(3); // it reads what was sent
    // Made only once the run is under way and the report has been shown, so that the failure meets
    // the writes that come later. It stays in force until the end of the test.
    const SmallFiles broken(0);
    answer("Sorvane", QDialogButtonBox::Yes);
    // The agreed close can't happen at once, as the run must end first; close() reports false and
    // the window disappears by itself later. It has to do so even though the results can't be
    // written.
    EXPECT_FALSE(window->close());
    EXPECT_TRUE(QTest::qWaitFor([this] { return !window->isVisible(); }, 10'000));
}

TEST_F(SubmissionWindow, TakesNoDetailsFromThePageThatAPublicNetworkShowsForAll)
{
    shop.fillIn({}, 2);
    // The hidden field makes the two answers differ in their bytes. What gives them away is what
    // they show, the same title and text for different addresses.
    for (const QByteArray page : {"/p0", "/p1"})
        shop.site.set(page, {.body = "<title>Our hotel</title>Please log in<input type=hidden name=next value=" + page + '>'});
    open();
    showTab(0, 1);
    the("acSelectAllPages").click();
    QCoreApplication::processEvents();
    const QString before = shop.data().Pages()[0].Details.Title;
    answer("Sorvane", QDialogButtonBox::Ok);
    the("btnPopulatePages").click();
    EXPECT_EQ(shop.data().Pages()[0].Details.Title, before);
    // The text is still that of the other page, but the title is now the page's own, and that is
    // enough for its details to be taken. No dialog is armed, since none is expected.
    shop.site.set("/p1", {.body = "<title>Green tea</title>Please log in"}); // as where a script fills all pages
    the("btnPopulatePages").click();
    EXPECT_EQ(shop.data().Pages()[1].Details.Title, "Green tea");
}

// The counterpart to the log-in page: two addresses give the same content here as well, but they
// are two names of one page. Equal answers alone must therefore not stop the details from being
// taken.
TEST_F(SubmissionWindow, PopulatesAPageThatIsListedUnderBothItsNames)
{
    shop.fillIn({}, 2);
    shop.data().ImportPageList({{shop.site.url("/")}, {shop.site.url("/index.html")}});
    for (const QByteArray page : {"/", "/index.html"})
        shop.site.set(page, {.body = "<title>Green tea</title>"});
    open();
    showTab(0, 1);
    the("acSelectAllPages").click();
    QCoreApplication::processEvents();
    the("btnPopulatePages").click();
    EXPECT_EQ(shop.data().Pages()[1].Details.Title, "Green tea");
}

TEST_F(SubmissionWindow, AsksBeforeDifferentDetailsArePopulated)
{
    shop.fillIn({}, 2);
    QList<TPage> pages = shop.data().Pages();
    pages[0].Details.Title = "Typed";
    shop.data().WritePageDetails(pages);
    for (const QByteArray page : {"/p0", "/p1"})
        shop.site.set(page, {.body = "<title>Live " + page + "</title><meta name=description content=Tea>"});
    open();
    showTab(0, 1);
    the("acSelectAllPages").click();
    QCoreApplication::processEvents();
    // The order matters, because each pass starts from what the one before has stored. Cancel
    // changes nothing. No fills only what is empty, so the description "Tea" joins the typed
    // title. The title still differs, so the question comes again, and Yes then replaces it.
    const std::pair<QDialogButtonBox::StandardButton, const char *> cases[] = {
        {QDialogButtonBox::Cancel, "Typed"}, {QDialogButtonBox::No, "TypedTea"}, {QDialogButtonBox::Yes, "Live /p0Tea"}};
    for (const auto &[button, expected] : cases) {
        answer("Sorvane", button);
        the("btnPopulatePages").click();
        const TPageDetails details = shop.data().Pages()[0].Details;
        EXPECT_EQ(details.Title + details.Description, expected);
    }
}

TEST_F(SubmissionWindow, ReportsAllThatWasSent)
{
    shop.setEngines({shop.plainEngine("A")});
    shop.fillIn({"A"}, 1);
    // None of these addresses is in the page list. The summary counts by engine and outcome,
    // giving one success and two failures, whether or not the pages are still listed.
    shop.data().History().SaveStatistic({{"A", shop.site.url("/has-left-the-list"), true, 1}, {"A", shop.site.url("/refused"), false, 0},
                                         {"A", shop.site.url("/refused-too"), false, 0}});
    open();
    showTab(3);
    EXPECT_EQ(cells("SummaryReportTree", {0, 2, 3}), "A OK 1|A Failed 2");
}

TEST_F(SubmissionWindow, WhoComesBackSeesWhatIsReadyByNow)
{
    shop.setEngines({shop.plainEngine("A")});
    shop.fillIn({"A"});
    EXPECT_EQ(shop.run().exitCode, core::Fine);
    // The last term is three seconds expressed in days. The page thus becomes due 29.75 days after
    // its submission, and the wait below goes just past that moment while the window stands open.
    shop.letDaysPass(30 - 0.25 - 3.0 / 86400); // due in three seconds
    open();
    showTab(1, 1);
    QTest::qWait(3100);
    // Stands for the user's return to the window. The count of ready submissions depends on the
    // time, so it has to be worked out again here.
    Q_EMIT window->OnPluginFormActivate();
    EXPECT_EQ(the<QLabel>("lbSection").text(), "SE - 1.  Submissions: OK - 1, failed - 0, ready - 1");
}

TEST_F(SubmissionWindow, SortsPagesWithoutASubmissionLast)
{
    shop.setEngines({shop.plainEngine("A")});
    shop.fillIn({"A"}, 3);
    auto data = shop.data();
    data.History().SaveStatistic({{"A", data.Pages()[1].Address, true, 1}});
    open();
    showTab(1, 1);
    TTree &pages = the<TTree>("SiteListSubmitTree");
    // Both directions expect the same order. Only p1 has been submitted and must lead either way;
    // p0 and p2 have nothing to compare and keep their order in the list. Simply reversing the
    // ascending order would put them first.
    const std::pair<zqStSkinTree::TSortType, const char *> cases[] = {{zqStSkinTree::stASC, "/p1|/p0|/p2"}, {zqStSkinTree::stDesc, "/p1|/p0|/p2"}};
    for (const auto &[type, expected] : cases) {
        pages.Sort(1, type);
        EXPECT_EQ(cells("SiteListSubmitTree", {0}), expected);
    }
}

// Filters are read without reference to a project, so their number is taken at the start and only
// the difference is checked.
TEST_F(SubmissionWindow, StoresAFilterOnlyWhenItsEditorIsLeftWithOk)
{
    open();
    showTab(3);
    const qsizetype shipped = ReadFilters().size();
    for (const auto button : {QDialogButtonBox::Cancel, QDialogButtonBox::Ok}) {
        // Naming and editing use two dialogs with the same title. The second handler may be armed
        // only inside the first, just before the press that opens the editor.
        inDialog("Filter", [=](QDialog &naming) {
            control<QLineEdit>(naming, "edName").setText("Mine");
            inDialog("Filter", [=](QDialog &filter) {
                control<QCheckBox>(filter, "cbAuto").setChecked(false);
                press(filter, button);
            });
            press(naming, QDialogButtonBox::Ok);
        });
        choose(*the<QPushButton>("btnProfile").menu(), "New filter...");
        // The comparison counts as 0 or 1: nothing is added after Cancel, one filter after OK.
        EXPECT_EQ(ReadFilters().size(), shipped + (button == QDialogButtonBox::Ok));
    }
    EXPECT_EQ(the<QPushButton>("btnProfile").text(), "Mine");
    TFilter mine = ReadFilters().last();
    EXPECT_FALSE(mine.Auto);
    showTab(0);
    // Saving a filter that was read before renames it. The window is on another section meanwhile
    // and must pick up the new name on the way back.
    mine.Name = "Ours"; // in another project's window
    SaveFilter(mine);
    showTab(3);
    EXPECT_EQ(the<QPushButton>("btnProfile").text(), "Ours");
}

TEST_F(SubmissionWindow, AsksForWhatTheChosenEnginesTake)
{
    SubmittedShop::Entry form = shop.plainEngine("Form", "1,0,30,0,0,0,0,0,0");
    // The mask names the fields that the engine takes. They decide what the window treats as
    // mandatory: here an e-mail address, a category and a title besides the address of the page.
    form["RegMask"] = R"(TMGET?u="Url"&mail="Email"&about="Category"&name="Title")";
    shop.setEngines({form});
    shop.data().WriteSiteSetting([](TSiteSettings &settings) { settings.CheckedEngine = {"Form"}; });
    open();
    showTab(1, 1);
    bool wasTold = false;
    inDialog("Submission", [&](QDialog &dialog) {
        wasTold = true;
        dialog.reject();
    });
    submit();
    // The notice may come up only after the submit button has returned, hence a wait of its own.
    EXPECT_TRUE(QTest::qWaitFor([&] { return wasTold; }, 30'000));

    showTab(0);
    EXPECT_TRUE(the<QLabel>("lbMandatoryMessage").isVisible());
    QTest::keyClicks(&the<QLineEdit>("edEmail"), "ann@tea.test");
    the<QComboBox>("edCategory").setCurrentText("Food and Drink");
    look("asked");
    // No means staying to complete the input, so the section changes back to 0 although showTab()
    // asked for 1.
    answer("Sorvane", QDialogButtonBox::No); // the subcategory is missing
    showTab(1);
    EXPECT_EQ(the<QTabWidget>("pgcXMain").currentIndex(), 0);
    the<QComboBox>("edSubcategory").setCurrentText("Drinks");
    showTab(0, 1);
    the<QCheckBox>("cbMainSubmitHomePageOnly").click();
    look("advised");
    the<QPlainTextEdit>("edTitle").setPlainText("Tea");
    the("btnSavePageDetails").click();
    EXPECT_FALSE(the<QLabel>("lbMandatoryMessage").isVisible());
}

// "Away" is chosen but unknown to the current data. It is missing from the window's list, yet it
// must stay in the settings until the user takes it out.
TEST_F(SubmissionWindow, KeepsAChosenEngineThatTheDataLackForAWhile)
{
    shop.setEngines({shop.plainEngine("A"), shop.plainEngine("B")});
    shop.fillIn({"A", "Away"});
    open();
    showTab(1);
    EXPECT_EQ(cells("SEListTree", {0}), "A");
    // Toggles one engine in the dialog and returns the stored choice. Switching B adds it and
    // leaves "Away" alone; switching "Away" removes it, so the dialog must offer it although the
    // main list doesn't.
    const auto afterSwitching = [&](const QString &engine) {
        inDialog("Search Engines List", [&](QDialog &dialog) {
            TTree &list = *dialog.findChild<TTree *>();
            const auto rows = list.Root()->shown();
            const auto row = std::ranges::find(rows, engine, [&](const TNode *one) { return list.Items().cell(*one, 0).text; });
            ASSERT_NE(row, rows.end());
            list.SetNodeFocused(*row);
            QTest::keyClick(&list, Qt::Key_Space);
            press(dialog, QDialogButtonBox::Ok);
        });
        the("btnSpiderList").click();
        return shop.data().Settings().CheckedEngine.join(' ');
    };
    EXPECT_EQ(afterSwitching("B"), "A B Away");
    EXPECT_EQ(afterSwitching("Away"), "A B");
}

// With both engines selected, only the number of pages per day is changed. The other rules must be
// left as they were, which CanResubmit shows for each engine.
TEST_F(SubmissionWindow, ChangesOfSeveralEnginesOnlyWhatWasEdited)
{
    shop.setEngines({shop.plainEngine("A"), shop.plainEngine("B")});
    shop.fillIn({"A", "B"});
    open();
    showTab(1);
    the<TTree>("SEListTree").selectAll();
    QCoreApplication::processEvents();
    the<QSpinBox>("seSubmitPagesPerDay").setValue(3);
    the("btnSaveSErules").click();
    const TEngineData knowledge;
    for (const char *name : {"A", "B"}) {
        const TRules rules = shop.data().RulesOf(*knowledge.Find(name));
        EXPECT_TRUE(rules.CanResubmit && rules.MaxVal == 3) << name;
    }
}

TEST_F(SubmissionWindow, KeepsAWithdrawnCategory)
{
    shop.fillIn({});
    // The category is written straight to the settings, past the form. Saving a changed phone
    // number there must not replace it with whatever the category box is able to show.
    shop.data().WriteSiteSetting([](TSiteSettings &settings) { settings.Info["Category"] = "Astrology", settings.Info["Subcategory"] = "Tea leaves"; });
    open();
    showTab(0);
    the<QLineEdit>("edPhone").setText("2");
    the("acAcceptProperties").click();
    const auto info = shop.data().Settings().Info;
    EXPECT_EQ(info["Phone"] + ' ' + info["Category"] + ' ' + info["Subcategory"], "2 Astrology Tea leaves");
}

TEST_F(SubmissionWindow, ShowsAHostileAnswerHarmlessly)
{
    shop.setEngines({shop.plainEngine("A")});
    // The title serves as the witness: both the image's error handler and the script would change
    // it to "ran". The check for "Thank" below thus shows that neither has run.
    shop.engines.set("/A", {.body = "<title>Thank</title><img src=x onerror=\"document.title='ran'\"><iframe src='file:///etc/passwd'></iframe>"
                                    "<script>document.title='ran'</script>"});
    shop.fillIn({"A"});
    shop.run();
    open();
    showTab(1, 2);
    TTree &responses = the<TTree>("SEResponsesTree");
    responses.SetNodeFocused(responses.Root()->shown().front()->shown().front());
    // The browser is created on demand, so it is looked up with findChild() before the() may be
    // used. An enabled print action is the sign that the page has been loaded.
    ASSERT_TRUE(QTest::qWaitFor([this] { return window->findChild<BrowserView *>("WB") && the<BrowserView>("WB").action(BrowserView::Print)->isEnabled(); }, 60'000));
    look("answer");
    EXPECT_EQ(the<BrowserView>("WB").title(), "Thank");

    answer("Warning!", QDialogButtonBox::Yes);
    the<QAction>("acExclude").trigger();
    // Excluding removes the answer from the tree and from storage, hence the second check with
    // LoadAnswer().
    EXPECT_EQ(cells("SEResponsesTree", {0}), "");
    EXPECT_FALSE(LoadAnswer(shop.project->GetId(), "A", shop.site.url("/")));
}

// Follows one directory from the wizard through form filling, recording, import and deletion.
// Notes typed along the way must end up with the entry they were meant for, even if it is renamed
// in the meantime.
TEST_F(SubmissionWindow, FillsAndRecordsADirectory)
{
    // Only the visible empty fields may be filled in. The e-mail field brings its own value; the
    // phone, second e-mail and city fields are hidden in three different ways. The expected values
    // "Зелёный чай,own,,ke,," follow the order of the fields: title, kept value, empty, Kenya's
    // code, empty, empty.
    const QByteArray form = "<form action=/sent><input name=site_title><input name=email value=own><input name=phone style='display:none'>"
                            "<select name=country><option>-<option value=ke>Kenya</select>"
                            "<div style='height:0;overflow:hidden'><input name=email2></div><p style='opacity:0'><input name=city></form>";
    shop.engines.set("/add", {.lines = {"Content-Type: text/html; charset=utf-8"}, .body = form});
    shop.fillIn({});
    open();
    showTab(2);
    the<QPlainTextEdit>("memManualComments").insertPlainText("Ask Bob");
    inDialog("Search Engine/Directory Wizard", [this](QDialog &dialog) {
        QPushButton &next = control<QPushButton>(dialog, "btnNext");
        control<QLineEdit>(dialog, "edName").setText("curlie");
        EXPECT_FALSE(next.isEnabled());
        look("wizard");
        control<QPlainTextEdit>(dialog, "memGeneral").insertPlainText("Free.\nTakes a week.");
        answer("Confirmation", QDialogButtonBox::No);
        dialog.reject();
        EXPECT_TRUE(dialog.isVisible()) << "with what has been typed";
        control<QLineEdit>(dialog, "edName").setText("<b>Teas");
        control<QLineEdit>(dialog, "edSubmissionPage").setText(shop.engines.url("/add"));
        for (int step = 0; step < 3; ++step)
            next.click();
        // The division by zero makes the insert fail inside the database. The wizard has to stay
        // open with its input, so that the same button succeeds once the trigger is gone.
        execute(*shop.database, "CREATE TRIGGER FULL_DISK FOR USERS_SE BEFORE INSERT AS BEGIN NEW.ID = 1 / 0; END");
        QTest::mouseClick(&next, Qt::LeftButton);
        execute(*shop.database, "DROP TRIGGER FULL_DISK");
        EXPECT_TRUE(dialog.isVisible()) << "with what has been typed";
        next.click();
    });
    the("acManualAddNewResource2").click();
    // The name contains markup and is shown in an HTML page, so it must appear there in escaped
    // form.
    EXPECT_TRUE(the<zqHtmlPreview::HtmlView>("ManualInfoPage").html().contains("&lt;b&gt;Teas"));
    look("manual");
    EXPECT_EQ(shop.data().History().ReadStatistic("Custom SE list", shop.data().HomeUrl).Comment, "Ask Bob");

    the("acManualSubmitNow").click();
    ASSERT_TRUE(QTest::qWaitFor([this] { return window->findChild<BrowserView *>("WBM"); }, 60'000));
    BrowserView &browser = the<BrowserView>("WBM");
    // The first condition covers the time before the form exists. The result is polled, because
    // loading and filling go on after the browser has been created.
    const auto values = [&] { return script(browser, "document.forms[0] && [...document.forms[0].elements].map(field => field.value).join()"); };
    EXPECT_TRUE(QTest::qWaitFor([&] { return values() == "Зелёный чай,own,,ke,,"; }, 60'000));
    look("form");
    // While an address is being typed, a redirect of the browser must not overwrite it. Return
    // ends the typing, and from then on the field follows the browser again.
    auto &address = the<QLineEdit>("IEAddressM");
    QTest::keyClicks(&address, "typed");
    Q_EMIT browser.addressChanged("http://redirected.test/");
    EXPECT_TRUE(address.text().endsWith("typed"));
    QTest::keyClick(&address, Qt::Key_Return);
    Q_EMIT browser.addressChanged("http://redirected.test/");
    EXPECT_EQ(address.text(), "http://redirected.test/");
    // The same form under another host name isn't the directory's page and stays as it came. The
    // option without a value attribute reports its text, hence the "-".
    browser.load(shop.engines.url("/add").replace("127.0.0.1", "localhost"));
    EXPECT_TRUE(QTest::qWaitFor([&] { return values() == ",own,,-,,"; }, 60'000));

    the<QPlainTextEdit>("memManualComments").insertPlainText("Asked\nagain");
    choose(*the<QPushButton>("btnMakeRecord").menu(), "Rejected");
    answer("Sorvane", QDialogButtonBox::No);
    EXPECT_FALSE(window->CloseQuery()) << "with what has been typed";
    answer("Sorvane", QDialogButtonBox::No);
    EXPECT_FALSE(window->SaveQuery([] { return true; })) << "before a log-out";
    // The function passed in decides whether there is anything to ask. If it returns false,
    // SaveQuery() agrees without a question, so no reply is armed.
    EXPECT_TRUE(window->SaveQuery([] { return false; }));
    answer("Sorvane", QDialogButtonBox::Yes);
    the("acManualSubmitStop").click();

    const TEngineData shipped;
    TUsersSE own(shipped);
    own.Read();
    QStringList leftOut;
    // The first two lines have no usable address and are reported back; the last one is empty and
    // simply skipped. The third line renames the entry that already has this address. The fourth
    // is new, but its name differs from "Tea guide" only in case, so it becomes "tea guide2". That
    // makes two imported.
    EXPECT_EQ(own.Import("Name;Address\nNowhere;\nTea guide;" + shop.engines.url("/add") + "\ntea guide;http://b.test/\n;", u';', 0, leftOut), 2);
    EXPECT_EQ(leftOut, QStringList({"Name;Address", "Nowhere;"}));
    showTab(3);
    EXPECT_EQ(cells("SummaryReportTree", {0, 2, 4}), "Tea guide Rejected Asked again");
    own.Read();
    EXPECT_EQ(own.Import("http://b.test/", u';', 0, leftOut), 1);
    EXPECT_TRUE(own.Find("tea guide2")) << "a list without names takes none away";

    showTab(2);
    TTree &tree = the<TTree>("SEManualTree");
    const auto focused = [&tree] { return tree.Items().cell(*tree.GetNodeFocused(), 0).text; };
    tree.SetNodeFocused(tree.Root()->shown().front()->shown().front());
    EXPECT_EQ(focused(), "Tea guide");
    // Resetting would take the user's notes along, so the warning mentions them. The answer No
    // leaves the record in place.
    inDialog("Warning!", [](QDialog &dialog) {
        EXPECT_TRUE(dynamic_cast<QMessageBox &>(dialog).text().contains("Your notes"));
        press(dialog, QDialogButtonBox::No);
    });
    the("acManualResetRecord").click();
    answer("Warning!", QDialogButtonBox::Yes);
    choose(the<QMenu>("ManualMenu"), "Delete directory/SE");
    // After the deletion the focus moves on to the remaining entry, which the following steps work
    // on.
    EXPECT_EQ(focused(), "tea guide2");

    // The note isn't saved yet when the import gives the entry another name by way of its address.
    // It must be stored under the new name.
    the<QPlainTextEdit>("memManualComments").insertPlainText("Ask Eve");
    const QString list = platform::programFile("list.csv");
    platform::writeFile(list, "http://b.test/,Tea list");
    answer("Sorvane", QDialogButtonBox::Ok);
    inDialog("Import sites", [&](QDialog &dialog) {
        control<QLineEdit>(dialog, "fileNameEdit").setText(list);
        answer("Import", QDialogButtonBox::Ok);
        dialog.accept();
    });
    choose(the<QMenu>("ManualMenu"), "Import directories/SEs from file");
    EXPECT_EQ(shop.data().History().ReadStatistic("Tea list", shop.data().HomeUrl).Comment, "Ask Eve") << "it has another name now";

    the<QPlainTextEdit>("memManualComments").setPlainText("Ask Ann");
    // setPlainText() resets the modified mark, unlike insertPlainText() above. Without this line
    // the text wouldn't count as an unsaved note.
    the<QPlainTextEdit>("memManualComments").document()->setModified(true);
    // The window's import has changed the stored entries since the last reading, and "Tea list"
    // can only be found after a new one.
    own.Read();
    TUserSE renamed = *own.Find("Tea list");
    renamed.Name = "All teas";
    own.Save(renamed); // in another project's window
    EXPECT_EQ(focused(), "All teas");
    EXPECT_EQ(shop.data().History().ReadStatistic("All teas", shop.data().HomeUrl).Comment, "Ask Ann");
}

// The online service gives its project another address.
TEST_F(SubmissionWindow, KeepsWhatWasDoneByHandWhenTheSiteMoves)
{
    const QString former = shop.data().HomeUrl;
    shop.data().History().SaveStatistic({{"Curlie", former, true, 2, "Ask Bob"}, {"IndexNow", former, true, 1}});
    const int id = shop.project->GetId();
    // The change is made in the database behind the loaded project. The event announces it, and
    // the project is fetched again before open() so that the window starts with the new address.
    platform::execute(*core::projectsDatabase(), "UPDATE SITES SET URL = 'https://www.tea.test/' WHERE ID_SITE = :ID", {{"ID", id}});
    core::EventManager()->Channel("projects::changed")->Post({}, 0);
    shop.project = core::SiteManager()->ById(id);
    open();
    showTab(3);
    EXPECT_EQ(cells("SummaryReportTree", {0, 2, 4}), "Curlie Accepted Ask Bob|IndexNow OK ");
    EXPECT_TRUE(shop.data().History().ReadStatistic("IndexNow", former).Result) << "it hasn't heard of the new address";
}

// Marking an answer as submitted takes it out of the list of failures, and the focus should go to
// the next page so that the reader can carry on.
TEST_F(SubmissionWindow, KeepsTheReadersPlaceAmongTheAnswers)
{
    shop.setEngines({shop.plainEngine("A"), shop.plainEngine("B")});
    for (const char *engine : {"/A", "/B"})
        shop.engines.set(engine, {.body = "Sorry"});
    shop.fillIn({"A", "B"}, 2);
    shop.run();
    open();
    showTab(1, 2);
    the("cbShowFailedReportsOnly").click();
    TTree &tree = the<TTree>("SEResponsesTree");
    // Asked for anew each time, since marking can change the rows.
    const auto engines = [&tree] { return tree.Root()->shown(); };
    const auto focused = [&tree](int column) { return tree.Items().cell(*tree.GetNodeFocused(), column).text; };
    tree.SetNodeFocused(engines()[0]->shown()[0]);
    // Starting from A's p0, the focus goes to A's p1, then to B's p0 as A has no failures left,
    // and then to B's p1.
    for (const char *next : {"/p1", "/p0", "/p1"}) { // and never an engine, of which all pages would be marked
        the("acMarkAsSubmitted").click();
        EXPECT_TRUE(focused(0).endsWith(next)) << focused(0).toStdString();
    }
    EXPECT_EQ(tree.Items().cell(*engines().back(), 1).text, "Failed") << "its other page went through later";

    // With all answers shown, a marked row stays in the list. The focus must then remain where it
    // is, and an engine that was folded up must not open again.
    the("cbShowFailedReportsOnly").click();
    engines()[0]->setOpen(false);
    tree.SetNodeFocused(engines()[1]->shown()[1]);
    the("acMarkAsSubmitted").click();
    EXPECT_TRUE(focused(0).endsWith("/p1"));
    EXPECT_FALSE(engines()[0]->isOpen());
}
