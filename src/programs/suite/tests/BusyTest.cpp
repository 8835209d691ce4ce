// A busy afternoon: every tool works on one project, on servers of this machine, when the suite is closed or killed. By hand:
//
//     build/bin/suite_tests --gtest_also_run_disabled_tests --gtest_filter='Busy.*'
//
// BUSY_HOST names the host of another build, with a sanitizer for example, and BUSY_SECONDS how long it works (10).
#include "Allycore/KernelProfiles.h"
#include "Allycore/PartnerDBKernelUnit.h"
#include "Announcetask/ProjectData.h"
#include "FtpServer.h"
#include "Headedit/DataModule.h"
#include "LinkShop.h"
#include "Pagegrader/AnDB.h"
#include "Posicore/ProjectStore.h"
#include "Termcore/Dat.h"
#include "core/Coreinst.h"
#include "dashboard/Catalogue.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "print.h"
#include "zqExport/WrappedDataKBMT.h"
#include "zqSitemaps/uSitemapsDatamodule.h"
#include "zqVaxoUtils/FtpOptions.h"
#include "core/StoredSettings.h"
#include <QCoreApplication>
#include <QElapsedTimer>
#include <QProcess>
#include <QTemporaryDir>
#include <QTest>
#include <gmock/gmock.h>

