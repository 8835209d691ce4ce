#pragma once
// A profile's way to the network: proxies, browsers whose settings it shares, log-ins.
#include <QString>
#include <QStringList>
#include <chrono>
#include <functional>

namespace platform {

struct Connection
{
    enum ProxyMode { Direct = 1, Manual, Browser, Automatic };
    int proxyMode = Direct;
    QString httpProxy{}, httpsProxy{}, ftpProxy{}, socksProxy{}; // "host:port" or "user:password@host:port"
    QString bypass{};                                            // "*.example.com;<local>"
    bool detect = false, useScript = false;
    QString script{};
    std::chrono::milliseconds timeout = std::chrono::seconds(60); // of silence
    int retries = 3;                                              // for the caller's own loop
    QString userAgent{};                                          // empty: userAgent()
    // Read anew for each thing that the user starts: a log-in that he has declined since then isn't asked for again.
    std::chrono::steady_clock::time_point since = std::chrono::steady_clock::now();
};

Connection readConnection(const QString &profileKey); // registry key of a profile
// "host:port", "socks5://host:port"; empty: direct, or it was stopped. It may have to wait for a proxy script.
QString proxyFor(const QString &url, const Connection &connection, const std::function<bool()> &stopped = {});
QStringList installedBrowsers();
QString mozillaProfile(const QString &folder); // the default profile below it; empty: none
QString userAgent();                           // "Sorvane/<version>"

struct SavedLogin
{
    bool proxy = false;
    QString server{}, realm{}, user{}, password{}, domain{}; // a domain: NTLM
    QString refusal{}; // what the server said to the last one; shown, but not kept
};
QList<SavedLogin> savedLogins();
void saveLogin(const SavedLogin &login);
void removeLogin(const SavedLogin &login);
bool hasLogin(const QString &url); // a saved or typed one, which the server gets when it asks
// Asks the user, on the main thread, with what is known filled in; false: cancelled. Without one a 401 or 407 is the answer.
void setLoginPrompt(std::function<bool(SavedLogin &login, bool &save)> prompt);

} // namespace platform
