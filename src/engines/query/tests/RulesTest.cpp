/*
 * Checks that TSERules, made from a text of rules, builds the right requests for a search engine
 * and reads its pages rightly. request turns a question into an address, form data and header
 * lines, and parse turns the returned page into results, a total and the way to the next page.
 * What parse gives goes back into the next question as next and before, and several tests rely on
 * that round trip. A page that can't be made out throws, which errorOf turns into text.
 */
#include "JXSEPars/Description.h"
#include "JXSEPars/PlainText.h"
#include "JXSEPars/Rules.h"
#include "platform/system/Files.h"
#include "print.h"
#include <QElapsedTimer>
#include <QTemporaryDir>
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
<div class="ad"><a href="https://ad.test/?srsltid=AfmB1&amp;b=2">Buy</a></div>
<div class="r"><a href="https://two.test/?b=2&amp;srsltid=AfmB2#:~:text=Two">T<wbr>wo</a><p>results near <b>New York (1)</b></p></div>)~";

// Gives an empty text if nothing was thrown, so it also shows that a page was accepted. Other
// types of exception pass through and fail the test.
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
    // {first} counts the results before the page, so two pages of 2 make 4. {from} in a later test
    // counts from one, so there page 2 begins at 3.
    EXPECT_EQ(rules.request({.phrase = "a&b c", .location = "New York", .page = 3}).url,
        "https://search.test/find?q=a%26b%20c&from=4&near=New%20York");
    EXPECT_EQ(rules.request({.phrase = "a", .next = {"https://search.test/p2"}}).url, "https://search.test/p2");

    // {host} is the host within the phrase, and the value of {Key} is asked of variable. Its line
    // break is percent-encoded in the post data and becomes a space in the header, where it would
    // otherwise begin a new line.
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
    // The entity is undone first, then target picks out the part after to=, and only then are the
    // percent signs decoded. Decoded sooner, %26 would be an ampersand and end the match at /a.
    EXPECT_EQ(one.Url, "https://one.test/a&b");
    EXPECT_EQ(one.Title, "One & only");
    EXPECT_EQ(one.Text, "First text");
    EXPECT_EQ(advertisement.Kind, 'a');
    EXPECT_EQ(advertisement.Url, "https://ad.test/?b=2");
    EXPECT_EQ(two.Url, "https://two.test/?b=2");
    EXPECT_EQ(two.Title, "Two");
    EXPECT_EQ(read.data.Total, 1234567);
    EXPECT_TRUE(read.next);
    EXPECT_EQ(read.data.LocationState, JXSEJobCmn::lsApplied);
}

TEST(Rules, TellWhatThePageIs)
{
    const TSERules rules(example);
    const auto parse = [&](const QString &html, const TSEQuestion &question) { return rules.parse(html, question, {}); };
    // The same page has a next one when it is asked for as page 1, but pages = 3 makes the third
    // the last.
    EXPECT_FALSE(parse(page, {.page = 3}).next);
    EXPECT_EQ(parse(page, {.location = "York"}).data.LocationState, JXSEJobCmn::lsNotAccepted);
    EXPECT_EQ(TSERules("url = http://a.test/\nnothing = none").parse("none", {.location = "York"}, {}).data.LocationState,
        JXSEJobCmn::lsNotOffered);
    EXPECT_TRUE(parse("<h1>unusual traffic", {}).refused);
    EXPECT_FALSE(parse(page + "<h1>unusual traffic", {}).refused) << "a result may speak of it";

    // Once the nothing rule matches, the ordinary results and the stated 1,234,567 are ignored,
    // and the advertisement is kept.
    const TSEPage nothing = parse("<p>No pages were found</p>" + page, {});
    EXPECT_EQ(nothing.data.Total, 0);
    ASSERT_EQ(nothing.data.Results.size(), 1) << "what is shown instead answers another question";
    EXPECT_EQ(nothing.data.Results[0].Kind, 'a');

    EXPECT_THAT(errorOf([&] { parse("<html>A new layout</html>", {}); }).toStdString(), testing::HasSubstr("wasn't understood"));
    EXPECT_THAT(errorOf([&] { parse("About 5 results", {}); }).toStdString(), testing::HasSubstr("wasn't understood"))
        << "there are results, but in a new layout";
    // The lone dot matches the total's expression but holds no digit, so it is no number. The 0
    // below is a valid answer.
    EXPECT_THAT(errorOf([&] { parse("About . results", {}); }).toStdString(), testing::HasSubstr("wasn't understood"));
    EXPECT_EQ(parse("About 0 results", {}).data.Total, 0);
    EXPECT_EQ(parse("<div class=\"r\"><a href=\"x\">x</a><p>y</p>", {}).data.Total, 1) << "the page holds them all";
    // On page 2 a lack of results merely ends the list, while the same text as page 1 threw above.
    EXPECT_FALSE(parse("About 5 results", {.page = 2}).next);
    EXPECT_THAT(errorOf([&] { parse({}, {}); }).toStdString(), testing::HasSubstr("wasn't understood"));
}

