/*
 * Loads web pages on several threads, with no more than one thread to a host, and judges whether
 * what arrived is the page asked for or something put before it. FetchPages groups the requests by
 * host; a loader thread fetches each page, follows its refresh tags and hands it to the caller's
 * reading function. What that function returns waits in a short queue until the thread that called
 * FetchPages runs it. The functions that explain a page work on the finished result and return a
 * reason in words, or an empty text if they find none.
 */
#include "zqScanUtils/PageFetcher.h"
#include "JXHtmlLib/JXGetRefs.h"
#include "JXHtmlLib/JXWideHTMLParser.h"
#include "framework/contracts/Hubcfg.h"
#include "platform/network/HttpEngine.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "zqScanUtils/PageLinks.h"
#include "zqScanUtils/UrlParse.h"
#include "zqUTF/EncodingHTML.h"
#include "zqUTF/EncodingUtils.h"
#include <QRegularExpression>
#include <QUrl>
#include <condition_variable>
#include <deque>
#include <thread>

using platform::HttpOutcome;

namespace zqScanUtils {
namespace {

constexpr int cutOff = 10053, connectionReset = 10054, timedOut = 10060, proxyRefused = 407;
constexpr int mostSilences = 3; // of a host, in a row: its other pages would each take as long
constexpr int mostPauses = 2;   // for a host that has had too many requests, in a row: some answer so at any pace

bool isSuccess(int status)
{
    return status >= 200 && status < 300;
}

// Where a page sends its visitors at once, by a tag. Site builders leave such pages wherever others were; empty: it stays.
QString nextOf(platform::HttpAnswer answer)
{
    // Without a body, a page made from the head stands in, so that both kinds of refresh take the
    // same way below. The search for "refresh" spares most pages the parsing.
    if (answer.body.isEmpty())
        answer.body = JXHtmlLib::PageOfRefresh(answer.head);
    if (answer.outcome != HttpOutcome::Answered || !isSuccess(answer.status) || !answer.body.toLower().contains("refresh"))
        return {};
    JXHtmlLib::TjxWideHTMLParserForLinks parser;
    parser.Parse(TextOfPage(answer));
    for (const JXHtmlLib::TjxWideTagNode *meta : parser.Root.GetTags(u"meta")) {
        if (meta->InNoscript || meta->GetParam(u"http-equiv").trimmed().compare(u"refresh", Qt::CaseInsensitive) != 0)
            continue;
        const JXHtmlLib::PageRefresh refresh = JXHtmlLib::ReadRefresh(zqUTF::DecodeAmpersand(meta->GetParam(u"content").toString()));
        const QString next = platform::resolveUrl(answer.url, refresh.address).value_or(QString());
        // Only a refresh within a second counts as being sent on: "0; url=/teas" is followed, "5;
        // url=/teas" is not. Without an address the tag merely reloads the page, and following it
        // would lead in a circle.
        if (!refresh.address.isEmpty() && refresh.seconds.toDouble() <= 1 && platform::isWebUrl(next))
            return next;
    }
    return {};
}

void load(TFetchedPage &page, const TPageRequest &request, const TFetchSettings &settings, bool askProxyLogin, const std::stop_token &stop)
{
    const bool wantsPage = request.Wanted == TPageRequest::WebPage;
    platform::Connection connection = settings.Connection;
    if (!request.UserAgent.isEmpty())
        connection.userAgent = request.UserAgent;
    QByteArray otherType;
    // Notes a type that can't be read as a page, for the message further down: "text/html;
    // charset=utf-8" passes, "application/pdf" doesn't. An answer without a type passes, and so
    // does a failure of any type, so that its status is what gets reported.
    const auto isWebPage = [&](const platform::HttpHead &head) {
        const QByteArray type = head.value("Content-Type").split(';').first().toLower();
        if (wantsPage && isSuccess(head.status()) && !type.isEmpty() && !type.contains("html") && !type.startsWith("text/"))
            otherType = type;
        return otherType.isEmpty();
    };
    platform::HttpRequest http{.url = page.Url,
                               .connection = connection,
                               .cookies = std::make_shared<platform::CookieJar>(), // for all steps
                               .total = settings.Time,
                               .maxBody = request.Wanted == TPageRequest::Answer ? 0 : settings.Size,
                               .askLogin = settings.AskLogin,
                               .askProxyLogin = askProxyLogin,
                               .sentBy = request.SentBy.isEmpty() ? page.Url : request.SentBy,
                               .stopped = [&] { return stop.stop_requested(); },
                               .onHead = isWebPage,
                               .onRedirect = [&](const QString &next) { return page.Passed += next, true; }};
    platform::HttpAnswer answer = platform::fetch(http);
    constexpr int mostSteps = 5;
    // The limit ends the chain when pages refresh to each other in a circle. What the last step
    // brought is then taken as the page.
    for (int step = 0; wantsPage && step < mostSteps; ++step) {
        const QString next = nextOf(answer);
        if (next.isEmpty())
            break;
        if (GetSiteDomain(next) != GetSiteDomain(answer.url)) // else it matters still who led to this site
            http.sentBy = answer.url;
        http.url = next;
        answer = platform::fetch(http);
    }
    page.FinalUrl = answer.url;
    page.Head = answer.head;
    page.Code = answer.outcome == HttpOutcome::TimedOut ? timedOut : answer.error ? answer.error : answer.status;
    // Reaching the size limit is no failure if no web page was wanted: with TPageRequest::Answer
    // even the first byte of a body is beyond it. With a 3xx status the limit was one of
    // redirects, which remains an error.
    const bool isCut = !wantsPage && answer.outcome == HttpOutcome::LimitReached && answer.status / 100 != 3;
    if (!otherType.isEmpty())
        page.Error = tr("This is no web page, but %1.").arg(QString::fromLatin1(otherType));
    else if (answer.outcome == HttpOutcome::LimitReached && !isCut)
        page.Error = tr("The page is too long, or redirects without end.");
    else if (answer.outcome != HttpOutcome::Answered && !isCut)
        page.Error = answer.text.isEmpty() ? tr("No answer has come.") : answer.text;
    else if (!isSuccess(answer.status))
        page.Error = tr("The server answered: %1 %2").arg(answer.status).arg(answer.text);
    else
        page.Html = wantsPage ? TextOfPage(answer) : QString::fromUtf8(answer.body);
    if (!page.Error.isEmpty())
        page.Detail = tr("Address: %1").arg(answer.url) + u"\n\n"_qs + QString::fromUtf8(answer.head.lines.join('\n'));
}

// Keeps references to the requests, settings and reading function, so it mustn't outlive the call
// that passed them. Loader threads live only within run(), which joins them before it returns or
// throws.
class Fetcher
{
public:
    Fetcher(const QList<TPageRequest> &requests, const TFetchSettings &settings, const TReadPage &read)
        : m_requests(requests), m_settings(settings), m_read(read), m_asksProxyLogin(settings.AskLogin || settings.AskProxyLogin)
    {
        // Groups the places of the requests by host: a.test, b.test, a.test give {0, 2} and {1}.
        // Addresses that can't be split share one group, and fail one by one when they are loaded.
        QHash<QString, size_t> places;
        for (int i = 0; i < requests.size(); ++i) {
            const QString host = platform::splitUrl(requests[i].Url).value_or(platform::UrlParts()).host.toString().toLower();
            if (!places.contains(host)) {
                places[host] = m_hosts.size();
                m_hosts.emplace_back();
            }
            m_hosts[places[host]] += i;
        }
        std::ranges::stable_sort(m_hosts, std::greater(), &QList<int>::size); // else the longest might begin last
    }

