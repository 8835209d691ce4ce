#include "JXSEPars/PlainText.h"
#include "JXSEPars/Rules.h"
#include "print.h"
#include <QElapsedTimer>
#include <gmock/gmock.h>

using namespace JXSEPars;
using JXSEJobCmn::TSEResult;

namespace {

const QString example = R"~(
# an engine of the tests
url      = https://search.test/find?q={phrase}&from={first}&near={location}
pause    = 3-9
pages    = 3
size     = 2
result n = <div class="r"><a href="(?<url>[^"]+)">(?<title>.*?)</a>\s*<p>(?<text>.*?)</p>
result a = <div class="ad"><a href="(?<url>[^"]+)">(?<title>.*?)</a>
target   = [?&]to=([^&]+)
total    = About ([\d.,\s]+) results
nothing  = <p>No pages were found
located  = results near <b>{location}</b>
refused  = <h1>unusual traffic
)~";

const QString page = R"~(<p>About 1,234,567 results</p>
<div class="r"><a href="/go?a=1&amp;to=https%3A%2F%2Fone.test%2Fa%26b">One &amp; <b>only</b></a>
  <p>First<br>text</p></div>
<div class="ad"><a href="https://ad.test/">Buy</a></div>
<div class="r"><a href="https://two.test/">T<wbr>wo</a><p>results near <b>New York (1)</b></p></div>)~";

QString errorOf(const std::function<void()> &work)
{
    try {
        work();
    } catch (const Exception &error) {
        return error.text();
    }
    return {};
}

TEST(Rules, MakeTheRequest)
{
    const TSERules rules(example);
    EXPECT_EQ(rules.pauseFrom, 3);
    EXPECT_EQ(rules.pauseTo, 9);
    EXPECT_EQ(rules.request({.phrase = "a&b c", .location = "New York", .page = 3}).url,
        "https://search.test/find?q=a%26b%20c&from=4&near=New%20York");
    EXPECT_EQ(rules.request({.phrase = "a", .next = "https://search.test/p2"}).url, "https://search.test/p2");

    const TSERules posted("url = http://{host}/\npost = q={phrase}&key={Key}\nheader = X-Key: {Key}\nrender = <ul");
    const TSERequest request = posted.request({.phrase = "www.a.test/b?c", .variable = [](const QString &name) {
        return name == u"Key" ? "1\r\nHost: evil 2" : QString();
    }});
    EXPECT_EQ(request.url, "http://www.a.test/");
    EXPECT_EQ(request.post, "q=www.a.test%2Fb%3Fc&key=1%0D%0AHost%3A%20evil%202");
    EXPECT_EQ(request.lines, QList<QByteArray>{"X-Key: 1 Host: evil 2"});
    EXPECT_EQ(request.render, "<ul");
    EXPECT_EQ(TSERules("url = {uule}").request({.location = "Austin,Texas,United States"}).url,
        "w%2BCAIQICIaQXVzdGluLFRleGFzLFVuaXRlZCBTdGF0ZXM%3D");
}

TEST(Rules, ReadTheResults)
{
    const TSEPage read = TSERules(example).parse(page, {.phrase = "x", .location = "New York (1)"}, "https://search.test/find");
    ASSERT_EQ(read.data.Results.size(), 3);
    const TSEResult &one = read.data.Results[0], &advertisement = read.data.Results[1], &two = read.data.Results[2];
    EXPECT_EQ(one.Url, "https://one.test/a&b");
    EXPECT_EQ(one.Title, "One & only");
    EXPECT_EQ(one.Text, "First text");
    EXPECT_EQ(advertisement.Kind, 'a');
    EXPECT_EQ(two.Title, "Two");
    EXPECT_EQ(read.data.Total, 1234567);
    EXPECT_TRUE(read.next);
    EXPECT_EQ(read.data.LocationState, JXSEJobCmn::lsApplied);
}

