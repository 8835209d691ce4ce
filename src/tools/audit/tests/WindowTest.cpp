// The audit's window, used as a person does.
#include "Audit.h"
#include "AuditWindow.h"
#include "SampleSite.h"
#include "framework/contracts/HostMessages.h"
#include "jxFactory/Data.h"
#include "modal.h"
#include "online/Edition.h"
#include "platform/system/Files.h"
#include "platform/threads/Messages.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqie/Browser.h"
#include <QCheckBox>
#include <QClipboard>
#include <QContextMenuEvent>
#include <QDir>
#include <QLabel>
#include <QLineEdit>
#include <QMdiSubWindow>
#include <QMenu>
#include <QMessageBox>
#include <QSplitter>
#include <QTabWidget>
#include <QTemporaryDir>

using namespace radovoz;
using namespace zqStSkinTree;
using zqStSkinCtrls::ViewSwitch;
using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::Not;
using testing::UnorderedElementsAre;

namespace {

// Each test gets a sample site, a new project and an open window; the helpers press the window's
// buttons and read its labels and lists by object name. A test may close the window and open it
// again on the same project, so what the second window shows was stored. Members are built in the
// order they are declared, and m_audit takes the project and the address, so it has to stay last.
class Window : public testing::Test
{
protected:
    void SetUp() override { open(); }
    void TearDown() override
    {
        if (m_audit.window)
            close();
        // Puts a record of defaults back, so that frmPrompt set by one test does not reach the
        // next.
        Inspectcfg::Record2Registry({});
    }

