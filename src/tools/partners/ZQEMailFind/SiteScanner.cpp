#include "ZQEMailFind/SiteScanner.h"
#include "JXHtmlLib/JXGetRefs.h"
#include "JXSEJobCmn/KBWork.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/system/Remember.h"
#include "zqScanUtils/PageLinks.h"
#include "zqUTF/uHTMLEntities.h"
#include "zqUtils/CommaText.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QFileInfo>
#include <QRegularExpression>
#include <QSet>
#include <QUrl>
#include <deque>

using namespace Qt::StringLiterals;
using zqScanUtils::TFetchedPage;

namespace ZQEMailFind {
namespace {

constexpr int timedOut = 10060;
constexpr auto anyCase = QRegularExpression::CaseInsensitiveOption;
const QString fileTypes = u"png|jpe?g|gif|svg|webp|avif|ico|bmp|tiff?|css|m?js|json|woff2?|ttf|mp[34]|webm|avi|pdf|docx?|xlsx?|gz|exe|dmg"_s;

QUrl withScheme(const QString &site)
{
    return QUrl(site.contains(u"://") ? site : u"http://"_s + site);
}

QString domainOf(const QString &url)
{
    const QString host = platform::readableHost(withScheme(url).host());
    return host.startsWith(u"www.") && host.size() > 7 ? host.sliced(4) : host;
}

QString section(const QString &text, QStringView start, QStringView end)
{
    const qsizetype marker = text.indexOf(start), from = marker < 0 ? 0 : marker + start.size(), to = text.indexOf(end);
    return to < 0 ? text.sliced(from) : text.sliced(from, std::max<qsizetype>(0, to - from));
}

// Few pages are read, so those come first on which sites tell how to reach them.
bool promisesAddresses(const zqScanUtils::TPageLink &link)
{
    static const QRegularExpression words(u"[ck]onta[ckt]|about|impr(int|essum)|legal|mentions|team|support|контакт|問い合わせ|联系"_s,
                                          anyCase | QRegularExpression::UseUnicodePropertiesOption);
    return link.Text.contains(words) || QUrl(link.Url).path().contains(words);
}

} // namespace

QSet<QString> ExcludedAddresses()
{
    static std::mutex guard;
    const std::lock_guard lock(guard);
    const QString file = platform::programFile(u"DB/exclude_emails.lst"_s);
    const QByteArray usual = "name@example.com\nyourname@yourdomain.com\n--Rating@Mail.ru\nRating@Mail.ru\n";
    const bool isThere = QFileInfo::exists(file);
    if (!isThere)
        platform::attempt([&] { platform::writeFile(file, usual); }); // only there for the user to edit
    const QStringList addresses = zqVaxoUtils::SplitEMails(QString::fromUtf8(isThere ? platform::readFile(file) : usual).toLower());
    return {addresses.begin(), addresses.end()};
}

TLookupHosts TLookupHosts::Read()
{
    JXSEJobCmn::TJXSEKBWork base;
    return {base.GetVarValue(u"SiteDetailsHost"_s), base.GetVarValue(u"ArinWhoisHost"_s), base.GetVarValue(u"RipeWhoisHost"_s),
            base.GetVarValue(u"ApnicWhoisHost"_s)};
}

TZQEMiniMailFindConfig::TZQEMiniMailFindConfig(const TZQEMailFindConfig &config)
    : Options(config), Fetch(zqScanUtils::UserFetchSettings()), Hosts(config.UseSiteDetails || config.UseWhois ? TLookupHosts::Read() : TLookupHosts())
{
    Fetch.AskLogin = config.AuthenticationUI;
}

QStringList FindEMails(const QString &page)
{
    // Never a piece of a longer name, which would be somebody else's address, nor the user of a web address.
    static const QRegularExpression address(
        uR"((?<![\w.+/\p{Latin}-])((?:[\w.+-]|(?<=\w)'(?=\w)){1,64}+)@((?:[\w\p{Latin}-]{1,63}+\.){1,8})([\w-]++)(?!\p{Latin}))"_s);
    static const QRegularExpression topLevel(QRegularExpression::anchoredPattern(u"(?!(?:%1)$)(?:[a-z]{2,}|xn--.+)"_s.arg(fileTypes)), anyCase);
    static const QRegularExpression escape(uR"(%[0-9A-Fa-f]{2}|\\u[0-9A-Fa-f]{4}|\\[nrt]|\.{2,})"_s);
    const QString text = zqUTF::HTMLDecode(page).replace(u"%40"_s, u"@"_s).replace(u"%2B"_s, u"+"_s, Qt::CaseInsensitive).replace(escape, u" "_s);
    QStringList addresses;
    for (const QRegularExpressionMatch &found : address.globalMatch(text)) {
        const QString name = found.captured(1);
        if (found.captured(3).contains(topLevel) && !name.startsWith(u'.') && !name.endsWith(u'.'))
            addresses += name + u'@' + platform::readableHost(QString(found.captured(2) + found.captured(3)));
    }
    return addresses;
}

TMyScanner::TMyScanner(const QString &url, const TZQEMiniMailFindConfig &config, std::stop_token stop)
    : m_config(config), m_stop(stop), m_url(url), m_domain(domainOf(url))
{
}

TZQEMailFindSiteRecord TMyScanner::Start()
{
    lookUp();
    if (m_config.Options.ScanPages && mayGoOn())
        crawl();
    if (m_config.Options.GuessMailboxes && !m_stop.stop_requested()) {
        for (const char *name : {"webmaster@", "admin@", "support@", "sales@", "info@"})
            addEMail(name + m_domain, 1);
    }
    m_result.EMails = zqUtils::CommaText(normalizeEMails());
    m_result.Status = !m_result.EMails.isEmpty() ? TZQEMailFindSiteStatus::Found
        : m_stop.stop_requested()                ? TZQEMailFindSiteStatus::Stopped
                                                 : TZQEMailFindSiteStatus::Failed;
    if (m_result.Status != TZQEMailFindSiteStatus::Failed) {
        m_result.Error = {};
        return m_result;
    }
    if (!m_result.Error.Code) {
        if (!m_elsewhere.isEmpty())
            m_result.Error.ErrorMessage += u' ' + tr("Its pages show some at other domains: %1.").arg(m_elsewhere.mid(0, 5).join(u", "_s));
        m_result.Error.ErrorMessage = (tr("No e-mail address was found for %1.").arg(m_url) + u' ' + m_result.Error.ErrorMessage.trimmed()).trimmed();
    }
    m_result.Error.ConnectionSettings = connectionSettings()
        + u"\r\rReceived from Internet = %1\rLoad Pages of This Sites = %2"_s.arg(m_result.ReceivedBytes).arg(m_pages);
    return m_result;
}

bool TMyScanner::mayGoOn() const
{
    return !m_stop.stop_requested() && (!m_config.Options.MaxPages || m_pages < m_config.Options.MaxPages);
}

TFetchedPage TMyScanner::load(const QString &url, const QString &sentBy)
{
    TFetchedPage loaded;
    zqScanUtils::FetchPages(QList<zqScanUtils::TPageRequest>{{.Url = url, .SentBy = sentBy}}, m_config.Fetch, m_stop, [&](const TFetchedPage &page) {
        loaded = page;
        return nullptr;
    });
    m_result.ReceivedBytes += loaded.Html.toUtf8().size();
    m_pages += loaded.Code < 1000;
    return loaded;
}

void TMyScanner::lookUp()
{
    const TLookupHosts &hosts = m_config.Hosts;
    const struct
    {
        bool wanted;
        QString host, request;
    } lookups[] = {{m_config.Options.UseSiteDetails, hosts.SiteDetails, u"/data/details/?url="_s},
                   {m_config.Options.UseWhois, hosts.Ripe, u"/fcgi-bin/whois?form_type=simple&full_query_string=&searchtext="_s},
                   {m_config.Options.UseWhois, hosts.Apnic, u"/apnic-bin/whois.pl?whois=Go&searchtext="_s}};
    for (const auto &lookup : lookups) {
        if (!lookup.wanted || lookup.host.isEmpty() || !mayGoOn())
            continue;
        const TFetchedPage page = load(u"http://"_s + lookup.host + lookup.request + withScheme(m_url).host(QUrl::EncodeUnicode));
        addError(page);
        const QString host = QUrl(page.FinalUrl).authority(); // a registry may pass the question on to another
        if (host == hosts.SiteDetails)
            search(section(page.Html, u"<div class=\"titleO\">Contact Info", u"<div class=\"titleO\">User Reviews for"));
        else if (host == hosts.Arin)
            search(page.Html);
        else if (host == hosts.Ripe)
            search(section(page.Html, u"%REFERRAL START", u"%%REFERRAL END"));
        else if (host == hosts.Apnic)
            search(section(page.Html, u"", u"Further information"));
    }
}

TFetchedPage TMyScanner::loadHomePage()
{
    const TFetchedPage page = load(withScheme(m_url).toString(QUrl::FullyEncoded));
    if (page.Code < 1000 || page.Code == timedOut || m_url.contains(u"://"))
        return page;
    // A domain doesn't tell how its site is reached.
    for (const QString &start : {u"https://"_s, u"http://www."_s, u"https://www."_s}) {
        if (const TFetchedPage other = load(QUrl(start + m_url).toString(QUrl::FullyEncoded)); other.Error.isEmpty())
            return other;
    }
    return page;
}

void TMyScanner::crawl()
{
    static const QRegularExpression file(uR"(\.(%1|zip)$)"_s.arg(fileTypes), anyCase);
    const QRegularExpression disguised( // as in "info [at] shop.example"
        uR"([\[({]\s*at\s*[\])}](\s|&nbsp;|<[^<>]*>)*+)"_s + QRegularExpression::escape(m_domain.section(u'.', 0, 0)), anyCase);
    const auto keyOf = [](const QUrl &url) { return url.path(QUrl::FullyEncoded).mid(1) + u'?' + url.query(QUrl::FullyEncoded); };
    TFetchedPage page = loadHomePage();
    addError(page);
    if (const QString reason = zqScanUtils::WhyElsewhere(page); !reason.isEmpty()) {
        m_result.Error.ErrorMessage = reason;
        return;
    }
    if (JXHtmlLib::IsFilledByScript(page.Html))
        m_result.Error.ErrorMessage = tr("A script fills the site's pages in the visitor's browser, so please look there.");
    const QString start = page.FinalUrl, home = domainOf(start); // the site may have moved
    QSet<QString> known{keyOf(QUrl(page.Url))};
    std::deque<QString> promising, others;
    for (bool isPromising = true; page.Code != timedOut;) {
        const bool isOfSite = domainOf(page.FinalUrl) == home;
        if (isOfSite) {
            search(page.Html);
            if (page.Html.contains(u"/cdn-cgi/l/email-protection") || page.Html.contains(disguised))
                m_result.Error.ErrorMessage = tr("The site shows its addresses to people only, so please look there.");
            known += keyOf(QUrl(page.FinalUrl));
        }
        // Finding the links costs more than all else.
        const bool hasEnough = m_config.Options.MaxPages && m_pages + std::ssize(others) >= m_config.Options.MaxPages;
        if (isOfSite && (isPromising || !hasEnough)) {
            const auto isOwn = [&](const QString &url) { return domainOf(url) == home; };
            for (const zqScanUtils::TPageLink &link : zqScanUtils::FindPageLinks(page.Html, page.FinalUrl, isOwn)) {
                const QUrl url(link.Url);
                if (known.contains(keyOf(url)) || url.path().contains(file))
                    continue;
                known += keyOf(url);
                (promisesAddresses(link) ? promising : others).push_back(url.toString(QUrl::RemoveFragment | QUrl::FullyEncoded));
            }
        }
        isPromising = !promising.empty();
        std::deque<QString> &next = isPromising ? promising : others;
        if (next.empty() || !mayGoOn())
            break;
        page = load(next.front(), start);
        next.pop_front();
        if (page.Code >= 1000) { // a dead link hides no address, but a server that fails may
            addError(page);
            ++m_pages;
        }
    }
}

void TMyScanner::search(const QString &text)
{
    // Nobody reads the first ones; the others are there for complaints, and their reader would have one about the letter, or for applications,
    // bills and returned goods.
    static const QRegularExpression notForLetters(uR"(^((no|do[-_.]?not)[-_.]?reply|datenschutz|data[-_.]?protection|unsubscribe|bewerbung|karriere|career|)"
                                                  uR"(recruit|rechnung|buchhaltung|invoice|billing|accounting|retoure|(jobs?|hr|returns?)@|)"
                                                  uR"((abuse|privacy|dpo|dsb|dsgvo|gdpr|rgpd)\b))"_s, anyCase);
    static const QRegularExpression forAll(u"^(info|kontakt|contact|hello|hallo|office|mail|webmaster)@"_s, anyCase);
    // Forms show how an address looks, and many sites still have the one of the template that they were made of.
    static const QRegularExpression sample(uR"((^|\.)((example|beispiel|exemple|ejemplo|esempio|muster(mann|firma)?)(\.\w+)+)"
                                           uR"(|(my|your)-?(domain|site|website|company|email)\.\w+|domain\.com)$)"_s, anyCase);
    static const QRegularExpression placeholder(uR"(placeholder\s*=\s*["']?[^"'<>]*)"_s, anyCase);
    for (const QString &address : FindEMails(QString(text).remove(placeholder))) {
        const QString domain = address.section(u'@', 1);
        if (address.contains(notForLetters) || (domain != m_domain && domain.contains(sample)))
            continue;
        // The blog "blog.shop.test" names "ann@shop.test".
        if (domain == m_domain || (!m_config.Options.OwnDomainOnly && (domain.endsWith(u'.' + m_domain) || m_domain.endsWith(u'.' + domain))))
            addEMail(address, address.contains(forAll) ? 3 : 2);
        else if (!m_elsewhere.contains(address, Qt::CaseInsensitive))
            m_elsewhere += address;
    }
}

