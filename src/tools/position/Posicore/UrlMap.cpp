/*
 * Numbers addresses with two hashes, one from each spelling, as met or decoded, to its id and one
 * from the id to the decoded address, where 0 can mean unknown because numbering starts at 1.
 */
#include "Posicore/UrlMap.h"
#include "zqScanUtils/UrlDecode.h"

namespace Posicore {

static QString decodedForm(const QString &url)
{
    return NamesPage(url) ? zqScanUtils::UrlToWide(url) : url; // "host/" would be its home page
}

int TUrlMap::Add(const QString &url)
{
    return SetUrl(m_next, url);
}

int TUrlMap::SetUrl(int wanted, const QString &url)
{
    if (const int known = m_ids.value(url))
        return known;
    const QString decoded = decodedForm(url);
    int id = m_ids.value(decoded);
    if (id == 0) {
        m_ids[decoded] = id = wanted;
        m_urls[id] = decoded;
        // Storing an address under 7 in an empty map makes 8 the next number, so Add never reuses
        // one.
        m_next = std::max(m_next, id + 1);
    }
    return m_ids[url] = id;
}

int TUrlMap::Locate(const QString &url) const
{
    return m_ids.value(decodedForm(url));
}

QString TUrlMap::getAnsiById(int id) const
{
    const QString url = getWideById(id), encoded = zqScanUtils::WUrlToAnsi(url);
    // For a bare host, a slash that the encoding may have added is cut off again with all that
    // follows it.
    return NamesPage(url) ? encoded : encoded.section(u'/', 0, 0);
}

} // namespace Posicore
