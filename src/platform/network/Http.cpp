/*
 * Fetches a web address, with as many requests as proxies, log-ins, redirects and bad certificates
 * make necessary. Fetch::run() is the outer loop: exchange() sends one request, decide() reads the
 * arriving head and sets m_plan, and by that plan run() follows, repeats, looks for a log-in or
 * ends. m_outcome is this side's own reason to end; run() clears it only to try the next proxy.
 * answer() comes last, since it moves head and body out of the client. The functions before Fetch
 * read a head's lines and judge what an answer means.
 */
#include "platform/network/Http.h"
#include "platform/network/HostLookup.h"
#include "platform/network/HttpClient.h"
#include "platform/network/HttpEngine.h"
#include "platform/network/Issuers.h"
#include "platform/network/Logins.h"
#include "platform/network/Proxies.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include <QDateTime>
#include <QDir>
#include <QFile>
#include <QRegularExpression>
#include <QSet>
#include <QUrl>
#include <mutex>

namespace platform {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

static bool hasName(QByteArrayView line, QByteArrayView name)
{
    // The size is checked first, as the colon is looked for right behind the name. So "Cookie2: a"
    // isn't taken for Cookie.
    return line.size() > name.size() && line[name.size()] == ':'
        && qstrnicmp(line.data(), name.size(), name.data(), name.size()) == 0;
}

static QByteArray nameOf(const QByteArray &line)
{
    // A line without a colon has an empty name, since -1 is raised to 0.
    return line.first(std::max<qsizetype>(line.indexOf(':'), 0));
}

QByteArray HttpHead::value(QByteArrayView name) const
{
    for (const QByteArray &line : lines) {
        if (hasName(line, name))
            return QByteArrayView(line).sliced(name.size() + 1).trimmed().toByteArray();
    }
    return {};
}

void HttpHead::set(const QByteArray &line)
{
    const QByteArray name = nameOf(line);
    // All lines of that name go, whatever their case, and the new one is put last rather than in
    // the old place.
    lines.removeIf([&](const QByteArray &old) { return hasName(old, name); });
    lines.append(line);
}

int HttpHead::status() const
{
    const QByteArray first = lines.value(0);
    // From "HTTP/1.1 404 Not Found" it takes the three characters after the first blank. A head
    // without a status line gives 0, which answer() treats as a failure.
    return first.startsWith("HTTP/") ? first.mid(first.indexOf(' ') + 1).trimmed().left(3).toInt() : 0;
}

// Whatever the bytes beyond ASCII mean, they go back as they came.
QString HttpHead::location() const
{
    QByteArray encoded;
    for (const char byte : value("Location"))
        encoded += uchar(byte) < 0x80 ? QByteArray(1, byte) : '%' + QByteArray(1, byte).toHex().toUpper();
    return QString::fromLatin1(encoded);
}

bool AdmitsOnlyBrowsers(const HttpHead &head)
{
    const int status = head.status();
    const auto refuses = [&](int with, QByteArrayView name) { return status == with && !head.value(name).isEmpty(); };
    // Some signs count with any status, since decide() also asks about answers that claim success.
    // Those in refuses() count only together with the status given there. 999 is also the status
    // that answer() sets after isRefusal().
    return status == 999 || head.value("cf-mitigated") == "challenge" || !head.value("x-amzn-waf-action").isEmpty()
        || !head.value("sg-captcha").isEmpty() || refuses(403, "x-datadome") || refuses(403, "x-iinfo")
        || (status == 403 && head.value("Server") == "AkamaiGHost")
        || refuses(400, "x-fb-debug") // Facebook, whatever the page
        || refuses(503, "x-amz-rid"); // Amazon's shops
}

std::chrono::seconds PauseAskedBy(const HttpHead &head)
{
    const QByteArray wanted = head.value("Retry-After");
    const auto date = readHttpDate(wanted);
    // The header holds a date or a number of seconds. A missing one reads as 0 and becomes 1, as
    // does a date that has passed; 3600 becomes 60.
    const qint64 seconds = date ? QDateTime::currentDateTimeUtc().secsTo(*date) : wanted.toLongLong();
    return std::chrono::seconds(std::clamp<qint64>(seconds, 1, 60));
}

bool AsksForPatience(int status)
{
    return status == 429 || status == 430 || status == 508 || status == 529;
}

bool MayBeThere(int status)
{
    return status == 403 || AsksForPatience(status) || status >= 500;
}

bool IsTooMuch(const HttpHead &head)
{
    // With 503 the pause must stay below the cap of PauseAskedBy(): 30 counts as too much, while
    // 60 and 3600 both arrive as 60 and don't. Without the header the pause is 1, so such a 503
    // counts too.
    return AsksForPatience(head.status()) || (head.status() == 503 && PauseAskedBy(head) < std::chrono::minutes(1));
}

QString HttpHead::charset() const
{
    const QByteArray type = value("Content-Type");
    const qsizetype start = type.toLower().indexOf("charset=");
    if (start < 0)
        return {};
    // From "text/html; charset="UTF-8"; a=b" the eight characters of "charset=" are skipped, the
    // rest is cut at the semicolon and the quotes are removed: UTF-8.
    return QString::fromLatin1(type.sliced(start + 8).split(';').first()).remove(u'"').remove(u'\'').trimmed();
}

static QString proxyServer(const QByteArray &proxy)
{
    return QStringLiteral("http://") + QString::fromUtf8(proxy.sliced(proxy.lastIndexOf('/') + 1));
}

static QString hostOf(const QString &url)
{
    return splitUrl(url).value_or(UrlParts()).host.toString().remove(u'[').remove(u']').toLower();
}

static bool isSameHost(const QString &a, const QString &b)
{
    const QString first = readableHost(hostOf(a)), second = readableHost(hostOf(b));
    return withoutWww(first) == withoutWww(second);
}

static HttpLogin loginOf(QStringView user, QStringView password)
{
    const auto decoded = [](QStringView text) { return QByteArray::fromPercentEncoding(text.toUtf8()); };
    return {HttpLogin::Basic, decoded(user), decoded(password)};
}

static bool isPrivate(const QString &host, const std::function<bool()> &stopped)
{
    const HostLookup found = lookUpHost(host, std::chrono::seconds(5), stopped);
    // The error is checked first, since a failed look-up has no first address. Such a host counts
    // as not private, and of several addresses only the first is judged.
    return !found.error && !isPublicAddress(found.addresses.first());
}

// The page that sent us there tells nobody how its address is logged in to.
static void dropLogin(QByteArray &referrer)
{
    const QString line = QString::fromLatin1(referrer);
    UrlParts page = splitUrl(QStringView(line).sliced(line.indexOf(u':') + 1)).value_or(UrlParts());
    // Without a log-in the line stays as the caller wrote it, and isn't put together anew.
    if (page.user.isEmpty() && page.password.isEmpty())
        return;
    page.user = page.password = {};
    referrer = "Referer: " + joinUrl(page).toLatin1();
}

// mayGoOn() reads it about once a second or more often, so turning it off ends running fetches of
// all threads as Stopped.
static std::atomic<bool> s_online = true;

void SetHTTPEngineOnline(bool online)
{
    s_online = online;
}

// What nobody may read later.
static QByteArray masked(const QByteArray &line)
{
    for (const char *secret : {"Authorization", "Proxy-Authorization", "Cookie", "Set-Cookie"}) {
        if (hasName(line, secret))
            return QByteArray(secret) + ": ***";
    }
    return line;
}

// Some sites note in cookies which pages a visitor has seen. A crawl sees them all, until the server refuses so long a head; most take 8 KB.
constexpr qsizetype ShortCookies = 7000;
static std::mutex s_shortGuard;
static QSet<QString> s_short; // servers that have refused more

static bool wantsShortCookies(const QString &server)
{
    const std::lock_guard lock(s_shortGuard);
    return s_short.contains(server);
}

namespace {

const QByteArray acceptPacked = "Accept-Encoding: gzip, deflate";

// The thread's client with its open connections; while that one is busy, another.
class Client
{
public:
    Client()
    {
        // While the computer sleeps, routers forget its connections without a word, and the library's own clock for idle ones stands still.
        std::erase_if(spare(), [](const Spare &one) { return WallClock::now() - one.since > std::chrono::minutes(2); });
        if (!spare().empty()) {
            m_client = std::move(spare().back().client);
            spare().pop_back();
        } else {
            m_client = std::make_unique<HttpClient>();
        }
    }
    ~Client()
    {
        // The transfer must end before the client joins the spares, because the body it was given
        // belongs to the caller. Two clients at most wait on a thread; a further one is destroyed
        // with its connections.
        m_client->stop();
        if (spare().size() < 2)
            spare().push_back({std::move(m_client), WallClock::now()});
    }
    HttpClient *operator->() const { return m_client.get(); }

private:
    using WallClock = std::chrono::system_clock;
    struct Spare
    {
        std::unique_ptr<HttpClient> client;
        WallClock::time_point since;
    };
    static std::vector<Spare> &spare()
    {
        // One list for each thread, so it needs no lock.
        thread_local std::vector<Spare> clients;
        return clients;
    }
    std::unique_ptr<HttpClient> m_client;
};

class Fetch
{
public:
    Fetch(const HttpRequest &request, const HttpAuthorities &trusted);
    HttpAnswer run();

private:
    void setUrl(const QString &url);
    void setProxy(const QByteArray &proxy);
    void dropSecrets();
    HttpHead composeHead() const;
    void exchange();
    bool mayGoOn();
    milliseconds patience() const;
    void decide();
    void deliverHead();
    void deliverBody();
    void follow();
    bool findNextLogin();
    HttpAnswer answer();

