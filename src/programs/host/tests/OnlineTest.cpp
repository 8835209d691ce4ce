/*
 * Runs the host window against the fixture's service and checks the commands sent, the rows
 * stored, the log and the windows. A test prepares the service's data, calls start(), announces a
 * change or opens a dialog and compares the results. A modal dialog blocks the command that opens
 * it, so its handler is registered with inDialog() or answer() beforehand. The upload tests add a
 * wizard and an exporter that can fail; those after them cover updates. The tests share registry,
 * core and files, which is why some put things back at their end.
 */
#include "Coreforms/DSAMsg.h"
#include "KnowledgeUpdate.h"
#include "Logbookmgr/Statistic.h"
#include "Patchcommon/Installing.h"
#include "OnlineHost.h"
#include "Posiexport/ProjectExport.h"
#include "framework/contracts/Host.h"
#include "framework/contracts/Monitoring.h"
#include "online/Upload.h"
#include "platform/system/Remember.h"
#include "print.h"
#include "shoot.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkins/uSkinManager.h"
#include "zqUtils/Gzip.h"
#include "zqVaxoKrnl/online/OnlineSession.h"
#include "zqVaxoKrnl/updates/ProgramUpdate.h"
#include "zqVaxoKrnl/online/ServerSites.h"
#include "zqVaxoKrnl/projects/ProjectCommands.h"
#include "zqVaxoKrnl/projects/SitesOffline.h"
#include "zqVaxoKrnl/online/Synchronizing.h"
#include "zqVaxoKrnl/window/TaskBar.h"
#include "zqVaxoUtils/uStorage.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QCheckBox>
#include <QLabel>
#include <QLineEdit>
#include <QTest>
#include <QTreeWidget>
#include <future>
#include <gmock/gmock.h>

using namespace zqVaxoKrnl;
using namespace std::chrono_literals;
using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty;

