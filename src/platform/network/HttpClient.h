#pragma once
// Inside the platform layer: one exchange after the other over libcurl, with connections that stay open between them.
#include "platform/network/Http.h"
#include "platform/threads/Sync.h"
#include <vector>

struct curl_slist;
struct curl_sockaddr;

namespace platform {

struct HttpLogin
{
    enum Scheme { Basic, Digest, Ntlm, Any }; // Any: as it is asked for, which costs a request more
    Scheme scheme = Basic;
    QByteArray user, password;
    bool operator==(const HttpLogin &) const = default;
};

struct HttpExchange
{
    QByteArray url, method;
    QList<QByteArray> lines;
    const QByteArray *body = nullptr; // has to live until the end
    QByteArray proxy;                 // empty: none
    std::optional<HttpLogin> login, proxyLogin;
    bool checkCertificate = true;
    bool findsIssuer = false;
    bool onlyPublic = false; // asks nothing of a private address; behind a proxy nobody knows
    bool decode = true;
    bool isPackedAnyway = false; // in a way that only the library knows. It takes no wrong name of one, as some servers send
    qint64 maxBody = -1;
    std::chrono::milliseconds timeout{}; // for connecting
    QByteArray localAddress{};
    QByteArray trustedFile{}, trustedFolder{};
};

// A handle of libcurl; nothing older than TLS 1.2. `missingIssuer` gets what completeChains() tells.
void trustSystemCertificates(void *easy, QByteArray *missingIssuer = nullptr);

class HttpClient
{
public:
    HttpClient();
    ~HttpClient();
    HttpClient(const HttpClient &) = delete;
    HttpClient &operator=(const HttpClient &) = delete;

    void start(const HttpExchange &exchange);
    bool isRunning() const { return m_running; }
    bool isReused() const; // the connection was open
    bool wait(std::chrono::milliseconds longest); // serves messages; true: something was sent or received
    void stop();                                  // hangs up

    HttpHead head;
    bool headComplete = false;
    QByteArray body;
    bool dropBody = false; // of an answer that isn't wanted, so that the connection can stay open
    bool limitReached = false;
    QByteArray missingIssuer; // where the certificate lies without which `findsIssuer` couldn't check the server's
    bool isPrivate = false; // the address that `onlyPublic` has kept from being asked

    // After the end.
    bool failed() const { return m_result != 0; }
    bool connected() const;
    bool certificateFailed() const;
    int proxyStatus() const; // a proxy's refusal to open a tunnel
    void describeFailure(HttpAnswer &answer, bool timedOut = false) const; // a name that isn't found is 11001, without text

private:
    void act(int socket, int events);
    void watch(int socket, int events);
    void readHead(QByteArrayView line);
    bool readBody(QByteArrayView bytes);

    int open(const curl_sockaddr &address); // a socket to it, or none where it isn't the host's
    bool mayNotAsk(const QString &number) const;

    void *m_multi, *m_easy; // libcurl's
    int m_falseAddress = 0; // the error that such a one means
    bool m_leadsInside = false;
    curl_slist *m_lines = nullptr;
    char m_errorText[256] = {};
    int m_result = 0;
    bool m_running = false;
    HttpExchange m_exchange;
    std::optional<std::chrono::steady_clock::time_point> m_due;
    std::vector<Descriptor> m_sockets;
    std::unique_ptr<class HttpDecoder> m_decoder;
};

} // namespace platform
