#pragma once
#include <QList>
#include <QString>

namespace zqVaxoUtils {

struct TReportStyleDesc
{
    QString name, style, preview; // the last two are files
};

// The style sheets in Templates that say they are one for reports, the default first.
QList<TReportStyleDesc> ReportStyles();

QString ReportCache(const QString &tool); // a folder for the files of the reports that it shows; main thread

} // namespace zqVaxoUtils
