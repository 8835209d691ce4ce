/*
 * Tests what happens to a task's reports after its run: mailing them through test servers and
 * publishing them to clients. Most tests set up a job with mailing and pass it to run, which
 * starts it, lets the test act while it is at work, waits until the scheduler is idle and returns
 * the exit code and the SendResult bits as one text. "1 2" is thus exit code 1 with mail sent, "3
 * 0" exit code 3 with nothing sent. The mails, the stored errors and the log show the rest.
 */
#include "MailServer.h"
#include "Scheduling.h"
#include "WebServer.h"
#include "definitions.h"
#include "jxplugincommon/jxplugincommon.h"
#include <QTest>

using namespace Timetabstub;
using namespace toys;
using testing::ElementsAre, testing::HasSubstr;

namespace {

class Delivery : public Scheduling
{
protected:
    // The account points to the server's port, and any server with a port will do: a WebServer
    // serves as one that sends no greeting.
    Job mailing(const auto &server, HowToSend how, const QString &reports = "RK12")
    {
        const auto job = add("mailed", "Toy", true);
        taskOf(job)->TaskConfig().reports = reports;
        WriteJobMail(job->JobId(), {true, "to@a.test", "cc@a.test", "bcc@a.test", "Weekly", "Hello", how, addAccount(server.port())});
        return job;
    }
    // The exit code and what was sent.
    QString run(const Job &job, const std::function<void()> &end = {})
    {
        m_scheduler->RunNow(job, true);
        // A test that passes its own function must end the task in it, or the wait below runs out.
        end ? end() : taskOf(job)->end();
        // The session's row is read after this because the result of the sending is part of it.
        EXPECT_TRUE(QTest::qWaitFor([&] { return m_scheduler->State() == IScheduler::OffIdle; }, 60000));
        return rows("SELECT EXIT_CODE, SEND_RESULT FROM JOBSESSIONS WHERE SESSION_ID = " + QString::number(job->SessionId())).value(0);
    }
    // From all jobs of the test, not just the last one.
    static std::string errors() { return rows("SELECT ERROR_MESSAGE FROM JOBHISTORY WHERE ERROR_LEVEL = 2").join('|').toStdString(); }
};

} // namespace

TEST_F(Delivery, MailsEachForm)
{
    const struct { HowToSend how; const char *shows; } cases[] = {
        {HowToSend::Embedded, "multipart/related"},
        {HowToSend::AttachedMht, "filename=\"Ranking_Analysis_1.mht\""},
        {HowToSend::AttachedXls, "filename=\"Ranking_Analysis_1.xls\""},
        {HowToSend::AttachedCsv, "filename=\"Ranking_Analysis_1.csv\""},
    };
    for (const auto &c : cases) {
        // A new server for each form, so that exactly one mail is expected.
        const MailServer server;
        EXPECT_EQ(run(mailing(server, c.how)), "1 2") << c.shows << errors();
        ASSERT_EQ(server.mails().size(), 1) << c.shows;
        // The copies are recipients of the same mail, the blind one too.
        EXPECT_EQ(server.mails()[0].recipients, QByteArrayList({"to@a.test", "cc@a.test", "bcc@a.test"}));
        EXPECT_THAT(server.mails()[0].text.toStdString(), HasSubstr(c.shows));
    }
}

TEST_F(Delivery, AsksABusyServerAgain)
{
    // Both are to be tried again. By its code 550 is a lasting refusal in SMTP, but the words
    // speak of a limit per hour.
    for (const char *words : {"451 4.7.1 Please try again later", "550 Domain a.test has exceeded the max emails per hour (31/30) allowed"}) {
        const MailServer server({.putsOff = 1, .withWords = words});
        EXPECT_EQ(run(mailing(server, HowToSend::Embedded, "RK12,RK13")), "1 2") << errors();
        // Embedded reports go out one to a mail, so two reports make two mails.
        EXPECT_EQ(server.mails().size(), 2);
    }
    // The opposite case: the code 452 is a temporary one, but a full mailbox is not worth another
    // try, so the job fails at once.
    const MailServer full({.putsOff = 1, .withWords = "452 4.2.2 The account that you tried to reach is over quota"});
    EXPECT_EQ(run(mailing(full, HowToSend::Embedded)), "3 0") << "as it is in five minutes";
}

