#include "SilentShare.h"
#include "Trackpages/PageWork.h"
#include "Trackpages/Settings.h"
#include "online/Edition.h"
#include "online/Tracking.h"
#include "platform/system/Registry.h"
#include "print.h"
#include "zqBase/uKernelConsts.h"
#include "zqVaxoKrnl/online/TrackingData.h"
#include <QStringEncoder>
#include <QTemporaryDir>
#include <gmock/gmock.h>

using namespace Trackpages;
using platform::readFile, platform::Registry, platform::writeFile, Sessionxml::TAnswer;
using zqVaxoKrnl::MergeTrackingData, zqVaxoKrnl::TrackingTables;

namespace {

const QByteArray plainPage = "<html><body>\n<p>Tea</p>\n</body></html>\n";

class TrackedPages : public testing::Test
{
protected:
    static void SetUpTestSuite() { zqVaxoKrnl::OpenProjects(); }
    TrackedPages()
    {
        StoreScripts(delivery(), false);
        scripts = ReadScripts();
        ids.AddRange(1, 100);
    }
    ~TrackedPages() override
    {
        Registry::removeKey("Pool");
        for (const char *name : {"JS_CRC32", "JS_CRC32_FRAME", "JS_Min_Version"})
            Registry::removeValue(zqBase::RegUserKey(), name);
        for (const QString table : {"LOCALPAGES", "REMOTEPAGES", "PGROUPS", "PTRANS", "STAMPS"})
            platform::execute(zqVaxoKrnl::ProjectsDatabase(), "DELETE FROM " + table);
    }

    TAnswer delivery(bool damaged = false) const
    {
        OnlineReply reply;
        reply.wrongChecksums = damaged;
        service.addScripts(reply);
        return TAnswer::SplitLines(QString::fromUtf8(reply.lines.join('\n')));
    }
    QByteArray tracked(int id, int owner = site, const QByteArray &page = plainPage) const
    {
        return WithTrackingCode(page, BuildTrackingCode(scripts.body, owner, id, "/x", "/sorvane.js"), false);
    }
    QString path(const QString &name) const { return copy.filePath(name + ".html"); }
    TPage &page(const QString &name) { return *std::ranges::find(pages.rows, u'/' + name + ".html", &TPage::file); }
    void scan(const std::function<bool(int)> &goOn = {})
    {
        QStringList paths;
        for (const QFileInfo &file : QDir(copy.path()).entryInfoList({"*.html"}))
            paths += file.filePath();
        pages.MergeScan(AnalyseFiles(copy.path(), paths, site, scripts, goOn), copy.path());
    }
    void reopen() // as the wizard's next run does
    {
        pages.SavePages();
        std::destroy_at(&pages);
        std::construct_at(&pages, zqVaxoKrnl::ProjectsDatabase(), site);
    }
    void onAll(void (TPageWork::*step)(TPage &), TWorkOptions options = {})
    {
        options.homeFolder = copy.path();
        options.scriptUrl = "/sorvane.js";
        TPageWork work(pages, ids, scripts, options);
        for (TPage &each : pages.rows)
            (work.*step)(each);
        pages.Tidy();
    }
    // "file:state:id:saved", a missing page with its name in brackets
    std::string list() const
    {
        QStringList all;
        for (const TPage &each : pages.rows) {
            const QString name = each.file.isEmpty() ? u'(' + each.alias + u')' : each.file;
            all += QString("%1:%2:%3:%4").arg(QString(name).remove(u'/').remove(".html")).arg(each.script).arg(each.id).arg(each.saved);
        }
        return all.join(u' ').toStdString();
    }
    static TAnswer pagesAnswer(const QStringList &rows, bool whole)
    {
        QStringList lines{"RECC_stamp=1", "stamp_1=7:5", whole ? "sync_7=yes" : "sync_7=no", "id_site_def=7", QString("RECC=%1").arg(rows.size())};
        for (int record = 1; const QString &row : rows)
            lines += QString("pg_%1=u,%2,%3,%4").arg(record++).arg(row.section(u',', 0, 0), ScrambledText(row.section(u',', 1, 1)), row.section(u',', 2));
        return lines;
    }

