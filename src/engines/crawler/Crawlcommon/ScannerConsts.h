#pragma once
// Addresses as the crawler numbers and compares them, and the texts in which lists are stored.
#include "zqUtils/CommaText.h"
#include "platform/network/Urls.h"
#include <QStringList>

namespace Crawlcommon {

enum TScheme { scUnknown = -1, scFtp = 1, scGopher, scHttp, scHttps, scFile, scNews, scMailto, scAnchor = 103 };
TScheme SchemeNumber(QStringView name);
TScheme GetScheme(QStringView url);

// The fragment of http and https addresses; others have none.
bool IsAnchored(QStringView url);
QString CutAnchor(const QString &url);
QString GetAnchor(const QString &url);
bool NeedsNoPlace(QStringView anchor); // "#Top"; "#/prices", "#!prices", "#popup=prices", "#cookie-settings", "#0": what a script shows

using zqUtils::AddToCommaText, zqUtils::CommaText, zqUtils::CommaTextValue, zqUtils::SplitCommaText;

quint64 qpshl(int flag);                 // the bit of a problem flag
int ppqpToN(QStringView name);           // "pp_qp_007": 7; 0: no such name

} // namespace Crawlcommon
