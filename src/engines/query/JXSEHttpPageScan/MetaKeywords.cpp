#include "JXSEHttpPageScan/MetaKeywords.h"
#include "JXHtmlLib/JXWideHTMLParser.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "zqScanUtils/PageFetcher.h"
#include "zqScanUtils/PageLinks.h"
#include "zqScanUtils/UrlParse.h"
#include "zqUTF/EncodingUtils.h"
#include <QSet>

using namespace zqScanUtils;

namespace JXSEHttpPageScan {

namespace {

QStringList keywordsOf(const QString &html)
{
    JXHtmlLib::TjxWideHTMLParser parser;
    parser.Parse(html);
    QStringList keywords;
    for (const auto *meta : parser.Root.GetTags(u"meta")) {
        if (meta->GetParam(u"name").trimmed().compare(u"keywords", Qt::CaseInsensitive) == 0)
            keywords += zqUTF::DecodeAmpersand(meta->GetParam(u"content").toString()).split(u',');
    }
    return keywords;
}

QStringList linksWithinSite(const TFetchedPage &page)
{
    const QString site = GetSiteDomain(page.FinalUrl);
    QStringList urls;
    for (const TPageLink &link : FindPageLinks(page.Html, page.FinalUrl, [&](const QString &url) { return GetSiteDomain(url) == site; }))
        urls += link.Url;
    return urls;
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
                      const std::function<void(const QString &address)> &progress, std::stop_token stop)
{
    struct Page { QStringList keywords, links; };
    TFetchSettings settings = UserFetchSettings();
    settings.AskLogin = true;
    QSet<QString> seen;
    const qsizetype before = keywords.size();
    bool isRead = false;
    const auto scan = [&](const QStringList &wanted, bool areLinks) {
        QStringList urls;
        for (const QString &address : wanted) {
            const QString url = platform::canonicalUrl(address.section(u'#', 0, 0));
            if (!seen.contains(url) && (url.startsWith(u"http://") || url.startsWith(u"https://")))
                urls += url;
            seen += url;
        }
        const auto tellOf = [&](qsizetype next) {
            if (next < urls.size() && !stop.stop_requested())
                progress(urls[next]);
        };
        QList<Page> pages(urls.size());
        tellOf(0);
        FetchPages(urls, settings, stop, [&](const TFetchedPage &page) -> std::function<void()> {
            const bool leadsAway = areLinks && GetSiteDomain(page.FinalUrl) != GetSiteDomain(page.Url);
            const bool counts = page.Error.isEmpty() && !leadsAway;
            Page read;
            if (counts)
                read = {keywordsOf(page.Html), followLinks && !areLinks ? linksWithinSite(page) : QStringList()};
            return [&, counts, read, index = page.Index] {
                isRead |= counts;
                pages[index] = read;
                tellOf(index + 1);
            };
        });
        QStringList links;
        for (const Page &page : std::as_const(pages)) {
            add(page.keywords, keywords);
            links += page.links;
        }
        return links;
    };
    scan(scan(addresses, false), true);
    return isRead ? int(keywords.size() - before) : -1;
}

} // namespace JXSEHttpPageScan
