// Masks, equivalent addresses and the texts in which lists are stored.
#include "Crawlcommon/MasksAdv.h"
#include "Crawlcommon/ScannerConsts.h"
#include "Crawlobjects/uCommonObjs.h"
#include "Crawlobjects/uEquivalentList.h"
#include "platform/objects/Exception.h"
#include "print.h"
#include <gmock/gmock.h>

using namespace Crawlcommon;
using Crawlobjects::TEquivalentList;

TEST(Masks, MatchTheWholeText)
{
    const struct
    {
        const char *mask, *text;
        bool caseSensitive, expected;
    } cases[] = {
        {"*?", "", true, true},
        {"a?", "a", true, false},
        {"a[!b]", "a", true, false},
        {"a[!b]", "ac", true, true},
        {"A*", "abc", false, true},
        {"A*", "abc", true, false},
        {"Ä*", "äb", false, false},
        {"?", "ä", true, false},
        {"??", "ä", true, true},
        {"[a-c]x", "bx", true, true},
        {"[A-C]x", "bX", false, true},
        {"[a-]x]", "x", true, true},
        {"http://a.test/*.php?*=[0-9]", "http://a.test/b/c.php?id=7", true, true},
        {"*a*b", "aab", true, true},
        {"*ab", "aabab", true, true},
        {"*ab", "aba", true, false},
        {"", "a", true, false},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(MatchesMaskAdvanced(QString::fromUtf8(c.text), QString::fromUtf8(c.mask), c.caseSensitive), c.expected)
            << c.mask << " " << c.text;
    }
    EXPECT_FALSE(MatchesMaskList(u"a", {}, true));
    const QString evil = QStringLiteral("*a").repeated(30);
    EXPECT_FALSE(MatchesMaskAdvanced(QString(100'000, u'a') + u'b', evil, true));
}

TEST(Masks, FollowASiteThatHasMoved)
{
    const auto masks = ReadMasks({"http://www.a.test/forum/*", "http://a.test/*"}, true);
    EXPECT_TRUE(MatchesAny(u"https://a.test/forum/1", masks));
    EXPECT_TRUE(MatchesAny(u"http://a.test/x", masks));
    EXPECT_FALSE(MatchesAny(u"https://a.test/x", masks)) << "one of the whole site may be there to leave out its http pages";
}

TEST(Masks, FindAddressesInAnyScript)
{
    const char *const page = "http://www.xn--90alhpf1a.xn--p1ai/%D1%84%D0%BE%D1%80%D1%83%D0%BC/a%20b.html";
    for (const char *mask : {"*/форум/*", "http://зубной.рф/форум/*", "http://*.рф/*", "*/a b.html", "*/%D1%84*"})
        EXPECT_TRUE(MatchesAny(QString(page), ReadMasks({mask}, true))) << mask;
    EXPECT_FALSE(MatchesAny(QString(page), ReadMasks({"*/цены/*", "http://чай.рф/*"}, true)));
    EXPECT_TRUE(MatchesAny(u"https://a.test/%d1%84%d0%be%d1%80%d1%83%d0%bc/", ReadMasks({"http://a.test/форум/*"}, true)));
}

TEST(Masks, MayLeaveOutTheBeginningOfAnAddress)
{
    const struct { const char *mask; bool fits; } cases[] = {
        {"www.A.test/forum/*", true}, {"a.test/forum/*", true}, {"/forum/*", true}, {"forum/*", true}, {"/forum/1.html", true}, {"/чат/*", false},
        {"/forum", false}, {"orum/*", false}, {"b.test/forum/*", false}, {"ftp://www.a.test/*", false}, {"mailto:*", false}, {"/", false}, {"", false},
        {"a.test", true}, {"https://www.a.test", true}, {"https://www.a.test/", false}, {"b.test", false}, {".html", true}, {".pdf", false}};
    for (const auto &[mask, fits] : cases)
        EXPECT_EQ(MatchesAny(u"https://www.a.test/forum/1.html", ReadUrlMasks({mask}, true)), fits) << mask;
    EXPECT_TRUE(MatchesAny(u"http://localhost:8080/admin/", ReadUrlMasks({"localhost:8080/admin/*"}, true)));
}

TEST(Masks, OfSitesMayBeTypedInOneLineOrCopiedAsAddresses)
{
    const auto masks = ReadSiteMasks({"a.test, B.test;\"c.test\" ", "https://www.d.test/", "www.e.test/*"});
    for (const char *site : {"a.test", "b.test", "c.test", "d.test", "e.test"})
        EXPECT_TRUE(MatchesAny(QString(site), masks)) << site;
    EXPECT_FALSE(MatchesAny(u"test", masks));
}

TEST(Masks, TellWhereTheyAreInvalid)
{
    const struct
    {
        QString mask;
        int position;
    } cases[] = {{"[]", 2}, {"[!]", 3}, {"[a", 3}, {"[-a]", 2}, {QStringLiteral("*a").repeated(31), 62}};
    for (const auto &c : cases) {
        try {
            TMaskAdv mask(c.mask);
            ADD_FAILURE() << c.mask;
        } catch (const Exception &error) {
            EXPECT_EQ(error.text(), QStringLiteral("'%1' is an invalid mask at (%2)").arg(c.mask).arg(c.position));
        }
    }
}

TEST(Equivalents, AreFoundThroughPairsOfMasks)
{
    const TEquivalentList list({"http://www.a.test/*=http://a.test/*", "http://b.test/*=http://a.test/*", "http://a.test/*=x*y",
        "*/index.html=*/"}, Qt::CaseSensitive);
    EXPECT_EQ(list.GetCount(), 3);
    const struct
    {
        QString url;
        QStringList expected;
    } cases[] = {
        {"http://a.test/x#top", {"http://a.test/x#top", "http://www.a.test/x#top", "http://b.test/x#top"}},
        {"http://b.test/x", {"http://b.test/x", "http://a.test/x", "http://www.a.test/x"}},
        {"http://c.test/", {"http://c.test/", "http://c.test/index.html"}},
        {"http://c.test/x", {"http://c.test/x"}},
    };
    for (const auto &c : cases)
        EXPECT_EQ(list.GetEquals(c.url), c.expected);
}

TEST(CommaTexts, KeepEveryPart)
{
    const QStringList parts{"a", "", "b c", "say \"hi\"", "x,y", "n=v"};
    const QString text = CommaText(parts);
    EXPECT_EQ(text, QStringLiteral("a,\"\",\"b c\",\"say \"\"hi\"\"\",\"x,y\",n=v"));
    EXPECT_EQ(SplitCommaText(text), parts);
    EXPECT_EQ(SplitCommaText(u" a , b c,"), (QStringList{"a", "b", "c", ""}));
    EXPECT_EQ(SplitCommaText(u"\"open"), QStringList{"open"});
    EXPECT_EQ(CommaTextValue(text, u"N"), QStringLiteral("v"));
}

TEST(Fragments, BelongToWebAddressesOnly)
{
    EXPECT_EQ(CutAnchor("http://a.test/x#"), QStringLiteral("http://a.test/x"));
    EXPECT_TRUE(IsAnchored(u"http://a.test/x#"));
    EXPECT_EQ(GetAnchor("https://a.test/x#a#b"), QStringLiteral("a#b"));
    EXPECT_FALSE(IsAnchored(u"mailto:a@b.test?subject=#1"));
    EXPECT_EQ(Crawlobjects::URL2File("http://a.test/a%20b/c.html", "http://a.test/", "/My%20Site/index.html"), QStringLiteral("/My%20Site/a b/c.html"));
    EXPECT_EQ(Crawlobjects::URL2File("http://a.test/%7Eann/c.html", "http://a.test/~ann/", "/site/index.html"), QStringLiteral("/site/c.html"));
}
