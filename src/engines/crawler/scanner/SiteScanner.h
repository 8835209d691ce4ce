#pragma once
#include "core/Jobs.h"
#include "platform/objects/Text.h"
#include "platform/threads/Sync.h"
#include "scanner/CrawlSettings.h"
#include "scanner/Repeats.h"
#include "scanner/uScanner.h"
#include <QDeadlineTimer>
#include <QSet>
#include <unordered_map>
#include <unordered_set>

namespace scanner {

using Crawlopsintf::TLink;
using Crawlopsintf::TPage;

// Links on their way from a page into the store.
struct FoundLinks
{
    struct Kind
    {
        bool ofSite = false;
        bool isRedirect = false; // the target lies as deep as the page
    };
    std::vector<TLink> links{};
    std::vector<Kind> kinds{}; // at the same places

    // One link, or two: a page and a place in it are pages of their own where anchors are checked.
    void add(const CrawlSettings &settings, TLink link, Kind kind);
};

class TSiteScanner : public Extend<Crawlobjects::THandledObject, IScanner>
{
public:
    explicit TSiteScanner(const Ref<Crawlobjects::ILinkedParams> &parentOptions);
    TSiteScanner(const Ref<Crawlobjects::ILinkedParams> &parentOptions, std::shared_ptr<std::atomic<int>> revision);

    Ref<IPageStorage> GetStorage() const override;
    void SetJobID(qintptr group) override { m_group = group; }
    qintptr GetJobID() const override { return m_group; }
    void Start() override;
    void Continue() override;
    void Stop() override;
    void AddStartResource(const QString &url, const QByteArray &body) override { m_startResources.push_back({url, body}); }
    void ClearStartResources() override { m_startResources.clear(); }
    void ReleaseStorage() override;

    QString GetSiteURL() const override { return settings()->siteUrl; }
    QString GetSiteHost() const override { return settings()->siteHost; }
    QString GetSitePath() const override { return settings()->sitePath; }
    bool IsSiteURL(const QString &url) const override { return settings()->isSiteUrl(url); }
    bool IsWebPageExt(const QString &url) const override { return settings()->isWebPageExt(url); }
    bool IsURLAllowed(const QString &url) const override { return settings()->isUrlAllowed(url); }
    bool IsOnlyRead(const QString &url) const override { return settings()->isOnlyRead(url); }
    Qt::CaseSensitivity GetCaseSensitivity() const override { return settings()->caseSensitivity; }
    std::shared_ptr<const Crawlobjects::TEquivalentList> GetEqualList() const override { return settings()->equalList; }
    QStringList GetWebPagesExt() const override { return settings()->parse.webPagesExt; }
    const QStringList &GetResourceTags() const override;

    QList<int> GetStartPages() const override { return m_startPages; }
    void SetStartPages(const QList<int> &pages) override { m_startPages = pages; }
    bool AddPagesToScan(const QList<int> &pages, TBaseThread *thread) override;
    int AddLink(const TLink &link, bool ofSite, bool sameLevel, QList<int> *pagesToScan) override;
    void RecountDownloadSizes() override;

    std::shared_ptr<const CrawlSettings> settings() const;
    Fetchmgr::TLoadResult load(const TPage &page, TBaseThread &thread);

    // For the jobs.
    void checkPage(int page, TBaseThread &thread);
    void queueStartPages(TBaseThread &thread);
    void waitForPages(TBaseThread &thread);
    bool beginsAnew(TBaseThread &thread);
    void countPage(int change);
    Repeats &repeats() { return m_repeats; }
    std::shared_ptr<const QSet<QString>> anchorsIn(const QString &commaText);

    // These run under the store's lock.
    void reachTargets(IPageStorage &store, int page, const FoundLinks &found, std::span<const TPage *const> targets, QList<int> &pagesToScan);
    void leaveUnchecked(int page);        // links found from now on bring it back only from nearer the start
    int redirectsBefore(int page) const;    // that led here in a row

private:
    void begin(void (TBaseScannerHandler::*event)(IScanner &));
    void queueControlJob();
    int addStartPage(IPageStorage &store, const QString &url, const QByteArray &body);
    bool reach(IPageStorage &store, const TPage *page, int deep, bool ofSite, QList<int> &pagesToScan);
    bool waitsForItsPage(IPageStorage &store, const TPage &anchored);
    Fetchmgr::TLoadResult loadAtItsPace(const TLoadRequest &request, TBaseThread &thread);
    Fetchmgr::TLoadResult loadElsewhere(const TLoadRequest &request, const TBaseThread &thread);
    bool goesOnLater(const Fetchmgr::TLoadResult &result, int attempt, int before); // the code of the last attempt

    const std::shared_ptr<std::atomic<int>> m_revision; // counts changes of the options
    mutable std::mutex m_guard;                         // of the settings
    mutable std::shared_ptr<const CrawlSettings> m_settings;
    mutable int m_settingsRevision = -1;

    const QString m_queuedPhrase = tr("Queued for scanning");
    std::atomic<qintptr> m_group = 0;
    std::vector<std::pair<QString, QByteArray>> m_startResources;
    QList<int> m_startPages;

    // Set when a crawl begins.
    Ref<IPageStorage> m_storage;
    Ref<core::IJobManager> m_queue;
    Ref<Fetchmgr::ILoadManager> m_loader;
    std::shared_ptr<const Fetchmgr::TLoadOptions> m_loadOptions;
    std::shared_ptr<platform::CookieJar> m_cookies;

    std::atomic<int> m_pages = 0; // queued or running
    platform::Event m_idle{platform::Event::Automatic};
    std::unordered_set<int> m_leftUnchecked; // left so in this crawl
    std::unordered_map<int, int> m_redirects;
    std::mutex m_paceGuard; // of the next five
    QHash<QString, int> m_visits; // of other hosts, at present
    QDeadlineTimer m_pause; // that the site has asked for
    QDeadlineTimer m_turn;  // when the next request may go,
    std::chrono::milliseconds m_step{0}; // and how long after it another one
    int m_refusals = 0;     // each with its pause, since asking again has last helped,
    int m_failedRefusals = 0; // and those that may be errors of the pages
    int m_failures = 0;     // one after the other
    Repeats m_repeats;
    std::mutex m_anchorsGuard; // of the last page that was asked for its anchors
    QString m_anchorsText;
    std::shared_ptr<const QSet<QString>> m_anchors;
};

void checkAnchor(TSiteScanner &scanner, IPageStorage &store, const TPage &page);
void checkMailto(TSiteScanner &scanner, IPageStorage &store, const TPage &page);
void checkFtp(TSiteScanner &scanner, IPageStorage &store, const TPage &page);
void registerStandardHandlers(TSiteScanner &scanner);

} // namespace scanner
