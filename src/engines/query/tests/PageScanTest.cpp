// Loading lists of pages, and their links to a site.
#include "WebServer.h"
#include "errors.h"
#include "platform/system/Registry.h"
#include "print.h"
#include "zqBase/uKernelConsts.h"
#include "zqScanUtils/Hunters.h"
#include "zqScanUtils/PageFetcher.h"
#include "zqScanUtils/PageLinks.h"
#include <gmock/gmock.h>
#include <latch>
#include <thread>

using namespace zqScanUtils;
using namespace std::chrono_literals;
using testing::ElementsAre;

namespace {

struct PageScan : testing::Test
{
    QString url(const QString &host, const QString &path) const { return QString("http://%1.localhost:%2%3").arg(host).arg(server.port()).arg(path); }
    // Loads the addresses and returns the pages in the order of the addresses, not of their
    // arrival. The reader only hands back a function that stores the page; it runs after the
    // reader has returned, so it holds a copy of the page.
    static QList<TFetchedPage> fetched(const QStringList &urls, const TFetchSettings &settings = {})
    {
        QList<TFetchedPage> pages(urls.size());
        FetchPages(urls, settings, {}, [&](const TFetchedPage &page) { return [&, page] { pages[page.Index] = page; }; });
        return pages;
    }
    WebServer server;
};

TEST_F(PageScan, FindsEveryKindOfLink)
{
    const QString html = R"(<base href="//shop.test/teas/"><A HREF=green?a=1&amp;b=2> Green
        <b>&amp; good</b></A><a href="/"><img src=x.png alt="Banner"></a><a href="/"><img src=x.png> Both</a><a href="/"></a>
        <map><area href="/map" alt="North"></map><iframe src="/frame" title="Offer"></iframe><object data="/film.swf"></object>
        <a href="mailto:a@shop.test">Mail</a><a href="http://other.test/">Other</a><!-- <a href="/">Old</a> -->
        <script>document.write('<a href="/">Written</a>')</script><img src="/picture.png"><a href="/1">One<!-- -->!<a href="/2">Two</a>)";
    QStringList links;
    for (const TPageLink &link : FindPageLinks(html, "https://blog.test/", [](const QString &url) { return !url.contains("other"); }))
        links += QString("%1 %2 %3").arg(link.Url.mid(17)).arg(link.Kind).arg(link.Text).trimmed();
    EXPECT_THAT(links, ElementsAre("/teas/green?a=1&b=2 1 Green & good", "/ 2 Banner", "/ 1 Both", "/ 1", "/map 6 North", "/frame 4 Offer", "/film.swf 7", "/1 1 One!", "/2 1 Two"));
}

TEST_F(PageScan, WaitsAsLongAsTheUserHasChosen)
{
    const QString profile = zqBase::RegDefaultProfileKey();
    // One value on each side of the lower limit: 300 stays 300 seconds, 10 is raised to 60.
    for (const int seconds : {300, 10}) {
        platform::Registry::setValue(profile, "Timeout", seconds);
        EXPECT_EQ(UserFetchSettings().Time, std::max(60s, std::chrono::seconds(seconds)));
    }
    platform::Registry::removeValue(profile, "Timeout");
}

