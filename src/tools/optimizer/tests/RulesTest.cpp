/*
 * Serves a small site from web servers within the test, fetches and analyses it, and checks which
 * advice the rules give. A Change alters one thing in a fresh Site; adviceFor() puts the result on
 * the servers, runs a Fetch job and hands the measured values to Advise(), and faults() shortens
 * the answer to a line that can be compared. Other tests cover what must not be judged or waited
 * for: a share that is away, unknown values, and linked pages that may not be read.
 */
#include "Gradecore/Advice.h"
#include "Gradecore/Fetching.h"
#include "SilentShare.h"
#include "WebServer.h"
#include <gmock/gmock.h>

using namespace Gradecore;

namespace {

// Holds much that looks like a fault and is none: a noindex for another robot, a refresh meant for
// browsers without scripts, a title inside the svg, white text for print. The case without a
// change checks just that, and whatever another case raises comes from its change.
struct Site // well made, as sites are today
{
    QString path = "/green-tea/";
    // The white offer can be read because the theme gives .offer.big a dark background; without
    // the class big it is white on the white body.
    QString page = R"(<!doctype html><html lang=en><head><meta charset=utf-8><title>Green tea from Uji | Leaf &amp; Pot</title>
<meta name=viewport content="width=device-width, initial-scale=1">
<meta name=description content="Green tea picked in spring and sent within the week, with notes on how to brew it.">
<meta name=robots content="index, follow, max-image-preview:none, max-snippet: -1">
<meta name=otherbot content=noindex><meta name=keywords content="green tea, green tea bags">
<link rel=stylesheet href=/css/base.css><link rel=stylesheet href="/css/theme.css?v=3">
<style>.offer, .news { color: #fff }</style><script type=module src=/app.js></script>
<noscript><meta http-equiv=refresh content="0; url=/no-scripts"></noscript></head>
<body><header class="bar dark"><svg><title>Logo</title></svg><span>Leaf &amp; Pot</span><nav><a href=/>Green tea</a> <a href=/x>Green tea sets</a></nav></header>
<main><h1>Green tea</h1><p>Green tea is picked early. We love green tea. Green tea keeps for a year.</p>
<p class="offer big">Free delivery</p><iframe src=/map></iframe></main></body></html>)";
    // The import is relative to the sheet and not to the page, so it leads to /css/parts/bar.css.
    QString base = "/* the colors,\n   all of them */ @import url('parts/bar.css'); body { color: #222; background: white }\n"
                   "a:hover { background: #eee } @media print { p { color: #fff } }";
    QString theme = "main > .offer.big, .other { background-color: rgb(20, 90, 50) }";
    // Ends within the group for all robots, so a case can lengthen that group with a Disallow line
    // or begin a new one with User-agent.
    QString robots = "User-agent: GPTBot\nDisallow: /\nUser-agent: *\nDisallow: /cart\n";
    int robotsStatus = 200;
    QList<QByteArray> lines{};
};

// FetchPages() gets a pointer and fills the page in place, so the result is read from page after
// Run().
struct Fetch : TJobThread
{
    TPageSource page;
    void Execute() override { FetchPages(*this, {&page}); }
};

// The request starts at gate, which redirects to server. The robots.txt of gate bars everything,
// so if it were used, even the unchanged site would get a fault.
QList<TAdvice> adviceFor(const Site &site, const TdmSeData &rules)
{
    WebServer server, gate; // the file that counts is that of the host after redirects
    gate.set("/", {.status = 308, .lines = {"Location: " + server.url(site.path).toUtf8()}});
    gate.set("/robots.txt", {.body = "User-agent: *\nDisallow: /"});
    server.set(site.path.toUtf8(), {.lines = site.lines, .body = site.page.toUtf8()});
    server.set("/css/base.css", {.body = site.base.toUtf8()});
    server.set("/css/theme.css", {.body = site.theme.toUtf8()});
    server.set("/css/parts/bar.css", {.body = "header.bar.dark { background: #123; color: white }"});
    server.set("/robots.txt", {.status = site.robotsStatus, .body = site.robots.toUtf8()});
    Fetch job;
    job.page.URL = gate.url();
    job.Run();
    // Two sheets are linked by the page, and the third is the one that base.css imports.
    EXPECT_EQ(job.page.ExternalCSS.size(), 3);
    return Advise(rules, THTMLAnaliser(job.page).Analyse({"green tea"}, {TStopWords(), rules.Engine.RobotName()}).value(0));
}

// Gives the last character of the message id and the row, as in "1 MROB_NOINDEX", in the order of
// the advice. MESSAGE05 is the one id that is not taken for a fault.
std::string faults(const QList<TAdvice> &all)
{
    QStringList found;
    for (const TAdvice &advice : all)
        if (advice.Message.Id != "MESSAGE05")
            found += advice.Message.Id.back() + (' ' + advice.ParId);
    return found.join(", ").toStdString();
}

using Change = std::function<void(Site &)>;
// Replaces each occurrence, so "h1>" changes the opening and the closing tag. replace() says
// nothing when there is no match, and the case would then run on the unchanged page, hence the
// check. The closure keeps before as a bare pointer, so the text must outlive it, as a literal
// does.
Change put(const char *before, const QString &after)
{
    return [=](Site &site) {
        EXPECT_TRUE(site.page.contains(before)) << before;
        site.page.replace(before, after);
    };
}

} // namespace

