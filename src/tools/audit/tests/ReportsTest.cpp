/*
 * Builds the audit's reports from scans of small local sites and checks what a reader gets from
 * them as a page, CSV or Excel file. The usual path is scan(), then buildAll(), which writes the
 * report files, then rendered() or rowsOf(), which turn one file into text to compare. Reports are
 * files on disk, so a later change of options or a new scan shows up only after they are built
 * again. Further cases cover messages in place of data, interrupted and failed builds, the archive
 * of earlier scans, and the shortening of very long lists.
 */
#include "Audit.h"
#include "SampleSite.h"
#include "framework/contracts/Renderers.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "radovoz/reports/ReportFile.h"
#include "radovoz/reports/Reports.h"
#include "zqBase/BaseThread.h"
#include "zqUtils/Gzip.h"
#include "zqVaxoUtils/uStorage.h"
#include <QDir>
#include <QRegularExpression>
#include <QTemporaryDir>
#include <csignal>
#include <sys/resource.h>

using namespace radovoz;
using namespace jxReport;
using testing::Contains;
using testing::IsEmpty;
using testing::IsSupersetOf;

namespace {

// The id must be in the catalogue, since the result of the search is dereferenced without a check.
QString fileOf(const Audit &audit, int id)
{
    const QList<TReportEntry> catalogue = LoadReportCatalogue();
    return ReportFolderOf(audit->SiteID) + u'/' + std::ranges::find(catalogue, id, &TReportEntry::ID)->Template;
}

// BuildReports works in the audit's thread and writes to a local variable here, so wait() has to
// come before the return. The result is also false if the work never ran.
bool buildAll(const Audit &audit)
{
    core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb")); // reports ask for their project
    bool areWhole = false;
    audit->Run(TActivity::Reporting, [&](TBaseThread &thread) { areWhole = BuildReports(*audit, thread); }, {});
    audit.wait();
    return areWhole;
}

// Format selects the renderer, and the renderer supplies the extension of the file. The text is
// read before the temporary folder goes out of scope and is deleted; with SCREENSHOTS set, the
// files stay in that folder instead.
template<class Format>
QString rendered(const QString &fileName)
{
    const QTemporaryDir folder;
    const auto renderer = OpenReport(fileName)->Renderer<Format>();
    const QString kept = qEnvironmentVariable("SCREENSHOTS"); // to look at them
    renderer->SetFileName(QDir(kept.isEmpty() ? folder.path() : kept).filePath(QFileInfo(fileName).baseName())
                          + query<IreportRendererFileExt>(renderer)->GetExtension());
    return QString::fromUtf8(platform::readFile(query<IrenderedReportFiles>(renderer->Render())->GetFiles().first()));
}

// The rows of the page's tables as a reader sees them, "a|b", each with a ">" for each level that it is indented.
QStringList rowsIn(QString html)
{
    // One level of indentation is 22 pixels, so "padding-left: 44" gives level 2. A row without
    // padding has no match, which converts to 0.
    static const QRegularExpression indent("padding-left: (\\d+)"), markup("<[^>]*>|&nbsp;|\u00A0"), emptyCells("\\|+$");
    QStringList rows;
    // The dot in the row pattern doesn't match a line break, so a row spread over lines would be
    // missed.
    html.remove(u'\n');
    for (const auto &row : QRegularExpression("<tr[^>]*>(.*?)</tr>").globalMatch(html)) {
        QString text = row.captured(1);
        // Read before the markup is removed, because the padding stands inside a tag.
        const int level = indent.match(text).captured(1).toInt() / 22;
        // Cell ends become "|" before the other tags go, and trailing ones are dropped: cells
        // "Images", "7" and an empty one give "Images|7||" and then "Images|7".
        text.replace("</td>", "|").replace("<br>", " ").remove(markup).remove(emptyCells);
        // Entities are decoded last. Done earlier, an escaped "<script>" in a title would look
        // like markup and vanish from the row.
        rows += QString(level, u'>') + text.replace("&lt;", "<").replace("&gt;", ">");
    }
    return rows;
}

QStringList rowsOf(const QString &fileName)
{
    return rowsIn(rendered<IreportRendererHTML>(fileName));
}

// Gives an empty string for a report that has no message.
QString messageOf(const Audit &audit, int id)
{
    return ReadReportFile(fileOf(audit, id), {})["message"].toString();
}

} // namespace

