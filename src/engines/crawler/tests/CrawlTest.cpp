// Whole crawls of small sites on a server of our own.
#include "Crawlcfg/uConfObjs.h"
#include "Crawlcommon/ScannerConsts.h"
#include "Crawldbstore/uDBStorage.h"
#include "Crawlvstore/uVStorage.h"
#include "WebServer.h"
#include "core/Coreinst.h"
#include "jobqueue/Queue.h"
#include "print.h"
#include "scanner/uScanner.h"
#include "zqBase/BaseThread.h"
#include <QDeadlineTimer>
#include <QElapsedTimer>
#include <gmock/gmock.h>
#include <list>

using namespace Crawlopsintf;
using scanner::TBaseScannerHandler;
using zqBase::TBaseThread;
using namespace std::chrono_literals;

namespace {

struct EndHandler : TBaseScannerHandler
{
    platform::Event ended{platform::Event::Manual};
    void OnControlJobAfterRun(IScanner &, TBaseThread &) override { ended.set(); }
};

class Crawl
{
public:
    explicit Crawl(const QString &url, const QVariantMap &options = {}, const QString &database = {}) : m_scanner(scanner::CreateScanner(std::make_shared<Crawlcfg::TBaseLinkedParams>()))
    {
        static std::atomic<int> group = 100;
        m_scanner->SetJobID(++group);
        for (auto option = options.begin(); option != options.end(); ++option)
            m_scanner->GetOptions()->SetValue(option.key(), option.value());
        m_scanner->GetOptions()->SetValue("InitialURL", url);
        storage = database.isEmpty() ? Crawlvstore::CreateVPageStorage(m_scanner) : Crawldbstore::CreateDBPageStorage(database, 1, m_scanner);
        m_scanner->GetOptions()->SetValue("Storage", toVariant(storage));
        m_scanner->RegisterHandler("End", m_end);
        m_scanner->SwitchHandler("End", true);
        m_scanner->SwitchHandler("SiteScannerAnalyse", true);
    }
    ~Crawl() { m_scanner->ReleaseStorage(); }
    IScanner *operator->() const { return m_scanner.get(); }

    void run(void (IScanner::*start)() = &IScanner::Start)
    {
        m_end->ended.reset();
        ((*m_scanner).*start)();
        wait();
    }
    void wait() { ASSERT_TRUE(platform::waitFor(m_end->ended, 200s)) << "the crawl doesn't end"; }

    // "200 1 /page" for each page: status, depth, address without the server.
    QStringList pages(const QString &server) const
    {
        QStringList lines;
        for (const int id : storage->GetAllPageIDs()) {
            const TPage page = *storage->Page(id);
            lines += QStringLiteral("%1 %2 %3").arg(page.RespCode).arg(page.Deep).arg(QString(page.URL).remove(server));
        }
        lines.sort();
        return lines;
    }
    TPage page(const QString &path) const
    {
        const QString url = m_scanner->GetSiteURL();
        for (const int id : storage->GetAllPageIDs()) {
            if (storage->Page(id)->URL == url.first(url.indexOf(u'/', 8)) + path)
                return *storage->Page(id);
        }
        return {};
    }
    QStringList links(const QString &path) const
    {
        const QString url = m_scanner->GetSiteURL();
        QStringList lines;
        for (const int id : storage->GetRecord(page(path).ID)->GetOutLinkIDs()) {
            const TLink link = *storage->Link(id);
            lines += QString::fromLatin1(link.Source) + u' ' + QString(link.URL).remove(url.first(url.indexOf(u'/', 8)));
        }
        return lines;
    }
    Ref<IPageStorage> storage;

private:
    const Ref<IScanner> m_scanner;
    const std::shared_ptr<EndHandler> m_end = std::make_shared<EndHandler>();
};

WebAnswer page(const QByteArray &body, const QByteArray &type = "text/html")
{
    return {.lines = {"Content-Type: " + type}, .body = body};
}

} // namespace

