#pragma once
// Cookies that the suite's own browser shows to the online service's site.
#include <QString>

namespace zqVaxoUtils {

QString ServiceCookie(const QString &name);
void SetServiceCookie(const QString &name, const QString &value); // for ten years

} // namespace zqVaxoUtils
