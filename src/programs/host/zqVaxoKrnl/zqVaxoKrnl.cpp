#include "platform/Application.h"
#include "platform/Text.h"
#include "zqStSkins/uSkinManager.h"
#include "zqVaxoKrnl/Main.h"
#include "zqVaxoKrnl/Resources.h"
#include <QMessageBox>

int main(int argc, char **argv)
{
    platform::Application application(argc, argv);
    const QString skin = platform::programFile("Themes/Le5.stSkin");
    if (const QString problem = zqStSkins::SkinManager().LoadSkin(skin); !problem.isEmpty()) {
        QMessageBox::critical(nullptr, tr("Error"), tr("Unable to load skin %1. Application will be terminated.").arg(skin) + "\n\n" + problem);
        return 1;
    }
    zqVaxoKrnl::ConnectDatabase();
    zqVaxoKrnl::OpenProjects();
    zqVaxoKrnl::THostForm form;
    form.showMaximized();
    return application.run();
}
