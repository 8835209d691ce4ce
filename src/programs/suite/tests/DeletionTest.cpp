// A client leaves. Nothing of his site stays in any database or folder, and the other clients lose nothing.
#include "Fetchmgr/uFetchmgrIntf.h"
#include "Gradecommon/AnCache.h"
#include "JXSECmn/DeletedSites.h"
#include "JXSEJob/PageCache.h"
#include "Posicore/Garbage.h"
#include "Posicore/listings/ListingStore.h"
#include "Scheduling.h"
#include "TeaShop.h"
#include "Termcore/Lists.h"
#include "WebServer.h"
#include "core/Extensions.h"
#include "framework/contracts/Notifications.h"
#include "platform/system/Files.h"
#include "platform/system/Registry.h"
#include "zqVaxoUtils/uStorage.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QDirIterator>

namespace {

// The tests plant data under a project's number and name, then search for these two words. workOn
// writes what belongs to a project, loadPagesOf writes what belongs to none, and placesOf gives
// the tables and folders where a word is found. A new kind of stored data needs a line in workOn,
// or its removal goes unchecked.
class Deletion : public Scheduling
{
protected:
    static void SetUpTestSuite()
    {
        core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb"));
        FakeEngines::offer();
    }

    static void changeProjects(const QString &sql)
    {
        // The SQL goes straight to the database file, so nobody else announces the change. The
        // post does that, and events() gives its listeners a turn before the caller asks for the
        // project by its number.
        platform::Database projects(core::Storage()->File());
        platform::execute(projects, sql);
        core::EventManager()->Channel("projects::changed")->Post({}, 0);
        events();
    }

    // Everything that is stored for it has its number or its name in it.
    void workOn(int id, const QString &name)
    {
        const QString url = "http://" + name + ".test/";
        // The lowest folder number is looked up, so the row points at an existing folder whatever
        // numbers the database uses.
        changeProjects(QString("INSERT INTO SITES (ID_SITE, ID_FOLDER, URL) VALUES (%1, (SELECT MIN(ID_FOLDER) FROM FOLDERS), '%2')").arg(id).arg(url));
        zqVaxoUtils::TZQStorage().WriteVariant(id, "Uploader", "Host", name);
        zqVaxoUtils::MessageToMeX("Main", id, name, core::LogInformation);

        const TeaShop shop(url);
        Posicore::RememberSite(id, url);
        shop.storeThreeDays();
        // One address belongs to this project alone, the other is listed for both projects. The
        // shared one lets the test see that deleting one project keeps what the other still uses.
        Posicore::StoreListings(shop.store, Posicore::repIndexed, shop.today,
                                {{.Engine = TeaShop::Alpha, .Listed = {{.Url = url + "green"}, {.Url = "http://in-both.test/"}}}});

        const QStringList searched{name + ".test", "in-both.test"};
        Termcore::TDat keywords;
        keywords.OpenProject(id, url);
        keywords.SetInputs({{}, {}, {}, searched});
        for (const QString &text : searched) {
            keywords.ReplaceSuggestions(Termcore::SearchKey(Termcore::vwSpy, text, id), {{{.Phrase = text}}});
            m_pages->store({-1, -1659, 0, text, {}, 1, shop.store.Id()}, {}, {text, {}});
        }

        const Job job = m_jobs->NewTaskDefinition(core::PluginManager()->ByName("Radovoz"), core::SiteManager()->ById(id));
        m_jobs->Add(job);
        Timetabstub::WriteJobMail(job->JobId(), {true, "owner@" + name + ".test"});

        // The marker %1 is replaced wherever it stands, so the project's number is also the row's
        // own key and two projects never collide: 987654321 gives VALUES (987654321, 987654321).
        // PROFILES takes its key from a generator and has the number inside a text,
        // projects=987654321,-1, so there a comparison of whole columns would miss it.
        const std::pair<const char *, const char *> rows[] = {
            {"MT.QDB", "MT_PAGES (ID, SITEID) VALUES (%1, %1)"},
            {"MT.QDB", "MT_SELECTIONS (ID, SITEID) VALUES (%1, %1)"},
            {"MT.QDB", "SITEPARAMS (ID, SITE_ID) VALUES (%1, %1)"},
            {"ROBOTS.QDB", "SITEPARAMS (ID, SITE_ID) VALUES (%1, %1)"},
            {"ROBOTS.QDB", "CHECKED (ID, SITE_ID) VALUES (%1, %1)"},
            {"SITEMAPS.QDB", "SETTINGS (ID, SITEID) VALUES (%1, %1)"},
            {"SITEMAPS.QDB", "SITEMAPS (ID, SITEID) VALUES (%1, %1)"},
            {"SITEMAPS.QDB", "URLS (ID, SITEID) VALUES (%1, %1)"},
            {"journal.qdb", "JOB_NOTES (NOTE_ID, PROJECT_ID) VALUES (%1, %1)"},
            {"journal.qdb", "PROFILES (PROFILE_ID, PROFILE_DATA) VALUES (GEN_ID(GEN_PROFILE_ID, 1), 'projects=%1,-1')"},
        };
        for (const auto &[file, row] : rows) {
            platform::Database database(platform::programFile(QString("DB/") + file));
            platform::execute(database, "INSERT INTO " + QString(row).arg(id));
        }
        // The inner folder "old" keeps the project's folder from being empty, so a removal that
        // can only delete empty folders would fail the test.
        for (const char *folder : {"Reports/Radovoz", "Reports/Analyzer", "Cache/Submitter"})
            QDir(platform::programFolder()).mkpath(QString("%1/%2/old").arg(folder).arg(id));
    }