namespace {

// The emptied user makes the host ask. Cancelling sends no request; then the name ann keeps the
// dialog open, the wrong password brings a second dialog with the refusal, and the right one is
// accepted. Hence two open commands.
TEST_F(Online, AsksForThePasswordUntilItIsRight)
{
    ChangeUser([](Hubcfg::TUserInfo &user) { user = {}; });
    start(false);
    answer("Log On", QDialogButtonBox::Cancel);
    form->RunCommand("acLogin");
    EXPECT_EQ(service.commands(), "");

    inDialog("Log On", [&](QDialog &dialog) {
        type(dialog, "edUsername", "ann");
        type(dialog, "edPassword", "wr ong&");
        EXPECT_EQ(control<QLineEdit>(dialog, "edPassword").text(), "wrong");
        press(dialog, QDialogButtonBox::Ok);
        EXPECT_TRUE(dialog.isVisible());
        type(dialog, "edUsername", service.user);
        press(dialog, QDialogButtonBox::Ok);
        inDialog("Log On", [&](QDialog &again) {
            EXPECT_TRUE(control(again, "stRefused").isVisible());
            control<QLineEdit>(again, "edPassword").selectAll();
            control<QLineEdit>(again, "edPassword").insert(service.password + ' '); // as copied from a mail
            // After this click the host keeps the password for the run but doesn't store it, as
            // the empty ReadUser().Password below shows.
            control<QCheckBox>(again, "chbAutoLogin").click();
            press(again, QDialogButtonBox::Ok);
        });
    });
    form->RunCommand("acLogin");
    EXPECT_EQ(service.commands(), "open open sites confirm");
    EXPECT_EQ(control(*form, "miConnection").toolTip(), "Connected to the Datacenter");
    EXPECT_EQ(platform::Registry::value(zqBase::RegUserKey(), "DefName").toString(), "Ann Müller");
    EXPECT_EQ(ReadUser().Password, "");

    // The session expires under a worker: the password of this run serves.
    service.endSession();
    service.forgetRequests();
    // soon() goes on serving this thread's events while the worker waits; a plain get() would stop
    // them and whatever part of the log-on needs this thread. The request is refused, the session
    // opened anew and the request repeated, hence unsupp open unsupp.
    auto worker = std::async(std::launch::async, [] { Sessionxml::Ask("unsupp"); });
    ASSERT_TRUE(soon([&] { return worker.wait_for(0s) == std::future_status::ready; }));
    worker.get();
    EXPECT_EQ(service.commands(), "unsupp open unsupp");

    form->RunCommand("acLogoff");
    EXPECT_THROW(Sessionxml::Ask("unsupp", {}, {.unattended = true}), Sessionxml::ESessionError) << "and no dialog";
}

// Its window is modal, as the Client Manager's: the log-on that they need would wait until it is closed.
TEST_F(Online, OffersNoSupportCenterWhileItLogsOn)
{
    start(false);
    const QAction *support = form->Command("acSupportCenter");
    ASSERT_TRUE(support && support->isEnabled());
    for (const int status : {0, 8}) { // the second is refused
        // The answer takes 500 ms and the timer looks after 200 ms, in the midst of the log-on.
        // wasEnabled starts as true, so the test also fails if the timer doesn't fire. attempt()
        // takes the exception of the refused round.
        service.next("open", {.status = status, .delay = 500ms});
        bool wasEnabled = true;
        QTimer::singleShot(200, form.get(), [&] { wasEnabled = support->isEnabled(); });
        platform::attempt([] { OnlineSession()->OpenServiceSession(); });
        EXPECT_FALSE(wasEnabled) << status;
        EXPECT_TRUE(support->isEnabled()) << status;
        form->RunCommand("acLogoff");
    }
}

// The end of the form sends close. A refusal with status 8 then clears the stored name and
// password; joined, they are empty just if both are.
TEST_F(Online, ForgetsARejectedAccountAndLogsOffAtTheEnd)
{
    start();
    form.reset();
    EXPECT_EQ(service.commands(), "close");
    start(false);
    service.next("open", {.status = 8, .message = "Closed"});
    EXPECT_THROW(OnlineSession()->OpenServiceSession(), Sessionxml::ESessionError);
    EXPECT_EQ(ReadUser().Name + ReadUser().Password, "");
}

// The notice comes with the answer to close. Acting on it would take a news request and with that
// a new session, so close has to stay the last command.
TEST_F(Online, StaysLoggedOffWhenANoticeComesWithThat)
{
    start();
    service.notify("news=1");
    form->RunCommand("acLogoff");
    EXPECT_EQ(service.commands(), "close");
}

// The first new address differs from the present one just in its capitals and leaves the dialog
// open. The second has an ampersand, and the password a plus and a percent sign, which must reach
// the service intact.
TEST_F(Online, ChangesTheAccount)
{
    start();
    inDialog("E-mail address change", [](QDialog &dialog) {
        type(dialog, "edNewEmail", "ANN@example.org");
        press(dialog, QDialogButtonBox::Ok);
        EXPECT_TRUE(dialog.isVisible());
        type(dialog, "edNewEmail", "a&b@example.org");
        press(dialog, QDialogButtonBox::Ok);
    });
    form->RunCommand("acChangeEmail");
    EXPECT_EQ(ReadUser().Name, "a&b@example.org");
    inDialog("Change password", [](QDialog &dialog) {
        // A look at the dialog opens each round, so it proves that the pair before was refused:
        // short twice, then two that differ in one capital. The third pair closes the dialog.
        for (const auto &[first, second] : {std::pair("short", "short"), {"Tea+100%", "tea+100%"}, {"Tea+100%", "Tea+100%"}}) {
            EXPECT_TRUE(dialog.isVisible());
            type(dialog, "edNewPass", first);
            type(dialog, "edNewPassCfm", second);
            press(dialog, QDialogButtonBox::Ok);
        }
    });
    form->RunCommand("acChangePass");
    EXPECT_EQ(service.password, "Tea+100%");
    EXPECT_EQ(ReadUser().Password, "");

    form->RunCommand("acLogoff");
    service.forgetRequests();
    inDialog("Log On", [&](QDialog &dialog) {
        answer("I forgot my password", QDialogButtonBox::Ok);
        control<QPushButton>(dialog, "lbForgot").click();
        EXPECT_TRUE(soon([&] { return service.commands() == "forgot"; }));
        dialog.reject();
    });
    form->RunCommand("acLogin");
    EXPECT_EQ(service.requests().value(0)["email"], "a&b@example.org");
}

// A sleep of 5 minutes becomes an interval of 5 * 60 * 1000 = 300000 ms. The service's text is
// escaped in the log, while the host's own line break stays. Started with 0, the timer ends the
// lock at once, and the next command opens a new session first.
TEST_F(Online, WaitsOutALock)
{
    start();
    service.next("confirm", {.status = 55, .message = "<b>Back soon", .sleep = 5});
    OnlineSession()->Send("confirm");
    EXPECT_THAT(log(), ElementsAre("This operation is not possible at the moment: <br>&lt;b&gt;Back soon"));
    auto &timer = control<QTimer>(*OnlineSession(), "TimerLock");
    EXPECT_EQ(timer.interval(), 300000);
    timer.start(0);
    ASSERT_TRUE(soon([&] { return !timer.isActive(); }));
    OnlineSession()->Send("confirm");
    EXPECT_EQ(service.commands(), "confirm open confirm");
}

// Project 5 matches the local one in spite of the capital T, so it is linked and not added, and
// the local description wins. Project 6 is new and gets its address without the scheme as
// description.
TEST_F(Online, KeepsProjectsInStep)
{
    const auto scrambled = [](const char *text) { return QString::fromLatin1(onlineXor(OnlineService::textKey, text).toHex()); };
    ApplySitesOffline({{"http://Tea.test/", "Mine"}}, 1);
    // Paths and masks come scrambled, in hex. The first entry of url_masks yields no row; the
    // second is stored with its rule, -1, and its index, 1, as position.
    projects->sites[5] = {{"site_url", "http://tea.test/"}, {"description", "Theirs"}, {"stat_action", "1"}, {"stat_user", "0"},
                          {"main_page", scrambled("/süd")}, {"url_masks", "0:00,-1:" + scrambled("*.gif")}, {"guest_password", "guest"},
                          {"stat_active_date", "46000"}};
    projects->sites[6] = {{"site_url", "http://new.test/"}, {"id_group", "99"}, {"Clients", "1"}};
    start();
    const QString all = "SELECT SRV_ID_SITE, URL, DESCRIPTION, STAT_ACTIVATED, CLIENTS FROM VIEWPROJECTS_DESC ORDER BY ID_SITE";
    const std::string both = "5|http://tea.test/|Mine|1|0;6|http://new.test/|new.test/|0|1";
    EXPECT_EQ(rows(all), both);
    EXPECT_EQ(rows("SELECT MASK, POS, RULE FROM URLMASKS"), "*.gif|1|-1");
    EXPECT_EQ(rows("SELECT MAIN_PAGE FROM SITES ORDER BY ID_SITE"), "/süd;");
    EXPECT_EQ(zqVaxoUtils::TZQStorage().ReadVariant(LinkedProject(5), "KERNEL/Pomvia", "stat_active_date").toInt(), 46000);
    const auto guest = QByteArray::fromStdString(rows("SELECT GUEST_PASS FROM SITES WHERE STAT_ACTIVATED = 1"));
    EXPECT_EQ(platform::unprotect(QByteArray::fromBase64(guest)).value_or(""), "guest");

    // A damaged answer has to change nothing: the last one deletes project 5 before it fails at
    // project 8, yet both rows are still there. So the list has to be applied as a whole or not at
    // all. Each failure writes one log line and sends no confirmation.
    const struct { const char *what; QByteArray body; } bad[] = {
        {"cut between lines", "RECC=2\nsync=yes\nid_site_1=7\nsite_url_1=http://x.test/"},
        {"no count", "RECC=many\nsync=yes"},
        {"fails halfway", "RECC=2\nid_site_1=5\ndeleted_1=1\nid_site_2=8\nsite_url_2=" + QByteArray(9000, 'x')},
    };
    for (const auto &c : bad) {
        service.next("sites", {.body = "SessionStatus=0\n" + c.body});
        announce("sites=5");
        EXPECT_EQ(log().size(), 1) << c.what;
        EXPECT_EQ(rows(all), both) << c.what;
    }
    EXPECT_THAT(service.requests("confirm"), IsEmpty());

    service.forgetRequests();
    projects->sites.remove(6);
    // The invoices notice is answered with unsupp, and sites is fetched and confirmed. The news
    // notice is still open at that time, so qq is 1.
    announce("invoices=1,news=1,sites=6");
    EXPECT_EQ(service.commands(), "nop unsupp sites confirm");
    EXPECT_EQ(service.requests("confirm")[0]["qq"], "1") << "the news wait";
    // A project that the service no longer lists loses its number and its count of clients but
    // stays in the database.
    EXPECT_EQ(rows(all), "5|http://tea.test/|Mine|1|0;|http://new.test/|new.test/|0|");

    projects->sites.clear();
    OnlineSession()->Send("sites");
    EXPECT_EQ(rows(all), "|http://tea.test/|Mine|0|;|http://new.test/|new.test/|0|");

    // State 4 stays as it is when a project is absent from the list, unlike state 1, which fell to
    // 0 above.
    platform::execute(ProjectsDatabase(), "UPDATE SITES SET STAT_ACTIVATED = 4 WHERE DESCRIPTION = 'Mine'");
    OnlineSession()->Send("sites");
    EXPECT_EQ(rows("SELECT STAT_ACTIVATED FROM SITES ORDER BY ID_SITE"), "4;0") << "the demo project, which the service doesn't list";
}

TEST_F(Online, FetchesPasswordsThatOnlyAnotherComputerCanRead)
{
    projects->sites[5] = {{"site_url", "http://tea.test/"}, {"guest_password", "guest"}};
    start();
    // A text that unprotect() can't open on this computer. LacksPasswords() notices it, and the
    // next start fetches the list again and stores a password that can be read.
    platform::execute(ProjectsDatabase(), "UPDATE SITES SET GUEST_PASS = 'AW9mIGFub3RoZXIga2V5'");
    EXPECT_TRUE(LacksPasswords());
    form.reset();
    start();
    const auto guest = QByteArray::fromStdString(rows("SELECT GUEST_PASS FROM SITES"));
    EXPECT_EQ(platform::unprotect(QByteArray::fromBase64(guest)).value_or(""), "guest");
    EXPECT_FALSE(LacksPasswords());
}

// Capitals in the host name don't tell projects apart, those in the path do. Two of the three
// projects find their local one and the third is added, so three rows come out and not one.
TEST_F(Online, TellsProjectsApartByCapitalsOfTheirPaths)
{
    ApplySitesOffline({{"http://tea.test/Shop/", "One"}, {"http://tea.test/shop/", "Two"}}, 1);
    for (const auto &[id, path] : {std::pair(5, "Shop"), {6, "shop"}, {7, "SHOP"}})
        projects->sites[id] = {{"site_url", QString("http://tea.test/%1/").arg(path)}};
    start();
    EXPECT_EQ(rows("SELECT SRV_ID_SITE, URL FROM VIEWPROJECTS_DESC ORDER BY ID_SITE"), "5|http://tea.test/Shop/;6|http://tea.test/shop/;7|http://tea.test/SHOP/");
}

// A project deleted just here must not return with the next list, though the service still has it.
// Three things bring it back: adding its address again, a client that shares it, and the notice
// d5, which says that the old project 5 is gone, so that the number now stands for a new one.
TEST_F(Online, KeepsDeletedProjectsAway)
{
    projects->sites[5] = {{"site_url", "http://tea.test/"}};
    start();
    const auto listed = [] {
        OnlineSession()->Send("sites");
        return rows("SELECT SRV_ID_SITE, CLIENTS FROM VIEWPROJECTS_DESC");
    };
    const auto deleteIt = [] { DeleteProjectLocal(LinkedProject(5)); };
    EXPECT_EQ(listed(), "5|0");
    deleteIt();
    EXPECT_EQ(listed(), "");
    ApplySitesOffline({{"http://tea.test/", {}}}, 1);
    EXPECT_EQ(listed(), "5|0") << "added again";
    deleteIt();
    projects->sites[5]["Clients"] = "1";
    EXPECT_EQ(listed(), "5|1") << "another computer shares its reports";
    projects->sites[5].remove("Clients");
    deleteIt();
    EXPECT_EQ(listed(), "");
    announce("sites=d5");
    EXPECT_EQ(listed(), "5|0") << "a new one of that number";
}

TEST_F(Online, EndsTrackingAndKeepsLinksThatOthersNeed)
{
    for (const int id : {5, 6})
        projects->sites[id] = {{"site_url", QString("http://%1.test/").arg(id)}, {"stat_action", "1"}};
    start();
    // Each site line holds a number and two flags. Both projects lose their tracking; 5, with a
    // last flag of 0, also loses its link, while 6 keeps it because of the 1. The checksum becomes
    // the stamp of the list.
    ResetTrackedSites(QStringList{"RECC=2", "site_1=5,0,0", "site_2=6,0,1", "s_sites_crc=9"});
    EXPECT_EQ(rows("SELECT SRV_ID_SITE, STAT_ACTIVATED FROM VIEWPROJECTS_DESC ORDER BY ID_SITE"), "|0;6|0");
    EXPECT_EQ(GetHistoryStamp("SITES"), "9");
}

TEST_F(Online, DeletesAProjectThereAndHereOnlyWhenTheUserDoes)
{
    for (const int id : {5, 6})
        projects->sites[id] = {{"site_url", QString("http://%1.test/").arg(id)}, {"stat_action", "1"}, {"stat_user", "7"}};
    start();
    inDialog("Project Manager", [&](QDialog &manager) {
        answer("Confirmation", QDialogButtonBox::Yes);
        form->RunCommand("acSiteDel");
        manager.reject();
    });
    form->RunCommand("acShowRes");
    EXPECT_EQ(service.commands(), "delete_res confirm");
    EXPECT_EQ(confirmed(), "sites d5");
    EXPECT_THAT(log(), IsEmpty());

    // Kept to log on again later. Without a password and with the dialog cancelled, the host can't
    // send the deletion of 6, so the notice d6 looks like a deletion made elsewhere: the project
    // stays, unlinked and with state 0, and the log tells of it.
    const Hubcfg::TUserInfo user = ReadUser();
    OnlineSession()->ForgetPassword();
    form->RunCommand("acLogoff");
    answer("Log On", QDialogButtonBox::Cancel);
    DeleteProjectOnServer(6); // which nobody hears of
    ChangeUser([&](Hubcfg::TUserInfo &stored) { stored = user; });
    form->RunCommand("acLogin");
    announce("sites=d6");
    EXPECT_EQ(confirmed(), "sites d6");
    EXPECT_EQ(rows("SELECT SRV_ID_SITE, URL, STAT_ACTIVATED FROM VIEWPROJECTS_DESC"), "|http://6.test/|0") << "with the results of years";
    EXPECT_THAT(log(), ElementsAre(HasSubstr("6.test/ has been deleted at the Datacenter")));
}

// The service moves project 5 to an address that a local project already has. So 5 keeps its old
// address until the user deletes the other; the next notice then moves it, with description and
// state intact.
TEST_F(Online, AMovedSitesNewProjectCanBeDeletedForTheOld)
{
    projects->sites[5] = {{"site_url", "http://old.test/"}, {"description", "Results"}, {"stat_action", "1"}, {"stat_user", "0"}};
    start();
    ApplySitesOffline({{"http://new.test/", "Made for the new address"}}, 1);
    projects->sites[5]["site_url"] = "http://new.test/";
    announce("sites=5");
    EXPECT_EQ(rows("SELECT SRV_ID_SITE, URL, STAT_ACTIVATED FROM VIEWPROJECTS_DESC ORDER BY ID_SITE"), "5|http://old.test/|1;|http://new.test/|0");
    inDialog("Project Manager", [&](QDialog &manager) {
        auto *sites = manager.findChild<QTreeWidget *>("grProjects");
        sites->setCurrentItem(sites->findItems("Made for", Qt::MatchStartsWith).value(0));
        answer("Confirmation", QDialogButtonBox::Yes);
        form->RunCommand("acSiteDel");
        manager.reject();
    });
    form->RunCommand("acShowRes");
    announce("sites=5");
    EXPECT_EQ(rows("SELECT SRV_ID_SITE, URL, DESCRIPTION, STAT_ACTIVATED FROM VIEWPROJECTS_DESC"), "5|http://new.test/|Results|1");
}

TEST_F(Online, StoresNewsAndShowsThem)
{
    start();
    service.next("news", {.wrongChecksums = true});
    announce("\"news=1,2\"");
    EXPECT_THAT(log(), ElementsAre(HasSubstr("Unable to retrieve news")));
    EXPECT_TRUE(control(*form, "miNewsReminder").isHidden());
    announce("\"news=1,2\"");
    EXPECT_THAT(log(), ElementsAre(HasSubstr("You've got 2 new message(s)")));
    EXPECT_EQ(confirmed(), "news 1,2");
    EXPECT_FALSE(control(*form, "miNewsReminder").isHidden());

    inDialog("News Flash", [](QDialog &dialog) {
        auto &list = control<QTreeWidget>(dialog, "Grid");
        // The newer message comes first. A step down shows the older one, and the timer, shortened
        // to 0, marks it as read: WASREAD is 1 for ID 1 and still 0 for ID 2.
        EXPECT_EQ(list.currentItem()->text(1), "<without subject>");
        QTest::keyClick(&list, Qt::Key_Down);
        EXPECT_EQ(static_cast<zqHtmlPreview::HtmlView &>(control(dialog, "WB")).html(), "<p>Größer</p>");
        control<QTimer>(dialog, "Timer").start(0);
        EXPECT_TRUE(soon([] { return rows("SELECT WASREAD FROM NEWS ORDER BY ID") == "1;0"; }));
        control<QAction>(dialog, "acPrior").trigger();
        inDialog("Confirmation", [](QDialog &question) { QTest::keyClick(&question, Qt::Key_Return); });
        control<QAction>(dialog, "acDeleteRecord").trigger();
        EXPECT_EQ(control<QTreeWidget>(dialog, "Grid").topLevelItemCount(), 2) << "Enter deletes nothing";
        answer("Confirmation", QDialogButtonBox::Ok);
        control<QAction>(dialog, "acDeleteRecord").trigger();
        press(dialog, QDialogButtonBox::Close);
    });
    form->RunCommand("acShowNews");
    // The posting date 2026.1.2.3.4.5 runs from year to second and is stored in ISO form. The
    // deleted message was the unread one, so the reminder goes too.
    EXPECT_EQ(rows("SELECT SUBJECT, POST_DATE FROM NEWS"), "Older|2026-01-02T03:04:05.000");
    EXPECT_TRUE(control(*form, "miNewsReminder").isHidden());
}

TEST_F(Online, KeepsOnlyAWholeListOfCountries)
{
    start();
    announce("get_countries=1");
    // This list carries a checksum that doesn't fit its data, so it is refused and the first one
    // stays in the storage.
    service.next("get_countries", {.body = "SessionStatus=0\ncountry_list=c\nData_Crc=1\n---BEGIN_c---xx---END_c---"});
    announce("get_countries=2");
    EXPECT_THAT(log(), ElementsAre(HasSubstr("cannot get Countries list")));
    EXPECT_EQ(zqVaxoUtils::TZQStorage().ReadStream("KERNEL", "Countries List").value_or(""), "de=Germany\nfr=France\n");
}

TEST_F(Online, HandsOverTheJournalsStatistics)
{
    // One object serves as source and as statistic. Compute() writes its arguments into the
    // result, the period in hex: uweek:4 arrives as 0x10000007 and 4, hence 10000007x4. The first
    // notice is confirmed without data being sent; the one with FORCE sends them.
    struct Journal : Object<Logbookmgr::IJournalStatisticSource, Logbookmgr::IJournalStatistic>
    {
        Ref<IJournalStatistic> NewStatistic() override { return self<IJournalStatistic>(); }
        QString Compute(int period, int count) override { return QString::number(period, 16) + u'x' + QString::number(count); }
        QString GetBreakPoint() const override { return "now,>>>"; }
        bool SetBreakPoint(const QString &text) override { return point = text, true; }
        QString point;
    };
    start();
    const auto journal = std::make_shared<Journal>();
    const auto real = core::Core()->Find("Logbookmgr");
    core::Core()->Register("Logbookmgr", query<IInterface>(journal));
    announce("dump_journal=uyear:3");
    EXPECT_EQ(confirmed(), "dump_journal uyear:3");
    announce("dump_journal=uweek:4:FORCE");
    // Put back before the first ASSERT, which would leave the test and keep the journal in the
    // shared core.
    core::Core()->Register("Logbookmgr", real);
    ASSERT_EQ(service.requests("dump_journal").size(), 1);
    EXPECT_EQ(zqUtils::Gunzip(service.requests("dump_journal")[0].block("DUMP_JOURNAL"), 100), "10000007x4");
    EXPECT_EQ(journal->point, "now,>>>");
    EXPECT_EQ(confirmed(), "dump_journal uweek:4:FORCE");
}

TEST_F(Online, SynchronisesOnceMoreForWhatComesMeanwhile)
{
    // Synchronize() is held up until mayEnd is set, so a notice can arrive while the first run
    // lasts. The event is manual and stays set, which lets the second run pass. Each run adds its
    // text to stamps: first sync, then u5, giving /sync/u5.
    struct Monitoring : Object<Watchmgr::ImonSynchronizer>
    {
        bool Synchronize(QString &text) override
        {
            platform::waitFor(mayEnd, 30s);
            text = stamps += u'/' + text;
            return true;
        }
        platform::Event mayEnd{platform::Event::Manual};
        QString stamps;
    };
    const auto monitoring = std::make_shared<Monitoring>();
    core::Core()->Register("Watchmgr", query<IInterface>(monitoring));
    start();
    announce("mntControl=u5");
    EXPECT_EQ(service.commands(), "nop");
    monitoring->mayEnd.set();
    EXPECT_TRUE(soon([&] { return service.commands() == "nop confirm"; }));
    EXPECT_EQ(GetHistoryStamp("MONDATA"), "/sync/u5");
    core::Core()->Register("Watchmgr", {});
}

TEST_F(Online, FetchesClientsAndNamesThoseWhoShareAProject)
{
    projects->sites[5] = {{"site_url", "http://tea.test/"}, {"Clients", "1"}};
    projects->sites[6] = {{"site_url", "http://other.test/"}};
    // Ann shares project 5 under two names, one active and one not. Just the active one is listed,
    // and the name of the company is escaped.
    const int ann = clients->add({{{"companyName", "Ann <b>"}}, {{5, {{"Radovoz", {"active", "offline"}}, {"Zarazi", {"inactive", ""}}}}}});
    start();
    const auto inStep = [&] { return GetHistoryStamp("CLIENTS") == QString::number(clients->stamp); };
    ASSERT_TRUE(soon(inStep));
    EXPECT_EQ(ClientsSharingList(LinkedProject(5)), "Ann &lt;b&gt; (Radovoz)<br>");
    EXPECT_EQ(ClientsSharingList(LinkedProject(6)), "");

    // Set back, so that a date after 2020 proves that the stamp was written anew.
    platform::execute(ProjectsDatabase(), "UPDATE KTB$HIST SET DATE_TIME = '2020-01-01'");
    service.lock(), clients->change(ann).sites.clear();
    const QString notice = QString("ux:%1").arg(clients->stamp);
    announce("clients=" + notice);
    ASSERT_TRUE(soon([&] { return !service.requests("confirm").isEmpty(); }));
    EXPECT_EQ(confirmed(), "clients " + notice);
    EXPECT_TRUE(inStep());
    EXPECT_GT(GetHistoryDate("CLIENTS").date().year(), 2020) << "which the confirmation tells the service";
    EXPECT_EQ(ClientsSharingList(LinkedProject(5)), "");
}

// A plain TEST, so no fixture installs a service. A command may be missing or hidden; both pass.
TEST(WithoutService, NothingOffersIt)
{
    OpenProjects();
    const THostForm form;
    for (const char *name : {"acLogin", "acLogoff", "acAccount", "acShowNews", "acPublish", "acHelpWebSite", "acHelpMailSupport"})
        EXPECT_FALSE(form.Command(name) && form.Command(name)->isVisible()) << name;
    EXPECT_FALSE(form.findChild<QWidget *>("miConnection"));
}

} // namespace

