#pragma once
// The crawler as its tools see it: the engine, the page store, the records.
//
//     const auto scanner = scanner::CreateScanner(options);
//     scanner->GetOptions()->SetValue("InitialURL", "http://a.test/");
//     scanner->GetOptions()->SetValue("Storage", toVariant(CreateVPageStorage(scanner)));
//     scanner->SetJobID(group);
//     scanner->Start();                       // returns at once; handlers hear of the rest
//     …
//     for (const int id : scanner->GetStorage()->GetCheckedPageIDs())
//         use(scanner->GetStorage()->Page(id)->URL);
//     scanner->ReleaseStorage();
#include "Crawlobjects/uCommonObjs.h"
#include <QDateTime>
#include <QList>
#include <functional>
#include <optional>
#include <span>

namespace zqBase {
class TBaseThread;
}
namespace Crawlobjects {
class TEquivalentList;
}

namespace Crawlopsintf {

using zqBase::TBaseThread;

enum TCheckState { csNotChecked = 1, csChecking = 2, csQueued = 128, csChecked = 256 };
enum TErrorSource { esNone = 0, esLoader = 1, esAnswer = 2, esStopped = 4, esApplication = 8, esAnchor = 16, esMailto = 32, esFtp = 64, esRefused = 128 };
constexpr quint64 qpPageOfSite = 1 << 6, qpRedirects = 1 << 7; // problem flags 7 and 8

// A page: an address with the request body that belongs to it. The fields are the record's properties of the same names.
struct TPage
{
    int ID = -1;
    QString URL{};
    QByteArray Body{}; // null: a plain request
    int CheckState = csNotChecked;
    int Deep = -1; // clicks from the start page; -1: not known
    int RespCode = 0;
    int ErrorSource = esNone;
    int CodePage = 28591;
    int ContMimeType = 0, ContSubType = 0; // set by the store whenever ContentTypeS changes; 1 and 4: a web page
    QString ContentTypeS{};
    QString CondPhrase = QStringLiteral("Not checked");
    QString Title{};
    QString Meta{}, Anchors{}, WaitedAnchors{}, CustomAttr{}; // comma texts
    QString ETag{}, SizeS{};
    QDateTime LastModified{}, ModDate{}, Expires{};
    qint64 SizeN = 0, DownLoadSize = 0;
    quint64 QP = 0; // problem flags; "pp_qp_007" is bit 6
};

// In its CustomAttr: the server sends nothing that visitors see, not even the links.
inline const QString FilledByScript = QStringLiteral("FILLEDBY=SCRIPT");
inline bool IsFilledByScript(const TPage &page) { return page.CustomAttr.contains(FilledByScript); }
// There, too: of a local copy's page, which lacks what the server's code adds, such as its title and menu.
inline const QString CompletedByServer = QStringLiteral("COMPLETEDBY=SERVER");
inline bool IsCompletedByServer(const TPage &page) { return page.CustomAttr.contains(CompletedByServer); }

struct TLink
{
    int ID = -1;
    int Parent = -1; // the page where it was found; -1: given to the crawl
    int Target = -1; // the page to which it leads
    QString URL{}, OrgURL{}; // absolute; as written in the page
    QByteArray Body{};
    QByteArray Source{};                // "A.HREF"
    QString HtmlAttr{}, CustomAttr{}; // comma texts of name=value
    quint64 QP = 0;
};

class IScanner;

// One record by the names of its properties, for lists, reports and handlers. Work on many pages takes TPage and TLink.
class ILinkContext : public virtual IInterface
{
public:
    static constexpr Iid<ILinkContext> iid{"{509682EC-9987-4AC8-A1E7-9255582DCDF0}"};
    virtual int ID() const = 0;
    virtual QVariant GetProp(const QString &name) const = 0; // empty when the record is gone
    virtual void SetProp(const QString &name, const QVariant &value) = 0;
    virtual QVariantList GetMultiProps(const QStringList &names) const = 0; // together: no other thread comes between
    virtual void SetMultiProps(const QStringList &names, const QVariantList &values) = 0;
    virtual Ref<IScanner> GetScanner() const = 0;
    virtual QStringList GetCustomAttr() const = 0; // lines of name=value
    virtual void SetCustomAttr(const QStringList &lines) = 0;
    virtual QString URLPresentation(bool fullUrl = false) const = 0; // as the user is shown it
};

class IRecordContext : public virtual ILinkContext
{
public:
    static constexpr Iid<IRecordContext> iid{"{F34A5DD4-E9BA-47BE-8827-CFD388AEBEDA}"};
    virtual void AddWaitedAnchor(int page) = 0; // a page to check once this one is
    virtual void DeleteChildLinks() = 0;        // those found on this page
    virtual QList<int> GetParentPageIDs() const = 0;
    virtual QList<int> GetChildPageIDs() const = 0;
    virtual QList<int> GetOutLinkIDs() const = 0; // found on this page
    virtual QList<int> GetInLinkIDs() const = 0;  // lead here
    virtual qint64 RecountDownloadSize() = 0;
};

// Any thread. Its handlers are TBasePageStorageHandler.
class IPageStorage : public virtual IHandledObject
{
public:
    static constexpr Iid<IPageStorage> iid{"{5C9323DE-9D39-412D-93F4-77B1570CD6FD}"};
    // Keeps other threads out for several calls; single calls need it not.
    virtual std::unique_lock<std::recursive_mutex> Lock() = 0;