TEST(Crawl, FindsEveryPageOfAnOddSiteOnce)
{
    WebServer server;
    const QByteArray port = QByteArray::number(server.port()), self = "http://127.0.0.1:" + port;
    server.set("/", page("<a href=a.html>a</a><a href='/b/../a.html?add-to-cart=7#x'>again</a><a href='" + self + "//a.html'>again</a>"
        "<a href=' HTTP://127.0.0.1:" + port + "/a\n.html '>again</a><a href='a.html?PHPSESSID=0123456789abcdef0'>again</a><a href='a.html?replytocom=7'>again</a>"
        "<a href='http:// www.a.test/'>broken</a><a href='http://'>nothing</a><a href='javascript:go()'>script</a><a href='news:x'>news</a>"
        "<a href='mailto:a@b.test'>mail</a><a href='\xc3\xa4 b'>encoded</a><a href='%C3%A4%20b'>again</a><img src=i.png>"
        "<a href=loop>loop</a><a href=chain?0>chain</a><a href=/deep/x/>deep</a><a href=cut>cut</a><a href=packed>packed</a>"
        "<a href=chunked>chunked</a><a href=nul>nul</a><a href=open>open</a><a href=cyrillic>cyrillic</a><a href=untyped>untyped</a>"
        "<a href=missing>missing</a><a href=/calendar?1>calendar</a><a href=endless>endless</a>"));
    server.set("/a.html", page("<base href='/c/'><a href=d.html>d</a>"));
    server.set("/c/d.html", page("<meta http-equiv=refresh content='0;url=/e.html'>"));
    server.set("/e.html", page("<a href=a.html>back</a>"));
    server.set("/%C3%A4%20b", page("x"));
    server.set("/i.png", page("PNG", "image/png"));
    server.set("/loop", {.status = 302, .lines = {"Location: loop2"}});
    server.set("/loop2", {.status = 302, .lines = {"Location: /loop"}});
    server.serve("/chain", [](const WebRequest &request) {
        const int number = request.path.split('?').value(1).toInt();
        return WebAnswer{.status = 301, .lines = {"Location: /chain?" + QByteArray::number(number + 1)}};
    });
    for (int i = 1; i < 20; ++i)
        server.set("/deep/" + QByteArray("x/").repeated(i), page("<a href=x/>deeper</a>"));
    server.set("/cut", {.lines = {"Content-Type: text/html"}, .body = "<a href=in-cut>1</a><a href=cut-off>", .breakAfter = 30});
    server.set("/packed", {.lines = {"Content-Type: text/html", "Content-Encoding: gzip"}, .body = gzipped("<a href=in-packed>x</a>" + QByteArray(5000, ' '))});
    server.set("/chunked", {.lines = {"Content-Type: text/html"}, .body = "<a href=in-chunked>x</a>", .chunked = true, .piece = 5});
    server.set("/nul", page(QByteArray("<a\0 href=in-nul>x</a><a href=in-nul>\0</a>", 41)));
    server.set("/open", page(QByteArray("<b>").repeated(20'000) + "<a href=in-open>x</a>"));
    server.set("/cyrillic", page("<title>\xcf\xf0\xe8</title>", "text/html; charset=windows-1251"));
    server.set("/untyped", {.body = "<!DOCTYPE html><a href=in-untyped>x</a>"});
    server.set("/endless", {.lines = {"Content-Type: text/html"}, .body = "<a href=in-endless>x</a>" + QByteArray(20 << 20, ' '), .chunked = true, .piece = 1 << 20});
    for (const char *inner : {"/in-cut", "/in-endless", "/in-packed", "/in-chunked", "/in-nul", "/in-open", "/in-untyped"})
        server.set(inner, page("x"));
    server.set("/in-chunked", {.lines = {"Content-Type: text/html", "Refresh: 0; url=/sent"}});
    server.set("/sent", page("x"));
    server.serve("/calendar", [](const WebRequest &request) {
        return page("<a href='/calendar?" + QByteArray::number(request.path.split('?').value(1).toInt() + 1) + "'>next month</a>");
    });

    Crawl crawl(server.url(), {{"ScanLimit", 1}, {"ScanDeep", 12}});
    crawl.run();

    QStringList expected{"0 1 news:x", "1 1 mailto:a@b.test", "11001 1 http://%20www.a.test/", "200 0 /", "200 1 /%C3%A4%20b", "200 1 /a.html", "200 1 /chunked", "200 1 /cut",
        "200 1 /cyrillic", "200 1 /endless", "200 1 /i.png", "200 1 /nul", "200 1 /open", "200 1 /packed", "200 1 /untyped", "200 2 /c/d.html", "200 2 /e.html",
        "200 2 /in-chunked", "200 2 /in-cut", "200 2 /in-endless", "200 2 /in-nul", "200 2 /in-open", "200 2 /in-packed", "200 2 /in-untyped", "200 2 /sent", "302 1 /loop",
        "302 1 /loop2", "404 1 /missing"};
    for (int i = 0; i <= 20; ++i)
        expected += QStringLiteral("301 1 /chain?%1").arg(i);
    for (int i = 1; i <= 8; ++i)
        expected += QStringLiteral("200 %1 /deep/%2").arg(i).arg(QStringLiteral("x/").repeated(i));
    for (int i = 1; i <= 12; ++i)
        expected += QStringLiteral("200 %1 /calendar?%1").arg(i);
    expected.sort();
    EXPECT_EQ(crawl.pages(server.url("")), expected);

    QStringList asked;
    for (const WebRequest &request : server.requests())
        asked += QString::fromLatin1(request.path);
    EXPECT_EQ(asked.removeAll("/cut"), 2) << "what broke off is tried again";
    EXPECT_EQ(asked.removeDuplicates(), 0) << "no other page is";
    EXPECT_EQ(crawl.page("/cyrillic").Title, QStringLiteral("При"));
    EXPECT_EQ(crawl.page("/loop").CondPhrase, QStringLiteral("302 Found --> loop2"));
    EXPECT_TRUE(crawl.page("/cut").CondPhrase.startsWith(u" OK - ")) << crawl.page("/cut").CondPhrase.toStdString();
    EXPECT_EQ(crawl.page("/endless").SizeN, 16 << 20) << "enough is enough";
    EXPECT_EQ(crawl.page("/packed").SizeN, 5023) << "unpacked";
    EXPECT_EQ(crawl.page("/calendar?12").CondPhrase, QStringLiteral("Not checked - Reached 12 clicks away from initial URL"));
    EXPECT_EQ(crawl.links("/"), (QStringList{"A.HREF /a.html", "A.HREF /a.html", "A.HREF /a.html", "A.HREF /a.html", "A.HREF /a.html",
        "A.HREF /a.html", "A.HREF http://%20www.a.test/", "A.HREF news:x", "A.HREF mailto:a@b.test", "A.HREF /%C3%A4%20b", "A.HREF /%C3%A4%20b", "IMG.SRC /i.png", "A.HREF /loop", "A.HREF /chain?0",
        "A.HREF /deep/x/", "A.HREF /cut", "A.HREF /packed", "A.HREF /chunked", "A.HREF /nul", "A.HREF /open", "A.HREF /cyrillic",
        "A.HREF /untyped", "A.HREF /missing", "A.HREF /calendar?1", "A.HREF /endless"}));
}

TEST(Crawl, ManyAtOnceEndWithFewConnections)
{
    const auto usual = core::Core()->Obtain("jobqueue");
    core::Core()->Register("jobqueue", jobqueue::CreateQueue(2));
    const auto restore = qScopeGuard([&] { core::Core()->Register("jobqueue", usual); });
    WebServer server;
    server.set("/", page("<a href=/a>a</a>"));
    server.set("/a", page("x"));
    std::list<Crawl> crawls;
    for (int i = 0; i < 4; ++i)
        crawls.emplace_back(server.url())->Start();
    for (Crawl &crawl : crawls) {
        crawl.wait();
        EXPECT_EQ(crawl.pages(server.url("")), QStringList({"200 0 /", "200 1 /a"}));
    }
}

TEST(Crawl, LogsInOnlyAtItsOwnSite)
{
    WebServer site, other;
    for (WebServer *server : {&site, &other}) {
        server->serve("/", [&](const WebRequest &request) {
            if (request.value("Authorization").isEmpty())
                return WebAnswer{.status = 401, .lines = {"WWW-Authenticate: Basic realm=\"Staff\""}};
            return WebAnswer{.lines = {"Content-Type: text/html"}, .body = "<a href='http://localhost:" + QByteArray::number(other.port()) + "/'>Other</a>"};
        });
        platform::saveLogin({.server = "localhost:" + QString::number(server->port()), .user = "me", .password = "secret"});
    }
    platform::saveLogin({.server = site.address(), .user = "me", .password = "secret"});
    Crawl crawl(site.url());
    crawl.run();
    const QString otherUrl = QString("http://localhost:%1/").arg(other.port());
    EXPECT_EQ(crawl.pages({}), QStringList({"200 0 " + site.url(), "401 1 " + otherUrl}));
    site.set("/", {.status = 302, .lines = {"Location: " + otherUrl.toLatin1()}});
    for (const bool follows : {false, true})
        Crawl(site.url(), {{"http_AutoRedirect", follows}}).run();
    EXPECT_GT(other.requests().size(), 3);
    for (const WebRequest &request : other.requests())
        EXPECT_EQ(request.value("Authorization"), "") << qPrintable(request.path);
    for (const platform::SavedLogin &login : platform::savedLogins())
        platform::removeLogin(login);
}

TEST(Crawl, TellsNoLogInOfALink)
{
    WebServer server;
    const QByteArray withLogin = server.url("/staff").replace("//", "//ann:secret@").toUtf8();
    server.set("/", page("<a href=/tea>Tea</a><a href=" + withLogin + ">Staff</a><a href=ftp://ann:secret@127.0.0.1:1/>Files</a>"));
    server.set("/staff", page("<a href=/tea>Tea</a>"));
    server.set("/tea", page("Tea"));
    Crawl crawl(server.url());
    crawl.run();
    EXPECT_EQ(crawl.pages(server.url("")).filter("200"), QStringList({"200 0 /", "200 1 /staff", "200 1 /tea"}));
    EXPECT_TRUE(crawl.pages({}).join(u' ').contains("ftp://ann:secret@")) << "the server wants it";
}

// A saved log-in opens the staff's pages to the crawl, and many of them delete by a plain link.
TEST(Crawl, OnlyReads)
{
    const QByteArrayList acting{"/posts/delete/7", "/posts/7/delete", "/posts/9/del%65te", "/delete.php?id=7", "/post.php?post=7&action=trash",
                                "/?task=article.delete&id=7", "/cart?remove_item=7", "/news.php?del=7", "/plugins.php?plugin=shop&_wpnonce=1a2b"},
        ofStaff{"/user/logout", "/login.php?action=logout", "/account/sign-out/", "/Special:UserLogout", "/salir.php", "/deleteUser.php?user_id=7",
                "/?aktion=user_loeschen&id=7", "/users/delete_user/7", "/bookings/7/cancel", "/newsletter_send.php?id=7", "/products/delete?id=7",
                "/customer/address/delete/id/7/", "/index.php?id_product=7&deleteproduct&token=1a2b", "/categories.php?action=setflag&flag=0&pID=7",
                "/excluir.php?id=7", "/buchung/7/stornieren", "/users/3fa85f64-5717-4562-b3fc-2c963f66afa6/remove"},
        pages{"/docs/delete", "/delete-a-file.html", "/send-flowers-today", "/?s=delete", "/notizie?del=2026-01-07", "/blog-outdoor", "/logouts",
              "/exit-strategy", "/tea/7", "/passende-kannen/7"};
    const struct
    {
        const char *site;
        bool byForm, byServer;
    } cases[] = {{"/", false, false}, {"/", true, false}, {"/shop/", true, false}, {"/", false, true}};
    for (const auto &[site, byForm, byServer] : cases) {
        WebServer server;
        const platform::SavedLogin login{.server = server.address(), .user = "me", .password = "secret"};
        if (byServer)
            platform::saveLogin(login);
        server.set("/done", {.status = 302, .lines = {"Location: /posts/8/delete"}});
        QByteArray links = "<a href=/done>x</a>";
        QList<QByteArray> expected{site, "/done"};
        for (const QByteArray &link : acting + ofStaff + pages) {
            links += "<a href='" + link + "'>x</a>";
            if (pages.contains(link) || (ofStaff.contains(link) && !byForm && !byServer) || link == "/posts/delete/7")
                expected += link;
        }
        server.set(site, page(links));
        Crawl crawl(server.url(site), {{"IsLoggedIn", byForm}, {"Include", "*/posts/delete/*,*127.0.0.1*"}, {"http_AutoRedirect", true}});
        crawl.run();
        QList<QByteArray> asked;
        for (const WebRequest &request : server.requests())
            asked += request.path;
        EXPECT_THAT(QSet<QByteArray>(asked.begin(), asked.end()), testing::UnorderedElementsAreArray(expected));
        EXPECT_EQ(crawl.page("/posts/7/delete").CondPhrase, "Not checked - This link logs out, deletes or sends something");
        platform::removeLogin(login);
    }
}

TEST(Crawl, StaysWhereTheOptionsSay)
{
    WebServer server, other;
    other.set("/", page("<a href=/further>x</a>"));
    server.set("/docs/index.html", page("<a href=a>a</a><a href=/outside>o</a><a href=b?print=1>p</a><a href=c?print=2&keep>c</a><a href='"
        + other.url("/").toUtf8().replace("127.0.0.1", "localhost") + "'>other</a>"));
    for (const char *path : {"/docs/a", "/outside", "/docs/b", "/docs/c"})
        server.set(path, page("<a href=/outside/2>x</a>"));

    const QString otherUrl = other.url("/").replace("127.0.0.1", "localhost");
    const struct
    {
        const char *what;
        QVariantMap options;
        QStringList expected;
    } cases[] = {
        {"what is outside is checked, not followed", {}, {"200 0 /docs/index.html", "200 1 /docs/a", "200 1 /docs/b?print=1",
            "200 1 /docs/c?print=2&keep", "200 1 /outside", "200 1 " + otherUrl, "404 2 /outside/2"}},
        {"only the site, without printed pages", {{"ScanCheckExt", false}, {"Exclude", "*print*"}, {"Include", "*keep"}},
            {"200 0 /docs/index.html", "200 1 /docs/a", "200 1 /docs/c?print=2&keep"}},
        {"another folder belongs to the site", {{"ScanCheckExt", false}, {"Domains", "/outside*"}, {"Exclude", "*print*"}},
            {"200 0 /docs/index.html", "200 1 /docs/a", "200 1 /outside", "404 2 /outside/2"}},
        {"so does another host", {{"ScanCheckExt", false}, {"Domains", "https://*host:8443"}, {"Exclude", "*print*"}},
            {"200 0 /docs/index.html", "200 1 /docs/a", "200 1 " + otherUrl, "404 2 " + otherUrl + "further"}},
        {"the start page alone", {{"ScanChildren", false}}, {"200 0 /docs/index.html"}},
    };
    for (const auto &c : cases) {
        Crawl crawl(server.url("/docs/index.html"), c.options);
        crawl.run();
        EXPECT_EQ(crawl.pages(server.url("")), c.expected) << c.what;
    }
    Crawl moved(server.url(), {{"IgnoreWWW", true}, {"Domains", "http://www.New.test/de/,other.test/en,*.shop.test/*"}});
    for (const QString site : {"http://www.new.test/de/a", "https://new.test/de", "https://other.test/en", "https://other.test/en/a", "http://www.shop.test/", "http://shop.test/", "http://de.shop.test/"})
        EXPECT_TRUE(moved->IsSiteURL(site)) << site.toStdString();
    EXPECT_FALSE(moved->IsSiteURL("http://www.other.test/") || moved->IsSiteURL("http://www.other.test/english"));
}

TEST(Crawl, LeavesEndlessCalendarsButNoLongLists)
{
    WebServer server;
    server.set("/", page("<a href='/calendar?month=1'>calendar</a><a href=/list/1/>list</a>"));
    server.serve("/calendar", [](const WebRequest &request) {
        const int month = request.path.split('=').value(1).toInt();
        return page("<a href='/'>home</a><a href='/calendar?month=" + QByteArray::number(std::max(month - 1, 1)) + "'>previous month</a>"
            "<a href='/calendar?month=" + QByteArray::number(month + 1) + "'>next month</a>");
    });
    for (int i = 1; i <= 300; ++i)
        server.set("/list/" + QByteArray::number(i) + "/", page(i < 300 ? "<a href=/list/" + QByteArray::number(i + 1) + "/>next</a>" : "x"));
    Crawl crawl(server.url());
    crawl.run();
    EXPECT_EQ(crawl.page("/list/300/").CondPhrase, QStringLiteral(" OK"));
    EXPECT_EQ(crawl.storage->GetAllPageIDs().size(), 1 + 300 + 2501);
    EXPECT_EQ(crawl.page("/calendar?month=2501").CondPhrase, QStringLiteral("Not checked - Reached the end of 2500 pages that each led to the next"));
}

TEST(Crawl, ReadsPagesUnderEverNewQueriesOnce)
{
    const struct
    {
        const char *what;
        QByteArray before;
        int digits;
        bool isNeeded;
        bool printsTime = false;
    } cases[] = {{"token", "?sid=", 12, false}, {"pages with a clock", "?zork=", 12, false, true},
                 {"counter", "?visitor=", 1, false}, {"no page without it", "?s=", 12, true}, {"no name", "?", 12, true}};
    for (const auto &c : cases) {
        WebServer server;
        std::atomic<int> visits = 0;
        for (const QByteArray path : {"/", "/a", "/b"}) {
            server.serve(path, [&, path](const WebRequest &request) {
                if (c.isNeeded && request.path != "/" && !request.path.contains('?'))
                    return WebAnswer{.status = 403};
                const QByteArray query = c.before + QByteArray::number(++visits).rightJustified(c.digits, 'f');
                const QByteArray time = c.printsTime ? "<!-- made at " + QByteArray::number(visits * 7) + " -->" : "";
                return page("<h1>" + path + "</h1>" + time + "<a href='/a" + query + "'>a</a><a href='/b" + query + "'>b</a><a href='/list?page=1'>list</a>");
            });
        }
        server.serve("/list", [](const WebRequest &request) { return page(request.path + "<a href='?page=2'>2</a>"); });
        Crawl crawl(server.url());
        crawl.run();
        QStringList read;
        for (const int id : crawl.storage->GetAllPageIDs()) {
            const TPage found = *crawl.storage->Page(id);
            const QString path = found.URL.sliced(server.url("").size());
            if (!c.isNeeded || !found.CondPhrase.contains(u"Same page as"))
                read += c.isNeeded && !path.startsWith(u"/list") ? path.section(u'?', 0, 0) : path;
        }
        read.sort();
        EXPECT_EQ(read, (QStringList{"/", "/a", "/b", "/list?page=1", "/list?page=2"})) << c.what;
        EXPECT_LT(server.requests().size(), 15) << c.what;
    }
}

TEST(Crawl, ReadsPagesThatStandInAnyFolderOnce)
{
    const QByteArray links = "<a href=news/>news</a><a href=tea/>tea</a>"; // without the first slash
    for (const bool isAny : {true, false}) {
        WebServer server;
        server.set("/", page(links));
        QList<QByteArray> folders{"/"};
        for (qsizetype i = 0; i < folders.size() && folders[i].count('/') < 5; ++i) {
            for (const QByteArray name : {"news/", "tea/", "no-such-folder/"}) {
                if (!isAny && name == "no-such-folder/")
                    continue;
                folders += folders[i] + name;
                server.set(folders.last(), page("<h1>" + name + "</h1>" + links));
            }
        }
        Crawl crawl(server.url());
        crawl.run();
        const qsizetype found = crawl.storage->GetAllPageIDs().size();
        if (isAny) // two more where "/news/tea/" is read before "/tea/"
            EXPECT_LE(found, 1 + 2 + 4 + 2);
        else
            EXPECT_EQ(found, 1 + 2 + 4 + 8 + 16 + 32) << "copies in real folders have links of their own";
        for (const char *own : {"/news/", "/tea/"})
            EXPECT_EQ(crawl.page(own).CondPhrase, " OK");
    }
}

TEST(Crawl, TakesNoRandomArticleForASession)
{
    WebServer server;
    std::atomic<int> visits = 0;
    server.serve("/", [&](const WebRequest &) { return page("<a href='/article?id=" + QByteArray::number(++visits) + "'>any</a>"); });
    server.serve("/article", [](const WebRequest &request) { return page("Article " + request.path.split('=').value(1)); });
    Crawl crawl(server.url());
    crawl.run();
    EXPECT_EQ(crawl.pages(server.url("")), (QStringList{"200 0 /", "200 1 /article?id=1"}));
}

TEST(Crawl, ReadsTheListingOfAFolderInOneOrder)
{
    WebServer server;
    server.set("/", page("<a href='?C=N;O=D'>Name</a> <a href='?C=M;O=A'>Last modified</a> <a href='/tea/?C=S;O=A'>Size</a>"));
    server.set("/tea/", page("x"));
    Crawl crawl(server.url());
    crawl.run();
    EXPECT_EQ(crawl.pages(server.url("")), (QStringList{"200 0 /", "200 1 /tea/"}));
}

TEST(Crawl, GetsThroughCookieTests)
{
    const auto hasCookie = [](const WebRequest &request) { return request.value("Cookie").contains("seen=1"); };
    WebServer server;
    server.serve("/", [&](const WebRequest &request) {
        return hasCookie(request) ? page("<a href=/tomcat>1</a><a href=/never>2</a>") : WebAnswer{.status = 302, .lines = {"Location: /", "Set-Cookie: seen=1"}};
    });
    server.set("/never", {.status = 302, .lines = {"Location: /never", "Set-Cookie: a=1"}});
    server.set("/tomcat", {.status = 302, .lines = {"Location: /tomcat;jsessionid=0123456789ABCDEF"}});
    server.set("/tomcat;jsessionid=0123456789ABCDEF", page("<title>T</title>"));
    Crawl crawl(server.url());
    crawl.run();
    EXPECT_EQ(crawl.pages(server.url("")), (QStringList{"200 0 /", "200 1 /tomcat", "302 1 /never"}));
    EXPECT_EQ(server.requests().size(), 6);

    server.serve("/", [&](const WebRequest &request) {
        return hasCookie(request) ? page("<a href=/a>1</a>") : WebAnswer{.status = 302, .lines = {"Location: /check"}};
    });
    server.set("/check", {.status = 302, .lines = {"Location: /", "Set-Cookie: seen=1"}});
    Crawl second(server.url());
    second.run();
    EXPECT_EQ(second.pages(server.url("")), (QStringList{"200 0 /", "404 1 /a"}));

    server.serve("/", [&](const WebRequest &request) {
        return hasCookie(request) ? page("<a href=/a>1</a>") : WebAnswer{.status = 302, .lines = {"Location: /age"}};
    });
    server.set("/age", page("<a href=/check>I am 18</a>"));
    Crawl third(server.url());
    third.run();
    EXPECT_EQ(third.pages(server.url("")), (QStringList{"200 0 /", "200 0 /age", "302 1 /check", "404 1 /a"}));
}

TEST(Crawl, KeepsWhatMayTellPagesApart)
{
    WebServer server, other;
    const QString otherUrl = other.url("/event?PHPSESSID=507f1f77bcf86cd799439011").replace("127.0.0.1", "localhost");
    server.set("/", page("<a href='/article?sid=507f1f77bcf86cd799439011'>1</a><a href='/article?sid=507f1f77bcf86cd799439012'>2</a><a href='"
        + otherUrl.toUtf8() + "'>3</a><a href=caf>4</a><a href='faq.html#top'>5</a><a href='#top'>6</a><a href=x.html>7</a>"));
    server.serve("/article", [](const WebRequest &request) { return page("Article " + request.path.split('=').value(1)); });
    server.set("/caf", {.status = 301, .lines = {"Location: /caf\xE9/"}});
    server.set("/faq.html", page("x"));
    server.set("/x.html", page("<title>X</title><a href=/y>y</a>", "application/xhtml+xml"));
    Crawl crawl(server.url(), {{"Exclude", "*#top"}});
    crawl.run();
    EXPECT_EQ(crawl.pages(server.url("")), (QStringList{"200 0 /", "200 1 /article?sid=507f1f77bcf86cd799439011",
        "200 1 /article?sid=507f1f77bcf86cd799439012", "200 1 /faq.html", "200 1 /x.html", "301 1 /caf", "404 1 /caf%E9/", "404 1 " + otherUrl, "404 2 /y"}));
    EXPECT_EQ(crawl.page("/x.html").Title, "X");
    EXPECT_FALSE(crawl.links("/").contains("A.HREF /"));
}

TEST(Crawl, SpellsAddressesAsBrowsersDo)
{
    WebServer server;
    const QString elsewhere = server.url("/signed//a.png").replace("127.0.0.1", "localhost");
    server.set("/", page("<meta charset=windows-1251><a href=caf%C3%A9.html>1</a><a href=caf%c3%a9.html>2</a><a href=%63af&eacute;.html>3</a>"
        "<a href='\xe6?q=\xe6&eacute;'>4</a><a href=a%2Fb>5</a><a href=a//b>6</a><a href='c//https://a.test//b'>7</a>"
        "<img src='" + elsewhere.toUtf8() + "'>"));
    server.set("/signed//a.png", {.lines = {"Content-Type: image/png"}}); // many stores of files know one of these names, not both
    server.set("/caf%C3%A9.html", {.status = 301, .lines = {"Location: /caf%c3%a9.html"}});
    server.set("/caf%c3%a9.html", page("<meta charset=iso-8859-1><title>\x80</title>"));
    Crawl crawl(server.url());
    crawl.run();
    EXPECT_EQ(crawl.page("/caf%C3%A9.html").Title, QStringLiteral("€"));
    EXPECT_EQ(crawl.pages(server.url("")),
        (QStringList{"200 0 /", "200 1 /caf%C3%A9.html", "200 1 " + elsewhere, "404 1 /%D0%B6?q=%E6%26%23233%3B", "404 1 /a%2Fb", "404 1 /a/b",
            "404 1 /c/https://a.test/b"}));

    server.set("/%C3%A9t%C3%A9/~ann/", page("<a href=/%c3%a9t%c3%a9/%7eann/1>as WordPress writes it</a>"));
    server.set("/%c3%a9t%c3%a9/%7eann/1", page("<a href=/%c3%a9t%c3%a9/%7eAnn/2>as on Windows</a>"));
    Crawl folder(server.url(QStringLiteral("/été/~ann/")));
    folder.run();
    EXPECT_EQ(folder.pages(server.url("/%c3%a9t%c3%a9/%7eann")), (QStringList{"200 0 " + server.url("/%C3%A9t%C3%A9/~ann/"), "200 1 /1",
        "404 2 " + server.url("/%c3%a9t%c3%a9/%7eAnn/2")}));
    for (const auto &[path, isOfSite] : {std::pair("/%c3%a9t%c3%a9/%7eAnn/2", true), {"/%c3%a9t%c3%a9/%7eAnn" /* where many servers send all */, true}, {"/%c3%a9t%c3%a9/%7eAnne", false}})
        EXPECT_EQ(folder->IsSiteURL(server.url(path)), isOfSite) << path;
}

// The long way is found first.
TEST(Crawl, PagesAreAsDeepAsTheShortestWay)
{
    WebServer server;
    server.set("/", page("<a href=1>1</a><a href=slow>slow</a>"));
    server.set("/1", page("<a href=2>2</a>"));
    server.set("/2", page("<a href=3>3</a>"));
    server.set("/3", page("<a href=4>4</a>"));
    server.set("/4", page("<a href=5>5</a>"));
    server.set("/5", page("x"));
    server.set("/slow", {.lines = {"Content-Type: text/html"}, .body = "<a href=3>3</a>", .delay = 300ms});
    Crawl crawl(server.url(), {{"ScanLimit", 1}, {"ScanDeep", 4}});
    crawl.run();
    EXPECT_EQ(crawl.pages(server.url("")), (QStringList{"200 0 /", "200 1 /1", "200 1 /slow", "200 2 /2", "200 2 /3", "200 3 /4", "200 4 /5"}));
}

TEST(Crawl, PlacesInPagesAreCheckedWhenTheirPageIsRead)
{
    WebServer server;
    server.set("/", page("<a href='a#top'>1</a><a href='a#no'>2</a><a href='a#'>3</a><a href='a#%C3%BC'>4</a>"
                         "<a href='a#top:~:text=words'>5</a><a href='a#:~:text=words'>6</a><a href='a#/b'>7</a><a href='a#popup%3Dc'>8</a>"
                         "<a href='a#0'>9</a><a href='a#setup'>10</a><a href='a#cookie-settings'>11</a><a href='a#cookies'>12</a>"
                         "<a href='a#Top'>13</a><a href='a#open-popup'>14</a>"));
    server.set("/a", {.lines = {"Content-Type: text/html; charset=utf-8"}, .body = "<a name=top><p id=\xc3\xbc><a href='/#x'><a id=user-content-setup>", .delay = 100ms});
    Crawl crawl(server.url(), {{"ScanAnch", true}});
    crawl.run();
    EXPECT_EQ(server.requests().size(), 2);
    EXPECT_EQ(crawl.page("/a#top").CondPhrase, QStringLiteral(" OK"));
    EXPECT_EQ(crawl.page("/a#%C3%BC").CondPhrase, QStringLiteral(" OK"));
    EXPECT_EQ(crawl.page("/a#no").CondPhrase, QStringLiteral("Anchor does not exist"));
    EXPECT_EQ(crawl.page("/a#").CondPhrase, QStringLiteral("Anchor is missing"));
    EXPECT_EQ(crawl.page("/#x").CondPhrase, QStringLiteral("Anchor does not exist"));
    EXPECT_EQ(crawl.page("/a#/b").CondPhrase, QStringLiteral("Not checked"));
    EXPECT_EQ(crawl.page("/a#popup%3Dc").CondPhrase, QStringLiteral("Not checked"));
    EXPECT_EQ(crawl.page("/a#0").CondPhrase, QStringLiteral("Not checked"));
    EXPECT_EQ(crawl.page("/a#cookie-settings").CondPhrase, QStringLiteral("Not checked"));
    EXPECT_EQ(crawl.page("/a#Top").CondPhrase, QStringLiteral("Not checked"));
    EXPECT_EQ(crawl.page("/a#open-popup").CondPhrase, QStringLiteral("Not checked"));
    EXPECT_EQ(crawl.page("/a#cookies").CondPhrase, QStringLiteral("Anchor does not exist"));
    EXPECT_EQ(crawl.page("/a#setup").CondPhrase, QStringLiteral(" OK")) << "as on GitHub";
    EXPECT_EQ(crawl.storage->GetPageCount(), 15) << "words to be marked are no places";
}

TEST(Crawl, TakesNoHabitOfServersForAFact)
{
    WebServer server;
    server.set("/", {.lines = {"Content-Type: text/html", "Last-Modified: Thu, 01 Jan 1970 00:00:00 GMT"},
                     .body = "<meta http-equiv=refresh content='300; url=/'><a href=made>m</a><a href=written>w</a>"});
    for (const auto &[path, second] : {std::pair("/made", "59"), std::pair("/written", "30")})
        server.set(path, {.lines = {"Content-Type: text/html", "Date: Tue, 06 Jan 2026 10:01:00 GMT", QByteArray("Last-Modified: Tue, 06 Jan 2026 10:00:") + second + " GMT"}});
    Crawl crawl(server.url());
    crawl.run();
    EXPECT_FALSE(crawl.page("/").LastModified.isValid()) << "it has no date";
    EXPECT_FALSE(crawl.page("/made").LastModified.isValid()) << "a script made it for this visit";
    EXPECT_TRUE(crawl.page("/written").LastModified.isValid());
    EXPECT_EQ(crawl.page("/").CondPhrase, QStringLiteral(" OK")) << "a page that loads itself again leads nowhere";
}

// Another engine goes on, with what the first one has saved.
TEST(Crawl, GoesOnWhereItWasStopped)
{
    WebServer server;
    std::atomic<bool> stuck = true;
    platform::Event asked{platform::Event::Manual};
    server.set("/", page("<a href=a>a</a><a href=b>b</a>"));
    server.set("/a", page("<a href=c>c</a>"));
    server.serve("/b", [&](const WebRequest &) {
        asked.set();
        return WebAnswer{.lines = {"Content-Type: text/html"}, .body = "<a href=d>d</a>", .delay = stuck ? 1h : 0ms};
    });
    server.set("/c", page("x"));
    server.set("/d", page("x"));
    {
        Crawl stopped(server.url(), {}, "goes_on");
        stopped->Start();
        platform::waitFor(asked);
        while (stopped.page("/c").CheckState != csChecked)
            std::this_thread::sleep_for(1ms);
        stopped->Stop();
        stopped.wait();
        EXPECT_TRUE(stopped->GetOptions()->GetValue("ScanStopped").toBool());
        EXPECT_EQ(stopped.page("/b").CondPhrase, QStringLiteral("Aborted by user"));
        stopped.storage->SaveData();
    }

    stuck = false;
    server.forgetRequests();
    Crawl crawl(server.url(), {}, "goes_on");
    crawl.run(&IScanner::Continue);
    EXPECT_FALSE(crawl->GetOptions()->GetValue("ScanStopped").toBool());
    EXPECT_EQ(crawl.pages(server.url("")), (QStringList{"200 0 /", "200 1 /a", "200 1 /b", "200 2 /c", "200 2 /d"}));
    EXPECT_EQ(server.requests().size(), 2) << "only what was missing";
}

TEST(Crawl, TellsWhatItLacks)
{
    const auto failure = [](const QVariantMap &options, qintptr group) {
        const auto scanner = scanner::CreateScanner(std::make_shared<Crawlcfg::TBaseLinkedParams>());
        for (auto option = options.begin(); option != options.end(); ++option)
            scanner->GetOptions()->SetValue(option.key(), option.value());
        scanner->SetJobID(group);
        try {
            scanner->Start();
        } catch (const Exception &error) {
            return error.text();
        }
        return QString();
    };
    EXPECT_EQ(failure({}, 1), QStringLiteral("SiteURL is not assigned"));
    EXPECT_EQ(failure({{"InitialURL", "http://a.test/"}}, 0), QStringLiteral("JobID is not assigned"));
    EXPECT_EQ(failure({{"InitialURL", "http://a.test/"}, {"Exclude", "[a"}}, 1), QStringLiteral("'[a' is an invalid mask at (3)"));
}

TEST(Crawl, ChecksTheSyntaxOfMailAndFtpAddresses)
{
    WebServer server;
    const struct
    {
        const char *url;
        bool valid;
    } cases[] = {
        {"mailto:", false},
        {"MAILTO:a@B.TEST", true},
        {"mailto:a.b@c.test%2cd@e.test?subject=x&body=y%20z", true},
        {"mailto:a@b.test%20more", false},
        {"mailto:Some%20One%20<a@b.test>", true},
        {"mailto:a@", false},
        {"mailto:%69%6e%66%6f@%62%2e%74%65%73%74", true},
        {"mailto: a@b.test", true},
        {"mailto:a@b.test?subject=Gr\xc3\xbc\xc3\x9f e", true},
        {"mailto:?subject=Look&body=http://a.test/?x=1%26y", true},
        {"mailto:a@b.test?subject=100% wool", true},
        {"mailto:info@m\xc3\xbcller.de", true},
        {"mailto:Some%20One%20<m\xc3\xbcller@\xd0\xbf\xd1\x80\xd0\xb8\xd0\xbc\xd0\xb5\xd1\x80.\xd1\x80\xd1\x84>", true},
        {"mailto:info@m\xc3\xbcller..de", false},
        {"ftp://m\xc3\xbcller.de/\xc3\xa4", true},
        {"ftp://u:p@a.test:21/b/c;type=i", true},
        {"ftp://a.test/b;type=x", false},
        {"ftp://a.test", true},
        {"ftp://a.test/~b/", true},
    };
    QByteArray body;
    for (const auto &c : cases)
        body += "<a href='" + QByteArray(c.url) + "'>x</a>";
    server.set("/", page(body));
    Crawl crawl(server.url());
    crawl.run();
    const auto links = crawl.storage->GetRecord(crawl.page("/").ID)->GetOutLinkIDs();
    ASSERT_EQ(links.size(), qsizetype(std::size(cases)));
    for (size_t i = 0; i < std::size(cases); ++i) {
        const TPage target = *crawl.storage->Page(crawl.storage->Link(links[qsizetype(i)])->Target);
        EXPECT_EQ(target.RespCode, cases[i].valid ? 1 : 4) << cases[i].url << " " << target.CondPhrase.toStdString();
    }
}

TEST(Crawl, LeavesAKindOfAddressToAHandler)
{
    struct Mails : TBaseScannerHandler
    {
        void OnAnalyse(IScanner &scanner, int id, int, bool &done) override
        {
            done = scanner.GetStorage()->Page(id)->URL.startsWith(u"mailto:");
            if (done)
                scanner.GetStorage()->ChangePage(id, [](TPage &p) { p.RespCode = 250; });
        }
    };
    WebServer server;
    server.set("/", page("<a href='mailto:a@b.test'>x</a><a href='ftp://a.test/'>y</a>"));
    Crawl crawl(server.url());
    crawl->RegisterHandler("Mails", std::make_shared<Mails>());
    crawl->SwitchHandler("Mails", true);
    crawl.run();
    EXPECT_EQ(crawl.pages(server.url()).mid(0, 3).join(u'|'), "1 1 ftp://a.test/|200 0 |250 1 mailto:a@b.test");
}

// Images are not loaded; what came until then counts.
TEST(Crawl, LoadsNoMoreThanPagesOnDemand)
{
    WebServer server;
    server.set("/", page("<a href=big.iso>x</a><link rel=stylesheet href=a.css>"));
    server.set("/big.iso", page(QByteArray(5'000'000, 'x'), "application/octet-stream"));
    server.set("/a.css", page("p { background: url(b.css) }", "text/css"));
    server.set("/b.css", page("p { background: url(untold.png) }", "text/css"));
    server.set("/untold.png", {.lines = {"Content-Type: image/png"}, .body = QByteArray(300'000, 'x'), .chunked = true});
    Crawl crawl(server.url(), {{"StopNeed", true}});
    crawl->SwitchHandler("SwitchOnStopNotPageHandler", true);
    crawl.run();
    EXPECT_EQ(crawl.pages(server.url("")), (QStringList{"200 0 /", "200 1 /a.css", "200 1 /big.iso", "200 2 /b.css", "200 3 /untold.png"}));
    EXPECT_EQ(crawl.page("/untold.png").SizeN, 300'000) << "nothing but its end tells";
    EXPECT_EQ(crawl.page("/big.iso").SizeN, 5'000'000);
}

TEST(Crawl, WaitsForASiteThatIsAskedTooMuch)
{
    WebServer server;
    QByteArray links;
    std::atomic<int> refused = 0;
    QDeadlineTimer until(QDeadlineTimer::Forever); // of the first refusal
    for (int i = 0; i < 200; ++i) {
        const QByteArray path = QByteArray::number(i);
        links += "<a href='" + path + "'>x</a>";
        server.serve('/' + path, [&](const WebRequest &) {
            if (!refused)
                until = QDeadlineTimer(900);
            return until.hasExpired() ? page("x") : (++refused, WebAnswer{.status = 429, .lines = {"Retry-After: 1"}});
        });
    }
    server.set("/", page(links));
    Crawl crawl(server.url());
    crawl.run();
    EXPECT_EQ(crawl.pages(server.url()).filter("200 ").size(), 201);
    EXPECT_LT(refused, 100) << "the others have waited";

    refused = 0;
    for (int i = 0; i < 200; ++i)
        server.serve('/' + QByteArray::number(i), [&](const WebRequest &) { return ++refused, WebAnswer{.status = 429}; });
    crawl.run();
    EXPECT_EQ(crawl.pages(server.url()).filter("429 ").size(), 200);
    EXPECT_LT(refused, 300) << "it isn't the pace";
}

TEST(Crawl, GoesAsFastAsASiteAllows)
{
    WebServer server;
    QByteArray links;
    std::mutex guard;
    QElapsedTimer clock;
    clock.start();
    int taken = 0;
    for (int i = 0; i < 60; ++i) {
        const QByteArray path = QByteArray::number(i);
        links += "<a href='" + path + "'>x</a>";
        server.serve('/' + path, [&, i](const WebRequest &) { // four at once, and twenty a second
            if (i % 3 == 1) // errors of their own, for which the others don't wait
                return WebAnswer{.status = 500};
            const std::lock_guard lock(guard);
            taken = std::max(taken, int(clock.elapsed() / 50));
            return taken < clock.elapsed() / 50 + 4 ? (++taken, page("x")) : WebAnswer{.status = i % 2 ? 503 : 508};
        });
    }
    server.set("/", page(links));
    Crawl crawl(server.url());
    crawl.run();
    EXPECT_EQ(crawl.pages(server.url()).filter("200 ").size(), 41);
}

TEST(Crawl, IsNoAttackOnOtherSites)
{
    WebServer server, other;
    std::atomic<int> visitors = 0, most = 0;
    QByteArray links;
    for (int i = 0; i < 100; ++i) {
        const QByteArray path = '/' + QByteArray::number(i);
        links += "<a href='" + other.url("").replace("127.0.0.1", "localhost").toUtf8() + path + "'>x</a>";
        other.serve(path, [&](const WebRequest &) {
            const int now = ++visitors;
            most = std::max(most.load(), now);
            std::this_thread::sleep_for(20ms);
            --visitors;
            return page("x");
        });
    }
    server.set("/", page(links));
    Crawl crawl(server.url());
    crawl.run();
    EXPECT_EQ(other.requests().size(), 100);
    EXPECT_LE(most, 8);
}

TEST(Crawl, AsksOnlyOnceForAnAnswerThatNeverEnds)
{
    WebServer server;
    server.set("/", {.body = QByteArray(10'000, 'x'), .chunked = true, .pause = 50ms, .piece = 1});
    const auto options = std::make_shared<Fetchmgr::TLoadOptions>();
    options->longest = 1s;
    options->connection.retries = 3;
    EXPECT_FALSE(Fetchmgr::LoadManager()->Load({.url = server.url(), .options = options}).ok());
    EXPECT_EQ(server.requests().size(), 1);
}
