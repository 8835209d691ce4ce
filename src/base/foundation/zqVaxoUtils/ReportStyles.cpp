/*
 * Lists the style sheets whose text holds a marker block with name and preview, and hands out
 * cache folders that are emptied once per process.
 */
#include "zqVaxoUtils/ReportStyles.h"
#include "platform/system/Application.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QDir>
#include <QRegularExpression>

namespace zqVaxoUtils {

QList<TReportStyleDesc> ReportStyles()
{
    static const QRegularExpression marker("SORVANE:STYLE:BEGIN\\s*Name=(.*?$)\\s*Preview=(.*?$)\\s*SORVANE:STYLE:END",
                                           QRegularExpression::CaseInsensitiveOption | QRegularExpression::MultilineOption);
    QList<TReportStyleDesc> schemes;
    const QDir folder = QFileInfo(GetCSSFilename()).dir();
    for (const QFileInfo &style : folder.entryInfoList({"*.css"}, QDir::Files)) {
        QFile file(style.filePath());
        if (!file.open(QIODevice::ReadOnly))
            continue;
        // The marker must end within the first 1024 bytes; a sheet where it comes later is left
        // out.
        const auto found = marker.match(QString::fromUtf8(file.read(1024)));
        if (!found.hasMatch())
            continue;
        const QString preview = found.captured(2).trimmed();
        const TReportStyleDesc scheme{found.captured(1).trimmed(), style.filePath(),
                                      preview.isEmpty() ? preview : folder.filePath(preview)};
        // compare() gives 0 for default.css, so that one goes to the front and the others to the
        // end, in the folder's order.
        schemes.insert(style.fileName().compare(u"default.css", Qt::CaseInsensitive) ? schemes.size() : 0, scheme);
    }
    return schemes;
}

QString ReportCache(const QString &tool)
{
    // Only the first call for a folder may empty it, as later ones would delete the files of
    // reports that are open.
    static QStringList used;
    const QString folder = platform::programFile("Cache/" + tool);
    if (!used.contains(folder)) {
        QDir(folder).removeRecursively(); // reports that were open when the program was killed
        used += folder;
    }
    QDir().mkpath(folder);
    return folder;
}

} // namespace zqVaxoUtils