TEST(Rules, TellWhatThePageIs)
{
    const TSERules rules(example);
    const auto parse = [&](const QString &html, const TSEQuestion &question) { return rules.parse(html, question, {}); };
    EXPECT_FALSE(parse(page, {.page = 3}).next);
    EXPECT_EQ(parse(page, {.location = "York"}).data.LocationState, JXSEJobCmn::lsNotAccepted);
    EXPECT_EQ(TSERules("url = http://a.test/\nnothing = none").parse("none", {.location = "York"}, {}).data.LocationState,
        JXSEJobCmn::lsNotOffered);
    EXPECT_TRUE(parse("<h1>unusual traffic", {}).refused);
    EXPECT_FALSE(parse(page + "<h1>unusual traffic", {}).refused) << "a result may speak of it";

    const TSEPage nothing = parse("<p>No pages were found</p>" + page, {});
    EXPECT_EQ(nothing.data.Total, 0);
    ASSERT_EQ(nothing.data.Results.size(), 1) << "what is shown instead answers another question";
    EXPECT_EQ(nothing.data.Results[0].Kind, 'a');

    EXPECT_THAT(errorOf([&] { parse("<html>A new layout</html>", {}); }).toStdString(), testing::HasSubstr("wasn't understood"));
    EXPECT_THAT(errorOf([&] { parse("About 5 results", {}); }).toStdString(), testing::HasSubstr("wasn't understood"))
        << "there are results, but in a new layout";
    EXPECT_THAT(errorOf([&] { parse("About . results", {}); }).toStdString(), testing::HasSubstr("wasn't understood"));
    EXPECT_EQ(parse("About 0 results", {}).data.Total, 0);
    EXPECT_EQ(parse("<div class=\"r\"><a href=\"x\">x</a><p>y</p>", {}).data.Total, 1) << "the page holds them all";
    EXPECT_FALSE(parse("About 5 results", {.page = 2}).next);
    EXPECT_THAT(errorOf([&] { parse({}, {}); }).toStdString(), testing::HasSubstr("wasn't understood"));
}

TEST(Rules, CalculateTotalsAndFollowTheNextLink)
{
    const TSERules rules(R"~(url = http://a.test/
value a = thousands: (\d+)
value b = ones: (\d+)
formula = Number(value.a) * 1000 + Number(value.b)
next = <a rel="next" href="(?<url>[^"]+)")~");
    const TSEPage read = rules.parse(R"(thousands: 12 ones: 34 <a rel="next" href="?p=2&amp;x">)", {}, "http://a.test/find?p=1");
    EXPECT_EQ(read.data.Total, 12034);
    EXPECT_EQ(read.data.Values["a"], "12");
    EXPECT_EQ(read.nextUrl, "http://a.test/find?p=2&x");

    const TSERules packed("url = http://a.test/\nresult n = <a (?<url>[^>]+)>\ntarget = u=a1(?<base64>[^&]+)");
    const TSEPage unpacked = packed.parse("<a /ck?u=a1aHR0cHM6Ly9hLnRlc3QvP3E9w6Q&amp;n=1>", {}, {});
    EXPECT_EQ(unpacked.data.Results.value(0).Url, "https://a.test/?q=ä");
}

TEST(Rules, NameTheLineThatIsWrong)
{
    const struct { const char *what, *text, *error; } cases[] = {
        {"unknown rule", "url = http://a.test/\nresults n = x", "Line 2"},
        {"unknown kind", "url = http://a.test/\nresult z = x", "Line 2"},
        {"bad expression", "url = http://a.test/\n\ntotal = (x", "Line 3"},
        {"no address", "total = x", "no address"},
    };
    for (const auto &c : cases)
        EXPECT_THAT(errorOf([&] { TSERules rules(c.text); }).toStdString(), testing::HasSubstr(c.error)) << c.what;
}

// Each of these would keep a plain matcher busy for minutes.
TEST(Rules, StopAtTheirLimitOnHostilePages)
{
    const struct { const char *what; QString rule, page; } cases[] = {
        {"results without an end", "result n = <div class=\"r\"><a href=\"(?<url>[^\"]+)\">(?<title>.*?)</a>\\s*<p>",
            QString("<div class=\"r\"><a href=\"x\">").repeated(100'000)},
        {"nested repeats", "total = (a+)+b", QString("a").repeated(300'000)},
        {"several gaps", "total = <a.*?<b.*?<c.*?<d", QString("<a<b<c").repeated(50'000)},
    };
    for (const auto &c : cases) {
        const TSERules rules("url = http://a.test/\n" + c.rule);
        QElapsedTimer clock;
        clock.start();
        EXPECT_THAT(errorOf([&] { rules.parse(c.page, {}, {}); }).toStdString(), testing::HasSubstr("too long")) << c.what;
        EXPECT_LT(clock.elapsed(), 2000) << c.what;
    }
}

} // namespace
