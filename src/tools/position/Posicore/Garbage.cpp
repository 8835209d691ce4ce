#include "Posicore/Garbage.h"
#include "Posicore/ProjectStore.h"
#include "core/Coreinst.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"

namespace Posicore {

void CollectGarbage(int hostProjectId)
{
    const QString reports = zqBase::RegSorvaneRoot() + u"\\Zarazi\\Reports"_qs;
    for (const QString &report : platform::Registry::subkeys(reports))
        platform::Registry::removeKey(u"%1\\%2\\%3"_qs.arg(reports, report).arg(hostProjectId));

    const auto sites = core::SiteManager();
    const auto site = sites ? sites->ById(hostProjectId) : nullptr;
    const auto store = site ? TProjectStore::Find(site->GetUrl()) : std::nullopt;
    const auto sharesIt = [&](const Ref<core::ISiteGeneric> &other) {
        return other->GetId() != hostProjectId && other->GetUrl().compare(site->GetUrl(), Qt::CaseInsensitive) == 0;
    };
    if (store && std::ranges::none_of(sites->Projects(), sharesIt))
        store->Remove();
}

} // namespace Posicore
