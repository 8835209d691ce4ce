#pragma once
// Finds the e-mail addresses of one site: in the pages of lookup services, and in its own.
#include "ZQEMailFind/ZQEMailFindIntfUnit.h"
#include "zqScanUtils/PageFetcher.h"

namespace ZQEMailFind {

// Variables of the knowledge base; empty for a service that there isn't.
struct TLookupHosts
{
    QString SiteDetails{}, Arin{}, Ripe{}, Apnic{};
    static TLookupHosts Read();
};

// What the sites of a run have in common.
struct TZQEMiniMailFindConfig
{
    explicit TZQEMiniMailFindConfig(const TZQEMailFindConfig &config);
    TZQEMailFindConfig Options;
    zqScanUtils::TFetchSettings Fetch;
    TLookupHosts Hosts;
};

// The user's list of those that are never to be used. "shop.test" or "@shop.test" stands for all of that domain, "blog.shop.test" with it.
struct TExcludedAddresses
{
    QSet<QString> entries; // in lower case, and with the host's readable letters
    bool contains(const QString &address) const;
};
TExcludedAddresses ExcludedAddresses();
QStringList FindEMails(const QString &page); // in its order

class TMyScanner
{
public:
    TMyScanner(const QString &url, const TZQEMiniMailFindConfig &config, std::stop_token stop);
    TZQEMailFindSiteRecord Start(); // returns when it is done; without the times

private:
    struct Address
    {
        QString text;
        int rating;
    };
    // An address at another domain is its owner's if it stands first where sites tell how to reach them. Behind it come the web designer's and
    // the host's, and on other pages those of authorities and visitors.
    enum Place { OtherPage, HomePage, ContactPage };
    bool mayGoOn() const;
    zqScanUtils::TFetchedPage load(const QString &url, const QString &sentBy = {});
    void lookUp();
    zqScanUtils::TFetchedPage loadHomePage();
    void crawl();
    void search(const QString &text, Place place);
    void addEMail(const QString &address, int rating);
    void addError(const zqScanUtils::TFetchedPage &page);
    QStringList bestEMails();
    QString connectionSettings() const;

    const TZQEMiniMailFindConfig &m_config;
    const std::stop_token m_stop;
    const QString m_url, m_domain;
    QString m_home; // the domain to which it may have moved
    const TExcludedAddresses m_excluded;
    QList<Address> m_addresses; // in the order of the pages
    QStringList m_elsewhere;    // at other domains
    QString m_owner;            // the one of them that may be the owner's
    Place m_ownersPlace = OtherPage;
    bool m_showsOwn = false; // be they disguised, or not for letters: then the others are not the owner's
    TZQEMailFindSiteRecord m_result;
    int m_pages = 0;
};

} // namespace ZQEMailFind
