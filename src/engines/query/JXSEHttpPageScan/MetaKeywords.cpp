/*
 * Collects the keywords of pages' meta tags and counts on how many pages each one stands. The same
 * scan runs twice: over the given addresses, where it also gathers links within the site if these
 * are to be followed, and then over those links, from which it goes no further. Answers are first
 * put in the order of the requests and then counted, so the outcome doesn't depend on which came
 * first. Requested and final addresses are remembered across both runs, so that a page counts
 * once.
 */
#include "JXSEHttpPageScan/MetaKeywords.h"
#include "JXHtmlLib/JXWideHTMLParser.h"
#include "platform/network/HttpEngine.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "zqScanUtils/PageFetcher.h"
#include "zqScanUtils/PageLinks.h"
#include "zqScanUtils/UrlParse.h"
#include "zqUTF/EncodingUtils.h"
#include "zqUtils/CommaText.h"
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
        // A page may have several such tags, and their words are joined. Entities are decoded
        // before the split, which so works on the characters they stand for.
        if (meta->GetParam(u"name").trimmed().compare(u"keywords", Qt::CaseInsensitive) == 0)
            keywords += zqUtils::SplitMetaKeywords(zqUTF::DecodeAmpersand(meta->GetParam(u"content").toString()));
    }
    return keywords;
}

QList<TPageRequest> linksWithinSite(const TFetchedPage &page)
{
    // The site is that of the final address, so after a redirection links are judged by where the
    // page really is.
    const QString site = GetSiteDomain(page.FinalUrl);
    QList<TPageRequest> links;
    for (const TPageLink &link : FindPageLinks(page.Html, page.FinalUrl, [&](const QString &url) { return GetSiteDomain(url) == site; }))
        links += {.Url = link.Url, .SentBy = page.FinalUrl};
    return links;
}

void add(const QStringList &ofPage, QList<TMetaKeyword> &keywords)
{
    // Made anew for each page: "Car, car, CAR" on one page raises Pages by one.
    QSet<QString> seen;
    for (const QString &written : ofPage) {
        const QString text = written.simplified(), key = text.toLower();
        if (text.isEmpty() || seen.contains(key))
            continue;
        seen += key;
        // Case is ignored between pages as well, and the spelling met first is kept. New words go
        // to the end.
        auto known = std::ranges::find(keywords, key, [](const TMetaKeyword &keyword) { return keyword.Text.toLower(); });
        if (known == keywords.end())
            known = keywords.insert(keywords.end(), {text});
        ++known->Pages;
    }
}

} // namespace

int DoMetaKeywordScan(const QStringList &addresses, bool followLinks, QList<TMetaKeyword> &keywords,
                      const std::function<void(const QString &address)> &progress, std::stop_token stop, QStringList *unread, bool *lacksMuch)
{
    struct Page
    {
        QString url;
        QStringList keywords;
        QList<TPageRequest> links;
    };
    TFetchSettings settings = UserFetchSettings();
    settings.AskLogin = true;
    QSet<QString> seen, counted; // several addresses can lead to one page
    // The list may already hold words of earlier calls; the result counts only those added now.
    const qsizetype before = keywords.size();
    bool isRead = false, hasNotice = false;
    QStringList unreadLinks; // why
    const auto scan = [&](const QList<TPageRequest> &wanted, bool areLinks) {
        QList<TPageRequest> requests;
        for (const TPageRequest &page : wanted) {
            // What follows "#" is a place within the page, so addresses that differ in it alone
            // need one request.
            const QString url = platform::canonicalUrl(page.Url.section(u'#', 0, 0));
            if (!seen.contains(url) && platform::isWebUrl(url))
                requests += {.Url = url, .SentBy = page.SentBy};
            seen += url;
        }
        const auto tellOf = [&](qsizetype next) {
            // Called with the number behind the page just handled, so it names the next address;
            // past the last one, or after a stop, it says nothing.
            if (next < requests.size() && !stop.stop_requested())
                progress(requests[next].Url);
        };
        // One slot for each request, so that answers can be put in their place in whatever order
        // they come. A slot without a readable page keeps an empty address and adds no words.
        QList<Page> pages(requests.size());
        tellOf(0);
        FetchPages(requests, settings, stop, [&](const TFetchedPage &page) -> std::function<void()> {
            // A link that ends on another site isn't counted. A given address may lead elsewhere,
            // as the user asked for it.
            const bool leadsAway = areLinks && GetSiteDomain(page.FinalUrl) != GetSiteDomain(page.Url);
            const QString error = page.Error.isEmpty() ? WhatIsAskedFirst(page) : page.Error; // the keywords of a log-in page aren't the site's
            const bool counts = error.isEmpty() && !leadsAway;
            Page read;
            if (counts)
                read = {platform::canonicalUrl(page.FinalUrl), keywordsOf(page.Html), followLinks && !areLinks ? linksWithinSite(page) : QList<TPageRequest>()};
            const auto isOwn = [&](const QString &url) { return GetSiteDomain(url) == GetSiteDomain(page.FinalUrl); };
            const bool isNotice = counts && !areLinks && read.keywords.isEmpty() && !WhyNotice(page, isOwn).isEmpty();
            // Takes copies of what it needs from the page, as page and read belong to the outer
            // call. What the whole scan shares is changed in here and not in the outer part.
            return [&, counts, isNotice, read, index = page.Index, code = page.Code, error] {
                isRead |= counts;
                hasNotice |= isNotice;
                // After a stop a page that wasn't read says nothing about the site, so it isn't
                // reported.
                if (unread && !counts && !areLinks && !stop.stop_requested())
                    *unread += requests[index].Url + ": " + error;
                if (areLinks && platform::MayBeThere(code))
                    unreadLinks += error;
                pages[index] = read;
                tellOf(index + 1);
            };
        });
        QList<TPageRequest> links;
        for (const Page &page : std::as_const(pages)) {
            // Two addresses that were redirected to the same page fill two slots, but its words
            // are added once.
            if (counted.contains(page.url))
                continue;
            counted += page.url;
            add(page.keywords, keywords);
            links += page.links;
        }
        return links;
    };
    QList<TPageRequest> start;
    for (const QString &address : addresses)
        start += {address};
    // The inner run has to finish first, since its links are what the outer one requests. The
    // outer result is empty and isn't needed.
    scan(scan(start, false), true);
    if (lacksMuch) // a members' area is closed in each scan
        *lacksMuch = (unread && !unread->isEmpty()) || unreadLinks.size() > 1 + counted.size() / 10 || (hasNotice && keywords.size() == before);
    // Comes after lacksMuch has been settled, which this added line would otherwise make true by
    // itself.
    if (unread && !unreadLinks.isEmpty())
        *unread += tr("%1 of the pages behind their links: %2").arg(unreadLinks.size()).arg(unreadLinks.first());
    // -1 means that no page could be read, 0 that pages were read but brought no new words.
    return isRead ? int(keywords.size() - before) : -1;
}

} // namespace JXSEHttpPageScan
