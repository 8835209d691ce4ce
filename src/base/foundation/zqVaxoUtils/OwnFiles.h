#pragma once
// The logo, header and footer of the user's own reports lie where he has them. A copy goes into backups, and stands in for a file
// that is gone, as on another machine.
#include <QString>

namespace zqVaxoUtils {

void KeepReportFile(const QString &file);
QString ReportFile(const QString &file); // the copy if need be; other texts as they are

} // namespace zqVaxoUtils
