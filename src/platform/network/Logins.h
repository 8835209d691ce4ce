#pragma once
// Which log-in answers a server that asks for one.
#include "platform/network/Connection.h"
#include "platform/network/HttpClient.h"

namespace platform {

struct LoginQuestion
{
    bool proxy = false;
    QString server{}, realm{}, refusal{};
    HttpLogin::Scheme scheme = HttpLogin::Any; // the one that was asked for
    std::chrono::steady_clock::time_point since = std::chrono::steady_clock::now(); // as in Connection
};

std::optional<HttpLogin> usualLogin(bool proxy, const QString &server); // as this server asked for it before
// A saved or typed one, or the user's answer; none: cancelled, or nobody can be asked. `refused` was sent last.
std::optional<HttpLogin> findLogin(const LoginQuestion &question, const std::optional<HttpLogin> &refused, bool mayAsk);

// A password that a proxy refuses again and again, since it was changed there, could lock the user's account. So one request at a time tries it
// until it is accepted, and after three refusals it rests for an hour, or until somebody types it. Some proxies also refuse single sites in
// this way: that doesn't count while others are let through.
enum class ProxyAnswer { Accepted, Refused, Unknown };
// True: its answer has to be told.
bool mayTryProxyLogin(const QString &proxy, const HttpLogin &login, const std::function<bool()> &stopped,
                      std::chrono::milliseconds patience = std::chrono::seconds(5));
void tellProxyAnswer(const QString &proxy, const HttpLogin &login, const QString &host, ProxyAnswer answer);

} // namespace platform