    // The page of that address and body, made when there is none; -1 when that failed.
    virtual int InvokeUrlToScan(const QString &url, const QByteArray &body = {}) = 0;
    // Finds or makes the target page, relates the two, stores the link. Sets ID and Target; gives the target.
    virtual int AddLink(TLink &link) = 0;
    // Those of a page cost less together, and least when the caller doesn't hold the lock. `then` gets the target of each, and
    // runs before the lock is given back.
    using TThen = std::function<void(std::span<const TPage *const> targets)>;
    virtual void AddLinks(std::span<TLink> links, const TThen &then = {}) = 0;
    virtual int AddLinkToScan(TLink &link) = 0; // the same for one without parent, stored once

    virtual std::optional<TPage> Page(int id) const = 0;
    virtual const TPage *Find(int id) const = 0; // in place, as long as the caller holds the lock; null: none
    virtual std::optional<TLink> Link(int id) const = 0;
    virtual std::vector<TLink> LinksFrom(int page) const = 0; // without their texts, which cost more
    // Changes the record in place, under the store's lock: short, and no URL, Body or ID. False: no such page.
    virtual bool ChangePage(int id, const std::function<void(TPage &)> &change) = 0;
    virtual Ref<IRecordContext> GetRecord(int id) = 0; // none for -1
    virtual Ref<ILinkContext> GetLinkContext(int id) = 0;

    virtual bool HtmlPageCountExceeds(int count) const = 0; // false for -1
    virtual QList<int> GetAllPageIDs() const = 0;
    virtual QList<int> GetUncheckedPageIDs() const = 0; // csNotChecked
    virtual QList<int> GetCheckedPageIDs() const = 0;
    virtual QList<int> GetFlaggedPageIDs() const = 0; // web pages of the site: flags 6 and 7
    virtual int GetPageCount() const = 0;
    virtual int GetCheckedPageCount() const = 0;
    virtual int GetFlaggedPageCount() const = 0;

    virtual void ClearPages() = 0;
    virtual void ResetCheckStates() = 0; // what was begun or queued is a not checked page again
    virtual void DeleteLinksOfUncheckedPages() = 0;
    virtual void SaveData() = 0; // makes what changed since the last time lasting; a memory store has nothing to do
    virtual void DiscardData() = 0;
};

class TBasePageStorageHandler : public virtual Crawlobjects::THandler
{
public:
    // A link has its ID and Target and is about to be stored, with the flags that are set here; under the store's lock.
    virtual void OnAddLink(IPageStorage &, TLink &) {}
};

// Settings are read from the options when a crawl starts and whenever an option of the engine's own tree is set. Its handlers
// are those of uScannerHandler.h.
class IScanner : public virtual IHandledObject
{
public:
    static constexpr Iid<IScanner> iid{"{072B7C6E-7ABA-48B0-8826-F3CC091D051E}"};
    virtual Ref<IPageStorage> GetStorage() const = 0;
    virtual void SetJobID(qintptr group) = 0; // the group of its jobs on the host's queue
    virtual qintptr GetJobID() const = 0;

    virtual void Start() = 0;    // a new crawl
    virtual void Continue() = 0; // an interrupted one
    virtual void Stop() = 0;
    virtual void AddStartResource(const QString &url, const QByteArray &body = {}) = 0; // in place of "InitialURL"
    virtual void ClearStartResources() = 0;
    virtual void ReleaseStorage() = 0; // the store can go

    virtual QString GetSiteURL() const = 0;
    virtual QString GetSiteHost() const = 0;
    virtual QString GetSitePath() const = 0;
    virtual bool IsSiteURL(const QString &url) const = 0;
    virtual bool IsWebPageExt(const QString &url) const = 0;
    virtual bool IsURLAllowed(const QString &url) const = 0;
    virtual bool IsOnlyRead(const QString &url) const = 0; // it neither logs out nor deletes
    virtual Qt::CaseSensitivity GetCaseSensitivity() const = 0; // of comparing addresses
    virtual std::shared_ptr<const Crawlobjects::TEquivalentList> GetEqualList() const = 0;
    virtual QStringList GetWebPagesExt() const = 0;
    virtual const QStringList &GetResourceTags() const = 0; // "IMG.SRC": sources of what a page embeds

    // For handlers. The start pages may be changed in OnContinue; AddPagesToScan is false when the thread was stopped.
    virtual QList<int> GetStartPages() const = 0;
    virtual void SetStartPages(const QList<int> &pages) = 0;
    virtual bool AddPagesToScan(const QList<int> &pages, TBaseThread *thread) = 0;
    // Stores a link found on its Parent; a new target page joins `pagesToScan`. sameLevel: the target is part of the parent.
    virtual int AddLink(const TLink &link, bool ofSite, bool sameLevel, QList<int> *pagesToScan) = 0;
    virtual void RecountDownloadSizes() = 0;
};

} // namespace Crawlopsintf

using Crawlopsintf::IPageStorage;
using Crawlopsintf::IRecordContext;
using Crawlopsintf::IScanner;
