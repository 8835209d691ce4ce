#pragma once
// The figures of indexed pages, competitors' indexation and snippets, for the window and mailed reports alike.
//
//     TListingData data(store, store.Select(repIndexed));
//     data.Load({.Mode = JXSECmn::rcPrev});
//     BuildListingTable(data).Table->Bind(&tree);
#include "JXSEIntf/Interfaces.h"
#include "Posicore/listings/ListingStore.h"
#include "Posicore/reports/RankData.h"

namespace jxReport {
class IjxReport;
}
namespace PlotwiseImpl {
class TXChart;
}
namespace zqTreeTable {
class ITreeTable;
}

namespace Posicore {

struct TListing
{
    QDate Day{};       // none: not scanned
    qint64 Total = -1; // the same, or the engine doesn't tell
    QList<TListedPage> Pages{};
};

// A query that a day lacks has its newest listing before that day.
class TListingData : public TComparedScans
{
public:
    TListingData(TProjectStore store, TSelection selection) : TComparedScans(std::move(store), std::move(selection)) {}

    const TListing &Last(int query) const { return m_last[query]; }
    const TListing &Before(int query) const { return m_before[query]; } // what it is compared with
    bool IsPending(int query) const { return TCmpData{State(query)}.IsPending(); }

private:
    QList<QDate> readDays(std::stop_token stop) override;
    void readResults(std::stop_token stop) override;
    void clear() override;
    void setLast(int query, QDate day, const TQueryResult &result) override { m_last[query] = {day, result.Total, result.Listed}; }
    void setCompared(int query, QDate day, const TQueryResult &result) override { m_before[query] = {day, result.Total, result.Listed}; }
    void offerBest(int query, QDate day, const TQueryResult &result) override;
    void build() override;

    QList<TStoredListings> m_stored; // while it loads
    QList<TListing> m_last, m_before;
};

int SnippetPosition(const TListedPage &page, const TNamedProfile &profile); // 0: the profile leaves it out
QSet<QString> UrlsOf(const TListing &listing);
QStringList ListedUrls(const TListingData &data);                           // of both scans, sorted

// All that follows is for the main thread.
enum TSnippetView { rtBySE, rtByKeyword };

struct TListingTable
{
    Ref<zqTreeTable::ITreeTable> Table; // shows the data for as long as that lives. A top row's key: engine, phrase, or place in ListedUrls()
    JXSEIntf::TChangeSummary Summary{}; // of the columns that are visible
};
TListingTable BuildListingTable(const TListingData &data, int view = rtBySE, const QString &layoutKey = {});
int ReportedView(const TListingData &data, int view); // in place of one with too many columns for a report
void BuildIndexationChart(const TListingData &data, PlotwiseImpl::TXChart &chart);

// Fills a report RK02, RK04 or RK06 with what the page shows of the data. Throws core::ENoData when that is nothing.
void FillListingReport(jxReport::IjxReport &report, const TListingData &data, int view = rtBySE);

} // namespace Posicore
