#include "Crawlvstore/uVStorage.h"
#include "Crawlcommon/ScannerConsts.h"
#include "Crawlstore/uAbstractPageStorage.h"
#include "platform/system/LastingMemory.h"
#include <QSet>
#include <QStringEncoder>
#include <map>

namespace Crawlvstore {

namespace {

using Crawlstore::TAbstractPageStorage;
using Crawlstore::TLink;
using Crawlstore::TPage;

// A crawl has many more links than pages: their texts lie in one piece, and an address that is the target's is not kept.
struct StoredLink
{
    int id = 0, parent = 0, target = 0;
    bool deleted = false;
    quint64 flags = 0;
    const char *texts = nullptr; // Source, OrgURL, HtmlAttr and CustomAttr in UTF-8, each ended by a zero
};

std::vector<char> packedTexts(std::span<const TLink> links)
{
    QStringEncoder encoder(QStringEncoder::Utf8, QStringEncoder::Flag::Stateless);
    qsizetype most = 0;
    for (const TLink &link : links)
        most += link.Source.size() + encoder.requiredSpace(link.OrgURL.size() + link.HtmlAttr.size() + link.CustomAttr.size()) + 4;
    std::vector<char> texts(size_t(most), '\0');
    char *next = texts.data();
    for (const TLink &link : links) {
        next = std::copy(link.Source.begin(), link.Source.end(), next) + 1;
        for (const QString *text : {&link.OrgURL, &link.HtmlAttr, &link.CustomAttr}) {
            next = std::remove(next, text->isEmpty() ? next : encoder.appendToBuffer(next, *text), '\0');
            *next++ = '\0';
        }
    }
    texts.resize(size_t(next - texts.data()));
    return texts;
}

// The links that came together. Its memory is taken and filled before the store's lock, which the whole crawl waits for.
struct Batch
{
    Batch(std::span<const TLink> from, const std::shared_ptr<std::pmr::memory_resource> &memory)
        : memory(memory), links(from.size(), memory.get()), texts(memory.get())
    {
        const std::vector<char> packed = packedTexts(from);
        texts.assign(packed.begin(), packed.end());
        const char *start = texts.data();
        for (StoredLink &link : links) {
            link.texts = start;
            for (int text = 0; text < 4; ++text)
                start += qstrlen(start) + 1;
        }
    }

    const std::shared_ptr<std::pmr::memory_resource> memory;
    std::pmr::vector<StoredLink> links; // by id
    std::pmr::vector<char> texts;
};

class TVirtualStorage : public TAbstractPageStorage
{
public:
    using TAbstractPageStorage::TAbstractPageStorage;

    std::optional<TLink> Link(int id) const override
    {
        const std::lock_guard lock(m_guard);
        const StoredLink *link = find(id);
        return link ? std::optional(unpacked(*link)) : std::nullopt;
    }
    std::vector<TLink> LinksFrom(int page) const override
    {
        const std::lock_guard lock(m_guard);
        std::vector<TLink> links;
        for (const StoredLink *link : linksAt(Parent, page))
            links.push_back({.ID = link->id, .Parent = page, .Target = link->target, .Source = link->texts, .QP = link->flags});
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
        m_batches = {};
        m_from = {};
        m_to = {};
        m_indexed = 0;
        m_addresses = {};
        m_changed.clear();
        m_memory = std::make_shared<platform::LastingMemory>();
    }
    void SaveData() override {}
    void DiscardData() override {}