    static constexpr int site = 7;
    const Edition edition{OnlineService().edition()};
    OnlineTracking service;
    TScripts scripts;
    const QTemporaryDir copy;
    TPageIDStorage ids{"Pool"};
    TPageList pages{zqVaxoKrnl::ProjectsDatabase(), site};
};

TEST_F(TrackedPages, GetTheCodeInTheirOwnLineEndsAndLoseItWithoutATrace)
{
    const struct { const char *what; QByteArray page; bool frameset; QByteArray expected; } cases[] = {
        {"LF", "<body>\na\n</body>", false, "<body>\na\n\n#\n</body>"},
        {"CR LF, empty lines", "<body>\r\n\r\n</BODY >\r\n", false, "<body>\r\n\r\n\r\n#\r\n</BODY >\r\n"},
        {"one line, an old character set", "<body>\xC0\xFF\x81</body>", false, "<body>\xC0\xFF\x81\n#\n</body>"},
        {"mixed", "\n<body>\r</body>", false, "\n<body>\r\n#\n</body>"},
        {"scripts and comments", "<script>'</body>'</script><!-- </body> --></body>", false, "<script>'</body>'</script><!-- </body> -->\n#\n</body>"},
        {"a page within the page", "<iframe srcdoc=\"<body>Map</body>\"></iframe></body>", false, "<iframe srcdoc=\"<body>Map</body>\"></iframe>\n#\n</body>"},
        {"the server's code", "<?php function end() { echo \"</body>\"; } ?></body>", false, "<?php function end() { echo \"</body>\"; } ?>\n#\n</body>"},
        {"a frameset", "<html><head></head><frameset></frameset>", true, "<html><head>\n#\n</head><frameset></frameset>"},
        {"without a head", "<html lang=en><frameset></frameset>", true, "<html lang=en>\n<HEAD>\n#\n</HEAD>\n<frameset></frameset>"},
        {"an empty head like ours", "<html>\n<HEAD></HEAD>\n<frameset></frameset>", true, "<html>\n<HEAD>#</HEAD>\n<frameset></frameset>"},
    };
    const QString code = BuildTrackingCode(scripts.body, site, 5, "/a.html", "/sorvane.js");
    for (const auto &c : cases) {
        const QByteArray with = WithTrackingCode(c.page, code, c.frameset);
        EXPECT_EQ(with, QByteArray(c.expected).replace("#", code.toLatin1().replace("\r\n", c.page.contains("\r\n") ? "\r\n" : "\n"))) << c.what;
        EXPECT_EQ(WithoutTrackingCode(with), c.page) << c.what;
    }
    for (const auto encoding : {QStringEncoder::Utf16LE, QStringEncoder::Utf16BE}) {
        const QByteArray wide = QStringEncoder(encoding, QStringEncoder::Flag::WriteBom)(QString("<body>\nчай</body>"));
        EXPECT_EQ(AnalysePage(tracked(5, site, wide), site, scripts).pageId, 5);
        EXPECT_EQ(WithoutTrackingCode(tracked(5, site, wide)), wide);
    }
    const QByteArray stray = code.toLatin1().left(80) + "<p>The user's text</p></body>";
    EXPECT_EQ(WithoutTrackingCode(stray), stray);
    EXPECT_EQ(WithoutTrackingCode(tracked(5, site, stray + "</body>")).count("The user's text"), 1);
    EXPECT_THROW(WithTrackingCode("<script>'</body>'</script>", code, false), Exception);
    EXPECT_THROW(WithTrackingCode("<frameset></frameset>", code, true), Exception);
}

TEST_F(TrackedPages, AreAnalysed)
{
    const QByteArray frames = "<html><head></head><frameset><noframes><body></body></noframes></frameset>";
    const auto framed = [&](int owner) { return WithTrackingCode(frames, BuildTrackingCode(scripts.frameset, owner, 0, {}, "/s.js"), true); };
    const struct { const char *what; QByteArray page; TScriptState state; int id; } cases[] = {
        {"plain", plainPage, NoCode, 0},
        {"a fragment", "<p>Tea</p>", NoBody, 0},
        {"tracked", tracked(5), Inserted, 5},
        {"of another site", tracked(5, 77), OtherSite, 0},
        {"format 300", tracked(5).replace("0301", "300"), Inserted, 5},
        {"format 299", tracked(5).replace("0301", "0299"), OldFormat, 5},
        {"no version", tracked(5).replace("version", ""), OldFormat, 5},
        {"no page id", tracked(5).replace("sv_page", "x"), NoCode, 0},
        {"frames", frames, FramesetNoCode, 0},
        {"frames after the body", plainPage + frames, NoCode, 0},
        {"tracked frames", framed(site), FramesetInserted, 0},
        {"frames of another site", framed(77), FramesetOtherSite, 0},
    };
    for (const auto &c : cases) {
        const TAnalysis found = AnalysePage(c.page, site, scripts);
        EXPECT_EQ(std::pair(found.state, found.pageId), std::pair(c.state, c.id)) << c.what;
    }
    EXPECT_EQ(AnalysePage(tracked(5), site, scripts).codeVersion, 12);
}

TEST_F(TrackedPages, NamesAndPathsCannotBreakOutOfTheCode)
{
    const std::string code = BuildTrackingCode(scripts.body, site, 5, "/\"</script>ü$PAGE_ID$.html", "/my \"js\\1/sorvane.js").toStdString();
    EXPECT_THAT(code, testing::HasSubstr(R"(sv_name = "/\u0022\u003c/script\u003e\u00fc\u0024PAGE_ID\u0024.html";)"));
    EXPECT_THAT(code, testing::HasSubstr(R"(src="/my%20%22js%5C1/sorvane.js")"));
    EXPECT_EQ(ResolveScriptLocation("http://a.test/", "scripts").folder, "/scripts/");
    EXPECT_EQ(ResolveScriptLocation("http://a.test/shop/", "js").url, "http://a.test/shop/js/sorvane.js");
    EXPECT_EQ(ResolveScriptLocation("http://a.test/", "https://cdn.test/x").url, "https://cdn.test/x/sorvane.js");
    EXPECT_EQ(ResolveScriptLocation("http://a.test/", "//cdn.test/x").folder, "//cdn.test/x/");
    EXPECT_EQ(ResolveScriptLocation({}, "").url, "/sorvane.js");
}

TEST_F(TrackedPages, OnlyCheckedScriptsAreStoredAndUsed)
{
    EXPECT_FALSE(StoreScripts(delivery(), false));
    service.minVersion = ++service.codeVersion;
    EXPECT_FALSE(StoreScripts(delivery(true), false));
    EXPECT_EQ(ReadScripts().body.version, 12);
    EXPECT_TRUE(StoreScripts(delivery(), false));
    EXPECT_EQ(ReadScripts().body.version, 13);
    writeFile(platform::programFile("BIN/embedded.js"), service.pageScript(false) + "<script>steal()</script>");
    EXPECT_FALSE(ReadScripts().IsWhole());
}

TEST_F(TrackedPages, IdsAreKeptAsRanges)
{
    TPageIDStorage pool("Pool\\Other");
    const auto stored = [] { return Registry::value("Pool\\Other", "ReservedIDs").toString(); };
    pool.AddRange(103, 108), pool.AddRange(101, 105), pool.AddRange(120, 120);
    EXPECT_EQ(stored(), "8:101:108,1:120:120");
    EXPECT_EQ(pool.Take(), 101);
    pool.Release(109), pool.Release(104), pool.Release(0), pool.Release(100);
    EXPECT_EQ(stored(), "1:100:100,8:102:109,1:120:120");
    EXPECT_THROW(pool.AddRange(0, 5), Exception);
    EXPECT_THROW(pool.AddRange(6, 5), Exception);
    Registry::setValue("Pool\\Other", "ReservedIDs", "x:0:9,1:4:4");
    TPageIDStorage damaged("Pool\\Other");
    EXPECT_EQ(damaged.Take(), 4);
    EXPECT_EQ(damaged.Take(), std::nullopt);
}

TEST_F(TrackedPages, ARescanFollowsWhatHappenedToTheFiles)
{
    for (const char *name : {"A", "a", "cleaned", "gone", "moved"})
        writeFile(path(name), plainPage);
    scan();
    onAll(&TPageWork::InsertPageCode);
    pages.MarkSent();
    EXPECT_EQ(list(), "A:1:1:1 a:1:2:1 cleaned:1:3:1 gone:1:4:1 moved:1:5:1");

    QFile::copy(path("a"), path("0copy"));
    writeFile(path("cleaned"), plainPage);
    QFile::remove(path("gone"));
    QFile::rename(path("moved"), path("there"));
    scan([](int) { return false; });
    EXPECT_EQ(list(), "A:1:1:1 a:1:2:1 cleaned:1:3:1 gone:1:4:1 moved:1:5:1") << "an aborted scan loses nothing";
    scan();
    EXPECT_EQ(list(), "(cleaned):0:3:1 (gone):0:4:1 0copy:8:-2:0 A:1:1:1 a:1:2:1 cleaned:2:0:0 there:1:5:1");
    EXPECT_EQ(page("0copy").status, "replica of /a.html");

    onAll(&TPageWork::InsertPageCode, {.mayReuse = [](const TPage &, int id) { return id == 3; }});
    EXPECT_EQ(list(), "(gone):0:4:1 0copy:1:6:0 A:1:1:1 a:1:2:1 cleaned:1:3:2 there:1:5:1");
    EXPECT_EQ(AnalysePage(readFile(path("0copy")), site, scripts).pageId, 6);
    onAll(&TPageWork::RemovePageCode);
    EXPECT_EQ(list(), "(gone):0:4:1 0copy:2:0:0 A:2:1:3 a:2:2:3 cleaned:2:3:3 there:2:5:3");
    EXPECT_EQ(ids.Take(), 6);
    EXPECT_TRUE(pages.BuildPagesParams().params.startsWith("&pg_1=d,1,,0,0,0&pg_2=d,2,"));
}

TEST_F(TrackedPages, KeepTheirNamesAndTransactionsInANewDesign)
{
    writeFile(path("thanks"), plainPage);
    scan();
    onAll(&TPageWork::InsertPageCode);
    MergeTrackingData(TrackingTables[0], pagesAnswer({"1,Order,0,40,4000,0"}, true));
    pages.Load();
    EXPECT_FALSE(HasLostCode(pages, copy.path(), scripts));
    for (const QByteArray &page : {tracked(9), QByteArray("<body>New</body>")}) { // the first is made from another page
        writeFile(path("thanks"), page);
        QFile changed(path("thanks"));
        ASSERT_TRUE(changed.open(QFile::ReadWrite) && changed.setFileTime(QDateTime::currentDateTime().addSecs(60), QFile::FileModificationTime));
        changed.close();
        EXPECT_TRUE(HasLostCode(pages, copy.path(), scripts));
    }
    scan();
    EXPECT_FALSE(HasLostCode(pages, copy.path(), scripts));
    pages.Load(); // the service may tell of changes at any time
    reopen();
    scan();
    reopen();
    onAll(&TPageWork::InsertPageCode, {.mayReuse = [](const TPage &, int id) { return id == 1; }});
    EXPECT_EQ(list(), "thanks:1:1:2");
    EXPECT_EQ(pages.BuildPagesParams().params, "&pg_1=u,1," + ScrambledText("Order") + ",0,40,4000");
}

TEST_F(TrackedPages, KeepWhatAnotherProgramWritesWhileTheUserIsAsked)
{
    writeFile(path("a"), plainPage);
    scan();
    onAll(&TPageWork::InsertPageCode);
    pages.MarkSent();
    writeFile(path("a"), plainPage);
    scan();
    onAll(&TPageWork::InsertPageCode, {.mayReuse = [&](const TPage &, int) { return writeFile(path("a"), "<body>New</body>"), true; }});
    EXPECT_EQ(readFile(path("a")), "<body>New</body>");
    EXPECT_TRUE(page("a").status.contains("changed by another program")) << page("a").status;
}

TEST_F(TrackedPages, EachIsOldOrNewAndNoIdIsGivenTwice)
{
    for (const char *name : {"cut", "idless", "locked", "new"})
        writeFile(path(name), plainPage);
    writeFile(path("kept"), tracked(1)); // its id lies in the pool, too
    writeFile(path("foreign"), tracked(9, 77));
    writeFile(path("scripted"), "<script>'</body>'</script>");
    scan();
    writeFile(path("cut"), tracked(500)); // by a command that was killed
    writeFile(path("idless"), tracked(5).replace("sv_page", "x"));
    QFile::remove(path("locked"));
    QFile::setPermissions(path("new"), QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    const auto mode = QFile::permissions(path("new"));
    onAll(&TPageWork::InsertPageCode, {.backups = true});
    EXPECT_EQ(list(), "cut:1:500:0 foreign:1:2:0 idless:1:3:0 kept:1:1:0 locked:2:0:0 new:1:4:0 scripted:2:0:0");
    EXPECT_EQ(AnalysePage(readFile(path("idless")), site, scripts).pageId, 3);
    EXPECT_EQ(page("scripted").status, "Body tag missing");
    EXPECT_TRUE(page("locked").status.startsWith("Cannot read"));
    EXPECT_EQ(readFile(path("new") + ".bak"), plainPage);
    EXPECT_EQ(QFile::permissions(path("new")), mode);
    EXPECT_EQ(QFile::permissions(path("new") + ".bak"), mode);

    writeFile(path("foreign"), tracked(9, 77));
    QFile::remove(path("kept"));
    EXPECT_THAT(RemoveAllTrackingCode(pages, copy.path()), testing::ElementsAre(testing::Truly([](const QString &why) { return why.contains("kept.html"); })));
    EXPECT_EQ(readFile(path("new")), plainPage);
    EXPECT_EQ(readFile(path("foreign")), tracked(9, 77));
}

TEST_F(TrackedPages, SayWhenTheirShareIsAway)
{
    const SilentShare share;
    if (!share.isMounted)
        GTEST_SKIP() << "only root can mount";
    writeFile(path("a"), plainPage);
    writeFile(path("b"), tracked(1));
    scan();
    TPageWork work(pages, ids, scripts, {.homeFolder = "/mnt/site"});
    work.InsertPageCode(page("a"));
    EXPECT_TRUE(page("a").status.contains("doesn't answer")) << page("a").status;
    EXPECT_EQ(RemoveAllTrackingCode(pages, "/mnt/site").size(), 1);
}

TEST_F(TrackedPages, TakeTheServicesListAndKeepWhatIsNotSentYet)
{
    writeFile(path("a"), tracked(1));
    writeFile(path("b"), tracked(2));
    scan();
    MergeTrackingData(TrackingTables[0], pagesAnswer({"1,Start,30,40,12995,0", "2,Bé,0,0,0,0", "3,Theirs,0,0,0,1", "4,,0,0,0,0"}, true));
    pages.Load();
    EXPECT_EQ(list(), "(Theirs):0:3:1 a:1:1:1 b:1:2:1");
    EXPECT_EQ(pages.groups.value(0).name, "noname");
    EXPECT_EQ(pages.BuildPagesParams().count, 0);

    page("a").SetAlias("Home");
    MergeTrackingData(TrackingTables[1], QStringList{"RECC=1", "id_site_1=7", "id_1=30", "name_1=" + ScrambledText("Teas")});
    MergeTrackingData(TrackingTables[0], pagesAnswer({"2,Two,0,0,0,0"}, false));
    pages.Load();
    EXPECT_EQ(pages.groups.value(0).name, "Teas");
    EXPECT_EQ(page("b").alias, "Two");
    EXPECT_EQ(pages.BuildPagesParams().params, "&pg_1=u,1," + ScrambledText("Home") + ",30,40,12995");

    EXPECT_THROW(MergeTrackingData(TrackingTables[0], pagesAnswer({"2,Two,0,0,0,0", "3,x"}, true).Lines().first(6)), Exception);
    zqVaxoKrnl::DeleteServerRows(TrackingTables[2], {"d7:40;41"});
    MergeTrackingData(TrackingTables[0], pagesAnswer({"1,Start,0,0,0,0"}, true));
    pages.Load();
    EXPECT_EQ(list(), "a:1:1:2 b:1:2:0");
    EXPECT_EQ(page("a").transaction, 0);
    EXPECT_EQ(zqVaxoKrnl::ReadStamp(site, zqVaxoKrnl::PageStamp, OnlineService::userKey), "7:5");
    EXPECT_EQ(NameChanges({{1, "a"}, {2, "b"}, {3, "c"}}, {{0, "n"}, {3, "c"}, {2, "x"}}).params, "&ids_1=d,1,00&ids_2=u,2,19&ids_3=i,,0f");
}

TEST(TrackingSettings, AreWrittenAsTheServiceReadsThem)
{
    for (const char *wrong : {"10.0.0.256", "10.0.0", "10..0.1", "1.2.3.4.5", "0.0.0.0", "-1.0.0.1"})
        EXPECT_EQ(PackIPAddress(QString(wrong)), 0u) << wrong;
    EXPECT_EQ(PackIPAddress(u" 10. 0.0 .1"), 167772161u);
    EXPECT_EQ(UnpackIPAddress(HostsOf(PackIPAddress(u"192.168.1.7"), 0xFFFF0000).last), "192.168.255.254");
    TIPAddressFilter filter("3232235778-3232235790,3232235777,0-5");
    EXPECT_EQ(filter.GetFilter(), "3232235777,3232235778-3232235790");
    filter.ranges += {{}, {0, 9}};
    EXPECT_TRUE(filter.SameFilter("9,3232235790-3232235778,3232235777"));
    EXPECT_FALSE(filter.SameFilter("9,3232235777"));

    for (const QDate day : {QDate(2026, 1, 10), QDate(2026, 10, 26)}) { // the clock changes on 25 October, and in the next year on the 31st
        const auto zone = [now = day.startOfDay(Qt::UTC)](const char *name) {
            const TZoneDescriptor told = DescribeZone(QTimeZone(name), now);
            return QString("%1 %2").arg(told.bias).arg(told.info);
        };
        EXPECT_EQ(zone("Europe/Berlin"), "-60 0,10,5,0,3,-60,3,5,0,2") << day.month();
        EXPECT_EQ(zone("America/New_York"), "300 0,11,1,0,2,-60,3,2,0,2") << day.month();
        EXPECT_EQ(zone("Asia/Tokyo"), "-540 0,0,0,0,0,0,0,0,0,0") << day.month();
    }

    const auto restore = qScopeGuard([former = QLocale()] { QLocale::setDefault(former); });
    for (const auto &[country, start] : {std::pair("de_DE", "w_day=0"), {"en_US", "w_day=6"}, {"ar_EG", "w_day=6"}}) { // Egypt's begin on Saturday
        QLocale::setDefault(QLocale(country));
        EXPECT_TRUE(ActivationParams({}, "http://a.test/", {}).contains(start)) << country;
    }

    QStringList masks;
    for (const TUrlMask &each : DefaultMasks("http://WWW.Tea.test/shop/") + DefaultMasks("https://a.test"))
        masks += each.mask;
    EXPECT_EQ(masks.join(u' '), "www.tea.test/shop/* tea.test/shop/* *.tea.test/shop/* a.test/* *.a.test/*");
}

} // namespace
