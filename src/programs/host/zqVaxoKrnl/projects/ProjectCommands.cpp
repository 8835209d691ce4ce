/*
 * Offers the Project Manager's commands for folders and projects and carries them out. Each
 * command reads the current folder or project when it runs, asks the user where needed, and
 * changes the database through ChangeProjects. Deleting a project is the longest path: it must not
 * be in use or have active services, and depending on its tracking it is either deleted here at
 * once or by way of the online service, whose notice then leads back to DeleteProjectLocal.
 */
#include "zqVaxoKrnl/projects/ProjectCommands.h"
#include "core/Coreinst.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "platform/threads/Messages.h"
#include "zqBase/uKernelConsts.h"
#include "zqFileUtils/uFilesUtils.h"
#include "zqVaxoKrnl/AsyncActions.h"
#include "zqVaxoKrnl/CoreUse.h"
#include "zqVaxoKrnl/Dialogs.h"
#include "zqVaxoKrnl/Main.h"
#include "zqVaxoKrnl/online/Synchronizing.h"
#include "zqVaxoKrnl/projects/Resources.h"
#include "zqVaxoKrnl/projects/uProjectsMgr.h"
#include "zqVaxoKrnl/projects/uSiteAdd.h"
#include "zqVaxoKrnl/projects/uSiteAddFrm.h"
#include "zqVaxoKrnl/projects/uSiteImport.h"
#include "zqVaxoKrnl/tools/ProjectSelector.h"
#include "zqVaxoKrnl/tools/ToolWindows.h"
#include "zqVaxoKrnl/window/uSettings.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QApplication>
#include <QMessageBox>

