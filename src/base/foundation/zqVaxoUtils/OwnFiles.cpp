#include "zqVaxoUtils/OwnFiles.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/system/Remember.h"
#include <QDir>

namespace zqVaxoUtils {

static QString copyOf(const QString &file)
{
    return platform::programFile("Reports/Own/" + QFileInfo(file).fileName());
}

void KeepReportFile(const QString &file)
{
    const QFileInfo copy(copyOf(file));
    if (!QFileInfo(file).isFile() || copy == QFileInfo(file))
        return;
    QDir().mkpath(copy.path());
    platform::attempt([&] { platform::writeFile(copy.filePath(), platform::readFile(file)); }); // the settings are saved without it, too
}

QString ReportFile(const QString &file)
{
    return !QFileInfo::exists(file) && QFileInfo(copyOf(file)).isFile() ? copyOf(file) : file;
}

} // namespace zqVaxoUtils
