// The audit as the scheduler and the dashboard use it.
#include "Audit.h"
#include "AuditWindow.h"
#include "SampleSite.h"
#include "SmallFiles.h"
#include "TlsServer.h"
#include "core/Dashboard.h"
#include "framework/contracts/SeveralReports.h"
#include "jxFactory/Data.h"
#include "platform/system/Files.h"
#include "platform/system/Memory.h"
#include "radovoz/Datas.h"
#include "radovoz/reports/Reports.h"
#include <QCheckBox>
#include <QDir>

using namespace radovoz;
using testing::Contains;
using testing::IsEmpty;

extern "C" {
using TMaker = Ref<core::IPluginExtension>(const Ref<core::IPluginHelper> &, const Ref<IInterface> &);
// TMaker is a function type, not a pointer, so this line declares three functions with C linkage
// and no variables.
TMaker CreateTask, CreateTaskForm, CreateDashboardExtension;
}

namespace {

// Drives one audit task the way the scheduler does and reads the result the way the dashboard
// does. The two sides share only the project number: run() works on the task's project, while
// block() asks a separate extension that learns the number from the report's parameters. Two
// objects given the same number therefore see each other's results.
class Task
{
public:
    // The default argument gives a test its own fresh project. Pass the number of an earlier Task
    // to run again on the same stored data.
    explicit Task(const QString &url, int number = Audit::newProject())
        : project(number), task(query<core::ITask>(CreateTask(plugin, std::make_shared<AuditWindow::Project>(project, url))))
    {
        core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb"));
    }