void TMyScanner::addEMail(const QString &address, int rating)
{
    if (!m_addresses.contains(address.toLower()))
        m_addresses.insert(address.toLower(), {address, rating});
}

void TMyScanner::addError(const TFetchedPage &page)
{
    if (page.Error.isEmpty())
        return;
    TZQEMailFindErrorRecord &error = m_result.Error;
    error.Code = page.Code >= 300 ? page.Code : -1;
    if (!error.ErrorMessage.isEmpty())
        error.ErrorMessage += u"\r\n"_s;
    error.ErrorMessage += (page.Code == 404 ? tr("Page not found") : page.Error) + u"  ("_s + page.Url + u')';
}

QStringList TMyScanner::normalizeEMails() const
{
    const QSet<QString> excluded = ExcludedAddresses();
    QList<std::pair<int, QString>> rated;
    for (const auto &[key, address] : m_addresses.asKeyValueRange()) {
        if (!excluded.contains(key))
            rated.emplaceBack(address.rating, key);
    }
    std::ranges::sort(rated, std::greater());
    QStringList best;
    const int most = std::max(0, m_config.Options.MaxEMails);
    for (const auto &[rating, key] : rated.mid(0, most))
        best += m_addresses[key].text;
    if (best.isEmpty() && !m_config.Options.OwnDomainOnly) { // else they are its web designer's, or an authority's
        best = m_elsewhere;
        best.removeIf([&](const QString &address) { return excluded.contains(address.toLower()); });
        best = best.mid(0, most);
    }
    return best;
}

