/*
 * Runs small pages through the analyzer and compares the outcome with literal expectations.
 * AnalyzeHead yields title, keywords and description. Analyze takes a page, its address and
 * optionally the response's header lines, and yields the links in Refs. The link tests turn the
 * refs into one string or look at the nofollow flag alone, so a table row is a complete case.
 */
#include "jxHtmlAnalyzer/HtmlAnalyzer.h"
#include <gtest/gtest.h>

using namespace jxHtmlAnalyzer;

TEST(HtmlAnalyzer, ReadsTheHead)
{
    // The svg's title comes first but belongs to the picture, so it must not win. Entities are
    // decoded and white space is folded: " Tea &amp;\n more " becomes "Tea & more".
    const TPageHead head = AnalyzeHead("<svg><title>Logo</title></svg><TITLE> Tea &amp;\n more </TITLE>"
                                       "<meta name=KEYWORDS content='green, black'><meta name=description content='Caf&eacute;'>");
    EXPECT_EQ(head.Title, "Tea & more");
    EXPECT_EQ(head.Keywords, "green, black");
    EXPECT_EQ(head.Description, "Café");
}

TEST(HtmlAnalyzer, TellsLinksApart)
{
    const struct { const char *html, *expected; } cases[] = {
        {"<a href='../x?a=1&amp;b=2'>Here</a>", "https://www.a.test/x?a=1&b=2 0 'Here' inbound"},
        {"<a href='http://A.test/'>Home</a>", "http://a.test/ 0 'Home' inbound"},
        {"<a href='//blog.a.test/' rel='noopener'>Blog</a>", "https://blog.a.test/ 0 'Blog'"},
        {"<a href='http://b.test/' rel='noopener No&#102;ollow'><img alt='Logo'></a>", "http://b.test/ 1 'Logo' nofollow"},
        {"<a href='http://b.test/' rel=sponsored>B</a>", "http://b.test/ 0 'B' nofollow"},
        {"<a href='http://b.test/' rel=ugc><svg><path/></svg></a>", "http://b.test/ 1 '' nofollow"},
        {"<meta name=Robots content='index,No&#102;ollow'><a href='http://b.test/'>B</a>", "http://b.test/ 0 'B' nofollow"},
        {"<meta name=robots content='follow, max-image-preview: none'><a href='http://b.test/'>B</a>", "http://b.test/ 0 'B'"},
        {"<a href='http://b.test/'><i><svg></svg></i><a href='http://c.test/'><svg><title>C</title></svg></a>", "http://c.test/ 0 'C'http://b.test/ 1 ''"},
        {"<a href='http://b.test/'><style>b { top: 0 }</style><svg><title>Leaf</title></svg><script>go()</script>Tea</a>", "http://b.test/ 0 'Tea'"},
        {"<a href='http://b.test/'> <i class=logo></i></a><a href='http://c.test/'></a>", "http://b.test/ 1 ''"},
        {"<noscript><iframe src='http://a.test/ns.html?id=GTM-X'></iframe></noscript><iframe src='http://b.test/w'></iframe>", "http://b.test/w 4 ''"},
        {"<a href='mailto:x@b.test'>M</a><a href='tel:1'>T</a><!-- <a href='http://b.test/'>B</a> -->", ""},
    };
    for (const auto &c : cases) {
        QString found;
        // Refs are joined without a separator. In the row with one link opened inside another, the
        // inner link to c.test is listed before the outer one.
        for (const TPageRef &ref : Analyze(c.html, "https://www.a.test/links/").Refs)
            found += QString("%1 %2 '%3'").arg(ref.Url.toLower()).arg(ref.Type).arg(ref.Text) + (ref.Nofollow ? " nofollow" : "") + (ref.IsInbound ? " inbound" : "");
        EXPECT_EQ(found.toStdString(), c.expected) << c.html;
    }
}

TEST(HtmlAnalyzer, HeedsTheServersRobotsTag)
{
    // A rule counts when it names no robot or names googlebot. Alone, "none" implies nofollow; as
    // the value of max-image-preview it says nothing about links.
    const struct { const char *line; bool nofollow; } cases[] = {
        {"x-robots-tag: noindex, NoFollow", true},
        {"X-Robots-Tag: googlebot: none", true},
        {"X-Robots-Tag: otherbot: nofollow", false},
        {"X-Robots-Tag: max-image-preview: none", false},
    };
    // value(0) yields a default ref if no link was found, where an index would read past the end.
    for (const auto &c : cases)
        EXPECT_EQ(Analyze("<a href='http://b.test/'>B</a>", "http://a.test/", {{"HTTP/1.1 200 OK", c.line}}).Refs.value(0).Nofollow, c.nofollow) << c.line;
}