TEST_F(PageScan, TellsOfEachAddressAsItWasAskedFor)
{
    server.set("/moved", {.status = 302, .lines = {"Location: /named"}});
    // The three bytes are "чай" in windows-1251, and those of /meta are the same word in koi8-r.
    // One page names its charset in the header, the other in a tag.
    server.set("/named", {.lines = {"Content-Type: text/html; charset=windows-1251"}, .body = "\xF7\xE0\xE9"});
    server.set("/meta", {.body = "<meta charset=koi8-r>\xDE\xC1\xCA"});
    // Neither of these two names a charset. Valid UTF-8 is read as such; a lone E4 byte isn't, and
    // is read as Latin "ä".
    server.set("/plain-utf8", {.body = "Käse"});
    server.set("/plain-latin", {.body = "K\xE4se"});
    server.set("/long", {.body = QByteArray(2000, 'x')});
    server.set("/cut", {.body = "<p>Half of it", .breakAfter = 5});
    server.set("/paper", {.lines = {"Content-Type: application/pdf"}, .body = "%PDF"});
    server.set("/circle", {.status = 302, .lines = {"Location: /circle"}});
    // The order matters: the loop below expects the first seven, up to /circle, to fail and the
    // rest to succeed, and the checks after it go by place.
    QStringList urls{"mailto:a@b.test", "http://127.0.0.1:1/"};
    for (const char *path : {"/gone", "/long", "/cut", "/paper", "/circle", "/moved", "/meta", "/plain-utf8", "/plain-latin"})
        urls += server.url(path);
    const QList<TFetchedPage> pages = fetched(urls, {.Size = 1000});
    for (int i = 0; i < urls.size(); ++i) {
        EXPECT_EQ(pages[i].Url, urls[i]);
        EXPECT_EQ(pages[i].Error.isEmpty(), i >= 7) << urls[i];
    }
    // No HTTP status is that high, so a refused connection can't be mistaken for a server's
    // answer.
    EXPECT_GE(pages[1].Code, 1000);
    EXPECT_EQ(pages[2].Code, 404);
    // Url stays as it was asked for, and only FinalUrl follows the redirect.
    EXPECT_EQ(pages[7].FinalUrl, server.url("/named"));
    EXPECT_EQ(pages[7].Html, "чай");
    EXPECT_TRUE(pages[8].Html.endsWith("чай"));
    EXPECT_EQ(pages[9].Html, "Käse");
    EXPECT_EQ(pages[10].Html, "Käse");

    server.set("/silent", {.delay = 1h});
    // All five are on one host. The second is the first again and gets the same error without
    // another wait. When /meta has its turn, three different addresses have been silent, so the
    // host is given up, though /meta would answer.
    const QList<TFetchedPage> silent = fetched(
        {server.url("/silent"), server.url("/silent"), server.url("/silent?2"), server.url("/silent?3"), server.url("/meta")}, {.Time = 50ms});
    EXPECT_EQ(silent[1].Error, "No answer has come.") << "it isn't waited for again";
    EXPECT_NE(silent[3].Detail, "");
    EXPECT_EQ(silent[4].Error, "The server hasn't answered for its other pages.");
}

TEST_F(PageScan, GoesWhereAPageSendsItsVisitorsAtOnce)
{
    server.set("/new", {.body = "here"});
    server.set("/ring", {.body = "<meta http-equiv=refresh content='0;url=/ring'>"});
    // A refresh within a second or so is followed like a redirect, also twice in a row: /twice,
    // /moved, /new. One after 300 seconds belongs to a page that renews itself, and one in
    // noscript isn't for visitors whose browser runs scripts.
    const struct { const char *path, *tag, *end; } cases[] = {
        {"/moved", "<meta http-equiv='Refresh' content='0; url=new'><a href=new>Click here</a>", "/new"},
        {"/twice", "<meta http-equiv=refresh content='1;URL=/moved'>", "/new"},
        {"/news", "<meta http-equiv=refresh content='300; url=/new'>", "/news"},
        {"/app", "<noscript><meta http-equiv=refresh content='0; url=/new'></noscript>", "/app"},
        {"/lost", "<meta http-equiv=refresh content='0; url=/gone'>", "/gone"},
    };
    for (const auto &c : cases)
        server.set(c.path, {.body = c.tag});
    for (const auto &c : cases)
        EXPECT_EQ(fetched({server.url(c.path)})[0].FinalUrl, server.url(c.end)) << c.path;
    server.set("/head", {.lines = {"Refresh: 0; url=/new?a=1&copy=2"}});
    EXPECT_EQ(fetched({server.url("/head")})[0].FinalUrl, server.url("/new?a=1&copy=2"));
    EXPECT_EQ(fetched({server.url("/lost")})[0].Code, 404);
    // A page that refreshes to itself counts as loaded, unlike /circle above, where no page ever
    // comes.
    EXPECT_EQ(fetched({server.url("/ring")})[0].Code, 200);
}

