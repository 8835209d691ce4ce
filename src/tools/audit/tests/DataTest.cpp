// What the audit stores beside the crawl, and its small helpers.
#include "Audit.h"
#include "SampleSite.h"
#include "core/Extensions.h"
#include "platform/database/Database.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/system/Registry.h"
#include "radovoz/AuditUtils.h"
#include "zqBase/uKernelConsts.h"
#include "zqExport/WrappedDataKBMT.h"
#include <QDir>

using namespace radovoz;
using Inspectcfg::ReadGroup;

TEST(Options, ComeBackAsTheyWereSaved)
{
    const int project = Audit::newProject();
    TConfig config(project, "http://www.a.test/shop/index.html");
    config.LoadAll();
    TAuditOptions options = *config.Options();
    EXPECT_EQ(options.Host_Name, "a.test");
    EXPECT_EQ(options.ftpStartFrom, "http://www.a.test/shop/index.html");

    options.Exclude.clear();
    options.Include = QStringList{"*a,b*", "*\"c d\"*"};
    options.CaseSens = false;
    options.Timeout = 20;
    options.CheckOrphaned = osFtp;
    options.Pass = "s3cret";
    options.Host_Name = "FTP://files.a.test";
    options.locStartFile.clear();
    config.SaveSiteAndFtpOptions(options, options);
    config.SetReference(*config.Options());
    const TScanState state{MayGoOn, {QDate(2026, 3, 1), QTime(12, 0)}, "Perhaps a notice"};
    config.FlushReference(state);

    TConfig again(project, options.InitialURL);
    again.LoadAll();
    options.Host_Name = "files.a.test";
    options.locStartFile = "index.html";
    EXPECT_TRUE(*again.Options() == options);
    EXPECT_TRUE(again.LoadReference() == state);
    options.Pass.clear();
    EXPECT_TRUE(*again.Reference() == options);
    EXPECT_EQ(ReadGroup(project, "Radovoz").value("CustomTimeOut"), 20);
    for (const QString group : {"Radovoz", "FTP"}) {
        for (const QVariant &value : ReadGroup(project, group))
            EXPECT_FALSE(value.toByteArray().contains("s3cret"));
    }

    Inspectcfg::WriteGroups(project, {{"FTP", {{"Pass", "from earlier"}}}});
    again.LoadAll();
    EXPECT_EQ(again.Options()->Pass, "from earlier");

    const QByteArray elsewhere = "protected on another machine";
    Inspectcfg::WriteGroups(project, {{"FTP", {{"Pass", elsewhere}}}});
    again.LoadAll();
    again.SaveSiteAndFtpOptions(*again.Options(), *again.Options());
    EXPECT_EQ(ReadGroup(project, "FTP").value("Pass"), elsewhere);
}

