/*
 * Builds menus and fills bars from one table of names. Menu makes a menu at its first request and
 * Fill adds its items, calling Menu again for the menus within it. Each menu is kept as a named
 * child of the main window and is not filled again here, so commands must exist before the first
 * request.
 */
#include "zqVaxoKrnl/window/Menus.h"
#include "platform/objects/Text.h"
#include "zqVaxoKrnl/Main.h"
#include <QMenu>
#include <QMenuBar>

namespace zqVaxoKrnl {

// What stands where: names of commands and of other menus; "-" is a line.
struct Place
{
    const char *name, *caption;
    QList<const char *> items;
};

static const QList<const char *> menuBar{"miFile", "miView", "miFeatures", "miMaintenance", "miWindow", "miHelp"};

// A name in items is looked up as a command first and then as another entry of this table, so the
// two must not share names. An entry must not contain itself, even through others, as Menu and
// Fill call each other.
static const Place places[] = {
    {"miFile",
     "&File",
     {"acSiteAdd", "acShowRes", "acSiteImport", "-", "acPrintPreview", "acPrint", "acExport", "acMailTo", "acPublish", "-",
      "acOnlineExport", "-", "acLogin", "acLogoff", "acExit"}},
    {"miView",
     "&View",
     {"miWizards", "miFeaturesBar", "miHelpBar", "miTaskBar", "miMessagesLog", "-", "acQuickLaunch", "miToggleQuickLaunch",
      "miShowSiteSel", "-", "acFullScreen"}},
    {"miFeatures", "F&eatures", {}},
    {"miMaintenance",
     "&Maintenance",
     {"acSettings", "acConnectionSettings", "acCheckConnection", "-", "miScheduler", "miJournal", "acDashboard", "acClientMgr",
      "-", "miAccount", "acNotificationHistory"}},
    {"miWindow",
     "&Window",
     {"acCascade", "acTileHorizontal", "acTileVertical", "-", "acMinimizeAll", "acRestoreAll", "acCloseAll", "-", "acCloseWindow",
      "acStop"}},
    {"miHelp",
     "&Help",
     {"acHelpTopics", "acWhatsThis", "acSupportCenter", "acTeachMe", "acManualDownload", "-", "acHelpWebSite", "acHelpOnline",
      "acHelpMailSupport", "acShowNews", "-", "miShowTips", "-", "acHelpAbout"}},
    {"miScheduler", "Scheduler", {"acViewScheduledTasks", "-", "acTurnOnScheduler", "acSchedulerSettings"}},
    {"miAccount", "&Account", {"acChangePass", "acChangeEmail"}},
    {"miConnectionMenu", "Connection", {"acLogin", "acLogoff", "-", "acForgotPass", "miAutoLogon"}},
    {"miJournal", "Journal", {"acOpenJournal", "acCreateNote", "-", "acJournalSettings"}},

    {"MainToolBar", "", {"acSiteAdd", "acShowRes", "acDashboard", "acClientMgr", "-"}},
    {"HelpToolbar", "", {"acHelpTopics", "acSupportCenter"}},
    {"PluginsBar", "", {}},
    {"TrayMenu", "", {"miScheduler", "-", "acExit"}},
};

// Null if the table has no such name, which is normal for an item whose command isn't there.
static const Place *find(const QString &name)
{
    const auto *found =
        std::find_if(std::begin(places), std::end(places), [&](const Place &place) { return name == QLatin1String(place.name); });
    return found == std::end(places) ? nullptr : found;
}

// Gives the menu already made, or makes it. A name that is neither a menu of the window nor in the
// table gives null.
QMenu *Menu(const QString &name)
{
    auto *menu = HostForm()->findChild<QMenu *>(name);
    const Place *place = menu ? nullptr : find(name);
    if (place) {
        menu = new QMenu(tr(place->caption), HostForm());
        // This name is what findChild looks for above; without it each call would build another
        // menu.
        menu->setObjectName(name);
        Fill(*menu, name, *HostForm());
        QObject::connect(menu, &QMenu::aboutToShow, HostForm(), &THostForm::UpdateCommands);
    }
    return menu;
}

void Fill(QWidget &where, const QString &name, THostForm &form)
{
    // The name must be in the table, as the result of find is used unchecked.
    for (const char *item : find(name)->items) {
        if (qstrcmp(item, "-") == 0) {
            // Each line is an action of its own that belongs to the bar or menu, while commands
            // are shared between several.
            auto *line = new QAction(&where);
            line->setSeparator(true);
            where.addAction(line);
        } else if (QAction *command = form.Command(item)) {
            where.addAction(command);
        } else if (find(item) && !Menu(item)->isEmpty()) {
            where.addAction(Menu(item)->menuAction());
        }
    }
}

void BuildMenus(THostForm &form)
{
    // Unlike Fill, this adds a menu even if it is empty, so miFeatures has its place in the bar
    // though the table lists nothing for it.
    for (const char *name : menuBar)
        form.menuBar()->addMenu(Menu(name));
}

} // namespace zqVaxoKrnl
