// auditsheet FOLDER: a picture of each page of the audit's options dialog and of its settings page.
#include "platform/system/Application.h"
#include "radovoz/Site.h"
#include "radovoz/window/uInspectcfgFrm.h"
#include "zqStSkins/uSkinManager.h"
#include <QCoreApplication>
#include <QTreeWidget>

static void drawPages(QWidget &window, const QString &prefix)
{
    auto *tree = window.findChild<QTreeWidget *>("NavTree");
    window.show();
    int page = 0;
    for (QTreeWidgetItemIterator item(tree); *item; ++item) {
        tree->setCurrentItem(*item);
        QCoreApplication::processEvents();
        window.grab().save(prefix + QString::asprintf("%02d.png", page++));
    }
}

int main(int argc, char **argv)
{
    const platform::Application application(argc, argv);
    const QString folder = QCoreApplication::arguments().value(1, ".");
    (void)zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin"));

    radovoz::TFormBehavior behavior(1);
    radovoz::TSite site(behavior, {1, "https://www.example.test/"});
    radovoz::TInspectcfgFrm dialog(site, "My Superstore");
    for (const QString source : {"OFrbFTP", "OFrbLocal"}) {
        dialog.findChild<QRadioButton *>(source)->click();
        drawPages(dialog, folder + u'/' + source);
    }

    QDialog window;
    const auto settings = core::create<core::IPluginConfigurator>(core::PluginManager()->ByName(radovoz::PluginName));
    window.setLayout(zqStSkinCtrls::column({settings->CreatePage(&window)}));
    settings->Load();
    window.resize(700, 440); // what the settings dialog leaves it
    drawPages(window, folder + "/settings");
}
