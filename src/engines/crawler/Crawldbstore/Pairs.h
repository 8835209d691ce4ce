#pragma once
#include "Crawlstore/uAbstractPageStorage.h"

namespace Crawldbstore {

// Pairs of pages in the order they came. Each end is a chain through the list: no further memory, however many there are.
class Pairs
{
public:
    void add(int parent, int target)
    {
        const int place = int(m_pairs.size());
        m_pairs.push_back({{parent, target}, {std::exchange(m_last[0][parent], place + 1), std::exchange(m_last[1][target], place + 1)}});
    }
    QList<int> places(Crawlstore::TAbstractPageStorage::TEnd end, int page) const
    {
        QList<int> places;
        for (int next = m_last[end].value(page); next; next = m_pairs[size_t(next - 1)].before[end])
            places.prepend(next - 1);
        return places;
    }
    int page(Crawlstore::TAbstractPageStorage::TEnd end, int place) const { return m_pairs[size_t(place)].pages[end]; }

private:
    struct Pair
    {
        int pages[2], before[2]; // the previous one of that page, counted from 1
    };
    QList<Pair> m_pairs; // grows without a copy, for which the whole crawl would wait
    QHash<int, int> m_last[2];
};

} // namespace Crawldbstore
