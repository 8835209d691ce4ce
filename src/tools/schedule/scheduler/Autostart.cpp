#include "scheduler/Autostart.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include <QCoreApplication>
#include <QDir>
#include <QRegularExpression>
#include <QStandardPaths>

namespace scheduler {

static QString entryFile()
{
    return QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation) + "/autostart/sorvane.desktop";
}

// An argument of an Exec line: quoted for the command, then escaped once more for the file.
static QString quoted(QString argument)
{
    static const QRegularExpression special(QStringLiteral(R"((["`$\\]))"));
    return '"' + argument.replace(special, R"(\\1)").replace('\\', R"(\\)").replace('\n', R"(\n)").replace('%', "%%") + '"';
}

static QString startCommand()
{
    const QString loader = QCoreApplication::applicationDirPath() + "/Sorvane";
    const QString command = quoted(QFileInfo(loader).isExecutable() ? loader : QCoreApplication::applicationFilePath()) + " -hidetotray";
    return qEnvironmentVariableIsEmpty("SORVANE_HOME") ? command : "env " + quoted("SORVANE_HOME=" + platform::programFolder()) + ' ' + command;
}

bool startsWithSession()
{
    return QFile::exists(entryFile());
}

void setStartsWithSession(bool starts)
{
    const QString fileName = entryFile();
    if (starts) {
        QDir().mkpath(QFileInfo(fileName).path());
        platform::writeFile(fileName, "[Desktop Entry]\nType=Application\nName=Sorvane\nExec=" + startCommand().toUtf8() + '\n');
    } else if (QFile entry(fileName); entry.exists() && !entry.remove()) {
        throw Exception(tr("Cannot remove %1: %2").arg(fileName, entry.errorString()));
    }
}

} // namespace scheduler
