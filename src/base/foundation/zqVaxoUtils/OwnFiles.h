#pragma once
// The logo, header and footer of the user's own reports lie where he has them, and so do the pictures in the texts. A copy goes into
// backups, and stands in for a file that is gone, as on another machine.
#include <QDir>

namespace zqVaxoUtils {

struct TReportPicture
{
    QString Source, File; // as the text has it; where it is, or its copy
};
QList<TReportPicture> ReportPictures(const QString &html, const QDir &folder); // no other files

bool IsReportText(const QString &file); // by its name; others can't be header or footer
void KeepReportFile(const QString &file);
// Its copy if need be: of one on a share that is away, even if it has none. No file where that is neither picture nor text; texts that name no
// file stay as they are.
QString ReportFile(const QString &file);
QString KeptPicture(const QString &file); // the copy of a picture that a report shows; empty: none

} // namespace zqVaxoUtils
