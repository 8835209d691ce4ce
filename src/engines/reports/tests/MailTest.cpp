/*
 * Checks how reports are turned into mails: their number, file names and subjects, and what
 * happens when sending fails or is cancelled. While a Post lives, its Manager is registered as
 * jxEMail, so the code under test gets Mail objects that note each mail in Post::sent. The fields
 * of Post decide how the next Send or dialog behaves. Typed subjects are remembered in the storage
 * from one mail to the next, so the steps inside a test depend on their order.
 */
#include "NewProject.h"
#include "definitions.h"
#include "errors.h"
#include "framework/contracts/EMail.h"
#include "framework/contracts/EmailAccounts.h"
#include "framework/contracts/Renderers.h"
#include "jxFactory/Data.h"
#include "online/Edition.h"
#include "platform/system/Files.h"
#include "print.h"
#include "zqEmail/ExportMail.h"
#include "zqVaxoUtils/uStorage.h"
#include <QApplication>
#include <QMessageBox>
#include <QPushButton>
#include <QTemporaryDir>
#include <QTimer>
#include <future>
#include <gmock/gmock.h>

using namespace jxReport;
using namespace testing_reports;
using testing::HasSubstr;

namespace {

struct Sent
{
    // Names and full paths are kept apart, because the files may be deleted once they are sent,
    // and a test wants to check just that.
    QStringList files, paths;
    QByteArray text; // of all of them
    // Keyed without the email:: prefix, so the receiver is found under to.
    QMap<QString, QVariant> params;
};

// The mail manager: notes what would be sent.
struct Post
{
    QList<Sent> sent;
    // Stands for the user: it may change the parameters, and false means that the dialog was
    // closed without sending.
    std::function<bool(core::InamedValues &)> dialog = [](core::InamedValues &) { return true; };
    // The format passed on when the dialog itself has to ask for the files.
    Guid chosen = IreportRendererMHT::iid;
    QString refused; // the subject of a mail that the server doesn't take
    bool hangsUp = false; // it takes no other then either
    int isAway = 0; // so many times: there is no connection
    bool cancels = false; // the user does, before the server has answered