    QList<int> LinkIDs(TEnd end, int page) const override
    {
        QList<int> ids;
        for (const StoredLink *link : linksAt(end, page))
            ids += link->id;
        return ids;
    }
    QList<int> LinkedPages(TEnd end, int page) const override
    {
        QList<int> pages;
        QSet<int> known{-1};
        for (const StoredLink *link : linksAt(end, page)) {
            if (const int linked = end == Parent ? link->target : link->parent; !known.contains(linked)) {
                known += linked;
                pages += linked;
            }
        }
        return pages;
    }
    void DeleteLinks(int parent) override
    {
        for (StoredLink *link : linksAt(Parent, parent))
            link->deleted = true;
    }
    bool ChangeLink(int id, const std::function<void(TLink &)> &change) override
    {
        const std::lock_guard lock(m_guard);
        StoredLink *stored = find(id);
        if (!stored)
            return false;
        TLink link = unpacked(*stored);
        change(link);
        stored->flags = link.QP;
        std::vector<char> &texts = m_changed[id] = packedTexts({&link, 1});
        stored->texts = texts.data();
        m_addresses[id] = {link.URL, link.Body};
        return true;
    }
    qint64 DownloadSize(const TPage &page) const override { return page.SizeN; }

protected:
    int NewID() override { return ++m_lastId; }
    TStoreLink PrepareLinks(std::span<const TLink> links) override
    {
        return [this, batch = std::make_shared<Batch>(links, m_memory.load()), count = size_t(0)](const TLink &link, bool isSpeltAsTarget) mutable {
            StoredLink &stored = batch->links[count];
            stored = {.id = link.ID, .parent = link.Parent, .target = link.Target, .flags = link.QP, .texts = stored.texts};
            if (!isSpeltAsTarget)
                m_addresses[link.ID] = {link.URL, link.Body};
            if (++count == batch->links.size())
                add(batch);
        };
    }

private:
    struct Run // links of one page, one behind the other
    {
        Batch *batch;
        size_t first;
    };

    void add(const std::shared_ptr<Batch> &batch)
    {
        m_batches.push_back(batch);
        for (size_t i = 0; i < batch->links.size(); ++i) {
            if (!i || batch->links[i - 1].parent != batch->links[i].parent)
                m_from[batch->links[i].parent].push_back({batch.get(), i});
        }
    }

    StoredLink *find(int id) const
    {
        const auto batch = std::ranges::lower_bound(m_batches, id, {}, [](const auto &one) { return one->links.back().id; });
        if (batch == m_batches.end())
            return nullptr;
        const auto link = std::ranges::lower_bound((*batch)->links, id, {}, &StoredLink::id);
        return link->id == id && !link->deleted ? &*link : nullptr;
    }

    QList<StoredLink *> linksAt(TEnd end, int page) const
    {
        QList<StoredLink *> links;
        if (end == Parent) {
            for (const auto &[batch, first] : m_from.value(page)) {
                for (size_t i = first; i < batch->links.size() && batch->links[i].parent == page; ++i)
                    links += &batch->links[i];
            }
        } else {
            for (; m_indexed < m_batches.size(); ++m_indexed) {
                for (StoredLink &link : m_batches[m_indexed]->links)
                    m_to[link.target] += &link;
            }
            links = m_to.value(page);
        }
        links.removeIf([](const StoredLink *link) { return link->deleted; });
        return links;
    }

    TLink unpacked(const StoredLink &stored) const
    {
        TLink link{.ID = stored.id, .Parent = stored.parent, .Target = stored.target, .Source = stored.texts, .QP = stored.flags};
        const char *next = stored.texts;
        for (QString *text : {&link.OrgURL, &link.HtmlAttr, &link.CustomAttr}) {
            next += qstrlen(next) + 1;
            *text = QString::fromUtf8(next);
        }
        if (const auto address = m_addresses.find(stored.id); address != m_addresses.end()) {
            std::tie(link.URL, link.Body) = *address;
        } else if (const TPage *target = Find(link.Target)) {
            link.URL = target->URL;
            link.Body = target->Body;
        }
        return link;
    }

    int m_lastId = 0;
    std::atomic<std::shared_ptr<std::pmr::memory_resource>> m_memory{std::make_shared<platform::LastingMemory>()}; // for batches
    std::vector<std::shared_ptr<Batch>> m_batches; // by id
    QHash<int, QList<Run>> m_from;
    // Made when somebody asks, which few do during a crawl.
    mutable QHash<int, QList<StoredLink *>> m_to;
    mutable size_t m_indexed = 0;
    // By a link's id: its URL and Body where they are not the target's; its texts after a change.
    QHash<int, std::pair<QString, QByteArray>> m_addresses;
    std::map<int, std::vector<char>> m_changed;
};

} // namespace

Ref<IPageStorage> CreateVPageStorage(const Ref<IScanner> &scanner)
{
    return std::make_shared<TVirtualStorage>(scanner);
}

} // namespace Crawlvstore
