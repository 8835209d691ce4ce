// Removes what the analyser keeps of a deleted project. All of it is found by the project's number.
#include "Gradecommon/AnCache.h"
#include "Pagegrader/AnDB.h"
#include "core/Corebase.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"
#include "zqVaxoUtils/uStorage.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QDir>

namespace Pagegrader {
namespace {

using platform::Registry;

// Clears a project's registry keys, report folder, cached pages and database entries in turn.
// Failures are logged as warnings.
class TAnaliserGarbageCollector : public core::TPluginExtension<core::IGarbageCollector>
{
public:
    using TPluginExtension::TPluginExtension;

    void CollectGarbage(const QString &text) override
    {
        if (text.isEmpty())
            return;
        // Text that is no number gives 0 and is turned away below, before any key or folder is
        // built from it.
        const int project = text.toInt();
        const auto tell = [project](const QString &why) {
            zqVaxoUtils::MessageToMeX("Main", project > 0 ? project : -1, why, core::LogWarning);
        };
        // Runs one step and logs its message if the step returns false or throws an Exception.
        // Either way the caller goes on, so one failure doesn't keep the next steps from being
        // tried.
        const auto attempt = [&](const QString &failure, const std::function<bool()> &step) {
            try {
                if (step())
                    return;
            } catch (const Exception &error) {
                qWarning("%s", error.what());
            }
            tell(failure);
        };
        const QString notDeleted = tr("Unable to delete the site! Please retry this operation.");
        if (project <= 0)
            return tell(notDeleted);

        const QString projectKey = zqBase::RegProjectsKey() + u'\\' + QString::number(project), key = projectKey + "\\Analyzer";
        attempt(tr("Unable to delete the registry key \"%1\"! Please retry the operation. If it fails again, delete the registry key "
                   "manually.").arg(key), [&] {
            Registry::removeKey(key);
            // The project's key is shared with other data, so it goes only when neither subkeys
            // nor values are left in it.
            if (Registry::subkeys(projectKey).isEmpty() && Registry::valueNames(projectKey).isEmpty())
                Registry::removeKey(projectKey);
            // Here only an exception counts as failure; the key's removal gives no result to pass
            // on.
            return true;
        });
        attempt(tr("Unable to delete the folder %1 with the reports of the deleted project. Try to delete it manually.").arg(ReportFolder(project)),
                [&] { return QDir(ReportFolder(project)).removeRecursively(); });
        // The cache can't be sorted by project, so it is cleared as a whole, including pages
        // fetched for projects that remain.
        Gradecommon::TAnCache(platform::programFile(Gradecommon::_AnCacheFolder)).ClearCache(); // its pages name no project
        attempt(notDeleted, [&] {
            // If this throws, the storage below isn't touched, and the message asks the user to
            // repeat the whole operation.
            TANDB().removeProject(project);
            return zqVaxoUtils::TZQStorage().Delete({.site = project, .group = PluginName});
        });
    }
};

} // namespace
} // namespace Pagegrader

extern "C" Ref<core::IPluginExtension> CreateGarbageCollector(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<Pagegrader::TAnaliserGarbageCollector>(helper);
}
