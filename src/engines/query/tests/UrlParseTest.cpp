/*
 * Checks, mostly with tables of cases, how web addresses are split into a record and joined again,
 * matched against patterns, shortened by a base address and compared as sites, and how
 * international labels turn into ASCII and back. The address tables go through parsed(), and the
 * functions under test take the records it gives. Their expectations print the address, so a
 * failing row can be told from the others, which still run.
 */
#include "zqScanUtils/Punycode.h"
#include "zqScanUtils/SiteTest.h"
#include "print.h"
#include <gtest/gtest.h>

using namespace zqScanUtils;

namespace {

// Reads the text as UTF-8, which the cases with letters like "ü" need. Trouble with an address
// shows in the record's Flags, so a caller that cares has to look there.
TUrlParse parsed(const char *url, int options)
{
    TUrlParse record;
    UrlParse(record, QString::fromUtf8(url), options);
    return record;
}

TEST(UrlParse, ReadsAndRebuilds)
{
    // The options say how an address is read, the parts what is put together again. In the path
    // "%26" comes out as "&", but "%2F" stays, since a bare slash would split the path; in the
    // query "%26" stays too, as "&" divides parameters there. Port 65536 is one above the highest:
    // it sets ufBadPort, yet the host is still read.
    const struct { const char *url; int options, parts, flags; const char *expected; } cases[] = {
        {"HTTP://WWW.xn--Bcher-kva.Example:8080/K%C3%A4se%20%26%2Fx?q=a%26b+c#Top", uoAddress, upAll, 0,
            "http://www.bücher.example:8080/Käse &%2Fx?q=a%26b+c#Top"},
        {"http://example.com", uoAddress, upAll, 0, "http://example.com/"},
        {"  www.Example.com/shop/ ", uoAddress, 0x268, 0, "www.example.com/shop"},
        {"http://example.com/?id=5", uoAddress, 0x268, 0, "example.com/?id=5"},
        {"http://www.example.com/a", uoAddress, 0x108, 0, "example.com"},
        {"http://www.com/a", uoAddress | uoDropWww, 0x108, 0, "www.com"},
        {"//u%3A:p%40@example.com/", uoAddress, upAll, 0, "u%3A:p%40@example.com/"},
        {"example.com/?u=http://b.test/", uoResult, upPage, 0, "example.com/?u=http://b.test/"},
        {"http://a.test/%FF%0A%2525%C3", uoAddress, upAll, 0, "http://a.test/%FF%0A%2525%C3"},
        {"/about/us?x=1", 0x1007, upPage, ufNoHost, "/about/us?x=1"},
        {"http://example.com:80a/x", uoAddress, upHost, ufBadPort, "example.com"},
        {"http://example.com:65536/", uoAddress, upHost, ufBadPort, "example.com"},
        {"", uoAddress, upAll, ufBadHost, ""},
        {"http:///x", uoAddress, upPath, ufBadHost, "/x"},
        {"a..com", uoResult, upHost, ufBadHost, "a..com"},
        {"a b.com", uoResult, upHost, ufBadHost, "a b.com"},
        {"xn--example-.com", uoResult, upHost, 0, "xn--example-.com"},
    };
    for (const auto &c : cases) {
        const TUrlParse record = parsed(c.url, c.options);
        EXPECT_EQ(record.Flags, c.flags) << c.url;
        EXPECT_EQ(UrlToUnicode(record, c.parts), QString::fromUtf8(c.expected)) << c.url;
    }
    EXPECT_EQ(UrlToAnsi(parsed(cases[0].url, uoAddress), upAll),
        "http://www.xn--bcher-kva.example:8080/K%C3%A4se%20&%2Fx?q=a%26b+c#Top");
    const TUrlParse link = parsed("zarazi://visit_info?site_id=12", uoAddress);
    EXPECT_EQ(link.Host, "visit_info");
    EXPECT_EQ(link.Query, "site_id=12");
}

TEST(UrlParse, TellsWhatFallsUnderAPattern)
{
    // A pattern's path covers whole segments: "/shop" takes in "/shop/x", not "/shopping". An
    // asterisk at the end needs at least one more character, so "/shop*" leaves out "/shop"
    // itself, and "%2A" is a literal asterisk. A query has to match to its end unless an asterisk
    // follows.
    const struct { const char *pattern, *url; bool same, subdomains; } cases[] = {
        {"http://www.example.com/", "https://EXAMPLE.com/a", true, true},
        {"example.com", "blog.example.com/a", false, true},
        {"*.example.com", "a.example.com/", true, true},
        {"*.example.com", "b.a.example.com/", false, true},
        {"*.example.com", "example.com/", false, false},
        {"b?og.example.com/x", "blog.example.com/x/y", true, true},
        {"example.com/shop", "example.com/shop/x?y=1", true, true},
        {"example.com/shop", "example.com/shopping", false, false},
        {"example.com/shop*", "example.com/shop-2/x", true, true},
        {"example.com/shop*", "example.com/shop", false, false},
        {"example.com/s*p*", "example.com/stopspot", true, true},
        {"example.com/a%2Ab", "example.com/a*b", true, true},
        {"example.com/a%2Ab", "example.com/axb", false, false},
        {"example.com/p?id=5", "example.com/p?id=5&s=1", false, false},
        {"example.com/p?id=5*", "example.com/p?id=5&s=1", true, true},
        {"example.com?id=5", "example.com/?id=5", true, true},
        {"bücher.example", "http://xn--bcher-kva.example/x", true, true},
        {"/shop", "example.com/shop", false, false},
        {"example.com", "http://a..com/", false, false},
    };
    for (const auto &c : cases) {
        const TUrlParse url = parsed(c.url, uoResult), pattern = parsed(c.pattern, uoPattern);
        EXPECT_EQ(UrlEntry(url, pattern, ueSameHost), c.same) << c.pattern << " " << c.url;
        EXPECT_EQ(UrlEntry(url, pattern, ueSubdomains), c.subdomains) << c.pattern << " " << c.url;
    }
}

TEST(UrlParse, MakesAddressesRelative)
{
    // The base is cut off only where a whole segment ends, so "/shopping" keeps its host under the
    // base "/shop". Another port counts as another place, though upPage doesn't show it: ":81"
    // leaves "example.com/".
    const struct { const char *base, *url, *expected; } cases[] = {
        {"http://www.example.com/", "https://example.com/a/b?x=1#f", "/a/b?x=1"},
        {"example.com/shop", "http://example.com/shop/ab", "/ab"},
        {"example.com/shop", "http://example.com/shop", "/"},
        {"example.com/shop", "http://example.com/shopping", "example.com/shopping"},
        {"example.com/shop", "http://example.com/about", "example.com/about"},
        {"example.com", "http://blog.example.com/p/", "blog.example.com/p/"},
        {"example.com", "http://example.com:81/", "example.com/"},
    };
    for (const auto &c : cases) {
        TUrlParse url = parsed(c.url, uoAddress);
        UrlSkipBase(url, parsed(c.base, uoAddress));
        EXPECT_EQ(UrlToUnicode(url, upPage), c.expected) << c.url;
    }
}

TEST(UrlParse, HelpsWithSites)
{
    EXPECT_EQ(GetSiteUrlAfterDomain("a.test?u=http://b.test/c"), "/?u=http://b.test/c");
    EXPECT_EQ(UrlNormA("HTTP://Bücher.example/Käse", uoAddress, upAll), "http://xn--bcher-kva.example/K%C3%A4se");
    // A percent sign that begins no complete escape is escaped itself: "%4" becomes "%254", while
    // "%2F" stays as it is.
    EXPECT_EQ(UrlNormA("http://a.test/100%/%2F%4?%", uoAddress, upAll), "http://a.test/100%25/%2F%254?%25");
    EXPECT_EQ(GetSiteDomain("HTTPS://www.XN--Bcher-kva.example/x"), "bücher.example");
    EXPECT_EQ(GetSiteDomain("http:///"), "");
    EXPECT_EQ(RemoveHttpSlash("https://a.test/x//"), "a.test/x/");
    EXPECT_TRUE(CheckURLsLeftRight("http://www.a.test/x", "https://blog.a.test/x/y"));
    EXPECT_FALSE(CheckURLsLeftRight("http://a.test/x", "http://a.test/xy"));
    EXPECT_TRUE(TSiteTest({"http://a.test/Shop/"}, false).Owns(parsed("https://a.test/shop/Tea", uoResult))) << "on a Windows server";
    // As a mirror of a site, each spelling takes in the bare "new.test" too, unlike the pattern
    // "*.example.com" above, which leaves out "example.com".
    for (const char *mirror : {"www.new.test/*", "*.new.test", "https://*.new.test/*"}) {
        const TSiteTest moved({"http://a.test/", mirror}, false);
        EXPECT_TRUE(moved.Owns(parsed("https://www.new.test/", uoResult)) && moved.Owns(parsed("http://new.test/tea", uoResult))) << mirror;
        EXPECT_FALSE(moved.Owns(parsed("https://test/", uoResult)) || moved.Owns(parsed("https://other.test/", uoResult))) << mirror;
    }
    const auto parameters = UrlStrToParams("site_id=12&t=a%26b&empty");
    // ASSERT ends the test here if the count is wrong, for parameters[1] might not exist then.
    // "empty" counts although it has no value.
    ASSERT_EQ(parameters.size(), 3);
    EXPECT_EQ(parameters[1].second, "a&b");
}

TEST(Punycode, EncodesAndDecodes)
{
    // A label of ASCII letters alone still gets the closing hyphen: "abc" gives "abc-".
    const struct { const char *label, *ascii; } cases[] = {
        {"bücher", "bcher-kva"}, {"почемужеонинеговорятпорусски", "b1abfaaepdrnnbgefbadotcwatmq2g4l"}, {"他们为什么不说中文", "ihqwcrb4cv8a8dqg056pqjye"},
        {"3年B組金八先生", "3B-ww4c5e180e575a65lsy2b"}, {"💩", "ls8h"}, {"abc", "abc-"},
    };
    for (const auto &c : cases) {
        QString text;
        EXPECT_EQ(PunycodeEncode(QString::fromUtf8(c.label), text), pcSuccess);
        EXPECT_EQ(text, c.ascii);
        // Input and output are the same string here, which the decoder has to bear.
        EXPECT_EQ(PunycodeDecode(text, text), pcSuccess);
        EXPECT_EQ(text, QString::fromUtf8(c.label));
    }
    // A failed decoding must leave the output as it was, which the last check confirms for all
    // three failures.
    QString text = "kept";
    EXPECT_EQ(PunycodeDecode(u"a-é", text), pcBadInput);
    EXPECT_EQ(PunycodeDecode(u"99999999", text), pcOverflow);
    EXPECT_EQ(PunycodeDecode(QString(64, 'a'), text), pcBadInput) << "longer than any label";
    EXPECT_EQ(text, "kept");
}

} // namespace
