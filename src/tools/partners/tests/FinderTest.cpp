#include "WebServer.h"
#include "ZQEMailFind/SiteScanner.h"
#include "ZQEMailFindC/ZQEMailFindErrorDlg.h"
#include "core/Coreinst.h"
#include "errors.h"
#include "framework/contracts/SendManager.h"
#include "modal.h"
#include "platform/database/Database.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/threads/Messages.h"
#include "print.h"
#include <QDir>
#include <QTest>
#include <gmock/gmock.h>

using namespace ZQEMailFindC;
using namespace std::chrono_literals;
using Status = TZQEMailFindSiteStatus;

namespace {

struct Finder : testing::Test
{
    QString host(const QString &name) const { return name + ".localhost:" + QString::number(web.port()); }
    TZQEMailFindSiteRecord find(TZQEMailFindConfig config, const QString &site = "www.shop")
    {
        config.Sites = {host(site)};
        return finder.Run(config, {}).SiteData.first();
    }
    QByteArrayList paths() const
    {
        QByteArrayList asked;
        for (const WebRequest &request : web.requests())
            asked += request.path;
        return asked;
    }

    WebServer web;
    TZQEMailFindCmp finder;
};

} // namespace

TEST(Addresses, AreCutOutOfPages)
{
    const struct { const char *what, *page, *found; } cases[] = {
        {"in a sentence", "Write to Ann.Lee@Shop.Test.", "Ann.Lee@shop.test"},
        {"with a plus", "<a href='mailto:a+b@shop.test?subject=x'>", "a+b@shop.test"},
        {"escaped", "a&#64;shop.test mailto:%20b%40shop.test \\u003ec\\u0040shop.test", "a@shop.test b@shop.test c@shop.test"},
        {"escaped in part", "mailto:%69nfo@shop.test M%C3%BCller%40shop.test 100%ann@shop.test", "info@shop.test ann@shop.test"},
        {"in a list", "<br>-ann@shop.test<br>bob＠shop.test", "ann@shop.test bob@shop.test"},
        {"broken in narrow columns", "ann<wbr>@shop.test bob@<wbr/>shop&shy;.test cy@&#8203;shop.test<wbr>. Next", "ann@shop.test bob@shop.test cy@shop.test"},
        {"with a bold domain", "ann@<b>shop.test</b>", "ann@shop.test"},
        {"quoted", "'o'brien@shop.test'", "o'brien@shop.test"},
        {"pictures and packages", "logo@2x.png /npm/lib@3.6.0 lib@1.2.min.js", ""},
        {"a log-in", "https://key@errors.test/1", ""},
        {"no piece of a name", "müller@shop.test ann@shop.teßt", ""},
        {"umlauts in the domain", "Schreib an info@bäckerei.test oder ann@xn--mller-kva.test!", "info@bäckerei.test ann@müller.test"},
        {"beside another script", "邮箱ann@shop.test联系", "ann@shop.test"},
    };
    for (const auto &c : cases)
        EXPECT_EQ(FindEMails(c.page).join(' '), c.found) << c.what;
    EXPECT_EQ(FindEMails(QString(2'000'000, 'a') + "@shop.test b@shop.test"), QStringList{"b@shop.test"});
}