    // qWaitFor keeps the event loop running while it waits, and gives false once a minute has
    // passed.
    bool reaches(core::TaskState state) const { return QTest::qWaitFor([&] { return task->Status() == state; }, 60'000); }
    // The wait is checked with EXPECT because ASSERT can't be used in a function that returns a
    // value. After a timeout the exit code is still returned, so a test may fail twice for one
    // cause.
    int run() const
    {
        task->Start();
        EXPECT_TRUE(reaches(core::Stopped));
        QCoreApplication::processEvents(); // its last messages
        return task->GetExitCode();
    }
    // The parameter is the only place where the report names its project. The dashboard extension
    // is created without a task, so it has no other way to know it.
    Ref<jxReport::IjxReport> newReport(const QString &id) const
    {
        const auto report = core::manager<jxReport::IreportManager>("jxReport")->CreateReport(id);
        report->GetData()->Params()->SetValue("project::localid", project);
        return report;
    }
    Ref<core::IDashboardExtension> feed() const { return query<core::IDashboardExtension>(CreateDashboardExtension(plugin, {})); }
    // Flattens the dashboard's table into one string per row, as name|value|icon, with ">" before
    // indented rows. An indented row "Internal" with value 6 and icon "-" becomes ">Internal|6|-".
    // Before a project's first run FillReport throws core::ENoData, which passes through to the
    // caller.
    QStringList block() const
    {
        const auto report = newReport("dash_a10");
        feed()->FillReport(report);
        QStringList rows;
        for (auto row = report->GetData()->Table("table")->FirstRow(); row; row = row->NextRow()) {
            rows += QString(row->GetValue("indent").toBool() ? ">" : "") + row->GetValue("name").toString() + u'|'
                + row->GetValue("value").toString() + u'|' + row->GetValue("icon").toString();
        }
        return rows;
    }

    // Must stay above task: members are initialised in the order of their declaration, and task is
    // made from plugin and project.
    const Ref<core::IPluginHelper> plugin = std::make_shared<TestPlugin>("Radovoz");
    const int project;
    const Ref<core::ITask> task;
    QStringList messages;

private:
    // Declared last so that it is destroyed first. The handler writes to messages, which has to
    // outlive the subscription.
    core::Subscription m_log{"task::message", [this](const auto &, int, const QVariant &item) {
        messages += fromVariant<core::ILogItem>(item)->Record().text;
    }};
};

// Its second page doesn't answer until it is told to.
struct SlowSite
{
    // The delay is chosen when the request arrives. Setting answers later doesn't release a
    // request that is already held, so the page has to be asked for again. Ten minutes is far
    // beyond the one-minute waits, so a held page can't finish a scan by chance.
    SlowSite()
    {
        server.serve("/", [this](const WebRequest &) { return ++starts, SampleSite::html({SampleSite::links({"slow.html"})}); });
        server.serve("/slow.html", [this](const WebRequest &) {
            WebAnswer answer = SampleSite::html({});
            answer.delay = std::chrono::minutes(answers ? 0 : 10);
            isAsked = true;
            return answer;
        });
    }
    bool waitUntilAsked() const { return QTest::qWaitFor([this] { return isAsked.load(); }, 60'000); }

    // Counts requests for the start page only. The tests use it to tell a resumed scan from a new
    // one.
    std::atomic<int> starts = 0;
    // isAsked stays true once set, so reset it before waiting for a second scan. These fields are
    // atomic because the handlers may run outside the test's thread, and they stand before server
    // so that they outlive it.
    std::atomic<bool> isAsked = false, answers = false;
    WebServer server;
};

} // namespace

TEST(AuditTask, ScansReportsArchivesAndFeedsTheDashboard)
{
    SampleSite sample;
    Task audit(sample.url());
    const auto reports = query<core::IReportableTask>(audit.task);
    EXPECT_EQ(reports->getAvailReports(), "A10");
    EXPECT_EQ(query<core::ISeveralReports>(audit.task)->ReportCount(), 20) << "the task's dialog tells it before any run";
    EXPECT_FALSE(audit.feed()->GetDataTime(audit.newReport("dash_a10")).isValid());
    EXPECT_THROW(audit.block(), core::ENoData);

    EXPECT_EQ(audit.run(), core::Fine);
    // On Linux this folder holds one link per open file of the process. QDir::System is needed to
    // list links whose target isn't an ordinary file. The ending also matches Scanner_radovoz.qdb.
    const auto hasDatabaseOpen = [] {
        return std::ranges::any_of(QDir("/proc/self/fd").entryInfoList(QDir::AllEntries | QDir::System), [](const QFileInfo &file) {
            return file.symLinkTarget().endsWith("radovoz.qdb");
        });
    };
    EXPECT_TRUE(QTest::qWaitFor([&] { return !hasDatabaseOpen(); }, 60'000)) << "its scan is kept while the reports are mailed";
    EXPECT_THAT(audit.messages, IsEmpty());
    EXPECT_EQ(reports->getAvailReports(), "A10,A15,A25,A30,A35,A50,A55,A60,A65,A75,A80,A85,A95,A100,A105,A110,A115,A120,A125,A130");
    const auto deep = audit.newReport("A85");
    ASSERT_TRUE(reports->FillReport(deep, 0));
    EXPECT_EQ(deep->GetData()->Table("overview")->FirstRow()->GetValue("PageAbsoluteURL").toString(), sample.url("/deep/6.html"));
    // None of these three is in the list above, so filling them must be refused.
    for (const QString id : {"A20", "A11", "tree"})
        EXPECT_FALSE(reports->FillReport(audit.newReport(id), 0)) << qPrintable(id);

    const QList<THistoryRow> history = TDatas(audit.project).LoadHistory();
    ASSERT_EQ(history.size(), 1);
    EXPECT_EQ(audit.feed()->GetDataTime(audit.newReport("dash_a10")), history[0].Scan.Date);
    // The indented rows split the total above them: 6 internal and 3 external make 9.
    EXPECT_EQ(audit.block(), QStringList({"Broken links|9|-", ">Internal|6|-", ">External|3|-", "Broken anchors|2|-", "Pages missing Title tags|1|?",
                                          "Pages missing META Description tag|1|?", "Temporary redirects|1|?", "Other redirects|1|?"}));
}

TEST(AuditTask, TellsTheDashboardWhatIsFineAndWhatIsUnknown)
{
    WebServer server;
    server.set("/", SampleSite::html({}));
    Task audit(server.url());
    // Changed through a second object after the task was made, so the run has to take its options
    // from the project. An unchecked kind of link must then read "Not checked" without an icon,
    // not "-|+" as if it were fine.
    Audit(server.url(), audit.project).change([](TAuditOptions &options) { options.ScanCheckExt = false; });
    audit.run();
    EXPECT_THAT(audit.block(), testing::IsSupersetOf({QString("Broken links|-|+"), QString(">External|Not checked| "), QString("Other redirects|-|+")}));

    for (const QFileInfo &file : QDir(ReportFolderOf(audit.project)).entryInfoList(QDir::Files))
        platform::writeFile(file.filePath(), "<damaged");
    EXPECT_FALSE(audit.feed()->GetDataTime(audit.newReport("dash_a10")).isValid()) << "so that the dashboard scans anew";
}

TEST(AuditTask, TellsTheDashboardWhatTheWindowHasScanned)
{
    WebServer server;
    server.set("/", SampleSite::html({SampleSite::links({"gone.html"})}));
    Task task(server.url());
    task.run();
    EXPECT_THAT(task.block(), Contains("Broken links|1|-"));
    server.set("/", SampleSite::html({}));
    // This scan bypasses the task. The block must still follow it, since both work on the same
    // project.
    Audit(server.url(), task.project).scan();
    EXPECT_THAT(task.block(), Contains("Broken links|-|+"));
}

TEST(AuditTask, TellsTheDashboardThatAScanWasStoppedUnlessItIsDropped)
{
    SlowSite site;
    Task task(site.server.url());
    site.answers = true;
    task.run();
    const QStringList before = task.block();
    // The finished run left both flags true. Without the reset, waitUntilAsked would return at
    // once and the scan might end before it is stopped.
    site.answers = site.isAsked = false;
    Audit audit(site.server.url(), task.project);
    audit->StartScan(TScanMode::New);
    ASSERT_TRUE(site.waitUntilAsked());
    audit->Stop();
    audit.wait();
    audit->Run(TActivity::Reporting, [&](TBaseThread &thread) { BuildReports(*audit, thread); }, {});
    audit.wait();
    const QStringList rows = task.block();
    EXPECT_TRUE(rows.value(0).startsWith("The scan was stopped before its end.")) << qPrintable(rows.value(0));
    // No broken link was found, but the scan is partial, so the icon stays blank where a whole
    // scan would show "+".
    EXPECT_EQ(rows.value(1), "Broken links|-| ");
    const auto report = task.newReport("dash_a10");
    EXPECT_EQ(task.feed()->GetDataTime(report).date(), QDate::currentDate());
    report->GetData()->Params()->SetValue(core::AsksForMeasuring, true);
    EXPECT_LT(task.feed()->GetDataTime(report).date(), QDate::currentDate()) << "a scheduled refresh would take it for done";
    // Drops the stopped scan, after which the block must show the earlier whole one again.
    audit.reopen(false);
    EXPECT_EQ(task.block(), before);
}

TEST(AuditTask, SaysThatOtherSitesWereNotReached)
{
    WebServer server;
    // The .invalid domain is reserved and never resolves, so both links fail without depending on
    // a real site.
    server.set("/", SampleSite::html({SampleSite::links({"http://one.invalid/", "http://two.invalid/"})}));
    Task audit(server.url());
    EXPECT_EQ(audit.run(), core::Fine);
    const QString notice = audit.messages.value(0);
    EXPECT_TRUE(notice.startsWith("No other site could be reached")) << qPrintable(notice);
    EXPECT_THAT(audit.block(), testing::IsSupersetOf({notice + "||?", QString("Broken links|-| "), QString(">External|Not checked| ")}));
}

TEST(AuditTask, EndsBeforeASiteTakesTheLastMemory)
{
    SlowSite site;
    Task audit(site.server.url());
    // The limit is shared by the whole process, so the old value is kept and put back right after
    // the run. The check in between is an EXPECT, so a failure there doesn't skip the restoring.
    const int before = platform::mostMemory.exchange(0);
    EXPECT_EQ(audit.run(), core::FailedOrCancelled);
    platform::mostMemory = before;
    EXPECT_EQ(site.starts, 1) << "it goes on with the scan";
    EXPECT_TRUE(audit.messages.value(0).startsWith("The scan was stopped, since this computer has no memory left")) << qPrintable(audit.messages.join(u'|'));
    EXPECT_THAT(TDatas(audit.project).LoadHistory(), IsEmpty());
}

TEST(AuditTask, KeepsTheLastReportsInAnOutage)
{
    SampleSite sample;
    Task first(sample.url()), second(sample.url(), first.project);
    first.run();
    const QStringList before = first.block();
    sample.server.set("/", {.status = 502});
    EXPECT_EQ(second.run(), core::FailedOrCancelled);
    EXPECT_EQ(second.block(), before);
    EXPECT_EQ(TDatas(first.project).LoadHistory().size(), 1);
}

TEST(AuditTask, KeepsTheLastReportsOnAFullDisk)
{
    WebServer server;
    server.set("/", SampleSite::html({}));
    server.set("/page", SampleSite::html({.title = ""}));
    Task first(server.url()), second(server.url(), first.project), third(server.url(), first.project);
    first.run();
    const QStringList before = first.block();
    QByteArrayList pages;
    for (int i = 0; i < 300; ++i)
        pages += "page?" + QByteArray::number(i) + QByteArray(500, 'x');
    server.set("/", SampleSite::html({SampleSite::links(pages)}));
    // Takes the database's present size as the limit, after the first run has filled it. The 300
    // addresses of over 500 characters come to about 150 KB, which then no longer fits.
    const SmallFiles fullDisk(QFileInfo(platform::programFile("DB/Scanner_radovoz.qdb")).size());
    EXPECT_EQ(second.run(), core::FailedOrCancelled);
    EXPECT_EQ(second.block(), before);
    EXPECT_EQ(third.run(), core::FailedOrCancelled) << "the second still holds the rows that a new scan deletes";
    EXPECT_EQ(third.block(), before);
}

TEST(AuditTask, FailsWithoutASite)
{
    WebServer server;
    Task unreachable(server.url("/nothing"));
    EXPECT_EQ(unreachable.run(), core::FailedOrCancelled);
    EXPECT_THAT(unreachable.messages, Contains("Probably, site is unreachable"));
    // Unlike a project that never ran, a failed first run does fill the block: it holds a notice,
    // and no row may claim to be fine.
    const QStringList block = unreachable.block();
    EXPECT_TRUE(block.value(0).startsWith("No page of the site was loaded.") && block.filter("|+").isEmpty()) << qPrintable(block.join(u'\n'));
    EXPECT_FALSE(unreachable.feed()->GetDataTime(unreachable.newReport("dash_a10")).isValid()) << "so that a smart rescan tries again";
    EXPECT_EQ(Task("gopher://a.test/").run(), core::FailedOrCancelled);
}

TEST(AuditTask, NotifiesOfWhatKeepsVisitorsAway)
{
    QStringList told;
    // Delivered in the main thread, so told is touched only by the thread that reads it.
    const core::Subscription log("log::messages", [&](const auto &, int, const QVariant &item) { told += fromVariant<core::ILogItem>(item)->Record().text; },
                                 core::MainThread);
    TlsServer server;
    Task audit("https://127.0.0.1:" + QString::number(server.serve({"-www"})));
    EXPECT_EQ(audit.run(), core::Fine);
    EXPECT_EQ(told.filter("certificate").size(), 1) << qPrintable(audit.messages.join(u'\n'));
}

TEST(AuditTask, PausesAndGoesOn)
{
    SlowSite site;
    Task audit(site.server.url());
    audit.task->Start();
    ASSERT_TRUE(site.waitUntilAsked());
    audit.task->Pause();
    ASSERT_TRUE(audit.reaches(core::Paused));
    EXPECT_EQ(audit.task->GetExitCode(), core::WithRemarks);
    site.answers = true;
    audit.task->Continue();
    ASSERT_TRUE(audit.reaches(core::Stopped));
    EXPECT_EQ(audit.task->GetExitCode(), core::Fine);
    EXPECT_EQ(site.starts, 2) << "once to read it, and once at the end to see whether the site is still there";
    EXPECT_EQ(TDatas(audit.project).LoadHistory().value(0).Scan.PagesCount, 2);
}

TEST(AuditTask, KeepsTheLastWholeScanWhenItIsStopped)
{
    SlowSite site;
    site.answers = true;
    const int project = Audit::newProject();
    {
        Task audit(site.server.url(), project);
        audit.run();
        site.answers = site.isAsked = false;
        audit.task->Start();
        ASSERT_TRUE(site.waitUntilAsked());
        audit.task->Stop();
        ASSERT_TRUE(audit.reaches(core::Stopped));
    }
    EXPECT_FALSE(Audit(site.server.url(), project)->IsPartial());
}

TEST(AuditTask, ContinuesAStoppedScanOnlyWhenItsPageSaysSo)
{
    // Both passes leave an unfinished scan: the first stops the task, the second destroys it while
    // it is still scanning.
    for (const bool resumes : {false, true}) {
        SlowSite site;
        const int project = Audit::newProject();
        {
            Task dropped(site.server.url(), project); // as when the program ends
            dropped.task->Start();
            ASSERT_TRUE(site.waitUntilAsked());
            if (!resumes) {
                dropped.task->Stop();
                ASSERT_TRUE(dropped.reaches(core::Stopped));
                EXPECT_EQ(dropped.task->GetExitCode(), core::FailedOrCancelled);
            }
        }
        EXPECT_THAT(TDatas(project).LoadHistory(), IsEmpty());
        site.answers = true;
        Task audit(site.server.url(), project);
        QWidget dialog;
        const auto form = query<core::ITaskForm>(CreateTaskForm(audit.plugin, audit.task));
        form->ShowConfigPage(&dialog, core::ITaskForm::Parameters, &dialog);
        // The box exists only after ShowConfigPage has built the page into the dialog.
        dialog.findChild<QCheckBox *>("cbContinueAfterPause")->setChecked(resumes);
        EXPECT_EQ(audit.run(), core::Fine);
        // The unfinished scan read the start page once. Resuming adds only the closing check,
        // which makes 2. A new scan reads the page again before that check, which makes 3.
        EXPECT_EQ(site.starts, resumes ? 2 : 3);
    }
}