namespace {

struct Upload : Online
{
    // Accepts projects whose description begins with Tea and exports the first address and the
    // number of projects, so that order and choice can be read from the upload.
    struct Exporter : Object<Posiexport::IProjectExportManager>
    {
        void Prepare(const Posiexport::TExportOptions &options, std::stop_token) override { days = options.days; }
        void Clear() override {}
        bool CheckProject(const core::ISiteGeneric &project) const override { return project.GetDescription().startsWith("Tea"); }
        QByteArray GetExportText(const QList<Ref<core::ISiteGeneric>> &projects) const override
        {
            if (broken)
                throw Exception("The <disk> is gone");
            return '[' + projects.first()->GetUrl().toUtf8() + ' ' + QByteArray::number(projects.size()) + ']';
        }
        std::optional<int> days;
        std::atomic<bool> broken = false;
    };

    Upload()
    {
        core::Core()->Register("expmgr", exporter);
        if (qEnvironmentVariableIsSet("SCREENSHOTS")) {
            EXPECT_EQ(zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), "");
        }
    }
    ~Upload() override { core::Core()->Register("expmgr", {}); }

    static void click(QDialog &wizard, const char *name) { control<QAbstractButton>(wizard, name).click(); }
    // Presses Next twice, waits for the page with the result and returns its text. The export and
    // the sending go on meanwhile, so the page doesn't come at once.
    static std::string upload(QDialog &wizard)
    {
        click(wizard, "btnNext");
        click(wizard, "btnNext");
        EXPECT_TRUE(soon([&] { return control(wizard, "pnView").isVisible(); }));
        return control<zqHtmlPreview::HtmlView>(wizard, "HTMLViewer").html().toStdString();
    }
    // UpdateCommands() has to run in each round, or the action would keep its old state. After the
    // analysis act gets the wizard, and the closing click lets RunCommand() return, which the
    // modal wizard holds up. A failed ASSERT leaves just this helper, not the test.
    void inWizard(const std::function<void(QDialog &)> &act)
    {
        ASSERT_TRUE(soon([&] { return form->UpdateCommands(), form->Command("acOnlineExport")->isEnabled(); }));
        inDialog("Sorvane Online Upload", [&](QDialog &wizard) {
            click(wizard, "btnNext");
            EXPECT_TRUE(soon([&] { return !control(wizard, "lbAnalyzing").isVisible(); }));
            act(wizard);
            click(wizard, "btnCancel");
        });
        form->RunCommand("acOnlineExport");
    }