TEST(Rules, CalculateTotalsAndFollowTheNextLink)
{
    // The captured values stay texts, so the formula makes numbers of them: 12 * 1000 + 34 =
    // 12034.
    const TSERules rules(R"~(url = http://a.test/
value a = thousands: (\d+)
value b = ones: (\d+)
formula = Number(value.a) * 1000 + Number(value.b)
next = <a rel="next" href="(?<url>[^"]+)")~");
    const TSEPage read = rules.parse(R"(thousands: 12 ones: 34 <a rel="next" href="?p=2&amp;x">)", {}, "http://a.test/find?p=1");
    EXPECT_EQ(read.data.Total, 12034);
    EXPECT_EQ(read.data.Values["a"], "12");
    EXPECT_EQ(read.nextPage.url, "http://a.test/find?p=2&x");

    // The group name base64 asks for the match to be decoded. The sample has 27 characters, so its
    // final padding is missing, and the a1 before it stays outside the group.
    const TSERules packed("url = http://a.test/\nresult n = <a (?<url>[^>]+)>\ntarget = u=a1(?<base64>[^&]+)");
    const TSEPage unpacked = packed.parse("<a /ck?u=a1aHR0cHM6Ly9hLnRlc3QvP3E9w6Q&amp;n=1>", {}, {});
    EXPECT_EQ(unpacked.data.Results.value(0).Url, "https://a.test/?q=ä");

    // The word further isn't on these pages, so a full page and the total of 5000 lead to page 2.
    // That states no total and goes on because the question carries first.nextPage. Without this
    // it ends, as it does after a short page or once the total is reached.
    const TSERules pairs("url = http://a.test/\nsize = 2\nresult n = <a (?<url>[^>]+)>\ntotal = of (\\d+)\nnext = further");
    const TSEPage first = pairs.parse("<a 1><a 2> of 5000", {}, {}), second = pairs.parse("<a 3><a 4>", {.page = 2, .next = first.nextPage}, {});
    EXPECT_TRUE(first.next && second.next) << "whatever the link is called now";
    EXPECT_FALSE(pairs.parse("<a 5>", {.page = 3, .next = second.nextPage}, {}).next);
    EXPECT_FALSE(pairs.parse("<a 3><a 4> of 5000", {.page = 2}, {}).next);
    EXPECT_FALSE(pairs.parse("<a 1><a 2> of 2", {}, {}).next);
}

const QString listed = R"~(url = http://a.test/
result a = //li[class("ad")]
result n = //li
skip     = id("side")
link     = a/@href
site     = cite
title    = a
text     = p
total    = //h1
next     = //a[@rel="next"] | //button
offtopic = 3
)~";

// The address is derived from the title, so the same title gives the same result on two pages. The
// comparison with before depends on that.
QString items(const QStringList &titles)
{
    QString html;
    for (const QString &title : titles)
        html += QString("<li><a href='http://%1.test/'>%2</a></li>").arg(qHash(title) % 1000).arg(title);
    return html;
}

