#include "scheduler/Autostart.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "zqBase/uPrograms.h"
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
    QStringList command = zqBase::StartCommand();
    std::ranges::transform(command, command.begin(), quoted);
    return command.join(' ') + " -hidetotray";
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
