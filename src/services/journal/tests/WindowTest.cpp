/*
 * Drives the journal's window, its note dialogs and its settings page as a user would, and checks
 * what they show and store. The JournalWindow fixture opens the window in an MDI area, chooses
 * reports and menu items by helpers, and turns the report tree into lines of text. Reports are
 * built in the background, so a test has to wait with built() after whatever starts one. Replies
 * to modal dialogs are arranged before the action that opens them, because that action doesn't
 * return until the dialog is closed.
 */
#include "Coreforms/Plugformbase.h"
#include "Recorded.h"
#include "core/Extensions.h"
#include "framework/contracts/Renderers.h"
#include "framework/contracts/SettingsPages.h"
#include "journal/ReportTree.h"
#include "modal.h"
#include "platform/system/Files.h"
#include "platform/system/Registry.h"
#include "platform/threads/Messages.h"
#include "zqBase/uKernelConsts.h"
#include "zqSTDateFrame/uMonDate.h"
#include "zqVaxoCtrls/uJXReportMgr.h"
#include "zqVaxoNav/SitesTree.h"
#include <QClipboard>
#include <QMdiArea>
#include <QMenu>
#include <QStackedWidget>
#include <QTest>
#include <QTextDocumentFragment>

using namespace recorded;
using testing::ElementsAre, zqStSkinTree::TNode, zqStSkinTree::TTree;

namespace {

// Compared with the current index of stNotebook, so the order has to be that of its pages.
enum Page { Report, Welcome, Building, NoData };

// Casts a reference, so a control of another class throws std::bad_cast instead of giving null.
template<class Control>
Control &as(const QObject &window, const char *name)
{
    return dynamic_cast<Control &>(control(window, name));
}

// m_window belongs to its subwindow in m_area, not to the fixture; close() has to come before the
// area goes.
class JournalWindow : public Journal
{
protected:
    void SetUp() override
    {
        Journal::SetUp();
        // What the window remembers from an earlier test, such as its last profile, would
        // otherwise decide how it opens here.
        platform::Registry::removeKey(zqBase::RegSorvaneRoot() + "\\Journal");
        Coreforms::SetWindowArea(&m_area);
        m_area.resize(1200, 640);
        m_area.show();
    }
    // The reverse of SetUp: the window goes first, while the area and the journal that it uses are
    // still there.
    void TearDown() override
    {
        close();
        Coreforms::SetWindowArea(nullptr);
        Journal::TearDown();
    }

