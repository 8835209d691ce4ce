// Agreements: how they are stored, rated and reviewed.
#include "Allycore/Database.h"
#include "JXSECmn/Fib.h"
#include "PartnerPages.h"
#include "core/Coreinst.h"
#include "jxFactory/Data.h"
#include "platform/network/Connection.h"
#include "platform/network/Logins.h"
#include "platform/system/Registry.h"
#include "print.h"
#include "zqBase/uKernelConsts.h"
#include <QScopeGuard>
#include <QTest>
#include <gmock/gmock.h>

using namespace Allycore;
using testing::ElementsAre;

namespace {

// Adds to the partner pages one that can be held back, so that a test can act while a review is
// waiting for it. The order is agreeOnHeldPage(), start(), waitUntilHeld(), the test's own step,
// then release() or Stop(). The destructor releases as well, so that a test that gave up early
// leaves no request waiting.
struct Agreements : testing::Test, PartnerPages
{
    // That host's page doesn't come before release().
    int agreeOnHeldPage(const QString &host)
    {
        const int id = agree(host, {});
        // The handler has its own share of the flags: they are members of this struct and go
        // before the server, which belongs to the base. It is set after agree(), so that this
        // answer holds and not the empty one given there.
        server.serve('/' + host.toUtf8(), [held = held, good = goodPage()](const WebRequest &) {
            held->asked = true;
            // Returns at once when release is already true. The flag never goes back, so later
            // requests, such as those of the other user agents, aren't held.
            held->release.wait(false);
            return good;
        });
        return id;
    }
    void waitUntilHeld() const
    {
        // Events are handled while it waits. A failed ASSERT leaves only this function, not the
        // test that called it.
        ASSERT_TRUE(QTest::qWaitFor([this] { return held->asked.load(); }, 60'000));
    }
    void release() const
    {
        // The value has to change before the waiting are woken, or they would find it false and
        // sleep on. Several requests may be waiting, one for each user agent.
        held->release = true;
        held->release.notify_all();
    }
    ~Agreements() override { release(); }

    struct Hold
    {
        // Atomic, because the handler blocks in another thread while the test goes on and sets
        // them.
        std::atomic<bool> asked = false, release = false;
    };
    const std::shared_ptr<Hold> held = std::make_shared<Hold>();
};

TEST_F(Agreements, AreRatedByWhatThePartnersPagesShow)
{
    const auto cases = agreeOnAllCases();
    for (const Case &each : cases)
        EXPECT_EQ(stored(each.id).Worst(), rUnknown) << each.host;
    EXPECT_FALSE(GetLastCheckAgreementDate(projectId).isValid());

    const auto check = start();
    EXPECT_EQ(finish(*check), fcErrors);
    // The cases give the first nine ratings. The other six belong to terms that none of them
    // agrees on, and so aren't applicable.
    for (const Case &each : cases)
        EXPECT_EQ(ratings(each.id), each.ratings + std::string("111111")) << each.host;
    EXPECT_EQ(check->Messages().size(), 5) << "busy, guarded, forbidden, app and mute, once each";
    EXPECT_TRUE(GetLastCheckAgreementDate(projectId).isValid());
    // One request for each of the four user agents, and none beyond them.
    EXPECT_EQ(std::ranges::count(server.requests(), "/kept", &WebRequest::path), 4);
}

// Each case has its own host, page and terms, and a single review rates them all. A digit stands
// at the index of its criterion: 0 is satisfied, 1 not applicable, 2 unknown, 3 a violation and 4
// a gross one. Digit 0 is the partner's page, 1 his link, 3 its text, 4 my page and 5 my link.
// When my page is gone, "111142..." says so: the page is a gross violation, and the link can't be
// known.
TEST_F(Agreements, HaveTheirOtherTermsChecked)
{
    const QString partner = url("a", "");
    // The first link is broken and the second works. Without a MyTo the working one is enough, but
    // with "/dead" as MyTo only the broken one counts.
    server.set("/mine", {.body = QString("<a href='%1/dead'>A</a> <a href='%1/'>A</a> <a href='/'>Home</a>").arg(partner).toUtf8()});
    server.set("/file", {.lines = {"Content-Type: application/pdf"}, .body = QByteArray(5'000'000, 'x')});
    server.set("/locked", {.status = 403});
    // Makes an agreement in which only my link counts, so the partner's digits stay 1. An empty
    // "to" accepts a link to any page of the partner. The values are copied, as the function
    // returned here is called later.
    const auto mine = [this](const QString &from, const QString &to) {
        return [=, this](TAgreement &terms) { terms.Kind = akOutbound, terms.MyCheck = true, terms.MyFrom = url("shop", from), terms.MyTo = to; };
    };
    // An empty path must stay empty, since that stands for any page of mine; url() would make an
    // address of it.
    const auto to = [this](const QString &path) { return [=, this](TAgreement &terms) { terms.PartnerTo = path.isEmpty() ? path : url("shop", path); }; };
    const auto page = [](const char *title, int most) {
        return [=](TAgreement &terms) { terms.CheckTitle = tcKeywords, terms.TitleKeywords = title, terms.CheckLinksCnt = true, terms.MaxLinks = most; };
    };
    // Ten links with the agreed text that lead to a port where nobody is expected to answer. In
    // the case of my former site they come before the right link, which has to be found all the
    // same.
    QString friends;
    for (int i = 0; i < 10; ++i)
        friends += QString("<a href='http://127.0.0.1:1/%1'>Good tea</a>").arg(i);
    // The link to the partner's own page isn't counted: three links keep to a limit of 2, and
    // break a limit of 1.
    const WebAnswer twoLinks = pageWith("<a href='SHOP/'>Good tea</a> <a href='http://other.test/'>Other</a> <a href='/own'>Own</a>");
    const Case cases[] = {
        {"any working link of mine counts", agree("a", {}, mine("/mine", "")), "111100111111111"},
        {"my link is broken", agree("a", {}, mine("/mine", partner + "/dead")), "111104111111111"},
        {"my link is missing", agree("a", {}, mine("/", "")), "111104111111111"},
        {"my page is gone", agree("a", {}, mine("/nothing", "")), "111142111111111"},
        {"the partner has moved, and my link with him", agree("y", {.status = 301, .lines = {"Location: " + url("newhost", "/new/links").toUtf8()}},
            [=](TAgreement &terms) { mine("/new/mine", "")(terms), terms.Kind = akReciprocal; }), "000000000111111"},
        {"any page of mine, the best link", agree("b", pageWith("<a href='SHOP/dead'>Good tea</a><a href='SHOP/file'>Good tea</a>"), to("")), "000011000111111"},
        {"my target is gone", agree("c", pageWith("<a href='SHOP/dead#top'>Good tea</a>"), to("/dead")), "040011003111111"},
        {"my target refuses", agree("d", pageWith("<a href='SHOP/locked/../locked'>Good tea</a>"), to("/locked/")), "020011002111111"},
        {"the blog counts its visitors", agree("h", pageWith("<a href='SHOP/?utm_medium=x&amp;ref=blog24#top'>Good tea</a>")), "000011000111111"},
        {"my page as an advertisement shows it", agree("i", pageWith("<a href='SHOP/'>Good tea</a>"), to("/?gclid=x")), "000011000111111"},
        {"a blog prints what was pasted", agree("j", pageWith("<a href='SHOP/'>Joe&#8217;s tea &#8211; &#8220;good&#8221;</a>"),
                                                [](auto &terms) { terms.LinkText = "Joe's tea - \"good\""; }), "000011000111111"},
        {"a German one does", agree("k", pageWith("<a href='SHOP/'>&#8218;Tee&#8216; &#8230; &#8222;gut&#8220;</a>"),
                                    [](auto &terms) { terms.LinkText = "'Tee' ... \"gut\""; }), "000011000111111"},
        {"a French one does", agree("l", pageWith("<a href='SHOP/'>L&rsquo;heure du th&eacute;&nbsp;: &laquo;&nbsp;bon&nbsp;&raquo;</a>"),
                                    [](auto &terms) { terms.LinkText = "L'heure du thé : \"bon\""; }), "000011000111111"},
        {"an icon, a place to break, and what the blind are told", agree("m", pageWith("<a href='SHOP/'><svg><title>Leaf</title></svg>Good t<wbr>ea &#8599; "
            "<span class='sr-only'>(opens in a new tab)</span></a>")), "000011000111111"},
        {"a counter that names my page", agree("n", pageWith("<a href='/out?to=SHOP/'>Good tea</a>")), "000011000111111"},
        {"one that does so without a name", agree("bare", pageWith("<a href='/?SHOP/'>Good tea</a>")), "000011000111111"},
        {"a button that shares my page", agree("share", pageWith("<a href='/sharer.php?u=SHOP/'>Good tea</a>")), "044411400111111"},
        {"the same through any page", agree("o", pageWith("<a href='/out?to=SHOP/'>Good tea</a>"), to("")), "000011000111111"},
        {"a detour that doesn't name it", agree("r", pageWith("<a href='/go/shop'>Good tea</a>")), "000011000111111"},
        {"one to any page", agree("t", pageWith("<a href='/go/shop'>Good tea</a>"), to("")), "000011000111111"},
        {"one by its number, among those to others", agree("num", pageWith("<a href='/go/1'>Cups</a><a href='/go/16'>Good tea</a><a href='/go/17'>Good tea</a>")), "000011000111111"},
        {"one by its query", agree("dle", pageWith("<a href='/index.php?do=go&amp;url=aHR0cA=='>Good tea</a>")), "000011000111111"},
        {"one of a Joomla directory by its name", agree("mosets", pageWith("<a href='/teas/good-tea/visit'>Good tea</a>")), "000011000111111"},
        {"the same without readable addresses", agree("raw", pageWith("<a href='/index.php?option=com_mtree&amp;task=visit&amp;link_id=7'>Good tea</a>")), "000011000111111"},
        {"one by a tag", agree("tag", pageWith("<a href='/go/shop.html'>Good tea</a>")), "000011000111111"},
        {"none of them is mine", agree("nonum", pageWith("<a href='/go/16'>Good tea</a>")), "044411400111111"},
        {"one to my page, which leads on to another", agree("on", pageWith("<a href='/go/start'>Good tea</a>"), to("/start")), "000011000111111"},
        {"one to another page", agree("u", pageWith("<a href='/go/shop'>Good tea</a>"), to("/teas")), "044411400111111"},
        {"my former site, which leads to the new one", agree("former", pageWith(friends + "<a href='" + url("teahouse", "/old-home") + "'>Good tea</a><a href='/own'>Own</a>")), "000011000111111"},
        {"another site that doesn't answer", agree("another", pageWith("<a href='http://127.0.0.1:1/'>Good tea</a><a href='/own'>Own</a>")), "044411400111111"},
        {"a page that isn't called a detour", agree("count", pageWith("<a href='/links.php?id=17'>Good tea</a>")), "000011000111111"},
        {"the same with another text", agree("reworded", pageWith("<a href='/links.php?id=17'>A shop</a>")), "000311003111111"},
        {"his site has had too many requests", agree("tired", pageWith("<a href='/links.php?id=18'>Good tea</a><a href='/own'>Own</a>")), "020011002111111"},
        {"a page about me is no detour", agree("s", pageWith("<a href='/about-shop'>Good tea</a>")), "044411400111111"},
        {"my page has moved, and the link with it", agree("v", pageWith("<a href='SHOP/new-teas'>Good tea</a>"), to("/old-teas")), "000011000111111"},
        {"my start page, which leads to the agreed one", agree("z", pageWith("<a href='SHOP/start'>Good tea</a>"), to("/en/")), "000011000111111"},
        {"the partner's start page does so", agree("partner", goodPage(), [=, this](TAgreement &terms) {
            // mine() makes the agreement outbound, so the kind has to be set after it. Reciprocal,
            // it has both the partner's digits and mine rated.
            mine("/mine-by-start", url("partner", "/en/"))(terms), terms.Kind = akReciprocal; }), "000000000111111"},
        {"another page of mine", agree("w", pageWith("<a href='SHOP/new-teas'>Good tea</a>"), to("/teas")), "044411400111111"},
        {"the same where my site refuses robots", agree("x", pageWith("<a href='SHOP/new-teas'>Good tea</a>"), to("/locked")), "044411400111111"},
        {"my start page by its file, with a partner's mark", agree("p", pageWith("<a href='SHOP/index.html?from=blog'>Good tea</a>")), "000011000111111"},
        {"his page is gone, and leads to mine", agree("sold", {.status = 302, .lines = {"Location: " + url("shop").toUtf8()}},
            [](auto &terms) { terms.CheckLinkText = tcOff; }), "422111202111111"},
        {"maintenance, told as success", agree("q", pageWith("<h1>Back in a minute</h1>")), "222211202111111"},
        {"a new site is coming soon", agree("soon", pageWith("<h1>Coming soon</h1><a href='http://social.test/'>Follow us</a><a href='/wp-login.php'>Log in</a>")), "222211202111111"},
        {"his links stand in a frame", agree("frames", pageWith("<frameset cols='20%,*'><frame src='/menu'><frame src='/friends'></frameset>")), "222211202111111"},
        {"a printer's short page", agree("imprint", pageWith("<h1>Friends</h1><a href='/'>Home</a>")), "044411400111111"},
        {"title and links", agree("e", twoLinks, page("links tea", 2)), "000011000100111"},
        {"neither", agree("f", twoLinks, page("tea cups", 1)), "000011003133111"},
        {"secondary checks are off", agree("g", pageWith("<a href='SHOP/'>Hm</a>"), [](auto &terms) { terms.CheckSecondary = false; }), "000111000111111"},
    };
    // The addresses that the cases above lead to. None is asked for before review(), so they may
    // follow the table, but they must all be set by then.
    server.set("/out?to=" + url("shop").toUtf8(), {.status = 302, .lines = {"Location: " + url("shop").toUtf8()}});
    server.set("/?" + url("shop").toUtf8(), {.status = 302, .lines = {"Location: " + url("shop").toUtf8()}});
    // Names my page but answers by itself instead of leading there. An address that contains mine
    // is therefore no proof of a link, unlike "/out?to=" above.
    server.set("/sharer.php?u=" + url("shop").toUtf8(), {});
    server.set("/go/shop", {.status = 302, .lines = {"Location: " + url("shop").toUtf8()}});
    server.set("/index.php?do=go&url=aHR0cA==", {.status = 302, .lines = {"Location: " + url("shop").toUtf8()}});
    // Too many requests tell nothing about where the link leads. The rating becomes unknown, and
    // the partner isn't blamed.
    server.set("/links.php?id=18", {.status = 429, .lines = {"Retry-After: 3600"}});
    for (const QByteArray page : {"/links.php?id=17", "/teas/good-tea/visit", "/index.php?option=com_mtree&task=visit&link_id=7"})
        server.set(page, {.status = 302, .lines = {"Location: " + url("shop").toUtf8()}});
    // Leads on by a tag in a page that is delivered with success, not by a status and a Location.
    server.set("/go/shop.html", {.body = ("<meta http-equiv=refresh content='0;url=" + url("shop") + "'>").toUtf8()});
    server.set("/go/17", {.status = 302, .lines = {"Location: " + url("shop").toUtf8()}});
    server.set("/go/start", {.status = 302, .lines = {"Location: " + url("shop", "/start").toUtf8()}});
    // In the case "num" the links to 16 and 17 have the same text, and only following them shows
    // that 17 is mine. With 16 alone, in "nonum", the link is missing, although its target refuses
    // to answer.
    server.set("/go/16", {.status = 302, .lines = {"Location: " + url("rival", "/locked").toUtf8()}});
    server.set("/old-home", {.status = 301, .lines = {"Location: " + url("shop").toUtf8()}});
    server.set("/about-shop", {});
    server.set("/new/links", goodPage());
    server.set("/new/mine", {.body = "<a href='" + url("newhost").toUtf8() + "'>A</a>"});
    // A link to "/new-teas" satisfies an agreement on "/old-teas", since that one leads there.
    // "/teas" answers by itself, so for an agreement on it the same link is to another page.
    server.set("/old-teas", {.status = 301, .lines = {"Location: " + url("shop", "/new-teas").toUtf8()}});
    // A relative Location, and answers are found by path whatever the host: the same line serves
    // my start page and the partner's.
    server.set("/start", {.status = 302, .lines = {"Location: /en/"}});
    server.set("/mine-by-start", {.body = "<a href='" + url("partner", "/start").toUtf8() + "'>A</a>"});
    for (const QByteArray page : {"/new-teas", "/teas", "/en/"})
        server.set(page, {});
    server.set("/index.html?from=blog", {});
    review();
    for (const Case &each : cases)
        EXPECT_EQ(ratings(each.id), each.ratings) << each.host;
    EXPECT_EQ(std::ranges::count(server.requests(), "/a", &WebRequest::path), 0) << "an outbound link needs no page of the partner";
}

// As Joomla's do: each link leads through the directory, and some of the other sites refuse programs.
TEST_F(Agreements, AreFoundInLongDirectoriesThatCountClicks)
{
    // Sets one counting address and returns three links to it, as a directory shows them: a
    // picture without text, the name and "Visit". The number keeps the addresses apart.
    const auto counter = [this](int number, const QString &end) {
        const QString path = QString("/links/weblink/12-tea/%1?task=weblink.go").arg(number);
        server.set(path.toUtf8(), {.status = 303, .lines = {"Location: " + end.toUtf8()}});
        return QString("<a href='%1'><img src=/small.png></a> <a href='%1'>Site %2</a> <a href='%1'>Visit</a> ").arg(path).arg(number);
    };
    server.set("/locked", {.status = 403});
    QString others;
    // Twenty entries, or sixty links, whose targets answer 403. In "kept" and "listed" the right
    // entry comes after all of them, so a search that gives up early would miss it.
    for (int i = 0; i < 20; ++i)
        others += counter(i, url("rival", "/locked"));
    // The texts here are like "Site 20" and not the agreed one. Without the secondary checks the
    // text isn't rated, hence the 1 at digit 3.
    const auto anyText = [](TAgreement &terms) { terms.CheckSecondary = false; };
    const int kept = agree("kept", pageWith(others + counter(20, url("shop"))), anyText), removed = agree("removed", pageWith(others), anyText);
    const auto mine = [&](const QString &page, const QString &links) { // my own site may be such a directory, too
        server.set(page.toUtf8(), {.body = links.toUtf8()});
        return [=, this](TAgreement &terms) { terms.Kind = akOutbound, terms.MyCheck = true, terms.MyFrom = url("shop", page); };
    };
    const int listed = agree("listed", {}, mine("/partners", others + counter(21, url("listed")))), dropped = agree("dropped", {}, mine("/friends", others));
    server.set("/start", {.status = 302, .lines = {"Location: /en/"}});
    server.set("/en/", {});
    const auto toStart = mine("/friends-of-mine", others + "<a href='" + url("moved", "/start") + "'>A</a>");
    // The page links to "/start", while the agreement names "/en/", to which that leads. MyTo is
    // set after toStart(), which would empty it again.
    const int moved = agree("moved", {}, [&](TAgreement &terms) { toStart(terms), terms.MyTo = url("moved", "/en/"); });
    EXPECT_EQ(review(), fcDone) << "what the others answer is none of the user's business";
    EXPECT_EQ(ratings(kept), "000111000111111");
    EXPECT_EQ(ratings(removed), "044111400111111");
    EXPECT_EQ(ratings(listed), "111100111111111");
    EXPECT_EQ(ratings(dropped), "111104111111111");
    EXPECT_EQ(ratings(moved), "111100111111111") << "a plain link below them, to what leads to the agreed page";
}

// The same agreements are reviewed while my old home page answers in six ways. Only a permanent
// redirect to the start page of another site counts as the move of the whole site; then links to
// any page there stand for links to the old one.
TEST_F(Agreements, AreKeptByLinksToWhereMyWholeSiteHasMoved)
{
    const auto links = [this](const QString &to) { return pageWith("<a href='" + to + "'>Good tea</a><a href='/own'>Own</a>"); };
    const auto to = [](const QString &page) { return [=](TAgreement &terms) { terms.PartnerTo = page, terms.CheckSecondary = false; }; };
    const QString home = url("newshop"), teas = url("newshop", "/teas");
    // These six stand or fall together: they are satisfied in the rounds where my site has moved,
    // and gross violations in the others.
    const int moved[] = {
        agree("home", links(home)),
        agree("any", links(teas), to("")),
        agree("same", links(teas), to(url("shop", "/teas"))),
        agree("renamed", links(teas), to(url("shop", "/old-teas"))),
        agree("counter", links("/out?to=" + home), to("")),
        agree("detour", links("/go/17"), to("")),
    };
    // "edited" names the new address itself and is satisfied in every round. "other" links to a
    // different page than the agreed one, so the move doesn't help it.
    const int edited = agree("edited", links(teas), to(teas)), former = agree("former", goodPage());
    const int other = agree("other", links(url("newshop", "/cups")), to(teas)), sold = agree("sold", {.status = 302, .lines = {"Location: " + home.toUtf8()}});
    for (const QByteArray page : {"/teas", "/cups"})
        server.set(page, {});
    server.set("/old-teas", {.status = 301, .lines = {"Location: " + teas.toUtf8()}});
    for (const QByteArray &detour : {"/out?to=" + home.toUtf8(), QByteArray("/go/17")})
        server.set(detour, {.status = 302, .lines = {"Location: " + home.toUtf8()}});
    // 301 and 308 are permanent. A temporary 302, a redirect to a page below the start page, one
    // without a target and a 503 with a Location are no move.
    const struct { int status; QString next; bool isMine; } cases[] = {
        {301, home, true}, {308, home, true}, {302, home, false}, {301, url("newshop", "/my-shop"), false}, {301, "", false}, {503, home, false},
    };
    for (const auto &each : cases) {
        server.serve("/", [=](const WebRequest &request) {
            // All hosts share this handler. The dot matters: "shop." fits my old host, while
            // "newshop." doesn't and gets an ordinary page.
            return request.value("Host").startsWith("shop.") ? WebAnswer{.status = each.status, .lines = {"Location: " + each.next.toUtf8()}}
                                                             : WebAnswer{.body = "<a href='/'>Good tea</a>"};
        });
        review();
        for (const int id : moved)
            EXPECT_EQ(stored(id).Criteria[cPartnerLink], each.isMine ? rSatisfied : rGrossViolation)
                << each.status << ' ' << each.next << ' ' << stored(id).PartnerDomain;
        EXPECT_EQ(stored(edited).Criteria[cPartnerLink], rSatisfied);
        EXPECT_EQ(stored(other).Criteria[cPartnerLink], rGrossViolation);
        if (each.isMine) {
            EXPECT_EQ(stored(former).Criteria[cPartnerLink], rSatisfied);
            EXPECT_EQ(stored(sold).Criteria[cPartnerPage], rUnknown) << "a hotel's network could send everybody there";
        }
    }
}

// Links on other people's pages may lead to where my own login works, such as an address that
// deletes something. Following them with the saved login would carry that out in my name, so the
// review has to take the 401 as the answer.
TEST_F(Agreements, TakeNoLogInWhereLinksLead)
{
    const platform::SavedLogin login{.server = QString("shop.localhost:%1").arg(server.port()), .user = "me", .password = "secret"};
    platform::saveLogin(login);
    // Runs however the test ends, so that the saved login doesn't stay on the machine.
    const auto forget = qScopeGuard([&] { platform::removeLogin(login); });
    server.set("/staff?delete=all", {.status = 401, .lines = {"WWW-Authenticate: Basic realm=\"Staff\""}});
    server.set("/staff?delete=7", {.status = 401, .lines = {"WWW-Authenticate: Basic realm=\"Staff\""}});
    server.set("/friends", {.body = "<a href='http://other.test/'>Other</a> <a href='" + url("shop", "/staff?delete=7").toUtf8() + "'>Delete</a>"});
    server.set("/directory", {.body = "<a href='/staff?delete=" + url("c").toUtf8() + "'>Delete</a>"});
    agree("a", pageWith("<a href='SHOP/staff?delete=all'>Good tea</a>"), [](auto &terms) { terms.PartnerTo.clear(); });
    agree("b", {}, [this](auto &terms) { terms.Kind = akOutbound, terms.MyCheck = true, terms.MyFrom = url("www.shop", "/friends"); });
    agree("c", {}, [this](auto &terms) { terms.Kind = akOutbound, terms.MyCheck = true, terms.MyFrom = url("shop", "/directory"); });
    review();
    const auto requests = server.requests();
    // Exactly one request: the link was tried, and not once more after the refusal.
    for (const char *link : {"/staff?delete=all", "/staff?delete=7"})
        EXPECT_EQ(std::ranges::count(requests, link, &WebRequest::path), 1) << link;
    EXPECT_TRUE(std::ranges::all_of(requests, [](const WebRequest &each) { return each.value("Authorization").isEmpty(); }));
}

TEST_F(Agreements, WaitForNoPasswordWhereMySiteIsClosed)
{
    std::atomic<int> asked = 0;
    // Counts the calls and declines each: a count that begins at 1 isn't below zero. It refers to
    // the local counter, so it has to be taken back before the test returns.
    platform::setLoginPrompt([&](platform::SavedLogin &, bool &) { return ++asked < 0; });
    const auto cleanUp = qScopeGuard([] { platform::setLoginPrompt({}); });
    // The password is asked for only behind a redirect from my start page, which a review loads
    // even though the agreement itself is about the partner's page.
    server.set("/", {.status = 301, .lines = {"Location: /en/"}});
    server.set("/en/", {.status = 401, .lines = {"WWW-Authenticate: Basic realm=\"Soon\""}});
    agree("a", goodPage());
    review();
    EXPECT_EQ(asked, 0) << "a review at night would wait until the morning";
}

TEST_F(Agreements, AskNobodyInTheUsersNetworkForAPartner)
{
    const QString key = zqBase::RegDefaultProfileKey();
    const auto useProxy = [&](const QVariant &mode, const QString &proxy) {
        platform::Registry::setValue(key, "Proxy_Mode", mode);
        platform::Registry::setValue(key, "HTTP_Proxy", proxy);
    };
    // With its own server as the proxy the test can give a page to a public address without
    // leaving the machine. A proxy is asked with the whole address, hence the full URL as the path
    // below.
    useProxy(platform::Connection::Manual, server.address()); // as if the partner were far away
    const auto forget = qScopeGuard([&] { useProxy(platform::Connection::Direct, {}); });
    // An address in the local network that names my page in its query, and so looks like a counter
    // that should be followed.
    const QByteArray router = "http://127.0.0.1:" + QByteArray::number(server.port()) + "/restart?then=" + url("shop").toUtf8();
    server.set("http://9.9.9.9/links", {.body = "<title>Tea links</title><a href='" + router + "'>Good tea</a>"});
    agree("far", {}, [](TAgreement &terms) { terms.PartnerFrom = "http://9.9.9.9/links"; });
    review();
    const auto asked = [this](const char *path) {
        return std::ranges::count_if(server.requests(), [=](const WebRequest &each) { return each.path.contains(path); });
    };
    // Shows that the partner's page was really loaded; without that, finding no request for the
    // link would prove nothing.
    EXPECT_GT(asked("9.9.9.9/links"), 0);
    EXPECT_EQ(asked("/restart"), 0);
}

TEST_F(Agreements, AskEnginesThatHaveRules)
{
    constexpr int Engine = -93001;
    const auto knowledge = JXSECmn::ToolDatabase("SEKB");
    const auto cleanUp = qScopeGuard([&] { execute(*knowledge, "DELETE FROM SE_QUERY WHERE SE_ID IN (-93001, -10299)"); });
    // The first engine has two tools and so comes up twice, which the UPDATE OR INSERT statements
    // allow. The cast makes the first pair one of two ints, the type of the whole list.
    for (const auto &[engine, tool] : {std::pair(Engine, int(tiIndexed)), {Engine, tiAgreementIndex}, {-10299, tiLinks}}) {
        const QVariantMap which{{"SE", engine}, {"TOOL", tool}};
        execute(*knowledge, "UPDATE OR INSERT INTO SE (ID) VALUES (:SE)", {{"SE", engine}});
        execute(*knowledge, "UPDATE OR INSERT INTO SE_SEPLUGIN VALUES (:SE, :TOOL)", which);
        execute(*knowledge, "UPDATE OR INSERT INTO SE_QUERY VALUES (:SE, :TOOL, -1, :RULES)", {{"SE", engine}, {"TOOL", tool},
            {"RULES", "pause = 0\nnothing = Nothing\ntotal = About (\\d+)\nurl = " + server.url("/count?q={phrase}")}});
    }
    server.serve("/count", [](const WebRequest &request) {
        // The phrase is the last part of the address and ends with the host's name. "About 7" fits
        // the rule for the total, "Nothing" the one for no result, and "Pardon?" neither.
        return WebAnswer{.body = request.path.endsWith("listed") ? "About 7" : request.path.endsWith("dropped") ? "Nothing" : "Pardon?"};
    });
    ExecSql("UPDATE OR INSERT INTO INDEXSE VALUES (:SE)", {{"SE", Engine}});
    QList<int> ids;
    for (const char *host : {"listed", "dropped", "refused"}) {
        ids += agree(host, goodPage());
        AgreementSetIndexEngines(ids.last(), {Engine});
    }
    EXPECT_EQ(review(), fcErrors);
    // A total of 7 satisfies the index criterion and is stored as the TrafficRank. The page that
    // isn't indexed gets a violation, and the answer that fits no rule is unknown, which also
    // makes the review end with errors.
    EXPECT_EQ(ratings(ids[0]).substr(cIndex), "00");
    EXPECT_EQ(stored(ids[0]).Default().TrafficRank, 7);
    EXPECT_EQ(ratings(ids[1])[cIndex], '3');
    EXPECT_EQ(ratings(ids[2]).substr(cIndex), "21");
}

// A rating is worth something only for the addresses it was made for. Changing one term must turn
// the ratings that rest on it into 2, unknown, and leave the rest: a new MyTo gives "000022000",
// as only my page and my link depend on it.
TEST_F(Agreements, ForgetWhatBelongedToOtherAddresses)
{
    server.set("/mine", {.body = "<a href='" + url("a").toUtf8() + "'>A</a>"});
    const int id = agree("a", goodPage(), [this](TAgreement &terms) { terms.Kind = akReciprocal, terms.MyCheck = true, terms.MyFrom = url("shop", "/mine"); });
    const TAgreement terms = stored(id).Terms;
    const struct { QString TAgreement::*changed; const char *ratings; } cases[] = {
        {&TAgreement::LinkKeywords, "000000000"}, {&TAgreement::PartnerTo, "222200202"}, {&TAgreement::PartnerFrom, "222200222"},
        {&TAgreement::MyTo, "000022000"}, {&TAgreement::MyFrom, "000022000"},
    };
    for (const auto &each : cases) {
        // Puts the terms of the former round back, and the review then rates everything anew, so
        // that each change is seen alone. The é in the new value shows that such text is stored
        // unharmed.
        AgreementSetData(id, terms);
        EXPECT_EQ(review(), fcDone);
        TAgreement changed = terms;
        changed.*each.changed = "http://other.test/é";
        AgreementSetData(id, changed);
        EXPECT_TRUE(stored(id).Terms == changed);
        EXPECT_EQ(ratings(id).substr(0, 9), each.ratings);
    }
}

// While one page is held, the user changes a text, removes a user agent, moves one agreement to
// another address and deletes another. The running review has to save its results without undoing
// any of this.
TEST_F(Agreements, KeepWhatIsEditedDuringAReview)
{
    const int reworded = agreeOnHeldPage("a"), moved = agree("b", goodPage()), deleted = agree("c", goodPage());
    const auto check = start();
    waitUntilHeld();
    TjxPartnerAgreement edited = stored(reworded);
    edited.Terms.LinkText = "Best tea";
    edited.CheckData.removeLast();
    save(edited);
    edited = stored(moved);
    edited.Terms.PartnerFrom += "/new";
    save(edited);
    DeleteAgreement(deleted);
    release();

    EXPECT_EQ(finish(*check), fcDone);
    // Judged by the text as edited: the page still says "Good tea". The address is unchanged, so
    // what was loaded remains valid.
    EXPECT_EQ(stored(reworded).Criteria[cLinkText], rViolation);
    EXPECT_EQ(stored(reworded).CheckData.size(), 3);
    EXPECT_EQ(stored(reworded).Links.size(), 3);
    // The review loaded the former address, which says nothing about the new one, so the ratings
    // stay unknown.
    EXPECT_EQ(ratings(moved).substr(0, 2), "22");
    EXPECT_THAT(GetCheckedAgreements(projectId), ElementsAre(reworded, moved));
}

TEST_F(Agreements, KeepTheirResultWhenAStoppedReviewCannotJudgeThem)
{
    const int id = agree("a", goodPage()), halfDone = agree("b", goodPage());
    review();
    // Only the held page is wanted, in place of the good one that host "a" had. The second
    // agreement made along with it would disturb the review and is deleted.
    DeleteAgreement(agreeOnHeldPage("a"));
    const auto check = start();
    waitUntilHeld();
    ASSERT_TRUE(QTest::qWaitFor([&] { return check->Percent() > 0; }, 60'000)); // the other page has come
    check->Stop();
    EXPECT_EQ(finish(*check), fcStopped);
    EXPECT_FALSE(check->HasErrors());
    // Its page had come when the review was stopped, and the other's hadn't. Both keep the rating
    // of the first review instead of becoming unknown.
    EXPECT_EQ(stored(halfDone).Worst(), rNotApplicable);
    EXPECT_EQ(stored(id).Worst(), rNotApplicable);
}

TEST_F(Agreements, KeepTheirResultWhenStoppedBeforeItIsKnownWhereTheLinksLead)
{
    const int id = agree("a", goodPage());
    review();
    // Here the partner's page itself comes, but its new link leads to the held one. Until that
    // answers, the link might still lead to mine, so a missing link can't be stated yet.
    DeleteAgreement(agreeOnHeldPage("b"));
    server.set("/a", pageWith("<a href='/b'>Prices</a>"));
    const auto check = start();
    waitUntilHeld();
    check->Stop();
    EXPECT_EQ(finish(*check), fcStopped);
    EXPECT_EQ(stored(id).Worst(), rNotApplicable);
}

// A night without a network mustn't turn good agreements into bad ones. When no partner is
// reached, or everybody is sent to the same foreign page, the review reports errors and leaves the
// ratings alone.
TEST_F(Agreements, KeepTheirResultWithoutAConnection)
{
    const int ids[] = {agree("a", goodPage()), agree("b", goodPage())};
    review();
    server.set("/log-in", pageWith("Welcome to <a href='/'>our hotel</a>. <a href='http://127.0.0.1:1/'>Follow us</a>")); // whose network sends everybody there
    const QString nowhere = "http://gone.invalid/", hotel = url("hotel", "/log-in");
    // Both addresses fail, then one of them ends at the hotel, then both. A name under "invalid"
    // never resolves.
    for (const auto &[a, b] : {std::pair(nowhere, nowhere), {hotel, nowhere}, {hotel, hotel}}) {
        server.set("/a", {.status = 302, .lines = {"Location: " + a.toUtf8()}});
        server.set("/b", {.status = 302, .lines = {"Location: " + b.toUtf8()}});
        EXPECT_EQ(review(), fcErrors);
        for (const int id : ids)
            EXPECT_EQ(stored(id).Worst(), rNotApplicable) << a << ' ' << b;
    }
    // Each address now answers by itself, with pages that differ only in the hidden value. They
    // still have to be taken for one and the same page.
    for (const char *path : {"/a", "/b"}) // as others do, without sending anybody elsewhere
        server.set(path, pageWith((QByteArray("Welcome to <a href='/'>our hotel</a><input type=hidden name=next value='") + path + "'>").constData()));
    EXPECT_EQ(review(), fcErrors);
    for (const int id : ids)
        EXPECT_EQ(stored(id).Worst(), rNotApplicable) << "one page for all";
    // The counterpart: a 404 and a page of its own are different answers, so the partners are
    // reached and their missing links count.
    server.set("/a", {.status = 404});
    server.set("/b", pageWith("<a href='/'>Home</a>"));
    review();
    for (const int id : ids)
        EXPECT_EQ(stored(id).Worst(), rGrossViolation) << "others are reached";
}

TEST_F(Agreements, AreReviewedToTheEndAfterAPause)
{
    const int id = agreeOnHeldPage("a");
    const auto check = start();
    waitUntilHeld();
    check->Suspend();
    // Lets pending events be handled while the page is still held, so that the pause is in force
    // before the answer comes.
    QCoreApplication::processEvents();
    release();
    ASSERT_TRUE(QTest::qWaitFor([this] { return server.requests().size() >= 5; }, 60'000));
    // Gives a sixth request time to arrive. The five are one for my home page and four for his
    // page, one for each user agent.
    QTest::qWait(100);
    EXPECT_EQ(server.requests().size(), 5) << "my home page and his page, but the links' targets have to wait";
    check->Resume();
    EXPECT_EQ(finish(*check), fcDone);
    EXPECT_EQ(stored(id).Worst(), rNotApplicable);
}

// Added directly and not by agree(), so it has nothing but the defaults: four user agents and no
// page. Nothing can be rated, yet the review is done without an error.
TEST_F(Agreements, WithoutAChoiceOfAgentsHaveTheShippedOnes)
{
    project.add("a.test", ssPartner);
    const int id = AddAgreement(projectId, "a.test");
    EXPECT_FALSE(PartnerIs(projectId));
    PartnerSetActive(projectId, "a.test", true);
    EXPECT_TRUE(PartnerIs(projectId));
    EXPECT_EQ(review(), fcDone) << "there is no page to load";
    EXPECT_TRUE(stored(id).Terms.CheckAgents);
    EXPECT_EQ(stored(id).CheckData.size(), 4);
    EXPECT_EQ(stored(id).Worst(), rUnknown);
}

TEST_F(Agreements, AreCountedForTheirOwnProjectAndWhileActive)
{
    const PartnerProject other("http://other.test/");
    const int first = agree("a", {}), second = agree("a", {});
    // Inactive, so it is missing from the checked agreements and the count, and its kind isn't
    // marked in HasAgreement at the end.
    agree("a", {}, [](TAgreement &terms) { terms.Kind = akOutbound, terms.Active = false; });
    const QString idle = stored(agree("b", {})).PartnerDomain;
    other.add(idle, ssPartner);
    // The same site is an active partner in the other project and an idle one in this, so a query
    // that forgets the project would count it here.
    PartnerSetActive(other.Id, idle, true);
    PartnerSetActive(projectId, idle, false);
    const int written = project.add("written.test", ssPersonal);
    project.add("later.test", ssPostponed);
    project.add("new.test");
    // Three letters to one site, two of them for this project; its report has to say 2.
    for (const int owner : {projectId, projectId, other.Id})
        ExecSql("INSERT INTO LETTER (ID_PROJECT, ID_SITE, DATE_ON) VALUES (:P, :S, CURRENT_TIMESTAMP)", {{"P", owner}, {"S", written}});

    EXPECT_TRUE(PartnerIs(other.Id));
    EXPECT_THAT(GetCheckedAgreements(projectId), ElementsAre(first, second));
    EXPECT_EQ(GetPartnersSummary(projectId).Summary, "Partner domains: 1, Agreements: 2");
    EXPECT_EQ(GetSummaryReport(projectId, skAll).size(), 4);
    EXPECT_EQ(GetSummaryReport(projectId, skCorrespondence).at(0).Letters, 2);
    EXPECT_EQ(GetSummaryReport(projectId, skPostponed).at(0).Domain, "later.test");
    EXPECT_THAT(GetSummaryReport(projectId, skPartners).at(0).HasAgreement, ElementsAre(false, true, false, false));
}

// Each row is a kind with its shares in percent: no complaint, violations, gross violations.
// Unknown ratings are left out of the shares and only mark the row as incomplete; hidden
// agreements don't count at all.
TEST(AgreementsChart, LeavesOutTheUnknownAndTheHidden)
{
    TjxPartnerAgreements all;
    const auto add = [&](TAgreementKind kind, TRating worst, bool hidden = false) {
        all.Agreements.push_back({.Terms = {.Kind = kind}, .Hidden = hidden, .Criteria = {worst}});
    };
    const auto chart = [&] {
        const auto data = core::manager<jxFactory::IjxDataFactory>("jxFactory")->NewData();
        QStringList rows;
        // With nothing but unknown ratings there is no chart, and the list stays empty. The
        // function reads the agreements as they are at each call, so it also sees those added
        // later.
        if (GetChartReport(*data, all)) {
            for (auto row = data->Table("main")->FirstRow(); row; row = row->NextRow()) {
                rows += QString("%1 %2 %3 %4").arg(row->GetValue("category").toString(), row->GetValue("col_1").toString(),
                    row->GetValue("col_2").toString(), row->GetValue("col_3").toString());
            }
        }
        return rows;
    };
    add(akNoPartnership, rUnknown);
    EXPECT_THAT(chart(), ElementsAre());
    add(akInbound, rViolation);
    add(akInbound, rSatisfied, true);
    add(akOutbound, rGrossViolation);
    for (int i = 0; i < 7; ++i)
        add(akOutbound, rNotApplicable);
    add(akOutbound, rUnknown);
    // Outbound has eight known ratings: seven of eight are 87.5, shown as 88, and one is 12.5,
    // shown as 12, so the row still adds up to 100. Inbound has its one violation, as the
    // satisfied agreement is hidden.
    EXPECT_THAT(chart(), ElementsAre("Outbound (incomplete) 88 0 12", "Inbound 0 100 0"));
}

} // namespace