TEST(Options, SizeLimitStopsLoadingOnlyWhenItIsOn)
{
    WebServer server;
    server.set("/", SampleSite::html({SampleSite::links({"big.zip"})}));
    server.set("/big.zip", {.lines = {"Content-Type: application/zip"}, .body = QByteArray(8'000'000, 'z'), .breakAfter = 7'000'000, .piece = 50'000});
    Audit audit(server.url());
    const auto result = [&](bool stop, int kilobytes) {
        audit.change([&](TAuditOptions &o) {
            o.StopNeed = stop;
            o.StopNeedSize = kilobytes;
        });
        audit.scan();
        return audit.page("/big.zip").CondPhrase;
    };
    EXPECT_EQ(result(true, 300), " OK");
    EXPECT_TRUE(result(false, 300).startsWith(" OK - ")) << "it breaks off later";
}

TEST(History, TakesOverAnOlderFileAndKeepsDescriptions)
{
    const int project = Audit::newProject();
    TDatas datas(project);
    const QDateTime first({2024, 3, 9}, {0, 30, 2}), second({2024, 3, 9}, {13, 5, 58});
    const QString file = ReportRootOf(project) + "/History/history.qmt";
    QDir().mkpath(ReportRootOf(project) + "/History");
    platform::writeFile(file, "no table");
    datas.StoreHistory({second, 90'000, 7});
    EXPECT_EQ(datas.LoadHistory().size(), 1);
    EXPECT_TRUE(QFile::exists(file));

    zqExport::KBMTSaveToFileEx(file, {{"TimeStamp", "Desc", "Date", "Time", "ScanTime", "PagesCount"},
                                      {{ToFileDate(first), "Relaunch", "2024.03.09", "00.30.02", 60, 5}, {ToFileDate(second), "Twice", "", "", 1, 1}}});
    datas.LoadHistory();
    EXPECT_FALSE(QFile::exists(file));
    datas.StoreHistory({first, 61, 6});
    const QList<THistoryRow> history = datas.LoadHistory();
    ASSERT_EQ(history.size(), 2);
    EXPECT_EQ(history[0].Scan, (TScanInfo{first, 61, 6}));
    EXPECT_EQ(history[0].Description, "Relaunch");
    EXPECT_EQ(history[1].Scan, (TScanInfo{second, 90'000, 7}));
    EXPECT_EQ(datas.HistoryFolder(history[1]), ReportRootOf(project) + "/History/2024.03.09/13.05.58");
    datas.DeleteHistory(first);
    EXPECT_EQ(datas.LoadHistory().size(), 1);
}

TEST(Session, KeepsFormsWhosePasswordsOnlyAnotherMachineCanRead)
{
    const int project = Audit::newProject();
    TDatas datas(project);
    const TFormData theirs{.ParentURL = "http://a.test/", .AbsURL = "http://a.test/in?p=***", .SentURL = "http://a.test/in?p=there"};
    datas.SaveSession({.Forms = {theirs}});
    platform::Database database(TDatas::FileName());
    platform::execute(database, "UPDATE FORMDATA SET SECRET = 'x' || SECRET WHERE SITE_ID = :SITE", {{"SITE", project}});
    for (const QString password : {"first", "here"}) {
        TFormData ours = theirs;
        ours.SentURL = "http://a.test/in?p=" + password;
        datas.SaveSession({.Forms = {ours}});
    }
    const QList<TFormData> forms = datas.LoadSession().Forms;
    ASSERT_EQ(forms.size(), 1);
    EXPECT_EQ(forms[0].SentURL, "http://a.test/in?p=here");
    platform::execute(database, "UPDATE FORMDATA SET SECRET = SUBSTRING(SECRET FROM 2) WHERE SITE_ID = :SITE AND SECRET STARTING 'x'", {{"SITE", project}});
    EXPECT_EQ(datas.LoadSession().Forms.size(), 2);
}

TEST(CleanUp, RemovesAllOfOneProjectByItsNumber)
{
    using platform::Registry;
    SampleSite sample;
    Audit kept(sample.url());
    kept.scan();
    int project = 0;
    {
        Audit audit(sample.url());
        audit.scan();
        audit->Datas().StoreHistory(audit->ScanInfo());
        project = audit->SiteID;
    }
    const QString key = zqBase::RegProjectsKey() + u'\\' + QString::number(project);
    Registry::setValue(key + "\\Radovoz\\UI", "Flags", 1);
    Registry::setValue(key + "\\Editor", "Flags", 1);
    platform::writeFile(ReportFolderOf(project) + "/Redirects.xml", "<data/>");

    core::create<core::IGarbageCollector>(core::PluginManager()->ByName("Radovoz"))->CollectGarbage(QString::number(project));
    EXPECT_FALSE(QFile::exists(ReportRootOf(project)));
    EXPECT_EQ(Registry::subkeys(key), QStringList{"Editor"});
    EXPECT_TRUE(ReadGroup(project, "Radovoz").isEmpty());
    const Audit gone(sample.url(), project);
    EXPECT_EQ(gone->Counts().objects, 0);
    EXPECT_FALSE(gone->ScanInfo().Date.isValid());
    EXPECT_TRUE(gone->Datas().LoadHistory().isEmpty());
    kept.open();
    EXPECT_EQ(kept->Counts(), SampleSite::counts());
}

TEST(Texts, AreCountedAndShown)
{
    for (const auto &[text, words] : {std::pair{"Hello, world!", 2}, {"a - b", 2}, {"", 0}, {"?!", 0}, {"one\r\ntwo/three", 3}})
        EXPECT_EQ(CountWords(text), words) << text;
    for (const auto &[text, shown] : {std::pair{"a&nbsp;&amp;\tb\n", "a & b"}, {"L'eau d'Assam - 'tea'", "L'eau d'Assam - 'tea'"}})
        EXPECT_EQ(NormalizeText(text), shown) << "as the page has it";
    for (const auto &[seconds, shown] : {std::pair{0.4, "<1 sec"}, {8.0 / 86400 * 86400, "8 sec"}, {75, "1 m 15 sec"}, {93'720, "26 h 2 m 0 sec"},
                                         {DownloadTime(7 * 1024, 56), "1 sec"}})
        EXPECT_EQ(FormatDuration(seconds), shown);
    EXPECT_EQ(FormatClock(25 * 3600 + 61), "25:01:01");
    EXPECT_EQ(GetFolderURL("http://a.test/b/c/d.html?e=/f"), "http://a.test/b/c/");
    EXPECT_EQ(GetFolderURL("http://a.test"), "http://a.test/");
}

TEST(Texts, PagesHavePicturesAndKindsOfProblems)
{
    const auto checked = Crawlopsintf::csChecked;
    const struct
    {
        TPage page;
        int image;
        TProblemKinds kinds;
    } cases[] = {
        {{.URL = "https://a.test/"}, 20, {}},
        {{.URL = "http://a.test/", .CheckState = Crawlopsintf::csChecking}, 7, {}},
        {{.URL = "http://a.test/#x", .CheckState = checked, .QP = qpBrokenAnchor}, 8, {.errors = true}},
        {{.URL = "https://a.test/", .CheckState = checked, .ContMimeType = 1, .ContSubType = 4, .QP = qpRedirect}, 21, {.warnings = true}},
        {{.URL = "http://a.test/", .CheckState = checked, .ContMimeType = 1, .ContSubType = 4, .QP = qpHoldsBroken | qpOld}, 4, {true, true}},
        {{.URL = "https://a.test/", .CheckState = checked, .ContMimeType = 1, .ContSubType = 6, .QP = qpSmall | qpNew}, 29, {}},
        {{.URL = "http://a.test/", .CheckState = checked, .ContMimeType = 4, .ContSubType = 8}, 12, {}},
        {{.URL = "mailto:a@a.test", .CheckState = checked, .ContMimeType = 100}, 6, {}},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(GetPageImageIndex(c.page), c.image);
        EXPECT_EQ(GetPageProblemKinds(c.page), c.kinds) << c.image;
    }
}
