#include "Crawlvstore/uVStorage.h"
#include "Crawlcommon/ScannerConsts.h"
#include "Crawlstore/uAbstractPageStorage.h"
#include <QSet>

namespace Crawlvstore {

namespace {

using Crawlstore::TAbstractPageStorage;
using Crawlstore::TLink;
using Crawlstore::TPage;

// Pairs of pages in the order they came. Each end is a chain through the list: no further memory, however many there are.
class Pairs
{
public:
    void add(int parent, int target)
    {
        const int place = int(m_pairs.size());
        m_pairs.push_back({{parent, target}, {std::exchange(m_last[0][parent], place + 1), std::exchange(m_last[1][target], place + 1)}});
    }
    QList<int> places(TAbstractPageStorage::TEnd end, int page) const
    {
        QList<int> places;
        for (int next = m_last[end].value(page); next; next = m_pairs[size_t(next - 1)].before[end])
            places.prepend(next - 1);
        return places;
    }
    int page(TAbstractPageStorage::TEnd end, int place) const { return m_pairs[size_t(place)].pages[end]; }

private:
    struct Pair
    {
        int pages[2], before[2]; // the previous one of that page, counted from 1
    };
    std::deque<Pair> m_pairs; // growing copies nothing
    QHash<int, int> m_last[2];
};

// A crawl has ten times as many links as pages: their texts lie in one piece, and an address that is the target's is not kept.
struct StoredLink
{
    int id;
    bool deleted = false;
    quint64 flags;
    QByteArray source; // shared by all of that kind
    QByteArray texts;
};

class TVirtualStorage : public TAbstractPageStorage
{
public:
    using TAbstractPageStorage::TAbstractPageStorage;

    std::optional<TLink> Link(int id) const override
    {
        const std::lock_guard lock(m_guard);
        const int place = find(id);
        return place < 0 ? std::nullopt : std::optional(unpacked(place));
    }

    bool HtmlPageCountExceeds(int count) const override
    {
        const std::lock_guard lock(m_guard);
        int found = 0;
        return count != -1 && std::any_of(m_pages.begin(), m_pages.end(), [&](const TPage &page) {
            return page.ContMimeType == 1 && page.ContSubType == 4 && page.CheckState == Crawlopsintf::csChecked && ++found > count;
        });
    }
    QList<int> GetFlaggedPageIDs() const override
    {
        const quint64 flags = Crawlcommon::qpshl(6) | Crawlcommon::qpshl(7);
        return PagesThat([&](const TPage &page) { return (page.QP & flags) == flags; });
    }

    void ClearPages() override
    {
        const std::lock_guard lock(m_guard);
        TAbstractPageStorage::ClearPages();
        m_links = {};
        m_ends = {};
    }
    void SaveData() override {}
    void DiscardData() override {}

    QList<int> LinkIDs(TEnd end, int page) const override
    {
        QList<int> ids;
        for (const int place : m_ends.places(end, page)) {
            if (!m_links[size_t(place)].deleted)
                ids += m_links[size_t(place)].id;
        }
        return ids;
    }
    QList<int> LinkedPages(TEnd end, int page) const override
    {
        QList<int> pages;
        QSet<int> known{-1};
        for (const int place : m_ends.places(end, page)) {
            const int linked = m_ends.page(end == Parent ? Target : Parent, place);
            if (!m_links[size_t(place)].deleted && !known.contains(linked)) {
                known += linked;
                pages += linked;
            }
        }
        return pages;
    }
    void DeleteLinks(int parent) override
    {
        for (const int place : m_ends.places(Parent, parent)) {
            m_links[size_t(place)].deleted = true;
            m_links[size_t(place)].texts.clear();
        }
    }
    bool ChangeLink(int id, const std::function<void(TLink &)> &change) override
    {
        const std::lock_guard lock(m_guard);
        const int place = find(id);
        if (place < 0)
            return false;
        TLink link = unpacked(place);
        change(link);
        m_links[size_t(place)] = packed(link);
        return true;
    }
    qint64 DownloadSize(const TPage &page) const override { return page.SizeN; }

protected:
    int NewID() override { return ++m_lastId; }
    void StoreLink(const TLink &link) override
    {
        m_ends.add(link.Parent, link.Target);
        m_links.push_back(packed(link));
    }

private:
    int find(int id) const
    {
        const auto link = std::lower_bound(m_links.begin(), m_links.end(), id, [](const StoredLink &one, int wanted) { return one.id < wanted; });
        return link != m_links.end() && link->id == id && !link->deleted ? int(link - m_links.begin()) : -1;
    }

    StoredLink packed(const TLink &link)
    {
        const TPage *target = Find(link.Target);
        const bool sameUrl = target && target->URL == link.URL && target->Body == link.Body;
        QByteArray texts = link.OrgURL.toUtf8();
        if (!sameUrl || !link.HtmlAttr.isEmpty() || !link.CustomAttr.isEmpty())
            texts += '\0' + link.HtmlAttr.toUtf8() + '\0' + link.CustomAttr.toUtf8();
        if (!sameUrl)
            texts += '\0' + link.URL.toUtf8() + '\0' + link.Body;
        texts.squeeze();
        return {.id = link.ID, .flags = link.QP, .source = *m_sources.insert(link.Source), .texts = texts};
    }
    TLink unpacked(int place) const
    {
        const StoredLink &stored = m_links[size_t(place)];
        TLink link{.ID = stored.id, .Parent = m_ends.page(Parent, place), .Target = m_ends.page(Target, place)};
        QByteArrayView rest = stored.texts;
        const auto next = [&] {
            const qsizetype end = rest.indexOf('\0');
            const QByteArrayView text = end < 0 ? rest : rest.first(end);
            rest = end < 0 ? QByteArrayView() : rest.sliced(end + 1);
            return QString::fromUtf8(text);
        };
        link.OrgURL = next();
        link.HtmlAttr = next();
        link.CustomAttr = next();
        if (!rest.isNull()) {
            link.URL = next();
            link.Body = rest.toByteArray();
        } else if (const TPage *target = Find(link.Target)) {
            link.URL = target->URL;
            link.Body = target->Body;
        }
        link.Source = stored.source;
        link.QP = stored.flags;
        return link;
    }

    int m_lastId = 0;
    std::deque<StoredLink> m_links; // by id; `m_ends` has their pages at the same places
    Pairs m_ends;
    QSet<QByteArray> m_sources;
};

} // namespace

Ref<IPageStorage> CreateVPageStorage(const Ref<IScanner> &scanner)
{
    return std::make_shared<TVirtualStorage>(scanner);
}

} // namespace Crawlvstore
