#pragma once
// What the user is asked when tracking or monitoring is set up. None: the user has cancelled.
#include <QString>
#include <functional>
#include <optional>

namespace zqVaxoKrnl {

struct TTypedMaster
{
    QString password;
    bool remember = true;
};
std::optional<TTypedMaster> AskMasterPassword(const std::function<void()> &forgotten); // without that, no link offers to mail it

std::optional<QString> ShowGuestPrompt(); // the master password; also none when reading the reports is enough
std::optional<bool> AskMonitoring(const QString &siteUrl, bool mayEnd);

} // namespace zqVaxoKrnl
