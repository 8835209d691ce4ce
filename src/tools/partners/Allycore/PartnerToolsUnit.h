#pragma once
// What the tool's workers and windows share: addresses, texts, the host's projects, the log. Any thread.
#include <QDateTime>
#include <QString>

namespace Allycore {

inline const QString PluginName = "Partner";   // in the descriptor
inline const QString ToolCaption = "Partners"; // the source of its messages

// ---- addresses

// The address without its scheme. The host alone is the name under which a site is kept: in lower case and its own script, without "www.",
// with its port if that is a special one; empty when there is none.
QString NormalizeUrl(const QString &url, bool hostOnly);
QString GetUrlWithoutDomain(const QString &url); // at least "/"
QString WithScheme(const QString &url);          // "http://" where it has none
QString CompetitorSite(const QString &pasted);   // "rival.test" for "http://rival.test/index.html#prices"
bool DomainMatches(const QString &domain, const QString &entry); // itself or a subdomain
bool IsIgnoredDomain(const QString &domain);     // on the list of search engines, social networks and the like
bool BlockedByRobotsTxt(const QString &url, const QString &robotsTxt); // for Googlebot or Bingbot; many sites shut out all others

// ---- texts

QString CleanText(const QString &html); // one line without markup
bool KeywordsExistsInStr(const QString &text, const QString &phrase); // all of its words, in any order
QString SiteStatusToText(int status);
QString FormatCount(qint64 count);
QString FormatLongDate(const QDateTime &date); // empty for an invalid one

// ---- the host

bool HostHasProject(int globalId);
QString GetSiteUrl(int globalId); // throws for an unknown project
QString GetProjectDescription(int projectId); // by the tool's id
QString GetDefaultUserAgent();

void LogException(const QString &operation); // in a catch block
void LogWarning(const QString &text, int globalId = -1);
void LogInfo(const QString &text, int globalId = -1);

} // namespace Allycore