TEST(AuditReports, ShowWhatTheScanFound)
{
    SampleSite sample;
    Audit audit(sample.url());
    audit.scan();
    ASSERT_TRUE(buildAll(audit));
    const QString other = sample.externalUrl("");
    // Each entry is a run of neighbouring rows, not the whole report, and an id may come up
    // several times. The figures follow from SampleSite: for HTML, 24 internal and 2 external make
    // 26 of 51 objects, which is 51.0 percent. A change to the sample site has to be carried over
    // here.
    const struct { int id; QStringList rows; } reports[] = { // that follow each other
        {10, {"Broken links|9", ">Internal|6", ">External|3", "Broken anchors|2", "Slow pages (download size > 2048 Kb)|1"}},
        {10, {"Pages with images missing attribute ALT|1", "Pages with images missing Width/Height attributes|1", "Redirects|4"}},
        {15, {"/about|Missing META Keywords; Missing META Description; Missing Title", "/anchors.html", ">/good.html#nowhere|Broken anchor"}},
        {15, {"/images.html", ">/a.png|ALT attribute missing", ">/b.png|HEIGHT/WIDTH attributes missing"}},
        {25, {"Missing Metadata|2", ">META Keywords|1", ">META Description|1", "Total:|18"}},
        {30, {"HTML|24|2|26|51.0", "Images|7|-|7|13.7", "Audio|1|-|1|2.0", "Video|1|-|1|2.0", "Other|12|4|16|31.4", "Total:|45|6|51|100.0"}},
        {35, {"Links checked|51", ">Internal|45", ">External|6", "Scans in History|0"}},
        {40, {"Use saved data|Yes", "Consider as forms only <FORM> tags with input fields|No"}},
        {50, {"/broken.html|Broken internal links", "/deep/6.html|Deep page"}},
        {55, {"File Not Found Errors|2|1|-|-|-|-|3", "Authentication Required|-|-|-|-|-|-|-", "Internal Server Error|1|-|-|-|-|-|1"}},
        {55, {"Internal Server Error", ">/error.html|500", ">>/broken.html"}},
        {55, {">/secret/|403", ">>/broken.html"}},
        {55, {"Other Errors", ">/loop-a|302", ">>/redirects.html", ">>/loop-b"}},
        {60, {"Incorrect Syntax", ">mailto:nobody", ">>/outside.html"}},
        {60, {"Total:|2|0|0|0|1|0|3"}},
        {65, {"/good.html#nowhere", ">/anchors.html", other + "/fine.html#nowhere", ">/anchors.html", "Total: 2"}},
        {75, {">/ground.png|300|<1 sec|<1 sec|<1 sec"}}, // which a style sheet loads
        {75, {"/error.html|?|?|?|?"}},
        {75, {"Total: 24"}},
        {80, {">/huge.jpg|3,145,728|12 m 11 sec|7 m 18 sec|3 m 12 sec"}},
        {85, {"/deep/6.html|6", "Total: 1"}},
        {95, {"Temporary Redirect|1|-|-|-|1", "Permanent Redirect|2|-|-|-|2", "Other Redirect|1|-|-|-|1", "Total|4|0|0|0|4"}},
        {95, {"/moved-for-good||+"}},
        {100, {"/about", ">Title|Missing", ">META Description|Missing", ">META Keywords|Missing", "/long.html",
               ">Title|Too long|=1+1 <script>alert(1)</script> " + QString(40, u't')}},
        {105, {"Total: 1", "OptionValue", "New pages|Created not later than 1 weeks ago"}},
        {110, {"Total: 1", "OptionValue", "Old pages|Created earlier than 3 months ago"}},
        {115, {"Total: 1", "OptionValue", "Small pages|Less than 5 Kb"}},
        {120, {"/images.html|2", ">/a.png", ">/c.png", "Total: 1|Total missing attributes: 2"}},
        {125, {"/images.html|2", ">/b.png", ">/c.png"}},
        {130, {"Orphaned files|Do not search"}},
    };
    for (const auto &report : reports) {
        // Line breaks around both texts make whole rows match. Otherwise "Total: 1" would also be
        // found in "Total: 18".
        const QString rows = u'\n' + rowsOf(fileOf(audit, report.id)).join(u'\n') + u'\n';
        EXPECT_TRUE(rows.contains(u'\n' + report.rows.join(u'\n') + u'\n')) << report.id << ": " << qPrintable(report.rows.first() + rows);
    }
    // The title of /long.html holds a script tag as text, which must stay escaped in the page.
    EXPECT_FALSE(rendered<IreportRendererHTML>(fileOf(audit, 100)).contains("<script"));
    EXPECT_TRUE(rendered<IreportRendererCSV>(fileOf(audit, 80)).contains("\"3145728\"")) << "a number to every spreadsheet";
    // Text stored with two bytes a character leaves a null after each Latin letter when it is read
    // as UTF-8. With the nulls removed, the phrase can be found.
    EXPECT_TRUE(rendered<IreportRendererExcel>(fileOf(audit, 85)).remove(QChar()).contains("Deep pages: More than 5 links"));
    // A spreadsheet would take a cell that begins with "=" for a formula; the apostrophe in front
    // keeps the title as text.
    EXPECT_TRUE(rendered<IreportRendererCSV>(fileOf(audit, 100)).contains("\"'=1+1 <script>"));
    // The CSV form has no nested rows, so a broken address is repeated for each page that links to
    // it. /gone.html is linked from /broken.html and /small.html and therefore needs two lines.
    const auto holder = [&](const QString &page) { return QString(R"("%1/gone.html","File Not Found Errors","404","%1%2")").arg(sample.url(""), page); };
    EXPECT_THAT(rendered<IreportRendererCSV>(fileOf(audit, 55)).split("\r\n"), IsSupersetOf({holder("/broken.html"), holder("/small.html")}));
    const QString pages = rendered<IreportRendererCSV>(fileOf(audit, 50));
    EXPECT_TRUE(pages.contains(QString(R"("%1","Broken internal links")").arg(sample.url("/broken.html"))) && !pages.contains("Total")) << "for a list of pages: " << qPrintable(pages);
    EXPECT_THAT(rendered<IreportRendererCSV>(fileOf(audit, 95)).split("\r\n"), Contains(QString(R"("%1",,"+",)").arg(sample.url("/moved-for-good"))));
    EXPECT_THAT(audit.messages(), IsEmpty());
}

