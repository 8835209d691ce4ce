// Removes what the audit keeps of a deleted project. All of it is found by the project's number.
#include "Fetchmgr/uFetchmgrIntf.h"
#include "core/Corebase.h"
#include "core/Extensions.h"
#include "platform/objects/Text.h"
#include "platform/system/Registry.h"
#include "radovoz/Configurator.h"
#include "radovoz/Datas.h"
#include "zqBase/uKernelConsts.h"
#include "zqVaxoUtils/uStorage.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QDir>

namespace radovoz {

using platform::Registry;

namespace {

// The audit's own key lies one level below this one, so values of others can stand beside it.
QString projectKey(int project)
{
    return zqBase::RegProjectsKey() + u'\\' + QString::number(project);
}

QString auditKey(int project)
{
    return projectKey(project) + u'\\' + PluginName;
}

void tell(int project, const QString &text)
{
    zqVaxoUtils::MessageToMeX(QStringLiteral("Main"), project, text, core::LogError);
}

// A folder that is already gone counts as removed. A failure is told to the user here and not
// thrown, so CollectGarbage doesn't count it.
void clearProjectFolder(int project)
{
    if (!QDir(ReportRootOf(project)).removeRecursively()) {
        tell(project, tr("Error deleting folder \"%1\". Some files in the folder may be marked read-only, or are in use by another "
                         "application. Please check this and try deleting the site again. In case the operation still fails, manually "
                         "delete the site folder.").arg(ReportRootOf(project)));
    }
}

void deleteAuditRows(int project)
{
    // Without the database file there are no rows to delete, and no TDatas is made just to find
    // that out.
    if (QFile::exists(TDatas::FileName()))
        TDatas(project).DeleteSiteData();
}

void deleteRegistryKeys(int project)
{
    try {
        Registry::removeKey(auditKey(project));
        // The project's key goes only when the audit's key was the last thing in it. A subkey or
        // value that remains keeps it.
        if (Registry::subkeys(projectKey(project)).isEmpty() && Registry::valueNames(projectKey(project)).isEmpty())
            Registry::removeKey(projectKey(project));
    } catch (const Exception &) {
        tell(project, tr("Error deleting registry key \"%1\". Please retry your operation, and if it fails, delete the registry key "
                         "manually.").arg(auditKey(project)));
    }
}

void deleteStoredValues(int project)
{
    zqVaxoUtils::TZQStorage storage;
    // Both groups are deleted in one transaction: when the second fails, the exception leaves
    // run() before the first is final.
    storage.GetTransaction().run([&] {
        for (const QString &group : {QStringLiteral("emails.ini"), PluginName}) {
            if (!storage.Delete({.site = project, .group = group}))
                throw Exception(tr("Cannot delete the settings of the project."));
        }
    });
}

void clearDownloads(int) // which name no project, and only save time
{
    Fetchmgr::LoadManager()->ClearAllCaches();
}

// Runs the steps above for one project. They don't depend on each other's success, so one that
// throws doesn't keep the later ones from their turn.
class TAuditGrbgr : public core::TPluginExtension<core::IGarbageCollector>
{
public:
    using TPluginExtension::TPluginExtension;

    void CollectGarbage(const QString &text) override
    {
        if (text.isEmpty())
            return;
        // toInt() gives 0 for a text that is no number, so "abc" and "-3" both end in the
        // exception below. An empty text has already returned without one.
        const int project = text.toInt();
        if (project <= 0)
            throw Exception(tr("\"%1\" is not the number of a project.").arg(text));
        bool failed = false;
        // The list needs functions of one type, which is why clearDownloads takes a number that it
        // doesn't use.
        for (const auto step : {clearProjectFolder, TRadovozStorage::DeleteSiteData, deleteAuditRows, deleteRegistryKeys, deleteStoredValues, clearDownloads}) {
            try {
                step(project);
            } catch (const Exception &error) {
                qWarning("%s", error.what());
                failed = true;
            }
        }
        // However many steps threw, the user gets one message; the texts of the exceptions go to
        // the log only.
        if (failed) {
            tell(project, tr("Sorvane encountered an unknown error while attempting to delete the site. Please retry your operation. In case "
                             "it fails again, manually delete the site folder \"%1\" and the registry key \"%2\".")
                              .arg(ReportRootOf(project), auditKey(project)));
        }
    }
};

} // namespace
} // namespace radovoz

extern "C" Ref<core::IPluginExtension> CreateGarbageCollector(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<radovoz::TAuditGrbgr>(helper);
}