TEST_F(Finder, KeepsTheBestAddressesOfASite)
{
    web.set("/", {.body = "x@other.test ann@SHOP.localhost Ann@shop.localhost bob@shop.localhost cy@mail.shop.localhost RATING@mail.ru "
                          "No-Reply@shop.localhost donotreply@shop.localhost privacy@shop.localhost <input type=email placeholder=you@example.org> "
                          "info@mysite.com max@mustermann.de"});
    EXPECT_EQ(find({.MaxEMails = 9}).EMails, "ann@shop.localhost,bob@shop.localhost");
    EXPECT_EQ(find({.MaxEMails = 9, .OwnDomainOnly = false}).EMails, "ann@shop.localhost,bob@shop.localhost,cy@mail.shop.localhost");
    EXPECT_EQ(find({.MaxEMails = 1}).EMails, "ann@shop.localhost");
    web.set("/", {.body = "<input placeholder='name@email.test'>Ann.Lee@mail.test, site by x@other.test, RATING@mail.ru"});
    EXPECT_EQ(find({.MaxEMails = 9, .OwnDomainOnly = false}).EMails, "Ann.Lee@mail.test");
    web.set("/", {.body = "Site by x@other.test. Write to ann@shop.localhost"});
    EXPECT_EQ(find({.MaxEMails = 9, .OwnDomainOnly = false}, "blog.shop").EMails, "ann@shop.localhost");
    web.set("/", {.body = "<!-- old@shop.localhost --> Jobs@shop.localhost service@shop.localhost info@shop.localhost retouren@shop.localhost vorname.nachname@shop.localhost"});
    EXPECT_EQ(find({}).EMails, "info@shop.localhost,service@shop.localhost");
    web.set("/", {.body = "<script><!--\ndocument.write('info@shop.localhost');\n//--></script>"});
    EXPECT_EQ(find({.MaxEMails = 9, .GuessMailboxes = true}).EMails.remove("@shop.localhost"), "info,webmaster,admin,support,sales");
}

TEST_F(Finder, TakesOnlyTheOwnersAddressAtAnotherDomain)
{
    const struct { const char *what; QByteArray home, contact, privacy; const char *found; } cases[] = {
        {"a web designer in the footer", "info@designer.test", "<head><meta name=author content=x@designer.test></head>ann@mail.test info@designer.test", "office@authority.test", "ann@mail.test"},
        {"a host", "Welcome", "Hosted by <a href='https://www.host.test/'>Host</a>, help@host.test", "office@authority.test", ""},
        {"his other site", "Welcome", "<a href='https://shop-group.test/'>Group</a> ann@shop-group.test", "", "ann@shop-group.test"},
        {"an own one for people only", "info (at) shop.localhost, site by x@designer.test", "", "", ""},
        {"an own one for other letters", "info@designer.test", "", "privacy@shop.localhost", ""},
    };
    for (const auto &c : cases) {
        web.set("/", {.body = c.home + "<a href=/privacy>Privacy</a><a href=/contact>Contact</a>"});
        web.set("/contact", {.body = c.contact});
        web.set("/privacy", {.body = c.privacy});
        EXPECT_EQ(find({.OwnDomainOnly = false}).EMails, c.found) << c.what;
    }
    web.serve("/", [moved = "http://" + host("tea").toUtf8() + '/'](const WebRequest &request) {
        return request.value("Host").startsWith("tea.") ? WebAnswer{.body = "<a href='" + moved + "'>Tea</a> ann@tea.localhost"}
                                                        : WebAnswer{.status = 301, .lines = {"Location: " + moved}};
    });
    EXPECT_EQ(find({.OwnDomainOnly = false}).EMails, "ann@tea.localhost") << "where the site has moved";
}

TEST_F(Finder, ReadsFewPagesAndThePromisingOnesFirst)
{
    web.set("/", {.body = "<a href=/a>A</a><a href=/a#b>A</a><a href=/x.png>X</a><a href=file:///etc/passwd>F</a><a href=/b>B</a><a href=/c>C</a>"
                          "<a href=http://" + host("other").toUtf8() + "/contact>O</a><a href=/z>Contact us</a><a href=/y>צור קשר</a><a href=/w>聯絡我們</a>"
                          "<a href=/v>Liên hệ</a><a href=/u>문의하기</a>"});
    web.set("/z", {.body = "<a href=/>Home</a> ann@shop.localhost"});
    const TZQEMailFindSiteRecord site = find({.MaxPages = 6});
    EXPECT_EQ(site.EMails, "ann@shop.localhost");
    EXPECT_EQ(paths(), (QByteArrayList{"/", "/z", "/y", "/w", "/v", "/u"}));
}