TEST(AuditReports, CountTheStartPagesRedirectAmongPages)
{
    WebServer server;
    // The audit starts at an address that is only a redirect. It has to be counted in the first
    // column, like the redirects between pages, and not be left out because it has no content.
    server.set("/", SampleSite::redirect(301, "/en/"));
    server.set("/en/", SampleSite::html({}));
    Audit audit(server.url());
    audit.scan();
    ASSERT_TRUE(buildAll(audit));
    EXPECT_THAT(rowsOf(fileOf(audit, 95)), testing::Contains("Permanent Redirect|1|-|-|-|1"));
}

TEST(AuditReports, AllRenderInEveryFormWithAndWithoutData)
{
    SampleSite sample;
    Audit audit(sample.url());
    // The order matters: the first round needs an audit that has never been scanned, and the
    // second scans the same one.
    for (const bool scanned : {false, true}) {
        if (scanned)
            audit.scan();
        ASSERT_TRUE(buildAll(audit));
        int count = 0;
        for (const TReportEntry &report : LoadReportCatalogue()) {
            // Entries with Level 0 are neither rendered nor counted.
            if (!report.Level)
                continue;
            ++count;
            const QString file = fileOf(audit, report.ID), none = "Not enough data to create this report";
            // Two reports have something to say before any scan: 40 lists the options, and 130
            // tells whether orphans are searched for.
            const bool saysNone = !scanned && report.ID != 40 && report.ID != 130;
            EXPECT_EQ(rendered<IreportRendererHTML>(file).contains(none), saysNone) << report.ID;
            EXPECT_EQ(rendered<IreportRendererCSV>(file).contains(none), saysNone) << report.ID;
            EXPECT_FALSE(rendered<IreportRendererExcel>(file).isEmpty()) << report.ID;
        }
        // A report added to the catalogue changes this number and also the number of archived
        // files in AreArchivedOnlyWhenTheyAreOfTheScan.
        EXPECT_EQ(count, 21);
    }
}