QString TMyScanner::connectionSettings() const
{
    const platform::Connection &used = m_config.Fetch.Connection;
    const auto flag = [](bool on) { return on ? u"True"_s : u"False"_s; };
    const auto proxy = [](const QString &address) { return address.section(u'@', -1); }; // without its password
    const std::pair<const char *, QString> lines[] = {
        {"Proxy Mode", QString::number(used.proxyMode)}, {"Proxy AutoDetect Enabled", flag(used.detect)},
        {"Proxy AutoScript Enabled", flag(used.useScript)}, {"Proxy AutoScript", QUrl(used.script).toString(QUrl::RemoveUserInfo)},
        {"HTTP UserAgent", used.userAgent.isEmpty() ? platform::userAgent() : used.userAgent}, {"HTTP Proxy", proxy(used.httpProxy)},
        {"HTTPS Proxy", proxy(used.httpsProxy)}, {"FTP Proxy", proxy(used.ftpProxy)}, {"SOCKS Proxy", proxy(used.socksProxy)},
        {"Proxy Exclude", used.bypass}, {"TimeOut", QString::number(used.timeout.count() / 1000)}, {"Retries", QString::number(used.retries)}};
    QString text;
    for (const auto &[name, value] : lines)
        text += name + u" = "_s + value + u"\r\n"_s;
    return text;
}

} // namespace ZQEMailFind
