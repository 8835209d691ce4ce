#include "zqStSkinFactory/uSkinDraw_inst.h"
#include "core/Images.h"
#include "zqStSkinFactory/StripDrawers.h"
#include "zqStSkinFactory/uNativeSliceDrawers.h"
#include "zqStSkinFactory/uSliceDrawer_inst.h"
#include "zqStSkins/Pictures.h"
#include "zqStSkins/uSkinManager.h"
#include <QApplication>
#include <QFile>

// Called once, by the first use of the skin manager.
extern "C" void RegisterSkinFactory()
{
    zqStSkinFactory::RegisterDrawers();
    zqStSkinFactory::RegisterStripDrawers();
    zqStSkinFactory::RegisterNativeDrawers();
    core::setPictureReader([](const QString &fileName) {
        QFile file(fileName);
        return file.open(QIODevice::ReadOnly) ? zqStSkins::PictureFromSvg(file.readAll()) : QIcon();
    });
    auto &manager = zqStSkins::SkinManager();
    // A new style also makes every window draw itself anew.
    QObject::connect(&manager, &zqStSkins::TSkinManager::Changed, &manager, [] {
        if (qobject_cast<QApplication *>(QCoreApplication::instance()))
            QApplication::setStyle(new zqStSkinFactory::TSkinStyle);
    });
}
