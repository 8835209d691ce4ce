#pragma once
#include <QString>

namespace zqie {

// A page of the online service in a window of its own, until the user closes it.
void ShowModalBrowser(const QString &header, const QString &info, const QString &address);

} // namespace zqie
