#pragma once
#include "scanner/SiteScanner.h"

namespace scanner {

// One page: loads it, reads it, brings its facts and links into the store, queues the new pages.
class PageAnalysis
{
public:
    PageAnalysis(TSiteScanner &scanner, IPageStorage &store, const TPage &page, TBaseThread &thread);
    void run();

private:
    TExcode analyse();
    TExcode readAnswer();
    TExcode readBody();
    TExcode readLinks(Crawlopsintf::TPageContent &content);
    void writeFacts();
    QString baseOf(const Crawlopsintf::TPageContent &content) const;
    void addRedirect(const QString &base, const QString &target);
    void addLink(const QString &base, const Crawlopsintf::TLinkStructure &link, Crawlopsintf::TLinks &more);
    bool isWebPage() const { return m_page.ContMimeType == 1 && m_page.ContSubType == 4; }
    bool canBeAskedAgain() const;
    std::optional<QByteArray> ask(const QString &url);
    QString earlierAddress(const Crawlopsintf::TPageContent &content);
    void dropSessions();
    void setOutcome(TExcode excode);
    QList<int> store(TExcode excode);
    void writeOutcome(TExcode excode, QList<int> &pagesToScan); // under the lock

    TSiteScanner &m_scanner;
    IPageStorage &m_store;
    TBaseThread &m_thread;
    const std::shared_ptr<const CrawlSettings> m_settings;
    TPage m_page; // as it will be stored
    TLoadResult m_result;
    QString m_brokeOff; // why the answer ended early
    FoundLinks m_found;
};

} // namespace scanner
