/*
 * Turns a site's addresses into patterns once and then tests parsed search results against them.
 * Owns() asks for host and folder, SharesHost() for the host alone, and ExpectClear() combines the
 * two. The list of addresses must not be empty, as Address() returns the first pattern.
 */
#include "zqScanUtils/SiteTest.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"

namespace zqScanUtils {

// Windows' servers know "/shop/" as "/Shop/".
static void ignoreCase(TUrlParse &url)
{
    for (QString &segment : url.Segments)
        segment = segment.toLower();
}

TSiteTest::TSiteTest(const QStringList &addresses, bool subdomains) : m_reach(subdomains ? ueSubdomains : ueSameHost)
{
    for (const QString &address : addresses) {
        const QString folder = address.endsWith(u"/*") ? address.chopped(1) : address; // with its start page
        UrlParse(m_patterns.emplace_back(), WithoutStartPage(folder), uoPattern);
        ignoreCase(m_patterns.last());
        // Labels run from the right, so the "*" of "*.example.com" is the last one.
        if (m_patterns.last().Labels.endsWith(u"*"_qs)) { // also stands for the "www." that results have lost
            m_patterns.append(TUrlParse(m_patterns.last()));
            m_patterns.last().Labels.removeLast();
        }
    }
}

bool TSiteTest::Owns(TUrlParse url) const
{
    ignoreCase(url);
    return std::ranges::any_of(m_patterns, [&](const TUrlParse &pattern) { return UrlEntry(url, pattern, m_reach); });
}

bool TSiteTest::SharesHost(const TUrlParse &url) const
{
    return std::ranges::any_of(m_patterns, [&](TUrlParse host) {
        host.Segments.clear();
        host.Query = {};
        return UrlEntry(url, host, m_reach);
    });
}

void TSiteTest::ExpectClear(const TUrlParse &host) const
{
    // For a site "example.com/shop" a bare "example.com" throws; for a site that is the whole host
    // it is simply owned.
    if (!Owns(host) && SharesHost(host))
        throw Exception(tr("The search engine hides which page of %1 it lists, so the position of %2 can't be told.")
                            .arg(host.Host, UrlToUnicode(Address(), upPage)));
}

} // namespace zqScanUtils
