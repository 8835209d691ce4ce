#pragma once
// Loads a list of addresses: several hosts at once, of each one page at a time. A host that stays silent is given up.
#include "platform/network/Http.h"
#include <functional>
#include <stop_token>

namespace zqScanUtils {

struct TFetchSettings
{
    platform::Connection Connection{};
    int Hosts = 16;
    std::chrono::milliseconds Time = std::chrono::seconds(60); // for a page, with its redirects
    qint64 Size = 4 << 20;                                     // a longer page is an error
    bool AskLogin = false;                                     // may open the password window
    bool AskProxyLogin = false;                                // may do so at least for a proxy
};
TFetchSettings UserFetchSettings(); // with the user's connection profile
QString TextOfPage(const platform::HttpAnswer &answer); // in whatever character set it has come

struct TPageRequest
{
    enum Want {
        WebPage,
        TextFile, // of whatever type, as UTF-8; a longer one is cut
        Answer    // only whether it is there
    };
    QString Url;
    QString UserAgent{}; // empty: that of the connection
    Want Wanted = WebPage;
    // The page whose link this is; see platform::HttpRequest. Addresses of a list may be strangers', too: on another host, to which they
    // redirect, none gets a log-in.
    QString SentBy{};
};

struct TFetchedPage
{
    int Index = 0;        // in the list
    QString Url{};        // as it stands there
    QString FinalUrl{};   // after redirects: the base of its links
    QStringList Passed{}; // where these have led
    int Code = 0;         // the HTTP status; from 1000 up a connection failure
    QString Error{}, Detail{}; // empty when a whole web page has come, with a status of success
    QString Html{};
    platform::HttpHead Head{};
};

// A log-in or a question about cookies that has come in the page's place. Empty: none.
QString WhatIsAskedFirst(const TFetchedPage &page);
// For a page on which nothing was found: why its visitors may see more than has come, or will again. Empty: they don't.
// One that leads on has links within its site; "Coming soon" has at most some to social networks.
QString WhyUnread(const TFetchedPage &page, bool leadsOn = true);
// False for a link within the site that such a notice has as well: to its owner's log-in or legal notice, a hidden mail address, "#".
bool LeadsVisitorsOn(const QString &url);
// WhyUnread() for a page without a link to any other of its site, as `isOther` tells them; empty where it leads on.
QString WhyNotice(const TFetchedPage &page, const std::function<bool(const QString &url)> &isOther);
// Why another site's page has come in place of this one, as in a hotel's network until one has logged in there. Empty also for a site that
// has moved.
QString WhyElsewhere(const TFetchedPage &page);

// `read` runs on the loading threads, several at a time; the function that it returns, if any, then runs on the caller's. Returns
// when every address has had its turn, or soon after the stop, which is no page's error. What either throws ends all, and is passed on.
using TReadPage = std::function<std::function<void()>(const TFetchedPage &)>;
void FetchPages(const QStringList &urls, const TFetchSettings &settings, std::stop_token stop, const TReadPage &read);
void FetchPages(const QList<TPageRequest> &requests, const TFetchSettings &settings, std::stop_token stop, const TReadPage &read);

} // namespace zqScanUtils
