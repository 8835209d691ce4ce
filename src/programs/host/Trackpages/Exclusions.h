#pragma once
// Whose visits the service leaves out: addresses, and the browser with the cookie.
#include <QList>
#include <QString>

namespace Trackpages {

quint32 PackIPAddress(QStringView dotted); // 0: it is none
QString UnpackIPAddress(quint32 address);  // empty for 0

struct TIPRange
{
    quint32 first = 0, last = 0; // 0: not filled in
    auto operator<=>(const TIPRange &) const = default;
};
TIPRange HostsOf(quint32 address, quint32 mask); // of its network

struct TIPAddressFilter
{
    TIPAddressFilter() = default;
    explicit TIPAddressFilter(const QString &text);
    QString GetFilter() const;
    bool SameFilter(const QString &text) const; // in any order

    QList<TIPRange> singles, ranges; // of a single one only `first` counts
};

bool HasExclusionCookie(int site);
void SetExclusionCookie(int site, bool excluded);

} // namespace Trackpages