TEST(AuditReports, NeverCallUncheckedThingsFine)
{
    SampleSite sample;
    Audit audit(sample.url());
    audit.change([](TAuditOptions &o) { o.ScanCheckExt = o.ScanAnch = o.ScanCheckAlt = o.ScanCheckTitle = o.ScanCheckDesc = o.ScanCheckKW = false; });
    audit.scan();
    // The option is switched on again after the scan, yet the report must say "Check external
    // links|No", since it describes the scan that produced the data.
    audit.change([](TAuditOptions &o) { o.ScanCheckExt = true; }); // for the next scan
    buildAll(audit);
    // One external link still counts as broken without external checks: mailto:nobody, whose
    // syntax is wrong whether or not a server is asked.
    EXPECT_THAT(rowsOf(fileOf(audit, 10)), IsSupersetOf({QString(">External|1"), QString("Broken anchors|Not checked"),
                                                         QString("Pages missing Title tags|Not checked"), QString("Check external links|No")}));
    EXPECT_THAT(rowsOf(fileOf(audit, 25)), Contains("Missing Metadata|Not checked"));
    EXPECT_THAT(rowsOf(fileOf(audit, 60)), Contains(">mailto:nobody"));
    for (const int id : {65, 100, 120, 130})
        EXPECT_TRUE(messageOf(audit, id).endsWith("performed")) << id;
}

TEST(AuditReports, CallNoPageYoungWhoseDateIsUnknown)
{
    WebServer server;
    // Written out instead of using SampleSite::html(), which would send a Last-Modified line.
    // Without a date the page is neither new nor old, and a count of zero would suggest that it
    // had been checked.
    server.set("/", {.lines = {"Content-Type: text/html"}, .body = "<p>From a script"});
    Audit audit(server.url());
    audit.scan();
    buildAll(audit);
    EXPECT_THAT(rowsOf(fileOf(audit, 25)), Contains("Old pages|Not checked"));
    for (const int id : {105, 110})
        EXPECT_EQ(messageOf(audit, id), "The server doesn't tell when the pages were last changed");
}

TEST(AuditReports, TellHowTheSearchForOrphansWent)
{
    WebServer server;
    // The two links differ in what they mean for the search. Nothing is set for "gone", so there
    // is no page that could use a file, while /members/ exists but refuses to be read. Hence the
    // report below counts 1 and not 2.
    server.set("/", SampleSite::html({SampleSite::links({"members/", "gone"})}));
    server.set("/members/", {.status = 403});
    Audit audit(server.url());
    audit.change([](TAuditOptions &o) { o.CheckOrphaned = osFtp, o.User_Name = "ann", o.Pass = "s3cret"; });
    const auto search = [&](const std::function<void(TOrphanedEnv &)> &walk) {
        // Replaces the real search, so no FTP server is needed. The audit keeps the function,
        // which refers to walk, and scan() finishes before that reference ends.
        audit->SearchOrphans = [&](const TAuditOptions &, TOrphanedEnv &env, const auto &) { walk(env); };
        audit.scan();
        buildAll(audit);
        return rendered<IreportRendererHTML>(fileOf(audit, 130));
    };
    EXPECT_TRUE(search([](TOrphanedEnv &) {}).contains("No orphaned files were found"));

    // An exception from the search must reach the report as its reason and may not pass for a
    // search that found nothing.
    const QString failed = search([](TOrphanedEnv &) { throw Exception("Login incorrect"); });
    EXPECT_TRUE(failed.contains("Login incorrect") && !failed.contains("No orphaned files"));

    const QString found = search([&](TOrphanedEnv &env) {
        // 5 * 2^30 is 5,368,709,120 bytes, more than 32 bits can hold. The LL suffix makes the
        // shift itself 64 bits wide.
        env.CheckFile(server.url("/old%20film.mp4"), 5LL << 30);
        env.Result.Note = "Skipped: /private";
    });
    EXPECT_TRUE(found.contains("could not be read: 1. Files that are used only there are listed, too.") && found.contains("Skipped: /private"));
    // CSV keeps the encoded address and plain digits for use by other programs, while the page
    // shows a readable name and separators between the digits.
    EXPECT_TRUE(rendered<IreportRendererCSV>(fileOf(audit, 130)).contains(QString(R"("%1","5368709120")").arg(server.url("/old%20film.mp4"))));
    EXPECT_THAT(rowsOf(fileOf(audit, 130)), IsSupersetOf({QString("/old film.mp4|5,368,709,120"), QString("Orphaned files: User name|ann")}));
    // The files are compressed, so each is unpacked before the search; in the packed bytes the
    // password would go unnoticed. The user name may be shown, the password may not.
    for (const QFileInfo &file : QDir(ReportFolderOf(audit->SiteID)).entryInfoList(QDir::Files))
        EXPECT_FALSE(zqUtils::Gunzip(platform::readFile(file.filePath()), INT_MAX).contains("s3cret")) << qPrintable(file.fileName());
}

