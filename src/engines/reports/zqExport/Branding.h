#pragma once
// What the user's settings put above and below the reports that a tool shows.
#include <QString>

namespace zqExport {

// Of "Header" or "Footer"; empty: none is wanted. Its pictures are found from any page.
QString BrandingText(const QString &part);
bool IsBrandingPicture(const QString &file); // one of these texts shows it

} // namespace zqExport
