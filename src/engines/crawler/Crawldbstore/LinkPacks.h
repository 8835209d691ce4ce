#pragma once
// The links of a site in the table LINKPACKS. There are fifty times as many links as pages, and a row for each would cost more than
// the whole crawl: a row holds some hundreds. Their heads (ends, source, flags) stay in memory; their texts are read on demand.
#include "Crawldbstore/Pairs.h"
#include "platform/database/Database.h"
#include <set>

namespace Crawldbstore {

using Crawlstore::TLink;

class LinkPacks
{
public:
    using TEnd = Crawlstore::TAbstractPageStorage::TEnd;
    // The file numbers the packs of all sites, with their pages. Links are numbered within their site: with a million in each scan
    // the file would soon have no number left.
    LinkPacks(platform::Transaction &transaction, int site, std::function<int()> newNumber)
        : m_transaction(transaction), m_site(site), m_newNumber(std::move(newNumber)) {}

    void load(); // forgets what is not written
    void clear();

    // A full pack holds all that its row needs: it can be written while further links come.
    struct Full
    {
        int number; // its FIRSTID
        QByteArray heads;
        QList<QByteArray> texts;
    };
    size_t fullPacks() const { return m_full.size(); }
    std::vector<Full> takePacks(bool all); // all: also the one that isn't full
    void write(const Full &pack) const;    // any thread
    void writeChanges();                   // of packs that are written

    static QByteArray textsOfLink(const TLink &link, bool withAddress = true); // needs no lock
    void add(const TLink &link, QByteArray texts);                            // ids grow
    int nextId() const { return m_heads.empty() ? 1 : m_heads.back().id + 1; }
    void change(const TLink &link); // all but its ends; only when all packs are written
    void remove(int id);
    std::optional<TLink> link(int id) const; // only when the full packs are written

    // Links without their texts, in the order they came.
    using Visit = std::function<void(const TLink &)>;
    void forEach(const Visit &visit) const;
    void forEach(TEnd end, int page, const Visit &visit) const;

private:
    struct Head
    {
        int id;
        quint16 source; // in `m_sources`
        bool deleted;
        quint64 flags;
    };
    struct Pack
    {
        int number;
        int first, count; // places
    };
    void forget();
    void addHead(const TLink &link, bool deleted);
    quint16 sourceNumber(const QByteArray &source);
    TLink head(int place) const;
    int find(int id) const;
    size_t packOf(int place) const;
    int closed() const { return m_packs.empty() ? 0 : m_packs.back().first + m_packs.back().count; }
    QByteArray headsOf(const Pack &pack) const;
    QList<QByteArray> textsOf(const Pack &pack) const;
    void closePack();

    platform::Transaction &m_transaction;
    const int m_site;
    const std::function<int()> m_newNumber;
    std::deque<Head> m_heads; // by id; `m_ends` has their pages at the same places
    Pairs m_ends;
    QList<QByteArray> m_sources;
    std::vector<Pack> m_packs;
    std::set<size_t> m_changedPacks;
    std::vector<Full> m_full;
    QList<QByteArray> m_newTexts; // of the links behind the last pack
};

} // namespace Crawldbstore