TEST_F(Delivery, LeavesTheProjectToOthersWhileTheServerLetsItWait)
{
    const MailServer server({.putsOff = 2});
    const auto job = mailing(server, HowToSend::AttachedCsv);
    const auto isHeld = [&] { return bool(core::SiteManager()->Locks()->Held(job->Site(), job->PluginHelper())); };
    EXPECT_EQ(run(job, [&] {
        taskOf(job)->end();
        // The lock outlasts the task's end and goes when the mail has to wait; from then on the
        // job is merely queued.
        EXPECT_TRUE(isHeld());
        EXPECT_TRUE(QTest::qWaitFor([&] { return !isHeld(); }));
        EXPECT_TRUE(job->IsQueued());
        const auto next = mailing(server, HowToSend::AttachedCsv), other = mailing(server, HowToSend::AttachedCsv);
        // With the first job's settings it also takes over its account and has to wait behind it.
        // The other job keeps an account of its own on the same server and gets its mail out
        // meanwhile.
        WriteJobMail(next->JobId(), *ReadJobMail(job->JobId()));
        m_scheduler->RunNow(next, true);
        taskOf(next)->end();
        EXPECT_TRUE(isHeld());
        EXPECT_TRUE(QTest::qWaitFor([&] { return !isHeld(); })) << "behind the first";
        m_scheduler->RunNow(other, true);
        taskOf(other)->end();
        EXPECT_TRUE(QTest::qWaitFor([&] { return server.mails().size() == 1; })) << "from another account";
        m_scheduler->Dequeue(next);
        m_scheduler->Dequeue(job);
    }), "3 0");
    // Each task could start and end while the first one's mail was still waiting.
    EXPECT_THAT(calls, ElementsAre("start mailed", "end mailed", "start mailed", "end mailed", "start mailed", "end mailed"));
}

TEST_F(Delivery, CountsAsQueuedUntilAllReportsAreSent)
{
    const MailServer server;
    // Mixed separators and an id without a report: two attachments in one mail are expected at the
    // end.
    const auto job = mailing(server, HowToSend::AttachedCsv, "RK12;nothing, \"RK13\"");
    bool heard = false;
    // Called from within run, at the moment when the job becomes queued. Neither deleting the job
    // nor stopping the running tasks may take it out of the queue then, and the task must not have
    // heard of its end yet.
    const core::Subscription listener("task::status", [&](const auto &, int state, const QVariant &) {
        if (state != StatusQueued)
            return;
        heard = true;
        job->Delete();
        m_scheduler->StopRunningTasks();
        EXPECT_EQ(DecodeTaskStatus(*job), StatusQueued);
        EXPECT_THAT(calls, ElementsAre("start mailed"));
    });
    EXPECT_EQ(run(job), "1 2");
    EXPECT_TRUE(heard);
    EXPECT_THAT(calls, ElementsAre("start mailed", "end mailed"));
    ASSERT_EQ(server.mails().size(), 1);
    EXPECT_EQ(server.mails()[0].text.count("Content-Disposition: attachment"), 2);
}

TEST_F(Delivery, FillsLongReportsOnAWorker)
{
    const MailServer server;
    const auto tools = core::PluginManager();
    // The list of tools is exchanged just while the job is added, and the former one is put back
    // before the run.
    core::Core()->Register("plugmgr", std::make_shared<Plugins>(QStringList{"Long"}));
    const auto job = add("long", "Long", true);
    core::Core()->Register("plugmgr", tools);
    WriteJobMail(job->JobId(), {true, "to@a.test", "", "", "Weekly", "Hello", HowToSend::AttachedCsv, addAccount(server.port())});
    EXPECT_EQ(run(job), "1 2") << errors();
    // The report is filled before the task hears of its end.
    EXPECT_THAT(calls, ElementsAre("start long", "fill", "end long"));
    EXPECT_EQ(server.mails().size(), 1);
}

TEST_F(Delivery, DoesNotKeepTheProgramFromEnding)
{
    const WebServer silent; // it waits for a request, and the mail for a greeting
    const auto job = mailing(silent, HowToSend::Embedded);
    // Made due, so that the last check can show that an unsent job stays due.
    makeDue(job);
    EXPECT_EQ(run(job, [&] {
        taskOf(job)->end();
        QTest::qWait(300);
        // Stopping the tasks leaves a queued job alone; it takes StopSending to end the wait for
        // the silent server.
        m_scheduler->StopRunningTasks();
        EXPECT_TRUE(job->IsQueued());
        m_scheduler->StopSending();
    }), "3 0");
    EXPECT_THAT(errors(), testing::AnyOf(HasSubstr("Sending was stopped"), HasSubstr("or the program ended")));
    EXPECT_TRUE(isDue(*job)) << "the next start offers it again";
}

