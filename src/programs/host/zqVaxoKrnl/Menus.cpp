#include "zqVaxoKrnl/Menus.h"
#include "platform/Text.h"
#include "zqVaxoKrnl/Main.h"
#include <QMenu>
#include <QMenuBar>
#include <QToolBar>

namespace zqVaxoKrnl {

// "-" is a line.
struct Menu
{
    const char *name, *caption;
    QList<const char *> commands;
};

static const Menu menus[] = {
    {"miFile", "&File",
     {"acSiteAdd", "acShowRes", "acSiteImport", "-", "acPrintPreview", "acPrint", "acExport", "acMailTo", "acPublish", "-", "acOnlineExport",
      "-", "acLogoff", "acExit"}},
    {"miView", "&View",
     {"acWizardsBar", "acFeaturesBar", "acHelpBar", "acTaskBar", "-", "miShowSiteSel", "miToggleQuickLaunch", "-", "acFullScreen"}},
    {"miFeatures", "F&eatures", {}},
    {"miMaintenance", "&Maintenance",
     {"acSettings", "acConnectionSettings", "acCheckConnection", "-", "acAccount", "acClientMgr", "acNotificationHistory"}},
    {"miWindow", "&Window",
     {"acCascade", "acTileHorizontal", "acTileVertical", "-", "acMinimizeAll", "acRestoreAll", "acCloseAll", "-", "acStop"}},
    {"miHelp", "&Help",
     {"acHelpTopics", "acSupportCenter", "acTeachMe", "-", "acHelpWebSite", "acHelpMailSupport", "acManualDownload", "acShowNews", "-",
      "miShowTips", "-", "acHelpAbout"}},
};

static const Menu bars[] = {
    {"MainToolBar", "", {"acSiteAdd", "acShowRes", "acDashboard", "acClientMgr", "-"}},
    {"HelpToolbar", "", {"acHelpTopics", "acSupportCenter"}},
};

static QAction *line(QWidget &place)
{
    auto *made = new QAction(&place);
    made->setSeparator(true);
    return made;
}

static void fill(QWidget &place, const QList<const char *> &commands, const THostForm &form)
{
    for (const char *name : commands) {
        if (qstrcmp(name, "-") == 0)
            place.addAction(line(place));
        else if (QAction *command = form.Command(name))
            place.addAction(command);
    }
}

void FillBar(QToolBar &bar, const THostForm &form)
{
    for (const Menu &known : bars) {
        if (bar.objectName() == QLatin1String(known.name))
            fill(bar, known.commands, form);
    }
}

void BuildMenus(THostForm &form)
{
    for (const Menu &menu : menus) {
        QMenu *made = form.menuBar()->addMenu(tr(menu.caption));
        made->setObjectName(menu.name);
        fill(*made, menu.commands, form);
        QObject::connect(made, &QMenu::aboutToShow, &form, &THostForm::UpdateCommands);
    }
}

} // namespace zqVaxoKrnl