TEST_F(PageScan, TakesNoLogInWhereAStrangersPageLeads)
{
    server.serve("/orders", [](const WebRequest &request) -> WebAnswer {
        if (!request.value("Authorization").isEmpty())
            return {.body = "All orders"};
        return {.status = 401, .lines = {"WWW-Authenticate: Basic realm=\"Shop\""}};
    });
    const QString orders = url("shop", "/orders");
    server.set("/prize", {.status = 302, .lines = {"Location: " + orders.toLatin1()}});
    // Many sites have a page that passes visitors on to any address.
    server.set("/go", {.body = "<meta http-equiv=refresh content='0; url=" + orders.toLatin1() + "'>"});
    // The stranger goes by way of the shop's own /go, so the last step to /orders comes from the
    // shop itself. The login must still be held back, because the way began elsewhere.
    server.set("/gift", {.body = "<meta http-equiv=refresh content='0; url=" + url("shop", "/go").toLatin1() + "'>"});
    // The third part between the slashes is the host with its port, which is what the login is
    // stored for.
    const platform::SavedLogin login{.server = orders.section(u'/', 2, 2), .user = "ann", .password = "tea"};
    platform::saveLogin(login);
    // In turn: asked directly, sent by a stranger, sent by the same site under www, sent by a
    // stranger through /go, and /go asked directly. Only the two that start at the stranger's get
    // the 401.
    const QList<TFetchedPage> pages = fetched({orders, url("stranger", "/prize"), url("www.shop", "/prize"), url("stranger", "/gift"), url("shop", "/go")});
    EXPECT_EQ(pages[0].Html, "All orders");
    EXPECT_EQ(pages[1].Code, 401);
    EXPECT_EQ(pages[2].Html, "All orders") << "the same site";
    EXPECT_EQ(pages[3].Code, 401);
    EXPECT_EQ(pages[4].Html, "All orders");
    // Saved logins outlive the test, so this one has to be taken out again.
    platform::removeLogin(login);
}

TEST_F(PageScan, LoadsHostsSideBySideAndTheirPagesInTurn)
{
    // Each host's /first waits until all three have been asked for. Loading one host after the
    // other would hang here.
    std::latch allAsked(3);
    server.serve("/first", [&](const WebRequest &) {
        allAsked.arrive_and_wait();
        return WebAnswer();
    });
    // The latch is open only once every /first has been asked for. If a host's second page were
    // requested along with its first, it could come too early and get the 429.
    server.serve("/second", [&](const WebRequest &) { return WebAnswer{.status = allAsked.try_wait() ? 200 : 429}; });
    QStringList urls;
    for (const char *host : {"a", "b", "c"})
        urls += {url(host, "/first"), url(host, "/second")};
    for (const TFetchedPage &page : fetched(urls))
        EXPECT_EQ(page.Error, "") << page.Url;
}

TEST_F(PageScan, AsksAgainWhereTheConnectionBreaksOff)
{
    // The first request gets two of the four bytes, "pa", before the connection breaks; the second
    // gets the whole page.
    server.serve("/", [&](const WebRequest &) { return WebAnswer{.body = "page", .breakAfter = server.requests().size() == 1 ? 2 : -1}; });
    EXPECT_EQ(fetched({server.url()})[0].Html, "page");
}

TEST_F(PageScan, WaitsForAHostThatHasHadTooManyRequests)
{
    // Two requests pass and the third brings the count to -1 and is refused. That refusal also
    // sets it to 9, so the repeat after the second named in Retry-After is answered.
    std::atomic<int> allowed = 2;
    for (const int status : {429, 503}) {
        server.serve("/busy", [&, status](const WebRequest &) {
            return --allowed >= 0 ? WebAnswer() : (allowed = 9, WebAnswer{.status = status, .lines = {"Retry-After: 1"}});
        });
        for (const TFetchedPage &page : fetched({url("a", "/busy"), url("a", "/busy?2"), url("a", "/busy?3")}))
            EXPECT_EQ(page.Error, "") << page.Url << status;
        allowed = 2;
    }
    // An hour is too long to wait: the 503 is told at once, after a single request.
    server.set("/closed", {.status = 503, .lines = {"Retry-After: 3600"}});
    server.forgetRequests();
    EXPECT_EQ(fetched({url("a", "/closed")})[0].Code, 503);
    EXPECT_EQ(server.requests().size(), 1);
}

