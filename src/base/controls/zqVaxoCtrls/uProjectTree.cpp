#include "zqVaxoCtrls/uProjectTree.h"
#include "core/Coreinst.h"
#include "core/Fields.h"
#include "core/Managers.h"
#include "framework/contracts/HostMessages.h"
#include "platform/database/Database.h"
#include "platform/network/Urls.h"
#include "platform/objects/Typed.h"
#include "zqBase/uHandlesList.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqStSkins/Pictures.h"
#include "zqStSkins/uSkinManager.h"
#include <QRegularExpression>
#include <QSet>

namespace zqVaxoCtrls {

static Ref<core::ICapturedSiteLock> lockOf(int project, const Ref<core::IPluginHelper> &plugin)
{
    const auto site = plugin ? core::SiteManager()->ById(project) : nullptr;
    return site ? core::SiteManager()->Locks()->Held(site, plugin) : nullptr;
}

bool IsSiteLockedByPlugin(int project, const Ref<core::IPluginHelper> &plugin)
{
    return bool(lockOf(project, plugin));
}

bool IsSiteLockedByExtention(int project, const Ref<core::IPluginHelper> &plugin, const Guid &extension)
{
    const auto lock = lockOf(project, plugin);
    return lock && lock->GetHolderIID() != extension;
}

QString ShortAddress(const core::ISiteGeneric &project)
{
    static const QRegularExpression around("^https?://|/$");
    return platform::readableUrl(project.GetUrl()).remove(around);
}

QHash<int, QString> ProjectCaptions()
{
    QHash<int, QString> captions;
    QHash<QString, Ref<core::ISiteGeneric>> first;
    const auto withAddress = [](const core::ISiteGeneric &project) { return QString("%1 (%2)").arg(project.GetDescription(), ShortAddress(project)); };
    for (const auto &project : core::SiteManager()->Projects()) {
        auto &namesake = first[project->GetDescription()];
        captions[project->GetId()] = namesake ? withAddress(*project) : project->GetDescription();
        if (namesake)
            captions[namesake->GetId()] = withAddress(*namesake);
        else
            namesake = project;
    }
    return captions;
}

static QSet<int> activeProjects(const QString &condition)
{
    QSet<int> found;
    const auto database = core::projectsDatabase();
    platform::Transaction transaction(*database, platform::Transaction::Read);
    for (platform::Query query(transaction, "SELECT ID_SITE FROM VIEWPROJECTS_WIDE WHERE " + condition); query.next();)
        found.insert(query.integer(0));
    return found;
}

void TProjectTree::Reload()
{
    const QSet<int> active = filter.serviceActive.isEmpty() ? QSet<int>() : activeProjects(filter.serviceActive);
    const QIcon folderPicture = zqStSkins::icon("main/folders/2state/folder"), sitePicture = zqStSkins::icon("main/mimetypes/site");
    const QString wanted = filter.search.trimmed();
    const QHash<int, QString> captions = ProjectCaptions();
    QList<QStandardItem *> folders;
    int folder = -1;
    for (const auto &project : core::SiteManager()->Projects()) {
        const int id = project->GetId();
        const QString name = project->GetDescription(), url = platform::readableUrl(project->GetUrl());
        const bool isActive = filter.serviceActive.isEmpty() || active.contains(id);
        if ((filter.hideUnactive && !isActive) || (!platform::hasTyped(name, wanted) && !platform::hasTyped(url, wanted))
            || IsSiteLockedByExtention(id, filter.notHeldBy, core::IPluginForm::iid))
            continue;
        if (const int its = project->Value("ID_FOLDER").toInt(); its != folder) {
            folder = its;
            folders += new QStandardItem(folderPicture, project->Value("FOLDERDESC").toString());
            folders.last()->setFlags(Qt::ItemIsEnabled);
        }
        auto *item = new QStandardItem(sitePicture, filter.showUrl ? QString("%1 (%2)").arg(name, url) : captions[id]);
        item->setData(id, Qt::UserRole);
        item->setToolTip(zqStSkinCtrls::plain(tr("%1\nAddress: %2").arg(name, url)));
        item->setEditable(false);
        if (!isActive)
            item->setForeground(zqStSkins::SkinManager().getColor("ink3"));
        folders.last()->appendRow(item);
    }
    clear();
    invisibleRootItem()->appendRows(folders);
}

QModelIndex TProjectTree::IndexOf(int project) const
{
    const auto found = project > 0 ? match(index(0, 0), Qt::UserRole, project, 1, Qt::MatchExactly | Qt::MatchRecursive) : QModelIndexList();
    return found.value(0);
}

TProjectBoxOptions ReadProjectBoxOptions()
{
    TProjectBoxOptions options;
    core::loadSettings(options, "Core\\UI");
    return options;
}

void WriteProjectBoxOptions(const TProjectBoxOptions &options, const QObject *sender)
{
    core::saveSettings(options, "Core\\UI");
    zqBase::ProjectsHandlesList().ForEach([own = platform::handleOf(sender)](platform::Handle window) {
        if (window != own)
            platform::postMessage(window, zqVaxoKrnl::WM_PRJBOXOPTIONSCHANGED, 255, 1);
    });
}

} // namespace zqVaxoCtrls