// Passing takes two things: Run() has to come back at all, and the page has to carry an error.
TEST(LocalPage, IsGivenUpWhileItsShareIsAway)
{
    const SilentShare share;
    if (!share.isMounted)
        GTEST_SKIP() << "only root can mount";
    Fetch job;
    job.page = {"/mnt/a.html", true};
    job.Run(); // on threads that may be older than the share, unless this test runs alone
    EXPECT_TRUE(job.page.HasError());
}

// The faults must match exactly, so a change that sets off a second rule fails as well.
TEST(Rules, AreEachRaisedByTheirOwnChange)
{
    const char *title = "<title>Green tea from Uji | Leaf &amp; Pot</title>", *description = "Green tea picked in spring and sent within the week";
    // Titles are measured in columns: 10 for "green tea " and 26 signs of 2 make 62, while the
    // Thai signs above their letters add none, which leaves 10 + 18 = 28. The limit is tried from
    // both sides with 10 + 44 + 1 = 55 and 10 + 46 = 56. The description keeps 31 characters after
    // the replaced part, hence 9 + 31 = 40 and 10 + 130 + 31 = 171.
    const struct { const char *what; Change change; const char *faults, *saying = ""; } cases[] = {
        {"nothing", [](Site &) {}, ""},
        {"all robots barred", [](Site &s) { s.robots += "Disallow: /*tea/$"; }, "1 GEN_ROBOTS_ALLOW"},
        {"its crawler barred", [](Site &s) { s.robots += "User-agent: googlebot\nDisallow: /green"; }, "1 GEN_ROBOTS_ALLOW"},
        {"its crawler let in", [](Site &s) { s.robots += "Disallow: /\nUser-agent: Googlebot\nAllow: /"; }, ""},
        {"noindex", put("index, follow", "NoIndex"), "1 MROB_NOINDEX"},
        {"noindex for its crawler", put("otherbot", "Googlebot"), "1 MROB_NOINDEX"},
        {"noindex by the server", [](Site &s) { s.lines = {"X-Robots-Tag: noindex"}; }, "1 MROB_NOINDEX"},
        {"the same for another", [](Site &s) { s.lines = {"X-Robots-Tag: otherbot: nofollow, noindex"}; }, ""},
        {"none", put("index, follow", "none"), "1 MROB_NONE"},
        {"nofollow", put("index, follow", "nofollow"), "4 MROB_NOFOLLOW"},
        {"a redirect", put("</head>", "<meta http-equiv=Refresh content=\"5; URL='/new'\">"), "1 MRF_REDIRECT", "/new."},
        {"a reload", put("</head>", "<meta http-equiv=refresh content=\"300;url=/green-tea/\">"), ""},
        {"white on white", put("offer big", "offer"), "2 GEN_BGCOLTEXT", "“Free delivery” in &lt;p&gt;"},
        {"tiny", [](Site &s) { s.theme += ".big { font-size: 1px }"; }, "2 GEN_TINYPRES", "Free delivery"},
        {"stuffing", put("We love green tea", "Green tea, <b>green teas</b>"), "2 GEN_KWREPETIT", "(Body)"},
        {"no title", put(title, ""), "3 TTL_PRESENTS"},
        {"two titles", put("</head>", "<title>Shop</title>"), "3 TTL_NUMBER", "2 title tags"},
        {"short title", put(title, "<title>Green tea</title>"), "4 TTL_NUMCHAR", "only 9 characters"},
        {"short only in letters", put(title, "<title>緑茶 green tea</title>"), ""},
        {"title of 61 in wide ones", put(title, "<title>green tea " + QString(26, u'茶') + "</title>"), "4 TTL_NUMCHAR", "62 characters wide"},
        {"title with signs above its letters", put(title, "<title>Green tea " + QString("ชี่").repeated(18) + "</title>"), ""},
        {"title of 55", put(title, "<title>Green tea " + QString(44, 'x') + "&amp;</title>"), ""},
        {"title of 56", put(title, "<title>Green tea " + QString(46, 'x') + "</title>"), "4 TTL_NUMCHAR", "about 55"},
        {"title without it", put("<title>Green", "<title>Black"), "3 TTL_KWLACKS"},
        {"no description", put("name=description", "name=abstract"), "3 MDS_NUMBEROF", "no META description"},
        {"two descriptions", put("</head>", "<meta name=Description content=More>"), "3 MDS_NUMBEROF", "2 META descriptions"},
        {"short description", put(description, "Green tea"), "4 MDS_NUMCHAR", "only 40 characters"},
        {"long description", put(description, "Green tea " + QString(130, 'x')), "4 MDS_NUMCHAR", "is 171 characters"},
        {"description without it", put("Green tea picked", "Sencha picked"), "4 MDS_KWLACKS"},
        {"no H1", put("h1>", "h2>"), "3 HE2_TAGNUM"},
        {"H1 without it", put("<h1>Green tea", "<h1>Welcome"), "3 HE2_KWLACKS"},
        {"body without it", [](Site &s) { s.page = s.page.section("<body>", 0, 0) + "<h1>Welcome</h1>"; }, "3 BOD_KWLACKS, 3 HE2_KWLACKS"},
        {"frames", put("<iframe src=/map></iframe>", "<frameset><frame src=/map></frameset>"), "4 GEN_USESFRM"},
        {"address without it", [](Site &s) { s.path = "/p/17"; }, "4 PAGE_URL_KWASPART"},
    };
    const TdmSeData rules("Google and partners");
    QSet<QString> raised;
    for (const auto &c : cases) {
        Site site;
        c.change(site);
        const QList<TAdvice> all = adviceFor(site, rules);
        EXPECT_EQ(faults(all), c.faults) << c.what;
        for (const TAdvice &advice : all) {
            if (!advice.IsFault)
                continue;
            raised += advice.ParId;
            // Works on a copy, since remove() changes the text in place. The break hints have to
            // go because they could split the words that are looked for.
            EXPECT_THAT(QString(advice.Message.Text).remove("<wbr>").toStdString(), testing::HasSubstr(c.saying)) << c.what;
        }
    }
    // Whoever adds a rule has to add a case that raises it, or this loop fails.
    for (const QString &rule : rules.Rules.keys())
        EXPECT_TRUE(raised.contains(rule)) << "no change raises " << qPrintable(rule);
}

