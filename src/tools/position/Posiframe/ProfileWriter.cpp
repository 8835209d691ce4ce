/*
 * Adds a profile to the site's rankings and has each setup page save its choice into it. All of
 * this happens inside one ProfileChange() call: the profile is stored first, because the pages
 * need its node to write to. The request for a scan is remembered only after that, so it refers to
 * a profile that has been written.
 */
#include "Posicore/Garbage.h"
#include "Posicore/ProjectStore.h"
#include "Posiframe/Posiframe.h"
#include "platform/objects/Text.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "zqBase/uKernelConsts.h"

using namespace Qt::StringLiterals;
using namespace Posicore;

namespace Posiframe {

static QString freeName(const QList<TNamedProfile> &profiles)
{
    QStringList taken;
    for (const TNamedProfile &profile : profiles)
        taken += profile.Name;
    // Takes the lowest free number, ignoring case: with "profile1" and "Profile3" taken, the
    // result is "Profile2".
    for (int number = 1;; ++number) {
        if (const QString name = tr("Profile%1").arg(number); !taken.contains(name, Qt::CaseInsensitive))
            return name;
    }
}

void NewProfileQuery(int hostProjectId, const QString &siteUrl, const QList<TSetupFrame *> &pages, bool runReport)
{
    const TProjectStore store(siteUrl);
    RememberSite(hostProjectId, siteUrl);
    store.ProfileChange([&](TProfileDocument &document) {
        const int id = document.PutProfile(repMySite, {.Name = freeName(document.Profiles(repMySite))});
        document.SetCurrentProfile(repMySite, id);
        const auto profile = Profile_Init(document.Root(), repMySite)->GetChild(id);
        for (TSetupFrame *page : pages)
            page->Save(document, profile);
        profile->SetValue(field::ChangeTime, QDateTime::currentDateTime());
    });
    if (runReport) {
        const QString key = zqBase::RegSorvaneRoot() + u"\\Zarazi"_s;
        platform::remember(key, u"auto_scan_rep"_s, int(repMySite));
        platform::remember(key, u"auto_scan_url"_s, siteUrl);
    }
}

} // namespace Posiframe
