#pragma once
// Sends letters one after the other, on the caller's thread, and keeps their history so that nobody gets one twice: a letter is
// recorded before it goes, and taken out again only when it is certain that the server doesn't have it.
#include "Allycore/Letters.h"
#include <chrono>
#include <functional>
#include <stop_token>

namespace Allycore {

struct TLetter
{
    int Account = -1, SiteId = 0;
    QString Domain{}, TemplateName{}, Addresses{};
    TLetterText Text{}; // with its placeholders filled
    bool IsHtml = false;
    std::optional<int> Step{}; // of the cycle: it goes only while the site is in there, and has had so many
    bool IsTrial = false;      // it goes to the user alone: the site has got nothing
};

struct TZQEMailSendConfig
{
    QList<TLetter> Letters{};
    int PerMinute = 0;        // 0: no limit
    bool Interactive = false; // may ask for a password
};

enum TLetterStatus {
    lsWaiting, // also after a stop, and when it is no longer due
    lsSending,
    lsSent,
    lsFailed,
    lsUnconfirmed // it may have arrived, and counts as sent
};

class TZQEMailSend
{
public:
    using TSleep = std::function<bool(std::chrono::milliseconds)>; // waits out a pause as well; false: stopped
    TZQEMailSend(int projectId, std::stop_token stop, TSleep sleep) : m_project(projectId), m_stop(stop), m_sleep(std::move(sleep)) {}

    std::function<void(int letter, TLetterStatus status, const QString &error)> OnProgress;

    // Returns when all have had their turn, or after a stop. The rate holds for all that goes by an account. A failure of the database throws, and
    // so do a refused log-in, as the other letters would only have the account locked, and a server that isn't reached, as each would take a minute.
    void Start(const TZQEMailSendConfig &config);

private:
    TLetterStatus deliver(const TLetter &letter, bool interactive, QString &error) const; // throws when the server takes no log-in, or isn't reached

    const int m_project;
    const std::stop_token m_stop;
    const TSleep m_sleep;
};

} // namespace Allycore
