// The scheduled link analysis and its pages.
#include "LinkShop.h"
#include "NewProject.h"
#include "Refcore/DezariScanUnit.h"
#include "Refcore/Task.h"
#include "core/Events.h"
#include "core/Log.h"
#include "framework/contracts/Report.h"
#include "jxFactory/Data.h"
#include "modal.h"
#include "plugin.h"
#include "print.h"
#include "shoot.h"
#include <QComboBox>
#include <QLabel>
#include <QRadioButton>
#include <QTextBrowser>
#include <QVBoxLayout>
#include <gmock/gmock.h>

using namespace Refcore;
using JXSEBaseDlg::TScanTaskConfig;
using testing::ElementsAre, testing::IsEmpty;

namespace {

constexpr int Alpha = LinkEngines::Alpha, Beta = LinkEngines::Beta;

// Builds a project with a shop, search engines under the test's control and a task over them. The
// order of the members matters: shop needs the project's address, the task's callback fills the
// list declared before it, and the log subscription comes last, so it is destroyed before the
// messages it writes to.
struct LinkTask : testing::Test
{
    // ASSERT_TRUE needs a void function and returns only from this one: after 60 seconds the test
    // is marked as failed, but the caller goes on.
    static void waitUntil(const std::function<bool()> &condition) { ASSERT_TRUE(QTest::qWaitFor(condition, 60'000)); }
    int ended()
    {
        waitUntil([this] { return task->Status() == core::Stopped; });
        // Delivers events still queued when the status changed, so that messages and results are
        // complete before a test looks at them.
        QCoreApplication::processEvents();
        return task->GetExitCode();
    }
    int run(TScanCode scan)
    {
        // Each run starts with an empty list, so checks on messages concern that run alone. A test
        // that calls Start() itself keeps the earlier ones.
        messages.clear();
        config.SetReportCode(scan);
        task->Start();
        return ended();
    }
    QString linking(const QString &path) { return web.page("a", path, qPrintable(QString("<a href='%1'>Tea</a>").arg(shop.url))); }

    LinkEngines web;
    const Ref<core::ISiteGeneric> project = newProject();
    const LinkShop shop{project->GetUrl()};
    const Ref<core::IPluginHelper> plugin = std::make_shared<TestPlugin>("Dezari");
    QList<TReportRequest> filled;
    const Ref<JXSEBaseDlg::TScanTask> task = CreateDezariTask(plugin, project, [this](auto &, const TReportRequest &request) { filled += request; });
    // A reference into the task, so a change made here applies to its next start.
    TScanTaskConfig &config = task->TaskConfig();
    QStringList messages;
    core::Subscription log{"task::message", [this](const auto &, int, const QVariant &item) {
        messages += fromVariant<core::ILogItem>(item)->Record().text;
    }};
};

TEST_F(LinkTask, RunsEachAnalysisAndAsksForItsReport)
{
    EXPECT_EQ(run(scanLinkTexts), core::Fine) << "nobody links here";
    // The same page is listed for the shop and for its competitor, which gives every kind of
    // analysis something to find.
    for (const QString &address : {shop.site, QString("leaf.test")})
        web.list(Alpha, address, {linking("/1")});
    QStringList ids;
    for (const JXSEBaseDlg::TTaskKind &kind : config.Kinds()) {
        EXPECT_EQ(run(TScanCode(kind.Code)), core::Fine) << kind.Name;
        EXPECT_THAT(messages, IsEmpty());
        ids += task->getAvailReports();
        ASSERT_TRUE(task->FillReport(JXSECmn::NewJXReport("tree"), 0));
        EXPECT_EQ(filled.last().Record.ReportCode, kind.Code);
        EXPECT_EQ(filled.last().ProfileName, "Teas");
    }
    EXPECT_THAT(ids, ElementsAre("LK01", "LK02", "LK03", "LK04", "LK05"));
    // One request for six runs: the page is fetched once, and the other analyses manage with the
    // engines' lists.
    EXPECT_EQ(web.sites.requests().size(), 1) << "by the link text analysis";
    EXPECT_THAT(TLinkStore(QDate::currentDate()).LastPages(scanLinkingSites, {Alpha, shop.leaf}), ElementsAre(linking("/1")));
}

TEST_F(LinkTask, IsNoSuccessWhileAnythingHasFailed)
{
    web.list(Alpha, shop.site, {linking("/1")});
    // The refusal is overcome within the run, so it costs neither the exit code nor a message.
    web.refuse(Beta, 1, 1);
    EXPECT_EQ(run(scanMySite), core::Fine) << "it has worked the second time";

    web.forgetPages();
    web.refuse(Beta, 1);
    // Alpha has answered while Beta keeps refusing: part of the result is there, so the run ends
    // with remarks and not as a failure.
    EXPECT_EQ(run(scanLinkTexts), core::WithRemarks) << "the second phase has gone well";
    ASSERT_EQ(messages.size(), 2);
    EXPECT_TRUE(messages[0].startsWith("Search engine: Beta (-92001), Query: " + shop.site + ", Error code: 200,")) << messages[0];
    const auto report = JXSECmn::NewJXReport("tree");
    ASSERT_TRUE(task->FillReport(report, 0));
    // The report gets the failure as a parameter, worded for its reader, while the log line above
    // has the engine id, query and error code.
    EXPECT_EQ(report->GetData()->Params()->GetValue("report::info_value_10").toString(),
              "Beta: The search engine refuses to answer for now.");

    // Empties what is stored for Alpha and the home page. With Beta still refusing and Alpha
    // listing nothing, no page is left to read, and that is a failure.
    TLinkStore(QDate::currentDate()).StoreLinks({Alpha, shop.home}, {});
    web.list(Alpha, shop.site, {});
    EXPECT_EQ(run(scanLinkTexts), core::FailedOrCancelled);
    EXPECT_TRUE(messages.value(0).startsWith("Pages list could not be retrieved"));

    web.forgetPages();
    // Now both engines refuse. Compare the run with remarks above, where one of them still
    // answered.
    web.refuse(Alpha, 1);
    EXPECT_EQ(run(scanCompetitors), core::FailedOrCancelled) << "nobody has answered";

    web.refuse(Alpha, 0, 0);
    web.refuse(Beta, 0, 0);
    QStringList gone;
    // 52 missing pages are more than the log takes: it stops at 50 messages, the last of which
    // says that there were more errors.
    for (int i = 0; i < 52; ++i)
        gone += web.url("b", QString("/gone%1").arg(i));
    web.list(Alpha, shop.site, gone);
    EXPECT_EQ(run(scanLinkTexts), core::WithRemarks);
    ASSERT_EQ(messages.size(), 50);
    EXPECT_EQ(messages[0], "Query: " + gone[0] + ", Error code: 404, Error message: The server answered: 404 Not Found.");
    EXPECT_TRUE(messages[49].contains("more than 50 errors"));
    const auto asked = web.sites.requests();
    // With numbers up to 51, "/gone7" matches one address only, so a count of 1 proves that a 404
    // is not tried again.
    EXPECT_EQ(std::ranges::count_if(asked, [](const auto &request) { return request.path.contains("/gone7"); }), 1) << "it won't come back within minutes";

    // No profile has this id. The task names the problem before it starts, and a run fails with
    // the same text as its only message.
    config.SetProfileId(scanLinkTexts, -5);
    EXPECT_EQ(task->GetInvalidationMessage(), AbsentDataText());
    EXPECT_EQ(run(scanLinkTexts), core::FailedOrCancelled);
    EXPECT_THAT(messages, ElementsAre(AbsentDataText()));
}

TEST_F(LinkTask, PausesAndStops)
{
    web.list(Alpha, shop.site, {linking("/1")});
    web.hold(shop.site + " 1");
    config.SetReportCode(scanLinkTexts);
    task->Start();
    // Waits until a query is really under way; otherwise Pause() could come before the work had
    // begun.
    waitUntil([this] { return web.isHolding(); });
    task->Pause();
    EXPECT_EQ(task->Status(), core::Paused);
    // The answer is let go while the task is paused, and the run must still end well after
    // Continue().
    web.release();
    task->Continue();
    EXPECT_EQ(ended(), core::Fine);

    web.forgetPages();
    web.sites.forgetRequests();
    web.hold(shop.site + "/green 1");
    task->Start();
    waitUntil([this] { return web.isHolding(); });
    // The query is still held here, so the task has to end without its answer.
    task->Stop();
    EXPECT_EQ(ended(), core::FailedOrCancelled);
    // The list was not cleared between the two runs, so this also shows that the paused run left
    // no message.
    EXPECT_THAT(messages, ElementsAre("Cancelled by user"));
    // The stop came while the engines were being asked, before any linking page was fetched.
    EXPECT_THAT(web.sites.requests(), IsEmpty());
}

TEST_F(LinkTask, PagesFollowTheAnalysis)
{
    JXSECmn::TFib fib("SEDATA");
    // A second profile for the competitors, with mark 3, to see that the task finds the mark by
    // report and profile id.
    const int marked = db_ProfileSave(fib, ProfileGroupOf(shop.project, scanCompetitors), "Marked", shop.lines(scanCompetitors), 3);
    EXPECT_EQ(task->ProfileMark(scanCompetitors, marked), 3);
    const auto form = query<core::ITaskForm>(CreateDezariTaskForm(plugin, task));
    QWidget window;
    const auto parameters = new QWidget, mail = new QWidget;
    window.setLayout(new QVBoxLayout);
    window.layout()->addWidget(parameters);
    window.layout()->addWidget(mail);
    form->ShowConfigPage(parameters, core::ITaskForm::Parameters, &window);
    form->ShowConfigPage(mail, core::ITaskForm::Mail, &window);
    EXPECT_EQ(control<QLabel>(window, "DescriptionLabel").text(), "SEs: 2, URLs: 2.");
    EXPECT_EQ(config.ProfileId(scanLinkingSites), shop.profiles[scanLinkingSites]);
    EXPECT_EQ(control<QComboBox>(window, "cmbComp").count(), 7);
    EXPECT_TRUE(control(window, "cmbForm").isHidden());

    // Chosen just before the move to an analysis that offers two comparisons instead of seven; the
    // description at the end reads "Previous".
    config.SetCompCode(TScanTaskConfig::BestOfYear);
    window.findChildren<QRadioButton *>()[3]->click();
    EXPECT_EQ(control<QComboBox>(window, "cmbComp").count(), 2);
    // End picks the last report view. Passing through the first analysis and back must keep it:
    // the description ends with "By phrase".
    QTest::keyClick(&control(window, "cmbForm"), Qt::Key_End);
    for (const int passing : {0, 3})
        window.findChildren<QRadioButton *>()[passing]->click();
    window.resize(600, 440);
    shoot(window, "link-task");
    // Set up before the click, because the dialog is modal and the click returns only once the
    // dialog has been accepted.
    inDialog("Profile information", [](QDialog &dialog) {
        EXPECT_EQ(dialog.property("helpContext"), 11001); // setting up a task
        EXPECT_EQ(control<QTextBrowser>(dialog, "InfoRichEdit").toPlainText(), "Search engines:\nAlpha\nBeta\nURLs:\n/\n/green\nExclude domains:\n<missing>");
        dialog.accept();
    });
    control<QPushButton>(window, "MoreInfoTBXButton").click();

    const auto restored = CreateDezariTask(plugin, project, {});
    // The task goes through its saved form into a new one, whose description must show the same
    // choices.
    restored->Load(task->Save());
    EXPECT_EQ(restored->GetShortDescription(), R"(report="Link text analysis";profile="Teas";comparedata="Previous";reportview="By phrase")");
}

TEST_F(LinkTask, BeginsWithAReportThatHasAProfile)
{
    JXSECmn::TFib fib("SEDATA");
    const Ref<core::ISiteGeneric> other = newProject();
    // The new project gets a profile for the linking pages alone, so showing the page has to move
    // the task to that report.
    db_ProfileSave(fib, ProfileGroupOf(DezariProjectId(other->GetUrl()), scanLinkingPages), "Mine", shop.lines(scanLinkingPages));
    const Ref<JXSEBaseDlg::TScanTask> added = CreateDezariTask(plugin, other, {});
    QWidget window;
    query<core::ITaskForm>(CreateDezariTaskForm(plugin, added))->ShowConfigPage(&window, core::ITaskForm::Parameters, &window);
    EXPECT_EQ(added->TaskConfig().Kind().Code, scanLinkingPages);
}

} // namespace
