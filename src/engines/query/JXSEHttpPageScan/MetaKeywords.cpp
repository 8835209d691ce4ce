#include "JXSEHttpPageScan/MetaKeywords.h"
#include "Crawlopsintf/uContentBehaviors.h"
#include "Crawlopsintf/uScannerInterface.h"
#include "framework/contracts/Hubcfg.h"
#include "core/Coreinst.h"
#include "platform/network/Http.h"
#include "platform/network/Urls.h"
#include "zqScanUtils/UrlParse.h"
#include "zqUTF/CodePages.h"
#include <QSet>

namespace JXSEHttpPageScan {

namespace {

constexpr qint64 longestPage = 4 << 20;

struct Page
{
    QString site; // after redirections
    QStringList keywords, links;
};

QString siteOf(const QString &address)
{
    return zqScanUtils::GetSiteDomain(address);
}

bool isWebAddress(const QString &address)
{
    const auto parts = platform::splitUrl(address);
    return parts && parts->port > 0 && (parts->scheme == u"http" || parts->scheme == u"https");
}

std::optional<Page> read(const QString &address, const platform::Connection &connection, const std::atomic<bool> &stop)
{
    const auto answer = platform::fetch({.url = address,
                                         .connection = connection,
                                         .maxBody = longestPage,
                                         .stopped = [&] { return stop.load(); }});
    const bool hasCome = answer.outcome == platform::HttpOutcome::Answered || answer.outcome == platform::HttpOutcome::LimitReached;
    if (!hasCome || answer.status < 200 || answer.status > 299 || stop)
        return {};
    Crawlopsintf::TPageContent content{.CodePage = zqUTF::GetCodePage(answer.head.charset())};
    if (const QByteArray type = answer.head.value("Content-Type").toLower(); type.isEmpty() || type.contains("html"))
        ParseContent({.ContMimeType = 1, .ContSubType = 4}, answer.body, {.onlyPageLinks = true}, content);
    Page page{siteOf(answer.url), {}, {}};
    for (const QString &line : std::as_const(content.Meta)) {
        if (line.section('=', 0, 0).trimmed().compare("keywords", Qt::CaseInsensitive) == 0)
            page.keywords += line.section('=', 1).split(',');
    }
    const QString base = platform::resolveUrl(answer.url, content.Base).value_or(answer.url);
    for (const auto &link : content.Links) {
        if (const auto target = platform::resolveUrl(base, link.URL); target && siteOf(*target) == page.site)
            page.links += *target;
    }
    return page;
}

void add(const QStringList &ofPage, QList<TMetaKeyword> &keywords)
{
    QSet<QString> seen;
    for (const QString &written : ofPage) {
        const QString text = written.simplified(), key = text.toLower();
        if (text.isEmpty() || seen.contains(key))
            continue;
        seen += key;
        auto known = std::ranges::find(keywords, key, [](const TMetaKeyword &keyword) { return keyword.Text.toLower(); });
        if (known == keywords.end())
            known = keywords.insert(keywords.end(), {text});
        ++known->Pages;
    }
}

} // namespace

int DoMetaKeywordScan(const QStringList &addresses, bool followLinks, QList<TMetaKeyword> &keywords,
                      const std::function<void(const QString &address)> &progress, const std::atomic<bool> &stop)
{
    platform::Connection connection;
    if (const auto settings = core::manager<Hubcfg::IHubcfgProvider>("Hubcfg"))
        connection = settings->ReadPomviaProfile(settings->LastProfile()).connection;
    QStringList pages = addresses;
    QSet<QString> seen;
    const qsizetype before = keywords.size();
    bool isRead = false;
    for (qsizetype i = 0; i < pages.size() && !stop; ++i) {
        const QString address = platform::canonicalUrl(pages[i].section('#', 0, 0));
        if (seen.contains(address) || !isWebAddress(address))
            continue;
        seen += address;
        progress(address);
        const std::optional<Page> page = read(address, connection, stop);
        if (!page || (i >= addresses.size() && page->site != siteOf(address))) // a link that leads away after all
            continue;
        isRead = true;
        add(page->keywords, keywords);
        if (followLinks && i < addresses.size())
            pages += page->links;
    }
    return isRead ? int(keywords.size() - before) : -1;
}

} // namespace JXSEHttpPageScan
