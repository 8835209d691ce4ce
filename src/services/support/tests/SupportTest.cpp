/*
 * Tests support requests from the report to the finished mail, and the Support Center window from
 * opening to reopening. Requests go to a test online service or to local mail servers, whose
 * records show what was sent and how often. Modal dialogs block the call that opens them, so their
 * handlers are set up beforehand and run inside it. The search itself is also tested on two
 * questions in memory, without a window.
 */
#include "Coreforms/Plugformbase.h"
#include "MailServer.h"
#include "core/Coreinst.h"
#include "framework/contracts/EmailAccounts.h"
#include "modal.h"
#include "online/LoggedOn.h"
#include "online/Support.h"
#include "platform/database/Database.h"
#include "plugin.h"
#include "print.h"
#include "support/Questions.h"
#include "zqBase/Ulogout.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqSupport/AskHelpwing.h"
#include "zqSupport/SupportClasses.h"
#include "zqUtils/Gzip.h"
#include <QDesktopServices>
#include <QLineEdit>
#include <QListWidget>
#include <QMdiArea>
#include <QPlainTextEdit>
#include <QRandomGenerator>
#include <QRegularExpression>
#include <QTemporaryDir>
#include <QTest>
#include <QTextBrowser>
#include <gmock/gmock.h>
#include <zip.h>

using namespace zqSupport;
using testing::HasSubstr;

extern "C" Ref<core::IPluginExtension> CreatePluginForm(const Ref<core::IPluginHelper> &, const Ref<IInterface> &);

namespace {

// The files in the archives that a mail carries.
QMap<QString, QByteArray> unpacked(const QByteArray &mail)
{
    QMap<QString, QByteArray> files;
    // An empty line ends the headers of a mail part, and base64 that starts with these letters is
    // taken for a zip archive. The line breaks in the class let a match run over the wrapped
    // lines; fromBase64 skips them.
    for (const auto &part : QRegularExpression("\r\n\r\n(UEsD[\\w+/=\r\n]+)").globalMatch(QString::fromLatin1(mail))) {
        const QByteArray archive = QByteArray::fromBase64(part.captured(1).toLatin1());
        // The 0 leaves the buffer with the caller, so archive must outlive zip.
        zip_t *const zip = zip_open_from_source(zip_source_buffer_create(archive.data(), zip_uint64_t(archive.size()), 0, nullptr), ZIP_RDONLY, nullptr);
        zip_stat_t file;
        // An archive that does not open gives a null zip and no files; otherwise the first index
        // past the last entry ends the loop.
        for (zip_uint64_t i = 0; zip && zip_stat_index(zip, i, 0, &file) == 0; ++i) {
            QByteArray &bytes = files[QString::fromUtf8(file.name)] = QByteArray(qsizetype(file.size), 0);
            zip_file_t *const open = zip_fopen_index(zip, file.index, 0);
            zip_fread(open, bytes.data(), file.size);
            zip_fclose(open);
        }
        zip_discard(zip);
    }
    return files;
}

TReportInfoRec letter(const sendmgr::TRequest &request = {.text = "Help"})
{
    // The name brings a line break and a header line of its own, besides letters outside ASCII.
    // The first test checks that no such header reaches the mail.
    TReportInfoRec report(request);
    report.FromName = "Анна\r\nBcc: spy@c.test";
    report.FromEMail = "anna@a.test";
    return report;
}

// An empty result means that the report was sent, so one comparison tells success from failure and
// shows the reason.
QString failureOf(const TReportInfoRec &report)
{
    try {
        SendReport(report, {}, [](const QString &) {});
        return {};
    } catch (const Exception &error) {
        return error.text();
    }
}

// Fills the three fields without which Send stays disabled.
void type(QDialog &dialog, const QString &address)
{
    control<QLineEdit>(dialog, "edMyName").setText("Anna");
    control<QLineEdit>(dialog, "edEmailAnswer").setText(address);
    control<QPlainTextEdit>(dialog, "memBody").setPlainText("It does not work.");
}

} // namespace