    void run(const std::stop_token &stop)
    {
        const std::stop_callback passOn(stop, [this] { m_stop.request_stop(); });
        std::vector<std::jthread> loaders;
        // Has to stand after the loaders, so that it is destroyed before them: they watch m_stop,
        // not the token of their own thread, and joining one that waits for room in the queue
        // would never end. It also covers an exception from next().
        const auto end = qScopeGuard([this] { m_stop.request_stop(); });
        while (loaders.size() < std::min(m_hosts.size(), size_t(m_settings.Hosts)))
            loaders.emplace_back([this] { loadHosts(); });
        // Expects one arrival for each request, so loadPage has to return something for every
        // page, if only an empty function.
        for (qsizetype left = m_requests.size(); left > 0; --left) {
            std::unique_lock lock(m_guard);
            m_changed.wait(lock, m_stop.get_token(), [this] { return !m_arrived.empty(); });
            if (m_stop.stop_requested())
                return;
            const std::function<void()> next = std::move(m_arrived.front());
            m_arrived.pop_front();
            // The caller's function runs without the lock, so loaders can go on delivering. The
            // notice tells them that there is room again.
            lock.unlock();
            m_changed.notify_all();
            if (next)
                next();
        }
    }

private:
    void loadHosts()
    {
        const std::stop_token stop = m_stop.get_token();
        // The atomic counter gives each host to a single thread. Therefore its pages load one
        // after another, and its state needs no lock.
        for (size_t host = m_nextHost++; host < m_hosts.size(); host = m_nextHost++) {
            for (Host state; const int index : std::as_const(m_hosts[host])) {
                std::function<void()> next = loadPage(index, state, stop);
                std::unique_lock lock(m_guard);
                // A caller that is busy, or pauses, holds the loading up.
                m_changed.wait(lock, stop, [this] { return std::ssize(m_arrived) < m_settings.Hosts; });
                if (stop.stop_requested())
                    return;
                m_arrived.push_back(std::move(next));
                // The caller, loaders waiting for room and loaders in a pause share this
                // condition; waking just one might reach the wrong one.
                m_changed.notify_all();
            }
        }
    }