    // Defined further down, because it creates a Manager, which is declared only after this
    // struct.
    Post();
    // The Manager holds a reference to this object, so it must not stay registered any longer.
    ~Post() { core::Core()->Register("jxEMail", {}); }
};

// Keeps a reference to the Post and reads its fields at each Send, so a test can change the
// behaviour between two mails.
class Mail : public Object<jxEMail::IjxEMail>
{
public:
    explicit Mail(Post &post) : m_post(post) {}
    Ref<core::InamedValues> GetParams() override { return m_params; }
    void AddAttachment(const QString &fileName) override
    {
        if (!m_files.contains(fileName))
            m_files << fileName;
    }
    void RemoveAttachment(const QString &fileName) override { m_files.removeAll(fileName); }
    bool Send(std::stop_token stop) override
    {
        // Clicks the button on the progress window just as a user would. This has to come before
        // the stop check below, which is what notices the click.
        for (const QWidget *window : m_post.cancels ? QApplication::allWidgets() : QWidgetList()) {
            if (window->objectName() == u"SplashForm")
                window->findChild<QPushButton *>()->click();
        }
        // Each failed attempt uses up one count. As this stands before the stop check, a mail that
        // was already stopped still reports the missing connection until the count is used up.
        if (m_post.isAway > 0 && m_post.isAway--)
            throw jxEMail::EEMailUnreached("no connection");
        if (stop.stop_requested())
            throw Abort();
        // The check for an empty subject matters because refused is empty by default; without it,
        // a mail that has no subject would be refused.
        if (const QString subject = m_params->GetValue("email::subject").toString(); !subject.isEmpty() && subject == m_post.refused) {
            // Two kinds of failure: a refusal concerns this mail alone, while the other error also
            // ends the sending of those that follow.
            if (m_post.hangsUp)
                throw jxEMail::EEMailSendException("busy");
            throw jxEMail::EEMailRefused("too large");
        }
        Sent mail;
        for (const QString &file : std::as_const(m_files)) {
            mail.files << QFileInfo(file).fileName();
            mail.paths << file;
            // The content is read now, since the sender removes its files afterwards.
            mail.text += platform::readFile(file);
        }
        // Seven characters are cut off, the length of email::.
        for (int i = 0; i < m_params->GetCount(); ++i)
            mail.params[m_params->GetName(i).mid(7)] = m_params->GetItem(i);
        m_post.sent << mail;
        return true;
    }
    bool ShowDialog(const Attachments &attachments) override
    {
        if (!m_post.dialog(*m_params))
            return false;
        // Files that were attached beforehand are enough; only without them is the callback asked
        // to make some.
        if (!m_files.isEmpty())
            return true;
        // The files are made on another thread while this one keeps handling events. Waiting with
        // get alone would block anything that the work hands over to the main thread. An exception
        // thrown there comes out of get below.
        auto files = std::async(std::launch::async, attachments, m_post.chosen);
        while (files.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready)
            QCoreApplication::processEvents();
        for (const QString &file : files.get())
            AddAttachment(file);
        return true;
    }
    bool OfferSettings() override { return true; }
    bool CheckSettings(bool) override { return true; }

private:
    Post &m_post;
    const Ref<core::InamedValues> m_params = core::manager<jxFactory::IjxDataFactory>("jxFactory")->NewNamedValues();
    QStringList m_files;
};

class Manager : public Object<jxEMail::IjxEMailManager>
{
public:
    explicit Manager(Post &post) : m_post(post) {}
    Ref<jxEMail::IjxEMail> NewEMail() override { return std::make_shared<Mail>(m_post); }
    Ref<jxEMail::IjxEMailStorage> CreateStorage(const QString &, int) override { return {}; }

private:
    Post &m_post;
};

Post::Post()
{
    core::Core()->Register("jxEMail", std::make_shared<Manager>(*this));
}

// Needs a definition called r to have been written before. The project number 7 shows up again at
// the end of the attachment names.
Ref<IjxReport> titled(const char *title)
{
    const auto report = newReport("r");
    report->GetData()->Params()->SetValue("report::fullname", title);
    report->GetData()->Params()->SetValue("report::plugin", "radovoz");
    report->GetData()->Params()->SetValue("project::localid", 7);
    return report;
}

struct ReportMessage : testing::Test
{
    // Runs once before the first test of this fixture; the subjects that users typed are read from
    // and written to this storage.
    static void SetUpTestSuite() { core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb")); }
};

} // namespace

TEST_F(ReportMessage, TakesSeveralReports)
{
    writeDefinitions({{"r", "<transform><script><!-- var title = 'Page' --></script></transform><render><html template='t.htm'/></render>"},
                      {"html/t.htm", "<html><body render_nodetext=': title'></body></html>"}});
    Post post;
    const auto message = core::manager<IreportManager>("jxReport")->CreateReportMessage();
    EXPECT_THROW(message->Send({}), Exception) << "without a report";
    message->Add(titled("Ссылки: a"));
    message->Add(titled("Ссылки: a"));
    message->Send({.to = "a@a.test", .subject = "S", .format = IreportRendererMHT::iid, .interactive = false});
    ASSERT_EQ(post.sent.size(), 1);
    // The colon and the blank each become an underscore. The second report has the same name, so
    // it gets _1 before the project number instead of overwriting the first file.
    EXPECT_EQ(post.sent[0].files, QStringList({"Ссылки__a_7.mht", "Ссылки__a_1_7.mht"}));
    EXPECT_EQ(post.sent[0].params["to"], "a@a.test");
    EXPECT_EQ(post.sent[0].params["body"], "Ссылки: a\nСсылки: a") << "without a text, it tells what is attached";
    EXPECT_EQ(post.sent[0].params["callerplugin"], "radovoz");
    EXPECT_EQ(post.sent[0].params["JXReport"], false) << "has no Excel form";
    EXPECT_FALSE(QFileInfo(post.sent[0].paths[0]).dir().exists()) << "sent, its files are gone";

    int asked = 0;
    // Both calls type the subject Mine, but the first returns false, so of two mails only the
    // second goes out.
    post.dialog = [&](core::InamedValues &params) {
        params.SetValue("email::subject", "Mine");
        return ++asked != 1;
    };
    // MSG makes one mail for each report, whereas MHT above put both into a single one.
    message->Send({.subject = "S", .format = IreportRendererMSG::iid});
    EXPECT_EQ(asked, 2) << "a mail each";
    ASSERT_EQ(post.sent.size(), 2);
    EXPECT_EQ(post.sent[1].files.size(), 1);
    EXPECT_EQ(post.sent[1].params["Embedded"], true);
    message->Send({.subject = "S"});
    ASSERT_EQ(post.sent.size(), 3);
    EXPECT_EQ(post.sent[2].files.size(), 2) << "in the format that the dialog asks for";

    // Nobody can type a subject here, so the remembered one must not replace the given one.
    titled("T")->Mail({.subject = "S", .format = IreportRendererMHT::iid, .interactive = false});
    EXPECT_EQ(post.sent.last().params["subject"], "S") << "a scheduled letter has its own";
    post.dialog = [](core::InamedValues &) { return true; };
    // The dialog changes nothing now, so Mine can come only from memory. It was typed for other
    // reports that were offered with the subject S, so the offered subject is the key; Other has
    // no entry and stays.
    titled("T")->Mail({.subject = "S", .format = IreportRendererMHT::iid});
    EXPECT_EQ(post.sent.last().params["subject"], "Mine") << "remembered";
    titled("T")->Mail({.subject = "Other", .format = IreportRendererMHT::iid});
    EXPECT_EQ(post.sent.last().params["subject"], "Other");

    // Sending doesn't empty the message: the two earlier reports are still in it, and this is the
    // third.
    message->Add(titled("Anchors"));
    message->Send({.format = IreportRendererMSG::iid, .interactive = false});
    // takeLast goes backwards, so the report added last is checked first.
    EXPECT_EQ(post.sent.takeLast().params["subject"], "Anchors") << "without a subject, each has its report's name";
    EXPECT_EQ(post.sent.takeLast().params["subject"], "Ссылки: a");

    const auto project = newProject();
    const auto ofProject = titled("Anchors");
    ofProject->GetData()->Params()->SetValue("project::localid", project->GetId());
    ofProject->Mail({.format = IreportRendererMHT::iid, .interactive = false});
    // Without a dialog the site's name is added to the subject. In the dialog below it is left
    // out, which keeps the subject usable as a key.
    EXPECT_EQ(post.sent.last().params["subject"], QString("Anchors - shop%1.test").arg(project->GetId()));
    ofProject->Mail({.format = IreportRendererMHT::iid});
    EXPECT_EQ(post.sent.last().params["subject"], "Anchors") << "by which what was typed comes back";

    post.sent.clear();
    post.refused = "Ссылки: a";
    try {
        // Three mails are tried: two are refused and Anchors goes through. The error is thrown
        // only after the last one and has a line for each refusal.
        message->Send({.format = IreportRendererMSG::iid, .interactive = false});
        ADD_FAILURE() << "tells nothing of the refused ones";
    } catch (const jxEMail::EEMailPartlySent &error) {
        EXPECT_EQ(error.text(), "Ссылки: a: too large\nСсылки: a: too large");
    }
    ASSERT_EQ(post.sent.size(), 1) << "a refused mail keeps back no other";
    EXPECT_EQ(post.sent[0].params["subject"], "Anchors");

    // Now the first mail meets the other kind of failure, so the remaining three are not tried and
    // are listed by name, including the second one with the same title.
    post.hangsUp = true;
    message->Add(titled("Links"));
    try {
        message->Send({.format = IreportRendererMSG::iid, .interactive = false});
        ADD_FAILURE() << "tells nothing of those that weren't tried";
    } catch (const jxEMail::EEMailSendException &error) {
        EXPECT_EQ(error.text(), "Ссылки: a: busy\nNot sent either: Ссылки: a, Anchors, Links");
    }
}

TEST_F(ReportMessage, WaitsForAConnection)
{
    writeDefinitions({{"r", "<render><html template='t.htm'/></render>"}, {"html/t.htm", "<html/>"}});
    Post post;
    // The first attempt fails and a repeated one succeeds, without the caller noticing.
    post.isAway = 1;
    titled("T")->Mail({.format = IreportRendererMHT::iid, .interactive = false});
    EXPECT_EQ(post.sent.size(), 1);
    std::stop_source over; // so it waits for no time
    over.request_stop();
    // The order counts, as a failure is remembered for its account. With isAway at 2, a third
    // attempt would get past the count and meet the stop. Account 2 gets that far, but account 1,
    // which failed in the case before, gives up earlier with the connection error.
    const struct { const char *what; int account, isAway; std::string end; } cases[] = {
        {"in vain", 1, 3, "no connection"}, {"no long pause again", 1, 2, "no connection"}, {"but for another account", 2, 2, "Sending was stopped."}};
    for (const auto &c : cases) {
        // Set anew each time, because a case may end before it has used up its count.
        post.isAway = c.isAway;
        const IjxReport::Letter letter{.account = c.account, .format = IreportRendererMHT::iid, .interactive = false, .stop = over.get_token()};
        EXPECT_EQ(errorOf([&] { titled("T")->Mail(letter); }).toStdString(), c.end) << c.what;
    }
}

TEST_F(ReportMessage, CanBeCancelledWhileTheServerIsSilent)
{
    writeDefinitions({{"r", "<render><html template='t.htm'/></render>"}, {"html/t.htm", "<html/>"}});
    Post post;
    post.cancels = true;
    // Both ways of sending, a report's own and that of a finished page, have to pass the click on
    // as Abort instead of returning normally.
    EXPECT_THROW(titled("T")->Mail({.subject = "S"}), Abort);
    EXPECT_THROW(zqEmail::SendReport({.Name = "T", .Html = "<p>T</p>"}, "radovoz"), Abort);
    EXPECT_TRUE(post.sent.isEmpty());
}

TEST_F(ReportMessage, NeedsTheMailManager)
{
    writeDefinitions({{"r", "<render><html template='t.htm'/></render>"}, {"html/t.htm", "<html/>"}});
    // Something is registered under the right name, but it doesn't offer the mail manager's
    // interface; this must give a readable error.
    core::Core()->Register("jxEMail", std::make_shared<Object<IInterface>>());
    try {
        titled("T")->Mail({.format = IreportRendererMHT::iid, .interactive = false});
        FAIL();
    } catch (const Exception &error) {
        EXPECT_EQ(error.text(), "Unable to create an email.");
    }
    core::Core()->Register("jxEMail", {});
}

TEST(ToolsMail, HasThePageWithItsPictures)
{
    const QTemporaryDir folder;
    // The address in the page is percent-encoded, so c%25.png means the file c%.png, which has to
    // be found by its decoded name.
    platform::writeFile(folder.filePath("page.htm"), "<html><body><img sorvaneid=1 src='c%25.png'></body></html>");
    platform::writeFile(folder.filePath("c%.png"), "picture");
    Post post;
    const zqExport::TReportPage page{.FileName = folder.filePath("page.htm"), .Name = "Links: a", .Project = 7};
    ASSERT_TRUE(zqEmail::SendReport(page, "radovoz"));
    // Here only the colon is replaced and the blank stays, unlike in the attachment names of
    // report messages.
    EXPECT_EQ(post.sent[0].files, QStringList("Links_ a.mht"));
    EXPECT_EQ(post.sent[0].params["projectid"], "7");
    EXPECT_EQ(post.sent[0].params["subject"], "Links: a");
    // The percent sign, character 25 in hexadecimal, becomes x25.
    EXPECT_THAT(post.sent[0].text.toStdString(), HasSubstr("Content-ID: <cx25_0.png>"));
    EXPECT_THAT(post.sent[0].text.toStdString(), HasSubstr(QByteArray("picture").toBase64().toStdString()));
    // Closing the dialog gives false and no exception, in contrast to cancelling while the mail is
    // under way.
    post.dialog = [](core::InamedValues &) { return false; };
    EXPECT_FALSE(zqEmail::SendReport(page, "radovoz"));
    EXPECT_FALSE(zqEmail::SendReport({.FileName = folder.filePath("none.htm")}, "radovoz"));
    EXPECT_EQ(post.sent.size(), 1);
}

TEST(ToolsMail, RemembersTheUsersSubjectForTheSameReport)
{
    Post post;
    const auto subjectOf = [&](const QString &report) {
        EXPECT_TRUE(zqEmail::SendReport({.Name = report, .Project = 7, .Html = "<p>T</p>"}, "radovoz"));
        return post.sent.last().params["subject"].toString();
    };
    // The comma operator sets the subject and then returns true, so the mail is sent.
    post.dialog = [](core::InamedValues &mail) { return mail.SetValue("email::subject", "Links in May"), true; };
    EXPECT_EQ(subjectOf("Links"), "Links in May");
    // From here on the user types nothing, so the subject comes from memory for Links, and
    // Rankings has only its own name.
    post.dialog = [](core::InamedValues &) { return true; };
    EXPECT_EQ(subjectOf("Links"), "Links in May");
    EXPECT_EQ(subjectOf("Rankings"), "Rankings");
}

TEST_F(ReportMessage, IsCalledAsItsReadersCallIt)
{
    writeDefinitions({{"r", "<transform/><render><html template='t.htm'/></render>"}, {"html/t.htm", "<html/>"}});
    const QString folder = platform::programFolder() + "/Locale/de/LC_MESSAGES"; // whose only text is that of "Links"
    QDir().mkpath(folder);
    // The length is given because the text contains a zero byte: 5 letters, the zero, 8 letters
    // and the closing zero make 15.
    platform::writeFile(folder + "/report.mo", QByteArray::fromHex("de12049500000000010000001c000000240000000000000000000000050000002c0000000800000032000000")
                                                   + QByteArray("Links\0Verweise", 15));
    Post post;
    const auto report = titled("Links");
    report->GetData()->Params()->SetValue("report::localize", true);
    report->GetData()->Params()->SetValue("report::language", "de");
    report->Mail({.format = IreportRendererMHT::iid, .interactive = false});
    // Each case has its own project, so the memories don't mix. A remembered subject equal to the
    // English name counts as unchanged and gives way to Verweise, while a really typed one is
    // kept.
    for (const auto &[project, typed, expected] : {std::tuple(8, "Links", "Verweise"), {9, "Our links", "Our links"}}) {
        // Writes the memory directly: it is kept per project and plugin, under the report's
        // English name.
        zqVaxoUtils::TZQStorage().WriteVariant(project, "RememberLastSubjectradovoz", "Links", typed);
        report->GetData()->Params()->SetValue("project::localid", project);
        report->Mail({.format = IreportRendererMHT::iid});
        EXPECT_EQ(post.sent.last().params["subject"], expected) << "typed when it still had its English name: " << typed;
    }
    // Removed before the checks, so that no other test finds the translation.
    QDir(platform::programFolder() + "/Locale/de").removeRecursively();
    // value gives an empty entry if nothing was sent, so the check fails without reading past the
    // list.
    EXPECT_EQ(post.sent.value(0).params["subject"], "Verweise");
    EXPECT_EQ(post.sent.value(0).files, QStringList("Verweise_7.mht"));
}

TEST(ToolsMail, ErrorsGoToTheSupportFromTheDefaultAccount)
{
    Post post;
    const zqExport::TReportPage page{.Name = "Errors", .Html = "<p>404</p>"};
    int asked = 0;
    QTimer answer;
    // The question box is modal and blocks the call below, but its event loop still runs this
    // timer, which answers No. Only boxes actually found are counted.
    answer.callOnTimeout([&] {
        if (const auto question = qobject_cast<QMessageBox *>(QApplication::activeModalWidget()); question && ++asked)
            question->button(QMessageBox::No)->click();
    });
    answer.start(20);
    EXPECT_FALSE(zqEmail::SendError(page)) << "to nobody";
    // Now there is an address but no default account, so the user is asked once. The call before
    // had nobody to write to and returned without asking.
    const Edition edition("[Support]\nEmail=help@a.test");
    EXPECT_FALSE(zqEmail::SendError(page));
    EXPECT_EQ(asked, 1);

    const auto accounts = core::manager<jxEMailAccounts::IjxEmailAccountManager>("jxEMailAccounts");
    const auto account = accounts->NewAccount();
    accounts->SetDefault(account);
    // With a default account nothing is asked, so the count stays at 1.
    EXPECT_TRUE(zqEmail::SendError(page));
    EXPECT_EQ(asked, 1);
    ASSERT_EQ(post.sent.size(), 1);
    EXPECT_EQ(post.sent[0].files, QStringList("Errors.mht"));
    EXPECT_EQ(post.sent[0].params["account_id"], account->ID());
    EXPECT_EQ(post.sent[0].params["subject"], "Errors");
}