TEST(Rules, ReadElementsAsABrowserShowsThem)
{
    // The expected texts hold kind, address, title and text with a space between, so a missing
    // part leaves two spaces together. An li within a result isn't a result of its own, and one
    // taken as a isn't taken again as n. A cite serves as the address only if it is a whole one,
    // which 1.2K views and the shortened name are not.
    const struct { const char *what, *html, *expected; } cases[] = {
        {"markup in scripts, comments and templates",
            "<script>a = '</b><li>x</li>'</script><!-- <li>y --><template><li>z</li></template><li><a href=http://a.test/>A</a>", "n http://a.test/ A "},
        {"a script's tag in an attribute", "<li title='<script>'><a href=\"http://a.test/?a&amp;b\">A</a>", "n http://a.test/?a&b A "},
        {"lines and marked words", "<li><a>T<wbr>ea<style>b{}</style> <b>for</b> <b>two</b></a><p>One<br>two</p>", "n  Tea for two One two"},
        {"another declared character set", "<meta charset=windows-1251><li><a>Чай</a>", "n  Чай "},
        {"a class among others", "<li class='bad'><a>A</a></li><li class='x\nad'><a>B</a><ul><li>C</li></ul></li>", "n  A |a  B "},
        {"what is left out", "<ul id=side><li><a>A</a></li></ul><li><a>B</a>", "n  B "},
        {"behind the page's end", "<html><body><li><a>A</a></li></body></html><li><a>B</a>", "n  A |n  B "},
        {"a site", "<li><a href=/go?x>A</a><cite>www.bücher.test<i>› b</i></cite>", "n www.bücher.test A "},
        {"no sites", "<li><cite>1.2K views</cite></li><li><cite>https://www.a-long.na...</cite></li>", "n   |n   "},
    };
    for (const auto &c : cases) {
        QStringList read;
        for (const TSEResult &result : TSERules(listed).parse(c.html, {}, {}).data.Results)
            read += QStringList{QChar(result.Kind), result.Url, result.Title, result.Text}.join(' ');
        EXPECT_EQ(read.join('|'), c.expected) << c.what;
    }
    // The total must be told from the page number 2 and the range 11-20, and may be grouped by a
    // comma or a narrow space. The li provides a result to go with the total.
    for (const char *total : {"Page 2 of about 1,230 results", "約 1,230 件中 2 ページ目", "11-20 sur 1&#8239;230"})
        EXPECT_EQ(TSERules(listed).parse("<h1>" + QString(total) + "</h1><li>", {}, {}).data.Total, 1230) << total;
}

TEST(Rules, SendFormsAsABrowserDoes)
{
    const TSERules rules(listed);
    const auto second = [&](const QString &method) {
        // As in a browser, the unchecked box and the submit button that wasn't pressed are not
        // sent, while the pressed button adds p=2. POST keeps the action's query and sends the
        // fields apart, whereas get replaces the query with them.
        const QString form = "<li></li><form action='/find?old' method=" + method + "><input type=hidden name=q value='a&amp;ä'>"
            "<input type=checkbox name=off><input type=submit name=back><button name=p value=2>Next</button></form>";
        return rules.request({.page = 2, .next = rules.parse(form, {}, "http://a.test/x").nextPage});
    };
    EXPECT_EQ(second("POST").url, "http://a.test/find?old");
    EXPECT_EQ(second("POST").post, "q=a%26%C3%A4&p=2");
    EXPECT_EQ(second("get").url, "http://a.test/find?q=a%26%C3%A4&p=2");
    EXPECT_FALSE(second("get").post);
}

TEST(Rules, FindTheWayOnByItsNumberWhenItsNameHasChanged)
{
    // In the first case no link has rel=next, so the one whose text is the next page's number is
    // taken. The footnotes are also called 2, but lead to another host or path than the page's
    // own.
    const struct { const char *what, *pager, *next; int page = 1; } cases[] = {
        {"a link", "<a href='/find?p=1'>1</a> <a href='/find?p=2'><b>2</b></a> <a href='/find?p=2'>Onward</a>", "http://a.test/find?p=2"},
        {"a button", "<form action=/find;s=1><input name=q value=a><button name=p value=2>2</button></form>", "http://a.test/find;s=1?q=a&p=2"},
        {"a footnote", "<a href='http://b.test/find'>2</a> <a href='/go?u=b'>2</a>", ""},
        {"the last page", "<a href='/find?p=1'>1</a> <b>2</b>", "", 2},
    };
    for (const auto &c : cases) {
        const TSEPage read = TSERules(listed).parse(items({"a"}) + c.pager, {.page = c.page}, "http://a.test/find?q=a");
        EXPECT_EQ(read.nextPage.url, c.next) << c.what;
        EXPECT_EQ(read.next, *c.next != 0) << c.what;
    }
}

