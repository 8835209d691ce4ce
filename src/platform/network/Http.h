#pragma once
// HTTP and HTTPS.
//
//     const HttpAnswer answer = fetch({.url = url, .connection = readConnection(profile), .total = 2min, .maxBody = 4 << 20});
//     if (answer.status != 200)
//         throw Exception(answer.text);
//
// `fetch` runs on any thread and returns when all is over; callbacks run on the caller's thread. It waits like every wait of
// the platform layer: messages and calls are served meanwhile, and a callback or a served event may start another one.
#include "platform/network/Connection.h"
#include "platform/objects/Exception.h"
#include <QByteArray>
#include <QList>
#include <QString>
#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <optional>

namespace platform {

// For any number of threads. A jar belongs to a crawl, a window or a process and dies with it.
class CookieJar
{
public:
    CookieJar();
    ~CookieJar();
    std::atomic<bool> enabled = true; // false: sends and keeps nothing
    void clear();
    void set(const QString &url, const QString &cookie); // "name=value; path=/"
    QString value(const QString &url, const QString &name) const;
    QByteArray header(const QString &url) const; // "a=1; b=2", as it is sent there
    static std::shared_ptr<CookieJar> browser(); // kept on disk; the suite's own browser views start with it

private:
    class Private;
    std::unique_ptr<Private> d;
};

struct HttpHead // lines as they travel, the request or status line first
{
    QList<QByteArray> lines;
    QByteArray value(QByteArrayView name) const; // names ignore case
    void set(const QByteArray &line);            // replaces the lines of that name
    int status() const;
    QString charset() const;
    QString location() const; // where a redirect leads, as it stands there; what isn't ASCII is encoded
};

struct HttpRequest
{
    QString url;
    QList<QByteArray> lines{};        // "Name: value"; replace the library's own of that name; "Name:" leaves it out
    std::optional<QByteArray> body{}; // makes it a POST, of a form unless `lines` says otherwise
    Connection connection{};
    std::shared_ptr<CookieJar> cookies{}; // none: one for this call, since some sites redirect until they get theirs
    std::chrono::milliseconds total{}; // limit of the whole call; 0: none
    qint64 maxBody = -1;               // more ends it with LimitReached; 0: the head is enough
    int redirects = 20;                // 0: the caller follows them
    bool decode = true;                // false: the body as the server sent it
    bool askLogin = true;              // may open the password window
    bool askProxyLogin = askLogin;     // the same for a proxy's
    bool checkCertificate = true;      // false: a page with a bad one is read as well, but without log-in, cookies and forms
    bool findsIssuer = true;           // loads a certificate that the server leaves out between its own and its authority's, as browsers do
    // Who names this address, if not the user: the page that links there. Another host then gets no log-in, and nobody is asked for one.
    QString sentBy{}; // from a public one no way leads into a private network; nor does one by a redirect
    bool keepBody = true;              // false: `onData` alone gets it, and `maxBody` doesn't count
    bool onlyHead = false;             // makes it a HEAD
    QString localAddress{};            // of this computer, from which to connect; empty: any
    std::function<bool()> stopped{};               // true ends the request; asked ten times a second
    std::function<void(HttpHead &)> onSend{};      // before each request of a chain; without log-in and cookies
    std::function<bool(const HttpHead &)> onHead{}; // this and the next two: false ends it
    std::function<bool(QByteArrayView)> onData{};
    std::function<bool(QString &target)> onRedirect{}; // absolute; may be changed
};

enum class HttpOutcome { Answered, LimitReached, Stopped, TimedOut, NetworkError, TlsError };

struct HttpAnswer
{
    HttpOutcome outcome = HttpOutcome::Answered;
    int status = 0;  // 0: no answer came
    int error = 0;   // number of a network or TLS error: 10060 timed out, 10061 refused, 10013 private, 10049 not asked for what the name server says, 11001 unknown host, 1002 certificate…
    QString text;    // that error in words, else the reason phrase
    QString url;     // of the last document
    HttpHead head;   // of the last document, as `body`
    QByteArray body; // what came, whatever the outcome
    QByteArray sent; // request heads of the whole chain; passwords and cookies are asterisks
};

// Whatever server and network do is an answer. Throws only for an address that isn't one of http or https, for a line break in
// `lines`, and what a callback throws.
HttpAnswer fetch(const HttpRequest &request);

// With the switch `trafflog`: appends to DEBUG/<name>.<time>. Passwords and cookies of heads become asterisks.
void logTraffic(const QString &name, const QByteArray &bytes);

} // namespace platform