TEST_F(Delivery, TellsWhatTheProgramsEndKeepsFromTheClient)
{
    std::string told;
    const core::Subscription log("log::messages", [&](const auto &, int, const QVariant &item) {
        told += fromVariant<core::ILogItem>(item)->Record().text.toStdString();
    });
    // The last number says during which mail the sending is stopped. Two embedded reports make two
    // mails, two attached ones a single mail.
    const struct { const char *what, *reports; HowToSend how; int mails; } cases[] = {
        {"the second mail", "RK12,RK13", HowToSend::Embedded, 2},
        {"the only one", "RK12", HowToSend::Embedded, 1},
        {"one with all reports", "RK12,RK13", HowToSend::AttachedCsv, 1},
    };
    for (const auto &c : cases) {
        // The second that the server takes to answer leaves time to stop between the end of a mail
        // and its confirmation.
        const MailServer server({.thinks = std::chrono::seconds(1)});
        restart();
        const auto job = mailing(server, c.how, c.reports);
        makeDue(job);
        told.clear();
        EXPECT_EQ(run(job, [&] {
            taskOf(job)->end();
            // In SMTP a line with a lone dot ends a mail's text. So many dots mean that the last
            // mail is handed over but not yet confirmed.
            EXPECT_TRUE(QTest::qWaitFor([&] { return server.commands().count(".") == c.mails; }, 60'000));
            // The exit code tells of a failure, yet the bit Mailed is set, as the client may have
            // the mail. That keeps the job from being due again, unlike one of which nothing was
            // sent.
            m_scheduler->StopSending();
        }), "3 2") << c.what;
        EXPECT_FALSE(isDue(*job)) << c.what << ": the client would get it twice";
        EXPECT_THAT(told, HasSubstr("Not everything could be mailed")) << c.what;
    }
}

TEST_F(Delivery, StopsForOneTask)
{
    const WebServer silent;
    const MailServer server;
    const auto stopped = mailing(silent, HowToSend::Embedded);
    EXPECT_EQ(run(stopped, [&] {
        taskOf(stopped)->end();
        EXPECT_TRUE(QTest::qWaitFor([&] { return stopped->IsQueued(); }));
        // Time for the sending to begin and to wait for a greeting that does not come.
        QTest::qWait(300);
        m_scheduler->Dequeue(stopped);
    }), "3 0");
    // Without its first letter the word fits at the start of a sentence and within it.
    EXPECT_THAT(errors(), HasSubstr("topped"));
    EXPECT_EQ(run(mailing(server, HowToSend::Embedded)), "1 2") << "the next one is sent";
}

TEST_F(Delivery, SendsNothingOfAStoppedRun)
{
    const MailServer server;
    const auto job = mailing(server, HowToSend::Embedded);
    EXPECT_EQ(run(job, [&] { job->Task()->Stop(); }), "4 0");
    // A task that was asked to stop but ends with remarks has exit code 2 and is not mailed
    // either.
    EXPECT_EQ(run(job, [&] { job->Task()->SetNeedToStop(true), taskOf(job)->end(core::WithRemarks); }), "2 0");
    // A task may forbid the publishing itself; the run then succeeds without a mail.
    job->Task()->SetCanPublish(false);
    EXPECT_EQ(run(job), "1 0");
    EXPECT_TRUE(server.commands().isEmpty());
}

TEST_F(Delivery, TellsWhyNothingWasSent)
{
    QStringList told;
    const core::Subscription log("log::messages", [&](const auto &, int, const QVariant &item) { told += fromVariant<core::ILogItem>(item)->Record().text; });
    // One of the three recipients is refused, so the run fails with the bit Mailed set.
    const MailServer refusing({.refuses = "to@a.test"}), server;
    EXPECT_EQ(run(mailing(refusing, HowToSend::Embedded)), "3 2") << "the others have got it";
    EXPECT_THAT(errors(), testing::AllOf(HasSubstr("Not everything could be mailed"), HasSubstr("Nobody has this name")));
    EXPECT_EQ(run(mailing(server, HowToSend::Embedded, "nothing")), "3 0");
    EXPECT_THAT(errors(), HasSubstr("There is no report to send."));
    // A report that can be rendered as HTML alone, to ask it for a form that it lacks. The shipped
    // definitions come back right after the run.
    testing_reports::writeDefinitions({{"page", "<transform/><render><html/></render>"}});
    EXPECT_EQ(run(mailing(server, HowToSend::AttachedXls, "page")), "3 0");
    testing_reports::useShippedDefinitions();
    EXPECT_THAT(errors(), HasSubstr("has no form &quot;Attached .xls&quot;"));
    const auto orphaned = mailing(server, HowToSend::Embedded);
    // The job still names the account when it runs, but the account is gone.
    core::manager<jxEMailAccounts::IjxEmailAccountManager>("jxEMailAccounts")->ById(ReadJobMail(orphaned->JobId())->account)->Delete();
    EXPECT_EQ(run(orphaned), "3 0");
    EXPECT_THAT(errors(), HasSubstr("account no longer exists"));
    const auto failing = mailing(server, HowToSend::Embedded);
    // The task reports an error of its own and fails, so its reports are not mailed and the log
    // gets the task's text.
    const auto fail = [&] {
        jxplugincommon::TellTask(failing->Task(), "The site is down", core::LogError);
        taskOf(failing)->end(core::FailedOrCancelled);
    };
    EXPECT_EQ(run(failing, fail), "4 0");
    EXPECT_TRUE(server.commands().isEmpty());
    const auto unmailed = add("unmailed");
    EXPECT_EQ(run(unmailed, [&] { taskOf(unmailed)->end(core::FailedOrCancelled); }), "4 0");
    EXPECT_EQ(run(unmailed, [&] { taskOf(unmailed)->end(core::Failed); }), "3 0");
    // Seven runs have failed by now. The entry with index 4 belongs to the fifth, the one whose
    // site is down.
    ASSERT_EQ(told.size(), 7) << "once for each run";
    EXPECT_THAT(told[0].toStdString(), HasSubstr("Nobody has this name"));
    EXPECT_THAT(told[4].toStdString(), HasSubstr("The site is down"));
}

TEST_F(Delivery, PublishesToThePermittedClients)
{
    using namespace jxReport;
    // Static because the local class below can't use an ordinary variable of this function.
    static int published = 0;
    struct Report : Object<IjxReport, clients::IPublishableReport>
    {
        Ref<jxFactory::IjxData> GetData() override { return data; }
        Ref<IInterface> GetRenderer(const Guid &) override { return {}; }
        void Print() override {}
        void Preview() override {}
        void Export() override {}
        void Mail(const Letter &) override {}
        // Adds 1 if the call comes without asking and the data name the tool, then returns an
        // empty text, which the run takes as success.
        QString Publish(bool ask, std::stop_token) override { return published += !ask && data->Params()->GetValue("report::plugin") == "Toy", ""; }
        const Ref<jxFactory::IjxData> data = core::manager<jxFactory::IjxDataFactory>("jxFactory")->NewData();
    };
    struct Manager : Object<IreportManager>
    {
        Ref<IjxReport> CreateReport(const QString &) override { return std::make_shared<Report>(); }
        Ref<IjxReportMessage> CreateReportMessage() override { return {}; }
        Ref<IInterface> CreateDataSource(const Guid &source) override { return real->CreateDataSource(source); }
        zqxml::TXmlNode GetReportNode(const QString &id) override { return real->GetReportNode(id); }
        // Fetched while the object is made, before it is registered in the real one's place; later
        // it would find itself.
        const Ref<IreportManager> real = core::manager<IreportManager>("jxReport");
    };
    installClients();
    const auto job = add("published", "Toy", true);
    job->SetPublishing(true);
    EXPECT_EQ(run(job), "3 0") << "without the online service";

    const auto manager = std::make_shared<Manager>();
    core::Core()->Register("jxReport", manager);
    EXPECT_EQ(run(job), "1 1");
    // Put back before the checks, so that a failing one can't leave the replacement to other
    // tests.
    core::Core()->Register("jxReport", manager->real);
    EXPECT_EQ(published, 1);
    // The ids stand between tildes, which keeps 1 apart from 11. The condition leaves out the
    // first run, which failed.
    EXPECT_THAT(rows("SELECT SEND_CLIENTS_ID, SEND_CLIENTS_NAME FROM JOBSESSIONS WHERE EXIT_CODE = 1"), ElementsAre("~1~11~ Ann, Bob"));
}