TEST(AuditReports, ShowNeitherTheProxyNorOwnFolders)
{
    Audit audit("http://a.test/");
    // The path ends with a slash, and the report still has to show its last folder, "tea shop",
    // and nothing of the path above it.
    audit.change([](TAuditOptions &o) { o.CheckOrphaned = osLocal, o.locStartDir = "/home/ann/tea shop/"; });
    const QVariantMap proxy{{"Proxy_Mode", 2}, {"HTTP_Proxy", "ann:s3@cret@proxy.test:8080"},
                            {"Rpt_Logo_Enabled", true}, {"Rpt_Logo", "/home/ann/logo.png"}};
    const auto params = audit->Config().GetScanParams();
    // Taken before the values are set and put back right after the build, so that the changed
    // settings don't outlast this test. The rows read below come from the finished file and aren't
    // affected.
    const Crawlcfg::TSnapshot before = params->GetSnapshot(proxy.keys());
    for (const auto &[name, value] : proxy.asKeyValueRange())
        params->SetValue(name, value);
    buildAll(audit);
    params->SetSnapshot(before);
    const QStringList rows = rowsOf(fileOf(audit, 40));
    EXPECT_THAT(rows, IsSupersetOf({QString("Using proxy|Yes"), QString("Use the custom logo from file|logo.png"), QString("Orphaned files: Initial directory|tea shop")}));
    EXPECT_FALSE(rows.join('\n').contains("proxy.test")) << "clients read it";
}

TEST(AuditReports, CountEachObjectOnce)
{
    WebServer server;
    server.set("/", SampleSite::html({"<img src=photo.php><img src=gone.png>"}));
    server.set("/photo.php", SampleSite::file("image/png", 200));
    // An error page in HTML answers for an image. It is counted by what the page asked for, so the
    // result is 1 HTML object and 2 images: 33.3 and 66.7 percent of 3.
    server.set("/gone.png", {.status = 404, .lines = {"Content-Type: text/html"}, .body = "<p>Not here"});
    Audit audit(server.url());
    audit.scan();
    buildAll(audit);
    EXPECT_THAT(rowsOf(fileOf(audit, 30)), IsSupersetOf({QString("HTML|1|-|1|33.3"), QString("Images|2|-|2|66.7"), QString("Total:|3|-|3|100.0")}));
}

TEST(AuditReports, NameThePageWhoseLinkLeadsOnToAMissingOne)
{
    WebServer server;
    server.set("/", SampleSite::html({SampleSite::links({"old"})}));
    // No answer is set for /gone, so the redirect ends at a missing address. The report lists both
    // the redirect and the page that links to it, because the author has to mend a link on "/".
    server.set("/old", SampleSite::redirect(301, "/gone"));
    Audit audit(server.url());
    audit.scan();
    buildAll(audit);
    EXPECT_THAT(rowsOf(fileOf(audit, 55)), IsSupersetOf({QString("File Not Found Errors|1|-|-|-|-|-|1"), QString(">/gone|404"), QString(">>/old"), QString(">>/")}));
}