TEST(Requests, TravelInChunksWithLogsAndFilesPacked)
{
    LoggedOn service;
    QByteArray mail;
    addSupportCommands(service, [&](const QByteArray &packed) { mail = zqUtils::Gunzip(packed, 1 << 24); });
    zqBase::CreateReport("It broke.");
    const QTemporaryDir one, other;
    // Random bytes hardly shrink when packed, so the mail needs several chunks. The fixed seed
    // gives the same bytes, and so the same count, on each run.
    QByteArray noise(250'000, 0);
    QRandomGenerator(1).generate(reinterpret_cast<quint32 *>(noise.data()), reinterpret_cast<quint32 *>(noise.data() + noise.size()));
    platform::writeFile(one.filePath("снимок.png"), noise);
    platform::writeFile(other.filePath("снимок.png"), "second");

    TReportInfoRec report = letter({sendmgr::ProblemsReport, sendmgr::AllLogs, sendmgr::CompressAttach, "Help"});
    report.Subject = "A & B";
    // The first file is listed twice and must travel once; the second has the same name in another
    // folder and must come out with 2_ before it.
    report.Attachments += {one.filePath("снимок.png"), other.filePath("снимок.png"), one.filePath("снимок.png")};
    // Two replies with this status make the sender repeat itself, so four chunks take six
    // requests.
    service.next("supReport", {.status = 44, .times = 2});
    ASSERT_EQ(failureOf(report), "");

    const auto requests = service.requests("supReport");
    EXPECT_EQ(requests.last()["CHUNKS"], "4");
    EXPECT_EQ(requests.size(), 6);
    EXPECT_EQ(requests.last()["sub_req"], "A & B");
    const auto files = unpacked(mail);
    EXPECT_EQ(files.keys(), (QStringList{"2_снимок.png", "exceptions.log", "снимок.png"}));
    // A failing EXPECT_EQ would print both arrays of 250,000 bytes.
    EXPECT_TRUE(files["снимок.png"] == noise);
    EXPECT_FALSE(mail.contains("\nBcc:"));
    EXPECT_THAT(mail.left(1000).toStdString(), testing::ContainsRegex("X-Mailer: Sorvane [0-9.]* .Support Center"));
}

TEST(Requests, EndAfterThreeRefusalsOrALock)
{
    LoggedOn service;
    // Each try is answered with an error, so the count below is the number of tries before the
    // sender gives up.
    service.on("supReport", [](const OnlineRequest &, OnlineReply &reply) { reply.add("CHUNK_STATUS", "ERROR"); });
    EXPECT_THAT(failureOf(letter()).toStdString(), HasSubstr("refused"));
    EXPECT_EQ(service.requests("supReport").size(), 3);

    TReportInfoRec lacking = letter();
    lacking.Attachments += "/no/such/file";
    EXPECT_THAT(failureOf(lacking).toStdString(), HasSubstr("/no/such/file"));

    service.next("supReport", {.status = 55});
    EXPECT_THAT(failureOf(letter()).toStdString(), HasSubstr("try again later"));
    // Three from the first letter, none from the one whose attachment is missing, and a single one
    // now: a lock is not tried again.
    EXPECT_EQ(service.requests("supReport").size(), 4);
}

TEST(Requests, GoByMailWithoutAServiceAndKeepTheTextAfterAFailure)
{
    EXPECT_FALSE(CanSend());
    const Edition edition("[Support]\nEmail=help@maker.test\n");
    ASSERT_TRUE(CanSend());
    // Both servers run throughout; the account is pointed at one or the other by its port, even
    // while the dialog is open.
    const MailServer refusing({.refuses = "help@maker.test"}), taking;
    const auto accounts = core::manager<jxEMailAccounts::IjxEmailAccountManager>("jxEMailAccounts");
    const auto account = accounts->NewAccount();
    accounts->SetDefault(account);
    const auto use = [&](const MailServer &server) {
        jxEMailAccounts::EmailAccount values;
        values.Address = "me@agency.test";
        values.Server = "127.0.0.1";
        values.Port = server.port();
        account->Set(values);
    };
    use(refusing);
    inDialog("Sorvane Support Center :: Support request", [&](QDialog &dialog) {
        // A wrong address has to be caught in the dialog, before a single command reaches the
        // server.
        type(dialog, "no address");
        press(dialog, QDialogButtonBox::Ok);
        EXPECT_TRUE(refusing.commands().isEmpty());
        type(dialog, "anna@a.test");
        // Send is disabled during the transfer, and a disabled button passes its focus on.
        // Starting from here shows whether it ends up on the text.
        dialog.findChild<QDialogButtonBox *>()->button(QDialogButtonBox::Ok)->setFocus();
        press(dialog, QDialogButtonBox::Ok);
        EXPECT_TRUE(control(dialog, "lblFailure").isVisible());
        EXPECT_EQ(dialog.focusWidget(), &control(dialog, "memBody")) << "not Cancel";
        // The dialog is still open with its text, so the second press sends the same letter by the
        // other server.
        use(taking);
        press(dialog, QDialogButtonBox::Ok);
        // Set up now, because the message comes once this dialog has closed but before AskHelpwing
        // returns.
        answer("Sorvane Support Center", QDialogButtonBox::Ok);
    });
    AskHelpwing({});
    ASSERT_EQ(taking.mails().size(), 1);
    EXPECT_EQ(taking.mails()[0].recipients, QByteArrayList{"help@maker.test"});
    EXPECT_THAT(taking.mails()[0].text.toStdString(), testing::ContainsRegex("Reply-To: .*anna@a.test"));

    zqBase::CreateReport("It broke.");
    QTextBrowser desktop;
    // File addresses now go to the text browser, whose source tells afterwards which file was
    // opened.
    QDesktopServices::setUrlHandler("file", &desktop, "setSource");
    inDialog("Sorvane Support Center :: Problems report", [&](QDialog &dialog) {
        type(dialog, "anna@a.test");
        auto &files = control<QListWidget>(dialog, "lvAttachedFiles");
        files.setFocus();
        files.setCurrentRow(0);
        QTest::keyClick(&files, Qt::Key_Return);
        // Typed key by key, since setPlainText leaves the document unmodified and closing asks
        // only about a modified one.
        QTest::keyClicks(&control(dialog, "memBody"), "Each time");
        answer("Confirmation", QDialogButtonBox::No);
        dialog.reject();
        EXPECT_TRUE(dialog.isVisible()) << "with what was typed";
        answer("Confirmation", QDialogButtonBox::Yes);
        dialog.reject();
    });
    AskHelpwing({sendmgr::ProblemsReport, sendmgr::AllLogs});
    QDesktopServices::unsetUrlHandler("file");
    EXPECT_TRUE(desktop.source().path().endsWith(".log")) << "Enter opens the file";
    std::stop_source cancelled;
    // The stop is asked for from within the progress call, just as the transfer begins, and has to
    // come out as Abort.
    EXPECT_THROW(SendReport(letter(), cancelled.get_token(), [&](const QString &text) { text.startsWith("Transferring") && cancelled.request_stop(); }), Abort);
    EXPECT_EQ(taking.mails().size(), 1) << "and sends nothing";
    account->Delete();
}

TEST(SupportCenter, SearchesQuestionsAndAnswers)
{
    support::TSupportDM data;
    data.Questions = {{1, 1, 1, "Green tea?", "<p>Brew it <b>for two</b>\nminutes.</p>"}, {1, 1, 2, "Black tea, green cup?", "<p>Four.</p>"}};
    // In "black GREEN" the first word finds 2 before the second finds 1. In the case with "two
    // minutes" and cup, the questions are searched first and give 2 by cup; the answers then add
    // 1, where a tag and a line break stand between the two words. The last case finds nothing, as
    // tags are not text.
    const struct
    {
        support::TSearch search;
        QList<int> hits;
    } cases[] = {{{"black GREEN"}, {2, 1}},
                 {{.Text = "green", .CaseSensitive = true}, {2}},
                 {{.Text = "green tea", .ExactPhrase = true}, {1}},
                 {{"\"green cup\""}, {2}},
                 {{"minutes"}, {}},
                 {{.Text = "\"two minutes\" cup", .InAnswers = true}, {2, 1}},
                 {{.Text = "<b>", .InAnswers = true}, {}}};
    for (const auto &c : cases)
        EXPECT_EQ(data.Search(c.search), c.hits) << c.search.Text.toStdString();
}

TEST(SupportCenter, ShowsFindsAndRemembersAnswers)
{
    QMdiArea area;
    Coreforms::SetWindowArea(&area);
    area.show();
    {
        platform::Database answers = platform::openDatabase("Support.dll");
        platform::execute(answers, "INSERT INTO FILES (ARTICLE_ID, NAME, DATA) SELECT ID, '../of-a-stranger', 'x' FROM ARTICLES");
    }
    const auto open = [] { return query<core::IPluginForm>(CreatePluginForm(std::make_shared<TestPlugin>("Support"), {}))->GetWindow(); };
    QWidget *window = open();
    // It reads window anew at each call, so it also serves the second window opened below.
    const auto shown = [&] { return dynamic_cast<zqHtmlPreview::HtmlView &>(control(*window, "HTMLViewer")).html(); };
    const QString first = shown();
    EXPECT_THAT(first.toStdString(), HasSubstr("<h1>"));
    EXPECT_FALSE(window->findChild<QPushButton *>("btnBug")) << "there is nobody to write to";
    inDialog("Print Preview", [](QDialog &dialog) { dialog.reject(); });
    control<QAbstractButton>(*window, "btnPreview").click();
    EXPECT_FALSE(QFile::remove(QDir::tempPath() + "/of-a-stranger")) << "only into the folder for this paper";

    // The click below returns only when the search dialog has closed; the timer fires in the event
    // loop that runs meanwhile.
    QTimer::singleShot(0, [&] {
        auto &dialog = *area.findChild<QDialog *>();
        control<QLineEdit>(dialog, "edText").setText("\"configuration script\"");
        press(dialog, QDialogButtonBox::Ok);
    });
    control<QPushButton>(*window, "btnSearch").click();
    const QString found = shown();
    EXPECT_THAT(found.toStdString(), testing::ContainsRegex("<h1>[^<]*proxy")) << "though its question lacks the words";
    QString forHost;
    const core::Subscription links("ui.notify.forms", [&](const auto &sender, int, const QVariant &link) {
        if (query<core::IHostLinkWindow>(sender))
            forHost = link.toString();
    });
    QWidget &page = control(*window, "HTMLViewer");
    // Tab moves to the first link of the page and Return follows it. The message may arrive later,
    // hence the wait.
    QTest::keyClick(&page, Qt::Key_Tab);
    QTest::keyClick(&page, Qt::Key_Return);
    EXPECT_TRUE(QTest::qWaitFor([&] { return forHost == u"settings://General/Proxy"; }));
    control<QAbstractButton>(*window, "btnPrevious").click();
    EXPECT_EQ(shown(), first);
    control<QAbstractButton>(*window, "btnLast").click();
    EXPECT_FALSE(control(*window, "btnNext").isEnabled());

    window->parentWidget()->close();
    // The closed form is deleted by a posted event, and no event loop runs here to deliver it.
    // Without this the old form could still be there when the next one is opened.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    window = open();
    // Last had moved back to the found answer, so the new window must start there and not at the
    // first question.
    EXPECT_EQ(shown(), found);
    window->parentWidget()->close();
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
}