namespace zqVaxoKrnl {

using platform::Query, platform::Transaction;

// Gives no value if the user cancels. The check returns the message that refuses a name, or an
// empty text to accept it.
static std::optional<QString> askFolderName(const QString &caption, const QString &prompt, const QString &proposal, int renamed = 0)
{
    return AskName(caption, prompt, proposal, MaxFolderName, [renamed](const QString &typed) {
        if (typed.isEmpty())
            return tr("Please name this folder");
        const bool known = std::ranges::any_of(ReadFolders(), [&](const TFolder &folder) {
            // The folder being renamed is left out, so "news" can become "News". A new folder
            // passes 0 and is compared with all.
            return folder.id != renamed && folder.name.compare(typed, Qt::CaseInsensitive) == 0;
        });
        return known ? tr("This folder already exists in the folders list") : QString();
    });
}

// Returns the new folder's id, or 0 if the user cancels.
int AddFolder()
{
    // Padded to two digits: with four folders the proposal is "Folder05", with a hundred
    // "Folder101". It goes through the same check as a typed name, so one already in use is
    // refused.
    const auto name = askFolderName(tr("New Folder"), tr("Enter the name for the new folder:"),
                                    QString("Folder%1").arg(ReadFolders().size() + 1, 2, 10, QChar('0')));
    if (!name)
        return 0;
    int folder = 0;
    ChangeProjects(zqBase::pufFolders, [&](Transaction &transaction) {
        // The database makes the id and returns it with the same statement. A folder called
        // "Main", in whatever case, gets type 1, others 0.
        folder = transaction.execute("INSERT INTO FOLDERS (ID_FOLDER, DESCRIPTION, FOLDERTYPE) VALUES (GEN_ID(GEN_FOLDER_ID, 1), :NAME, :TYPE)"
                                     " RETURNING ID_FOLDER",
                                     *name, name->compare(u"Main", Qt::CaseInsensitive) == 0 ? 1 : 0).integer(0);
    });
    return folder;
}

static QString folderName(int wanted)
{
    for (const TFolder &folder : ReadFolders()) {
        if (folder.id == wanted)
            return folder.name;
    }
    return {};
}

// Changes the name alone; the type that AddFolder() chose stays.
static void renameFolder(int folder)
{
    const auto name = askFolderName(tr("Folder"), tr("New Name"), folderName(folder), folder);
    if (!name)
        return;
    ChangeProjects(zqBase::pufFolders, [&](Transaction &transaction) {
        transaction.execute("UPDATE FOLDERS SET DESCRIPTION = :NAME WHERE ID_FOLDER = :FOLDER", *name, folder);
    });
}

static void deleteFolder(int folder)
{
    const auto refuse = [] {
        QMessageBox::warning(QApplication::activeWindow(), tr("Warning"), tr("You cannot delete this folder because it is not empty!"));
    };
    // Spares the user the question if the folder clearly holds projects.
    const auto projects = core::SiteManager()->Projects();
    if (std::any_of(projects.begin(), projects.end(), [&](const auto &project) { return project->Value("ID_FOLDER").toInt() == folder; }))
        return refuse();
    if (!Confirmed(tr("Do you want to delete the folder\n\n%1?").arg(folderName(folder))))
        return;
    qint64 deleted = 0;
    ChangeProjects(zqBase::pufFolders, [&](Transaction &transaction) {
        // Tests again within the statement, as a project may have come into the folder while the
        // question was open. No row is deleted then, and the user gets the same refusal as above.
        deleted = transaction.execute("DELETE FROM FOLDERS WHERE ID_FOLDER = :FOLDER AND NOT EXISTS (SELECT 1 FROM SITES WHERE ID_FOLDER = :FOLDER)",
                                      folder).affected();
    });
    if (deleted == 0)
        refuse();
}

static void addSite()
{
    const TAddedSite added = ShowSiteWizard(CurrentFolder());
    // Comes before the steps that follow, which work with the new project.
    RefreshProjects(added.folder, added.project);
    if (added.project > 0)
        ProposeProject(added.project);
    // Without that plug-in, no report is started.
    if (const auto rankings = added.runRankingReport ? core::PluginManager()->ByName("Zarazi") : nullptr)
        StartTool(rankings, core::SiteManager()->ById(added.project));
    // The command takes the project's number as text, so it doesn't depend on which project is
    // selected.
    if (added.activateStatistics)
        HostForm()->RunCommand("acStatWizard", QString::number(added.project));
}

void MoveSiteToFolder(int project, int folder)
{
    ChangeProjects(zqBase::pufSites, [&](Transaction &transaction) {
        transaction.execute("UPDATE SITES SET ID_FOLDER = :FOLDER WHERE ID_SITE = :SITE", folder, project);
    });
}

// The result is both a test and a text: empty means nothing is active, otherwise deleteSite()
// shows it as an indented list. Tracking counts only if the project owns it, so one that merely
// has it activated isn't held back.
static QString activeServices(const core::ISiteGeneric &project)
{
    QStringList services;
    if (project.Value("STAT_ACTIVATED").toInt() > 0 && OwnsTracking(project))
        services += "\t" + tr("Pomvia traffic analysis service");
    if (project.Value("MONITOR").toInt() > 0)
        services += "\t" + tr("Website monitoring service");
    if (project.Value("CLIENTS").toInt() > 0)
        services += "\t" + tr("Report sharing service (Client Manager)");
    return services.join(";\n");
}

// True means that the user has been told and the deletion must stop.
static bool refuseWhileInUse(int project)
{
    const QStringList tools = ToolsAtWork(project); // the dashboard may have it among others
    if (!tools.isEmpty())
        zqVaxoUtils::ShowMessageAsync(tr("Exit all active tasks for this website before deleting it.") + "\n\n" + tr("In use by: %1").arg(tools.join(", ")),
                                      tr("Warning"), core::LogInformation);
    return !tools.isEmpty();
}

static void removeSettings(int project)
{
    using platform::Registry;
    Registry::Transaction transaction;
    const QString projects = zqBase::RegProjectsKey(), number = QString::number(project);
    Registry::removeKey(projects + '\\' + number);
    for (const QString &name : Registry::valueNames(projects)) { // the project that was opened last, in all and by each tool
        // The unnamed value and each "Plugin_" value hold a project's number and are removed only
        // if it is this one; those that point to other projects stay.
        if ((name.isEmpty() || name.startsWith(u"Plugin_")) && Registry::value(projects, name).toInt() == project)
            Registry::removeValue(projects, name);
    }
    for (const QString &tool : Registry::subkeys(zqBase::RegSorvaneRoot())) { // "Do not ask me again" of their lists of phrases
        const QString key = zqBase::RegSorvaneRoot() + '\\' + tool + "\\Profiles";
        for (const QString &name : Registry::valueNames(key)) {
            // The underscore belongs to the comparison: for project 7 it matches a name ending in
            // "_7" but not one ending in "_17".
            if (name.startsWith(u"Confirm_Remove_") && name.endsWith('_' + number))
                Registry::removeValue(key, name);
        }
    }
    transaction.commit();
}

// Deletes without asking or testing whether the project is in use; deleteSite() does that for the
// user's command, and deletedThere() checks the lock for a notice.
void DeleteProjectLocal(int project)
{
    const BusyCursor busy;
    ChangeProjects(zqBase::pufSites, [&](Transaction &transaction) {
        QList<int> serverSites;
        // The links are read before the project is deleted, because the marks written below need
        // the service's numbers.
        for (Query links(transaction, "SELECT SRV_ID_SITE FROM SERVERSITES WHERE ID_SITE = :SITE", project); links.next();)
            serverSites += links.integer(0);
        transaction.execute("DELETE FROM SITES WHERE ID_SITE = :SITE", project);
        for (const int serverSite : serverSites) // the service keeps them for the user's other computers, and would bring them back
            transaction.execute("INSERT INTO STAMPS (SRV_ID_SITE, DTYPE) VALUES (:SITE, :KIND)", serverSite, int(DeletedHere));
    });
    // Runs once the database has let the project go, so a deletion that fails keeps the settings.
    platform::attempt([project] { removeSettings(project); });
    RunGarbageCollectors(project); // last: a project that could not be deleted keeps its tools' data
}

static void deleteSite(int id)
{
    const auto project = core::SiteManager()->ById(id);
    // The tools are asked before the question, so the user doesn't confirm something that can't be
    // done.
    if (!project || refuseWhileInUse(id))
        return;
    const QString question = tr("Do you want to delete this website?\n\nWeb address: %1\nDescription: %2")
                                 .arg(platform::readableUrl(project->GetUrl()), project->GetDescription());
    if (!Confirmed(question + "\n\n" + tr("Its settings, results, reports and tasks go with it, and its hours and notes in the Journal. "
                                        "The site on the web stays as it is."), QMessageBox::No))
        return;
    if (refuseWhileInUse(id)) // a task may have started meanwhile
        return;
    // A value of 4 marks a demo, which may be deleted although its statistics are active.
    const bool demo = project->Value("STAT_ACTIVATED").toInt() == 4;
    // Without a session or a number at the service, the text stays empty and the deletion goes on.
    const QString services = OnlineSession() && project->GetServerId() > 0 ? activeServices(*project) : QString(); // else nobody could deactivate them
    if (!demo && !services.isEmpty()) {
        QMessageBox::warning(QApplication::activeWindow(), tr("Warning"),
                             tr("You cannot delete %1 from your projects because one or more services are activated for it:\n\n%2\n\nIf you want to "
                                "remove this website from projects, please deactivate active services.")
                                 .arg(platform::readableUrl(project->GetUrl()), services));
        return;
    }
    // Activated tracking that gets this far is a demo's or isn't owned by this project, since the
    // test above stops the rest. The service then deletes first, and the project disappears here
    // when its notice arrives. In all other cases it is deleted at once.
    if (OnlineSession() && project->GetServerId() > 0 && project->Value("STAT_ACTIVATED").toInt() > 0)
        DeleteProjectOnServer(project->GetServerId());
    else
        DeleteProjectLocal(id);
}

void AddProjectCommands(THostForm &form)
{
    // These are called again whenever the state is needed, so they have to read the selection then
    // and not keep it from now.
    const auto hasFolder = [] { return CurrentFolder() > 0; };
    const auto hasProject = [] { return CurrentProject() > 0; };
    // Left empty on purpose: such a command has no condition.
    const auto always = std::function<bool()>();
    const struct
    {
        const char *name;
        TCommand command;
        std::function<void()> run;
    } commands[] = {
        {"acSiteAdd", {tr("New site"), tr("Add new Site"), "main/site-new", QKeySequence("Ctrl+N"), always}, addSite},
        {"acShowRes", {tr("&Project Manager"), tr("Show Project Manager"), "main/main-menu/project", {}, always}, ShowProjectManager},
        {"acSiteImport", {tr("&Import sites from file..."), {}, "main/import_from_file", {}, always}, ImportSites},
        {"acFolderAdd", {tr("Add folder"), tr("Create new folder where you will keep your new Sites"), "main/add", {}, always},
         [] { RefreshProjects(AddFolder(), 0); }},
        {"acFolderEdit", {tr("Rename folder"), tr("You can rename folder here"), "main/rename", {}, hasFolder}, [] { renameFolder(CurrentFolder()); }},
        {"acFolderDel", {tr("Delete folder"), tr("Delete empty folder"), "main/edit/delete", {}, hasFolder}, [] { deleteFolder(CurrentFolder()); }},
        {"acSiteEdit", {tr("Site properties"), tr("You may change your description for this project here"), {}, {}, hasProject},
         [] { ShowSiteProperties(CurrentProject()); }},
        {"acSiteDel", {tr("Delete site"), tr("Delete site from your Sorvane projects"), "main/edit/delete", {}, hasProject},
         [] { deleteSite(CurrentProject()); }},
        {"acGoToWeb", {tr("Open in browser"), tr("Open this Site in your default browser"), "main/mimetypes/site", {}, hasProject},
         [] { zqFileUtils::OpenAssocBrowserNewWindow(core::SiteManager()->ById(CurrentProject())->GetUrl()); }},
    };
    // The function is copied into the handler because the array ends with this call. The commands'
    // parameter is ignored, as they work on the current selection.
    for (const auto &each : commands)
        form.AddCommand(each.name, each.command, [run = each.run](const QString &) { run(); });
    AddSelectorSwitch(form);
    AddSettingsCommands(form);
}

} // namespace zqVaxoKrnl
