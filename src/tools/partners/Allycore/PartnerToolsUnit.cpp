/*
 * Brings addresses and texts into the forms in which the tool compares, keeps and shows them, and
 * gives access to the host's projects, user agent and log. Addresses pass through WithScheme
 * before they are parsed, so those typed without a scheme work too. NormalizeUrl reduces an
 * address to the name of its site, and DomainMatches compares such names with the list of ignored
 * domains. The host functions start from hostProject, whose null result each of them treats in its
 * own way.
 */
#include "Allycore/PartnerToolsUnit.h"
#include "Allycore/PartnerDBKernelUnit.h"
#include "Graderobots/RobotsRules.h"
#include "JXSEPars/PlainText.h"
#include "core/Coreinst.h"
#include "core/Sites.h"
#include "framework/contracts/Hubcfg.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "zqBase/Knowledge.h"
#include "zqScanUtils/UrlParse.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqwtool/Uwordtool.h"
#include <QRegularExpression>

using namespace zqScanUtils;

namespace Allycore {

// ---- addresses

static qsizetype schemeLength(const QString &url)
{
    // The slashes are required, so "shop.test:8080" counts as having no scheme; the length is then
    // 0.
    static const QRegularExpression scheme("^[a-zA-Z][a-zA-Z0-9+.-]*://");
    return scheme.match(url).capturedLength();
}

QString WithScheme(const QString &url)
{
    return schemeLength(url) ? url : "http://" + url;
}

QString NormalizeUrl(const QString &url, bool hostOnly)
{
    if (!hostOnly)
        return url.mid(schemeLength(url));
    TUrlParse parts;
    if (!UrlParse(parts, WithScheme(url.trimmed()), uoHost | uoScheme | uoDropWww | uoCheckPort))
        return {};
    // Either port counts as usual whatever the scheme, so http and https addresses of a host share
    // one name.
    const bool usualPort = parts.Port.isEmpty() || parts.Port == "80" || parts.Port == "443";
    // The longest host that ValidateURL accepts, 243 characters, and ":65535" make exactly 249.
    return (usualPort ? parts.Host : parts.Host + ':' + parts.Port).left(249);
}

QString GetUrlWithoutDomain(const QString &url)
{
    return GetSiteUrlAfterDomain(WithScheme(url));
}

// The fragment is cut first, so that a start page such as "index.html" stands at the end when
// WithoutStartPage gets the address.
QString CompetitorSite(const QString &pasted)
{
    return WithoutStartPage(RemoveHttpSlash(WithoutSource(pasted.section('#', 0, 0).trimmed())));
}

// The character before the entry has to be a dot: "maps.google.com" matches "google.com",
// "notgoogle.com" doesn't. Equal lengths are tested first, as there is no such character then.
bool DomainMatches(const QString &domain, const QString &entry)
{
    return domain.endsWith(entry, Qt::CaseInsensitive) && (domain.size() == entry.size() || domain[domain.size() - entry.size() - 1] == '.');
}

// Without the file the built-in names apply; a file that can't be opened gives a warning and an
// empty list, so nothing is ignored.
static QStringList readIgnoredDomains()
{
    QFile file(platform::programFile("DB/AllyscoutIgnoredDomains.lst"));
    if (!file.exists()) {
        return {"google.com", "bing.com", "yahoo.com", "duckduckgo.com", "yandex.com", "baidu.com", "facebook.com", "instagram.com", "x.com",
            "twitter.com", "linkedin.com", "pinterest.com", "reddit.com", "tiktok.com", "youtube.com", "wikipedia.org", "amazon.com", "ebay.com"};
    }
    if (!file.open(QIODevice::ReadOnly)) {
        LogWarning(tr("Cannot read %1: %2").arg(file.fileName(), file.errorString()));
        return {};
    }
    QByteArray bytes = file.readAll();
    // A zlib head is a multiple of 31 when read as a 16-bit number, such as 0x789C = 31 * 996.
    // Plain text that starts with "x.com" gives 0x782E, which leaves 14, and is read as it is.
    if (bytes.size() > 2 && bytes[0] == 0x78 && (0x7800 + uchar(bytes[1])) % 31 == 0) { // the head of a zlib stream
        // qUncompress expects the size in four bytes, highest first, before the stream; these say
        // 65536. If inflating fails, the bytes are taken as text.
        if (const QByteArray inflated = qUncompress(QByteArray("\0\1\0\0", 4) + bytes); !inflated.isEmpty())
            bytes = inflated;
    }
    return QTextStream(bytes).readAll().simplified().split(' ', Qt::SkipEmptyParts);
}

bool IsIgnoredDomain(const QString &domain)
{
    // The list has no ports, while a site's name may have one.
    const QString host = domain.section(':', 0, 0);
    return std::ranges::any_of(zqBase::Knowledge<readIgnoredDomains>(), [&](const QString &entry) { return DomainMatches(host, entry); });
}

bool BlockedByRobotsTxt(const QString &url, const QString &robotsTxt)
{
    const Graderobots::TRobotsRules rules(robotsTxt.toUtf8());
    const QString address = WithScheme(url);
    return !rules.Allows(address, u"Googlebot") || !rules.Allows(address, u"Bingbot");
}

// ---- texts

QString CleanText(const QString &html)
{
    QString text = JXSEPars::RemoveHtmlFmt(html, true);
    // simplified() handles white space only; other control characters would stay in the text.
    std::ranges::replace_if(text, [](QChar letter) { return letter < u' '; }, u' ');
    return text.simplified();
}

// Text and phrase are prepared and folded alike, so that their words can be compared. A phrase
// without words is found in every text.
bool KeywordsExistsInStr(const QString &text, const QString &phrase)
{
    const QString wanted = zqwtool::Folded(zqwtool::PrepareText(phrase));
    const QStringList words = zqwtool::GetWordList(zqwtool::WithPartedPhrase(zqwtool::Folded(zqwtool::PrepareText(text)), wanted));
    return std::ranges::all_of(zqwtool::GetWordList(wanted), [&](const QString &word) {
        // indexOf with a pattern matches whole list entries, so beyond what Prefixes allows the
        // word has to be complete. Escaping makes signs such as "+" count literally.
        return words.indexOf(QRegularExpression(zqwtool::Prefixes + QRegularExpression::escape(word))) >= 0;
    });
}

QString SiteStatusToText(int status)
{
    // The order has to follow TSiteStatus. Any other number, such as the -1 of GetSiteStatus,
    // gives an empty text.
    return QStringList{tr("Not reviewed"), tr("Personal correspondence"), tr("Automatic correspondence"), tr("Trash"), tr("Partner"),
        tr("Postponed")}.value(status);
}

QString FormatCount(qint64 count)
{
    return QLocale().toString(count);
}

QString FormatLongDate(const QDateTime &date)
{
    return QLocale().toString(date.date(), QLocale::LongFormat);
}

// ---- the host

static Ref<core::ISiteGeneric> hostProject(int globalId)
{
    const auto sites = core::SiteManager();
    return sites && globalId ? sites->ById(globalId) : nullptr;
}

bool HostHasProject(int globalId)
{
    return hostProject(globalId) != nullptr;
}

// Id 0 stands for no project and gives an empty text; any other id that the host doesn't know
// throws.
QString GetSiteUrl(int globalId)
{
    const auto project = hostProject(globalId);
    if (!project && globalId)
        throw Exception(tr("No ISiteGeneric interface for project with id=%1").arg(globalId));
    return project ? project->GetUrl() : QString();
}

QString GetProjectDescription(int projectId)
{
    const auto project = hostProject(GetProjectGlobalId(projectId));
    return project ? project->GetDescription() : QString();
}

QString GetDefaultUserAgent()
{
    const QString chosen = Hubcfg::UserConnection().userAgent;
    return chosen.isEmpty() ? platform::userAgent() : chosen;
}

void LogException(const QString &operation)
{
    zqVaxoUtils::MessageToMeX(ToolCaption, -1, tr("Exception in %1: %2").arg(operation, platform::currentExceptionText()), core::LogError);
}

void LogWarning(const QString &text, int globalId)
{
    zqVaxoUtils::MessageToMeX(ToolCaption, globalId, text, core::LogWarning);
}

void LogInfo(const QString &text, int globalId)
{
    zqVaxoUtils::MessageToMeX(ToolCaption, globalId, text, core::LogInformation | core::HidesByItself);
}

} // namespace Allycore