TEST(AuditReports, KeepTheirSizesInAnotherLanguage)
{
    WebServer server;
    server.set("/", SampleSite::html({}));
    Audit audit(server.url());
    // The page has more than 6000 bytes because of its padding and wouldn't count as small against
    // 5 Kb; with a limit of 20 it appears in report 115.
    audit.change([](TAuditOptions &o) { o.SmallPage = 20; });
    audit.scan();
    buildAll(audit);
    const QString size = QString::number(audit.page("/").SizeN);
    zqVaxoUtils::TZQStorage storage;
    for (const bool localized : {false, true}) {
        // The locale is "de" in both rounds, but it may take effect only while localization is on.
        storage.WriteVariant("KERNEL", "reports.localization", localized);
        storage.WriteVariant("KERNEL", "reports.locale.default", "de");
        for (const int id : {75, 115}) {
            // The size has four digits, so the separator belongs after the first one: 6210 would
            // be shown as "6,210", or "6.210" in German.
            const QString shown = QString(size).insert(1, localized ? u'.' : u',');
            EXPECT_THAT(rowsOf(fileOf(audit, id)), Contains(testing::ResultOf([](const QString &row) { return row.section(u'|', 1, 1); }, shown))) << id;
            // The CSV form keeps the bare digits in both rounds, so its numbers don't depend on
            // the language.
            EXPECT_TRUE(rendered<IreportRendererCSV>(fileOf(audit, id)).contains(u'"' + size + u'"')) << id;
        }
    }
    // The setting is kept in storage, and later tests expect sizes with a comma.
    storage.WriteVariant("KERNEL", "reports.localization", false);
}

