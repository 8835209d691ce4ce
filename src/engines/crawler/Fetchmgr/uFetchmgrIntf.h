#pragma once
// The load manager: pages over http and https, or from a local folder as if a server had sent them.
//
//     const auto page = Fetchmgr::LoadManager()->Load({.url = url, .cookies = jar, .thread = thread});
//     if (page.ok())
//         use(page.body, page.head.value("Content-Type"));
//
// A load runs on the caller's thread, which serves its messages meanwhile. It throws nothing: all that can go wrong is a result.
#include "core/Coreinst.h"
#include "platform/network/Http.h"
#include "platform/network/Urls.h"
#include <QDateTime>
#include <vector>

namespace zqBase {
class TBaseThread;
}
namespace Crawlcfg {
class ILinkedParams;
}

namespace Fetchmgr {

using platform::HttpHead;

// The numbers are stored with pages.
enum TRequestState {
    rsNone = 0,             // no loader for such an address
    rsFailed = 1,           // no answer; the code is the network's: 10060 timed out, 10061 refused …
    rsAnswered = 2,         // the code is the status
    rsAborted = 4,          // by the thread, a handler or the size limit
    rsException = 8,
    rsCertificate = 1002,
    rsTls = 1003
};

struct TLoadResult
{
    int scheme = -1; // 3 http, 4 https, 5 file
    TRequestState state = rsNone;
    int code = 0;
    QString text{};     // the failure in words, else the reason phrase
    QString location{}; // the address after redirections
    HttpHead head{};    // of the last document, as the body
    QByteArray body{};  // what came, whatever the state
    QByteArray sent{};  // request heads of the whole chain
    QDateTime time{};   // UTC

    bool ok() const { return state == rsAnswered && code >= 200 && code < 300; }
    // Not valid: unknown. Servers without a date for a page name the beginning of some calendar, or the moment in which they made it.
    QDateTime modified() const
    {
        const QDateTime date = platform::readHttpDate(head.value("Last-Modified")).value_or(QDateTime());
        const auto answered = platform::readHttpDate(head.value("Date"));
        return date.date().year() >= 1990 && (!answered || date.secsTo(*answered) > 10) ? date : QDateTime();
    }
};

// What the loads of one crawl have in common: read once from its named options.
struct TLoadOptions
{
    platform::Connection connection{}; // its `retries` count attempts; below 2 a refused connection is still tried twice
    QList<QByteArray> lines{};         // of the request's head: "Accept: text/*"
    int redirects = 20;
    qint64 stopSize = -1; // bytes after which a load is aborted
    std::chrono::milliseconds longest{}; // time after which it is; 0: none
    bool decode = true;   // compressed answers
    bool askLogin = true;
    bool checkCertificate = false; // pages of a site with a bad one can be read as well, but get no log-in, cookies or forms
    QString verifyFile{}, verifyDir{}; // the authorities that are trusted; both empty: the system's
    QString localAddress{};        // of this computer, from which to connect; empty: any

    QString cache{};     // a disk cache: asks the server only whether the page has changed
    bool update = false; // continues what an earlier load left unfinished there

    bool logFailures = false; // into the host's log, for this tool and project
    QString plugName{};
    int siteId = -1;

    // The site's copy in a local folder: the start page and its file, the folder, the file served for a folder, and whether a
    // folder without one is listed.
    QString initialUrl{}, homePage{}, startDir{}, startFile{};
    bool browseDirs = false;
    QStringList contentTypes{}; // of its files, "*.gif=image/gif"; the first that matches counts. Empty: the usual ones
};

class TBaseLoadContextHandler;

struct TLoadRequest
{
    QString url{};
    std::optional<QByteArray> body{}; // makes it a POST
    QList<QByteArray> lines{};        // "Name: value"; replace those of the options
    std::shared_ptr<platform::CookieJar> cookies{};
    zqBase::TBaseThread *thread = nullptr; // when it is stopped, so is the load
    // None: as the user's profile tells, past all caches, the page its own referrer; at most 16 MB and a minute.
    std::shared_ptr<const TLoadOptions> options{};
    std::vector<Ref<TBaseLoadContextHandler>> handlers{};
    int page = -1;  // of a crawl, for its handlers
    int scheme = 0; // 5: from the local copy, whatever the address says
    bool onlyHead = false; // makes it a HEAD, past the cache
    QString sentBy{};      // the page whose link this is, when no user has chosen the address; see HttpRequest
};

// The events of loads. One handler may serve many at once, each on its own thread. `soFar` has location and head.
class TBaseLoadContextHandler
{
public:
    virtual ~TBaseLoadContextHandler() = default;

    // Called once for a load from the web: the lines of options and request, which may be changed, before the cache adds its own.
    virtual void OnBeforeHeaderSend(const TLoadRequest &, HttpHead &) {}
    // False aborts the load.
    virtual bool OnHeaderEnd(const TLoadRequest &, const TLoadResult & /*soFar*/) { return true; }
    virtual bool OnDocData(const TLoadRequest &, const TLoadResult & /*soFar*/, qint64 /*received*/) { return true; }
    virtual bool OnLocationChange(const TLoadRequest &, const QString & /*from*/, QString & /*to*/) { return true; }
    virtual bool OnHttpRetry(const TLoadRequest &, int /*attempts*/) { return true; }
    virtual void OnRequest_thDone(const TLoadRequest &, const TLoadResult &) {}

    // These tell of the local folder: which files are pages, and whose links lead there.
    virtual void OnGetFileNameFromURL(const TLoadRequest &, QString & /*path*/) {} // may name another file in the folder
    virtual bool OnIsWebPage(const TLoadRequest &) { return false; }
    virtual bool OnIsContTypeApplicable(const TLoadRequest &, const QString & /*linkSources*/) { return false; }
};

class ILoadManager : public virtual IInterface
{
public:
    static constexpr Iid<ILoadManager> iid{"{EDD67EC7-0E27-419A-A7A3-E8136E38A849}"};
    virtual TLoadResult Load(const TLoadRequest &request) = 0;
    virtual TLoadOptions ReadOptions(const Crawlcfg::ILinkedParams &options) const = 0; // and what their parents hold
    virtual void ClearAllCaches() = 0;

    // What loads the addresses of a scheme, in place of what did so far. Without any the result is rsNone.
    using TLoaderStrategy = std::function<TLoadResult(const TLoadRequest &, const TLoadOptions &)>;
    virtual void RegisterLoaderStrategy(int scheme, const TLoaderStrategy &strategy) = 0;
    virtual void UnregisterLoaderStrategy(int scheme) = 0;
};

inline Ref<ILoadManager> LoadManager()
{
    return core::manager<ILoadManager>(QStringLiteral("Fetchmgr"));
}

} // namespace Fetchmgr