TEST(Rules, AskOnByTheAddressWhenThereAreNoLinks)
{
    // The part in brackets is left out of the first page's address. With no total given, a full
    // page is enough to try page 2, and before then shows whether that brings anything new.
    const TSERules rules("url = http://a.test/?q={phrase}[&s={from}]\nsize = 2\nresult n = <a (?<url>[^>]+)>\nnext = further");
    const TSEPage first = rules.parse("<a 1><a 2>", {}, {});
    EXPECT_TRUE(first.next);
    const TSEQuestion second{.phrase = "x", .page = 2, .next = first.nextPage, .before = first.data.Results};
    EXPECT_EQ(rules.request({.phrase = "x"}).url, "http://a.test/?q=x");
    EXPECT_EQ(rules.request(second).url, "http://a.test/?q=x&s=3");
    EXPECT_EQ(rules.parse("<a 3>", second, {}).data.Results.size(), 1);
    // Where the changed address has no effect, page 1 comes back. This ends the list instead of
    // failing.
    const TSEPage same = rules.parse("<a 1><a 2>", second, {});
    EXPECT_TRUE(same.data.Results.isEmpty() && !same.next) << "there were only two";
    EXPECT_THAT(errorOf([&] { rules.parse("<p>Please wait</p>", second, {}); }).toStdString(), testing::HasSubstr("wasn't understood"))
        << "nobody knows what lies there";
}

TEST(Rules, RefuseTheResultsOfAnotherQuery)
{
    const TSERules rules(listed);
    const QStringList titles{"Coffee in steam", "CAFÉS of Rome", "绿茶是什么", "Teaching, mit Paginierung", "Halı yıkama", "بازی آنلاین"};
    // A word inside another doesn't count: steam and Teaching contain tea, yet green tea is
    // refused. Case and accents are ignored, so cafe finds CAFÉS. One word of two is enough, but
    // one of three isn't, as the two phrases of three Chinese words show with one and two found. A
    // phrase without words, like +++, refuses nothing.
    const struct { const char *phrase; bool refused; } cases[] = {
        {"green tea", true}, {"红酒", true}, {"running shoes", true}, {"best coffee", false}, {"cafe", false}, {"绿茶的功效", false}, {"", false}, {"+++", false},
        {"www.leaf.test/coffee", true}, {"coffee.test", false}, {"www.xn--cafs-dpa.test/x", false}, {"Test. Coffee", false},
        {"coffee grinder with timer", true}, {"steaming cofee filetype:pdf -milk", false}, {"café in rome", false},
        {"绿茶 功效 禁忌", true}, {"什么 绿茶 好喝", false}, {"hali yikama", false}, {"HALI YIKAMA", false}, {"بازي", false},
    };
    for (const auto &c : cases)
        EXPECT_EQ(rules.parse(items(titles), {.phrase = c.phrase}, {}).refused, c.refused) << c.phrase;
    EXPECT_FALSE(rules.parse(items(titles.first(2)), {.phrase = "green tea"}, {}).refused) << "too few to tell";
    EXPECT_TRUE(rules.parse(items(titles) + "<li class=ad><a href='http://ad.test/'>Green tea</a></li>", {.phrase = "green tea"}, {}).refused);
    EXPECT_TRUE(rules.parse("<form><div class='g-recaptcha'></div></form>", {}, {}).refused) << "a check that no rule knows";
}

