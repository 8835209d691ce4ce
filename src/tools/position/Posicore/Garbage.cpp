#include "Posicore/Garbage.h"
#include "JXSECmn/DeletedSites.h"
#include "JXSECmn/Projects.h"
#include "JXSEJob/PageCache.h"
#include "Posicore/listings/ListingStore.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"

namespace Posicore {

void RememberSite(int hostProjectId, const QString &siteUrl)
{
    JXSECmn::RememberSite(u"Zarazi"_qs, hostProjectId, siteUrl);
}

void CollectGarbage(int hostProjectId)
{
    const QString reports = zqBase::RegSorvaneRoot() + u"\\Zarazi\\Reports"_qs;
    for (const QString &report : platform::Registry::subkeys(reports))
        platform::Registry::removeKey(u"%1\\%2\\%3"_qs.arg(reports, report).arg(hostProjectId));

    int project = 0;
    const auto idOf = [](const QString &url) { return JXSECmn::CheckProject_new(u"zarazi"_qs, url, false); };
    JXSECmn::DropDeletedSite(u"Zarazi"_qs, hostProjectId, idOf, [&](const QString &url) {
        if (const auto store = TProjectStore::Find(url)) {
            project = store->Id();
            RemoveListings(*store);
            store->Remove();
        }
    });
    JXSEJob::PageCache::open()->forget(project); // also the pages that other tools have asked for
}

} // namespace Posicore
