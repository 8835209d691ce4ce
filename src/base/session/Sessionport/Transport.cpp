/*
 * Turns a command into an HTTP request, sends it on a thread of its own while the caller goes on
 * serving messages, and reads the answer into lines or throws an ESessionError. Send() runs the
 * steps in order: prepare() on the calling thread, then fetchInTurn(), trace() and read() on the
 * other. Requests of one transport share a turn, which is held until the head of the answer is in,
 * so bodies may still arrive side by side.
 */
#include "Sessionport/Transport.h"
#include "core/Coreinst.h"
#include "framework/contracts/Hubcfg.h"
#include "framework/contracts/Session.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "zqBase/OnlineService.h"
#include <QRegularExpression>
#include <QUrl>
#include <future>

namespace Sessionport {

using namespace zqVaxoCtrls;
using platform::HttpAnswer, platform::HttpOutcome, platform::HttpRequest, Sessionxml::TAnswer, Sessionxml::WithoutSecrets;

// What is escaped already stays so.
static QString encodeRequestUrl(const QString &url)
{
    // A percent sign without two hex digits after it is made %25 first; the encoding then escapes
    // every percent sign once more, and the last step takes that back. So "50% a%20b" becomes
    // "50%25%20a%20b".
    static const QRegularExpression loosePercent(QStringLiteral("%(?![[:xdigit:]]{2})"));
    return QString::fromLatin1(QUrl::toPercentEncoding(QString(url).replace(loosePercent, "%25"), "!$&(),/:;=?@").replace("%25", "%"));
}

static bool isLoopback(const QString &host)
{
    // The IPv4 test keeps out host names that merely begin with "127.".
    return host == u"localhost" || host.endsWith(u".localhost") || host == u"::1" || (platform::isIpv4(host) && host.startsWith(u"127."));
}

static bool isSecure(const QString &url)
{
    return url.startsWith(u"https:", Qt::CaseInsensitive);
}

HttpRequest TTransport::prepare(const TRequest &request) const
{
    const auto settings = core::manager<Hubcfg::IHubcfgProvider>("Hubcfg");
    if (!settings)
        throw ESessionError(ssNoConnection, tr("Cannot load module %1").arg("Hubcfg"));
    const auto profile = settings->ReadPomviaProfile(settings->LastProfile());
    QUrl address(profile.Host.contains("://") ? profile.Host : "http://" + profile.Host);
    if (!address.isValid() || address.host().isEmpty() || (address.scheme() != u"http" && address.scheme() != u"https"))
        throw ESessionError(ssNoConnection, tr("The address of the Datacenter is not valid: %1").arg(profile.Host));

    HttpRequest http{.url = {}, .connection = profile.connection, .cookies = m_cookies, .maxBody = Sessionxml::MaxAnswerSize,
                     .askLogin = !request.unattended};
    http.connection.userAgent.clear(); // the user's own is for web sites
    // Comes before the test for secure, so a service on this machine keeps its own scheme even for
    // a secure command.
    if (isLoopback(address.host()))
        http.connection.proxyMode = platform::Connection::Direct; // only so it stays on this machine
    else if (request.secure)
        address.setScheme("https");
    else if (address.scheme() == u"http")
        http.cookies = std::make_shared<platform::CookieJar>(); // who reads the session's on the way has the session
    if (address.path().isEmpty())
        address.setPath("/");
    http.url = address.toString(QUrl::FullyEncoded);
    // Only fills a gap: a value the jar already holds for this address stays.
    if (const QByteArray value = zqBase::ServiceKey(zqBase::Cookie); http.cookies->value(http.url, "Sessionport").isEmpty() && !value.isEmpty())
        http.cookies->set(http.url, "Sessionport=" + QString::fromUtf8(value) + "; path=/");

    const QString fields = "command=" + request.command + QString::asprintf("&client=soft&language=%04X&", profile.Language) + request.data;
    if (request.post) {
        http.body = fields.toUtf8();
        http.lines += "Content-Type: application/x-www-form-urlencoded";
    } else {
        http.url += u'?' + encodeRequestUrl(fields);
    }
    // Rounded up to whole seconds: a timeout of 1500 ms is announced as 2.
    const auto seconds = std::chrono::ceil<std::chrono::seconds>(http.connection.timeout).count();
    http.lines += {"Pragma: no-cache", "Content-Type: text/plain; charset=utf-8", "KTB_Timeout: " + QByteArray::number(qint64(seconds)), "Sessionport: 1.0"};
    // Captures the address by value, because the request outlives this method. A target on another
    // host, or one that drops from https to http, raises an exception that names the server.
    http.onRedirect = [address](QString &target) {
        if (QUrl(target).host() != address.host() || (address.scheme() == u"https" && !isSecure(target)))
            throw ESessionError(ssNoConnection, tr("The Datacenter sends the request on to %1, where it may not go.").arg(platform::serverUrl(target)));
        return true;
    };
    return http;
}

HttpAnswer TTransport::fetchInTurn(HttpRequest request, platform::Event &aborted)
{
    // Index 0 is the abort event; returning there leaves the turn untaken, so nothing has to be
    // released.
    platform::Waitable *const either[] = {&aborted, &m_turn};
    if (platform::waitFor(either, {}, platform::Serve::Nothing) == 0)
        return {.outcome = HttpOutcome::Stopped, .text = {}, .url = {}, .head = {}, .body = {}, .sent = {}};
    bool hasTurn = true;
    // Releases at most once: at the head or, when none came, at the end of the method. A second
    // release would let two requests run at a time.
    const auto giveUpTurn = [&] {
        if (std::exchange(hasTurn, false))
            m_turn.release();
    };
    const auto atLast = qScopeGuard(giveUpTurn);
    request.onHead = [&](const platform::HttpHead &) { return giveUpTurn(), true; };
    request.stopped = [&] { return aborted.isSet(); };
    return platform::fetch(request);
}

static void trace(const HttpRequest &request, const HttpAnswer &answer)
{
    if (!platform::hasSwitch("trafflog"))
        return;
    const QString kind = isSecure(request.url) ? "sec." : "unsec.";
    // Keeps what follows the last @, so a proxy's user name and password stay out of the log.
    platform::logTraffic(kind + "Settings", "Proxy=" + platform::proxyFor(request.url, request.connection).section(u'@', -1).toUtf8());
    platform::logTraffic("Request", WithoutSecrets(answer.sent + request.body.value_or(QByteArray())));
    if (answer.status)
        platform::logTraffic(kind + "Header", WithoutSecrets(answer.head.lines.join("\r\n")));
    if (!answer.body.isEmpty())
        platform::logTraffic(kind + "Answer", WithoutSecrets(answer.body));
}

// Has no case for a stopped request, so Send() must sort that out first. Failures of the
// connection are tested before the HTTP status, and the body is split only once its number of
// lines is known to be bearable.
static TAnswer read(const HttpAnswer &answer)
{
    const QString kind = isSecure(answer.url) ? tr("SSL Network error:") : tr("Network error:");
    const auto temporary = [&](const QString &what) {
        return ESessionError(ssNetworkError, kind + u' ' + what + ". "
                                 + tr("Sorvane encountered a temporary network problem. Please retry your operation later."));
    };
    const QString reason = QString::fromUtf8(WithoutSecrets(answer.text.trimmed().toUtf8()));
    constexpr qsizetype mostLines = 4'000'000; // each costs far more memory than its bytes
    if (answer.outcome == HttpOutcome::TimedOut)
        throw ESessionError(ssTimeout, tr("Timeout error. Try to repeat the operation."));
    if (answer.outcome == HttpOutcome::TlsError) {
        throw ESessionError(ssNetworkError, tr("SSL error:") + u' ' + reason + ". "
                                + tr("Try to repeat the operation. In case it fails again, contact Sorvane Support Team"));
    }
    if (answer.outcome == HttpOutcome::NetworkError)
        throw ESessionError(ssNoConnection, !reason.isEmpty() ? reason : tr("%1 (Error #%2)").arg(tr("Datacenter has not responded")).arg(answer.error));
    if (answer.status >= 400)
        throw temporary(reason + ", " + QString::number(answer.status));
    if (answer.outcome == HttpOutcome::LimitReached || answer.body.count('\n') > mostLines || answer.body.count('\r') > mostLines)
        throw temporary(tr("The Datacenter's answer is too large"));
    const TAnswer lines(TAnswer::SplitLines(QString::fromUtf8(answer.body)));
    // Number() gives an optional: this asks whether a status is there at all, and a status of 0
    // passes.
    if (!lines.Number("SessionStatus"))
        throw temporary(tr(" Server busy"));
    return lines;
}

std::optional<TAnswer> TTransport::Send(const TRequest &request, platform::Event &aborted)
{
    const HttpRequest http = prepare(request);
    // The command runs on a thread of its own: whatever the caller serves meanwhile, a dialog or another command, the turn passes on.
    platform::Event over(platform::Event::Manual);
    // Uses locals of Send() by reference. That holds because exchange is declared last: its
    // destructor waits for the thread before over and http go, even when the wait below throws.
    auto exchange = std::async(std::launch::async, [&]() -> std::optional<TAnswer> {
        // Set on every way out, exceptions included; otherwise the wait below would never end.
        const auto tell = qScopeGuard([&] { over.set(); });
        const HttpAnswer answer = fetchInTurn(http, aborted);
        trace(http, answer);
        if (answer.outcome == HttpOutcome::Stopped)
            return {};
        return read(answer);
    });
    platform::waitFor(over);
    // Rethrows on the caller's thread what read() threw on the other.
    return exchange.get();
}

} // namespace Sessionport
