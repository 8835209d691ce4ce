/*
 * Runs DoMetaKeywordScan against a local web server and checks which keywords it collects and on
 * how many pages it counts each. The scan takes a list of addresses and, if the flag is set, also
 * reads the pages of the same site that they link to, one step deep. It tells the progress
 * callback which listed or linked address it is at, and describes in a separate list what it
 * couldn't read. The result is the number of keywords, or -1 if nothing could be read or the scan
 * was stopped.
 */
#include "JXSEHttpPageScan/MetaKeywords.h"
#include "WebServer.h"
#include "print.h"
#include <gmock/gmock.h>

using namespace JXSEHttpPageScan;

static QStringList texts(const QList<TMetaKeyword> &keywords)
{
    QStringList texts;
    for (const TMetaKeyword &keyword : keywords)
        texts += keyword.Text + ' ' + QString::number(keyword.Pages);
    return texts;
}

TEST(MetaKeywords, AreCountedByPage)
{
    WebServer server;
    // "tee" is the same keyword as "Tee" and counts once for the page, double blanks shrink to
    // one, and empty pieces are dropped, which leaves two keywords. Of the links, /b#top, /b and
    // /old all end at one page.
    server.set("/", {.lines = {"Content-Type: text/html; charset=utf-8"},
                     .body = "<meta name=Keywords content='Tee,  grüner  Tee, tee,,'><a href='/b#top'>b</a><a href=/b>b</a><a href=/old>old</a><a href=mailto:a@b.test>mail</a><a href='httpx://a.test/'>x</a>"});
    // Its "tee" raises "Tee" to 2 under the first spelling. /c is two steps from the start, so
    // "far" must not turn up.
    server.set("/b", {.lines = {"Content-Type: text/html"}, .body = "<meta name=keywords content=tee><a href=/c>c</a>"});
    server.set("/old", {.status = 301, .lines = {"Location: /b"}});
    server.set("/c", {.lines = {"Content-Type: text/html"}, .body = "<meta name=keywords content=far>"});
    server.set("/busy", {.body = "<meta name=keywords content=tea><a href=/1>1</a><a href=/2>2</a><a href=/missing>3</a><a href=/members>4</a>"});
    server.set("/members", {.status = 401});
    // The target carries the wanted path in its query, by which it is known as a log-in page; its
    // "hotel" says nothing about /çay.
    server.set("/%C3%A7ay", {.status = 302, .lines = {"Location: /login?next=/%25C3%25A7ay"}});
    server.set("/login?next=/%25C3%25A7ay", {.body = "<meta name=keywords content=hotel>"});
    server.set("/1", {.status = 500});
    server.set("/2", {.status = 429});

    QStringList read;
    QList<TMetaKeyword> keywords;
    const auto progress = [&](const QString &address) { read += address; };
    // Three entries, but only one page is loaded. The result is 2 for its two keywords.
    EXPECT_EQ(DoMetaKeywordScan({server.address(), server.url(), "ftp://a.test/"}, false, keywords, progress, {}), 2);
    EXPECT_EQ(texts(keywords), (QStringList{"Tee 1", "grüner Tee 1"}));
    EXPECT_EQ(read, QStringList(server.url()));

    keywords.clear();
    EXPECT_EQ(DoMetaKeywordScan({server.url()}, true, keywords, progress, {}), 2);
    EXPECT_EQ(texts(keywords), (QStringList{"Tee 2", "grüner Tee 1"}));

    QStringList unread;
    EXPECT_EQ(DoMetaKeywordScan({server.url("/missing")}, true, keywords, progress, {}, &unread), -1);
    EXPECT_EQ(unread, QStringList(server.url("/missing") + ": The server answered: 404 Not Found"));
    EXPECT_EQ(DoMetaKeywordScan({server.url("/%C3%A7ay")}, true, keywords, progress, {}, &unread), -1) << "a log-in page";
    unread.clear();
    EXPECT_EQ(DoMetaKeywordScan({server.url("/busy")}, true, keywords, progress, {}, &unread), 1);
    // Only the 500 and the 429 are counted, under the first one's message. The missing page and
    // the one for members aren't worth a report.
    EXPECT_EQ(unread, QStringList("2 of the pages behind their links: The server answered: 500 Internal Server Error"));
    read.clear();
    std::stop_source stop;
    stop.request_stop();
    EXPECT_EQ(DoMetaKeywordScan({server.url()}, true, keywords, progress, stop.get_token()), -1);
    EXPECT_EQ(read, QStringList());
}

TEST(MetaKeywords, NeedNoCommas)
{
    // A comma between digits parts nothing, so "pot 1,5 l" stays whole. A short text without
    // separators is one keyword; the long one is taken word by word: 20 words, of which "tea" and
    // "and" come twice, make 18.
    const struct { QByteArray content; qsizetype count; } cases[] = {
        {"green tea", 1}, {"green tea; black tea", 2}, {"شاي أخضر، قهوة", 2}, {"green tea; black tea, pots", 3}, {"pot 1,5 l, green tea", 2}, {"loose green tea and black tea of the first harvest with pots and cups made by hand in small runs", 18}};
    for (const auto &c : cases) {
        WebServer server;
        server.set("/", {.body = "<meta name=keywords content='" + c.content + "'>"});
        QList<TMetaKeyword> keywords;
        DoMetaKeywordScan({server.url()}, false, keywords, [](const QString &) {}, {});
        EXPECT_EQ(keywords.size(), c.count) << c.content.toStdString();
    }
}

TEST(MetaKeywords, AreOnlyThoseOfTheSite)
{
    WebServer server;
    // The same server under another host name, so the page would be there if the scan asked for
    // it.
    const QByteArray other = "http://other.localhost:" + QByteArray::number(server.port()) + "/other";
    server.set("/", {.body = "<meta name=keywords content=own><a href='" + other + "'>a</a><a href=/go>b</a>"});
    server.set("/go", {.status = 302, .lines = {"Location: " + other}});
    server.set("/other", {.body = "<meta name=keywords content=foreign>"});
    QList<TMetaKeyword> keywords;
    QStringList read;
    DoMetaKeywordScan({server.url()}, true, keywords, [&](const QString &address) { read += address; }, {});
    EXPECT_EQ(texts(keywords), QStringList("own 1"));
    // /go belongs to the site and is asked, but the redirect from it leads to another host, whose
    // keywords don't count.
    EXPECT_EQ(read, (QStringList{server.url(), server.url("/go")}));
}
