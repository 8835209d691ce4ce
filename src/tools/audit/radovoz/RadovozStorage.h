#pragma once
// What window, reports and task ask about a crawl. Pages and links are in memory: no question goes to the database, so one for
// each row is fine. Any thread; but during a scan the crawler holds the lock for long, so the window asks TSite::TakeProgress().
#include "radovoz/scan/PageFlags.h"

namespace radovoz {

inline constexpr char FormSource[] = "FORM.ACTION";

// A link without its texts. Its address is that of its target; all else has Store().Link(ID), for a query.
struct TLinkInfo
{
    int ID, Parent, Target; // Parent -1: the link to the start page
    quint16 QP;             // qpNoAlt, qpNoSizes
    bool Embeds;            // the target is loaded with the page
    const char *Source;     // "IMG.SRC"; empty for a redirect
    bool IsRedirect() const { return !*Source; }
};

struct TUrlKeys
{
    QString caseSensitive, caseInsensitive;
    bool operator==(const TUrlKeys &) const = default;
};
TUrlKeys ComputeUrlKeys(const QString &url, const QByteArray &post); // those of the crawl's database

// Lists of pages are ids, in the order in which the crawl found them.
class IRadovozStorage
{
public:
    virtual ~IRadovozStorage() = default;

    virtual IPageStorage &Store() const = 0;
    virtual QList<TLinkInfo> GetOutLinks(int page) const = 0; // in the order of the page
    virtual QList<TLinkInfo> GetInLinks(int page) const = 0;
    // The link of a form to the page with these keys.
    virtual std::optional<TLinkInfo> FindLinkByKeys(const TUrlKeys &keys) const = 0;

    void ForEachPage(const std::function<void(const TPage &)> &visit) const; // under the lock
    std::optional<TPage> Page(int id) const { return Store().Page(id); }
    QList<TPage> Pages(const QList<int> &ids) const;
    QList<int> Select(const TPageFilter &filter) const;
    int GetCount(const TPageFilter &filter) const { return int(Select(filter).size()); }

    // Each page once, the page itself too if it links to itself.
    QList<int> GetChildren(int page) const;
    QList<int> GetParents(int page) const;
    QList<int> GetSources(int page) const; // the parents, and where one only redirects there, also its own
    // What a browser gets in place of the page, or the last redirect when they have no end. Null: unknown. The caller holds the store's lock.
    const Crawlopsintf::TPage *BehindRedirects(const Crawlopsintf::TPage *page) const;
    QList<int> GetComponents(int page) const; // the page and all that is loaded with it, also behind redirects and from its styles
    QList<TLinkInfo> GetImageProblemLinks(int page) const;

    QList<int> GetAllPages() const { return Select({.all = qpSitePage, .checked = true}); }
    QList<int> GetProblemPages() const { return Select({.any = qpProblemMask}); }
    QList<int> GetInternalProblemPages() const { return Select({.all = qpSitePage, .any = qpProblemMask}); }
    QList<int> GetWarningPages() const { return Select({.all = qpSitePage, .any = qpWarningSet, .none = qpRedirect, .checked = true}); }
    QList<int> GetMetadataProblemPages() const { return Select({.all = qpSitePage, .any = qpMetadataSet, .none = qpRedirect, .checked = true}); }
    QList<int> GetFormPages() const { return Select({.all = qpForm}); }
    QList<int> GetRedirectPages() const { return Select({.all = qpRedirect, .checked = true}); }
    QList<int> GetPagesWithFlag(quint64 flag) const { return Select({.all = qpSitePage | flag, .checked = true}); }
    QList<int> GetNonRedirectPagesWithFlag(quint64 flag) const { return Select({.all = qpSitePage | flag, .none = qpRedirect, .checked = true}); }

    QList<int> GetBrokenPages() const { return Select({.any = qpBroken | qpBrokenAnchor}); }
    QList<int> GetBrokenInternalPages() const { return Select({.all = qpBroken | qpInternal, .none = qpAnchor | qpRedirect}); }
    QList<int> GetBrokenExternalPages() const { return Select({.all = qpBroken, .none = qpInternal | qpAnchor | qpRedirect}); }
    QList<int> GetBrokenAnchorPages() const { return Select({.all = qpBrokenAnchor}); }
    QList<int> GetBadPages() const; // whose error may pass

    // These tell the state at the end of the last scan.
    QList<int> GetParentsOfBrokenPages() const { return Select({.all = qpHoldsBroken}); }
    QList<int> GetParentsOfBrokenInternal() const { return Select({.all = qpHoldsBrokenInternal}); }
    QList<int> GetParentsOfBrokenExternal() const { return Select({.all = qpHoldsBrokenExternal}); }
    QList<int> GetParentsOfBrokenAnchors() const { return Select({.all = qpHoldsBrokenAnchor}); }
    QList<int> GetPagesWithImageProblems() const { return Select({.all = qpHoldsBadImage}); }
    QList<int> GetPagesWithMissingAlt() const { return Select({.all = qpHoldsNoAlt}); }
    QList<int> GetPagesWithMissingSizes() const { return Select({.all = qpHoldsNoSizes}); }
};

// The stored crawl of one project. Links are deleted only through it, or it would go on knowing them.
class TRadovozStorage final : public IRadovozStorage
{
public:
    TRadovozStorage(int project, const Ref<IScanner> &scanner); // reads all of it; throws
    ~TRadovozStorage() override;
    static void DeleteSiteData(int project);
    static bool HasSavedPages(int project); // that could be loaded

    IPageStorage &Store() const override { return *m_store; }
    QList<TLinkInfo> GetOutLinks(int page) const override;
    QList<TLinkInfo> GetInLinks(int page) const override;
    std::optional<TLinkInfo> FindLinkByKeys(const TUrlKeys &keys) const override;
    QList<TLinkInfo> GetFormLinks() const;

    void SetLinkRules(std::function<quint64(const TLink &)> flagsOf); // for the links that are added from now on
    void ForgetLinks(); // the store is about to be cleared
    void Discard();     // back to what was saved
    void DeleteLinksOfUncheckedPages();
    void DeleteLink(const TLinkInfo &link); // with its target, if no other link leads there
    void DeletePages(const QList<int> &pages); // to which no link leads

private:
    struct TAddLinkPropHandler;
    void add(int id, int parent, int target, quint64 flags, const QByteArray &source);
    void readLinks();
    void forget(const std::function<bool(const TLinkInfo &)> &condition);

    const Ref<IPageStorage> m_store;
    const QStringList m_embedding;
    // Under the store's lock.
    QHash<QByteArray, bool> m_sources; // whether each embeds; TLinkInfo::Source points into the keys
    QHash<int, QList<TLinkInfo>> m_from, m_to;
    std::function<quint64(const TLink &)> m_flagsOf;
};

// Knows the files of a crawl, however their addresses are encoded and whatever query follows them. Many servers don't tell capitals from small
// letters.
class TUrlIndex
{
public:
    explicit TUrlIndex(const IRadovozStorage &storage);
    explicit TUrlIndex(const QSet<QString> &urls); // of one site
    bool Contains(const QString &url) const;

private:
    QSet<QString> m_files;
};

} // namespace radovoz
