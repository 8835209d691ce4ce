/*
 * Offers the tracking module to the rest of the program: CreateManager() returns an object that
 * opens the wizard and passes the storing of scripts and the removal of tracking code on to
 * Trackpages.
 */
#include "Trackpages/PageWork.h"
#include "Trackwizard/StatWizard.h"
#include "core/Corebase.h"
#include "core/StoredSettings.h"
#include <QFileInfo>

namespace Trackwizard {

class TTracking : public core::TBaseManager<ITracking>
{
public:
    std::unique_ptr<QDialog> CreateWizard(const TWizardSetup &setup) override { return CreateStatWizard(setup); }
    bool StoreScripts(const Sessionxml::TAnswer &answer, bool external) override { return Trackpages::StoreScripts(answer, external); }

    QStringList RemoveTrackingFromPages(platform::Database &database, int project, int serverSite) override
    {
        // Works from the stored home page, without a wizard. If none was stored, no folder is
        // known and no file is touched.
        const QString homePage = core::ReadGroup(project, StorageGroup).value("HomePage").toString();
        return homePage.isEmpty() ? QStringList() : Trackpages::RemoveAllTrackingCode({database, serverSite}, QFileInfo(homePage).absolutePath());
    }
};

} // namespace Trackwizard

extern "C" Ref<IInterface> CreateManager()
{
    return std::make_shared<Trackwizard::TTracking>();
}