    // What names no project and is soon loaded again goes with the next one that is deleted.
    void loadPagesOf(const QString &name)
    {
        m_pages->store({-1, -1658, 0, name, {}}, {}, {name, {}}); // for a tool that won't show it later

        WebServer site;
        // The name stands in both the path and the body, so the loader's cached copy can be found
        // by its content whatever its file is called.
        site.set(("/" + name).toUtf8(), {.body = name.toUtf8()});
        const auto options = std::make_shared<Fetchmgr::TLoadOptions>();
        options->cache = "default";
        Fetchmgr::LoadManager()->Load({.url = site.url(("/" + name).toUtf8()), .options = options});

        Gradecommon::TAnCache cache(platform::programFile(Gradecommon::_AnCacheFolder));
        auto &entry = cache.FindItemByID({name, Gradecommon::_AnCacheOptimizeType});
        // The entry gets its content through this callback, so it has to be set before
        // WriteCacheItem is called.
        entry.OnWriteItem = [&](Gradecommon::TAnCacheItem &item) {
            item.WriteString(Gradecommon::_AnCachePSSection, "Title", name);
            return true;
        };
        entry.WriteCacheItem(true);
    }

    // The tables and files in which one of the words stands.
    QStringList placesOf(const QString &words)
    {
        m_pages->trim(1 << 30); // writes what waits
        // The group makes the word boundaries hold for each alternative, so 987654321 isn't found
        // inside a longer number. The words are a pattern: callers escape the dots in names and
        // join words with a bar.
        const QRegularExpression wanted("\\b(" + words + ")\\b");
        QStringList places;
        for (const QFileInfo &file : QDir(platform::programFile("DB")).entryInfoList({"*.qdb"})) {
            platform::Database database(file.filePath());
            platform::Transaction transaction(database);
            // The flag leaves out the database's own system tables. Names come padded with blanks
            // and are trimmed before they are quoted in the next query.
            for (platform::Query tables(transaction, "SELECT TRIM(RDB$RELATION_NAME) FROM RDB$RELATIONS WHERE RDB$SYSTEM_FLAG = 0"); tables.next();) {
                for (platform::Query rows(transaction, "SELECT * FROM \"" + tables.text(0) + '"'); rows.next();) {
                    for (int i = 0; i < rows.columnCount(); ++i) {
                        if (rows.text(i).contains(wanted))
                            places += file.fileName() + ' ' + tables.text(0);
                    }
                }
            }
        }
        // Names are compared for files and folders alike, but contents only for files in a folder
        // below Cache.
        for (QDirIterator files(platform::programFolder(), QDir::AllEntries | QDir::NoDotAndDotDot, QDirIterator::Subdirectories); files.hasNext();) {
            const QFileInfo file(files.next());
            const bool isCached = file.isFile() && file.path().contains("/Cache/");
            // The parent folder is noted, not the entry itself. Reports/Radovoz/987654321 and
            // Reports/Radovoz/987654322 both give Reports/Radovoz, and so the lists of two
            // projects can be compared.
            if (file.fileName().contains(wanted) || (isCached && QString::fromUtf8(platform::readFile(file.filePath())).contains(wanted)))
                places += file.path();
        }
        if (QString::fromUtf8(platform::readFile(platform::programFile("registry.json"))).contains(wanted))
            places += "registry.json";
        // A table with many matching rows or columns counts once. The lists therefore tell where
        // something is, not how much of it.
        places.removeDuplicates();
        return places;
    }

