#include "Crawlcommon/ScannerConsts.h"
#include "Fetchmgr/Loaders.h"
#include "Fetchmgr/uLoaderCache.h"
#include "platform/network/HttpEngine.h"
#include "zqBase/BaseThread.h"
#include "zqVaxoUtils/uzqTools.h"

namespace Fetchmgr {

using platform::HttpAnswer;
using platform::HttpOutcome;
using platform::HttpRequest;

namespace {

class HttpLoad
{
public:
    HttpLoad(const TLoadRequest &request, const TLoadOptions &options, TLoaderCache *cache);
    TLoadResult run();

private:
    void listen();
    HttpAnswer answer(const std::optional<TCacheItem> &stored);
    TLoadResult attempt();
    void store(const TLoadResult &result, bool complete);
    bool goesOn(int attempts) const;

    const TLoadRequest &m_request;
    const TLoadOptions &m_options;
    TLoaderCache *m_cache;
    HttpRequest m_http;
    TLoadResult m_soFar;
    qint64 m_received = 0;
    QString m_key;
};

HttpLoad::HttpLoad(const TLoadRequest &request, const TLoadOptions &options, TLoaderCache *cache)
    : m_request(request), m_options(options), m_cache(cache)
{
    HttpHead head{options.lines};
    for (const QByteArray &line : request.lines)
        head.set(line);
    for (const auto &handler : request.handlers)
        handler->OnBeforeHeaderSend(request, head);
    m_http = {.url = QString(request.url).replace(QLatin1String("&amp;"), QLatin1String("&")), // pages often escape them twice
              .lines = head.lines,
              .body = request.body,
              .connection = options.connection,
              .cookies = request.cookies,
              .total = options.longest,
              .maxBody = options.stopSize,
              .redirects = options.redirects,
              .decode = options.decode && !(cache && options.update), // else a range is one of the packed answer
              .askLogin = options.askLogin,
              .checkCertificate = options.checkCertificate,
              .findsIssuer = false, // an audit warns of such a site
              .sentBy = request.sentBy,
              .onlyHead = request.onlyHead,
              .localAddress = options.localAddress};
    if (request.thread)
        m_http.stopped = [thread = request.thread] { return thread->GetStopped(); };
    if (!request.handlers.empty())
        listen();
    if (request.onlyHead || !head.value("If-Modified-Since").isNull())
        m_cache = nullptr; // the caller doesn't want the page, or knows it already
    if (m_cache) {
        m_key = TLoaderCache::MakeKey(m_http.url, request.body.value_or(QByteArray()),
                                      head.lines.join('\n') + '\n' + options.connection.userAgent.toUtf8());
    }
}

void HttpLoad::listen()
{
    const auto all = [this](const auto &event) {
        return std::all_of(m_request.handlers.begin(), m_request.handlers.end(), [&](const auto &handler) { return event(*handler); });
    };
    m_http.onHead = [this, all](const HttpHead &head) {
        m_soFar.head = head;
        m_received = 0;
        return all([&](TBaseLoadContextHandler &handler) { return handler.OnHeaderEnd(m_request, m_soFar); });
    };
    m_http.onData = [this, all](QByteArrayView data) {
        m_received += data.size();
        return all([&](TBaseLoadContextHandler &handler) { return handler.OnDocData(m_request, m_soFar, m_received); });
    };
    m_http.onRedirect = [this, all](QString &target) {
        const QString from = std::exchange(m_soFar.location, target);
        const bool goesOn = all([&](TBaseLoadContextHandler &handler) { return handler.OnLocationChange(m_request, from, target); });
        m_soFar.location = target;
        return goesOn;
    };
}

// Asks only for what is missing or has changed since it was stored.
HttpAnswer HttpLoad::answer(const std::optional<TCacheItem> &stored)
{
    m_soFar = {.location = m_http.url};
    const platform::HttpAuthorities trusted{m_options.verifyFile, m_options.verifyDir};
    if (!stored)
        return fetch(m_http, trusted);
    HttpRequest http = m_http;
    const QByteArray modified = stored->head.value("Last-Modified"), tag = stored->head.value("ETag");
    if (stored->interrupted) {
        http.lines += "Range: bytes=" + QByteArray::number(stored->body.size()) + '-';
        http.lines += "If-Range: " + (tag.startsWith('"') ? tag : modified);
    } else {
        http.lines += "If-Modified-Since: " + (modified.isEmpty() ? platform::httpDate(stored->timestamp) : modified);
        // An older file that was put back counts as unchanged by its date alone. Apache knows a packed page by the tag of the file.
        if (tag.endsWith('"'))
            http.lines += "If-None-Match: " + tag + ", " + QByteArray(tag).replace("-gzip\"", "\"");
    }
    return fetch(http, trusted);
}

TLoadResult HttpLoad::attempt()
{
    std::optional<TCacheItem> stored = m_cache ? m_cache->FindItem(m_key) : std::nullopt;
    if (stored && stored->interrupted) {
        const bool canGoOn = stored->head.value("ETag").startsWith('"') || !stored->head.value("Last-Modified").isEmpty();
        if (!m_options.update || !canGoOn)
            stored.reset();
    }
    HttpAnswer answer = this->answer(stored);
    const bool isRest = stored && stored->interrupted && answer.status == 206
        && answer.head.value("Content-Range").startsWith("bytes " + QByteArray::number(stored->body.size()) + '-');
    const bool isUnchanged = stored && !stored->interrupted && answer.status == 304 && answer.url == stored->location;
    if (stored && !isRest && !isUnchanged && (answer.status == 304 || answer.status == 206 || answer.status == 416))
        answer = this->answer({}); // that was about another document

    TLoadResult result{.code = answer.status, .text = answer.text, .location = answer.url, .head = answer.head, .sent = answer.sent,
                       .time = QDateTime::currentDateTimeUtc()};
    result.body = isRest ? stored->body + answer.body : std::move(answer.body);
    if (isRest || isUnchanged) {
        result.head = stored->head;
        result.code = stored->head.status();
        result.text = QString::fromLatin1(stored->head.lines.value(0).split(' ').mid(2).join(' '));
    }
    switch (answer.outcome) {
    case HttpOutcome::Answered:
        result.state = rsAnswered;
        break;
    case HttpOutcome::LimitReached:
    case HttpOutcome::Stopped:
        result.state = rsAborted;
        result.code = 0;
        break;
    case HttpOutcome::TimedOut:
    case HttpOutcome::NetworkError:
        result.state = rsFailed;
        result.code = answer.error;
        break;
    case HttpOutcome::TlsError:
        result.state = answer.error == rsCertificate ? rsCertificate : rsTls;
        result.code = answer.error;
        break;
    }
    if (isUnchanged)
        result.body = stored->body;
    else if (m_cache)
        store(result, result.state == rsAnswered);
    return result;
}

void HttpLoad::store(const TLoadResult &result, bool complete)
{
    const int status = result.head.status();
    if (status < 200 || status > 299 || result.body.isEmpty() || (!complete && !m_options.update))
        return;
    m_cache->WriteItem(m_key, {.interrupted = !complete, .location = result.location, .head = result.head, .body = result.body});
}

bool HttpLoad::goesOn(int attempts) const
{
    return std::all_of(m_request.handlers.begin(), m_request.handlers.end(),
                       [&](const auto &handler) { return handler->OnHttpRetry(m_request, attempts); });
}

TLoadResult HttpLoad::run()
{
    for (int attempts = 1;; ++attempts) {
        const auto start = std::chrono::steady_clock::now();
        TLoadResult result = attempt();
        const bool isCutOff = m_options.longest.count() && std::chrono::steady_clock::now() - start >= m_options.longest;
        const bool mayHaveArrived = result.code == 10053 || result.code == 10054 || result.code == 10060; // the connection broke off
        const int most = m_request.body && mayHaveArrived ? 1 : std::max(result.code == 10060 ? 1 : 2, m_options.connection.retries);
        if (result.state != rsFailed || result.code == 10013 || isCutOff || attempts >= most) { // 10013: a private address, now and ever
            if (result.state == rsFailed && m_options.logFailures)
                zqVaxoUtils::MessageToMeX(m_options.plugName, m_options.siteId, result.text, core::LogError | core::GoesWhenClicked,
                                          QStringLiteral("connection.test"));
            return result;
        }
        if (!goesOn(attempts)) {
            result.state = rsAborted;
            result.code = 0;
            return result;
        }
    }
}

} // namespace

TLoadResult LoadHttp(const TLoadRequest &request, const TLoadOptions &options, TLoaderCache *cache)
{
    return HttpLoad(request, options, cache).run();
}

} // namespace Fetchmgr
