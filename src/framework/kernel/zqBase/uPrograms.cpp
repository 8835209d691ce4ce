/*
 * Starts the loader beside this executable if it can be run, else this executable, through env
 * where SORVANE_HOME has to be passed on.
 */
#include "zqBase/uPrograms.h"
#include "platform/system/Application.h"
#include <QCoreApplication>
#include <QFileInfo>

QStringList zqBase::StartCommand()
{
    const QString loader = QCoreApplication::applicationDirPath() + "/Sorvane";
    const QStringList command{QFileInfo(loader).isExecutable() ? loader : QCoreApplication::applicationFilePath()};
    return qEnvironmentVariableIsEmpty("SORVANE_HOME") ? command : QStringList{"env", "SORVANE_HOME=" + platform::programFolder()} + command;
}
