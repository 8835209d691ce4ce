#include "Crawlvstore/uVStorage.h"
#include "Crawlcommon/ScannerConsts.h"
#include "Crawlstore/Pairs.h"
#include <QSet>
#include <QStringEncoder>

namespace Crawlvstore {

namespace {

using Crawlstore::Pairs;
using Crawlstore::TAbstractPageStorage;
using Crawlstore::TLink;
using Crawlstore::TPage;

// Bytes that stay where they are until all go. An allocation for each link would keep the whole crawl waiting for the store.
class Texts
{
public:
    QByteArrayView add(std::initializer_list<QStringView> texts, QByteArrayView last) // in UTF-8, each ended by a zero
    {
        qsizetype most = last.size();
        for (const QStringView text : texts)
            most += m_encoder.requiredSpace(text.size()) + 1;
        if (most > m_end - m_next) {
            const qsizetype size = std::max<qsizetype>(most, 1 << 20);
            m_next = m_blocks.emplace_back(std::make_unique_for_overwrite<char[]>(size_t(size))).get();
            m_end = m_next + size;
        }
        const char *start = m_next;
        for (const QStringView text : texts) {
            m_next = text.isEmpty() ? m_next : m_encoder.appendToBuffer(m_next, text);
            *m_next++ = '\0';
        }
        m_next = std::copy(last.begin(), last.end(), m_next);
        return {start, m_next - start};
    }

private:
    QStringEncoder m_encoder{QStringEncoder::Utf8, QStringEncoder::Flag::Stateless};
    std::vector<std::unique_ptr<char[]>> m_blocks;
    char *m_next = nullptr, *m_end = nullptr;
};

// A crawl has ten times as many links as pages: their texts lie in one piece, and an address that is the target's is not kept.
struct StoredLink
{
    int id;
    quint16 source; // in `m_sources`
    bool deleted = false;
    quint64 flags;
    QByteArrayView texts;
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
    std::vector<TLink> LinksFrom(int page) const override
    {
        const std::lock_guard lock(m_guard);
        std::vector<TLink> links;
        for (const int place : m_ends.places(Parent, page)) {
            if (const StoredLink &link = m_links[size_t(place)]; !link.deleted)
                links.push_back({.ID = link.id, .Parent = page, .Target = m_ends.page(Target, place), .Source = m_sources[link.source], .QP = link.flags});
        }
        return links;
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
        m_texts = {};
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
        for (const int place : m_ends.places(Parent, parent))
            m_links[size_t(place)].deleted = true;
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
        if (!m_sources.contains(link.Source))
            m_sources += link.Source;
        return {.id = link.ID, .source = quint16(m_sources.indexOf(link.Source)), .flags = link.QP,
                .texts = sameUrl ? m_texts.add({link.OrgURL, link.HtmlAttr, link.CustomAttr}, {})
                                 : m_texts.add({link.OrgURL, link.HtmlAttr, link.CustomAttr, link.URL}, link.Body)};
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
        if (!rest.isEmpty()) {
            link.URL = next();
            link.Body = rest.toByteArray();
        } else if (const TPage *target = Find(link.Target)) {
            link.URL = target->URL;
            link.Body = target->Body;
        }
        link.Source = m_sources[stored.source];
        link.QP = stored.flags;
        return link;
    }

    int m_lastId = 0;
    std::vector<StoredLink> m_links; // by id; `m_ends` has their pages at the same places
    Pairs m_ends;
    Texts m_texts;
    QList<QByteArray> m_sources;
};

} // namespace

Ref<IPageStorage> CreateVPageStorage(const Ref<IScanner> &scanner)
{
    return std::make_shared<TVirtualStorage>(scanner);
}

} // namespace Crawlvstore
