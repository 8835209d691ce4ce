/*
 * Converts IP addresses between text and numbers, reads and writes filters of addresses and
 * ranges, and keeps the sites a visitor is excluded from in a service cookie. An address is a
 * 32-bit number with its first part in the highest byte, and 0 stands for none throughout.
 */
#include "Trackpages/Exclusions.h"
#include "zqVaxoUtils/ServiceCookies.h"
#include <QStringList>

namespace Trackpages {

quint32 PackIPAddress(QStringView dotted)
{
    const auto parts = dotted.split(u'.');
    quint32 packed = 0;
    for (const QStringView part : parts) {
        bool isNumber = false;
        const uint number = part.trimmed().toUInt(&isNumber);
        if (!isNumber || number > 255)
            return 0;
        packed = packed << 8 | number;
    }
    return parts.size() == 4 ? packed : 0;
}

QString UnpackIPAddress(quint32 address)
{
    return address ? QString::asprintf("%u.%u.%u.%u", address >> 24, address >> 16 & 255, address >> 8 & 255, address & 255) : QString();
}

TIPRange HostsOf(quint32 address, quint32 mask)
{
    const quint32 network = address & mask, broadcast = network | ~mask;
    return broadcast - network < 2 ? TIPRange{network, broadcast} : TIPRange{network + 1, broadcast - 1}; // a link of two has neither
}

TIPAddressFilter::TIPAddressFilter(const QString &text)
{
    for (const QString &item : text.split(u',')) {
        // An item without "-" has an empty second section and so a last of 0, which makes it a
        // single. Items that start with 0 or aren't numbers are dropped.
        const TIPRange range{quint32(item.section(u'-', 0, 0).toLongLong()), quint32(item.section(u'-', 1).toLongLong())};
        if (range.first)
            (range.last ? ranges : singles) += range;
    }
}

QString TIPAddressFilter::GetFilter() const
{
    QStringList items;
    for (const auto [first, last] : singles + ranges) {
        if (first && last)
            items += QString::number(first) + u'-' + QString::number(last);
        else if (first || last)
            items += QString::number(first | last);
    }
    return items.join(u',');
}

bool TIPAddressFilter::SameFilter(const QString &text) const
{
    // Puts each range in ascending order and sorts them all, so "9-5,3" equals "3,5-9". Duplicates
    // still count.
    const auto ordered = [](const TIPAddressFilter &filter) {
        QList<TIPRange> all = filter.singles + filter.ranges;
        for (TIPRange &range : all)
            range = {std::min(range.first, range.last), std::max(range.first, range.last)};
        all.removeAll(TIPRange());
        std::sort(all.begin(), all.end());
        return all;
    };
    return ordered(*this) == ordered(TIPAddressFilter(text));
}

static QStringList excludedSites()
{
    const QString value = zqVaxoUtils::ServiceCookie("vaxo");
    // A value without the prefix counts as no sites.
    return value.startsWith(u"yoke&") ? value.mid(5).split(u',', Qt::SkipEmptyParts) : QStringList();
}

bool HasExclusionCookie(int site)
{
    return excludedSites().contains(QString::number(site));
}

void SetExclusionCookie(int site, bool excluded)
{
    QStringList sites = excludedSites();
    // Removed in either case, so a site is never listed twice.
    sites.removeAll(QString::number(site));
    if (excluded)
        sites += QString::number(site);
    zqVaxoUtils::SetServiceCookie("vaxo", "yoke&" + sites.join(u','));
}

} // namespace Trackpages
