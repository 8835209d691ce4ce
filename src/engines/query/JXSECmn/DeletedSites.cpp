#include "JXSECmn/DeletedSites.h"
#include "JXSECmn/Tools.h"
#include "core/Coreinst.h"
#include "core/Plugins.h"
#include "platform/database/Database.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"

namespace JXSECmn {

static QString projectKey(const QString &tool, int hostProjectId)
{
    return u"%1\\Projects\\%2"_qs.arg(tool).arg(hostProjectId);
}

void RememberSite(const QString &tool, int hostProjectId, const QString &siteUrl)
{
    reg_SetWide(projectKey(tool, hostProjectId), {}, siteUrl);
}

// Results name addresses, domains and texts by number, and share them among projects.
static void removeUnusedTexts()
{
    const struct { QString table; QStringList uses; } dictionaries[] = {
        {"URLCACHE", {"URLCACHE_ID FROM DEZARIRESULTDATASCAN", "SMALLURL_ID FROM DEZARIADVAN_DETAIL", "FULLURL_ID FROM DEZARIADVAN_DETAIL",
                      "URLCACHE_ID FROM DEZARIRESULTTEXT_DETAIL", "INDIRECTLINK_ID FROM DEZARIRESULTTEXT_DETAIL",
                      "URLCACHE_ID FROM ZARAZIIDXMYSITE_DETAIL", "URLCACHE_ID FROM ZARAZIRESULTMYSITE2", "ID FROM RANK_URL"}},
        {"SITEDOMAINCACHE", {"SITEDOMAINCACHE_ID FROM DEZARIRESULTDATASCAN", "SITEDOMAINCACHE_ID FROM DEZARIADVAN_DETAIL",
                             "SITEDOMAINCACHE_ID FROM DEZARIRESULTTEXT_DETAIL", "ID FROM RANK_DOMAIN"}},
        {"TEXTSTORE", {"LINKTEXT_ID FROM DEZARIRESULTTEXT_DETAIL"}},
        {"CRCDATA", {"URL FROM ZARAZISNIPPET2", "TITLE FROM ZARAZISNIPPET2", "DESCR FROM ZARAZISNIPPET2", "CACHEURL FROM ZARAZISNIPPET2"}},
    };
    platform::Database database = platform::openDatabase("SEDATA");
    platform::Transaction transaction(database);
    transaction.run([&] {
        for (const auto &[table, uses] : dictionaries) {
            QSet<int> unused; // found here, since most of those columns have no index
            for (platform::Query all(transaction, "SELECT ID FROM " + table); all.next();)
                unused += all.integer(0);
            for (const QString &use : uses) {
                for (platform::Query used(transaction, "SELECT DISTINCT " + use); used.next();)
                    unused -= used.integer(0);
            }
            platform::Query remove(transaction, "DELETE FROM " + table + " WHERE ID = :ID");
            for (const int id : std::as_const(unused))
                remove.bind(0, id).execute();
        }
    });
}

static bool mayBeScanning(core::ISiteManager &sites)
{
    for (const char *name : {"Zarazi", "Dezari"}) {
        const auto tool = core::PluginManager() ? core::PluginManager()->ByName(name) : nullptr;
        if (tool && std::ranges::any_of(sites.Projects(), [&](const auto &site) { return bool(sites.Locks()->Held(site, tool)); }))
            return true;
    }
    return false;
}

void DropDeletedSite(const QString &tool, int hostProjectId, const std::function<void(const QString &)> &drop)
{
    const auto sites = core::SiteManager();
    const QString key = projectKey(tool, hostProjectId), url = reg_GetWide(key, {});
    const auto sharesIt = [&](const Ref<core::ISiteGeneric> &other) {
        return other->GetId() != hostProjectId && other->GetUrl().compare(url, Qt::CaseInsensitive) == 0;
    };
    if (sites && !url.isEmpty() && std::ranges::none_of(sites->Projects(), sharesIt)) {
        drop(url);
        if (!mayBeScanning(*sites)) // a scan may be taking one of them into use; they then go with the next project
            removeUnusedTexts();
    }
    platform::Registry::removeKey(zqBase::RegSorvaneRoot() + u'\\' + key);
}

} // namespace JXSECmn
