#include "JXSECmn/DeletedSites.h"
#include "JXSECmn/Tools.h"
#include "core/Coreinst.h"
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

void DropDeletedSite(const QString &tool, int hostProjectId, const std::function<void(const QString &)> &drop)
{
    const auto sites = core::SiteManager();
    const QString key = projectKey(tool, hostProjectId), url = reg_GetWide(key, {});
    const auto sharesIt = [&](const Ref<core::ISiteGeneric> &other) {
        return other->GetId() != hostProjectId && other->GetUrl().compare(url, Qt::CaseInsensitive) == 0;
    };
    if (sites && !url.isEmpty() && std::ranges::none_of(sites->Projects(), sharesIt))
        drop(url);
    platform::Registry::removeKey(zqBase::RegSorvaneRoot() + u'\\' + key);
}

} // namespace JXSECmn
