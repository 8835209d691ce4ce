/*
 * Keeps track of which pages each query still waits for and turns what was read into links to
 * store. A TUrlMap is filled first and then copied into TLinkingPages, where a page is known by
 * its place. Take() counts down the open pages of its queries, and a query that reaches 0 is
 * handed out once by TakeComplete(). One that couldn't be stored comes back through GiveBack() and
 * Reopen().
 */
#include "Refcore/LinkingPages.h"
#include "zqScanUtils/UrlParse.h"

using namespace zqScanUtils;

namespace Refcore {

// Such a page is known to be gone, so Links() treats it as read and without links, not as unread.
static bool isGone(const TReadPage &page)
{
    return page.Code == 404 || page.Code == 410;
}

bool TUrlMap::Add(const QString &url, TQueryKey query, TSource source)
{
    TUrlParse address;
    if (!UrlParse(address, url, uoAddress) || (address.Scheme != u"http" && address.Scheme != u"https"))
        return false;
    // Without the fragment, so /a#x and /a are one page.
    TUrlRec &page = m_pages[UrlToAnsi(address, upAll & ~upFragment)];
    if (page.Url.isEmpty())
        page.Url = UrlToUnicode(address, upAll);
    // The first source given for a query stays, so the order of the Add() calls matters.
    if (!page.Queries.contains(query))
        page.Queries[query] = source;
    return true;
}

TLinkingPages::TLinkingPages(const TUrlMap &map) : m_pages(map.Pages()), m_read(m_pages.size()), m_isOpen(m_pages.size(), true)
{
    for (int page = 0; page < Count(); ++page) {
        for (const TQueryKey key : m_pages[page].Queries.keys()) {
            m_queries[key].pages += page;
            ++m_queries[key].open;
        }
    }
}

void TLinkingPages::Reopen(const QList<int> &pages)
{
    for (const int page : pages) {
        // A page that is still open is already in the count and mustn't be added twice.
        if (std::exchange(m_isOpen[page], true))
            continue;
        for (const TQueryKey key : m_pages[page].Queries.keys())
            ++m_queries[key].open;
    }
    for (auto &[key, query] : m_queries) {
        // A due query with open pages again is left to Take(), which will complete it.
        if (std::exchange(query.isDue, false) && !query.open)
            m_complete += key;
    }
}

// The page must be open: taken twice, it would be counted down twice and its queries be complete
// too early.
void TLinkingPages::Take(int page, const TReadPage &read)
{
    m_read[page] = read;
    m_isOpen[page] = false;
    for (const TQueryKey key : m_pages[page].Queries.keys()) {
        if (--m_queries[key].open == 0)
            m_complete += key;
    }
}

void TLinkingPages::GiveUp(const QString &reason)
{
    for (int page = 0; page < Count(); ++page) {
        if (m_isOpen[page])
            m_read[page] = {.Error = reason};
    }
    for (const auto &[key, query] : m_queries) {
        // With 2 of 5 pages open the query is complete. With all 5 open nothing is known, so it
        // gets no result.
        if (query.open && query.open < query.pages.size())
            m_complete += key;
    }
}

QList<TQueryKey> TLinkingPages::TakeComplete()
{
    return std::exchange(m_complete, {});
}

QList<TStoredLink> TLinkingPages::Links(TQueryKey query, int phraseId) const
{
    const auto sourceOf = [&](int page) { return m_pages[page].Queries[query]; };
    QList<int> pages = m_queries.at(query).pages;
    // Puts pages known from earlier scans first, so that of two addresses leading to one page the
    // newly named one is dropped.
    std::ranges::stable_sort(pages, {}, [&](int page) { return sourceOf(page) == TUrlMap::Named; });
    QSet<QString> found;
    QList<TStoredLink> links;
    for (const int page : std::as_const(pages)) {
        const TReadPage &read = m_read[page];
        if (!read.Links.isEmpty()) {
            // Where a page has moved, its old address leads to the new one: one link, told as it was before.
            if (sourceOf(page) == TUrlMap::Named && found.contains(read.FoundUrl))
                continue;
            found += read.FoundUrl;
        }
        // A page without the link gets a row if an engine named it now for this very phrase. For
        // phrase 0 or an Earlier page it gets none.
        const bool isNamed = query.PhraseId && sourceOf(page) != TUrlMap::Earlier;
        if (const QString &reason = read.Error.isEmpty() ? read.Detail : read.Error; !reason.isEmpty() && !isGone(read))
            links.append({Url(page), ltUnread, reason, sourceOf(page) != TUrlMap::Earlier});
        else
            links += read.Links.value(phraseId, isNamed ? QList<TStoredLink>{{Url(page)}} : QList<TStoredLink>());
    }
    return links;
}

} // namespace Refcore