TEST_F(Finder, TellsWhyASiteHasNoAddress)
{
    const QByteArray logIn = "/log-in?url=http%3A%2F%2Fshop.localhost%2F";
    web.set(logIn, {.body = "reception@hotel.localhost"});
    web.set("/contact", {.status = 503});
    web.set("/password", {.body = "Opening soon"});
    const struct { const char *what; WebAnswer home; int code; const char *message; } cases[] = {
        {"an app", {.body = "<div id=app></div><script src=app.js></script>"}, 0, "A script fills"},
        {"hidden from robots", {.body = "<a href='/cdn-cgi/l/email-protection#5a3b'>[email&#160;protected]</a>"}, 0, "to people only"},
        {"disguised", {.body = "info<b>(at)</b> shop.localhost, Datenschutzbeauftragter@shop.localhost"}, 0, "to people only"},
        {"disguised by Joomla", {.body = "<span id=\"cloak5\">This address is protected</span>"}, 0, "to people only"},
        {"by a newer one", {.body = "<joomla-hidden-mail is-link=\"1\" is-email=\"1\" first=\"aW5mbw==\">This address is protected</joomla-hidden-mail>"}, 0, "to people only"},
        {"by WordPress", {.body = "<a href='javascript:;' data-enc-email='vasb[at]fubc.ybpnyubfg'>Write to us</a>"}, 0, "to people only"},
        {"by Drupal, with a picture", {.body = "<span class=\"spamspan\"><span class=\"u\">info</span><img alt=\"at\" src=\"/image.gif\"><span class=\"d\">shop.localhost</span></span>"}, 0, "to people only"},
        {"a free mailbox", {.body = "ann@gmail.com you@example.com youremail@gmail.com"}, 0, "some at other domains: ann@gmail.com."},
        {"none there", {.body = "<a href=/dead>Dead</a>"}, 0, "No e-mail address was found"},
        {"a contact page that is refused", {.body = "<a href=/contact>Contact</a>"}, 0, "This page could not be read: http://www.shop"},
        {"a shop that isn't open yet", {.status = 302, .lines = {"Location: /password"}}, 0, "asks its visitors"},
        {"no page", {.status = 404}, 404, "Page not found  (http://www.shop"},
        {"shut out", {.status = 403}, 403, "403 Forbidden"},
        {"a hotel's network", {.status = 302, .lines = {"Location: http://" + host("hotel").toUtf8() + logIn}}, 0, "asks its visitors"},
    };
    for (const auto &c : cases) {
        web.set("/", c.home);
        EXPECT_EQ(find({}).Status, Status::Failed) << c.what;
        const TZQEMailFindErrorRecord error = FailedSites(finder.ReadProgressData()).value(0).Error;
        EXPECT_EQ(error.Code, c.code) << c.what;
        EXPECT_THAT(error.ErrorMessage.toStdString(), testing::HasSubstr(c.message)) << c.what;
    }

    const QString list = platform::programFile("DB/exclude_emails.lst"); // a scanner that fails ends its site
    ASSERT_TRUE(QFile::remove(list) && QDir().mkdir(list));
    EXPECT_EQ(find({}).Error.Code, -1);
    QDir().rmdir(list);
}

TEST_F(Finder, NeedsNoListOfExcludedAddresses)
{
    web.set("/", {.body = "ann@shop.localhost name@example.com"});
    const QString list = platform::programFile("DB/exclude_emails.lst");
    QFile::remove(list);
    ASSERT_TRUE(QFile::link("/nowhere/list", list)); // can't be written
    EXPECT_EQ(find({.MaxEMails = 9, .OwnDomainOnly = false}).EMails, "ann@shop.localhost");
    QFile::remove(list);
}

TEST_F(Finder, ReportsToSupportWithoutTheProxysPassword)
{
    struct Support : Object<sendmgr::ISendManager>
    {
        bool CanSend() override { return true; }
        void SendRequest(const sendmgr::TRequest &request) override { text = request.text.toStdString(); }
        std::string text;
    };
    const auto support = std::make_shared<Support>();
    core::Core()->Register("sendmgr", support);
    TZQEMiniMailFindConfig config({.ScanPages = false});
    config.Fetch.Connection.httpProxy = "ann:secret@proxy.test:3128";
    inDialog("E-mail scanning errors", [](QDialog &dialog) {
        control<QPushButton>(dialog, "btnSend").click();
        dialog.accept();
    });
    EXPECT_TRUE(ShowFindEmailErrorsDetail({{"a.test", TMyScanner("a.test", config, {}).Start().Error}}, "Partner"));
    core::Core()->Register("sendmgr", {});
    EXPECT_THAT(support->text, testing::HasSubstr("E-mail's: a.test\r\nError code: 0\r\n"));
    EXPECT_THAT(support->text, testing::HasSubstr("HTTP Proxy = proxy.test:3128\r\n"));
}