    struct Host
    {
        QStringList silences; // the last addresses, if they have timed out: another user agent wouldn't fare better with them
        int pauses = 0;
    };

    void loadPatiently(TFetchedPage &page, Host &host, const std::stop_token &stop)
    {
        // A broken connection is tried again once per page, at once. The flag outlives the pauses,
        // so a later break isn't retried.
        for (bool hasBrokenOff = false;;) {
            page = {.Index = page.Index, .Url = page.Url};
            load(page, m_requests[page.Index], m_settings, m_asksProxyLogin, stop);
            if ((page.Code == cutOff || page.Code == connectionReset) && !std::exchange(hasBrokenOff, true))
                continue;
            const bool isBusy = platform::IsTooMuch(page.Head) && !platform::AdmitsOnlyBrowsers(page.Head);
            const std::chrono::seconds pause = platform::PauseAskedBy(page.Head);
            if (!isBusy)
                host.pauses = 0;
            // With two pauses allowed, a busy host is asked three times for the first page. Its
            // next page gets a single try, and only an answer that isn't busy brings the pauses
            // back. A wait of a minute or more isn't begun, for it would hold up this thread.
            if (!isBusy || host.pauses == mostPauses || pause >= std::chrono::minutes(1))
                return;
            ++host.pauses;
            std::unique_lock lock(m_guard);
            // The condition looks at the stop alone, so notices about the queue don't shorten the
            // pause.
            if (m_changed.wait_for(lock, stop, pause, [&] { return stop.stop_requested(); }))
                return;
        }
    }