    static void addProfile(int id, const QString &name, const QString &projects)
    {
        // Both strings go in by one call of arg, so a percent sign in the name isn't taken for a
        // placeholder. They aren't escaped for SQL, so a name must not hold a single quote.
        execute(QString("INSERT INTO PROFILES VALUES (%1, '%2', 0, -1, 'projects=%3')").arg(id).arg(name, projects));
    }
    void open() // on the day of the test's records
    {
        m_window = core::create<core::IPluginForm>(core::PluginManager()->ByName("journal"))->GetWindow();
        m_area.activateWindow();
        calendar().SetDateStart(QDate(2026, 3, 10));
        calendar().Change();
        built();
    }
    void close()
    {
        // Forgets the pointer before closing, so that a second close(), as in TearDown after a
        // test has closed the window itself, skips this step.
        if (m_window)
            std::exchange(m_window, nullptr)->parentWidget()->close();
        // Deletes now what was left to deleteLater(); no event loop needs to come round before the
        // journal ends.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
    // The description is empty once no report is being built. The assertion leaves only this
    // helper, so after 60 seconds in vain the test goes on with a failure noted.
    void built() { ASSERT_TRUE(QTest::qWaitFor([this] { return m_window->accessibleDescription().isEmpty(); }, 60000)); }
    // Report types count from 1 in the order of the navigation list, hence type - 1. The signal is
    // emitted directly, which spares the test the delay of the list.
    void choose(journal::ReportType type)
    {
        auto &list = control<TTree>(*m_window, "QuickNavigation");
        list.SetNodeFocused(list.Root()->children()[type - 1]);
        Q_EMIT list.OnNodeTimedFocus(list.GetNodeFocused());
        built();
    }
    // Menus are filled when they are about to show, so the signal is emitted without showing one.
    // The result holds the top items first, then those of each visible submenu, one level deep.
    QList<QAction *> menuOf(const char *button)
    {
        QMenu *menu = control(*m_window, button).findChild<QMenu *>();
        Q_EMIT menu->aboutToShow();
        QList<QAction *> items = menu->actions();
        for (const QAction *item : menu->actions())
            items << (item->menu() && item->isVisible() ? item->menu()->actions() : QList<QAction *>());
        return items;
    }
    // Takes the first item whose text begins with the given one, submenus included. Any dialog
    // that the item opens needs its answer arranged beforehand.
    void pick(const char *button, const QString &text)
    {
        const auto items = menuOf(button);
        const auto item = std::ranges::find_if(items, [&](const QAction *each) { return each->text().startsWith(text); });
        ASSERT_NE(item, items.end()) << text;
        (*item)->trigger();
        built();
    }
    QStringList history()
    {
        QStringList captions;
        // The part before the tab is the caption; what follows it in the menu text is left out.
        for (const QAction *item : menuOf("btnPrevious"))
            captions << item->text().section('\t', 0, 0);
        return captions;
    }
    // Lists the shown nodes depth first, each parent before its children, indented by one space
    // per level. Empty cells are dropped, so a line doesn't tell which column a value stood in.
    QStringList rows(const TNode *above = nullptr)
    {
        QStringList lines;
        for (const TNode *node : (above ? above : tree().Root())->shown()) {
            QStringList cells;
            for (int column = 0; column < tree().Items().columnCount(); ++column)
                cells << tree().Items().cell(*node, column).text;
            cells.removeAll("");
            lines << QString(node->level(), ' ') + cells.join(", ") << rows(node);
        }
        return lines;
    }
    // Arranges the reply only; call it before the action that asks for the name.
    static void nameIt(const QString &name)
    {
        inDialog("Profile", [name](QDialog &dialog) {
            dialog.findChild<QLineEdit *>()->setText(name);
            press(dialog, QDialogButtonBox::Ok);
        });
    }
    // The report manager is a direct child of the window. It is used without a check, so the
    // window must be open.
    Ref<jxReport::IjxReport> report()
    {
        const auto reports = m_window->children();
        const auto commands = std::ranges::find_if(reports, [](QObject *each) { return dynamic_cast<zqVaxoCtrls::TjxReportMgr *>(each); });
        return query<jxReport::IjxReport>(static_cast<zqVaxoCtrls::TjxReportMgr *>(*commands)->GetReports());
    }
    QString mailedAs() { return report()->GetData()->Params()->GetValue("report::plugin").toString(); }
    // Goes through a file because the renderer writes to one; the bytes are read back as UTF-8.
    QString exported()
    {
        const auto renderer = report()->Renderer<jxReport::IreportRendererHTML>();
        renderer->SetFileName(platform::programFile("journal.html"));
        renderer->Render();
        return QString::fromUtf8(platform::readFile(renderer->GetFileName()));
    }

    TTree &tree() { return control<TTree>(*m_window, "trReport"); }
    zqSTDateFrame::Tfrm_MonDate &calendar() { return control<zqSTDateFrame::Tfrm_MonDate>(*m_window, "mdCalendar"); }
    int page() { return control<QStackedWidget>(*m_window, "stNotebook").currentIndex(); }
    void click(const char *button) { control<QAbstractButton>(*m_window, button).click(); }

    QMdiArea m_area;
    QWidget *m_window = nullptr;
};

// Halves go to the even second: 1500 and 2500 both give 2 s. Rounding comes before the split into
// units, so 59600 is 1 m 0 s and not 60 s. Hours don't turn into days: 90061000 is 25 h 1 m 1 s.
TEST(Durations, AreRoundedToSeconds)
{
    const std::pair<int, const char *> cases[] = {{0, "<no data>"}, {500, "< 1 s"}, {999, "1 s"}, {1500, "2 s"}, {2500, "2 s"},
                                                  {59600, "1 m 0 s"}, {3600000, "1 h 0 m 0 s"}, {90061000, "25 h 1 m 1 s"}};
    for (const auto &[milliseconds, text] : cases)
        EXPECT_EQ(journal::FormatDuration(milliseconds), text);
}

// The tools stay open, so their time can't come from finished records. The window shows 5 minutes,
// and 3 minutes later 8 after a refresh. Then Audit runs beside Ranking for 2 minutes: the project
// has 10 minutes, not 12, because overlapping time counts once.
TEST_F(JournalWindow, CountsTheTimeOfOpenTools)
{
    const auto ranking = ToolWindow::open("Ranking", Alder);
    addProfile(1, "All", "2");
    pass(5 * Minute);
    open();
    choose(journal::Summary);
    EXPECT_TRUE(rows().join("").contains("5 m 0 s")) << rows().join(",").toStdString();
    pass(3 * Minute);
    click("btnRefresh");
    built();
    EXPECT_TRUE(rows().join("").contains("8 m 0 s")) << rows().join(",").toStdString();

    const auto audit = ToolWindow::open("Audit", Alder);
    pass(2 * Minute);
    choose(journal::ProjectsOverview);
    EXPECT_TRUE(rows().join("").contains("Alder, 10 m 0 s")) << "two tools at once: " << rows().join(",").toStdString();
}

TEST_F(JournalWindow, WhoComesBackSeesTheHoursOfNow)
{
    // This test works on the real current day, so the date that open() chooses has to be replaced
    // below.
    setClock(QDate::currentDate().toString(Qt::ISODate) + " 09:00");
    const auto ranking = ToolWindow::open("Ranking", Alder);
    addProfile(1, "All", "2");
    pass(5 * Minute);
    open();
    calendar().SetDateStart(QDate::currentDate());
    calendar().Change();
    built();
    EXPECT_TRUE(rows().join("").contains("5 m 0 s")) << rows().join(",").toStdString();
    pass(3 * Minute);
    // Plays the return to the window. The report must follow without a click on btnRefresh, from 5
    // to 8 minutes.
    Q_EMIT static_cast<Coreforms::TPluginForm *>(m_window)->OnPluginFormActivate();
    built();
    EXPECT_TRUE(rows().join("").contains("8 m 0 s")) << rows().join(",").toStdString();
}

// Two projects are called Alder here, so the host from the URL is added in brackets to tell them
// apart.
TEST_F(JournalWindow, TellsProjectsOfOneNameApart)
{
    const auto rename = [](const char *name) {
        platform::Database projects = platform::openDatabase("zqVaxoKrnl.dll");
        platform::execute(projects, QString("UPDATE SITES SET DESCRIPTION = '%1', URL = 'http://birch.test/' WHERE ID_SITE = 3").arg(name));
        // Announces the change after the projects table has been updated, so that whoever listens
        // finds the new name there.
        core::EventManager()->Channel("projects::changed")->Post({}, 0);
    };
    // The projects are set up once for the whole process. The guard stands before the first
    // renaming, so Birch gets its name back even if the test throws.
    const auto restore = qScopeGuard([&] { rename("Birch"); });
    rename("Alder");
    work("Audit", Birch, Minute);
    addProfile(1, "All", "3");
    open();
    EXPECT_TRUE(rows().join("").contains("Alder (birch.test), 1 m 0 s")) << rows().join(",").toStdString();
}

// Alder gets 20 + 70 minutes from windows and 3 m + 4 m 30 s from a task, Birch 10 + 5 minutes,
// and the work without a project 45 s. Each report below sorts the same records in its own way.
TEST_F(JournalWindow, ShowsADayOfWork)
{
    const auto ranking = ToolWindow::open("Ranking", Alder); // 09:00
    pass(20 * Minute);
    ranking->switchTo(Birch);
    pass(10 * Minute);
    // The length of a record doesn't follow the wall clock: Birch keeps 15 minutes and is shown
    // from 09:20 to 09:35. The note, however, gets the clock's time, 08:35.
    setClock("2026-03-10 08:30"); // an hour back
    pass(5 * Minute);
    post(ranking, NoteGiven, "Ask about prices");
    ranking->close();

    setClock("2026-03-10 12:00");
    const auto audit = newTask("Audit", Alder);
    audit->Start();
    pass(3 * Minute);
    audit->Pause();
    pass(30 * Minute);
    audit->Continue();
    pass(4 * Minute + 30000);
    audit->end();
    work("Audit", NoProject, 45000);

    // Month names would otherwise follow the language of the machine, while the lines below expect
    // "Mar".
    QLocale::setDefault(QLocale::c());
    const auto ownLocale = qScopeGuard([] { QLocale::setDefault(QLocale::system()); });
    setClock("2026-03-10 23:30");
    // Runs from 23:30 to 00:40 and is counted whole on the day it began, so Alder has 1 h 30 m on
    // 10 March.
    work("Ranking", Alder, 70 * Minute);
    work("Ranking", Alder, 5 * Minute); // the next day's
    // Copies ID and date from a stored record; the large offset keeps the new ID apart. The tool
    // "Removed" appears in none of the reports, and Zelkova keeps "<no data>". The same goes for
    // project 9 below, although the profile names it.
    execute("INSERT INTO JOBS SELECT JOB_ID + 1000, 1, 'Removed', 1, START_DATE, 0, START_DATE, 0 FROM JOBS ROWS 1");
    execute("INSERT INTO JOBS SELECT JOB_ID + 2000, 9, 'Audit', 1, START_DATE, 0, START_DATE, 0 FROM JOBS ROWS 1"); // a deleted project's

    addProfile(1, "All", "1,2,3,9,-1");
    open();
    EXPECT_THAT(rows(), ElementsAre("Main", " Alder, 1 h 30 m 0 s", " Alder (Scheduler), 7 m 30 s", " Birch, 15 m 0 s", " Zelkova, <no data>", "Project-independent tasks, 45 s"));
    // Sorting reorders the projects under Main, while the work without a project stays at the end.
    tree().Sort(0, zqStSkinTree::stDesc);
    EXPECT_THAT(rows(), ElementsAre("Main", " Zelkova, <no data>", testing::_, testing::_, testing::_, "Project-independent tasks, 45 s"));
    choose(journal::Summary);
    EXPECT_THAT(rows(), ElementsAre("Alder", " Audit (Scheduler), 7 m 30 s", " Ranking, 1 h 30 m 0 s", "Birch", " Ranking, 15 m 0 s",
                                    "Project-independent tasks", " Audit, 45 s"));
    choose(journal::DetailsByTask);
    // Here each run of the task is a line of its own, where the summary gave 7 m 30 s for both.
    EXPECT_THAT(rows(), ElementsAre("Alder",
                                    " Audit (Scheduler), 10 Mar 2026 12:00:00, 10 Mar 2026 12:03:00, 3 m 0 s",
                                    " Audit (Scheduler), 10 Mar 2026 12:33:00, 10 Mar 2026 12:37:30, 4 m 30 s",
                                    " Ranking, 10 Mar 2026 09:00:00, 10 Mar 2026 09:20:00, 20 m 0 s",
                                    " Ranking, 10 Mar 2026 23:30:00, 11 Mar 2026 00:40:00, 1 h 10 m 0 s",
                                    "Birch", " Ranking, 10 Mar 2026 09:20:00, 10 Mar 2026 09:35:00, 15 m 0 s",
                                    "Project-independent tasks", " Audit, 10 Mar 2026 12:37:30, 10 Mar 2026 12:38:15, 45 s"));
    choose(journal::Notes);
    EXPECT_THAT(rows(), ElementsAre("10 Mar 2026 08:35:00, Birch, Ranking, Ask about prices"));
    choose(journal::TasksOverview);
    EXPECT_THAT(rows(), ElementsAre("Audit, 8 m 15 s", "Ranking, 1 h 45 m 0 s"));
    // The week takes in 11 March with its 5 minutes more of Ranking: 1 h 45 m becomes 1 h 50 m.
    calendar().SetSelectedWeek(QDate(2026, 3, 10));
    calendar().SetTypePeriod(zqSTDateFrame::tdWeek);
    built();
    EXPECT_THAT(rows(), ElementsAre("Audit, 8 m 15 s", "Ranking, 1 h 50 m 0 s"));
}

// Goes from no profile through two and back to none. Without one there is only the welcome page,
// and the calendar is off.
TEST_F(JournalWindow, BeginsAndEndsWithItsProfiles)
{
    work("Audit", Alder, Minute);
    work("Audit", Birch, Minute);
    work("Ranking", Birch, Minute);
    open();
    EXPECT_EQ(page(), Welcome);
    EXPECT_FALSE(calendar().isEnabled());

    // A name this long must not stretch the dialog. The dialog is rejected, so no profile comes of
    // it.
    nameIt(QString(200, u'w'));
    inDialog("Profile Manager", [](QDialog &dialog) {
        EXPECT_LT(dialog.minimumSizeHint().width(), 900);
        dialog.reject();
    });
    pick("btnProfile", "New");

    nameIt("R&D");
    inDialog("Profile Manager", [](QDialog &dialog) {
        // OK without a project brings an error box and leaves the dialog open. The reply has to be
        // there before the press, which returns only after the box is closed.
        answer("Error", QDialogButtonBox::Ok);
        press(dialog, QDialogButtonBox::Ok); // nothing is checked
        auto &sites = as<zqVaxoNav::TSitesTree>(dialog, "trSites");
        // The first root node is Main and its second child Birch, as the stored "projects=3"
        // confirms.
        sites.SetNodeFocused(sites.Root()->children()[0]->children()[1]);
        QTest::keyClick(&sites, Qt::Key_Space);
        EXPECT_EQ(control<QLabel>(dialog, "lbSelected").text(), "Projects selected: 1");
        press(dialog, QDialogButtonBox::Ok);
    });
    pick("btnProfile", "New");
    EXPECT_THAT(select("SELECT PROFILE_NAME || ' ' || PROFILE_DATA FROM PROFILES"), ElementsAre("R&D projects=3"));
    // Projects Overview is on show, which offers neither a choice of profile nor one of tool;
    // Summary, chosen next, does.
    EXPECT_FALSE(control(*m_window, "btnProfile").isEnabled() || control(*m_window, "btnSelectTask").isEnabled());
    choose(journal::Summary);
    pick("btnSelectTask", "Ranking");
    EXPECT_THAT(rows(), ElementsAre("Birch", " Ranking, 1 m 0 s"));

    const QString before = mailedAs();
    nameIt("Shops");
    pick("btnProfile", "Save");
    EXPECT_NE(mailedAs(), before) << "its receivers may be another client's";
    // The history lists the reports left behind, not the current one. The ampersand is doubled
    // because a menu would take a single one for a shortcut mark.
    EXPECT_THAT(history(), ElementsAre("Projects Overview", "Summary - R&&D : All Tasks", "Summary - R&&D : Ranking"));
    close();
    open();
    // The profile used last is remembered beyond the life of the window.
    EXPECT_EQ(control<QPushButton>(*m_window, "btnProfile").text(), "Shops");
    choose(journal::Summary);
    answer("Confirm", QDialogButtonBox::Yes);
    pick("btnProfile", "Delete");
    // Deleting Shops empties the history and falls back to R&D. Its summary has three lines: Birch
    // with Audit and Ranking.
    EXPECT_THAT(history(), ElementsAre());
    EXPECT_EQ(rows().size(), 3);
    answer("Confirm", QDialogButtonBox::Yes);
    pick("btnProfile", "Delete");
    EXPECT_EQ(page(), Welcome);
    // The button has to stay usable, as a new profile can only be made from its menu.
    EXPECT_TRUE(control(*m_window, "btnProfile").isEnabled());
    EXPECT_THAT(select("SELECT PROFILE_NAME FROM PROFILES"), ElementsAre());
}

// Going back restores a report with its rows, sorting and date, instead of computing it again.
TEST_F(JournalWindow, GoesBackToReportsAsTheyWere)
{
    work("Audit", Alder, Minute);
    work("Ranking", Alder, 2 * Minute);
    addProfile(1, "Mine", "2");
    open();
    choose(journal::Summary);
    tree().Sort(1, zqStSkinTree::stDesc);
    calendar().SetDateStart(QDate(2026, 3, 9));
    calendar().Change();
    built();
    EXPECT_EQ(page(), NoData);
    choose(journal::Notes);
    pick("btnSelectTask", "Mailer");
    choose(journal::DetailsByTask); // which has no such tool
    EXPECT_EQ(control<QPushButton>(*m_window, "btnSelectTask").text(), "All Tasks");

    // With the table empty, the rows expected next can only come from the kept report. They are
    // still sorted by time, 2 minutes before 1, and the calendar returns from the 9th to the 10th.
    execute("DELETE FROM JOBS");
    pick("btnPrevious", "Summary");
    EXPECT_THAT(rows(), ElementsAre("Alder", " Ranking, 2 m 0 s", " Audit, 1 m 0 s"));
    EXPECT_EQ(calendar().DateStart(), QDate(2026, 3, 10));
    EXPECT_EQ(control<QLabel>(*m_window, "lbReport").text(), "Summary");
    EXPECT_LE(m_window->minimumSizeHint().width(), 850) << "its head would overlap in a small window";

    // This event makes the kept reports worthless: the current one is built again, now without
    // data, and both directions of the history are emptied.
    core::EventManager()->Channel("projects::overpatched")->Post({}, 0);
    built();
    EXPECT_EQ(page(), NoData);
    EXPECT_FALSE(control(*m_window, "btnPrevious").isEnabled() || control(*m_window, "btnForward").isEnabled());
}

TEST_F(JournalWindow, TellsWhyAReportFailed)
{
    addProfile(1, "Mine", "2");
    open();
    // Without this column the query for notes fails. It gets its name back right after the
    // attempt, before anything is checked, because later tests use the same table.
    execute("ALTER TABLE JOB_NOTES ALTER CREATE_TIME TO GONE");
    choose(journal::Notes);
    execute("ALTER TABLE JOB_NOTES ALTER GONE TO CREATE_TIME");
    EXPECT_TRUE(control(*m_window, "pnFailure").isVisible());
    // The heading stays with the last report that succeeded.
    EXPECT_EQ(control<QLabel>(*m_window, "lbReport").text(), "Projects Overview");
}

// The text mixes scripts, an emoji, a no-break space and characters special to HTML, so that any
// lossy step on the way shows.
TEST_F(JournalWindow, NotesSurviveEditCopyAndExport)
{
    const QString text = QString::fromUtf8("Цены 価格\nราคา سعر 🙂\u00a0<b>&");
    const auto mailer = ToolWindow::open("Mailer", Alder);
    post(mailer, NoteGiven, "first");
    pass(Minute);
    post(mailer, NoteGiven, "second\r\nline");
    addProfile(1, "Mine", "2");
    open();
    choose(journal::Notes);
    calendar().SetSelectedYear(QDate(2026, 3, 10));
    calendar().SetTypePeriod(zqSTDateFrame::tdYear);
    built();
    // The actions work on the focused row, so the focus is set first.
    const auto command = [this](int row, const char *name) {
        tree().SetNodeFocused(tree().Root()->shown()[row]);
        control<QAction>(*m_window, name).trigger();
    };

    inDialog("Sorvane Journal :: Edit Note", [&](QDialog &dialog) {
        EXPECT_FALSE(control(dialog, "cbAddInfo").isVisible());
        control<QPlainTextEdit>(dialog, "memNote").setPlainText(text);
        press(dialog, QDialogButtonBox::Ok);
    });
    command(0, "acNoteEdit");
    // OK without a change must not rewrite the note: the edit field would give back "\n" where
    // "\r\n" is stored.
    answer("Sorvane Journal :: Edit Note", QDialogButtonBox::Ok);
    command(1, "acNoteEdit");
    EXPECT_THAT(notes(), ElementsAre(text, "second\r\nline"));
    EXPECT_THAT(history(), ElementsAre("Projects Overview")); // the day's notes would be the old ones
    click("btnRefresh");
    built();
    command(0, "acCopyToClipBoard");
    EXPECT_EQ(QApplication::clipboard()->text(), text);
    // Reading the HTML back shows whether the note was escaped; a raw "<b>" would vanish as
    // markup. toPlainText() turns no-break spaces into plain ones, so the expected text does the
    // same.
    const QString printed = QTextDocumentFragment::fromHtml(exported()).toPlainText();
    EXPECT_TRUE(printed.contains(QString(text).replace(QChar::Nbsp, ' ')) && printed.contains("All Tasks"));

    // Cancel keeps the note and OK deletes it. The tree loses the row at once, so without waiting
    // for a new report row 0 is then the second note.
    for (const auto reply : {QDialogButtonBox::Cancel, QDialogButtonBox::Ok}) {
        EXPECT_EQ(page(), Report);
        answer("Confirm", reply);
        command(0, "acNoteDelete");
    }
    // A refresh starts while the question is still open, so the deletion has to cope with a report
    // that is being built.
    inDialog("Confirm", [&](QDialog &question) {
        click("btnRefresh"); // last, so that the report isn't there yet
        press(question, QDialogButtonBox::Ok);
    });
    command(0, "acNoteDelete");
    EXPECT_TRUE(tree().Root()->shown().empty()) << "the next command may come before the report does";
    built();
    EXPECT_EQ(page(), NoData);
    EXPECT_THAT(notes(), ElementsAre());
}

// The check box puts the names of tool and project before the text, or takes them away. Names
// already there count in any case, so the first click adds nothing and the second leaves just
// "Mine".
TEST_F(Journal, NewNotesMayBeginWithToolAndProject)
{
    const auto window = ToolWindow::open("Ranking", Alder);
    inDialog("Sorvane Journal :: Create Note", [](QDialog &dialog) {
        auto &memo = control<QPlainTextEdit>(dialog, "memNote");
        auto &prefixed = control<QCheckBox>(dialog, "cbAddInfo");
        EXPECT_FALSE(dialog.findChild<QDialogButtonBox *>()->button(QDialogButtonBox::Ok)->isEnabled());
        EXPECT_EQ(control<QLabel>(dialog, "lblInfo").text(), "Project: Alder");
        memo.setPlainText("ranking\nALDER\n\nMine");
        prefixed.click();
        EXPECT_EQ(memo.toPlainText(), "ranking\nALDER\n\nMine");
        prefixed.click();
        EXPECT_EQ(memo.toPlainText(), "Mine");
        // Leaves the box checked. Cancel stores no note but keeps this choice, so the next dialog
        // begins with the prefix.
        prefixed.click();
        press(dialog, QDialogButtonBox::Cancel);
    });
    post(window, NoteRequested);
    answer("Sorvane Journal :: Create Note", QDialogButtonBox::Ok);
    post(ToolWindow::open("Mailer"), NoteRequested);
    // Opens no dialog, as Silent takes no notes. The one stored note has "Mailer" without a
    // project line, since its window has no project.
    post(ToolWindow::open("Silent"), NoteRequested);
    EXPECT_THAT(notes(), ElementsAre("Mailer\n\n"));
}

// Saving fails once, and the dialog must come back with the text still in it. While the error box
// is open the table is made to accept rows again and the reply to the returning dialog is
// arranged; only then is the box closed.
TEST_F(Journal, ANoteThatFailsComesBack)
{
    refuse("JOB_NOTES", true);
    inDialog("Sorvane", [](QDialog &dialog) {
        control<QPlainTextEdit>(dialog, "memNote").setPlainText("An hour's thoughts");
        inDialog("Error", [](QDialog &box) {
            refuse("JOB_NOTES", false);
            answer("Sorvane Journal :: Create Note", QDialogButtonBox::Ok);
            press(box, QDialogButtonBox::Ok);
        });
        press(dialog, QDialogButtonBox::Ok);
    });
    post(ToolWindow::open("Mailer"), NoteRequested);
    EXPECT_THAT(notes(), ElementsAre("An hour's thoughts"));
}

// The journal runs from before the settings are saved, so they must take effect without a restart:
// 9 minutes are cut to 2, which is 120000 ms.
TEST_F(Journal, SettingsReachTheRecording)
{
    QWidget dialog;
    const auto settings = core::create<core::IPluginConfigurator>(core::PluginManager()->ByName("journal"));
    QWidget &page = *settings->CreatePage(&dialog);
    settings->Load();
    dynamic_cast<core::ISettingsPages &>(page).open("general");
    // The dialog is never shown, so isVisible() would be false for everything; isVisibleTo() asks
    // only about the way up to the page.
    EXPECT_TRUE(control(page, "cbTimeLimit").isVisibleTo(&page));
    EXPECT_FALSE(control(page, "edTimeLimit").isEnabled());
    control<QCheckBox>(page, "cbTimeLimit").click();
    control<QSpinBox>(page, "edTimeLimit").setValue(2);
    // Scheduled tasks are recorded by default, so this click turns them off, and the setting for
    // their pauses goes grey with them.
    control<QCheckBox>(page, "cbAddScheduledTasks").click();
    EXPECT_FALSE(control(page, "cbIgnoreSchedulePause").isEnabled());
    settings->Save();
    work("Audit", Alder, 9 * Minute);
    EXPECT_THAT(records(), ElementsAre("Audit 2 1 120000"));
    EXPECT_FALSE(JournalConfig::read().log_scheduled_task);
}

} // namespace