TEST(AuditReports, AverageOverTheHistory)
{
    WebServer server;
    server.set("/", SampleSite::html({}));
    Audit audit(server.url());
    audit.scan();
    const TScanInfo last = audit->ScanInfo();
    // The durations of the first two scans add up to 200,000 seconds, so their average is 100,000,
    // or 27:46:40. The third has no duration and must not enter the averages; counted in, it would
    // bring them down to a third. Speed is averaged by scan: one page in last.Seconds is 60 /
    // Seconds a minute, the second scan has 0, and half the sum is 30 / Seconds.
    for (const TScanInfo &scan : {last, TScanInfo{last.Date.addDays(-1), 200'000 - last.Seconds, 0}, TScanInfo{last.Date.addDays(-2), 0, 5}})
        audit->Datas().StoreHistory(scan);
    ASSERT_TRUE(buildAll(audit));
    EXPECT_THAT(rowsOf(fileOf(audit, 35)),
                IsSupersetOf({QString("Scans in History|3"), QString("Average scan duration|27:46:40"),
                              QString("Average scan speed|%1 pages/min").arg(30.0 / last.Seconds, 0, 'f', 1)}));
}

TEST(AuditReports, AreArchivedOnlyWhenTheyAreOfTheScan)
{
    WebServer server;
    server.set("/", SampleSite::html({}));
    Audit audit(server.url());
    audit.scan();
    // A scan alone isn't enough: its reports have to be built before they can be archived.
    EXPECT_FALSE(ArchiveReports(*audit));

    audit->Run(TActivity::Reporting, [&](TBaseThread &thread) {
        // The stop is requested ahead of BuildReports, so the build is expected to find itself
        // interrupted from the start.
        platform::callMain([&] { audit->Stop(); });
        BuildReports(*audit, thread);
    }, {});
    audit.wait();
    EXPECT_EQ(messageOf(audit, 15), "Report building process was interrupted");
    EXPECT_EQ(messageOf(audit, 10), "") << "the dashboard shows it";
    EXPECT_FALSE(ArchiveReports(*audit));
    EXPECT_THAT(audit->Datas().LoadHistory(), IsEmpty());

    buildAll(audit);
    // Lies among the reports, so archiving has to deal with it, too. It gets its size before the
    // limit below would forbid that.
    QFile large(ReportFolderOf(audit->SiteID) + "/large.xml");
    ASSERT_TRUE(large.open(QIODevice::WriteOnly) && large.resize(40'000'000));
    rlimit usual;
    getrlimit(RLIMIT_FSIZE, &usual);
    // Only the soft limit is lowered; with the hard one left alone, the process may raise it
    // again.
    const rlimit small{30'000'000, usual.rlim_max}; // as good as a full disk
    // By default, SIGXFSZ ends the process when a write exceeds the limit. Ignored, it lets the
    // write fail with an error that the code can handle. It is ignored before the limit drops and
    // restored after the limit is back.
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    EXPECT_FALSE(ArchiveReports(*audit));
    setrlimit(RLIMIT_FSIZE, &usual);
    std::signal(SIGXFSZ, handler);
    EXPECT_FALSE(QFileInfo::exists(audit->Datas().HistoryFolder({audit->ScanInfo()}))) << "nobody would find and delete it";
    large.remove();
    // Archiving the same scan twice succeeds both times but may leave only one row in the history.
    EXPECT_TRUE(ArchiveReports(*audit) && ArchiveReports(*audit));
    const QList<THistoryRow> history = audit->Datas().LoadHistory();
    ASSERT_EQ(history.size(), 1);
    EXPECT_EQ(QDir(audit->Datas().HistoryFolder(history[0])).entryList(QDir::Files).size(), 21);
    EXPECT_THAT(rowsOf(audit->Datas().HistoryFolder(history[0]) + "/OverviewForVaxo.xml"), Contains("Broken links|-"));
}

TEST(AuditReports, GoOnAfterOneThatFails)
{
    Audit audit("http://a.test/");
    // A folder in the place of the report's file makes it impossible to write that file.
    QDir().mkpath(fileOf(audit, 15));
    EXPECT_FALSE(buildAll(audit));
    EXPECT_TRUE(audit.messages().value(0).startsWith("Building report 'Errors and warnings' failed."));
    EXPECT_TRUE(audit.messages().value(1).contains("may be out of date"));
    // One failure makes the overall result false, yet report 130 is still built.
    EXPECT_TRUE(QFile::exists(fileOf(audit, 130)));
}

TEST(AuditReports, ShortenOnlyTheLongestListsOfDetails)
{
    TReportData data;
    data.Params["report::id"] = "A65";
    // The pairs are an anchor and the number of pages that link to it: two lists are very long and
    // two are short, so the test can see that the short one isn't cut.
    for (const auto &[anchor, holders] : {std::pair{1, MaxDetailRows + 5000}, {2, 3}, {3, 9000}, {4, 1}}) {
        // The control character isn't allowed in XML 1.0. It has to be dropped on the way, as the
        // row "anchor 2" below shows.
        data.Table("overview").AddRow({{"PageID", anchor}, {"PageURLPresentation", QString("anchor\x01 %1").arg(anchor)}});
        for (int i = 0; i < holders; ++i)
            data.Table("children").AddRow({{"ParentID", anchor}, {"PageURLPresentation", "page"}, {"PageAbsoluteURL", "page"}});
    }
    // Of four anchors two are to be shown, which gives the closing row "… and 2 more".
    data.Table("overview").Attributes = {{"shown", 2}};
    const QTemporaryDir folder;
    data.SaveToFile(folder.filePath("a.xml"));
    const QString html = rendered<IreportRendererHTML>(folder.filePath("a.xml"));
    const QStringList rows = rowsIn(html);
    EXPECT_EQ(rows.last(6), QStringList({">… and 6,000 more", "anchor 2", ">page", ">page", ">page", "… and 2 more"}));
    EXPECT_FALSE(html.contains("href"));
    // These are 9,000 rows for anchor 1 and 3 for anchor 2. With the 6,000 that are left out,
    // anchor 1 comes to its 15,000, so the expected numbers hold for a MaxDetailRows of 10,000 and
    // change with it.
    EXPECT_EQ(rows.count(">page"), 9003);

    const QByteArray packed = platform::readFile(folder.filePath("a.xml")), plain = zqUtils::Gunzip(packed, INT_MAX);
    EXPECT_LT(packed.size() * 20, plain.size());
    // Files without compression must still be readable.
    platform::writeFile(folder.filePath("a.xml"), plain); // as older versions kept it
    int read = 0;
    ReadReportFile(folder.filePath("a.xml"), [&](const QString &, const QXmlStreamAttributes &) { ++read; });
    // The callback runs once for each row: 4 anchors and the holders of all four. So the file
    // keeps every row, and lists are shortened only when the report is rendered.
    EXPECT_EQ(read, 4 + MaxDetailRows + 5000 + 3 + 9000 + 1);
}