    const HttpRequest &m_request;
    const HttpAuthorities &m_trusted;
    const std::shared_ptr<CookieJar> m_cookies;
    const milliseconds m_silence;
    // The end of the whole fetch, the beginning of the present silence, and the time when
    // mayGoOn() asks the caller again. m_lastSign is moved on after waits that aren't the server's
    // fault.
    Clock::time_point m_end, m_lastSign, m_nextQuestion;
    Client m_client;
    std::optional<HttpOutcome> m_outcome; // set when this side ends it

    bool m_isForeign;       // gets no log-in of ours
    bool m_isBare = false;  // gets nothing secret at all, for its bad certificate
    QString m_sentBy;       // while a private address mustn't be asked
    bool m_leadsInside = false;
    bool m_exposesForm = false; // a redirect that isn't followed

    QString m_url, m_server, m_target;
    QByteArray m_wireUrl; // without log-in and fragment
    QByteArray m_proxySetting; // with its log-in
    QByteArray m_proxy, m_method, m_sent;
    qsizetype m_begin = 0; // in `m_sent`, of the last request
    // Points into m_request. It becomes null when a redirect turns the form into a plain GET, so
    // it also tells whether a form is still being sent.
    const QByteArray *m_body;
    QList<QByteArray> m_lines;
    std::optional<HttpLogin> m_login, m_proxyLogin;
    int m_redirects = 0;
    QByteArrayList m_issuers; // the addresses that were asked for a certificate

