/*
 * Drives the dashboard through its window, its scheduled task, its cache and its export, against a
 * toy tool whose figures, delays and failures are set in meter. A test usually stores a profile,
 * opens the window with show(), lets tasks start, fetches them with running() and ends them by
 * hand, then reads the blocks. Handlers for modal dialogs have to be set up before the action that
 * opens the dialog, since that action doesn't return until the dialog is closed. Database and
 * cache outlast a test, so SetUp() empties them.
 */
#include "Crawlcfg/uConfObjIntf.h"
#include "MailServer.h"
#include "Scheduling.h"
#include "Shop.h"
#include "ToolWindow.h"
#include "core/Corebase.h"
#include "dashboard/Export.h"
#include "dashboard/Task.h"
#include "framework/contracts/EMail.h"
#include "framework/contracts/EmailAccounts.h"
#include "framework/contracts/HostMessages.h"
#include "modal.h"
#include "platform/threads/Messages.h"
#include "zqDialogUtils/uSplashFactory.h"
#include "zqVaxoCtrls/uReportMgr.h"
#include "zqVaxoNav/SitesTree.h"
#include <QComboBox>
#include <QMessageBox>
#include <QTemporaryDir>
#include <QTimer>
#include <QToolTip>

using namespace dashboard;
using shop::meter, shop::waitUntil;
using testing::HasSubstr, testing::Not;
using zqStSkinTree::TTree;

namespace {

class Dashboard : public Scheduling
{
protected:
    static void SetUpTestSuite() { shop::install(12); }
    void SetUp() override
    {
        Scheduling::SetUp();
        QApplication::setDoubleClickInterval(0); // a click counts at once
        // A new set of measures for each test, so that no base, age or failure set by one reaches
        // the next.
        meter = std::make_unique<shop::Measures>();
        for (const auto &stored : TDataBase().GetProfileList())
            TDataBase().DeleteProfile(stored.Id);
        // The cache is emptied for projects 11 to 13 alone. A test that counts fills or looks at
        // what comes from the cache has to keep to these.
        for (int project = 11; project <= 13; ++project)
            core::manager<xmlStorage::IXmlStorageCleaner>("xmlStorage")->Clean(project);
        Coreforms::SetWindowArea(&m_area);
        m_area.resize(1400, 760);
        m_area.show();
    }
    void TearDown() override
    {
        closeWindow();
        // A reading job may outlast its window. Left in the queue, it would run on into the next
        // test, with that one's meter and an emptied cache.
        ASSERT_TRUE(waitUntil([] { return core::manager<core::IJobManager>("jobqueue")->Counts(0).total == 0; }));
        Scheduling::TearDown();
    }

    // Returns while the blocks are still being read, for tests that act in that state. The others
    // use show(), which waits.
    void openWindow()
    {
        m_window = query<core::IPluginForm>(CreatePluginForm(core::PluginManager()->ByName("DashBoard"), {}))->GetWindow();
        m_window->showMaximized();
    }
    void closeWindow()
    {
        // The window sits in a subwindow of m_area, and it is that one which closes. m_window
        // turns null with the widget, so a second call does nothing here.
        if (m_window)
            m_window->parentWidget()->close();
        // Closing may only mark a window for deletion. Without this it would live on, and m_window
        // with it, until some later event loop.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
    // Begins with a new window each time, so the blocks are read again, from the tool or from the
    // cache. Many tests call it twice to compare the two.
    void show()
    {
        closeWindow();
        openWindow();
        settle();
    }
    // One button with three captions: "Configure" without a profile, "Cancel" while the queue is
    // busy, and "Smart Rescan" otherwise.
    QPushButton &button() const { return control<QPushButton>(*m_window, "btnSmartRescan"); }
    // The caption stands for the queue being busy. A timeout here leaves just this function, so
    // the test goes on and fails at its next checks as well.
    void settle() { ASSERT_TRUE(waitUntil([&] { return button().text() != "Cancel"; })); }
    void choose(const char *action) { control<QAction>(*m_window, action).trigger(); }
    TDashBoardReport &page() const { return dynamic_cast<TDashBoardReport &>(control(*m_window, "DashHTMLViewer1")); }
    TReportQueue &queue() const { return page().Queue(); }
    const TBlockReport &block(int index) const { return queue().Blocks()[index]; }
    // Relies on the widgets being found in the order of the queue's blocks: report * projects +
    // project.
    QWidget &view(int index) const { return *m_window->findChildren<QWidget *>("block")[index]; }
    std::string said(int index) const { return control<QLabel>(view(index), "contentreport").text().toStdString(); }
    std::string status(int index) const { return control(view(index), "lblStatus").property("whole").toString().toStdString(); }
    // For blocks with a chart only; there is no check that Content.Chart is set.
    double firstValue(int index) const { return block(index).Content.Chart->Chart().Series(0).points[0].y; }
    // A row is one report across the projects, so a click asks for as many blocks as there are
    // projects.
    void rescanRow(int row) { m_window->findChildren<QToolButton *>("RefreshLink")[row]->click(); }

    // The tool's tasks that are at work, once there are so many.
    QList<Ref<toys::Task>> running(int count)
    {
        QList<Ref<toys::Task>> tasks;
        EXPECT_TRUE(waitUntil([&] {
            // The condition is tried again and again, so what an earlier try has found must go
            // first.
            tasks.clear();
            for (const auto &job : Timetabstub::definitions(*m_jobs)) {
                // Transient sets the tasks that a refresh has started apart from the jobs that are
                // kept in the scheduler. Stopped ones are left out, so a task that was just ended
                // isn't handed out again.
                if (job->IsTransient() && job->TaskStatus() != core::Stopped)
                    tasks += toys::taskOf(job);
            }
            // Exactly so many, not at least. With 0 it is met at once if nothing runs.
            return tasks.size() == count;
        }));
        return tasks;
    }
    // Takes the profile by value: the job's id is noted in this copy alone, not in the stored
    // profile. The job still finds the profile, as its config has the id. The result is the job of
    // the first project.
    Job scheduled(TDashboardProfile profile)
    {
        AddProfileJobs(profile);
        return m_jobs->ByJobId(profile.TaskIds().first());
    }
    int exitCodeOf(const Job &job)
    {
        // Read before the scheduler is idle again, the exit code could still be that of the run
        // before.
        EXPECT_TRUE(waitUntil([&] { return m_scheduler->State() == Timetabstub::IScheduler::OffIdle; }));
        return job->LastExitCode();
    }
    static void name(const QString &text)
    {
        inDialog("Profile", [text](QDialog &dialog) {
            dialog.findChild<QLineEdit *>()->setText(text);
            press(dialog, QDialogButtonBox::Ok);
        });
    }
    // Does nothing unless SCREENSHOTS names a folder, so no test may rely on it. The short wait
    // lets the window paint itself first.
    static void shoot(QWidget &window, const QString &name)
    {
        if (const QString folder = qEnvironmentVariable("SCREENSHOTS"); !folder.isEmpty()) {
            QTest::qWait(100);
            window.grab().save(folder + '/' + name + ".png");
        }
    }

    QMdiArea m_area;
    QPointer<QWidget> m_window;
};

// The projects hang below the first child of the root. Those that aren't listed lose their check,
// so the list is the whole choice and not an addition.
void check(QDialog &dialog, const QList<int> &projects)
{
    auto &tree = dynamic_cast<zqVaxoNav::TSitesTree &>(control(dialog, "TreeProjects"));
    for (auto *project : tree.Root()->children()[0]->children())
        project->setCheck(projects.contains(project->data) ? Qt::Checked : Qt::Unchecked);
    // Sent by hand, once after all the changes, to have the dialog take over the new choice.
    Q_EMIT tree.OnNodeCheck(tree.Root());
}

// Presses OK, expects an error box with this text, and that the dialog stays open for another try.
// The box is modal, hence its handler comes before the press.
void expectRefusal(QDialog &dialog, const QString &why)
{
    inDialog("Error", [why](QDialog &box) {
        EXPECT_THAT(static_cast<QMessageBox &>(box).text().toStdString(), HasSubstr(why.toStdString()));
        press(box, QDialogButtonBox::Ok);
    });
    press(dialog, QDialogButtonBox::Ok);
    EXPECT_TRUE(dialog.isVisible());
}

// That part of the host's manager of windows that opens one.
struct Forms : Extend<core::TExtensionManager, core::IPluginFormManager>
{
    using Helper = Ref<core::IPluginFormHelper>;
    Forms() : Extend(core::IPluginForm::iid) {}
    QWidget *OpenForm(const Ref<core::IPluginHelper> &, const Ref<core::ICapturedSiteLock> &given) override
    {
        // Keeps the lock as a window would, but returns no window. As long as this object holds
        // it, the project stays taken for that tool.
        lock = given;
        return nullptr;
    }
    QList<Helper> Helpers() const override { return {}; }
    Helper GetHelper(int) const override { return {}; }
    Helper FindByProjectAndPlugin(int, const Ref<core::IPluginHelper> &) const override { return {}; }
    Helper FindByProject(int) const override { return {}; }
    Helper FindByHelpContext(int) const override { return {}; }
    Helper FindByPlugin(const Ref<core::IPluginHelper> &) const override { return {}; }
    Helper FindByWindow(const QWidget *) const override { return {}; }
    void ActivateForm(QWidget *) override {}
    void NotifyFormState(QWidget *) override {}
    void DeactivateForm(QWidget *) override {}
    void UnregisterForm(QWidget *) override {}