    const std::shared_ptr<Exporter> exporter = std::make_shared<Exporter>();
};

} // namespace

TEST_F(Upload, SendsTheChosenProjects)
{
    start();
    EXPECT_FALSE(form->Command("acOnlineExport")->isVisible());
    addProjectUpload(service);
    // The offer arrives with a log-on, so the command shows up after a new one.
    form->RunCommand("acLogoff");
    form->RunCommand("acLogin");
    EXPECT_TRUE(form->Command("acOnlineExport")->isVisible());
    inWizard([](QDialog &wizard) {
        shoot(wizard, "upload-nothing");
        EXPECT_TRUE(control(wizard, "pnPrepareError").isVisible() && !control(wizard, "btnNext").isVisible());
    });
    EXPECT_EQ(exporter->days, 30);

    ApplySitesOffline({{"http://b.test/", "Tea B"}, {"http://a.test/", "Tea A"}, {"http://c.test/", "Coffee"}}, -1);
    inWizard([](QDialog &wizard) {
        EXPECT_FALSE(control(wizard, "btnNext").isEnabled());
        click(wizard, "lbCheckAll");
        click(wizard, "btnBack");
        click(wizard, "btnNext");
        shoot(wizard, "upload-list");
        EXPECT_EQ(control<QLabel>(wizard, "lbCheckedCount").text(), "Projects to export: 2");
        EXPECT_THAT(upload(wizard), HasSubstr("/claim?for=tée\">click"));
        shoot(wizard, "upload-done");
    });
    // The body is a multipart form. The compressed part begins behind head, and the bytes cut off
    // at the end belong to the boundary that closes the form. The address is that of Tea A
    // although Tea B was added first, so the order is not that of adding.
    const QByteArray form = service.web().requests().last().body, head = "Content-Encoding: gzip\r\nContent-Type: text/json; charset=utf-8\r\n\r\n";
    EXPECT_TRUE(form.contains("\r\n\r\nann@example.org\r\n"));
    EXPECT_EQ(zqUtils::Gunzip(form.sliced(form.indexOf(head) + head.size()).chopped(25), 1000), "[http://a.test/ 2]");
}