TEST(Rules, SayNothingOfWhatIsUnknown)
{
    const TdmSeData rules("General optimization");
    // Counts advice of either kind for this row. A 404 is a clear answer, as there is no file; a
    // 503 leaves open what the file says, so there must be no advice.
    const auto passed = [&](int robotsStatus) {
        return std::ranges::count(adviceFor({.robotsStatus = robotsStatus}, rules), "GEN_ROBOTS_ALLOW", &TAdvice::ParId);
    };
    EXPECT_EQ(passed(404), 1);
    EXPECT_EQ(passed(503), 0);
    // A figure that was not found or is empty must not be taken for 0 and blamed.
    EXPECT_TRUE(Advise(rules, {{"BOD_KWFRQ", TIT_NOTFND}, {"HE2_TAGNUM", ""}}).isEmpty());
}

TEST(Rules, HaveTheirEnginesInTheStoredOrder)
{
    const QList<TSearchEngine> engines = LoadEngineList();
    // ASSERT stops the test here, since the lines below index both entries.
    ASSERT_EQ(engines.size(), 2);
    EXPECT_EQ(engines[0].Code, -1604);
    EXPECT_EQ(engines[0].RobotName(), "Googlebot");
    EXPECT_TRUE(engines[1].IsGeneral());
}

TEST(LinkedPages, CountWhenTheyMayBeReadAndHaveText)
{
    // A page at a public address must not reach into a private network through its links, while a
    // page within that network may. A title is enough to count, unless a script may still fill the
    // page.
    const struct { const char *what; QString page; QByteArray body; size_t count; } cases[] = {
        {"a stranger's page links into a private network", "http://8.8.8.8/", "<title>Orders</title>", 0},
        {"a page of that network", "http://10.0.0.1/", "<title>Orders</title>", 1},
        {"a script fills it", "http://10.0.0.1/", "<title>Orders</title><script src=app.js></script>", 0},
    };
    struct Job : TJobThread
    {
        QStringList addresses;
        QString page;
        TLinkedPages linked;
        bool keep = false;
        void Execute() override { linked = FetchLinkedPages(*this, addresses, {.URL = page, .LoadedURL = page}, keep); }
    };
    WebServer intranet;
    for (const auto &c : cases) {
        intranet.set("/", {.body = c.body});
        Job job;
        job.addresses = {intranet.url()};
        job.page = c.page;
        job.Run();
        EXPECT_EQ(job.linked.size(), c.count) << c.what;
    }
    // The last case left the page with the script on the server, so the readable one is put back.
    intranet.set("/", {.body = cases[1].body});
    // The intranet page can be read in both rounds, so the other address alone decides about keep.
    // The first entry names std::pair because the list takes its type from it.
    for (const auto &[other, isKept] : {std::pair("http://gone.invalid/", true), {"http://offline.test/", false}}) {
        Job job;
        job.addresses = {intranet.url(), other};
        job.page = cases[1].page;
        job.Run();
        EXPECT_EQ(job.keep, isKept) << other;
    }
}