    Ref<core::ICapturedSiteLock> lock;
};

} // namespace

// One profile goes through its whole life here, and each step builds on the jobs that the earlier
// ones have left. So the order of the steps matters.
TEST_F(Dashboard, ProfileIsMadeCopiedRenamedAndDeletedWithItsJobs)
{
    show();
    EXPECT_EQ(button().text(), "Configure");
    shoot(m_area, "empty");
    inDialog("Profile Manager", [&](QDialog &dialog) {
        auto &pages = control<QTabWidget>(dialog, "pages");
        expectRefusal(dialog, "No sites are selected");
        check(dialog, {13, 12});
        shoot(dialog, "projects");
        expectRefusal(dialog, "No reports are selected");
        auto &offered = control<TTree>(dialog, "TreeReport");
        // Two of the three offered reports are added below, which leaves one. Then one of the
        // added two is removed again, together with its group.
        ASSERT_EQ(offered.Root()->children().size(), 3u) << "only what a tool feeds";
        offered.setSelected({offered.Root()->children()[0], offered.Root()->children()[1]});
        control<QPushButton>(dialog, "btnAdd").click();
        EXPECT_EQ(offered.Root()->children().size(), 1u);
        auto &added = control<TTree>(dialog, "TreeReportDashBoard");
        added.setSelected({added.Root()->children()[1]->children()[0]});
        shoot(dialog, "reports");
        control<QPushButton>(dialog, "btnRemove").click();
        EXPECT_EQ(added.Root()->children().size(), 1u) << "its group went with it";

        pages.setCurrentIndex(2);
        auto &options = control<TTree>(dialog, "TreeRepOptions");
        options.SetNodeFocused(options.Root()->children()[0]->children()[1]);
        QTest::keyClicks(&control(dialog, "txtCustomName"), "<UK>");
        dialog.findChildren<QPushButton *>("btnTop").last()->click();
        shoot(dialog, "options");
        pages.setCurrentIndex(3);
        control<QCheckBox>(dialog, "CheckBoxAuto").click();
        shoot(dialog, "schedule");
        auto database = platform::openDatabase("xmldata");
        // Makes each insert of a profile fail with a division by zero, as a full disk would. The
        // dialog has to survive that with its choices; the trigger is dropped before the second
        // OK, which must succeed.
        platform::execute(database, "CREATE TRIGGER FULL_DISK FOR PROFILES BEFORE INSERT AS BEGIN NEW.ID = 1 / 0; END");
        QTest::mouseClick(dialog.findChild<QDialogButtonBox *>()->button(QDialogButtonBox::Ok), Qt::LeftButton);
        platform::execute(database, "DROP TRIGGER FULL_DISK");
        // Escape asks before it throws the choices away, and No has to lead back to the dialog.
        answer("Confirmation", QDialogButtonBox::No);
        QTest::keyClick(&dialog, Qt::Key_Escape);
        EXPECT_TRUE(dialog.isVisible()) << "with all that was chosen";
        press(dialog, QDialogButtonBox::Ok);
    });
    // The name is asked for after the manager's OK, so both handlers stand ready before the one
    // click that sets everything off.
    name("Tea & bikes");
    button().click();
    settle();
    ASSERT_EQ(queue().Blocks().size(), 4);
    EXPECT_EQ(m_window->findChildren<QLabel *>("pluginname")[1]->text(), "Ranking: Competitors Rankings - <UK>");
    // Blocks 2 and 3 are the second report for the two projects: 1 * 2 + 0 and 1 * 2 + 1. An
    // option set for one project may show in one of them only.
    EXPECT_EQ(firstValue(2), 10);
    EXPECT_EQ(firstValue(3), 40) << "the option of this project alone";
    const auto jobs = Timetabstub::definitions(*m_jobs);
    // One job for each of the two projects, at the usual hour of the settings.
    ASSERT_EQ(jobs.size(), 2);
    EXPECT_EQ(jobs[0]->NextRunDateTime().time, QTime(20, 0));

    answer("Profile Manager", QDialogButtonBox::Ok);
    choose("acEditProfile");
    // OK without a change must leave the very same jobs, not equal new ones.
    EXPECT_EQ(Timetabstub::definitions(*m_jobs), jobs) << "they keep their history";

    settle();
    const QVariant guid = block(0).Report.GetParams()->GetValue("GUID");
    name("Copy");
    choose("acSaveProfileAs");
    settle();
    EXPECT_NE(block(0).Report.GetParams()->GetValue("GUID"), guid);
    // The copy has two jobs of its own beside the two of the first profile.
    EXPECT_EQ(Timetabstub::definitions(*m_jobs).size(), 4);
    // The second round gives the name that the profile has already, which must pass too.
    for (int unchanged = 0; unchanged < 2; ++unchanged) {
        name("Second");
        choose("acRenameProfile");
    }
    // Nobody has touched the job: its description loads the profile on each call and so has the
    // new name.
    EXPECT_EQ(Timetabstub::descriptionValue(Timetabstub::definitions(*m_jobs).last()->Task()->GetShortDescription(), "profile"), "Second");

    // A job that is due waits for this window.
    m_scheduler->RunNow(Timetabstub::definitions(*m_jobs).last(), false);
    events();
    answer("Profile", QDialogButtonBox::Ok);
    choose("acDeleteProfile");
    // The copy's jobs are gone, with the one that was waiting in the queue. Those of the first
    // profile are untouched.
    EXPECT_EQ(Timetabstub::definitions(*m_jobs), jobs);
    // A single ampersand in a button's text would mark a shortcut key, so the name is shown with
    // two.
    EXPECT_EQ(control<QPushButton>(*m_window, "btnProfile").text(), "Tea && bikes");
}

// The profile is saved twice: with retrieval off while the usual hour is 3, then with it on while
// the hour is 4. The job has to start at 4, not at an hour kept from the first time.
TEST_F(Dashboard, RetrievalTakesTheUsualTimeOfTheMomentWhenItIsSwitchedOn)
{
    // The setting counts in milliseconds: hour 3 is 3 * 3,600,000 = 10,800,000.
    const auto usualHour = [](int hour) { setConfig("start_at", hour * 3600'000); };
    const auto restore = qScopeGuard([=] { usualHour(20); });
    shop::profile("Late", {12}, {"dash_a10"});
    show();
    for (const int hour : {3, 4}) {
        usualHour(hour);
        inDialog("Profile Manager", [hour](QDialog &dialog) {
            control<QCheckBox>(dialog, "CheckBoxAuto").setChecked(hour == 4);
            press(dialog, QDialogButtonBox::Ok);
        });
        choose("acEditProfile");
        settle();
    }
    ASSERT_EQ(Timetabstub::definitions(*m_jobs).size(), 1);
    EXPECT_EQ(Timetabstub::definitions(*m_jobs)[0]->NextRunDateTime().time, QTime(4, 0));
}

// Changing the projects of a profile must touch only the jobs of those that come or go. What the
// user has set for a job in the Scheduler survives.
TEST_F(Dashboard, AProjectKeepsItsJobWhileOthersComeAndGo)
{
    shop::profile("Daily", {12}, {"dash_a10"});
    show();
    // Edits the profile in its dialog so that it has exactly these projects, with retrieval on,
    // and returns the jobs there are then.
    const auto jobsFor = [&](const QList<int> &projects) {
        inDialog("Profile Manager", [&](QDialog &dialog) {
            check(dialog, projects);
            control<QCheckBox>(dialog, "CheckBoxAuto").setChecked(true);
            press(dialog, QDialogButtonBox::Ok);
        });
        choose("acEditProfile");
        settle();
        return Timetabstub::definitions(*m_jobs);
    };
    const auto first = jobsFor({12});
    ASSERT_EQ(first.size(), 1);
    const Timetabstub::Schedule own{.freqType = Timetabstub::Daily, .activeStart = {QDate::currentDate(), QTime(3, 21)}};
    first[0]->SetSchedule(own); // in the Scheduler's window
    first[0]->SetEnabled(false);
    const auto both = jobsFor({12, 13});
    ASSERT_EQ(both.size(), 2);
    EXPECT_EQ(both.first(1), first) << "with its notes and its history";
    EXPECT_EQ(first[0]->GetSchedule(), own);
    EXPECT_FALSE(first[0]->Enabled());
    // The new job is on, though its neighbour has been switched off.
    EXPECT_TRUE(both[1]->Enabled());
    EXPECT_EQ(jobsFor({13}), both.last(1));
}

TEST_F(Dashboard, KeepsItsLimitsAndTheJobsThatRun)
{
    // 9 projects with 16 reports make 144 blocks, just below the limit. The 11 projects chosen in
    // the dialog would make 176.
    auto profile = shop::profile("Large", {11, 12, 13, 14, 15, 16, 17, 18, 19}, QStringList(16, "dash_a10"));
    profile.GetParams()->SetValue("IsPeriodicity", true);
    AddProfileJobs(profile);
    TDataBase().SaveProfile(profile);
    m_scheduler->RunNow(m_jobs->ByJobId(profile.TaskIds().first()), false);
    const auto tasks = running(1);
    show();
    inDialog("Profile Manager", [&](QDialog &dialog) {
        answer("Error", QDialogButtonBox::Ok);
        check(dialog, {11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21});
        expectRefusal(dialog, "more than 150 reports");
        check(dialog, {11});
        // Keeping project 11 alone would delete the jobs of the others, which is refused as a
        // whole while one job of the profile runs.
        expectRefusal(dialog, "there are tasks running");
        answer("Confirmation", QDialogButtonBox::Yes);
        press(dialog, QDialogButtonBox::Cancel);
    });
    choose("acEditProfile");
    // Neither refusal nor the cancelled dialog has changed what is stored.
    EXPECT_EQ(TDataBase().LoadProfile(profile.Id())->SiteIds().size(), 9);

    // The page follows the scheduler's refresh.
    meter->base = 700;
    // A figure is the base plus the project's number, so the first block shows 700 + 11 = 711.
    tasks[0]->end();
    EXPECT_TRUE(waitUntil([&] { return block(0).Content.Html.contains("711"); }));
}

// Five reports for three projects make 15 blocks. Block 3 is the second report for project 11,
// block 9 the fourth, and block 12 the report whose tool is missing.
TEST_F(Dashboard, BlocksTellWhyTheyAreEmptyWhileTheOthersFill)
{
    shop::profile("All", {11, 12, 13}, {"dash_SiteRankings", "dash_Competitors", "dash_InboundLinks", "dash_a10", "dash_gone"});
    show();
    shoot(m_area, "page");
    const auto &chart = block(3).Content.Chart->Chart();
    EXPECT_EQ(chart.Series(1).points[0].y, 16);
    EXPECT_FALSE(chart.Series(0).points[4].drawn()) << "what wasn't measured";
    const auto legends = m_window->findChildren<QLabel *>("lblLegend");
    EXPECT_THAT(legends[2]->text().toStdString(), HasSubstr("Yahoo!"));
    EXPECT_THAT(legends[2]->toolTip().toStdString(), HasSubstr("Yahoo!"));
    EXPECT_THAT(legends[2]->text().toStdString(), HasSubstr("\u25AA\u25AA</font>&nbsp;Qwant")) << "dashed, in the first one's colour";
    EXPECT_EQ(legends[1]->text(), "") << "each project has other rivals";
    EXPECT_THAT(block(9).Content.Html.toStdString(), HasSubstr("Broken &lt;links&gt;"));
    EXPECT_THAT(said(12), HasSubstr("not installed"));

    meter->daysOld = 0;
    // Each project now stands for one case in the first row: 11 has no data, 12 fails while it is
    // read, and 13 is well.
    meter->withoutData = 11;
    meter->broken = 12;
    show();
    shoot(m_area, "states");
    EXPECT_THAT(said(0), HasSubstr("no data"));
    EXPECT_THAT(said(1), HasSubstr("The <meter> is broken."));
    EXPECT_TRUE(block(2).Content.Chart);

    button().click(); // only what has no data is scanned, and a missing tool keeps nobody waiting
    // Project 11 has four reports with a tool, so four scans are due. They come one after the
    // other: each round waits for exactly one task and ends it to let the next start.
    for (int round = 0; round < 4; ++round)
        running(1).first()->end();
    settle();
    EXPECT_EQ(toys::calls.filter("start").size(), 4);
    // The missing tool is told as a failed refresh in its own block, while the rest went through.
    EXPECT_THAT(status(12), HasSubstr("failed"));
}

TEST_F(Dashboard, CacheServesOnlyCompleteCopiesOfALaterDayWithTheSameOptions)
{
    auto profile = shop::profile("One", {12}, {"dash_Competitors"});
    meter->slow = 12;
    openWindow();
    // Once the count is 1, the tool has begun to read and is held up by slow. Cancelling now hits
    // a reading under way, not one that still waits.
    ASSERT_TRUE(waitUntil([] { return meter->fills == 1; }));
    button().click();
    EXPECT_EQ(button().text(), "Smart Rescan");
    EXPECT_EQ(status(0), "Cancelled");
    meter->slow = 0;
    // Lets the cancelled job run out before the next window opens, so that a late copy of it would
    // be noticed there.
    ASSERT_TRUE(waitUntil([] { return core::manager<core::IJobManager>("jobqueue")->Counts(0).total == 0; }));

    show();
    EXPECT_EQ(meter->fills, 2) << "the cancelled one wasn't kept";
    show();
    // No further fill: this time the block comes from the cache, with its gaps still in place.
    EXPECT_EQ(meter->fills, 2);
    EXPECT_EQ(firstValue(0), 10);
    EXPECT_FALSE(block(0).Content.Chart->Chart().Series(0).points[4].drawn());

    // The option moves the first value from 10 to 15. A copy made with the old option would still
    // give 10.
    profile.Reports()[0].GetBlockParams(12)->SetValue("top_level", 5);
    TDataBase().SaveProfile(profile);
    show();
    EXPECT_EQ(firstValue(0), 15);

    // Figures of the current day may be replaced by another scan on the same day, so their copy
    // must not be served: the blocks show 25, then 35.
    meter->daysOld = 0;
    for (const int base : {20, 30}) { // two scans on one day
        meter->base = base;
        show();
        EXPECT_EQ(firstValue(0), base + 5);
    }
}

TEST_F(Dashboard, RescanRunsTheToolsTaskAndTellsItsFailure)
{
    // Both reports of a project wait for the task, though the second may come to it late.
    const auto serveBoth = [&](const Ref<toys::Task> &task, int percent) {
        // Project 12 is column 0 and 13 is column 1. The same project's block in the second report
        // comes two later, as a row has two blocks.
        const int first = task->GetSite()->GetId() - 12;
        // The progress is posted again in each try, as a block that joins the task late would have
        // missed a single post.
        ASSERT_TRUE(waitUntil([&] {
            core::EventManager()->Channel("task::process")->Post(task, percent);
            return block(first).Progress == percent && block(first + 2).Progress == percent;
        }));
    };
    shop::profile("Two", {12, 13}, {"dash_a10", "dash_a10"});
    show();
    rescanRow(0);
    rescanRow(1);
    // Four blocks ask for a scan, but only two tasks run: one for each project.
    const auto tasks = running(2);
    EXPECT_EQ(tasks[0]->TaskConfig().name, "dash_a10");
    for (const auto &task : tasks)
        serveBoth(task, 40);
    // The order of the two tasks isn't given, so the indices are worked out from the first one's
    // project: first is its column, 1 - first the other's.
    const int first = tasks[0]->GetSite()->GetId() - 12;
    EXPECT_EQ(button().text(), "Cancel");
    // The tasks that run here are transient and must not reach the stored jobs.
    EXPECT_EQ(rows("SELECT COUNT(*) FROM JOBS"), QStringList{"0"});
    shoot(m_area, "running");

    meter->base = 500;
    tasks[0]->end();
    tasks[1]->say(2, "The site <b>does not</b> answer.");
    tasks[1]->end(core::Failed);
    settle();
    EXPECT_EQ(toys::calls.filter("start").size(), 2) << "one scan serves both reports";
    // 500 + 12 + first, that is 512 for project 12 or 513 for 13, in the block of the second
    // report.
    EXPECT_THAT(block(first + 2).Content.Html.toStdString(), HasSubstr(std::to_string(512 + first)));
    EXPECT_EQ(status(first), "");
    // The tool's message comes as markup and is shown without its tags.
    EXPECT_EQ(status(1 - first), "The last refresh failed. The site does not answer.");
    EXPECT_THAT(Timetabstub::definitions(*m_jobs), testing::IsEmpty());

    button().click(); // leaves out what is recent, but not what has failed
    const auto again = running(1);
    ASSERT_EQ(again.size(), 1);
    // The other project, whose task has failed: 13 when the first task had 12, and 12 when it had
    // 13.
    EXPECT_EQ(again[0]->GetSite()->GetId(), 13 - first);
    serveBoth(again[0], 60);
    again[0]->end();
    settle();
    EXPECT_EQ(status(1 - first), "");
}

TEST_F(Dashboard, OldFiguresTellTheirDayAndAreScannedAnewThoughTheirBlockIsNew)
{
    // 20 and 21 days are the two sides of the limit: the first still counts as recent, the second
    // is scanned. Hence daysOld / 21 gives the expected number of tasks, 0 and 1.
    for (const int daysOld : {20, 21}) {
        closeWindow();
        for (const auto &stored : TDataBase().GetProfileList())
            TDataBase().DeleteProfile(stored.Id);
        // Without this the second round would get the copy of the first one, with its age.
        core::manager<xmlStorage::IXmlStorageCleaner>("xmlStorage")->Clean(12);
        meter->daysOld = daysOld;
        shop::profile("One", {12}, {"dash_a10"});
        const std::string age = "As of " + QLocale().toString(QDate::currentDate().addDays(-daysOld), QLocale::LongFormat).toStdString();
        // The first show() reads from the tool and the second from the cache. Both must tell the
        // age of the figures, not that of the copy.
        for (const char *from : {"the tool", "the cache"}) {
            show();
            EXPECT_EQ(status(0), age) << from;
        }
        zqExport::TExportPage exported(zqExport::TExportPage::Folder, "export.htm");
        Export("One", page().Projects(), queue().Blocks(), {}, exported);
        EXPECT_THAT(exported.Html.toStdString(), HasSubstr(age));
        button().click();
        for (const auto &task : running(daysOld / 21))
            task->end();
        settle();
    }
    // One start over both rounds, so the smart rescan at 20 days has started none.
    EXPECT_EQ(toys::calls.filter("start").size(), 1);
}

TEST_F(Dashboard, TellsFromWhichDaySomeFiguresAreAndHowManyAreMissing)
{
    meter->daysOld = 2;
    meter->missing = 3;
    shop::profile("One", {12}, {"dash_SiteRankings"});
    // The second round comes from the cache, so the notes on age and on missing answers have to be
    // kept with the figures.
    for (const char *from : {"the tool", "the cache"}) {
        show();
        EXPECT_EQ(status(0), "Top 5. Incomplete (queries not answered yet: 3). Some results are counted only since "
                + QLocale().toString(QDate::currentDate(), QLocale::ShortFormat).toStdString() + ". Some figures are as of " + QLocale().toString(QDate::currentDate().addDays(-2), QLocale::ShortFormat).toStdString()) << from;
    }
}

TEST_F(Dashboard, KnowsTheNewDayInAWindowThatStayedOpen)
{
    const QByteArray zone = qgetenv("TZ");
    // An unset variable has to be unset again: setting it to an empty value isn't the same.
    const auto restore = qScopeGuard([&] { zone.isNull() ? qunsetenv("TZ") : qputenv("TZ", zone); });
    // The sign in TZ counts westwards, so this is 12 hours behind UTC, and EAST-14 further down is
    // 14 ahead. The 26 hours between them always reach another date: 23:00 on the 5th becomes
    // 01:00 on the 7th.
    qputenv("TZ", "WEST+12");
    meter->daysOld = 0;
    meter->tellsDay = true;
    shop::profile("Two", {12, 13}, {"dash_a10"});
    show();
    const QDate day = QDate::currentDate();
    EXPECT_EQ(status(0), "");

    qputenv("TZ", "EAST-14"); // always the next day, or the one after it
    // Fires the page's own timer by hand instead of waiting for it. The search takes direct
    // children only, as widgets further down may have timers too.
    QMetaObject::invokeMethod(page().findChild<QTimer *>({}, Qt::FindDirectChildrenOnly), "timeout");
    EXPECT_EQ(status(0), "As of " + QLocale().toString(day, QLocale::LongFormat).toStdString());
    EXPECT_EQ(page().TitleAdditions(), QStringList{day.toString(Qt::ISODate)}) << "which is that of the figures";

    queue().RequestData(1);
    settle();
    EXPECT_EQ(page().TitleAdditions(), QStringList{QDate::currentDate().toString(Qt::ISODate)});
    EXPECT_EQ(status(0), "") << "it stands under the same title";
}

// The user aims at one caption while the button changes to another. Clicks that come within the
// double-click interval of that change must not cancel.
TEST_F(Dashboard, ClickOnWhatHasJustTurnedToCancelStillRescans)
{
    shop::profile("One", {12}, {"dash_a10"});
    // Without data the block is due for a smart rescan, so there is something to start.
    meter->withoutData = 12;
    openWindow();
    ASSERT_EQ(button().text(), "Cancel");
    // 100 seconds put both clicks within the interval, however slow the machine is. SetUp() sets
    // it back to 0 for the next test.
    QApplication::setDoubleClickInterval(100'000);
    button().click();
    button().click();
    for (const auto &task : running(1))
        task->end();
    settle();
    EXPECT_EQ(status(0), "");
}

TEST_F(Dashboard, CancelAndClosingTakeJobsOutOfTheQueueAndStopThoseThatRun)
{
    shop::profile("Two", {12, 13}, {"dash_a10"});
    show();
    // Holds project 12 as an open window of the tool would. Its task has to wait, while that of
    // project 13 runs: one queued and one running at the moment of the cancel.
    const auto window = core::SiteManager()->Locks()->Capture(core::SiteManager()->ById(12), core::PluginManager()->ByName("Meter"), core::IPluginForm::iid);
    int lasting = 0; // it would still say that no data comes when it has come
    // Counts the log entries that would stay until somebody removes them. None may be left from a
    // refresh that was only waiting.
    const core::Subscription log("log::messages", [&](const auto &, int, const QVariant &item) { lasting += !(fromVariant<core::ILogItem>(item)->Record().kind & core::HidesByItself); });
    for (const bool closes : {false, true}) {
        rescanRow(0);
        const auto tasks = running(1);
        ASSERT_TRUE(waitUntil([&] { return block(0).State == TBlockReport::WaitsForTool; }));
        closes ? closeWindow() : button().click();
        // Looked at without waiting: both ways have to stop the task before they return.
        EXPECT_EQ(tasks[0]->Status(), core::Stopped);
        // The job that was waiting for project 12 has left the scheduler too.
        EXPECT_THAT(Timetabstub::definitions(*m_jobs), testing::IsEmpty());
        if (!closes) {
            EXPECT_EQ(button().text(), "Smart Rescan");
            // The old content stays when its refresh is cancelled.
            EXPECT_EQ(block(0).Content.Kind, TBlockContent::Report);
        }
        events();
    }
    EXPECT_FALSE(m_window || lasting);
}

// The job belongs to the tool and not to the dashboard. The open page has to notice its end and
// read the block of that project, and no other.
TEST_F(Dashboard, OpenPageShowsWhatAScheduledTaskOfTheToolHasBrought)
{
    shop::profile("Two", {12, 13}, {"dash_a10"});
    show();
    const Job job = toys::addJob("own", "Meter", core::SiteManager()->ById(13));
    m_scheduler->RunNow(job, false);
    // Its figures change only after the start, so what the page shows in the end must have been
    // read after the task.
    ASSERT_TRUE(waitUntil([&] { return job->TaskStatus() == core::Running; }));
    meter->daysOld = 0;
    meter->base = 600;
    toys::taskOf(job)->end();
    EXPECT_TRUE(waitUntil([&] { return block(1).Content.Html.contains("613"); }));
    // Waits for whatever is still being read, otherwise the check that follows could pass too
    // early.
    settle();
    EXPECT_FALSE(block(0).Content.Html.contains("612")) << "another project";
}

TEST_F(Dashboard, OpenPageShowsWhatItsScheduledRetrievalHasBrought)
{
    const Job job = scheduled(shop::profile("Daily", {12}, {"dash_a10", "dash_a10"}));
    // Room for one decision: one of the two reports starts its scan, and the other is held until
    // release(). So the page opens while the run is half begun.
    meter->decisions = std::make_unique<platform::Semaphore>(1);
    m_scheduler->RunNow(job, false);
    running(1);
    show(); // one of the reports has yet to ask for the scan
    // Takes one scheduled run to its end: the blocks follow it, something happens on the page, and
    // they must still follow it and show its figures.
    const auto scan = [&](int base, const std::function<void()> &meanwhile) {
        const auto task = running(1).first();
        const auto isFollowed = [&] {
            // Each try posts a new number, so that an old progress can't pass for a new one. It
            // goes on counting: from 100, two tries that succeed at once give 102, and the figure
            // is then 102 + 12 = 114.
            core::EventManager()->Channel("task::process")->Post(task, ++base);
            return block(0).Progress == base && block(1).Progress == base;
        };
        EXPECT_TRUE(waitUntil(isFollowed));
        meanwhile();
        EXPECT_TRUE(waitUntil(isFollowed));
        meter->daysOld = 0;
        meter->base = base;
        task->end();
        const QString figure = QString::number(base + 12);
        EXPECT_TRUE(waitUntil([&] { return block(0).Content.Html.contains(figure) && block(1).Content.Html.contains(figure); }));
        EXPECT_EQ(exitCodeOf(job), core::Fine);
        meter->daysOld = 1; // the next evening, with the page still open
    };
    meter->decisions->release();
    scan(100, [] {});

    // From here on no report is held up any more.
    meter->decisions.reset();
    m_scheduler->RunNow(job, false);
    scan(200, [&] {
        button().click(); // all is recent
        EXPECT_THAT(QToolTip::text().toStdString(), HasSubstr("21 days"));
        settle();
    });
    // This time the page asks for the same scan as the scheduler and then cancels. That may
    // withdraw its own wish only: the task runs on, and the page goes on following it.
    m_scheduler->RunNow(job, false);
    scan(300, [&] {
        rescanRow(0);
        // The rescan has to have reached the running task before the click, or the cancel would
        // have nothing to withdraw.
        ASSERT_TRUE(waitUntil([] { return core::manager<core::IJobManager>("jobqueue")->Counts(0).total == 0; }));
        events();
        button().click(); // the scheduler still wants it
    });
}

TEST_F(Dashboard, ComingForwardShowsWhatAToolsWindowHasBrought)
{
    core::Core()->Register("formmgr", std::make_shared<Forms>());
    const auto restore = qScopeGuard([] { core::Core()->Register("formmgr", {}); });
    shop::profile("Two", {12, 13}, {"dash_a10"});
    show();
    // Brings the dashboard's window to the front and returns how often the tool has been read so
    // far.
    const auto comeForward = [this] {
        toys::ToolWindow::open("DashBoard")->bringForward();
        settle();
        return meter->fills.load();
    };
    const int before = comeForward();
    // A window of the tool for project 13 was in front meanwhile, so coming back reads block 1
    // again and leaves block 0 alone.
    toys::ToolWindow::open("Meter", 13)->bringForward();
    meter->daysOld = 0;
    meter->base = 600;
    EXPECT_EQ(comeForward(), before + 1) << "the other project's figures are still the same";
    EXPECT_TRUE(block(1).Content.Html.contains("613"));
    EXPECT_EQ(comeForward(), before + 1) << "the window has closed";

    meter->notSetUp = 12;
    show();
    EXPECT_EQ(block(0).Content.Kind, TBlockContent::NotConfigured);
    meter->notSetUp = 0;
    // What is missing may be set up anywhere, so for a block that isn't configured a window of any
    // tool for its project is enough.
    toys::ToolWindow::open("DashBoard", 12)->bringForward();
    comeForward();
    EXPECT_EQ(block(0).Content.Kind, TBlockContent::Report) << "set up in another tool's window";
}

// The tool's reason stands in the block itself. It isn't told a second time in the status, nor as
// a failure.
TEST_F(Dashboard, ARefreshThatOnlyWaitsForSettingsHasNotFailed)
{
    meter->notSetUp = 12;
    shop::profile("One", {12}, {"dash_a10"});
    show();
    rescanRow(0);
    settle();
    EXPECT_EQ(block(0).LastRefresh.Reason, "Please set it up.");
    EXPECT_EQ(said(0), "Please set it up.");
    EXPECT_EQ(status(0), "");
    zqExport::TExportPage exported(zqExport::TExportPage::Folder, "export.htm");
    Export("One", page().Projects(), queue().Blocks(), {}, exported);
    EXPECT_THAT(exported.Html.toStdString(), HasSubstr(">There is no data for this report yet.<")) << "its reader can't set it up";
}

// One job goes through several runs here, each with another state of the tool. The scheduled run
// goes by the day of the data: what isn't of today is scanned.
TEST_F(Dashboard, ScheduledRunScansWhatIsNotOfTodayAndEndsWithTheWorstResult)
{
    const auto profile = shop::profile("Daily", {12}, {"dash_a10", "dash_SiteRankings"});
    const Job job = scheduled(profile);
    show(); // the cache is new now, the data is yesterday's
    closeWindow();
    m_scheduler->RunNow(job, false);
    auto task = running(1).first();
    // The tool's task knows the dashboard's as its parent.
    EXPECT_EQ(task->GetMultiParentTask(), job->Task());
    EXPECT_EQ(Timetabstub::descriptionValue(job->Task()->GetShortDescription(), "multitask"), "Multi-task: Meter in progress");
    job->Task()->Pause();
    // Both levels have to arrive: the dashboard's task is paused only when the tool's is.
    EXPECT_TRUE(waitUntil([&] { return job->TaskStatus() == core::Paused && task->Status() == core::Paused; }));
    job->Task()->Continue();
    EXPECT_TRUE(waitUntil([&] { return job->TaskStatus() == core::Running && task->Status() == core::Running; }));
    // The first report ends with remarks and the second one well. The later, better result must
    // not cover the worse.
    task->end(core::WithRemarks);
    running(1).first()->end();
    EXPECT_EQ(exitCodeOf(job), core::WithRemarks);

    // Data from the future is not of today either. If it passed for new, it wouldn't be scanned
    // for more than a year.
    meter->daysOld = -400; // the clock was ahead then
    m_scheduler->RunNow(job, false);
    running(1);
    job->Task()->Stop();
    EXPECT_EQ(exitCodeOf(job), core::FailedOrCancelled);

    toys::calls.clear();
    // With data of today nothing is started, and the run still has to end, and end well.
    meter->daysOld = 0;
    m_scheduler->RunNow(job, false);
    EXPECT_EQ(exitCodeOf(job), core::Fine);
    EXPECT_THAT(toys::calls.filter("start"), testing::IsEmpty());

    meter->daysOld = 1;
    meter->notSetUp = 12;
    m_scheduler->RunNow(job, false);
    EXPECT_EQ(exitCodeOf(job), core::WithRemarks) << "a failure would be told each day";
    meter->daysOld = meter->notSetUp = 0;

    TDataBase().DeleteProfile(profile.Id());
    // The job has outlived its profile, so the task fails at its start.
    m_scheduler->RunNow(job, false);
    EXPECT_EQ(exitCodeOf(job), core::FailedOrCancelled);

    // One report has no tool and the other is up to date. The run must neither wait for the first
    // nor hide its failure.
    const Job orphan = scheduled(shop::profile("Old", {12}, {"dash_gone", "dash_a10"}));
    m_scheduler->RunNow(orphan, false);
    EXPECT_EQ(exitCodeOf(orphan), core::FailedOrCancelled);
}

TEST_F(Dashboard, ScheduledRunTellsWhichWindowKeepsItWaiting)
{
    QStringList told;
    const core::Subscription log("log::messages", [&](const auto &, int, const QVariant &item) { told += fromVariant<core::ILogItem>(item)->Record().text; });
    // Held like this, the tool can't start for project 12. The log has to say what to do about it,
    // as nobody may be looking at the dashboard.
    auto window = core::SiteManager()->Locks()->Capture(core::SiteManager()->ById(12), core::PluginManager()->ByName("Meter"), core::IPluginForm::iid);
    const Job job = scheduled(shop::profile("Daily", {12}, {"dash_a10"}));
    m_scheduler->RunNow(job, false);
    EXPECT_TRUE(waitUntil([&] { return !told.filter("close the tool's window").isEmpty(); }));
    // The lock is let go without the scheduler being told, hence the change of a setting after it.
    window.reset();
    setConfig("concurrent_activities", 2); // looks at the queue
    running(1).first()->end();
    EXPECT_EQ(exitCodeOf(job), core::Fine);
}

TEST_F(Dashboard, ExportHasBrandingEveryChartAndNamesAsText)
{
    const QTemporaryDir folder;
    QImage logo(40, 40, QImage::Format_RGB32);
    logo.fill(Qt::darkGreen);
    logo.save(folder.filePath("logo.png"));
    const auto settings = Crawlcfg::ConfigManager()->GetRoot();
    for (const auto &[name, value] : QVariantMap{{"Rpt_Logo_Enabled", true}, {"Rpt_Logo", folder.filePath("logo.png")}, {"Rpt_Header_Enabled", true},
                                                 {"Rpt_Header_File", false}, {"Rpt_Header", "<b>Our agency</b>"}}.toStdMap())
        settings->SetValue(name, value);
    // Leaves the last column without data: blocks 2, 5 and 8.
    meter->withoutData = 13;
    const auto profile = shop::profile("<i>", {11, 12, 13}, {"dash_SiteRankings", "dash_Competitors", "dash_a10"});
    show();

    zqExport::TExportPage exported(zqExport::TExportPage::Folder, qEnvironmentVariable("SCREENSHOTS", folder.path()) + "/export.htm");
    // A copy, so the failure made up below goes into the export and not into the queue.
    QList<TBlockReport> blocks = queue().Blocks();
    blocks[0].LastRefresh = {core::Failed, "Cannot write /home/ann/Sorvane/teas.qdb: No space left on device"};
    Export(profile.Name(), page().Projects(), blocks, {"", "March"}, exported);
    exported.Save();
    const std::string html = exported.Html.toStdString();
    // The names come out escaped, and the empty addition to the title leaves no trace beside
    // "(March)". The last text ends right after "failed.", so the reason with its local path stays
    // out of a page that is given to others.
    for (const char *wanted : {"<b>Our agency</b>", "&lt;b&gt;\"&amp; : https://www.site0.test/", "&lt;i&gt;", "(March)", "Broken &lt;links&gt;", "no data", ">The last refresh failed.<"})
        EXPECT_THAT(html, HasSubstr(wanted));
    EXPECT_THAT(html, Not(HasSubstr("<object")));
    QStringList files;
    for (const auto &file : exported.Files)
        files += file.name;
    // Charts are numbered by block. 2 and 5 have no data, and 6 to 8 belong to a report without a
    // chart.
    EXPECT_THAT(files, testing::UnorderedElementsAre("logo.png", "chart0.png", "chart1.png", "chart3.png", "chart4.png"));
}

// The address was last used for project 11. It may be offered for a profile with that project
// alone, but not once the figures of project 12 are in it.
TEST_F(Dashboard, ClientOfOneProjectIsNotOfferedTheFiguresOfOthers)
{
    const auto account = core::manager<jxEMailAccounts::IjxEmailAccountManager>("jxEMailAccounts")->NewAccount();
    const auto removal = qScopeGuard([&] { account->Delete(); });
    account->Set({.Name = "Office", .SenderName = "Ann", .Address = "ann@a.test", .Server = {}, .UserName = {}, .Password = {}});
    const auto mails = core::manager<jxEMail::IjxEMailManager>("jxEMail");
    const auto values = mails->NewEMail()->GetParams();
    values->SetValue("emailstorage::LastReceiverEMail", "client@site.test"); // of his rankings
    mails->CreateStorage("Zarazi", 11)->SaveFields(*values);
    // The same address is stored under project 0 as well, from where it must not slip into the
    // second case.
    mails->CreateStorage("Journal", 0)->SaveFields(*values);
    const struct { QList<int> projects; const char *offered; } cases[] = {{{11}, "client@site.test"}, {{11, 12}, ""}};
    for (const auto &c : cases) {
        // In the first round there is no profile yet: value(0) then gives an empty entry, where
        // first() would fail.
        TDataBase().DeleteProfile(TDataBase().GetProfileList().value(0).Id);
        shop::profile("Shown", c.projects, {"dash_a10"});
        show();
        inDialog("Send report by e-mail", [&](QDialog &dialog) {
            EXPECT_EQ(control<QComboBox>(dialog, "cbTo").currentText(), c.offered);
            dialog.reject();
        });
        // Returns when the dialog is closed, so its handler stands above.
        platform::sendMessage(platform::handleOf(m_window), zqVaxoKrnl::WM_REPORTCOMMAND, int(zqVaxoCtrls::ReportAction::Mail));
    }
}

TEST_F(Dashboard, MayBeClosedWhileItsReportIsMailed)
{
    // One server breaks off in the middle of the mail, the other answers slowly enough for the
    // sending to be cancelled.
    const MailServer refuses({.hangsUpAfter = "MAIL"}), slow({.thinks = std::chrono::milliseconds(200)});
    const auto account = core::manager<jxEMailAccounts::IjxEmailAccountManager>("jxEMailAccounts")->NewAccount();
    const auto removal = qScopeGuard([&] { account->Delete(); });
    shop::profile("Shown", {12}, {"dash_a10"});
    // In the first round the user cancels the sending, in the second he closes the window while it
    // is on.
    for (const bool closes : {false, true}) {
        const int port = closes ? refuses.port() : slow.port();
        account->Set({.Name = "Office", .SenderName = "Ann", .Address = "ann@a.test", .Server = "127.0.0.1", .Port = port, .UserName = {}, .Password = {}});
        show();
        QString told;
        // Plays the user. The sending blocks the test, so this has to run from the event loop
        // inside it; with an interval of 0 it looks whenever that loop is idle.
        QTimer user;
        user.callOnTimeout([&] {
            if (zqDialogUtils::MailSplash::isShown())
                closes ? closeWindow() : zqDialogUtils::MailSplash::cancelAll();
            if (auto *box = qobject_cast<QMessageBox *>(QApplication::activeModalWidget())) {
                told = box->text();
                box->reject();
            }
        });
        user.start(0);
        inDialog("Send report by e-mail", [](QDialog &dialog) {
            waitUntil([&] { return control(dialog, "btnSend").isEnabled(); });
            control<QComboBox>(dialog, "cbTo").setEditText("client@site.test");
            dialog.accept();
        });
        platform::sendMessage(platform::handleOf(m_window), zqVaxoKrnl::WM_REPORTCOMMAND, int(zqVaxoCtrls::ReportAction::Mail));
        EXPECT_EQ(!m_window, closes);
        // A failure must be told even though the window is gone, while a cancel by the user needs
        // no message.
        EXPECT_EQ(!told.isEmpty(), closes) << told;
    }
}

// Project 999 doesn't exist. The blocks have to be counted over the two that are left, 2 * 2 = 4,
// or each figure would stand one column too far.
TEST_F(Dashboard, BlocksStandUnderTheirOwnProjectsWhenOneIsGone)
{
    shop::profile("One left", {999, 12, 13}, {"dash_a10", "dash_Competitors"});
    show();
    EXPECT_EQ(page().Projects().size(), 2);
    EXPECT_EQ(queue().Blocks().size(), 4);
    EXPECT_EQ(block(0).Project, page().Projects()[0]->GetId());
    closeWindow();
    shop::profile("None left", {999}, {"dash_a10"});
    TDataBase().DeleteProfile(TDataBase().GetProfileList().first().Id);
    show();
    // With no project left there is nothing to show, and the page isn't made at all.
    EXPECT_FALSE(m_window->findChild<QWidget *>("DashHTMLViewer1"));
}

// The tool's window learns what to open from the lock it is given: the site in it carries the
// report and the options of that project.
TEST_F(Dashboard, ToolOpensOnTheBlocksReportUnlessItsTaskHoldsTheProject)
{
    const auto forms = std::make_shared<Forms>();
    core::Core()->Register("formmgr", forms);
    const auto restore = qScopeGuard([] { core::Core()->Register("formmgr", {}); });
    const TReportProfile report = shop::profile("Mine", {11, 12}, {"dash_Competitors"}).Reports().first();
    // An option of project 12 alone, which has to reach the tool beside the report's id.
    report.GetBlockParams(12)->SetValue("profile::id", 7);

    TDashboardBlockData(report, 12).OpenInTool();
    ASSERT_TRUE(forms->lock);
    EXPECT_EQ(forms->lock->GetSite()->GetDescription(), "Fennick");
    const auto layout = query<core::InamedValues>(forms->lock->GetSite());
    ASSERT_TRUE(layout);
    EXPECT_EQ(layout->GetValue("report::id"), "dash_Competitors");
    EXPECT_EQ(layout->GetValue("profile::id"), 7);
    // The lock from the first call is still held, and no window can be found that could come
    // forward instead.
    EXPECT_THROW(TDashboardBlockData(report, 12).OpenInTool(), Exception); // held, and by no window
}

TEST_F(Dashboard, DeletedProjectLeavesNothing)
{
    const int id = shop::profile("Two", {12, 13}, {"dash_a10"}).Id();
    show();
    closeWindow();
    // Called as the host would do for a deleted project. The collector needs neither helper nor
    // context for this.
    query<core::IGarbageCollector>(CreateGarbageCollector({}, {}))->CollectGarbage("12");
    EXPECT_EQ(TDataBase().LoadProfile(id)->SiteIds(), QList{13});
    shop::profile("Again", {12, 13}, {"dash_a10"});
    TDataBase().DeleteProfile(id);
    meter->fills = 0;
    show();
    // One fill for two projects: 13 still comes from the cache, while the copies of 12 went with
    // the project.
    EXPECT_EQ(meter->fills, 1);
}
