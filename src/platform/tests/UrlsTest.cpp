#include "platform/network/Urls.h"
#include "print.h"
#include <gtest/gtest.h>

using namespace platform;

namespace {

TEST(Urls, AreSplit)
{
    const struct { QStringView url, scheme, user, password, host; int port; QStringView path, extra; } cases[] = {
        {u"http://a.test/x/y?q=1#f", u"http", u"", u"", u"a.test", 80, u"/x/y", u"?q=1#f"},
        {u"HTTPS://me:p%40ss@a.test:8443", u"HTTPS", u"me", u"p%40ss", u"a.test", 8443, u"", u""},
        {u"  www.a.test/x  ", u"", u"", u"", u"www.a.test", 0, u"/x", u""},
        {u"www.a.test:81?q=a:b@c", u"", u"", u"", u"www.a.test", 81, u"", u"?q=a:b@c"},
        {u"localhost:8080/x", u"", u"", u"", u"localhost", 8080, u"/x", u""},
        {u"http://[::1]:81/x", u"http", u"", u"", u"[::1]", 81, u"/x", u""},
        {u"http://a.test:x1/", u"http", u"", u"", u"a.test", -1, u"/", u""},
        {u"mailto:me@a.test?subject=x", u"mailto", u"", u"", u"", 0, u"me@a.test", u"?subject=x"},
        {u"javascript:open('http://a.test')", u"javascript", u"", u"", u"", 0, u"open('http://a.test')", u""},
        {u"tel:112", u"tel", u"", u"", u"", 0, u"112", u""},
        {u"/only/path", u"", u"", u"", u"", 0, u"/only/path", u""},
        {u"file:///etc/hosts", u"file", u"", u"", u"", 0, u"/etc/hosts", u""},
    };
    for (const auto &c : cases) {
        const auto parts = splitUrl(c.url);
        ASSERT_TRUE(parts) << c.url;
        const std::tuple found(parts->scheme, parts->user, parts->password, parts->host, parts->port, parts->path, parts->extra);
        EXPECT_EQ(found, std::tuple(c.scheme, c.user, c.password, c.host, c.port, c.path, c.extra)) << c.url;
    }
    for (const QStringView url : {u"", u"  ", u"http://", u"http:///?x"})
        EXPECT_FALSE(splitUrl(url)) << url;
}

TEST(Urls, LinksAreResolvedAsBrowsersDo)
{
    const QStringView base = u"http://a/b/c/d;p?q";
    const struct { QStringView base, link, expected; } cases[] = {
        {base, u"g:h", u"g:h"},
        {base, u"g", u"http://a/b/c/g"},
        {base, u"./g", u"http://a/b/c/g"},
        {base, u"g/", u"http://a/b/c/g/"},
        {base, u"/g", u"http://a/g"},
        {base, u"//g", u"http://g/"},
        {base, u"?y", u"http://a/b/c/d;p?y"},
        {base, u"g?y", u"http://a/b/c/g?y"},
        {base, u"#s", u"http://a/b/c/d;p?q#s"},
        {base, u"g?y#s", u"http://a/b/c/g?y#s"},
        {base, u";x", u"http://a/b/c/;x"},
        {base, u"", u"http://a/b/c/d;p?q"},
        {base, u".", u"http://a/b/c/"},
        {base, u"..", u"http://a/b/"},
        {base, u"../g", u"http://a/b/g"},
        {base, u"../..", u"http://a/"},
        {base, u"../../../../g", u"http://a/g"},
        {base, u"/./g", u"http://a/g"},
        {base, u"g.", u"http://a/b/c/g."},
        {base, u"..g", u"http://a/b/c/..g"},
        {base, u"./g/.", u"http://a/b/c/g/"},
        {base, u"g;x=1/../y", u"http://a/b/c/y"},
        {base, u"g?y/../x", u"http://a/b/c/g?y/../x"},
        {base, u"http:g", u"http://a/b/c/g"},
        {base, u"http:/g", u"http://a/g"},
        {base, u"https:/g", u"https://g/"},
        {base, u"%2E%2e/g", u"http://a/b/g"},
        {base, u" \n/x\ty \r", u"http://a/xy"},
        {base, u"\\x\\y?a\\b", u"http://a/x/y?a\\b"},
        {base, u"a//b/../c", u"http://a/b/c/a//c"},
        {base, u"x y/\u00e4", u"http://a/b/c/x y/\u00e4"},
        {base, u"mailto:x@a.test", u"mailto:x@a.test"},
        {base, u"JavaScript:Go('X')", u"javascript:Go('X')"},
        {base, u"https:g", u"https://g/"},
        {base, u"HTTP:///WWW.A.Test:80", u"http://www.a.test/"},
        {u"https://u:p@a.test:81", u"x", u"https://u:p@a.test:81/x"},
        {u"https://a.test", u"?x", u"https://a.test/?x"},
        {u"www.a.test/d/e", u"x", u"http://www.a.test/d/x"},
        {u"file:///a/b", u"../../c", u"file:///c"},
        {u"mailto:x", u"#y", u"mailto:x#y"},
        {u"mailto:x", u"y", {}},
        {u"", u"y", {}},
        {base, u"http://a b/", {}},
        {base, u"http://a:99999/", {}},
        {base, u"http://", {}},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(resolveUrl(c.base, c.link).value_or(QString()), c.expected) << c.base << " " << c.link;
    }
}

TEST(Urls, AreWrittenCanonically)
{
    const struct { QStringView url, canonical, server; } cases[] = {
        {u"http://a.test/x y/%20/../\u00e4\"?q=<\u20ac>", u"http://a.test/x%20y/%C3%A4%22?q=%3C%E2%82%AC%3E", u"http://a.test"},
        {u"WWW.A.test:8080", u"http://www.a.test:8080/", u"http://WWW.A.test:8080"},
        {u"https://me:x@b\u00fccher.test/", u"https://me:x@xn--bcher-kva.test/", u"https://me:x@b\u00fccher.test"},
        {u"mailto:a b", u"mailto:a%20b", u"mailto:"},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(canonicalUrl(c.url), c.canonical);
        EXPECT_EQ(serverUrl(c.url), c.server);
    }
    EXPECT_TRUE(withTimestamp(u"http://a.test/#top"_qs).startsWith(u"http://a.test/?ts="));
    EXPECT_TRUE(withTimestamp(u"http://a.test/?x#top"_qs).startsWith(u"http://a.test/?x&ts="));
    EXPECT_TRUE(withTimestamp(u"http://a.test/?x#top"_qs).endsWith(u"#top"));
}

TEST(Urls, AreShownAsPeopleTypeThem)
{
    EXPECT_EQ(platform::readableUrl("https://www.xn--mller-kva.test:8080/xn--a"), u"https://www.m\u00fcller.test:8080/xn--a");
    EXPECT_EQ(platform::readableUrl("nothing"), "nothing");
}

TEST(Urls, Ipv4AddressesAreFourNumbers)
{
    for (const QStringView text : {u"127.0.0.1", u"255.255.255.255"})
        EXPECT_TRUE(isIpv4(text));
    for (const QStringView text : {u"", u"127.1", u"1.2.3.256", u"1.2.3.4.5", u"1.2.3.", u"a.b.c.d", u"1.2.3.0004"})
        EXPECT_FALSE(isIpv4(text)) << text;
}

TEST(HttpDates, ReadInEveryFormOfServers)
{
    const QDateTime expected(QDate(1994, 11, 6), QTime(8, 49, 37), Qt::UTC);
    for (const char *text : {"Sun, 06 Nov 1994 08:49:37 GMT", "Sunday, 06-Nov-94 08:49:37 GMT", "Sun Nov  6 08:49:37 1994"})
        EXPECT_EQ(readHttpDate(text), expected) << text;
    EXPECT_EQ(httpDate(expected), "Sun, 06 Nov 1994 08:49:37 GMT");
    for (const char *text : {"", "0", "-1", "Sun, 31 Feb 1994 08:49:37 GMT", "yesterday"})
        EXPECT_FALSE(readHttpDate(text)) << text;
}

TEST(Digests, AreUpperCase)
{
    EXPECT_EQ(md5Text(QByteArrayView("abc")), u"900150983CD24FB0D6963F7D28E17F72"_qs);
    EXPECT_EQ(md5Text(QStringView(u"abc")), u"CE1473CF80C6B3FDA8E3DFC006ADC315"_qs);
}

} // namespace
