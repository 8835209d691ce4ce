#pragma once
// The second phase of the link text analysis: the pages that engines and sources have named, and what is found on them.
#include "Refcore/Sources.h"

namespace Refcore {

// Each page once, however it is spelt, with the queries that have named it.
class TUrlMap
{
public:
    enum TSource { Named, NamedAgain, Earlier }; // by the engine now; and it linked in an earlier scan; only that
    struct TUrlRec
    {
        QString Url; // readable
        QMap<TQueryKey, TSource> Queries;
    };
    bool Add(const QString &url, TQueryKey query, TSource source = Named); // false: no web address
    int Count() const { return int(m_pages.size()); }
    QList<TUrlRec> Pages() const { return m_pages.values(); }

private:
    QMap<QString, TUrlRec> m_pages;
};

// A query of phrase 0 stands for those of all phrases: its source doesn't tell which of them a page links to.
class TLinkingPages
{
public:
    explicit TLinkingPages(const TUrlMap &map);

    int Count() const { return int(m_pages.size()); }
    const QString &Url(int page) const { return m_pages[page].Url; }
    void Reopen(const QList<int> &pages);      // they will be read again
    void Take(int page, const TReadPage &read);
    void GiveUp(const QString &reason); // the open ones count as unread, and what has been read is complete without them

    // Those whose pages have all been tried since they were last taken.
    QList<TQueryKey> TakeComplete();
    void GiveBack(TQueryKey query) { m_queries[query].isDue = true; } // it couldn't be stored: complete again after Reopen()
    QList<TStoredLink> Links(TQueryKey query, int phraseId) const;

private:
    struct Query
    {
        QList<int> pages;
        int open = 0;
        bool isDue = false;
    };
    const QList<TUrlMap::TUrlRec> m_pages;
    QList<TReadPage> m_read;
    QList<bool> m_isOpen;
    std::map<TQueryKey, Query> m_queries;
    QList<TQueryKey> m_complete;
};

} // namespace Refcore
