#pragma once
// Finds the own site, or the competitors, on the result pages of a query.
#include "Posicore/DayResults.h"
#include "zqScanUtils/SiteTest.h"

namespace Posicore {

struct TPartialQuery // as far as its pages have come
{
    TQueryResult Result{};
    std::array<int, KindCount> Counts{};
    int Seen = 0, Pages = 0;
    QList<int> Found{}; // sites with a hit that counts
};

class TResultReader
{
public:
    TResultReader(const QString &siteUrl, const TSelection &selection);

    TPartialQuery Begin(int engine, int keyword) const;
    // What is known when no further page comes: where those sites stand that have been found. None: nothing.
    std::optional<TQueryResult> SoFar(const TPartialQuery &query) const;
    // Throws, and leaves the query as it was, when a result of which only the host is known may or may not be one of the sites.
    bool Read(TPartialQuery &query, const JXSEJobCmn::TSEDataRecord &page) const; // true: no more pages are needed

private:
    struct Site : zqScanUtils::TSiteTest
    {
        int id;
    };
    void add(int id, const QStringList &addresses, bool subdomains);
    bool isOfSites(const JXSEJobCmn::TSEResult &result) const;
    bool readInto(TPartialQuery &query, const JXSEJobCmn::TSEDataRecord &page) const;
    void list(TPartialQuery &query, const JXSEJobCmn::TSEResult &result, int page) const;
    QString storedForm(zqScanUtils::TUrlParse url, bool siteOnly) const;

    QList<Site> m_sites;
    const TReach m_reach;
    const int m_report, m_pages;
    const TKindMask m_counted;
    const bool m_stopsWhenFound;
};

} // namespace Posicore
