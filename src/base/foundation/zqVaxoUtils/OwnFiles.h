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

void KeepReportFile(const QString &file);
QString ReportFile(const QString &file); // its copy if need be: of one on a share that is away, even if it has none. Other texts as they are
QString KeptPicture(const QString &file); // the copy of a picture that a report shows; empty: none

} // namespace zqVaxoUtils
