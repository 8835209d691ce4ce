/*
 * Keeps in the registry, by tool and host project id, the address under which a tool stored a
 * project's data. That address is compared with the host's present projects, either to move the
 * data to a new address or to drop it with a deleted project. After a drop, a job looks for
 * entries of the shared dictionaries in SEDATA that no result refers to, and deletes them. The job
 * reads without the lock of SharedTexts() and takes it again to delete, so it has to notice
 * whoever stored in between.
 */
#include "JXSECmn/DeletedSites.h"
#include "JXSECmn/Projects.h"
#include "JXSECmn/Tools.h"
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "platform/database/Database.h"
#include "platform/system/Registry.h"
#include "zqBase/BaseThread.h"
#include "zqBase/uKernelConsts.h"

using platform::Query, platform::Transaction;

namespace JXSECmn {

// Relative to RegSorvaneRoot(): reg_SetWide() and reg_GetWide() take it as it is, while calls of
// platform::Registry need the root put before it.
static QString projectKey(const QString &tool, int hostProjectId)
{
    return u"%1\\Projects\\%2"_qs.arg(tool).arg(hostProjectId);
}

void RememberSite(const QString &tool, int hostProjectId, const QString &siteUrl)
{
    reg_SetWide(projectKey(tool, hostProjectId), {}, siteUrl);
}

static QStringList rememberedProjects(const QString &tool)
{
    return platform::Registry::subkeys(u"%1\\%2\\Projects"_qs.arg(zqBase::RegSorvaneRoot(), tool));
}

bool IsRemembered(const QString &tool, const QString &siteUrl)
{
    return std::ranges::any_of(rememberedProjects(tool), [&](const QString &project) {
        return NormalizeDomain(reg_GetWide(projectKey(tool, project.toInt()), {})) == NormalizeDomain(siteUrl);
    });
}

void FollowMovedSite(const QString &tool, const QString &siteUrl, const std::function<bool(const QString &)> &rename)
{
    const auto sites = rememberedProjects(tool).isEmpty() ? nullptr : core::SiteManager();
    const auto projects = sites ? sites->Projects() : QList<Ref<core::ISiteGeneric>>();
    const auto isAt = [](const Ref<core::ISiteGeneric> &project, const QString &url) { return !project->GetUrl().compare(url, Qt::CaseInsensitive); };
    for (const auto &project : projects) {
        if (!isAt(project, siteUrl) || NormalizeDomain(project->GetUrl()) != NormalizeDomain(siteUrl))
            continue;
        const QString former = reg_GetWide(projectKey(tool, project->GetId()), {});
        // A project that hasn't moved ends here, as it is itself still at the former address. So
        // does one whose former address another project has now, since the data may be that one's.
        // `rename` stands last because it changes data; if it finds none, the search goes on and
        // the old address stays remembered.
        if (!former.isEmpty() && std::ranges::none_of(projects, [&](const auto &other) { return isAt(other, former); }) && rename(former))
            return RememberSite(tool, project->GetId(), project->GetUrl());
    }
}

TSharedTexts &SharedTexts()
{
    static TSharedTexts texts;
    return texts;
}

core::JobGroup SharedTextsJobs()
{
    return core::JobGroup(&SharedTexts());
}

// False: somebody has stored results meanwhile, and they may use what seemed unused.
static bool removeUnusedTexts(const zqBase::TBaseThread &thread)
{
    // These are places in `dictionaries` and in `unused`, so the order of the names below must
    // match.
    enum { Addresses, Sites, LinkTexts, Snippets };
    const QString dictionaries[] = {"URLCACHE", "SITEDOMAINCACHE", "TEXTSTORE", "CRCDATA"};
    // The numbers name the dictionary of each column, in the order of the columns. A table that
    // refers to a dictionary has to be listed here, or its texts count as unused and are deleted.
    const struct { QString columns; QList<int> dictionaries; } uses[] = {
        {"URLCACHE_ID, SITEDOMAINCACHE_ID FROM DEZARIRESULTDATASCAN", {Addresses, Sites}},
        {"SMALLURL_ID, FULLURL_ID, SITEDOMAINCACHE_ID FROM DEZARIADVAN_DETAIL", {Addresses, Addresses, Sites}},
        {"URLCACHE_ID, INDIRECTLINK_ID, SITEDOMAINCACHE_ID, LINKTEXT_ID FROM DEZARIRESULTTEXT_DETAIL", {Addresses, Addresses, Sites, LinkTexts}},
        {"URLCACHE_ID FROM ZARAZIIDXMYSITE_DETAIL", {Addresses}},
        {"URLCACHE_ID FROM ZARAZIRESULTMYSITE2", {Addresses}},
        {"URL, TITLE, DESCR, CACHEURL FROM ZARAZISNIPPET2", {Snippets, Snippets, Snippets, Snippets}},
    };
    const auto proceed = [&] {
        if (thread.GetStopped())
            throw Abort();
    };
    platform::Database database = platform::openDatabase("SEDATA");
    // Whoever stores holds this lock until the commit, so no storing is half done when the
    // transaction begins. It is declared before the transaction, and so on leaving early the
    // transaction ends first and the lock is freed after it.
    std::unique_lock lock(SharedTexts());
    const int before = SharedTexts().timesLocked();
    Transaction transaction(database);
    lock.unlock();

    QSet<int> unused[std::size(dictionaries)]; // found here, since most of those columns have no index
    // Every id starts as unused, and the loop after this strikes out those that a result names.
    // Striking out one twice does no harm.
    for (size_t i = 0; i < std::size(dictionaries); ++i) {
        for (Query all(transaction, "SELECT ID FROM " + dictionaries[i]); all.next(); proceed())
            unused[i] += all.integer(0);
    }
    for (const auto &use : uses) {
        for (Query row(transaction, "SELECT " + use.columns); row.next(); proceed()) {
            for (int column = 0; column < use.dictionaries.size(); ++column)
                unused[use.dictionaries[column]] -= row.integer(column);
        }
    }
    lock.lock();
    // The count includes the locks taken here: if `before` is 5, the second lock above makes it 6,
    // and 7 means that somebody stored in between. From here the lock is held until after the
    // commit.
    if (SharedTexts().timesLocked() > before + 1)
        return false;
    for (size_t i = 0; i < std::size(dictionaries); ++i) {
        Query remove(transaction, "DELETE FROM " + dictionaries[i] + " WHERE ID = :ID");
        for (const int id : std::as_const(unused[i])) {
            proceed();
            remove.bind(0, id).execute();
        }
    }
    // Has to follow the deletions above in the same transaction, since it looks for addresses that
    // are gone by now.
    transaction.execute("DELETE FROM RANK_URL R WHERE NOT EXISTS (SELECT * FROM URLCACHE U WHERE U.ID = R.ID)");
    transaction.execute("DELETE FROM RANK_DOMAIN R WHERE NOT EXISTS (SELECT * FROM SITEDOMAINCACHE D WHERE D.ID = R.ID)");
    transaction.commit();
    return true;
}

static void beginRemovingUnusedTexts()
{
    const core::JobCounts jobs = core::manager<core::IJobManager>("jobqueue")->Counts(SharedTextsJobs());
    // A running job may have read the tables already, so just a waiting one will do. With 2 jobs
    // of which 1 runs, nothing is added; with 1 that runs, another is queued.
    if (jobs.total > jobs.running)
        return; // the next one will see to these as well
    core::runJob(SharedTextsJobs(), [](zqBase::TBaseThread &thread) {
        for (int tries = 3; tries-- && !removeUnusedTexts(thread);) {} // while scans go on, the next deletion does it
    });
}

void DropDeletedSite(const QString &tool, int hostProjectId, const std::function<int(const QString &)> &idOf, const std::function<void(const QString &)> &drop)
{
    const auto sites = core::SiteManager();
    const QString key = projectKey(tool, hostProjectId), url = reg_GetWide(key, {});
    // The deleted project itself is passed over, as the host may still list it. An address that
    // differs in letter case counts as shared if the tool remembers it and `idOf` gives both the
    // same id.
    const auto sharesIt = [&](const Ref<core::ISiteGeneric> &other) {
        const QString address = other->GetUrl();
        return other->GetId() != hostProjectId && address.compare(url, Qt::CaseInsensitive) == 0
            && (address == url || (IsRemembered(tool, address) && idOf(address) == idOf(url)));
    };
    if (sites && !url.isEmpty() && std::ranges::none_of(sites->Projects(), sharesIt)) {
        drop(url);
        beginRemovingUnusedTexts();
    }
    // Comes last: if `drop` throws, the address stays remembered. It is forgotten even where
    // nothing was dropped.
    platform::Registry::removeKey(zqBase::RegSorvaneRoot() + u'\\' + key);
}

} // namespace JXSECmn