TEST_F(Finder, AsksOnlyTheLookupsThatHaveAHost)
{
    web.set("/", {.body = "own@shop.localhost"});
    web.set("/data/details/", {.body = "a@x.test <div class=\"titleO\">Contact Info b@x.test <div class=\"titleO\">User Reviews for c@x.test"});
    web.set("/fcgi-bin/whois", {.body = "d@x.test %REFERRAL START e@x.test %%REFERRAL END f@x.test"});
    web.set("/apnic-bin/whois.pl", {.body = "g@x.test Further information h@x.test"});
    TZQEMailFindConfig config{.MaxEMails = 9, .UseSiteDetails = true, .UseWhois = true, .MaxPages = 3, .OwnDomainOnly = false};
    EXPECT_FALSE(finder.Lookups().Whois);
    EXPECT_EQ(find(config).EMails, "own@shop.localhost");

    platform::Database data = platform::openDatabase("SEDATA");
    for (const char *name : {"SiteDetailsHost", "RipeWhoisHost", "ApnicWhoisHost"})
        execute(data, "INSERT INTO VARS (VARNAME, VARVALUE) VALUES (:N, :V)", {{"N", name}, {"V", host(QString(name).toLower())}});
    web.forgetRequests();
    EXPECT_EQ(find(config).EMails, "b@x.test"); // they have used up the pages
    EXPECT_EQ(paths().first(), "/data/details/?url=www.shop.localhost");
    config.OwnDomainOnly = true;
    EXPECT_THAT(find(config).Error.ErrorMessage.toStdString(), testing::HasSubstr(": b@x.test, e@x.test, g@x.test."));
    execute(data, "DELETE FROM VARS WHERE VARNAME LIKE '%Host'");
}

TEST_F(Finder, PausesAndStopsWithWhatItHas)
{
    web.set("/", {.body = "ann@a.localhost <a href=/silent>More</a>"});
    web.set("/silent", {.delay = 600s});
    EXPECT_NE(errorOf([&] { finder.Start({.Sites = {"a"}, .SelectedSites = {"A", "b"}, .SkippedSites = {"a"}}); }), "");
    QStringList events;
    finder.OnStartEvent = [&] { events += platform::isMainThread() ? "start" : "elsewhere"; };
    finder.OnReceiveEmailsEvent = [&](int site, const TZQEMailFindProgressRecord &progress) { events += progress.SiteData[site].EMails; };
    finder.OnFinishEvent = [&] { events += "finish"; };
    const TZQEMailFindConfig config{.Sites = {host("a"), host("b"), host("c")}, .SyncEvents = true, .MaxParallelSites = 2};
    finder.Start(config, true);
    ASSERT_TRUE(QTest::qWaitFor([&] { return !events.isEmpty(); }, 60000));
    EXPECT_EQ(finder.ReadProgressData().SiteData[0].Status, Status::Waiting);
    EXPECT_NE(errorOf([&] { finder.Start(config); }), "");
    finder.Resume();
    ASSERT_TRUE(QTest::qWaitFor([&] { return paths().count("/silent") == 2; }, 60000));
    finder.Stop(true);
    EXPECT_EQ(events, (QStringList{"start", "ann@a.localhost", "finish"}));
    const auto sites = finder.ReadProgressData().SiteData;
    EXPECT_EQ(sites[1].Status, Status::Stopped);
    EXPECT_EQ(sites[2].Status, Status::Waiting);
    EXPECT_EQ(finder.GetCurrentStatus(), TZQEMailFindCurrentStatus::Idle);

    finder.OnProgressEvent = [](int, const auto &) { throw Exception("The disk is full"); };
    EXPECT_EQ(errorOf([&] { finder.Run(config, {}); }), "The disk is full");
}