    std::function<void()> loadPage(int index, Host &host, const std::stop_token &stop)
    {
        TFetchedPage page{.Index = index, .Url = m_requests[index].Url};
        QStringList &silences = host.silences;
        const bool wasSilent = silences.contains(page.Url);
        try {
            if (wasSilent)
                page = {.Index = index, .Url = page.Url, .Code = timedOut, .Error = tr("No answer has come.")};
            else if (silences.size() < mostSilences)
                loadPatiently(page, host, stop);
            else
                page = {.Index = index, .Url = page.Url, .Code = timedOut, .Error = tr("The server hasn't answered for its other pages.")};
        } catch (...) { // no web address
            page.Error = platform::currentExceptionText();
        }
        if (page.Code == proxyRefused) // the user has cancelled, and isn't asked again for each page
            m_asksProxyLogin = false;
        // Pages given up without loading carry timedOut as well, so they don't clear the list:
        // after three silent addresses the host stays given up to its end. Any other result, even
        // an error, starts the count anew.
        if (page.Code != timedOut)
            silences.clear();
        else if (!wasSilent && silences.size() < mostSilences)
            silences += page.Url;
        // The reading function runs here, on the loader thread, and so possibly for several pages
        // at once. Its exception is carried to the caller's thread and thrown there by run();
        // leaving a loader thread, it would end the program.
        try {
            return stop.stop_requested() ? nullptr : m_read(page);
        } catch (...) {
            return [error = std::current_exception()] { std::rethrow_exception(error); };
        }
    }

