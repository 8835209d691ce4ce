#pragma once
// Addresses, HTTP dates and digests. Made for every link of every page: splitting copies nothing.
#include <QByteArray>
#include <QDateTime>
#include <QString>
#include <optional>

namespace platform {

// Views into the text that was split, which has to outlive them. Nothing is decoded.
struct UrlParts
{
    QStringView scheme{}, user{}, password{}, host{}, path{}, extra{}; // extra: query and fragment, with their "?" and "#"
    int port = 0;                                                      // the scheme's own when none is given; -1: not a number
};
std::optional<UrlParts> splitUrl(QStringView url); // the scheme may be missing: "www.a.test/x"; none: no address
QString joinUrl(const UrlParts &parts);            // leaves out the scheme's own port

// The address that a link on the page `base` leads to, as browsers find it; encodes nothing. None where they follow none.
std::optional<QString> resolveUrl(QStringView base, QStringView link);
bool isWebUrl(QStringView url);             // begins with http:// or https://
QString canonicalUrl(QStringView url);      // dots resolved, unsafe characters encoded, what is encoded stays
QString serverUrl(QStringView url);         // scheme ("http" when none), log-in, host, port
QString readableHost(QStringView host);     // as people type it: "müller.test" for "xn--mller-kva.test"; lower case
QString readableUrl(const QString &url);     // with such a host
QStringView withoutFragment(QStringView url);
QStringView withoutWww(QStringView host);   // "a.test" for "www.a.test"
QString withTimestamp(const QString &url);  // "?ts=" or "&ts=" against caches
bool isIpv4(QStringView text);              // four numbers; QHostAddress also takes "127.1"

std::optional<QDateTime> readHttpDate(QByteArrayView text); // Qt doesn't read "GMT"
QByteArray httpDate(const QDateTime &time);

QString md5Text(QByteArrayView bytes); // 32 upper-case digits
QString md5Text(QStringView text);     // of the UTF-16 units

} // namespace platform