// Four failures in one wizard, with Back between them: the export throws, the server answers 404,
// no proxy answers, and the service refuses with a status. Each must end in a page that says so,
// and markup in messages is escaped.
TEST_F(Upload, AlwaysTellsHowItHasEnded)
{
    addProjectUpload(service, "none");
    start();
    ApplySitesOffline({{"http://a.test/", "Tea A"}}, -1);
    inWizard([this](QDialog &wizard) {
        click(wizard, "lbCheckAll");
        exporter->broken = true;
        EXPECT_THAT(upload(wizard), HasSubstr("The &lt;disk&gt; is gone"));
        exporter->broken = false;
        click(wizard, "btnBack");
        service.web().serve("/upload", [](const WebRequest &) { return WebAnswer{.status = 404}; });
        EXPECT_THAT(upload(wizard), HasSubstr("(Error #404)"));
        shoot(wizard, "upload-failed");
        click(wizard, "btnBack");
        const QString connection = zqBase::RegDefaultProfileKey();
        platform::Registry::setValue(connection, "Proxy_Mode", platform::Connection::Manual);
        // Nobody listens there, so the message is no longer the 404. That shows that the settings
        // are read again for the next attempt.
        platform::Registry::setValue(connection, "HTTP_Proxy", "127.0.0.1:1");
        EXPECT_THAT(upload(wizard), testing::Not(HasSubstr("#404"))) << "with the settings that the window leads to";
        platform::Registry::removeValue(connection, "Proxy_Mode");
        platform::Registry::removeValue(connection, "HTTP_Proxy");
        click(wizard, "btnBack");
        service.web().serve("/upload", [](const WebRequest &) { return WebAnswer{.body = "status=3\nstatus_msg=<a href='action://x'>Full</a>"}; });
        EXPECT_THAT(upload(wizard), HasSubstr("&lt;a href="));
    });
    EXPECT_TRUE(service.web().requests().last().body.contains("json\"\r\nContent-Type: text/json; charset=utf-8\r\n\r\n[http://a.test/ 1]\r\n--"));

    service.web().serve("/upload", [](const WebRequest &) { return WebAnswer{.delay = 100s}; });
    inWizard([](QDialog &wizard) {
        for (const char *name : {"lbCheckAll", "btnNext", "btnNext"})
            click(wizard, name);
        // Posted, because the click on Cancel that follows blocks in its question; the timer fires
        // in that question's event loop and presses Yes. The upload would otherwise last 100 s,
        // longer than soon() waits.
        QTimer::singleShot(0, [] { press(*qobject_cast<QDialog *>(QApplication::activeModalWidget()), QDialogButtonBox::Yes); });
    });
    EXPECT_TRUE(soon([&] { return form->UpdateCommands(), form->Command("acOnlineExport")->isEnabled(); })) << "closing stops it";
}

