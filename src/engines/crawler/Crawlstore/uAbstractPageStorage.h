#pragma once
// What the page stores share: the pages, found by address and held in memory; and their records by the names of properties.
#include "Crawlopsintf/uScannerInterface.h"
#include <deque>

namespace Crawlstore {

using Crawlopsintf::ILinkContext;
using Crawlopsintf::TLink;
using Crawlopsintf::TPage;

// The text by whose MD5 digest a page is known: everything that tells two pages apart.
QString KeyText(const QString &url, const QByteArray &body, Qt::CaseSensitivity caseSensitivity);

// A property of a record under its name, which is also its column in a database.
template<class Record>
struct TField
{
    const char *name;
    QVariant (*get)(const Record &);
    void (*set)(Record &, const QVariant &) = nullptr; // none: follows from others
    int length = 0;                                    // of its column; 0: any
    bool isStored = bool(set);
};
const std::vector<TField<TPage>> &PageFields();
const std::vector<TField<TLink>> &LinkFields();

// Ids grow: records are kept in their order.
class TAbstractPageStorage : public Extend<Crawlobjects::THandledObject, IPageStorage>
{
public:
    explicit TAbstractPageStorage(const Ref<IScanner> &scanner);

    std::unique_lock<std::recursive_mutex> Lock() override { return guarded(); }
    int InvokeUrlToScan(const QString &url, const QByteArray &body) override;
    int AddLink(TLink &link) override;
    void AddLinks(std::span<TLink> links, const TThen &then = {}) override;
    int AddLinkToScan(TLink &link) override;

    std::optional<TPage> Page(int id) const override;
    const TPage *Find(int id) const override;
    bool ChangePage(int id, const std::function<void(TPage &)> &change) override;
    Ref<IRecordContext> GetRecord(int id) override;
    Ref<ILinkContext> GetLinkContext(int id) override;

    QList<int> GetAllPageIDs() const override;
    QList<int> GetUncheckedPageIDs() const override;
    QList<int> GetCheckedPageIDs() const override;
    int GetPageCount() const override;
    int GetCheckedPageCount() const override;
    int GetFlaggedPageCount() const override { return int(GetFlaggedPageIDs().size()); }

    void ClearPages() override;
    void ResetCheckStates() override;
    void DeleteLinksOfUncheckedPages() override;

    // Under the lock.
    enum TEnd { Parent, Target };
    virtual QList<int> LinkIDs(TEnd end, int page) const = 0;     // links from the page, or to it
    virtual QList<int> LinkedPages(TEnd end, int page) const = 0; // the other ends of these links, each page once
    virtual void DeleteLinks(int parent) = 0;
    virtual bool ChangeLink(int id, const std::function<void(TLink &)> &change) = 0;
    virtual qint64 DownloadSize(const TPage &page) const = 0;
    Ref<IScanner> GetScanner() const { return m_scanner.lock(); }

protected:
    virtual int NewID() = 0;
    virtual int NewLinkID() { return NewID(); } // for the link that is stored next
    // Does for these links what needs no lock. What it gives is called under the lock for each in turn, once it has its ID and
    // Target; `isSpeltAsTarget`: URL and Body are those of the target.
    using TStoreLink = std::function<void(const TLink &link, bool isSpeltAsTarget)>;
    virtual TStoreLink PrepareLinks(std::span<const TLink> links) = 0;
    virtual void PageChanged(int /*id*/) {}
    void AddPage(TPage page); // as it was stored
    void Forget();            // all that is in memory
    template<class Condition>
    QList<int> PagesThat(Condition condition) const
    {
        const auto lock = guarded();
        QList<int> ids;
        for (const TPage &page : m_pages) {
            if (condition(page))
                ids += page.ID;
        }
        return ids;
    }

    std::unique_lock<std::recursive_mutex> guarded() const;

    mutable std::recursive_mutex m_guard;
    std::deque<TPage> m_pages; // by id

private:
    struct TKey // a digest that nobody outside can aim at
    {
        size_t a, b;
        bool operator==(const TKey &) const = default;
        friend size_t qHash(const TKey &key, size_t seed) { return key.a ^ seed; }
    };
    struct TSpelling
    {
        TPage *page = nullptr;
        bool isOwn = false; // the page is stored under it
    };
    TKey key(const QString &url, const QByteArray &body) const;
    static TKey spellingKey(const QString &url, const QByteArray &body);
    void followSettings();
    TPage *findOrAdd(const QString &url, const QByteArray &body);
    TSpelling pageOf(TKey spelling, const QString &url, const QByteArray &body);

    const std::weak_ptr<IScanner> m_scanner; // which holds the store
    // The scanner's settings, as they were for the last call.
    Qt::CaseSensitivity m_case = Qt::CaseSensitive;
    std::shared_ptr<const Crawlobjects::TEquivalentList> m_equals;

    QHash<int, TPage *> m_places; // in `m_pages`, by id
    QHash<TKey, int> m_ids;
    QHash<TKey, TSpelling> m_spellings; // the pages of addresses as they were asked for: most come again and again
};

} // namespace Crawlstore
