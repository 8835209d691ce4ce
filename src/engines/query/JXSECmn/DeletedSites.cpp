#include "JXSECmn/DeletedSites.h"
#include "JXSECmn/Tools.h"
#include "core/Coreinst.h"
#include "platform/database/Database.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"

using platform::Query, platform::Transaction;

namespace JXSECmn {

static QString projectKey(const QString &tool, int hostProjectId)
{
    return u"%1\\Projects\\%2"_qs.arg(tool).arg(hostProjectId);
}

void RememberSite(const QString &tool, int hostProjectId, const QString &siteUrl)
{
    reg_SetWide(projectKey(tool, hostProjectId), {}, siteUrl);
}

std::mutex &SharedTexts()
{
    static std::mutex guard;
    return guard;
}

static void removeUnusedTexts()
{
    const struct { QString table; QStringList uses; } dictionaries[] = {
        {"URLCACHE", {"URLCACHE_ID FROM DEZARIRESULTDATASCAN", "SMALLURL_ID FROM DEZARIADVAN_DETAIL", "FULLURL_ID FROM DEZARIADVAN_DETAIL",
                      "URLCACHE_ID FROM DEZARIRESULTTEXT_DETAIL", "INDIRECTLINK_ID FROM DEZARIRESULTTEXT_DETAIL",
                      "URLCACHE_ID FROM ZARAZIIDXMYSITE_DETAIL", "URLCACHE_ID FROM ZARAZIRESULTMYSITE2"}},
        {"SITEDOMAINCACHE", {"SITEDOMAINCACHE_ID FROM DEZARIRESULTDATASCAN", "SITEDOMAINCACHE_ID FROM DEZARIADVAN_DETAIL",
                             "SITEDOMAINCACHE_ID FROM DEZARIRESULTTEXT_DETAIL"}},
        {"TEXTSTORE", {"LINKTEXT_ID FROM DEZARIRESULTTEXT_DETAIL"}},
        {"CRCDATA", {"URL FROM ZARAZISNIPPET2", "TITLE FROM ZARAZISNIPPET2", "DESCR FROM ZARAZISNIPPET2", "CACHEURL FROM ZARAZISNIPPET2"}},
    };
    const std::lock_guard lock(SharedTexts());
    platform::Database database = platform::openDatabase("SEDATA");
    Transaction transaction(database);
    transaction.run([&] {
        for (const auto &[table, uses] : dictionaries) {
            QSet<int> unused; // found here, since most of those columns have no index
            for (Query all(transaction, "SELECT ID FROM " + table); all.next();)
                unused += all.integer(0);
            for (const QString &use : uses) {
                for (Query used(transaction, "SELECT DISTINCT " + use); used.next();)
                    unused -= used.integer(0);
            }
            Query remove(transaction, "DELETE FROM " + table + " WHERE ID = :ID");
            for (const int id : std::as_const(unused))
                remove.bind(0, id).execute();
        }
        transaction.execute("DELETE FROM RANK_URL R WHERE NOT EXISTS (SELECT * FROM URLCACHE U WHERE U.ID = R.ID)");
        transaction.execute("DELETE FROM RANK_DOMAIN R WHERE NOT EXISTS (SELECT * FROM SITEDOMAINCACHE D WHERE D.ID = R.ID)");
    });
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
        removeUnusedTexts();
    }
    platform::Registry::removeKey(zqBase::RegSorvaneRoot() + u'\\' + key);
}

} // namespace JXSECmn
