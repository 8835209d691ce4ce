/*
 * Reads pages of search results into a query's result: the hits of the wanted sites, the pages
 * listed for one site, or a total. The constructor settles from the report which sites are looked
 * for; then Begin starts a query, Read takes its pages in order and says when no more are needed,
 * and SoFar gives what an unfinished query can show. The progress of a query lives in its
 * TPartialQuery, so its pages must go to the same one.
 */
#include "Posicore/scan/ResultReader.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"

using namespace zqScanUtils;

namespace Posicore {

TResultReader::TResultReader(const QString &siteUrl, const TSelection &selection)
    : m_reach(siteUrl, selection), m_report(selection.Report), m_pages(selection.Profile.PagesPerQuery()), m_counted(selection.Profile.SpecShow()),
      m_stopsWhenFound(selection.Profile.FirstOnly || m_report == repCompetitors)
{
    // The site itself has the id 0 and is added before the competitors; list() and storedForm()
    // rely on it being the first.
    if (m_report == repMySite)
        add(0, QStringList{siteUrl} + selection.Profile.Mirrors, selection.Profile.Subdomains);
    if (m_report == repSnippets || m_report == repIndexed) // subdomains of snippets are left out when they are shown
        add(0, {siteUrl}, true);
    for (const TPhrase &competitor : selection.Competitors)
        add(competitor.Id, QStringList{competitor.Text} + competitor.Mirrors, competitor.Subdomains || m_report == repCompetitorsIndexed);
}

void TResultReader::add(int id, const QStringList &addresses, bool subdomains)
{
    m_sites.append({{addresses, subdomains}, id});
}

QString TResultReader::storedForm(TUrlParse url, bool siteOnly) const
{
    if (siteOnly) // "/" would say that it is the home page
        return UrlToUnicode(url, upHost | upPort);
    // Cuts off the first site's own address, for which `url` is taken by value: the caller's copy
    // stays whole.
    UrlSkipBase(url, m_sites.first().Address());
    return UrlToUnicode(url, upPage | upPort);
}

TPartialQuery TResultReader::Begin(int engine, int keyword) const
{
    TPartialQuery query{{engine, keyword}};
    for (const Site &site : m_sites) {
        // The id 0 is left out, so Sites names the competitors alone.
        if (site.id)
            query.Result.Sites += site.id;
    }
    // The first entry of a snippets list is not a result: it carries just the number of pages that
    // the profile asks for.
    if (m_report == repSnippets)
        query.Result.Listed.append({.Page = m_pages});
    return query;
}

std::optional<TQueryResult> TResultReader::SoFar(const TPartialQuery &query) const
{
    if (m_report == repScore || query.Found.isEmpty()) // a score would set those found against those that it can't know
        return {};
    TQueryResult result = query.Result;
    // The depths are set to what has been read until now, in a copy, so the query itself can go
    // on.
    for (TDepth &depth : result.Depths)
        depth = {query.Seen, query.Pages};
    return result;
}

bool TResultReader::Read(TPartialQuery &query, const JXSEJobCmn::TSEDataRecord &page) const
{
    TPartialQuery further = query; // a page that fails is read again by the rescan
    const bool isEnough = readInto(further, page);
    // Reached only when the whole page was read. An exception halfway leaves the counts and hits
    // as before, and reading the page again counts nothing twice.
    query = further;
    return isEnough;
}

void TResultReader::list(TPartialQuery &query, const JXSEJobCmn::TSEResult &result, int page) const
{
    const QString address = result.Url.contains(u"://") ? result.Url : u"http://"_qs + result.Url;
    if (m_report == repIndexed) {
        if (result.SiteOnly || result.Url.isEmpty()) // the page would count as removed
            throw Exception(tr("The search engine hides the addresses of the pages that it has indexed."));
        if (isOfSites(result))
            query.Result.Listed.append({address});
        return;
    }
    TUrlParse url;
    if (!UrlParse(url, result.Url, uoResult))
        return;
    const Site &site = m_sites.first();
    if (site.Owns(url)) {
        // Seen and Counts include this result already. The difference is its place without those
        // of kind 'a': the 7th result with 2 such up to here is the 5th.
        query.Result.Listed.append({result.SiteOnly ? storedForm(url, true) : address, result.Title, result.Text, query.Seen,
                                    query.Seen - query.Counts[JXSEJobCmn::kindNumber('a')], page, result.Kind == 'a',
                                    url.Labels != site.Address().Labels});
    } else if (result.SiteOnly && site.SharesHost(url)) {
        // Just the host is known, and the site shares it without owning this address, so whether
        // the page is the site's can't be decided; skipping it would pass for an answer.
        throw Exception(tr("The search engine hides which page of %1 it lists.").arg(url.Host));
    }
}

bool TResultReader::isOfSites(const JXSEJobCmn::TSEResult &result) const
{
    TUrlParse url;
    // Compares hosts, which is wider than Owns(). An address that can't be parsed belongs to no
    // site.
    return UrlParse(url, result.Url, uoResult) && std::ranges::any_of(m_sites, [&](const Site &site) { return site.SharesHost(url); });
}

bool TResultReader::readInto(TPartialQuery &query, const JXSEJobCmn::TSEDataRecord &page) const
{
    // Some overlook that only one site was asked for, when they know none of its pages or take us for a robot.
    const auto isOther = [this](const auto &result) { return result.Kind == 'n' && !result.Url.isEmpty() && !isOfSites(result); };
    // Tested on the first results alone, and a single result of the wanted sites is enough to
    // accept the page.
    if (ReportToPluginId(m_report) == toolIndexation && !query.Seen && std::ranges::any_of(page.Results, isOther)
        && std::ranges::none_of(page.Results, [this](const auto &result) { return isOfSites(result); }))
        throw Exception(tr("The search engine lists pages of other sites instead."));
    // A page that states no total keeps the one from an earlier page.
    if (page.Total > 0)
        query.Result.Total = page.Total;
    // This report needs nothing but the total, so one page will do.
    if (m_report == repCompetitorsIndexed)
        return true;
    query.Pages = page.Page;
    QList<THit> &hits = query.Result.Hits;
    for (const JXSEJobCmn::TSEResult &result : page.Results) {
        // A kind without a number of its own is counted as kind 0 instead of indexing before the
        // start of Counts.
        const int kind = std::max(0, JXSEJobCmn::kindNumber(result.Kind));
        // One bit for each kind: with a mask of 5, kinds 0 and 2 count and kind 1 doesn't.
        const bool counts = m_counted >> kind & 1;
        ++query.Counts[kind];
        ++query.Seen;
        if (m_report == repIndexed || m_report == repSnippets) {
            list(query, result, page.Page);
            continue;
        }
        TUrlParse url;
        if (!UrlParse(url, result.Url, uoResult))
            continue; // a result without an address keeps its place
        for (const Site &site : m_sites) {
            const bool isFirst = counts && !query.Found.contains(site.id);
            if (result.SiteOnly && isFirst)
                site.ExpectClear(url);
            const auto isSame = [&](const THit &hit) { return hit.Site == site.id && hit.Kind == kind; };
            // For repCompetitors one hit per site and kind is kept, the first one met.
            if (!site.Owns(url) || (m_report == repCompetitors && std::ranges::any_of(hits, isSame)))
                continue;
            // Keeps the hits sorted by site and, within a site, in the order found: a hit of site
            // 1 goes between 1, 1 and 3 at index 2. Counts is copied as it is at this result.
            hits.insert(std::ranges::upper_bound(std::as_const(hits), site.id, {}, &THit::Site),
                        {site.id, query.Seen, page.Page, kind, query.Counts, site.id ? QString() : storedForm(url, result.SiteOnly)});
            if (isFirst)
                query.Found += site.id;
        }
        // Found takes a site once, and only for a kind that counts, so equal sizes mean that no
        // site is still missing.
        if (m_stopsWhenFound && query.Found.size() == m_sites.size()) {
            query.Result.Depths = m_reach.Depths(query.Seen, true);
            return true;
        }
    }
    if (m_report == repIndexed && query.Seen >= mostIndexedPages)
        query.Result.Listed.append(TListedPage());
    // Written anew after each page, so the depths hold wherever the reading ends.
    if (ReportToPluginId(m_report) == toolRankings)
        query.Result.Depths = m_reach.Depths(query.Seen, false);
    return false;
}

} // namespace Posicore