    // A failed ASSERT leaves just the helper it stands in, not the test that called it; within
    // SetUp it also keeps the test body from running.
    void open()
    {
        m_audit.open();
        ASSERT_TRUE(m_audit.waitUntilIdle());
    }
    void close()
    {
        m_audit.close();
        ASSERT_TRUE(m_audit.waitUntilClosed());
    }
    // Presses the one run button, whatever it offers at the moment: a full scan, the selected rows
    // or the rest of a paused scan.
    void scan()
    {
        click("tbbRun");
        ASSERT_TRUE(m_audit.waitUntilIdle());
    }
    // The site has 51 objects, so 50 checked leaves one without an answer. This waits for the
    // count, as the scan is still running at that point.
    void scanUntilOnlyTheSilentServerIsLeft()
    {
        m_sample.silent = true;
        click("tbbRun");
        waitFor([this] { return label("lbChecked") == "checked 50"; });
    }
    void waitFor(const std::function<bool()> &condition) { ASSERT_TRUE(QTest::qWaitFor(condition, 60'000)); }

    void click(const char *button) { m_audit.click(button); }
    QString label(const char *name) const { return m_audit.get<QLabel>(name).text(); }
    QString runText() const { return m_audit.get<QPushButton>("tbbRun").text(); }
    QTabWidget &tabs() const { return m_audit.get<QTabWidget>("TopPageControl"); }
    // Gives the rows as displayed, with the trimmed cells joined by a bar. An empty cell keeps its
    // bar: three columns with the last one empty give "/broken.html|4|".
    QStringList rows(const char *name, int columns = 1) const
    {
        const TTree &tree = m_audit.tree(name);
        QStringList texts;
        for (const TNode *node : tree.Root()->shown()) {
            QStringList cells;
            for (int column = 0; column < columns; ++column)
                cells += tree.Items().cell(*node, column).text.trimmed();
            texts += cells.join(u'|');
        }
        return texts;
    }
    // The position in rows() serves as an index into shown(), so nothing may change the list
    // between the two calls. The row is matched by its first column.
    void focus(const char *name, const QString &row)
    {
        const qsizetype index = rows(name).indexOf(row);
        ASSERT_GE(index, 0) << qPrintable(row);
        m_audit.tree(name).SetNodeFocused(m_audit.tree(name).Root()->shown()[size_t(index)]);
    }
    void chooseInMenu(const char *name, const QString &text)
    {
        QContextMenuEvent event(QContextMenuEvent::Keyboard, {}, {});
        QApplication::sendEvent(m_audit.tree(name).viewport(), &event);
        auto *menu = qobject_cast<QMenu *>(QApplication::activePopupWidget());
        ASSERT_TRUE(menu);
        for (QAction *action : menu->actions()) {
            if (action->text() == text)
                action->trigger();
        }
        menu->close();
    }
    // Empty while the browser is missing, hidden or has its Print action disabled, so a test can
    // poll this before the view is there. findChild gives null for a missing child.
    QString shownTitle(const char *name) const
    {
        const auto *browser = m_audit.window->findChild<zqie::BrowserView *>(name);
        return browser && browser->isVisible() && browser->action(zqie::BrowserView::Print)->isEnabled() ? browser->title() : QString();
    }

    SampleSite m_sample;
    const int m_project = Audit::newProject();
    AuditWindow m_audit{m_project, m_sample.url()};
};

TEST_F(Window, ShowsWhatAScanFoundAndKeepsIt)
{
    EXPECT_TRUE(m_audit.get<QWidget>("Viewer").isVisible());
    scan();
    EXPECT_EQ(label("lbStatus"), "Check finished");
    EXPECT_TRUE(label("lbTime").contains(QLocale().toString(QDate::currentDate(), QLocale::ShortFormat)));
    // The first pass reads the window that made the scan, the second a new one on the same
    // project, which has to get the same figures from storage.
    for (int visit = 0; visit < 2; ++visit) {
        EXPECT_THAT((QStringList{label("lbPages"), label("lbObjects"), label("lbChecked"), label("lbErrors")}),
                    ElementsAre("pages 24", "objects 51", "checked 51", "errors 11"));
        EXPECT_TRUE(m_audit.tree("LeftTree").isVisible());
        EXPECT_EQ(rows("LeftTree").value(0), "All warnings");
        EXPECT_EQ(rows("ProblemsTree", 3).value(0), "/broken.html|4|");
        close();
        open();
    }
    for (const TSortType order : {stASC, stDesc}) {
        m_audit.tree("LeftTree").Sort(1, order);
        EXPECT_EQ(rows("LeftTree").value(0), "All warnings");
        EXPECT_EQ(rows("LeftTree").value(1), order == stASC ? "/about" : "/anchors.html");
    }
    focus("LeftTree", "/anchors.html");
    EXPECT_THAT(rows("ProblemsTree", 2), Contains("/good.html#nowhere|Broken anchor"));
    EXPECT_THAT(rows("PropList", 2), Contains("Description:|A good description"));

    click("tbbLFSlow");
    EXPECT_THAT(rows("LeftTree"), ElementsAre("/slow.html"));
    EXPECT_THAT(rows("ProblemsTree"), ElementsAre("/huge.jpg", "/slow.html"));
    click("tbbLFPages");
    EXPECT_EQ(rows("LeftTree").size(), 25);
    EXPECT_THAT(rows("LeftTree"), Contains("/café menu.html"));
}

TEST_F(Window, FiltersLinksAndLeadsToTheirPages)
{
    scan();
    focus("LeftTree", "/gone.html");
    click("bxParents");
    EXPECT_THAT(rows("ChildTree"), UnorderedElementsAre("/broken.html", "/small.html"));
    focus("LeftTree", "All warnings");
    click("bxChildren");
    // The filters for pages, warnings and external links show 8 columns, the others 5.
    const struct { const char *filter; int rows, columns; } cases[] = {
        {"tbbFilterPages", 24, 8}, {"tbbFilterImages", 6, 5}, {"tbbFilterApp", 1, 5}, {"tbbFilterMedia", 2, 5},
        {"tbbFilterWarn", 10, 8}, {"tbbFilterExt", 4, 8}};
    for (const auto &c : cases) {
        click(c.filter);
        EXPECT_EQ(label("lbStatus"), QString("Filtered links: %1").arg(c.rows)) << c.filter;
        EXPECT_EQ(m_audit.tree("ChildTree").Items().columnCount(), c.columns) << c.filter;
        // The second click releases the filter, so that each case starts from the full list and
        // all 51 links are back after the loop.
        click(c.filter);
    }
    EXPECT_EQ(rows("ChildTree").size(), 51);

    focus("ChildTree", "/a.png");
    chooseInMenu("ChildTree", "Copy to clipboard");
    // The header names eight columns. The image has nothing in four of them, from Description to
    // Last Modified, hence the five tabs between OK and its type.
    EXPECT_EQ(QGuiApplication::clipboard()->text(), "URL\tStatus\tDescription\tTitle\tKeywords\tLast Modified\tType\tSize in bytes\n"
                                                    + m_sample.url("/a.png") + "\tOK\t\t\t\t\timage/png\t200\n");
    QTest::keyClick(&m_audit.tree("ChildTree"), Qt::Key_Return); // it has no warning, so the list changes as well
    waitFor([this] { return rows("LeftTree").value(m_audit.tree("LeftTree").currentIndex().row()) == "/a.png"; });
}

TEST_F(Window, ScansOnlyWhatIsMarkedOrBroken)
{
    scan();
    // Both pages are mended on the server, but just one is marked: errors go from 11 to 10, as the
    // scan does not notice the other.
    for (const char *mended : {"/gone.html", "/error.html"})
        m_sample.server.set(mended, SampleSite::html({}));
    focus("LeftTree", "/gone.html");
    QTest::keyClick(&m_audit.tree("LeftTree"), Qt::Key_Space);
    EXPECT_EQ(runText(), "Scan selected");
    scan();
    EXPECT_EQ(label("lbErrors"), "errors 10");
    EXPECT_THAT(rows("LeftTree"), Not(Contains("/gone.html")));

    // The broken pages are fetched again, so /error.html is found mended and errors go from 10 to
    // 9. The new answer of /old.html goes unnoticed, so that row stays listed.
    m_sample.server.set("/old.html", SampleSite::html({}));
    click("cbScanBad");
    scan();
    EXPECT_EQ(label("lbErrors"), "errors 9");
    EXPECT_THAT(rows("LeftTree"), Contains("/old.html"));
    EXPECT_FALSE(m_audit.get<QCheckBox>("cbScanBad").isChecked());
}

TEST_F(Window, APausedScanGoesOnAfterClosing)
{
    scanUntilOnlyTheSilentServerIsLeft();
    EXPECT_THAT(rows("ScanTree"), AllOf(Contains("/gone.html"), Not(Contains("/good.html"))));
    m_audit.get<ViewSwitch>("ScanFilter").button(1)->click();
    EXPECT_EQ(rows("ScanTree").size(), 51);
    // The answer is arranged before the action that brings up the question. Cancel keeps the
    // window, so the fixture's close() would fail here, as it expects the window to go.
    answer("Radovoz", QDialogButtonBox::Cancel);
    m_audit.close();
    const QWidget &projects = m_audit.get<QWidget>("ProjectsTreeX");
    EXPECT_FALSE(projects.isEnabled()); // as nothing would follow
    click("tbbAbort");
    ASSERT_TRUE(m_audit.waitUntilIdle());
    EXPECT_TRUE(projects.isEnabled());
    EXPECT_EQ(label("lbStatus"), "Paused");
    answer("Radovoz", QDialogButtonBox::Yes);
    close();

    open();
    EXPECT_EQ(runText(), "Continue");
    m_sample.silent = false;
    m_sample.server.set("/gone.html", SampleSite::html({})); // a new scan would see it
    // Queued before the scan starts, because the box comes up only after the click on the run
    // button; the event loop then runs this with the box open.
    QTimer::singleShot(0, [this] { m_audit.window->findChild<QMessageBox *>()->defaultButton()->click(); });
    scan();
    EXPECT_EQ(label("lbChecked"), "checked 51");
    EXPECT_THAT(rows("LeftTree"), Contains("/gone.html"));
    EXPECT_EQ(runText(), "Scan");
}

TEST_F(Window, ClosingInMidScanWithoutSavingKeepsTheScanBefore)
{
    scan();
    // The second scan stops at 50 of 51, so a count of 51 after reopening comes from the first
    // one, and Scan instead of Continue shows that the second was dropped.
    scanUntilOnlyTheSilentServerIsLeft();
    answer("Radovoz", QDialogButtonBox::No);
    close();
    open();
    EXPECT_EQ(label("lbChecked"), "checked 51");
    EXPECT_EQ(runText(), "Scan");
}

TEST_F(Window, APausedScanIsOfferedStillAfterOtherThings)
{
    scanUntilOnlyTheSilentServerIsLeft();
    click("tbbAbort");
    ASSERT_TRUE(m_audit.waitUntilIdle());
    for (const char *offered : {"Scan", "Continue"}) { // a local scan would be another one
        click("cbLocalScan");
        EXPECT_EQ(runText(), offered);
    }
    // A mark takes precedence over the paused scan: the button turns to the selected rows, and
    // after that small scan the paused one is on offer again.
    focus("LeftTree", "/gone.html");
    QTest::keyClick(&m_audit.tree("LeftTree"), Qt::Key_Space);
    EXPECT_EQ(runText(), "Scan selected");
    scan();
    EXPECT_EQ(runText(), "Continue");
    // This is for the closing in TearDown, which asks about the scan that is still paused.
    answer("Radovoz", QDialogButtonBox::No);
}

TEST_F(Window, ShowsTheLastResultsWhenTheSiteIsUnreachable)
{
    scan();
    m_sample.server.set("/", {.status = 502});
    scan();
    EXPECT_EQ(label("lbStatus"), "Probably, site is unreachable");
    EXPECT_EQ(label("lbChecked"), "checked 51");
    EXPECT_THAT(rows("LeftTree"), Contains("/gone.html"));
}

TEST_F(Window, ClaimsNothingOfASiteWithoutAPage)
{
    m_sample.server.set("/", {.status = 502});
    scan();
    m_audit.get<ViewSwitch>("LeftFilterToolbar").button(3)->click(); // slow pages
    EXPECT_THAT(rows("LeftTree"), testing::IsEmpty());
    EXPECT_EQ(m_audit.tree("LeftTree").findChild<QLabel *>()->text(), "");
}

TEST_F(Window, AScanThatEndsLeavesTheKeyboardInAnotherTool)
{
    Inspectcfg::Record2Registry({.frmPrompt = true});
    // SetUp opened the window before the record was written, so it has to be told of the change.
    core::EventManager()->Channel(Inspectcfg::SettingsChannel)->Post({}, 0);
    bool asks = false;
    inDialog("Radovoz", [&](QDialog &question) {
        asks = true;
        press(question, QDialogButtonBox::No);
    });
    click("tbbRun");
    auto *typing = new QLineEdit;
    auto *audit = static_cast<QMdiSubWindow *>(m_audit.window->parentWidget());
    QMdiArea *area = audit->mdiArea();
    // Owns the second tool's window, and with it the line edit, so both are gone before TearDown
    // closes the audit.
    const std::unique_ptr<QMdiSubWindow> other(area->addSubWindow(typing));
    other->show();
    typing->setFocus();
    ASSERT_TRUE(m_audit.waitUntilIdle());
    // A question or a change of focus may still be queued when the scan becomes idle; without this
    // pause the checks below could pass too early.
    QTest::qWait(50);
    EXPECT_EQ(area->currentSubWindow(), other.get());
    EXPECT_TRUE(typing->hasFocus());
    EXPECT_FALSE(asks);
    area->setActiveSubWindow(audit);
    waitFor([&] { return asks; });
}

TEST_F(Window, ChangedOptionsJudgeTheListedPagesAnew)
{
    scan();
    EXPECT_THAT(rows("LeftTree"), Contains("/long.html"));
    inDialog("Radovoz", [](QDialog &dialog) {
        for (QCheckBox *box : dialog.findChildren<QCheckBox *>()) {
            if (const QString text = box->text().remove(u'&'); text.contains("Title") || text.contains("Description"))
                box->setChecked(false);
        }
        dialog.accept();
    });
    click("btOptions");
    // The run button is not pressed: the pages already found are judged by the new options.
    ASSERT_TRUE(m_audit.waitUntilIdle());
    EXPECT_THAT(rows("LeftTree"), Not(Contains("/long.html")));
}

TEST_F(Window, ScansALocalCopy)
{
    const QTemporaryDir folder;
    platform::writeFile(folder.filePath("index.html"), "<title>At home</title><a href=gone.html>x</a>");
    click("cbLocalScan");
    click("tbbRun");
    EXPECT_TRUE(m_audit.isIdle()) << "no home page is chosen";
    QTest::keyClicks(&m_audit.get<QLineEdit>("LSHomePage"), folder.filePath("index.html"));
    scan();
    EXPECT_THAT(rows("LeftTree"), UnorderedElementsAre("All warnings", "/", "/gone.html"));
    focus("LeftTree", "/");
    const auto listWidth = [this] { return m_audit.get<QSplitter>("Splitter").sizes()[0]; };
    const int usual = listWidth();
    click("bxPreview");
    EXPECT_LT(listWidth(), usual);
    waitFor([this] { return shownTitle("WebBrowser") == "At home"; });
    click("bxProps");
    EXPECT_EQ(listWidth(), usual);
}

TEST_F(Window, AFormIsCaughtAndSentByTheNextScan)
{
    Inspectcfg::Record2Registry({.frmPrompt = true});
    core::EventManager()->Channel(Inspectcfg::SettingsChannel)->Post({}, 0);
    answer("Radovoz", QDialogButtonBox::Yes);
    scan();
    waitFor([this] { return shownTitle("WebBrowser") == "A good title"; });
    EXPECT_THAT(rows("LeftTree"), ElementsAre("/login.html"));
    // The scripts run one after the other in the same page, so form and its values carry over: the
    // password is set once, and bob stays for the last case. Text is encoded as UTF-8, so ë
    // becomes %C3%AB, a blank + and the ampersand %26. With get the fields go into the address and
    // the second column stays empty.
    const struct { const char *script, *row; } cases[] = {
        {"var form = document.forms[0]; form.user.value = 'ann'; form.password.value = 's3cret'; form.target = '_blank'; form.requestSubmit()",
         "/enter|user=ann&password=********"},
        {"form.user.value = 'Zoë & co'; form.submit()", "/enter|user=Zo%C3%AB+%26+co&password=********"},
        {"form.user.value = 'bob'; form.method = 'get'; form.submit()", "/enter?user=bob&password=********|"},
        {"form.method = 'post'; Object.assign(form.elements[2], {name: 'go', value: 'on'}).click()", "/enter|user=bob&password=********&go=on"},
    };
    for (qsizetype count = 0; const auto &c : cases) {
        m_audit.get<zqie::BrowserView>("WebBrowser").runScript(c.script);
        // count is the number of rows already checked, so the new row is at that index; it goes up
        // only after the row is read.
        waitFor([&] { return rows("FormData").size() > count; });
        EXPECT_EQ(rows("FormData", 2).value(count++), c.row);
    }
    EXPECT_EQ(m_audit.get<zqie::BrowserView>("WebBrowser").address(), m_sample.url("/login.html"));

    EXPECT_EQ(runText(), "Scan selected");
    scan();
    click("tbbLFPages");
    EXPECT_THAT(rows("LeftTree"), Contains("/members.html"));
}

TEST_F(Window, OnlyPagesOfTheSiteRunTheirScriptsInThePreview)
{
    const WebAnswer page = SampleSite::html({.body = "<script>document.title = 'with'</script>", .title = "without"});
    m_sample.server.set("/good.html", page);
    m_sample.external.set("/fine.html", page);
    scan();
    click("tbbLFAll");
    click("bxPreview");
    // The script turns the title from without to with, so the title tells whether it ran. Going
    // back to the site's own page shows that scripts work again after an external one.
    for (const auto &[row, title] : {std::pair<QString, QString>{"/good.html", "with"}, {m_sample.externalUrl("/fine.html"), "without"}, {"/good.html", "with"}}) {
        focus("LeftTree", row);
        waitFor([&, title = title] { return shownTitle("WebBrowser") == title; });
    }
}

TEST_F(Window, BuildsReportsAndKeepsThemInTheHistory)
{
    tabs().setCurrentIndex(1);
    EXPECT_FALSE(m_audit.tree("TreeReport").isEnabled());
    tabs().setCurrentIndex(0);
    scan();
    const auto values = core::manager<jxFactory::IjxDataFactory>("jxFactory")->NewNamedValues();
    values->SetValue("TopPageControl.PageIndex", 1);
    query<core::IFormLayout>(m_audit.form)->ApplyLayout(values);
    waitFor([this] { return !shownTitle("WBReport").isEmpty(); });

    EXPECT_EQ(m_audit.window->focusWidget(), &m_audit.tree("TreeReport")) << "for the arrow keys";
    const QString first = shownTitle("WBReport"), file = ReportFolderOf(m_project) + "/Redirects.xml";
    // A click on the row that is already current changes no selection, yet it has to bring the
    // report back in place of the blank page.
    m_audit.get<zqie::BrowserView>("WBReport").load("about:blank");
    waitFor([&] { return shownTitle("WBReport") != first; });
    TTree &reports = m_audit.tree("TreeReport");
    QTest::mouseClick(reports.viewport(), Qt::LeftButton, {}, reports.visualRect(reports.currentIndex()).center());
    waitFor([&] { return shownTitle("WBReport") == first; });
    ASSERT_TRUE(QFile::remove(file));
    // data is an index into the catalogue. The wanted report has to lie below the current row, or
    // the loop would not end.
    while (LoadReportCatalogue()[reports.GetNodeFocused()->data].ID != 95)
        QTest::keyClick(&reports, Qt::Key_Down);
    waitFor([&] { return !shownTitle("WBReport").isEmpty() && shownTitle("WBReport") != first && QFile::exists(file); });

    for (const auto &[id, publishable] : {std::pair(40, false), std::pair(35, true)}) {
        const Edition online("[Service]\nAddress=http://127.0.0.1:9/\n");
        const QString before = shownTitle("WBReport");
        while (LoadReportCatalogue()[reports.GetNodeFocused()->data].ID != id)
            QTest::keyClick(&reports, Qt::Key_Up);
        // Reports on the way there may show before it.
        waitFor([&, publishable = publishable] {
            // Bit 4, the value 16, tells whether the shown report can be published. It is asked
            // for on each poll, as it changes with the report.
            const qintptr offered = platform::sendMessage(platform::handleOf(&*m_audit.window), zqVaxoKrnl::WM_QUERYREPORTACTIONS);
            return !shownTitle("WBReport").isEmpty() && shownTitle("WBReport") != before && bool(offered & 1 << 4) == publishable;
        });
    }

    // After a backup was restored, reports may be there without the site's data.
    close();
    TRadovozStorage::DeleteSiteData(m_project);
    TDatas stored(m_project);
    // The site's data is gone in both passes; the first has no reports either, the second has a
    // build record from the last session. Only the first closes the window, as the rest of the
    // test uses the second one.
    for (const bool hasReports : {false, true}) {
        hasReports ? stored.StoreReportBuildInfo(stored.LoadSession().Scan) : stored.ForgetReports();
        open();
        EXPECT_THAT(m_audit.get<zqHtmlPreview::HtmlView>("Viewer").html().toStdString(), testing::HasSubstr("Backups leave them out"));
        if (!hasReports)
            close();
    }
    tabs().setCurrentIndex(1);
    waitFor([this] { return !shownTitle("WBReport").isEmpty(); });

    // The history tab is hidden while the history is empty: saving a report shows and selects it,
    // and deleting the only entry hides it again and leads back to the reports.
    EXPECT_FALSE(tabs().isTabVisible(2));
    click("btnSaveToHistory");
    waitFor([this] { return tabs().currentIndex() == 2; });
    const QDir history(ReportRootOf(m_project) + "/History");
    EXPECT_FALSE(history.isEmpty());
    answer("Radovoz", QDialogButtonBox::Yes);
    click("tbbDelete");
    EXPECT_TRUE(history.isEmpty());
    EXPECT_FALSE(tabs().isTabVisible(2));
    EXPECT_EQ(tabs().currentIndex(), 1);
}

} // namespace