    // These keep AskAgain from going round forever: the last two are set at the first repeat and
    // stay set, and m_hasLongCookies becomes false once the server is in s_short.
    bool m_hasLongCookies = false, m_isPackedAnyway = false, m_wasLate = false;
    enum { Undecided, Deliver, Follow, LogIn, AskAgain } m_plan = Undecided; // for the answer that is arriving
    qsizetype m_delivered = 0;
};

// The request and the authorities are kept by reference and must outlive the Fetch. Without a
// cookie jar of the caller's, one is made for this fetch, so that cookies set by a redirect still
// reach the next page. A timeout of 0 means the default of Connection, a total of 0 no limit.
Fetch::Fetch(const HttpRequest &request, const HttpAuthorities &trusted)
    : m_request(request), m_trusted(trusted), m_cookies(request.cookies ? request.cookies : std::make_shared<CookieJar>()),
      m_silence(request.connection.timeout.count() > 0 ? request.connection.timeout : Connection().timeout),
      m_end(request.total.count() > 0 ? Clock::now() + request.total : Clock::time_point::max()), m_lastSign(Clock::now()),
      m_isForeign(!request.sentBy.isEmpty() && !isSameHost(request.sentBy, request.url)),
      m_sentBy(hostOf(request.sentBy).isEmpty() || hostOf(request.sentBy) == hostOf(request.url) ? QString() : request.sentBy), // a local file has no host
      m_method(request.body ? "POST" : request.onlyHead ? "HEAD" : "GET"), m_body(request.body ? &*request.body : nullptr), m_lines(request.lines)
{
    setUrl(request.url);
}

void Fetch::setUrl(const QString &url)
{
    m_url = canonicalUrl(url);
    if (!isWebUrl(m_url))
        throw Exception(tr("Cannot load %1: only http and https addresses can be loaded").arg(url));
    UrlParts parts = splitUrl(withoutFragment(m_url)).value_or(UrlParts());
    if (parts.host.isEmpty() || parts.port < 0)
        throw Exception(tr("Cannot load %1: its host or port is not valid").arg(url));
    std::optional<HttpLogin> login;
    if (!parts.user.isEmpty())
        login = loginOf(parts.user, parts.password);
    parts.user = parts.password = {};
    m_wireUrl = joinUrl(parts).toLatin1();
    const QString server = serverUrl(QString::fromLatin1(m_wireUrl));
    // On the same server a log-in found earlier is kept through redirects. One in the address
    // replaces it, and a new server begins with its usual one, or with none if it is foreign.
    if (login || server != m_server)
        m_login = login || m_isForeign ? login : usualLogin(false, server);
    // Compared before m_server changes: the next server must show a valid certificate again.
    m_isBare &= server == m_server;
    m_server = server;
}

void Fetch::setProxy(const QByteArray &proxy)
{
    // With the same setting, a log-in that findNextLogin() has found or changed stays in use.
    if (m_proxySetting == proxy)
        return;
    m_proxySetting = m_proxy = proxy;
    m_proxyLogin.reset();
    if (const qsizetype end = proxy.lastIndexOf('@'); end >= 0) {
        const qsizetype scheme = proxy.indexOf("://"), start = scheme < 0 || scheme > end ? 0 : scheme + 3;
        const QString login = QString::fromUtf8(proxy.sliced(start, end - start));
        m_proxyLogin = loginOf(login.section(u':', 0, 0), login.section(u':', 1));
        m_proxy.remove(start, end + 1 - start);
    } else if (!proxy.isEmpty()) {
        m_proxyLogin = usualLogin(true, proxyServer(proxy));
    }
}

void Fetch::dropSecrets()
{
    // Only the caller's own lines go. The log-in in m_login is chosen by setUrl() and held back by
    // exchange() while m_isBare is set.
    m_lines.removeIf([](const QByteArray &line) { return hasName(line, "Authorization") || hasName(line, "Cookie"); });
}

HttpHead Fetch::composeHead() const
{
    // For http such a proxy needs the whole address in the request line. Through SOCKS or a tunnel
    // the server itself reads that line and gets only the path.
    const bool plainProxy = !m_proxy.isEmpty() && !m_proxy.startsWith("socks") && m_wireUrl.startsWith("http:");
    const QString agent = m_request.connection.userAgent;
    HttpHead head;
    // For onSend and the record in m_sent: start() gets method and address separately, and of
    // these lines only those after the first.
    head.lines.append(m_method + ' ' + (plainProxy ? m_wireUrl : m_wireUrl.sliced(m_server.size())) + " HTTP/1.1");
    // A default gives way to the caller's line of the same name, so that no header is sent twice.
    const auto addOwn = [&](const QByteArray &line) {
        const QByteArray name = nameOf(line);
        if (std::none_of(m_lines.begin(), m_lines.end(), [&](const QByteArray &other) { return hasName(other, name); }))
            head.lines.append(line);
    };
    addOwn("Host: " + m_server.sliced(m_server.indexOf(u'/') + 2).toLatin1());
    addOwn("User-Agent: " + (agent.isEmpty() ? userAgent() : agent.simplified()).toUtf8());
    addOwn("Accept: */*");
    if (m_request.decode)
        addOwn(acceptPacked);
    if (m_body)
        addOwn("Content-Type: application/x-www-form-urlencoded");
    head.lines += m_lines;
    return head;
}

void Fetch::exchange()
{
    HttpHead head = composeHead();
    if (m_request.onSend)
        m_request.onSend(head);
    // A break within a line would begin another header or end the head, so nothing is sent. The
    // message has only the name, as the value may be secret.
    for (QByteArray &line : head.lines) {
        if (line.contains('\n') || line.contains('\r') || line.contains('\0'))
            throw Exception(tr("A line of the request has a line break: %1").arg(QString::fromUtf8(nameOf(line))));
        if (hasName(line, "Referer"))
            dropLogin(line);
    }
    const bool part = !head.value("Range").isEmpty(); // of the packed answer it would be useless
    // Only the very line of composeHead() is removed; a different Accept-Encoding from the caller
    // stays.
    if (part)
        head.lines.removeOne(acceptPacked);
    QByteArray cookies = m_isBare ? QByteArray() : m_cookies->header(m_url);
    // True only while the full length is being tried. If the server refuses it, decide() notes the
    // server, and the next try is cut below.
    m_hasLongCookies = cookies.size() > ShortCookies && !wantsShortCookies(m_server);
    if (cookies.size() > ShortCookies && !m_hasLongCookies) // the first ones hold the log-in
        cookies.truncate(std::max<qsizetype>(cookies.lastIndexOf("; ", ShortCookies), 0));
    if (!cookies.isEmpty() && head.value("Cookie").isEmpty())
        head.lines.append("Cookie: " + cookies);
    m_begin = m_sent.size();
    for (const QByteArray &line : std::as_const(head.lines))
        m_sent += masked(line) + "\r\n";
    const std::optional<HttpLogin> login = m_isBare ? std::nullopt : m_login;
    if (login)
        m_sent += "Authorization: ***\r\n";
    // Asked repeatedly during the wait. As it renews m_lastSign first, only the total time or a
    // stop can end the wait, not the silence.
    const auto isOver = [this] { return m_lastSign = Clock::now(), !mayGoOn(); }; // waiting for one's turn doesn't count
    const std::optional<HttpLogin> proxyLogin =
        m_proxyLogin && mayTryProxyLogin(proxyServer(m_proxy), *m_proxyLogin, isOver) ? m_proxyLogin : std::nullopt;
    if (proxyLogin)
        m_sent += "Proxy-Authorization: ***\r\n";
    m_sent += "\r\n";

    m_plan = Undecided;
    m_delivered = 0;
    m_lastSign = Clock::now(); // choosing a proxy, or the silence of the last one, doesn't count
    if (!mayGoOn())
        return;
    // Without keepBody, deliverBody() empties the body as it arrives, so -1, no limit, is passed.
    // While onlyPublic is set, run() looks at isPrivate afterwards.
    m_client->start({.url = m_wireUrl, .method = m_method, .lines = head.lines.mid(1), .body = m_body, .proxy = m_proxy,
        .login = login, .proxyLogin = proxyLogin, .checkCertificate = !m_isBare, .findsIssuer = m_request.findsIssuer, .onlyPublic = !m_sentBy.isEmpty(),
        .decode = m_request.decode && !part, .isPackedAnyway = m_isPackedAnyway, .maxBody = m_request.keepBody ? m_request.maxBody : -1, .timeout = m_silence,
        .localAddress = m_request.localAddress.toLatin1(), .trustedFile = QFile::encodeName(m_trusted.file),
        .trustedFolder = QFile::encodeName(m_trusted.folder)});
    m_lastSign = Clock::now();
    for (;;) {
        // LogIn isn't final: as long as it stands, the head is read again, so that a later one in
        // the same transfer gets a plan of its own.
        if (m_client->headComplete && (m_plan == Undecided || m_plan == LogIn))
            decide();
        if (m_plan == Deliver)
            deliverBody();
        // Comes after the delivery, so that what arrived with the end of the transfer is still
        // passed on.
        if (!m_client->isRunning() || !mayGoOn())
            break;
        // Sleeps no longer than patience(), so that a stop, the silence and the total end are
        // noticed in time. Only a true result ends the silence.
        if (m_client->wait(patience()))
            m_lastSign = Clock::now();
    }
    m_client->stop();
    const int proxyAnswer = m_client->proxyStatus() ? m_client->proxyStatus() : m_client->head.status();
    // Once mayTryProxyLogin() has agreed, the result is reported on each way out. With m_outcome
    // set, run() won't call findNextLogin(), so a 407 is reported here as Unknown.
    if (proxyLogin && (proxyAnswer != 407 || m_outcome)) // of a refusal findNextLogin() tells
        tellProxyAnswer(proxyServer(m_proxy), *proxyLogin, hostOf(m_server),
                        proxyAnswer && proxyAnswer != 407 ? ProxyAnswer::Accepted : ProxyAnswer::Unknown);
}

bool Fetch::mayGoOn()
{
    const Clock::time_point now = Clock::now();
    if (!m_outcome && now >= m_nextQuestion) {
        // The caller is asked at most ten times a second; without a question of the caller's, once
        // a second is enough for s_online. Once set, m_outcome isn't replaced here, so a stop
        // doesn't turn into a timeout.
        m_nextQuestion = now + milliseconds(m_request.stopped ? 100 : 1000);
        if (!s_online || (m_request.stopped && m_request.stopped()))
            m_outcome = HttpOutcome::Stopped;
    }
    if (!m_outcome && (now >= m_end || now - m_lastSign >= m_silence))
        m_outcome = HttpOutcome::TimedOut;
    return !m_outcome;
}

milliseconds Fetch::patience() const
{
    const Clock::time_point next = std::min({m_end, m_lastSign + m_silence, m_nextQuestion});
    // Rounded up, since a wait cut to whole milliseconds would end just before the moment and the
    // loop would turn idly until it came.
    return std::max(std::chrono::ceil<milliseconds>(next - Clock::now()), milliseconds(0));
}

void Fetch::decide()
{
    HttpHead &head = m_client->head;
    if (head.status() / 100 == 2 && AdmitsOnlyBrowsers(head)) // else the test would be taken for the page
        head.lines[0] = "HTTP/1.1 403 " + tr("The site's firewall lets only browsers in").toUtf8();
    // Read after the change above, so that the rest of the decision, onHead and the final answer
    // agree on 403.
    const int status = head.status();
    const auto drop = [this](decltype(m_plan) plan) {
        m_plan = plan;
        m_client->dropBody = true;
    };
    if (status == 401 || (status == 407 && !m_proxy.isEmpty())) {
        // Neither onHead nor onData hears of this answer yet; answer() hands it over if no log-in
        // is found. A 407 without a proxy is an ordinary answer of the server.
        m_plan = LogIn;
        return;
    }
    if (m_hasLongCookies && (status == 400 || status == 431)) {
        const std::lock_guard lock(s_shortGuard);
        s_short += m_server;
        return drop(AskAgain);
    }
    // Before it closes an idle connection, a server may say so, which then stands there as the answer to the next request.
    if ((status == 408 || status == 400) && m_client->isReused() && !std::exchange(m_wasLate, true))
        return drop(AskAgain);
    if (!m_isBare) {
        for (const QByteArray &line : head.lines) {
            // Eleven characters are the name with its colon. Stored before the redirect is
            // followed, so that the next request can already carry the cookie.
            if (hasName(line, "Set-Cookie"))
                m_cookies->set(m_url, QString::fromUtf8(line.sliced(11)));
        }
    }
    const bool moved = (status > 300 && status < 304) || status == 307 || status == 308;
    const QString location = head.location();
    const std::optional<QString> target = resolveUrl(m_url, location);
    const bool mayFollow = moved && !location.isEmpty() && target && m_redirects < m_request.redirects;
    // 307 and 308 would send the form again, here from https to an unencrypted address. The
    // redirect is then delivered as the answer itself, and answer() adds the reason.
    m_exposesForm = mayFollow && m_body && status >= 307 && m_url.startsWith(u"https:") && !canonicalUrl(*target).startsWith(u"https:");
    if (mayFollow && !m_exposesForm) {
        m_target = *target;
        if (m_request.onRedirect && !m_request.onRedirect(m_target))
            m_outcome = HttpOutcome::Stopped;
        // A target such as "mailto:" isn't followed, as setUrl() would throw. The redirect is then
        // delivered like a page.
        if (m_outcome || isWebUrl(canonicalUrl(m_target)))
            return drop(Follow);
    }
    // Storage that keeps its pages packed sends them so to everybody, asked or not.
    const QByteArray packing = head.value("Content-Encoding").toLower();
    if (status == 200 && (packing == "br" || packing == "zstd") && m_request.decode && m_request.maxBody && m_method == "GET" && !m_isPackedAnyway) {
        m_isPackedAnyway = true;
        return drop(AskAgain);
    }
    deliverHead();
}

void Fetch::deliverHead()
{
    m_plan = Deliver;
    if (m_request.onHead && !m_request.onHead(m_client->head))
        m_outcome = HttpOutcome::Stopped;
}

void Fetch::deliverBody()
{
    // Only what has come since the last call. The view points into the client's body, which is
    // therefore emptied only after onData has returned, together with the count.
    const QByteArrayView news = QByteArrayView(m_client->body).sliced(m_delivered);
    m_delivered = m_client->body.size();
    if (m_request.onData && !m_outcome && !news.isEmpty() && !m_request.onData(news))
        m_outcome = HttpOutcome::Stopped;
    if (!m_request.keepBody)
        m_client->body.resize(m_delivered = 0);
}

void Fetch::follow()
{
    const int status = m_client->head.status();
    // After 301, 302 and 303 a form becomes a GET, and the lines that describe its body must go
    // with it. 307 and 308 send it again unchanged.
    if (m_body && status < 304) {
        m_method = "GET";
        m_body = nullptr;
        m_lines.removeIf([](const QByteArray &line) { return hasName(line, "Content-Type") || hasName(line, "Content-Length"); });
    }
    // A date or a missing header reads as 0. With a timeout of 60 seconds, a wish for 5 is
    // granted, while one for 120 is ignored and the target is asked at once.
    const std::chrono::seconds pause(m_client->head.value("Retry-After").toInt());
    const Clock::time_point end = Clock::now() + (pause > m_silence ? std::chrono::seconds(0) : pause);
    while (Clock::now() < end && mayGoOn()) {
        // Waits in pieces no longer than patience(), so that a stop is noticed during the pause as
        // well.
        waitFor({}, std::min(std::chrono::ceil<milliseconds>(end - Clock::now()), patience()), Serve::Calls);
        m_lastSign = Clock::now();
    }
    const QString server = m_server;
    // Must come before setUrl(), which replaces m_url and chooses the log-in by this flag. Once
    // foreign, the fetch stays so, even if a later redirect leads back.
    m_isForeign |= !m_request.sentBy.isEmpty() && !isSameHost(m_target, m_url);
    setUrl(m_target);
    if (m_server != server) {
        // The server that redirects now counts as the sender, so its target is checked for a
        // private address. The caller's Authorization and Cookie lines don't go to another server;
        // a change from http to https counts as one.
        m_sentBy = server;
        dropSecrets();
    }
    ++m_redirects;
}

bool Fetch::findNextLogin()
{
    const HttpHead &head = m_client->head;
    const bool proxy = head.status() != 401; // no status: the proxy refused to open a tunnel
    if (!proxy && m_isBare)
        return false;
    static const QRegularExpression quoted(QStringLiteral("\"[^\"]*\"")),
        offered(QStringLiteral("(?:^|,)\\s*(basic|digest|ntlm)\\b"), QRegularExpression::CaseInsensitiveOption);
    LoginQuestion question{.proxy = proxy, .server = proxy ? proxyServer(m_proxy) : m_server, .since = m_request.connection.since};
    for (const QByteArray &line : head.lines) {
        if (!hasName(line, proxy ? "Proxy-Authenticate" : "WWW-Authenticate"))
            continue;
        const QString challenge = QString::fromUtf8(line.sliced(line.indexOf(':') + 1));
        // Quoted text is removed first, or a realm like "shop, basic goods" would be read as an
        // offer of Basic.
        const QString scheme = offered.match(QString(challenge).remove(quoted)).captured(1).toLower();
        if (scheme.isEmpty() || (scheme == u"basic" && question.scheme == HttpLogin::Digest)) // never in the clear without need
            continue;
        question.scheme = scheme == u"basic" ? HttpLogin::Basic : scheme == u"digest" ? HttpLogin::Digest : HttpLogin::Ntlm;
        const qsizetype realm = challenge.indexOf(u"realm=", 0, Qt::CaseInsensitive);
        // From realm="Shop" the part between the first two quotes is taken: Shop.
        question.realm = realm < 0 ? QString() : challenge.sliced(realm + 6).section(u'"', 1, 1);
    }
    // A reference, so that the changes below reach the member that the next exchange() sends.
    std::optional<HttpLogin> &login = proxy ? m_proxyLogin : m_login;
    // The head names no scheme known here. An empty head, left by a refused tunnel, says nothing
    // about schemes and doesn't count.
    const bool takesNone = !head.lines.isEmpty() && question.scheme == HttpLogin::Any;
    const bool needsOtherScheme = !takesNone && login && login->scheme < question.scheme; // an address's or a setting's was tried as Basic
    if (proxy && login)
        tellProxyAnswer(question.server, *login, hostOf(m_server), takesNone || needsOtherScheme ? ProxyAnswer::Unknown : ProxyAnswer::Refused);
    if (takesNone)
        return false;
    if (needsOtherScheme) {
        // The same name and password get another try with the scheme the server wants, before
        // findLogin() is called.
        login->scheme = question.scheme;
        return true;
    }
    if (!proxy && m_isForeign)
        return false;
    const Clock::time_point start = Clock::now();
    const std::optional<HttpLogin> next = findLogin(question, login, proxy ? m_request.askProxyLogin : m_request.askLogin);
    m_lastSign = Clock::now();
    // Finding a log-in may take a person's time, which isn't charged to the fetch. Adding to the
    // greatest time point would overflow, so "no limit" is left alone.
    if (m_end != Clock::time_point::max())
        m_end += m_lastSign - start;
    if (next)
        login = next;
    return next.has_value();
}

// Proxies of the address one after the other until one connects, then log-ins and redirects.
HttpAnswer Fetch::run()
{
    const auto isOver = [this] {
        m_lastSign = Clock::now(); // the server isn't silent yet
        return !mayGoOn();
    };
    for (bool again = true; again && !m_outcome;) {
        const QList<QByteArray> proxies = proxiesFor(m_url, m_request.connection, isOver, m_request.askProxyLogin);
        for (const QByteArray &proxy : proxies) {
            setProxy(proxy);
            // A proxy would go there for us.
            m_leadsInside = !m_sentBy.isEmpty() && !proxy.isEmpty() && isPrivate(hostOf(m_server), isOver)
                && !isPrivate(hostOf(m_sentBy), isOver);
            if (m_leadsInside)
                return answer();
            exchange();
            // Silence on one proxy is no reason to give up while total time is left.
            const bool silent = m_outcome == HttpOutcome::TimedOut && Clock::now() < m_end;
            if (m_client->connected() || !(silent || m_client->failed()) || &proxy == &proxies.last())
                break;
            // That timeout was this proxy's. Left standing, it would end the next exchange()
            // before it sends anything.
            m_outcome.reset();
        }
        again = false;
        if (m_client->isPrivate || m_client->certificateFailed())
            m_sent.truncate(m_begin);
        if (m_client->isPrivate) {
            // Emptying m_sentBy lifts the limit for the repeat, which therefore can't end here
            // again. If the sender isn't private itself, answer() reports the private address.
            again = isPrivate(hostOf(std::exchange(m_sentBy, {})), isOver); // neighbours may link to each other
            m_leadsInside = !again;
        } else if (m_client->certificateFailed() && loadIssuer(std::exchange(m_client->missingIssuer, {}), m_issuers, m_request.connection, m_url, m_request.stopped)) {
            again = true;
        } else if (m_client->certificateFailed() && !m_request.checkCertificate && !m_isBare && !m_body) {
            // The caller doesn't insist on the certificate, so the page is asked for once more,
            // without cookies, log-in and secret lines. A form is not repeated this way, and
            // m_isBare rules out a second round on this server.
            m_isBare = again = true;
            dropSecrets();
        } else if (m_plan == Follow && !m_outcome) {
            follow();
            again = true;
        } else if (m_plan == AskAgain && !m_outcome) {
            again = true;
        } else if (!m_outcome && (m_plan == LogIn || m_client->proxyStatus() == 407)) {
            again = findNextLogin();
        }
    }
    return answer();
}

// Some firewalls refuse programs with status 200; what a visitor sees remains unknown.
bool isRefusal(const QByteArray &page)
{
    // Both texts of a pair must be found, and in a page below 20,000 bytes, so that a long article
    // that mentions one of them isn't taken for a refusal.
    static constexpr const char *signs[][2] = {{"<title>Request Rejected</title>", "support ID"},  // F5
                                               {"<title>Client Challenge</title>", "/_fs-ch-"},    // Fastly
                                               {"<title>Pardon Our Interruption", "bot"},          // Imperva, and the next
                                               {"_Incapsula_Resource", "Request unsuccessful."},
                                               {"/.within.website/x/", "<script"},                 // Anubis
                                               {"wsidchk", "<form"},                               // Imunify360
                                               {"sucuri_cloudproxy_js", "<script"},
                                               {"/errors/validateCaptcha", "<form"}};              // Amazon's shops
    constexpr int longest = 20'000;
    return page.size() < longest
        && std::ranges::any_of(signs, [&](const auto &sign) { return page.contains(sign[0]) && page.contains(sign[1]); });
}

HttpAnswer Fetch::answer()
{
    if (m_leadsInside && !m_outcome) {
        const QString host = hostOf(m_server);
        const bool isForAll = !isNearby(host); // companies' name servers give their own people inner addresses
        return {.outcome = HttpOutcome::NetworkError, .error = isForAll ? 10049 : 10013,
                .text = isForAll ? tr("In this network %1 has a private address. What its visitors see is unknown").arg(host)
                                 : tr("Visitors cannot open an address in a private network"),
                .url = m_url, .head = {}, .body = {}, .sent = m_sent};
    }
    HttpHead &head = m_client->head;
    const QByteArray start = m_client->body.left(9).toUpper();
    // A page that came without any head gets one, or its status 0 would be reported as a failure
    // below.
    const bool bare = head.lines.isEmpty() && (start.startsWith("<HTML>") || start == "<!DOCTYPE");
    if (bare)
        head.lines = {"HTTP/1.0 200 OK", "Content-Type: text/html"};
    // Comes after the made-up head, so that such a page is judged too. It needs the body, so
    // without keepBody there is nothing to find.
    if (head.status() == 200 && isRefusal(m_client->body))
        head.lines[0] = "HTTP/1.1 999 " + tr("The site's firewall has refused the request").toUtf8();
    // Now hands over what was held back: an answer that asks for a log-in nobody has, or a page
    // without a head, for which decide() made no plan.
    if (!m_outcome && (m_plan == LogIn || (m_plan == Undecided && bare))) {
        deliverHead();
        deliverBody();
    }

    HttpAnswer answer;
    answer.url = m_url;
    answer.status = head.status();
    // The text begins after the second blank: "HTTP/1.1 404 Not Found" gives "Not Found".
    answer.text = QString::fromUtf8(head.lines.value(0)).section(u' ', 2).remove(u'<'); // a message box would take it for HTML
    answer.body = std::move(m_client->body);
    answer.sent = m_sent;
    if (m_isBare && answer.status == 401)
        answer.text += tr(" (no log-in was sent, since the certificate is not valid)");
    if (m_exposesForm)
        answer.text += tr(" (the form was not sent on, since it would go unencrypted)");
    const bool tooLong = m_request.maxBody >= 0 && answer.body.size() > m_request.maxBody;
    if (tooLong)
        answer.body.truncate(m_request.maxBody);
    // Moved only here, because the lines above still read the status and the text through this
    // reference.
    answer.head = std::move(head);

    // Several of these may hold at once and the first one counts. An end from this side goes
    // first, because a transfer that was broken off may look like a failure of the network.
    if (m_outcome == HttpOutcome::TimedOut) {
        m_client->describeFailure(answer, true);
    } else if (m_outcome) {
        answer.outcome = *m_outcome;
    } else if (m_client->limitReached || tooLong) {
        answer.outcome = HttpOutcome::LimitReached;
    } else if (m_client->proxyStatus() == 407) {
        answer.status = 407;
        answer.text = tr("Proxy Authentication Required");
    } else if (m_client->failed() || !answer.status) {
        m_client->describeFailure(answer);
    }
    if (answer.error == 11001) {
        const QString server = m_proxy.isEmpty() ? m_server : proxyServer(m_proxy), host = hostOf(server);
        // A second look-up tells an unknown host from a silent name server, 11002. If it succeeds
        // this time it gives 0, which max() raises to 11001 again.
        answer.error = std::max(lookUpHost(host, std::min(m_silence, milliseconds(5000)), m_request.stopped).error, 11001);
        answer.text = unknownHostText(host);
    }
    return answer;
}

} // namespace

HttpAnswer fetch(const HttpRequest &request)
{
    return fetch(request, {});
}

HttpAnswer fetch(const HttpRequest &request, const HttpAuthorities &trusted)
{
    return Fetch(request, trusted).run();
}

void logTraffic(const QString &name, const QByteArray &bytes)
{
    static const bool wanted = hasSwitch(QStringLiteral("trafflog"));
    if (!wanted)
        return;
    // Either the first or the second group matches and the other stays empty, so one replacement
    // serves both: "password=abc&x=1" becomes "password=***&x=1".
    static const QRegularExpression secrets(
        QStringLiteral("(?im)^((?:proxy-)?authorization:|(?:set-)?cookie:)[^\\r\\n]*"
                       "|(passw(?:or)?d\\w*[\"']?\\s*[=:>]\\s*[\"']?)[^\"'&<\\r\\n]+"));
    const QString folder = programFolder() + QStringLiteral("/DEBUG");
    QDir().mkpath(folder);
    QFile file(folder + u'/' + name + u'.' + QDateTime::currentDateTime().toString(QStringLiteral("yyyy.MM.dd.hh.mm.ss.zzz")));
    // Latin-1 there and back leaves all other bytes as they were, even in packed or binary data.
    if (file.open(QIODevice::Append))
        file.write(QString::fromLatin1(bytes).replace(secrets, QStringLiteral("\\1\\2***")).toLatin1());
}

} // namespace platform