namespace {

// The project's number is fixed, so each test fills the same project again.
constexpr int project = 700, google = -1604, bing = -1415, mentions = -11107;

// Sites of 30,000 pages, and engines that know them.
WebAnswer answer(const WebRequest &request)
{
    // Counts on through all requests, so the first page links to 0 to 9, the next to 10 to 19, and
    // after 29,999 it begins again at 0.
    static std::atomic<int> asked;
    QByteArray page = "<html><head><title>Tea " + request.path + "</title></head><body><p>About 1000</p>";
    for (int i = 0; i < 10; ++i) {
        const QByteArray number = QByteArray::number(asked++ % 30'000);
        const QByteArray site = request.path.startsWith("/?q=") ? "http://s" + number + '.' + request.value("Host").replace("127.0.0.1", "localhost") : QByteArray();
        page += "<a href=\"" + site + "/?tea" + number + "\">Tea " + number + "</a>";
    }
    return {.lines = {"Content-Type: text/html"}, .body = page + "<hr></body></html>", .delay = std::chrono::milliseconds(20)};
}

// What still arrives when the suite closes.
WebAnswer endless()
{
    return {.lines = {"Content-Type: text/html"}, .body = "<title>Tea</title><body>" + QByteArray(10'000'000, ' '), .pause = std::chrono::milliseconds(200)};
}

// The constructor serves the sites, registers the project and gives every tool its work. A test
// then starts the host as a process of its own and watches it through its output and its
// databases.
class Busy : public testing::Test
{
protected:
    // Has to run before the constructor, which asks the storage for its file.
    static void SetUpTestSuite() { core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb")); }

    Busy()
    {
        web.serve("/", answer);
        web.set("/endless", endless());
        platform::Database projects(core::Storage()->File());
        // Updates the row if an earlier test has left it, so a second test does not collide with
        // it.
        platform::execute(projects, "UPDATE OR INSERT INTO SITES (ID_SITE, ID_FOLDER, URL, DESCRIPTION) VALUES (:ID, (SELECT MIN(ID_FOLDER) FROM FOLDERS), :URL, 'Busy')",
                          {{"ID", project}, {"URL", url}});
        // The row was written by SQL, so whoever listens for changed projects has to be told here.
        core::EventManager()->Channel("projects::changed")->Post({}, 0);
        platform::Database knowledge = platform::openDatabase("SEKB");
        // Without a WHERE every engine in the table gets these rules and asks the local server.
        // The patterns match the pages of answer(): "About 1000" is the total, and the <hr> that
        // ends each page promises a next one, so a search does not run out of pages.
        platform::execute(knowledge, "UPDATE SE_QUERY SET RULES = :RULES", {{"RULES", "pause = 0\ntotal = <p>About (\\d+)\nnext = <hr>\n"
            "result n = <a href=\"(?<url>[^\"]*)\">(?<title>.*?)</a>\nurl = " + web.url("/?q={phrase}&p={page}")}});
        for (int i = 0; i < 300; ++i) {
            phrases += QString("tea %1").arg(i);
            pages.push_back({url + QString("?tea%1").arg(i)});
            // 300 pages of about 100 kB, some 30 MB for the tools that read a folder.
            platform::writeFile(folder.filePath(QString("page%1.html").arg(i)), "<title>Tea</title><h1>Tea</h1>" + QByteArray(100'000, '.'));
        }
        fillIn();
    }

    // Writes through each tool's own storage classes, so the host finds the data as if a user had
    // entered it. The project has to be registered before, since several tools look it up by
    // number or address.
    void fillIn() const
    {
        Posicore::TProjectStore(url).ProfileChange([&](Posicore::TProfileDocument &document) {
            QList<int> keywords;
            for (const QString &phrase : phrases)
                keywords += document.PutKeyword({.Text = phrase});
            document.PutProfile(Posicore::repMySite, {.Name = "Busy", .Engines = {google, bing}, .Keywords = keywords});
        });
        const LinkShop links(url);
        QStringList linked;
        // The profile refers to pages by the numbers they get here, so they are added before it is
        // saved.
        for (const Pagelists::ListedPage &page : pages)
            linked += QString::number(links.addPhrase(JXSECmn::ptOwnPage, page.value));
        JXSECmn::TFib fib("SEDATA");
        db_ProfileSave(fib, links.profiles[Refcore::scanMySite], {QString("SEsChecked=%1").arg(mentions), "URLsChecked=" + linked.join(',')});

        const int partners = Allycore::OpenProject(project, url);
        Allycore::TSearchProfile search{Allycore::CreateProfile(url, partners, -1), partners, url, Allycore::stKeywords};
        search.Engines = {google, bing};
        for (const QString &phrase : phrases)
            search.Keywords += {.Text = phrase, .State = JXSEPhrases::TPhrase::Added};
        SaveProfile(search);

        Termcore::TDat keywords;
        keywords.OpenProject(project, url);
        keywords.AddPhrases(phrases);
        keywords.SetAllChecked(Termcore::vwSummary, true);

        Pagegrader::TANDB analyser;
        analyser.open(project);
        analyser.setList(false, {{{url + "endless"}}});
        // The pages are read back from the list, because the keywords are saved with the Id that
        // each page has got there.
        for (const auto &listed : analyser.checkedPages(false)) {
            Pagegrader::TPageRow page = analyser.page(listed.Id);
            page.Keywords = {"tea", {}, {}};
            analyser.save(page);
        }

        const QString table = platform::programFile("DB/SeData.qmt");
        zqExport::MemoryTable engines;
        zqExport::KBMTLoadFromFileEx(table, engines);
        // Overwrites the first engine in the table, which therefore must not be empty. Its new
        // name has to match the one chosen in the site settings below, or the submission would not
        // use the endless page.
        QVariantList &engine = engines.rows.first();
        const QMap<QString, QString> endlessEngine{{"SENAME", "Endless"}, {"RegURL", web.url("/endless")}, {"RegMask", R"(TMGET?u="Url")"},
                                                   {"RegConfirmStr", "Thank"}, {"RegRules", "10000,0,30,0,0,0,0,0,0"}};
        for (const auto &[field, value] : endlessEngine.asKeyValueRange())
            engine[engines.indexOf(field)] = value;
        zqExport::KBMTSaveToFileEx(table, engines);
        Announcetask::TProjectData(Announcetask::TSite(*core::SiteManager()->ById(project))).WriteSiteSetting([](Announcetask::TSiteSettings &settings) {
            settings = {{{"Email", "ann@tea.test"}, {"Contact", "Ann Lee"}, {"Phone", "1"}, {"Organization", "Tea & Co"}, {"Country", "Kenya"},
                         {"City", "Kericho"}, {"Category", "Food and Drink"}, {"Subcategory", "Drinks"}},
                        {"Tea", "Loose teas", "tea"}, true, {"Endless"}};
        });

        dashboard::TDashboardProfile overview;
        overview.AddSite(project);
        // One report of each kind in the catalogue, so the dashboard has all of them to fill.
        for (const dashboard::TReportPlace &report : dashboard::Catalogue())
            overview.AddReport(report);
        dashboard::TDataBase().InsertProfile("Busy", overview);

        Headedit::TmtDat editor;
        editor.open(project);
        editor.setPages(folder.path(), "*.html", {{folder.filePath("page1.html")}}, {});
        QList<zqSitemaps::TPageItem> map;
        // A long list, so the work on the sitemap is still going on when the host closes or is
        // killed.
        for (int i = 0; i < 50'000; ++i)
            map.append({url + QString::number(i)});
        zqSitemaps::TSitemapDat sitemaps;
        sitemaps.SaveSettings(project, {.folder = folder.path()});
        sitemaps.ReplacePages(project, map);

        // The upload goes from the folder of test pages to the FTP server of this test, which
        // keeps its files in `remote`.
        core::WriteGroups(project, {{"FTP", zqVaxoUtils::StoredValuesOf({"127.0.0.1", QString::number(ftp.port()), "ann", "s3cret"})},
                                           {"Uploader", {{"LocalStartDir", folder.path()}}}});
    }

    // Started, and with all tools at work.
    void start(QProcess &host, int seconds) const
    {
        const QString program = qEnvironmentVariable("BUSY_HOST", QCoreApplication::applicationDirPath() + "/zqVaxoKrnl");
        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        // The driver is looked up beside the host, so a host from another build gets the driver of
        // that build.
        environment.insert("LD_PRELOAD", QFileInfo(program).path() + "/../test-tools/Hostdriver.so");
        environment.insert("BUSY_PROJECT", "Busy");
        environment.insert("BUSY_SECONDS", QString::number(seconds));
        host.setProcessEnvironment(environment);
        // Errors pass straight through to the console, while the normal output stays readable for
        // waitForLine().
        host.setProcessChannelMode(QProcess::ForwardedErrorChannel);
        host.start(program, {"-mi"});
    }
    // Prints the host's lines until one begins with the given text. A host that has ended stops
    // the wait at once, but the answer is then false, so callers do not sit out the ten minutes.
    static bool waitForLine(QProcess &host, const QByteArray &line)
    {
        return QTest::qWaitFor([&] {
            while (host.canReadLine()) {
                const QByteArray said = host.readLine();
                std::printf("%s", said.constData());
                if (said.startsWith(line))
                    return true;
            }
            return host.state() == QProcess::NotRunning;
        }, 600'000) && host.state() != QProcess::NotRunning;
    }

    // Opens each database file by itself, also while the host is working on it, and counts under
    // keys made of the file and the table.
    static QMap<QString, qint64> rowCounts()
    {
        QMap<QString, qint64> counts;
        for (const QFileInfo &file : QDir(platform::programFile("DB")).entryInfoList({"*.qdb"})) {
            platform::Database database(file.filePath());
            platform::Transaction transaction(database);
            // Leaves out system tables and views. Firebird pads these names with blanks, hence the
            // TRIM; the quotes below keep the exact spelling of a name.
            for (platform::Query tables(transaction, "SELECT TRIM(RDB$RELATION_NAME) FROM RDB$RELATIONS WHERE RDB$SYSTEM_FLAG = 0 AND RDB$VIEW_BLR IS NULL"); tables.next();) {
                platform::Query count(transaction, "SELECT COUNT(*) FROM \"" + tables.text(0) + '"');
                count.next();
                counts[file.fileName() + ' ' + tables.text(0)] = count.large(0);
            }
        }
        return counts;
    }

    const int seconds = qEnvironmentVariableIsSet("BUSY_SECONDS") ? qEnvironmentVariableIntValue("BUSY_SECONDS") : 10;
    // The order of these members counts: `ftp` needs the path of `remote`, and `url` the port of
    // `web`.
    const QTemporaryDir folder, remote;
    WebServer web;
    FtpServer ftp{remote.path()};
    const QString url = QString("http://shop.localhost:%1/").arg(web.port());
    QStringList phrases;
    Pagelists::ListedPages pages;
};

} // namespace

TEST_F(Busy, DISABLED_ClosesWithinThreeSeconds)
{
    QProcess host;
    start(host, seconds);
    ASSERT_TRUE(waitForLine(host, "exit"));
    // The clock starts at the host's line "exit", so only the closing is measured and not the work
    // before it.
    QElapsedTimer closing;
    closing.start();
    ASSERT_TRUE(host.waitForFinished(600'000));
    std::printf("%sclosed within %.2f s\n", host.readAll().constData(), double(closing.elapsed()) / 1000);
    // A crash while closing may be quick too, so the way the host ended is checked as well.
    EXPECT_TRUE(host.exitStatus() == QProcess::NormalExit && host.exitCode() == 0);
    EXPECT_LT(closing.elapsed(), 3000);
}

TEST_F(Busy, DISABLED_LosesNothingThatWasStoredWhenItIsKilled)
{
    QProcess host;
    // Far longer than the test waits, so the host is still at work when it is killed.
    start(host, 600);
    ASSERT_TRUE(waitForLine(host, "busy"));
    QTest::qWait(seconds * 1000);
    // Counted while the host goes on writing, so more rows may follow before the kill. Afterwards
    // there may be more, but not fewer.
    const QMap<QString, qint64> before = rowCounts();
    host.kill();
    // Waits until the process is really gone before its files are counted again.
    host.waitForFinished();
    const QMap<QString, qint64> after = rowCounts();
    for (const auto &[table, rows] : before.asKeyValueRange()) {
        if (after[table] != rows)
            std::printf("%s: %lld rows, then %lld\n", qPrintable(table), rows, after[table]);
        // A table that has vanished counts as 0 rows and fails here too, if it had any.
        EXPECT_GE(after[table], rows) << table.toStdString();
    }
    // The databases must also be usable: the host starts on them once more, with no time to work,
    // and has to end normally.
    start(host, 0);
    EXPECT_TRUE(waitForLine(host, "exit"));
    EXPECT_TRUE(host.waitForFinished(60'000) && host.exitCode() == 0);
}