TEST_F(PageScan, EndsWithAStopOrAFailureOfItsReader)
{
    server.set("/silent", {.delay = 1h});
    const QStringList urls{url("a", "/silent"), url("b", "/gone")};
    std::stop_source stop;
    QStringList told;
    // The missing page on host b is told first, and its function asks for the stop. That ends the
    // wait for host a, whose page is never told.
    FetchPages(urls, {}, stop.get_token(), [&](const TFetchedPage &page) {
        return [&, page] {
            told += page.Url;
            stop.request_stop();
        };
    });
    EXPECT_THAT(told, ElementsAre(urls[1]));
    // The return type must be written out: a lambda that only throws would return void and not fit
    // TReadPage.
    const TReadPage failing = [](const TFetchedPage &) -> std::function<void()> { throw Exception("No room"); };
    EXPECT_EQ(errorOf([&] { FetchPages(urls, {}, {}, failing); }), "No room");
}

TEST(PageScanTime, LeavesOutPauses)
{
    // For 1000 pages, a pause of 0.3 s counted as the time of one page would give about 300 s for
    // the other 999, well above the limit below.
    ScanTimeHunter time(1000);
    time.LeaveOut([] { std::this_thread::sleep_for(300ms); });
    EXPECT_LT(time.PageDone().TimeLeft, 200s);
}