TEST(Rules, TakeNoPageForAnother)
{
    const TSERules rules(listed);
    const TSEQuestion second{.page = 2, .before = rules.parse(items({"a", "b", "c", "d", "e"}), {}, {}).data.Results};
    const auto error = [&](const QString &html) { return errorOf([&] { rules.parse(html, second, {}); }).toStdString(); };
    // Four of the five are known from page 1, though in another order. Two known ones of five pass
    // as overlap, and so does a single result.
    EXPECT_THAT(error(items({"b", "a", "c", "d", "x"})), testing::HasSubstr("page 1 again"));
    EXPECT_EQ(error(items({"d", "e", "f", "g", "h"})), "") << "pages may overlap";
    EXPECT_EQ(error(items({"e"})), "");
    EXPECT_THAT(error("<h1>50 results</h1><a rel=next href=3>"), testing::HasSubstr("wasn't understood"));
    // An earlier test gets a total of 1 from one result at the same size, because a page that
    // isn't full leaves nothing more to come.
    EXPECT_EQ(TSERules(listed + "size = 2").parse(items({"a", "b"}), {}, {}).data.Total, 0) << "a full page needn't hold them all";
}

TEST(Rules, NameTheLineThatIsWrong)
{
    const struct { const char *what, *text, *error; } cases[] = {
        {"unknown rule", "url = http://a.test/\nresults n = x", "Line 2"},
        {"unknown kind", "url = http://a.test/\nresult z = x", "Line 2"},
        {"bad expression", "url = http://a.test/\n\ntotal = (x", "Line 3"},
        {"bad path", "url = http://a.test/\nresult n = //li[", "Line 2"},
        {"path to a number", "url = http://a.test/\nskip = count(//li)", "Line 2"},
        {"results of two sorts", "url = http://a.test/\nresult n = //li\nresult a = <b>", "Line 3"},
        {"no address", "total = x", "no address"},
    };
    for (const auto &c : cases)
        EXPECT_THAT(errorOf([&] { TSERules rules(c.text); }).toStdString(), testing::HasSubstr(c.error)) << c.what;
}

// Each of these would keep a plain matcher busy for minutes.
TEST(Rules, OfAMisspeltSectionAreRefused)
{
    const QTemporaryDir folder;
    const QString file = folder.filePath("new.txt");
    // The first line lists the tools, and -1626 isn't one of them: two digits of -1662 are
    // swapped.
    platform::writeFile(file, "tools = -1659 -1662\n[all]\n[-1659 3]\n[-1626]\nurl = http://a.test/\n");
    EXPECT_THAT(errorOf([&] { readDescription(file); }).toStdString(), testing::HasSubstr("[-1626]"));
}

TEST(Rules, StopAtTheirLimitOnHostilePages)
{
    // 300,000 times the letter a with no b after it can be split up in countless ways by (a+)+b,
    // so the search has to be given up. The last case must reach its normal end instead: the class
    // has two million words, none of them x, so no result is found.
    const struct { const char *what; QString rule, page; const char *error = "too long"; } cases[] = {
        {"results without an end", "result n = <div class=\"r\"><a href=\"(?<url>[^\"]+)\">(?<title>.*?)</a>\\s*<p>",
            QString("<div class=\"r\"><a href=\"x\">").repeated(100'000)},
        {"nested repeats", "total = (a+)+b", QString("a").repeated(300'000)},
        {"a path that looks at all elements for each", "result n = //b[count(//i) = 1]", QString("<b></b><i></i>").repeated(20'000)},
        {"elements without end", "result n = //p", QString("<b>").repeated(1'000'000)},
        {"attributes without end", "result n = //p", "<p" + QString(" a=''").repeated(200'000) + '>'},
        {"several gaps", "total = <a.*?<b.*?<c.*?<d", QString("<a<b<c").repeated(50'000)},
        {"a class that is looked at for each heading", "result n = //h3[ancestor::*[class(\"x\")]]",
            "<div class='" + QString("a ").repeated(2'000'000) + "'>" + QString("<h3></h3>").repeated(5'000), "wasn't understood"},
    };
    for (const auto &c : cases) {
        const TSERules rules("url = http://a.test/\n" + c.rule);
        QElapsedTimer clock;
        clock.start();
        EXPECT_THAT(errorOf([&] { rules.parse(c.page, {}, {}); }).toStdString(), testing::HasSubstr(c.error)) << c.what;
        EXPECT_LT(clock.elapsed(), 15'000) << c.what;
    }
}

} // namespace
