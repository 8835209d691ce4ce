#pragma once
// The report on system and settings that goes with a request for support. Of the user it tells the account name, and no secret.
#include <QStringList>

namespace zqcommon {

enum TRequestSupportInfo {
    rsiGeneral = 1,
    rsiLocale = 2,
    rsiIE = 4, // the user's browser
    rsiDLL = 8,
    rsiSorvane = 16,
    rsiSorvaneUser = 32,
    rsiDBM = 64,
    rsiAutoUpdate = 128
};

QStringList GetSorvanedeskVersionsInfo(int sections); // its lines; an empty one ends each section

} // namespace zqcommon