TEST_F(PageScan, CountsALinkForEveryTargetThatItFallsUnder)
{
    server.set("/links", {.body = "<a href='https://WWW.shop.localhost/green/x?y'>In</a><a href='http://shop.localhost/greens'>Beside</a>"
                                  "<a href='http://blog.shop.localhost/'>Below</a><a href='http://a.test/?u=shop.localhost'>Named</a>"
                                  "<a href='http://shop.localhost/?t=%D1%87%D0%B0%D0%B9'>Tea</a>"});
    server.set("/away", {.status = 301, .lines = {"Location: " + url("shop", "/links").toUtf8()}});
    const auto request = zqDataStore::IdStore_Create();
    request->GetChild(ukTargets)->SetValue(1, QString("http://shop.localhost/"));
    request->GetChild(ukTargets)->SetValue(2, QString("http://www.shop.localhost/green"));
    request->GetChild(ukTargets)->SetValue(3, QString("http://shop.localhost/?t=чай"));
    request->GetChild(ukWork)->SetValue(5, url("a", "/links"));
    request->GetChild(ukWork)->SetValue(6, url("a", "/away"));
    server.set("/app", {.body = "<div id=app></div><script src=app.js></script>"});
    request->GetChild(ukWork)->SetValue(7, url("a", "/app"));
    // The query names the wanted page, by which the scan can tell that the visitor was stopped on
    // the way to it.
    const QString gate = url("consent", "/ask?next=http%3A%2F%2FA.localhost%2Fnews");
    server.set("/news", {.status = 302, .lines = {"Location: " + gate.toUtf8()}});
    server.set("/ask?next=http%3A%2F%2FA.localhost%2Fnews", {.body = "<a href=/accept>Accept all cookies</a>"});
    request->GetChild(ukWork)->SetValue(8, url("www.a", "/news")); // its host is called by either name
    const QString logIn = url("www.a", "/log-in?next=%2Fmembers%2Flinks");
    server.set("/members/links", {.status = 302, .lines = {"Location: " + logIn.toUtf8()}});
    server.set("/log-in?next=%2Fmembers%2Flinks", {.body = "<a href=/join>Join us</a>"});
    request->GetChild(ukWork)->SetValue(9, url("a", "/members/links"));
    server.set("/blank", {.body = "\n"});
    request->GetChild(ukWork)->SetValue(10, url("a", "/blank"));
    // About 1450 characters of text without a single link. That is a real page whose links were
    // taken out, not a sign of maintenance, so nothing is remarked.
    server.set("/stripped", {.body = "<p>" + QByteArray("Green tea is made of leaves. ").repeated(50)});
    request->GetChild(ukWork)->SetValue(11, url("a", "/stripped"));
    // None of these links leads to another page of content: social networks, an anchor, a hidden
    // mail address, the log-in and the legal pages. The page is therefore judged like the blank
    // one.
    server.set("/soon", {.body = "<h1>Coming soon</h1><a href='https://social.test/shop'>Follow us</a><a href='#'>Chat</a>"
                                 "<a href='/cdn-cgi/l/email-protection#5a3b'>[email&#160;protected]</a><a href='/wp-login.php'>Log in</a>"
                                 "<a href='/de/impressum.html'>Impressum</a><a href='/Datenschutzerkl%C3%A4rung'>Datenschutz</a><a href='/privacy-policy/'>Privacy</a>"});
    request->GetChild(ukWork)->SetValue(12, url("a", "/soon"));
    // It has no link within its site either, but twelve to another one, which makes it a list and
    // not a placeholder.
    server.set("/friends", {.body = QByteArray("<a href='https://friend.test/'>Green cups</a><br>").repeated(12)});
    request->GetChild(ukWork)->SetValue(18, url("a", "/friends"));
    server.set("/frames", {.body = "<frameset cols='20%,*'><frame src=/menu><frame src=/links></frameset>"});
    request->GetChild(ukWork)->SetValue(19, url("a", "/frames"));
    // The pairs get the ids 13 to 17 in this order, and two of the paths name their own page
    // number, so an entry can't be moved or put in between without changing those and the checks.
    // The last is an error page: it names the wanted path too, but asks for nothing.
    for (int id = 13; const auto &[host, path] : {std::pair("consent", "/collect?session=7"), {"a", "/consent/tcf/news"}, {"a", "/password"},
                                           {"hotel", "/login.html?redirect=www.a.localhost/page16"}, {"a", "/error?aspxerrorpath=/page17"}}) {
        const QString page = QString("/page%1").arg(id);
        server.set(path, {.body = "<a href=/enter>Enter</a>"});
        server.set(page.toUtf8(), {.status = 302, .lines = {"Location: " + url(host, path).toUtf8()}});
        request->GetChild(ukWork)->SetValue(id++, url("a", page));
    }
    ASSERT_TRUE(UrlApiMgr()->Provider(upPageScanner)->Execute(request));
    const auto pages = request->GetChild(ukProgress)->GetChild(ukWork);
    QStringList links;
    // Each entry is a link's text with the number of its target, so a link under two targets shows
    // up twice, as In1 and In2.
    for (const auto &[id, link] : pages->GetChild(5)->GetChild(ukTargets)->slots())
        links += link.child->GetValue(ukTexts).toString() + link.child->GetValue(ukId).toString();
    EXPECT_THAT(links, ElementsAre("In1", "In2", "Beside1", "Tea1", "Tea3"));
    EXPECT_EQ(pages->GetChild(6)->GetValue(ukPageUrl), url("a", "/away"));
    EXPECT_FALSE(pages->GetChild(6)->IsChild(ukTargets)) << "they are the site's own";
    EXPECT_EQ(pages->GetChild(7)->GetValue(ukPageError), "");
    EXPECT_EQ(pages->GetChild(7)->GetValue(ukPageDetail), "A script fills the page in the visitor's browser.");
    EXPECT_EQ(pages->GetChild(6)->GetValue(ukPageDetail), "");
    EXPECT_EQ(pages->GetChild(8)->GetValue(ukPageDetail), "The site asks its visitors for something first: " + gate);
    EXPECT_EQ(pages->GetChild(9)->GetValue(ukPageDetail), "The site asks its visitors for something first: " + logIn);
    EXPECT_EQ(pages->GetChild(10)->GetValue(ukPageDetail), "It leads to no other page of its site, as during maintenance.");
    EXPECT_EQ(pages->GetChild(11)->GetValue(ukPageDetail), "") << "its links are gone";
    EXPECT_EQ(pages->GetChild(12)->GetValue(ukPageDetail), pages->GetChild(10)->GetValue(ukPageDetail));
    EXPECT_EQ(pages->GetChild(17)->GetValue(ukPageDetail), "") << "the page is gone";
    EXPECT_EQ(pages->GetChild(18)->GetValue(ukPageDetail), "") << "a list of others' links";
    EXPECT_NE(pages->GetChild(19)->GetValue(ukPageDetail), "") << "the links are in a frame";
    for (const int id : {13, 14, 15, 16})
        EXPECT_THAT(pages->GetChild(id)->GetValue(ukPageDetail).toString().toStdString(), testing::HasSubstr("asks its visitors for something first")) << id;
}

} // namespace
