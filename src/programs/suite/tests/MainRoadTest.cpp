// An agency has set its schedules. In the morning the suite is started, and the client gets the reports.
#include "MailServer.h"
#include "Scheduling.h"
#include "TeaShop.h"
#include "platform/system/Files.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"
#include <QProcess>
#include <QRegularExpression>
#include <QTest>
#include <csignal>

using testing::ContainsRegex, testing::HasSubstr;

namespace {

// These tests start the real program as a process of its own. The fixture prepares the databases
// and the registry, calls close(), and only then starts the program, which sees nothing but what
// has been stored.
class MainRoad : public Scheduling
{
protected:
    static void SetUpTestSuite() { core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb")); }

    ~MainRoad() override
    {
        // This runs after each test, so an exception that the program has logged fails the test
        // even if all its own expectations were met.
        if (const QString exceptions = platform::programFile("LOG/exceptions.log"); QFile::exists(exceptions))
            ADD_FAILURE() << platform::readFile(exceptions).toStdString();
    }

    Job schedule(const QString &tool, const Ref<core::ISiteGeneric> &site) // and it was missed
    {
        const Job job = m_jobs->NewTaskDefinition(core::PluginManager()->ByName(tool), site);
        // A daily task that began two days ago at midnight has had a start before now, at whatever
        // hour the test runs.
        job->SetSchedule({.freqType = Timetabstub::Daily, .activeStart = {QDate::currentDate().addDays(-2), QTime(0, 0)}});
        job->SetEnabled(true);
        m_jobs->Add(job);
        makeDue(job);
        return job;
    }

    // The words of all its pages.
    static std::string textOf(const QList<ReceivedMail> &mails, const QByteArray &subject)
    {
        QString text;
        for (const ReceivedMail &mail : mails) {
            // The mail is cut at its MIME boundaries, and the body of a part is what follows its
            // last blank line.
            for (const QString &part : QString(mail.text).split("\r\n--")) {
                // The subject stands in the header as a Base64 encoded word, so it is searched for
                // in that form: "Zarazi" becomes ?B?WmFyYXpp.
                if (mail.text.contains("?B?" + subject.toBase64()) && part.contains(u"text/html"))
                    text += QString::fromUtf8(QByteArray::fromBase64(part.section("\r\n\r\n", -1).toLatin1()));
            }
        }
        // Style blocks go together with their content, or the CSS would count as words. Each tag
        // becomes a blank, so the texts of neighbouring table cells don't run together.
        return text.replace(QRegularExpression("(?s)<style.*?</style>|<[^>]*>"), " ").simplified().toStdString();
    }
};

WebAnswer page(const QByteArray &body)
{
    return {.lines = {"Content-Type: text/html"}, .body = "<html><head><title>Teas of the world</title></head><body>" + body + "</body></html>"};
}

} // namespace

TEST_F(MainRoad, LeadsFromTheLoaderToTheClientsMailbox)
{
    WebServer site;
    // No answer is set for /sold-out. It is the one broken link that the audit has to report
    // below.
    site.set("/", page("<a href='/green'>Green</a> <a href='/sold-out'>White</a>"));
    site.set("/green", page("<a href='/'>Home</a>"));
    const QString url = QString("http://shop.localhost:%1/").arg(site.port());
    platform::Database projects(core::Storage()->File());
    platform::execute(projects, "INSERT INTO SITES (ID_SITE, ID_FOLDER, URL, DESCRIPTION) VALUES (700, (SELECT MIN(ID_FOLDER) FROM FOLDERS), :URL, 'Tea shop')",
                      {{"URL", url}});
    core::EventManager()->Channel("projects::changed")->Post({}, 0);

    FakeEngines::offer();
    FakeEngines engines;
    engines.show(FakeEngines::Alpha, "green tea", {{14, url + "green"}});
    const TeaShop shop(url);
    MailServer post;
    const int account = addAccount(post.port());
    // The accounts are saved because the program is another process and can't see this one's
    // memory.
    core::manager<jxEMailAccounts::IjxEmailAccountManager>("jxEMailAccounts")->Save();
    // The tool's name goes into the mail settings as well, and textOf later tells the mails apart
    // by it.
    for (const QString tool : {"Zarazi", "Radovoz"})
        Timetabstub::WriteJobMail(schedule(tool, core::SiteManager()->ById(700))->JobId(),
                                  {true, "client@a.test", {}, {}, tool, {}, Timetabstub::HowToSend::Embedded, account});
    setConfig("show_expired", 0); // missed tasks run without a question
    close();

    QProcess program;
    program.setProcessChannelMode(QProcess::ForwardedChannels);
    program.start(QCoreApplication::applicationDirPath() + "/Sorvane", {});
    constexpr int rankings = 1, audit = 20; // each of its reports is a mail
    // The wait ends at exactly 1 + 20 = 21 mails. If they don't come within two minutes, the
    // errors in the job history are shown with the failure.
    EXPECT_TRUE(QTest::qWaitFor([&] { return post.mails().size() == rankings + audit; }, 120'000))
        << rows("SELECT ERROR_MESSAGE FROM JOBHISTORY").join('|').toStdString();
    // On Unix this sends SIGTERM. A process that dies of the signal counts as crashed, so
    // NormalExit with code 0 shows that it handled the signal and shut down.
    program.terminate();
    ASSERT_TRUE(program.waitForFinished(60'000));
    EXPECT_TRUE(program.exitStatus() == QProcess::NormalExit && program.exitCode() == 0);

    // No small letter may stand between the phrase and the position, so the 14 has to belong to
    // this phrase and not to a later one.
    EXPECT_THAT(textOf(post.mails(), "Zarazi"), ContainsRegex("green tea[^a-z]* 14 "));
    EXPECT_THAT(textOf(post.mails(), "Radovoz"), HasSubstr("Broken links 1"));
    EXPECT_NE(platform::Registry::value(zqBase::RegEmergencyKey(), "Dirty").toString(), "true");
}

// "Run Sorvane when I log in", and a log-out before the question about missed tasks is answered.
TEST_F(MainRoad, EndsInOrderWhileAHiddenStartAsks)
{
    schedule("Radovoz", project());
    setConfig("show_expired", 1);
    const auto kept = core::Storage()->Section("KERNEL");
    kept->Write("Last Session", "Radovoz=700");
    close();

    QProcess host;
    host.setProcessChannelMode(QProcess::ForwardedChannels);
    host.start(QCoreApplication::applicationDirPath() + "/zqVaxoKrnl", {"-mi", "-hidetotray"});
    // Linux lists the caught signals as a hexadecimal mask in which signal n is bit n - 1. SIGTERM
    // is 15, so bit 14 is tested, 0x4000. Before the handler is in place, terminate() would simply
    // kill the process. While nothing can be read the mask is 0 and the wait goes on.
    const auto awaitsSignals = [&] {
        static const QRegularExpression caught("SigCgt:\\s*(\\w+)");
        const QString status = QString::fromLatin1(platform::readFile(QString("/proc/%1/status").arg(host.processId())));
        return caught.match(status).captured(1).toULongLong(nullptr, 16) >> (SIGTERM - 1) & 1;
    };
    EXPECT_TRUE(QTest::qWaitFor(awaitsSignals, 60'000));
    QTest::qWait(1000); // the question opens
    host.terminate();
    ASSERT_TRUE(host.waitForFinished(60'000));
    EXPECT_TRUE(host.exitStatus() == QProcess::NormalExit && host.exitCode() == 0) << host.exitCode();
    EXPECT_NE(platform::Registry::value(zqBase::RegEmergencyKey(), "Dirty").toString(), "true");
    EXPECT_EQ(kept->Read("Last Session").toString(), "Radovoz=700") << "the next start still offers these tools";
}

// The signal comes as early as can be observed: right after the host has set its Dirty mark. It
// must still end normally and take the mark back.
TEST_F(MainRoad, EndsInOrderWhileItStarts)
{
    close();
    const auto isDirty = [] { return platform::Registry::value(zqBase::RegEmergencyKey(), "Dirty").toString() == "true"; };
    QProcess host;
    host.setProcessChannelMode(QProcess::ForwardedChannels);
    host.start(QCoreApplication::applicationDirPath() + "/zqVaxoKrnl", {"-mi"});
    // waitForFinished(1) is both the pause between two looks and the check that the host hasn't
    // ended before setting the mark.
    while (!isDirty())
        ASSERT_FALSE(host.waitForFinished(1));
    host.terminate();
    ASSERT_TRUE(host.waitForFinished(60'000));
    EXPECT_TRUE(host.exitStatus() == QProcess::NormalExit && host.exitCode() == 0) << host.exitCode();
    EXPECT_FALSE(isDirty());
}