    const QList<TPageRequest> &m_requests;
    const TFetchSettings &m_settings;
    const TReadPage &m_read;
    std::vector<QList<int>> m_hosts; // the places of each one's addresses
    std::atomic<size_t> m_nextHost = 0;
    std::atomic<bool> m_asksProxyLogin;
    // A source of its own, since loaders must also stop when the caller's function throws, not
    // just when the caller asks for it.
    std::stop_source m_stop;
    std::mutex m_guard;
    // The "any" kind is needed for waiting with a stop token.
    std::condition_variable_any m_changed;
    std::deque<std::function<void()>> m_arrived;
};

} // namespace

QString TextOfPage(const platform::HttpAnswer &answer)
{
    return zqUTF::PageToUnicode(answer.body, answer.head.charset());
}

// Those of some large news sites, and of a shop that is closed for a while.
static bool isUsualGate(const QString &url)
{
    static const QRegularExpression gate("^https?://(consent\\.|[^/]+/(consent/|password$))", QRegularExpression::CaseInsensitiveOption);
    return url.contains(gate);
}

// The address of other log-ins and questions about cookies tells where to go on: "/ask?next=https%3A%2F%2Fnews.test%2Fteas", or
// "/login.html?redirect=news.test/teas". With "?ref=news.test" a site has moved, and with "?aspxerrorpath=/teas" a page of ASP.NET is gone.
QString WhatIsAskedFirst(const TFetchedPage &page)
{
    const auto asked = platform::splitUrl(page.Url), arrived = platform::splitUrl(page.FinalUrl);
    const auto withoutWww = [](QString url) { return url.replace("://www.", "://", Qt::CaseInsensitive).replace("=www.", "=", Qt::CaseInsensitive); };
    const QString reason = tr("The site asks its visitors for something first: %1").arg(page.FinalUrl);
    if (isUsualGate(page.FinalUrl) && !isUsualGate(page.Url))
        return reason;
    // Only what the site itself has added can tell of a question. An address that arrives with
    // nothing added ends here too, as every text ends with an empty one.
    if (!asked || !arrived || page.Url.endsWith(arrived->extra) || arrived->extra.contains(u"aspxerrorpath=", Qt::CaseInsensitive))
        return {};
    const auto decoded = [](QStringView text) { return QUrl::fromPercentEncoding(text.toUtf8()); };
    const QString told = withoutWww(decoded(decoded(arrived->extra))); // many servers escape "/%C3%A7ay" once more
    // Asked for "/teas", it looks for "=/teas". The path "/" would be found in any "=/..." and so
    // has to be the whole value; the added "&" lets that work at the end of the text too.
    const bool isWithinSite = platform::withoutWww(asked->host) == platform::withoutWww(arrived->host)
        && (asked->path.size() > 1 ? told.contains(u'=' + decoded(asked->path)) : (told + u'&').contains(u"=/&"));
    const bool isGate = isWithinSite || told.contains(withoutWww("://" + asked->host.toString()), Qt::CaseInsensitive)
        || told.contains(withoutWww('=' + asked->host.toString() + '/'), Qt::CaseInsensitive);
    return isGate ? reason : QString();
}

// "Back in a minute" is short, with a few links to social networks. Whoever takes a link out of an article leaves its text, and out of a list
// of friends the others.
static bool isNotice(const QString &page)
{
    // Both limits have to hold, and an empty page counts as a notice. The walk ends once there are
    // too many letters; scripts and styles don't count, as visitors don't see them.
    constexpr qsizetype mostLetters = 1000;
    constexpr int mostLinks = 8;
    JXHtmlLib::TjxWideHTMLParserForLinks parser;
    parser.Parse(page);
    qsizetype letters = 0;
    int links = 0;
    for (const auto *node = parser.Root.Following(&parser.Root); node && letters <= mostLetters; node = node->Following(&parser.Root)) {
        if (node->NodeType == JXHtmlLib::ntPCData && !node->InScript && !node->GetParent()->Is(u"style"))
            letters += node->Text.trimmed().size();
        links += node->Is(u"a");
    }
    return letters <= mostLetters && links <= mostLinks;
}

QString WhyUnread(const TFetchedPage &page, bool leadsOn)
{
    if (JXHtmlLib::IsFilledByScript(page.Html))
        return tr("A script fills the page in the visitor's browser.");
    const QString question = WhatIsAskedFirst(page);
    return question.isEmpty() && !leadsOn && isNotice(page.Html) ? tr("It leads to no other page of its site, as during maintenance.") : question;
}

bool LeadsVisitorsOn(const QString &url)
{
    // The names may stand at any depth and go on: "/de/impressum" and "/privacy-policy" both fit.
    // After "?" they don't count.
    static const QRegularExpression nowhere(R"(^\w+://[^?#]+/(wp-login\.php|wp-admin\b|cdn-cgi/l/email-protection|impressum|imprint|datenschutz|privacy|)"
                                            R"(mentions-legales|aviso-legal|legal-notice)|#$)", QRegularExpression::CaseInsensitiveOption);
    return !url.contains(nowhere);
}

QString WhyNotice(const TFetchedPage &page, const std::function<bool(const QString &url)> &isOther)
{
    const auto leadsOn = [&](const QString &link) { // not "Skip to content"
        const QString url = platform::withoutFragment(link).toString();
        return url != page.FinalUrl && isOther(url) && LeadsVisitorsOn(url);
    };
    // A single link that leads on is enough to clear the page; only without one are the reasons
    // looked for.
    return FindPageLinks(page.Html, page.FinalUrl, leadsOn).isEmpty() ? WhyUnread(page, false) : QString();
}

QString WhyElsewhere(const TFetchedPage &page)
{
    return GetSiteDomain(page.Url) == GetSiteDomain(page.FinalUrl) ? QString() : WhatIsAskedFirst(page);
}

TFetchSettings UserFetchSettings()
{
    TFetchSettings settings{.Connection = Hubcfg::UserConnection()};
    // The time for a whole page mustn't be shorter than the user's own timeout, or it would end
    // the loading before that has passed.
    settings.Time = std::max(settings.Time, settings.Connection.timeout);
    return settings;
}

void FetchPages(const QStringList &urls, const TFetchSettings &settings, std::stop_token stop, const TReadPage &read)
{
    QList<TPageRequest> requests;
    for (const QString &url : urls)
        requests += {url};
    FetchPages(requests, settings, stop, read);
}

// Returns when all pages are dealt with or a stop is asked for, and throws what the caller's
// functions have thrown.
void FetchPages(const QList<TPageRequest> &requests, const TFetchSettings &settings, std::stop_token stop, const TReadPage &read)
{
    Fetcher(requests, settings, read).run(stop);
}

} // namespace zqScanUtils
