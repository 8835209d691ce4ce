#pragma once
// Checks an address that the user has typed. It is then stored as typed; the scheme may be missing.
#include <QString>

namespace Allycore {

enum TUrlCode { ucName = 0, ucNumber = 255, ucScheme = -1, ucLoopback = -2, ucHost = -3, ucPort = -4, ucPath = -7 };

TUrlCode ValidateURL(const QString &url); // below 0: refused
QString UrlProblem(const QString &url);   // why, for the user; empty for a good one

} // namespace Allycore
