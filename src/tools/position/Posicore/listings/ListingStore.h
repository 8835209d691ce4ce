#pragma once
// Listings are what the scans of indexed pages, competitors' indexation and snippets find. They lie in "SEDATA", one for each query
// and day, under the project's id or under the ids of its competitors and keywords. Any thread; errors of the database are thrown.
#include "Posicore/ProjectStore.h"

namespace Posicore {

struct TStoredListing
{
    int Id = 0; // of its pages; a competitor's count has none
    QDate Day{};
    qint64 Total = 0; // -1: the engine doesn't tell
};
using TStoredListings = QList<TStoredListing>; // of one query, newest first

// Stores them in one transaction. Each takes the place of what its query had on that day.
void StoreListings(const TProjectStore &project, int report, QDate day, const QList<TQueryResult> &results);
void RemoveListings(const TProjectStore &project);

QList<TStoredListings> ReadListings(const TProjectStore &project, const TSelection &selection, std::stop_token stop = {}); // by query
QHash<int, QList<TListedPage>> ReadListedPages(int report, const QSet<int> &listings, std::stop_token stop = {});
QSet<int> ListingsWithPage(const QString &url); // of indexed pages; without an address those that were cut

} // namespace Posicore