TEST_F(Online, OffersANewProgramOnceADayUnlessItIsCritical)
{
    start();
    TTaskBar bar;
    const QString loader = platform::programFile("loader");
    const auto update = new TProgramUpdate(*form, bar, loader);
    const auto check = [&](const QByteArray &lines) { return update->CheckSoftwareUpdate(Patchcommon::TUpdateAnswer("update_msg=Faster\n" + lines), false); };
    const QWidget &reminder = control(bar, "miUpdateBtn"), &criticalBar = control(*form, "ToolbarUpdate");
    EXPECT_FALSE(check("revision=0"));
    EXPECT_TRUE(reminder.isHidden());
    // One answer for the first check with revision 900. The second check stays silent, as the
    // day's question has been put, and leaves the reminder.
    answer("Notification", QDialogButtonBox::Cancel);
    EXPECT_FALSE(check("revision=900"));
    EXPECT_FALSE(check("revision=900")); // without a question
    EXPECT_FALSE(reminder.isHidden());
    EXPECT_TRUE(criticalBar.isHidden());

    // A critical update asks although the day's question was put, and swaps the reminder for the
    // bar. A request made while it is pending is aborted.
    inDialog("Notification", [](QDialog &dialog) { shoot(dialog, "update-critical"), dialog.reject(); });
    EXPECT_FALSE(check("revision=900\ncritical=1\ncritical_msg=Old versions#nare shut out"));
    EXPECT_TRUE(reminder.isHidden() && criticalBar.isVisible());
    shoot(control(*form, "ToolbarUpdate"), "update-bar");
    EXPECT_THROW(Sessionxml::Ask("nop /NOSES"), Sessionxml::ESessionportCommandAbort);
    OnlineSession()->Send("vs:unlock");

    answer("Notification", QDialogButtonBox::Ok);
    control<QToolButton>(bar, "miUpdateBtn").click();
    EXPECT_THAT(log(), testing::Contains(HasSubstr("Unable to update Sorvane")));
    EXPECT_TRUE(criticalBar.isVisible() && !TProgramUpdate::IsPending());

    // A program that starts and ends with success serves as loader. The link is removed below and
    // the mode set back, since both would outlast the test.
    QFile::link("/bin/true", loader);
    answer("Notification", QDialogButtonBox::Ok);
    form->RunCommand("acUpdater");
    EXPECT_TRUE(criticalBar.isHidden() && TProgramUpdate::IsPending());
    Patchcommon::SetLoaderMode(Patchcommon::lmNormal);
    QFile::remove(loader);
}

