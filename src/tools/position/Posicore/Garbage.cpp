#include "Posicore/Garbage.h"
#include "JXSECmn/Tools.h"
#include "Posicore/ListingStore.h"
#include "core/Coreinst.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"

namespace Posicore {

static QString projectKey(int hostProjectId)
{
    return u"Zarazi\\Projects\\%1"_qs.arg(hostProjectId);
}

void RememberSite(int hostProjectId, const QString &siteUrl)
{
    JXSECmn::reg_SetWide(projectKey(hostProjectId), {}, siteUrl);
}

void CollectGarbage(int hostProjectId)
{
    const QString reports = zqBase::RegSorvaneRoot() + u"\\Zarazi\\Reports"_qs;
    for (const QString &report : platform::Registry::subkeys(reports))
        platform::Registry::removeKey(u"%1\\%2\\%3"_qs.arg(reports, report).arg(hostProjectId));

    const auto sites = core::SiteManager();
    const QString url = JXSECmn::reg_GetWide(projectKey(hostProjectId), {});
    const auto store = sites && !url.isEmpty() ? TProjectStore::Find(url) : std::nullopt;
    const auto sharesIt = [&](const Ref<core::ISiteGeneric> &other) {
        return other->GetId() != hostProjectId && other->GetUrl().compare(url, Qt::CaseInsensitive) == 0;
    };
    if (store && std::ranges::none_of(sites->Projects(), sharesIt)) {
        RemoveListings(*store);
        store->Remove();
    }
    platform::Registry::removeKey(zqBase::RegSorvaneRoot() + u'\\' + projectKey(hostProjectId));
}

} // namespace Posicore