    const std::shared_ptr<JXSEJob::PageCache> m_pages = JXSEJob::PageCache::open();
};

} // namespace

TEST_F(Deletion, LeavesNothingOfTheProjectAndAllOfTheOthers)
{
    const auto notifications = core::manager<ntfmgr::INotifyManager>("ntfmgr");
    notifications->Apply();
    workOn(987654321, "leaving");
    workOn(987654322, "staying");
    events();
    notifications->History();
    const QString leaving = "987654321|leaving\\.test", staying = "987654322|staying\\.test";
    const QStringList kept = placesOf(staying);
    // Both projects must be found in the same places first. Otherwise the empty result after the
    // deletion could merely mean that the search had never seen the data.
    EXPECT_EQ(placesOf(leaving), kept);
    EXPECT_THAT(kept, testing::IsSupersetOf({QString("KW.QDB KW_TICKER"), QString("ntfdata.qdb MESSAGES"), QString("scheduler.qdb JOBMAIL"),
                                             QString("secache.qdb PAGES"), QString("sedata.qdb URLCACHE")}));
    loadPagesOf("leaving.test");
    // Three caches were filled but only two places are new: the page cache already held pages with
    // this name from workOn, and a table is named once.
    EXPECT_EQ(placesOf(leaving).size(), kept.size() + 2) << placesOf(leaving).join('\n').toStdString();
    // The number 987654320 has no row in SITES and isn't handed to the collectors below. They have
    // to notice for themselves that the job's project is gone.
    for (const char *row : {"JOBS (JOB_ID, SITE_ID) VALUES (1000000, 987654320)", "JOBSCHEDULES (JOB_ID) VALUES (1000000)"})
        platform::execute(Timetabstub::SchedulerDatabase(), QString("INSERT INTO ") + row); // of a project that an earlier version has deleted
    // The lock is held until the test ends, so the cleaning has to succeed while a tool is at work
    // on the other project.
    const auto atWork = core::SiteManager()->Locks()->Capture(core::SiteManager()->ById(987654322), core::PluginManager()->ByName("Zarazi"), core::ITask::iid);
    ASSERT_TRUE(atWork);

    changeProjects("DELETE FROM SITES WHERE ID_SITE = 987654321"); // as the host does it
    for (const auto &plugin : core::PluginManager()->Extensions(core::IGarbageCollector::iid))
        core::create<core::IGarbageCollector>(plugin)->CollectGarbage("987654321");
    // Part of the cleaning runs as jobs. Without waiting for them the search could still find
    // texts that are about to go.
    while (zqVaxoUtils::GetJobManager()->Counts(JXSECmn::SharedTextsJobs()).total)
        events();

    EXPECT_EQ(placesOf(leaving + "|987654320"), QStringList());
    EXPECT_EQ(placesOf(staying), kept);
    // The remaining project still uses the shared address, so its suggestions, pages and listings
    // have to survive.
    EXPECT_THAT(placesOf("in-both\\.test"), testing::IsSupersetOf({QString("KW.QDB KW_TICKER"), QString("secache.qdb PAGES"), QString("sedata.qdb URLCACHE")}));
    notifications->Shutdown();
}