TEST_F(Online, OffersANewKnowledgeBaseAndInstallsIt)
{
    start(false);
    EXPECT_FALSE(form->Command("acUpdaterLite")); // without a key
    form.reset();

    const KnowledgeUpdate update;
    const Edition withKey(service.edition() + update.editionLines());
    const QByteArray shipped = platform::readFile(platform::programFile("DB/sekb.qdb"));
    const QByteArray list = update.publish(service.web(), "http://" + service.web().address().toUtf8());
    // One address serves two requests: the check gets the notice of revision 5000, and what comes
    // without type=check gets the list of files.
    service.web().serve("/cgi-bin/update81.pl", [list](const WebRequest &request) {
        return WebAnswer{.body = request.path.contains("type=check&revision=") ? "DBrevision=5000\r\nDBupdate_msg=New <rules>\r\nDBupdate_desc=a#nb" : list};
    });
    start(false);
    const auto check = [] { core::Host()->checkForUpdates(); };
    const auto isOffered = [this](const char *button) { return !control(*form, button).isHidden(); };
    bool wasAsked = false;
    inDialog("Notification", [&](QDialog &dialog) {
        shoot(dialog, "update");
        wasAsked = true;
        dialog.reject();
    });
    check();
    ASSERT_TRUE(soon([&] { return wasAsked; }));
    EXPECT_TRUE(isOffered("miUpdateKB"));
    EXPECT_TRUE(service.requests("open").isEmpty()) << "the server named no data of an account";

    // A download that broke off waits for the user at the next start, too.
    service.web().set("/files/table", {.status = 404});
    answer("Notification", QDialogButtonBox::Ok);
    control<QToolButton>(*form, "miUpdateKB").click();
    ASSERT_TRUE(soon([&] { return isOffered("miUpdateKB"); }));
    form.reset();
    start(false);
    EXPECT_TRUE(isOffered("miUpdateKB"));
    // qCompress() puts four bytes with the length before the zlib data; the download is plain
    // zlib, so they are cut off.
    service.web().set("/files/table", {.body = qCompress(update.table).mid(4)});

    answer("Notification", QDialogButtonBox::Ok);
    // No puts off the installation: the table has been fetched and the button changes to the
    // installing one, but revision 5000 isn't installed yet.
    answer("Information", QDialogButtonBox::No);
    control<QToolButton>(*form, "miUpdateKB").click();
    ASSERT_TRUE(soon([&] { return isOffered("miInstallUpdateKB"); }));
    EXPECT_FALSE(KnowledgeUpdate::installedVariables().contains("DBRevision=5000"));

    answer("Information", QDialogButtonBox::Yes);
    control<QToolButton>(*form, "miInstallUpdateKB").click();
    EXPECT_TRUE(KnowledgeUpdate::installedVariables().contains("DBRevision=5000"));
    EXPECT_FALSE(isOffered("miInstallUpdateKB") || isOffered("miUpdateKB"));

    // What had to wait is installed with a later check, as there may be no window whose end would do it.
    platform::Registry::setValue(zqBase::RegCoreKey(), "DBRevision", 998);
    answer("Notification", QDialogButtonBox::Ok);
    answer("Information", QDialogButtonBox::No);
    check();
    ASSERT_TRUE(soon([&] { return isOffered("miInstallUpdateKB"); }));
    // With this state off the waiting update is installed without a question, so no answer is
    // registered. The log is emptied next, or older lines could satisfy isTold().
    Coreforms::DSAIdentsSetState("Autoupdate_DB", false);
    log();
    check();
    const auto isTold = [this](std::string_view words) {
        return std::ranges::any_of(log(), [&](const std::string &line) { return line.find(words) != line.npos; });
    };
    EXPECT_TRUE(soon([&] { return isTold("No update is required."); }));
    EXPECT_FALSE(isOffered("miInstallUpdateKB"));
    Coreforms::DSAIdentsSetState("Autoupdate_DB", true);
    // Some networks answer with a page of their own before one has logged in. It holds no update
    // data and must count as a failed connection, not as the news that there is no update.
    service.web().set("/cgi-bin/update81.pl", {.body = "<html>Log in to use this network"});
    check();
    EXPECT_TRUE(soon([&] { return isTold("A connection error occurred"); }));

    // The installation replaced a file that other tests share, so the shipped one is written back
    // and the revision reset.
    platform::writeFile(platform::programFile("DB/sekb.qdb"), shipped);
    platform::Registry::setValue(zqBase::RegCoreKey(), "DBRevision", 998);
}
