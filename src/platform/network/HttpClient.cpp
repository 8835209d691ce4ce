/*
 * Runs one HTTP exchange at a time on libcurl's multi interface, with the platform's own wait loop
 * in place of the library's. start() fills an easy handle and sets it going. From then on the
 * library says through callbacks which sockets and what deadline it needs, wait() waits for these,
 * and act() reports back what happened. Head lines and body bytes arrive inside act(), through
 * readHead() and readBody(). When the transfer ends, act() keeps the result and calls stop(), but
 * the easy handle lives on until the next start(), so that proxyStatus() and describeFailure() can
 * still question it. Redirects aren't followed here.
 */
#include "platform/network/HttpClient.h"
#include "platform/network/Curl.h"
#include "platform/network/HostLookup.h"
#include "platform/network/HttpDecoder.h"
#include "platform/network/HttpEngine.h"
#include "platform/network/Issuers.h"
#include "platform/objects/Text.h"
#include <cerrno>
#include <cstring>
#include <netdb.h>
#include <openssl/ssl.h>
#include <poll.h>

namespace platform {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

// Totals of the whole process, shared by the clients of all threads; stop() adds to them.
static std::atomic<int> s_connects, s_failedConnects;

int GetCountSocketConnectGood()
{
    return s_connects;
}

int GetCountSocketConnectFail()
{
    return s_failedConnects;
}

// The system's certificates, each read when it is wanted, once for all threads. Left alone the library reads all of them
// for every connection, which takes 30 ms.
static CURLcode useSystemCertificates(CURL *, void *context, void *missingIssuer)
{
    // Built by the first caller, while other threads wait, and kept until the process ends.
    static X509_STORE *const certificates = [] {
        X509_STORE *store = X509_STORE_new();
        X509_STORE_set_default_paths(store);
        // Trusted certificates are preferred to those the server sends, and a chain may end at a
        // trusted intermediate one without reaching a self-signed root.
        X509_STORE_set_flags(store, X509_V_FLAG_TRUSTED_FIRST | X509_V_FLAG_PARTIAL_CHAIN);
        return store;
    }();
    // "set1" takes a reference of its own. A call that hands over ownership would let the first
    // context to be freed take the shared store with it.
    SSL_CTX_set1_cert_store(static_cast<SSL_CTX *>(context), certificates);
    if (missingIssuer)
        completeChains(static_cast<SSL_CTX *>(context), *static_cast<QByteArray *>(missingIssuer));
    return CURLE_OK;
}

// The handle keeps only the pointer `missingIssuer`, so the array must outlive its transfers. The
// two null paths keep the library from loading a bundle of its own before the callback puts the
// shared store in.
void trustSystemCertificates(void *easy, QByteArray *missingIssuer)
{
    curl_easy_setopt(easy, CURLOPT_SSLVERSION, long(CURL_SSLVERSION_TLSv1_2));
    curl_easy_setopt(easy, CURLOPT_CAINFO, nullptr);
    curl_easy_setopt(easy, CURLOPT_CAPATH, nullptr);
    curl_easy_setopt(easy, CURLOPT_SSL_CTX_DATA, missingIssuer);
    curl_easy_setopt(easy, CURLOPT_SSL_CTX_FUNCTION, useSystemCertificates);
}

// What is set here holds for every exchange, since start() duplicates the handle with its options.
// The callbacks hold `this`, so the object must stay where it is.
HttpClient::HttpClient()
{
    static const CURLcode ready = curl_global_init(CURL_GLOBAL_DEFAULT);
    m_multi = curl_multi_init();
    m_easy = curl_easy_init();
    if (ready != CURLE_OK || !m_multi || !m_easy)
        throw Exception(tr("The network library doesn't start"));

    curl_multi_setopt(m_multi, CURLMOPT_SOCKETDATA, this);
    // CURL_POLL_REMOVE matches neither line and gives 0, which makes watch() forget the socket.
    // The plus sign turns the lambda into a plain function pointer, as a variadic call needs.
    curl_multi_setopt(m_multi, CURLMOPT_SOCKETFUNCTION, +[](CURL *, curl_socket_t socket, int what, void *self, void *) {
        const int in = what == CURL_POLL_IN || what == CURL_POLL_INOUT ? POLLIN : 0;
        const int out = what == CURL_POLL_OUT || what == CURL_POLL_INOUT ? POLLOUT : 0;
        static_cast<HttpClient *>(self)->watch(socket, in | out);
        return 0;
    });
    curl_multi_setopt(m_multi, CURLMOPT_TIMERDATA, this);
    // Only notes the deadline, and wait() acts on it later, because the library must not be
    // entered again from its own callback. -1 means that no timer is wanted, 0 that it is due at
    // once.
    curl_multi_setopt(m_multi, CURLMOPT_TIMERFUNCTION, +[](CURLM *, long time, void *self) {
        std::optional<Clock::time_point> &due = static_cast<HttpClient *>(self)->m_due;
        due.reset();
        if (time >= 0)
            due = Clock::now() + milliseconds(time);
        return 0;
    });

    curl_easy_setopt(m_easy, CURLOPT_HEADERDATA, this);
    curl_easy_setopt(m_easy, CURLOPT_HEADERFUNCTION, +[](char *bytes, size_t, size_t size, void *self) {
        static_cast<HttpClient *>(self)->readHead({bytes, qsizetype(size)});
        return size;
    });
    curl_easy_setopt(m_easy, CURLOPT_WRITEDATA, this);
    // Any count other than `size` makes the library break off the transfer; that is how a false
    // from readBody() ends it.
    curl_easy_setopt(m_easy, CURLOPT_WRITEFUNCTION, +[](char *bytes, size_t, size_t size, void *self) {
        return static_cast<HttpClient *>(self)->readBody({bytes, qsizetype(size)}) ? size : size_t(0);
    });
    curl_easy_setopt(m_easy, CURLOPT_PREREQDATA, this);
    // Called when the connection stands and before the request goes out. open() sees new sockets
    // only, so without this a reused connection would escape the check.
    curl_easy_setopt(m_easy, CURLOPT_PREREQFUNCTION, +[](void *self, char *address, char *, int, int) {
        HttpClient &client = *static_cast<HttpClient *>(self);
        client.isPrivate = client.mayNotAsk(QString::fromLatin1(address)); // over a connection that was open
        return client.isPrivate ? CURL_PREREQFUNC_ABORT : CURL_PREREQFUNC_OK;
    });
    curl_easy_setopt(m_easy, CURLOPT_OPENSOCKETDATA, this);
    curl_easy_setopt(m_easy, CURLOPT_OPENSOCKETFUNCTION, +[](void *self, curlsocktype, curl_sockaddr *address) -> curl_socket_t {
        return static_cast<HttpClient *>(self)->open(*address);
    });
    curl_easy_setopt(m_easy, CURLOPT_NOPROXY, ""); // the environment's is for who wants the desktop's settings
    curl_easy_setopt(m_easy, CURLOPT_ERRORBUFFER, m_errorText);
    // Without this the library may use signals for its time limits, which doesn't go with several
    // threads.
    curl_easy_setopt(m_easy, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(m_easy, CURLOPT_QUICK_EXIT, 1L); // a stop doesn't wait for the name server
    curl_easy_setopt(m_easy, CURLOPT_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(m_easy, CURLOPT_HTTP_VERSION, long(CURL_HTTP_VERSION_1_1));
    // Accepts an answer without a status line as a bare body.
    curl_easy_setopt(m_easy, CURLOPT_HTTP09_ALLOWED, 1L);
    curl_easy_setopt(m_easy, CURLOPT_PATH_AS_IS, 1L);
    // Otherwise the proxy's answer to CONNECT would reach readHead() as if it were the server's.
    // proxyStatus() asks for its code instead.
    curl_easy_setopt(m_easy, CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
    curl_easy_setopt(m_easy, CURLOPT_BUFFERSIZE, 65536L);
}

// The order matters: the easy handle has to leave the multi handle before either is destroyed, and
// the list of lines must last as long as the handle that points to it.
HttpClient::~HttpClient()
{
    stop();
    curl_easy_cleanup(m_easy);
    curl_multi_cleanup(m_multi);
    curl_slist_free_all(m_lines);
}

// Without a login the options are set to null, since the duplicated handle would otherwise carry
// on the last exchange's. `schemes` is indexed by HttpLogin's scheme, so the two must keep the
// same order; with the last entry the library picks from what the server offers.
static void setLogin(CURL *easy, const std::optional<HttpLogin> &login, CURLoption user, CURLoption password, CURLoption scheme)
{
    // Kerberos has no password: once it was offered, the library would try nothing else.
    constexpr long schemes[] = {CURLAUTH_BASIC, CURLAUTH_DIGEST, CURLAUTH_NTLM, CURLAUTH_BASIC | CURLAUTH_DIGEST | CURLAUTH_NTLM};
    curl_easy_setopt(easy, user, login ? login->user.constData() : nullptr);
    curl_easy_setopt(easy, password, login ? login->password.constData() : nullptr);
    curl_easy_setopt(easy, scheme, schemes[login ? login->scheme : HttpLogin::Basic]);
}

// May be called while an exchange runs, which is then stopped. Open connections belong to m_multi
// and not to the easy handle, so they can be reused although the handle is replaced each time.
void HttpClient::start(const HttpExchange &exchange)
{
    stop();
    m_exchange = exchange;
    head.lines.clear();
    body = {};
    headComplete = dropBody = limitReached = isPrivate = false;
    missingIssuer.clear();
    m_falseAddress = 0;
    m_leadsInside = false;
    m_decoder.reset();
    m_result = 0;
    m_errorText[0] = 0;

    // Where an answer's head begins with a blank, the library goes on writing in the last one's, which it has freed (7.88, that of Debian 12). A new
    // handle knows none. It has no nonce for Digest either, and asks for it at each page.
    curl_easy_cleanup(std::exchange(m_easy, curl_easy_duphandle(m_easy)));
    curl_easy_setopt(m_easy, CURLOPT_URL, m_exchange.url.constData());
    // Undoes the method that the duplicated handle brought from the last exchange; POST and NOBODY
    // then build on it.
    curl_easy_setopt(m_easy, CURLOPT_HTTPGET, 1L);
    if (m_exchange.body) {
        curl_easy_setopt(m_easy, CURLOPT_POST, 1L);
        // The library doesn't copy the body. It reads from m_exchange, which therefore mustn't
        // change before the transfer ends. The explicit size lets the body contain zero bytes.
        curl_easy_setopt(m_easy, CURLOPT_POSTFIELDS, m_exchange.body->constData());
        curl_easy_setopt(m_easy, CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(m_exchange.body->size()));
    }
    // Where an open connection turns out to be closed, the library sends all again; nobody knows whether the form had arrived.
    curl_easy_setopt(m_easy, CURLOPT_FRESH_CONNECT, m_exchange.body ? 1L : 0L);
    curl_easy_setopt(m_easy, CURLOPT_NOBODY, m_exchange.method == "HEAD" ? 1L : 0L);
    // Replaces just the word in the request line. Whether a body is sent or awaited follows from
    // the options above, so a HEAD needs NOBODY too.
    curl_easy_setopt(m_easy, CURLOPT_CUSTOMREQUEST, m_exchange.method.constData());
    curl_slist_free_all(m_lines);
    // A name without a value removes the library's own line; otherwise it could announce a larger
    // form with "Expect: 100-continue" and wait for the server's consent.
    m_lines = curl_slist_append(nullptr, "Expect:");
    for (const QByteArray &line : std::as_const(m_exchange.lines))
        m_lines = curl_slist_append(m_lines, line.constData());
    curl_easy_setopt(m_easy, CURLOPT_HTTPHEADER, m_lines);
    // Without a proxy this is an empty text and not a null pointer, which also rules out a proxy
    // from the environment.
    curl_easy_setopt(m_easy, CURLOPT_PROXY, m_exchange.proxy.constData());
    // With "host!" the text is taken for an address or host name, never for the name of a network
    // interface.
    curl_easy_setopt(m_easy, CURLOPT_INTERFACE, exchange.localAddress.isEmpty() ? nullptr : QByteArray("host!" + exchange.localAddress).constData());
    curl_easy_setopt(m_easy, CURLOPT_ACCEPT_ENCODING, m_exchange.isPackedAnyway ? "" : nullptr); // its own line of that name isn't sent
    setLogin(m_easy, m_exchange.login, CURLOPT_USERNAME, CURLOPT_PASSWORD, CURLOPT_HTTPAUTH);
    setLogin(m_easy, m_exchange.proxyLogin, CURLOPT_PROXYUSERNAME, CURLOPT_PROXYPASSWORD, CURLOPT_PROXYAUTH);
    // Also clears the file and folder that an earlier exchange may have set. The next lines then
    // replace its callback by one that looks at m_exchange, so they must come after it.
    trustSystemCertificates(m_easy);
    curl_easy_setopt(m_easy, CURLOPT_SSL_CTX_DATA, this);
    curl_easy_setopt(m_easy, CURLOPT_SSL_CTX_FUNCTION, +[](CURL *easy, void *context, void *self) {
        HttpClient &client = *static_cast<HttpClient *>(self);
        if (!client.m_exchange.checkCertificate)
            SSL_CTX_set_options(static_cast<SSL_CTX *>(context), SSL_OP_LEGACY_SERVER_CONNECT);
        return useSystemCertificates(easy, context, client.m_exchange.checkCertificate && client.m_exchange.findsIssuer ? &client.missingIssuer : nullptr);
    });
    // The caller's own authorities replace the system's instead of adding to them: the callback
    // goes, and with it the completing of chains.
    if (!exchange.trustedFile.isEmpty() || !exchange.trustedFolder.isEmpty()) {
        curl_easy_setopt(m_easy, CURLOPT_SSL_CTX_FUNCTION, nullptr);
        curl_easy_setopt(m_easy, CURLOPT_CAINFO, exchange.trustedFile.isEmpty() ? nullptr : exchange.trustedFile.constData());
        curl_easy_setopt(m_easy, CURLOPT_CAPATH, exchange.trustedFolder.isEmpty() ? nullptr : exchange.trustedFolder.constData());
    }
    curl_easy_setopt(m_easy, CURLOPT_SSL_VERIFYPEER, m_exchange.checkCertificate ? 1L : 0L);
    curl_easy_setopt(m_easy, CURLOPT_SSL_VERIFYHOST, m_exchange.checkCertificate ? 2L : 0L);
    curl_easy_setopt(m_easy, CURLOPT_CONNECTTIMEOUT_MS, long(m_exchange.timeout.count()));

    // Must precede act(): the transfer may end within that first call, and stop() does nothing
    // unless this is set.
    m_running = true;
    curl_multi_add_handle(m_multi, m_easy);
    // Gets the library going; it has no socket yet for which wait() could wait.
    act(CURL_SOCKET_TIMEOUT, 0);
}

// Does its work once per start(), so it may be called at any time. A reused connection adds 0 to
// the good ones, and a failure counts as one, however many addresses were tried.
void HttpClient::stop()
{
    if (!std::exchange(m_running, false))
        return;
    curl_multi_remove_handle(m_multi, m_easy);
    long connects = 0;
    curl_easy_getinfo(m_easy, CURLINFO_NUM_CONNECTS, &connects);
    if (connected())
        s_connects += int(connects);
    else if (failed())
        ++s_failedConnects;
}

// With a proxy the address at hand is the proxy's and tells nothing about the target, so the rule
// doesn't apply.
bool HttpClient::mayNotAsk(const QString &number) const
{
    return m_exchange.onlyPublic && m_exchange.proxy.isEmpty() && !isPublicAddress(number);
}

// Name servers lie: filters of advertisements give 0.0.0.0 for what they block, some providers their own page for hosts that don't exist.
int HttpClient::open(const curl_sockaddr &address)
{
    char number[NI_MAXHOST] = "";
    getnameinfo(&address.addr, address.addrlen, number, sizeof number, nullptr, 0, NI_NUMERICHOST);
    const bool isNone = qstrcmp(number, "0.0.0.0") == 0 || qstrcmp(number, "::") == 0;
    const bool isTyped = m_exchange.url.contains(number); // "http://0.0.0.0:8000/" is this computer
    // Set anew for each address tried, so the last one decides, while m_leadsInside below
    // remembers any of them. An address that the user typed, or any behind a proxy setting, is
    // never called false.
    m_falseAddress = isTyped || !m_exchange.proxy.isEmpty() ? 0 : isNone ? 10049 : leadsNowhere(QString::fromLatin1(number)) ? 11001 : 0;
    m_leadsInside |= !m_falseAddress && mayNotAsk(QString::fromLatin1(number));
    // A bad socket rejects only this address; the library goes on to the host's next one, if there
    // is any.
    return m_falseAddress || mayNotAsk(QString::fromLatin1(number)) ? CURL_SOCKET_BAD : socket(address.family, address.socktype | SOCK_CLOEXEC, address.protocol);
}

void HttpClient::watch(int socket, int events)
{
    std::erase_if(m_sockets, [&](const Descriptor &known) { return known.descriptor() == socket; });
    if (events)
        m_sockets.push_back(Descriptor(socket, events));
}

void HttpClient::act(int socket, int events)
{
    int running = 0, left = 0;
    curl_multi_socket_action(m_multi, socket, events, &running);
    while (CURLMsg *message = curl_multi_info_read(m_multi, &left)) {
        if (message->msg == CURLMSG_DONE) {
            // Copied before stop(), because removing the handle makes `message` invalid. For the
            // same reason the loop is left right after it.
            m_result = message->data.result;
            // An inner address matters only if no other address of the host led to a connection.
            isPrivate |= m_leadsInside && !connected();
            // Without a length only the packing tells that something is missing.
            if (m_result == CURLE_OK && m_decoder && m_decoder->isCutOff() && head.value("Content-Length").isEmpty() && head.value("Transfer-Encoding").isEmpty())
                m_result = CURLE_PARTIAL_FILE;
            stop();
            return;
        }
    }
}

// Returns true if a socket was ready; false after a timer, the end of `longest` or a waiting
// message.
bool HttpClient::wait(milliseconds longest)
{
    const auto untilDue = [&] {
        // Rounded up, so that a timer due in 0.4 ms gives a wait of 1 ms and not a busy loop of
        // zero waits. One that is overdue gives 0.
        return m_due ? std::clamp(std::chrono::ceil<milliseconds>(*m_due - Clock::now()), milliseconds(0), longest) : longest;
    };
    // Collected anew at each call, since watch() moves the elements of m_sockets. Both lists have
    // the same order, so `ready` is an index into either.
    std::vector<Waitable *> sockets;
    for (Descriptor &socket : m_sockets)
        sockets.push_back(&socket);
    int ready = waitFor(sockets, untilDue());
    if (ready == MessageWaits) // for the thread itself, who will take it after this
        ready = waitFor(sockets, std::min(untilDue(), milliseconds(100)), Serve::Calls);
    if (ready >= 0) {
        const int events = m_sockets[ready].pollEvents();
        // If both directions are ready, 0 leaves it to the library to find out what the socket can
        // do.
        act(m_sockets[ready].descriptor(), events == POLLIN ? CURL_CSELECT_IN : events == POLLOUT ? CURL_CSELECT_OUT : 0);
    } else if (m_due && *m_due <= Clock::now()) {
        // Before act(), which may set a new deadline through the timer callback; a reset
        // afterwards would lose it.
        m_due.reset();
        act(CURL_SOCKET_TIMEOUT, 0);
    }
    return ready >= 0;
}

// Gets one line per call, and an empty one ends a head. After a 401 and its body, for example, the
// "HTTP/" line of the following 200 throws both away, so that `head` and `body` describe the last
// answer.
void HttpClient::readHead(QByteArrayView line)
{
    while (line.endsWith('\n') || line.endsWith('\r'))
        line.chop(1);
    if (headComplete && !line.startsWith("HTTP/")) // behind the body, perhaps without end
        return;
    if (headComplete) { // what came before was a step of a log-in
        head.lines.clear();
        body.clear();
        headComplete = false;
        m_decoder.reset();
    }
    if (!line.isEmpty()) {
        head.lines.append(line.toByteArray());
        return;
    }
    if (head.status() / 100 == 1) { // "100 Continue", "103 Early Hints"
        head.lines.clear();
        return;
    }
    headComplete = true;
    const QByteArray encoding = head.value("Content-Encoding").toLower();
    // Unpacks here only if the library doesn't do it already. Otherwise Content-Length is a mere
    // hint for the reservation, capped at 1 MiB so that a huge false number costs no memory.
    if (m_exchange.decode && !m_exchange.isPackedAnyway && HttpDecoder::knows(encoding))
        m_decoder = std::make_unique<HttpDecoder>(encoding);
    else
        body.reserve(std::clamp<qint64>(head.value("Content-Length").toLongLong(), 0, 1 << 20));
}

// False ends the transfer. With maxBody 0 and status 200 the first byte exceeds the limit: the
// body is cut back to nothing and limitReached is set.
bool HttpClient::readBody(QByteArrayView bytes)
{
    constexpr qint64 smallBody = 65536;
    const int status = head.status();
    const bool mayBeDropped = status / 100 == 3 || status == 401 || status == 407;
    // Half of the largest number stands for "no limit", so that `limit + 1` below can't overflow.
    qint64 limit = m_exchange.maxBody < 0 ? std::numeric_limits<qint64>::max() / 2 : m_exchange.maxBody;
    // Breaking off a body costs the connection. Bodies of redirects and log-in requests may
    // therefore run to 64 KiB even if maxBody is less, so that the next request can use the same
    // connection.
    limit = dropBody ? smallBody : mayBeDropped ? std::max(limit, smallBody) : limit;
    // Takes one byte more than allowed, to tell a full body from one that is too long: with a
    // limit of 10, 10 bytes pass, and an 11th is cut off and reported.
    if (!m_decoder)
        body.append(bytes.first(std::min<qint64>(bytes.size(), limit + 1 - body.size())));
    else if (!m_decoder->append(bytes, body, limit))
        return false;
    if (body.size() <= limit)
        return true;
    body.truncate(limit);
    limitReached = true;
    return false;
}

// Also true if no connection came about at all, so it means something only together with
// connected().
bool HttpClient::isReused() const
{
    long connects = 0;
    curl_easy_getinfo(m_easy, CURLINFO_NUM_CONNECTS, &connects);
    return connects == 0;
}

bool HttpClient::connected() const
{
    long port = 0;
    curl_easy_getinfo(m_easy, CURLINFO_PRIMARY_PORT, &port);
    return port != 0;
}

// The refusal of an old server has no result code of its own and is known only by OpenSSL's words.
// start() permits such servers when checkCertificate is false.
bool HttpClient::certificateFailed() const
{
    // Browsers open old servers as well, to which somebody on the way could speak first, in the visitor's name.
    return m_result == CURLE_PEER_FAILED_VERIFICATION || QByteArrayView(m_errorText).contains("unsafe legacy renegotiation");
}

// Gives 0 if no proxy was asked for a tunnel or a SOCKS proxy failed for a reason other than the
// log-in.
int HttpClient::proxyStatus() const
{
    long status = 0;
    if (m_result == CURLE_PROXY) { // SOCKS: its wish for a log-in is met like any proxy's
        curl_easy_getinfo(m_easy, CURLINFO_PROXY_ERROR, &status);
        return status == CURLPX_NO_AUTH || status == CURLPX_USER_REJECTED ? 407 : 0;
    }
    curl_easy_getinfo(m_easy, CURLINFO_HTTP_CONNECTCODE, &status);
    return int(status);
}

// Translates the failure into the numbers that HttpAnswer::error documents. A refused connection,
// for example, gives ECONNREFUSED, hence 10061 and "can't connect: Connection refused (Error
// #10061)". `timedOut` is the caller's own limit and overrides m_result.
void HttpClient::describeFailure(HttpAnswer &answer, bool timedOut) const
{
    static const struct { int system, number; } numbers[] = {
        {EADDRNOTAVAIL, 10049}, {ENETDOWN, 10050}, {ENETUNREACH, 10051}, {ECONNABORTED, 10053}, {ECONNRESET, 10054}, {EPIPE, 10054},
        {ETIMEDOUT, 10060}, {ECONNREFUSED, 10061}, {EHOSTDOWN, 10064}, {EHOSTUNREACH, 10065},
    };
    answer.outcome = HttpOutcome::NetworkError;
    if (m_falseAddress && !connected()) {
        answer.error = m_falseAddress;
        answer.text = tr("A filter in this network, or on this computer, blocks the site");
        return;
    }
    long system = 0;
    switch (timedOut ? CURLE_OPERATION_TIMEDOUT : m_result) {
    case CURLE_PEER_FAILED_VERIFICATION:
        answer.outcome = HttpOutcome::TlsError;
        answer.error = 1002;
        answer.text = tr("SSL certificate verification error") + QStringLiteral(": ") + transferError(CURLcode(m_result), m_errorText);
        return;
    case CURLE_SSL_CONNECT_ERROR:
    case CURLE_SSL_CIPHER:
    case CURLE_SSL_CACERT_BADFILE:
    case CURLE_SSL_ENGINE_INITFAILED:
        answer.outcome = HttpOutcome::TlsError;
        answer.error = 1003;
        answer.text = tr("SSL handshake failed") + QStringLiteral(": ") + QString::fromUtf8(m_errorText);
        return;
    case CURLE_OPERATION_TIMEDOUT:
        answer.outcome = HttpOutcome::TimedOut;
        system = ETIMEDOUT;
        break;
    case CURLE_COULDNT_CONNECT:
        curl_easy_getinfo(m_easy, CURLINFO_OS_ERRNO, &system);
        break;
    case CURLE_INTERFACE_FAILED:
        system = EADDRNOTAVAIL;
        break;
    case CURLE_RECV_ERROR:
    case CURLE_SEND_ERROR:
        // Below 300 the proxy agreed or there was none, so the connection itself broke.
        if (proxyStatus() < 300) {
            system = ECONNRESET;
            break;
        }
        [[fallthrough]]; // the proxy has refused the way to the server
    case CURLE_PROXY:
        answer.error = 10061;
        answer.text = tr("can't connect:") + u' ' + QString::fromUtf8(m_errorText);
        return;
    case CURLE_WEIRD_SERVER_REPLY:
        answer.error = 10053;
        answer.text = tr("The server breaks the rules of HTTP") + QStringLiteral(": ") + QString::fromUtf8(m_errorText);
        return;
    case CURLE_URL_MALFORMAT:
    case CURLE_COULDNT_RESOLVE_HOST:
    case CURLE_COULDNT_RESOLVE_PROXY:
        // Leaves answer.text as the caller passed it.
        answer.error = 11001;
        return;
    default:
        // Takes in, among others, the CURLE_PARTIAL_FILE that act() sets for a packed body that
        // was cut off; it becomes 10053.
        system = ECONNABORTED;
    }
    const auto entry = std::find_if(std::begin(numbers), std::end(numbers), [&](const auto &e) { return e.system == system; });
    answer.error = entry == std::end(numbers) ? 10061 : entry->number;
    answer.text = QStringLiteral("%1 (Error #%2)").arg(QString::fromLocal8Bit(std::strerror(int(system)))).arg(answer.error);
    if (!connected())
        answer.text = tr("can't connect:") + u' ' + answer.text;
}

} // namespace platform
