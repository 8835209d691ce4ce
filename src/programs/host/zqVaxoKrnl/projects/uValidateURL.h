#pragma once
// Which addresses can be a project, and how they are written: lower-case host, no file name, no query, a slash at the end.
#include <QSet>
#include <functional>
#include <optional>

namespace zqVaxoKrnl {

struct TSiteAddress
{
    QString scheme{}, host{}, path{};
    int port = 0;
};

enum TUrlCheck {
    UrlValid = 0,
    UrlLocal = 255,   // valid too: an IP address or "localhost"; its path isn't checked
    WrongScheme = -1, // from here on invalid
    Loopback = -2,
    WrongHost = -3,
    WrongPort = -4,
    WrongPath = -7,
    KnownProject = 240, // only from ValidateSiteURL()
};
constexpr bool isValid(TUrlCheck check) { return check == UrlValid || check == UrlLocal; }
TUrlCheck CheckSiteURL(const QString &address, TSiteAddress &site);

// Lets the user choose between the domain and the folder; none: cancelled.
using UrlChoice = std::function<std::optional<QString>(const QString &domain, const QString &folder)>;
// Without a choice it is the folder. What is cut from the path is cut in the site too.
std::optional<QString> NormalizeSiteURL(TSiteAddress &site, const UrlChoice &choice = {});

// The projects' addresses, in a form in which equal ones are one project: letter case counts in the path only.
using KnownSites = QSet<QString>;
KnownSites ReadKnownSites();
bool IsNewProjectURL(const TSiteAddress &site, const KnownSites &known);

// Puts a valid address into its normal form and adds it to those that are known.
TUrlCheck ValidateSiteURL(QString &address, KnownSites &known);

} // namespace zqVaxoKrnl
