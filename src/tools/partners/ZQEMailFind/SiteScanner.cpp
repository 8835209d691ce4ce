/*
 * Finds the e-mail addresses under which the owners of a site can be reached. Start() first asks
 * the lookup hosts, then crawls the site from its home page, and at the end adds guessed mailboxes
 * if that is wanted. The text of each page goes to search(), which takes the addresses out with
 * FindEMails(), rates those of the site's domain and remembers a few of other domains.
 * bestEMails() puts the best rated first and cuts the list to the wished length. Page count, error
 * text and the addresses found so far are members shared by all these steps, so a scanner serves
 * one site and one run.
 */
#include "ZQEMailFind/SiteScanner.h"
#include "JXHtmlLib/JXGetRefs.h"
#include "JXSEJobCmn/KBWork.h"
#include "platform/network/HttpEngine.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/system/Remember.h"
#include "zqScanUtils/PageLinks.h"
#include "zqUTF/uHTMLEntities.h"
#include "zqUtils/CommaText.h"
#include <QFileInfo>
#include <QRegularExpression>
#include <QSet>
#include <QUrl>
#include <deque>

using namespace Qt::StringLiterals;
using zqScanUtils::TFetchedPage;

namespace ZQEMailFind {
namespace {

// After this code loadHomePage() tries no other start and crawl() ends, whereas after other
// failures both can go on.
constexpr int timedOut = 10060;
constexpr auto anyCase = QRegularExpression::CaseInsensitiveOption;
const QString fileTypes = u"png|jpe?g|gif|svg|webp|avif|ico|bmp|tiff?|css|m?js|json|woff2?|ttf|mp[34]|webm|avi|pdf|docx?|xlsx?|gz|exe|dmg"_s;

QUrl withScheme(const QString &site)
{
    // Without a scheme QUrl would take "shop.test" for a path and give an empty host.
    return QUrl(site.contains(u"://") ? site : u"http://"_s + site);
}

QString domainOf(const QString &url)
{
    const QString host = platform::readableHost(withScheme(url).host());
    return host.startsWith(u"www.") && host.size() > 7 ? host.sliced(4) : host;
}

QString section(const QString &text, QStringView start, QStringView end)
{
    // A missing start means from the beginning, a missing end means up to the end of the text. The
    // end is looked for in the whole text, so if it stands before the start, the result is empty.
    const qsizetype marker = text.indexOf(start), from = marker < 0 ? 0 : marker + start.size(), to = text.indexOf(end);
    return to < 0 ? text.sliced(from) : text.sliced(from, std::max<qsizetype>(0, to - from));
}

// Few pages are read, so those come first on which sites tell how to reach them.
bool promisesAddresses(const zqScanUtils::TPageLink &link)
{
    static const QRegularExpression words(
        u"[ck]onta[ckt]|about|impr(int|essum)|legal|mentions|team|support|yhteysti|kapcsolat|ileti[sş]im|επικοινων|контакт|問い合わせ|联系"
        u"|特定商取引|聯[絡繫]|문의|연락|ติดต่อ|li[êe]n.h[ệe]\\b|hubungi|स(ं|म्)पर्क"
        u"|(צור|צרו|יצירת).קשר|אודות|اتصل|تواصل|من نحن|تماس|درباره"_s,
        anyCase | QRegularExpression::UseUnicodePropertiesOption);
    // Only the path counts, not the host; otherwise each link of a site such as "supportshop.test"
    // would be a promising one. path() gives the decoded form, so words in other scripts match
    // too.
    return link.Text.contains(words) || QUrl(link.Url).path().contains(words);
}

// Addresses stand also in links and scripts, where any of their letters may be escaped to hide them.
QString unescaped(const QString &text)
{
    // A run of percent codes is taken as a whole, because a letter may need several bytes:
    // "%C3%A4" is one "ä", while neither byte alone is valid UTF-8.
    static const QRegularExpression escape(uR"((?:%[0-9A-Fa-f]{2})+|\\u([0-9A-Fa-f]{4}))"_s);
    QString result;
    qsizetype done = 0;
    for (const QRegularExpressionMatch &found : escape.globalMatch(text)) {
        result += QStringView(text).sliced(done, found.capturedStart() - done);
        if (found.hasCaptured(1))
            result += QChar(found.capturedView(1).toUShort(nullptr, 16));
        else
            result += QString::fromUtf8(QByteArray::fromPercentEncoding(found.captured().toLatin1()));
        done = found.capturedEnd();
    }
    return result += QStringView(text).sliced(done);
}

QString withReadableHost(const QString &address)
{
    // The address must contain an "@". Addresses and the entries of the exclusion list both pass
    // through here, so they compare equal however the host was written.
    return address.section(u'@', 0, -2) + u'@' + platform::readableHost(address.section(u'@', -1));
}

} // namespace

bool TExcludedAddresses::contains(const QString &address) const
{
    const QString readable = withReadableHost(address.toLower());
    QString domain = readable.section(u'@', -1);
    // Climbs from the host to its parents until an entry fits: "mail.shop.test", then "shop.test".
    // It stops at "test", and a domain that still has a dot afterwards is therefore a hit. Only
    // then does the whole address get compared.
    while (domain.contains(u'.') && !entries.contains(domain)) // a word such as "de" is none
        domain = domain.section(u'.', 1);
    return domain.contains(u'.') || entries.contains(readable);
}

// Each scanner calls this when it is made, so changes to the file count from the next site on. The
// lock keeps scanners in several threads from creating and reading the file at the same time.
TExcludedAddresses ExcludedAddresses()
{
    static std::mutex guard;
    const std::lock_guard lock(guard);
    const QString file = platform::programFile(u"DB/exclude_emails.lst"_s);
    const QByteArray usual = "name@example.com\nyourname@yourdomain.com\n--Rating@Mail.ru\nRating@Mail.ru\n";
    // Asked once, before the file may be written. If it was missing, the entries come from the
    // text in memory, so they don't depend on whether the writing succeeds.
    const bool isThere = QFileInfo::exists(file);
    if (!isThere)
        platform::attempt([&] { platform::writeFile(file, usual); }); // only there for the user to edit
    QString text = QString::fromUtf8(isThere ? platform::readFile(file) : usual).toLower();
    text.removeIf([](QChar c) { return c.category() == QChar::Other_Format; }); // copied from a Hebrew or Arabic letter
    static const QRegularExpression between(uR"([\s,;:|<>"“”„«»•?/()[\]]+)"_s, QRegularExpression::UseUnicodePropertiesOption); // as in exported tables and letters
    // A name without "*" before the "@" marks a single address. Anything else stands for a domain:
    // "*@shop.test" and "*.shop.test" both become "shop.test".
    static const QRegularExpression name(u"^[^@*]+@"_s), around(uR"(^'|\*\.|['.!]+$)"_s);
    TExcludedAddresses excluded;
    for (QString entry : text.split(between, Qt::SkipEmptyParts)) {
        entry.remove(around);
        excluded.entries += entry.contains(name) ? withReadableHost(entry) : domainOf(entry.section(u'@', -1));
    }
    return excluded;
}

TLookupHosts TLookupHosts::Read()
{
    JXSEJobCmn::TJXSEKBWork base;
    return {base.GetVarValue(u"SiteDetailsHost"_s), base.GetVarValue(u"ArinWhoisHost"_s), base.GetVarValue(u"RipeWhoisHost"_s),
            base.GetVarValue(u"ApnicWhoisHost"_s)};
}

// The lookup hosts are read from the base only if a lookup is wanted; lookUp() passes over a
// lookup without a host.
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
    static const QRegularExpression between(uR"(\\[nrt]|\.{2,})"_s), hyphens(u"^-+"_s); // before an address as before an item of a list
    // Narrow columns let an address break beside its signs: "info<wbr>@shop.test".
    static const QRegularExpression breaks(uR"((<wbr\s*/?>|[\x{AD}\x{200B}])(?=[@.]\w)|(?<=@)(?:(?1)|<b>))"_s, anyCase);
    // The order matters: entities are decoded first, since they may stand for percent signs or
    // soft hyphens, then the escapes, and only then can the breaks inside an address be seen and
    // removed.
    const QString text = unescaped(zqUTF::HTMLDecode(page)).remove(breaks).replace(between, u" "_s).replace(u'＠', u'@');
    QStringList addresses;
    for (const QRegularExpressionMatch &found : address.globalMatch(text)) {
        const QString name = found.captured(1).remove(hyphens);
        // The pattern allows dots and hyphens at any place of the name, so the impossible names
        // are sorted out here. Repeated addresses stay in the list; addEMail() drops them.
        if (found.captured(3).contains(topLevel) && !name.isEmpty() && !name.startsWith(u'.') && !name.endsWith(u'.'))
            addresses += name + u'@' + platform::readableHost(QString(found.captured(2) + found.captured(3)));
    }
    return addresses;
}

TMyScanner::TMyScanner(const QString &url, const TZQEMiniMailFindConfig &config, std::stop_token stop)
    : m_config(config), m_stop(stop), m_url(url), m_domain(domainOf(url)), m_excluded(ExcludedAddresses())
{
}

TZQEMailFindSiteRecord TMyScanner::Start()
{
    // Answered lookups count as pages too. With MaxPages at 3 and two of them answered, the crawl
    // reads just the home page.
    lookUp();
    if (m_config.Options.ScanPages && mayGoOn())
        crawl();
    // The rating of 1 is below the 2 and 3 that search() gives, so the guesses stand last and are
    // the first to be cut off by MaxEMails.
    if (m_config.Options.GuessMailboxes && !m_stop.stop_requested()) {
        for (const char *name : {"webmaster@", "admin@", "support@", "sales@", "info@"})
            addEMail(name + m_domain, 1);
    }
    m_result.EMails = zqUtils::CommaText(bestEMails());
    // Addresses count for more than a stop: a scan that was stopped after it had found some is
    // still reported as Found.
    m_result.Status = !m_result.EMails.isEmpty() ? TZQEMailFindSiteStatus::Found
        : m_stop.stop_requested()                ? TZQEMailFindSiteStatus::Stopped
                                                 : TZQEMailFindSiteStatus::Failed;
    if (m_result.Status != TZQEMailFindSiteStatus::Failed) {
        m_result.Error = {};
        return m_result;
    }
    // Without a code the message holds at most a hint noted by crawl(), so it gets a full sentence
    // in front. With a code, the texts collected by addError() stay as they are.
    if (!m_result.Error.Code) {
        if (!m_elsewhere.isEmpty())
            m_result.Error.ErrorMessage += u' ' + tr("Its pages show some at other domains: %1.").arg(m_elsewhere.join(u", "_s));
        m_result.Error.ErrorMessage = (tr("No e-mail address was found for %1.").arg(platform::readableUrl(m_url)) + u' ' + m_result.Error.ErrorMessage.trimmed()).trimmed();
    }
    m_result.Error.ConnectionSettings = connectionSettings()
        + u"\r\rReceived from Internet = %1\rLoad Pages of This Sites = %2"_s.arg(m_result.ReceivedBytes).arg(m_pages);
    return m_result;
}

bool TMyScanner::mayGoOn() const
{
    // A MaxPages of 0 means no limit.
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
    // Codes from 1000 on aren't counted here, so the failed starts that loadHomePage() tries don't
    // use up MaxPages. crawl() counts its own failures itself.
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
        // The host is sent in its ASCII form, so a name with umlauts goes out as "xn--...".
        const TFetchedPage page = load(u"http://"_s + lookup.host + lookup.request + withScheme(m_url).host(QUrl::EncodeUnicode));
        addError(page);
        // The page is cut by the rules of the host that answered, not of the one that was asked.
        // The Arin host has no lookup of its own and is met only this way. A page from a host that
        // isn't known here is ignored.
        const QString host = QUrl(page.FinalUrl).authority(); // a registry may pass the question on to another
        if (host == hosts.SiteDetails)
            search(section(page.Html, u"<div class=\"titleO\">Contact Info", u"<div class=\"titleO\">User Reviews for"), ContactPage);
        else if (host == hosts.Arin)
            search(page.Html, ContactPage);
        else if (host == hosts.Ripe)
            search(section(page.Html, u"%REFERRAL START", u"%%REFERRAL END"), ContactPage);
        else if (host == hosts.Apnic)
            search(section(page.Html, u"", u"Further information"), ContactPage);
    }
}

TFetchedPage TMyScanner::loadHomePage()
{
    const TFetchedPage page = load(withScheme(m_url).toString(QUrl::FullyEncoded));
    // Any answer of a server settles the start, even "not found", and so does an address that was
    // given with its scheme.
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
    // Not static like the other patterns, because it contains the first label of m_domain, "shop"
    // for "shop.example". Requiring that name keeps an "(at)" in other text from counting.
    const QRegularExpression disguised( // by Cloudflare, TYPO3, WordPress, Drupal and Joomla, or as in "info [at] shop.example" and "info at shop dot example"
        uR"(/cdn-cgi/l/email-protection|UnCryptMailto|data-mailto-token|data-enc-email=|class=["']?spamspan|id=["']?cloak|<joomla-hidden-mail|)"
        uR"([\[({]\s*(at|ät|a|@|arobase|arroba|chiocciola)\s*[\])}](\s|&nbsp;|<[^<>]*>)*+%1|\bat\s+%1\s+dot\b)"_s
            .arg(QRegularExpression::escape(m_domain.section(u'.', 0, 0))), anyCase);
    const auto keyOf = [](const QUrl &url) { return url.path(QUrl::FullyEncoded).mid(1) + u'?' + url.query(QUrl::FullyEncoded); };
    TFetchedPage page = loadHomePage();
    addError(page);
    // Ends the crawl before anything is searched, and the reason replaces the text that addError()
    // may have noted.
    if (const QString reason = zqScanUtils::WhyElsewhere(page); !reason.isEmpty()) {
        m_result.Error.ErrorMessage = reason;
        return;
    }
    // The crawl goes on after either message, since some addresses may be there all the same.
    // Start() clears the message if any are found.
    if (JXHtmlLib::IsFilledByScript(page.Html))
        m_result.Error.ErrorMessage = tr("A script fills the site's pages in the visitor's browser, so please look there.");
    else if (const QString question = zqScanUtils::WhatIsAskedFirst(page); !question.isEmpty()) // as a shop that isn't open yet
        m_result.Error.ErrorMessage = question;
    const QString start = page.FinalUrl;
    // After a redirect this can differ from m_domain: links are followed at the domain where the
    // home page ended up, while addresses are still compared with the domain that was asked for.
    m_home = domainOf(start);
    QSet<QString> known{keyOf(QUrl(page.Url))};
    std::deque<QString> promising, others;
    for (Place place = HomePage; page.Code != timedOut;) {
        // A page that redirects to another domain is neither searched nor used for links.
        const bool isOfSite = domainOf(page.FinalUrl) == m_home;
        if (isOfSite) {
            search(page.Html, place);
            if (page.Html.contains(disguised)) {
                m_showsOwn = true;
                m_result.Error.ErrorMessage = tr("The site shows its addresses to people only, so please look there.");
            }
            known += keyOf(QUrl(page.FinalUrl));
        }
        // Finding the links costs more than all else.
        const bool hasEnough = m_config.Options.MaxPages && m_pages + std::ssize(others) >= m_config.Options.MaxPages;
        // With MaxPages at 10, 4 pages read and 6 others waiting, more links from an ordinary page
        // could not be read anyway. The home page and the promising pages are still looked
        // through, since their links may go ahead of those waiting.
        if (isOfSite && (place != OtherPage || !hasEnough)) {
            const auto isOwn = [&](const QString &url) { return domainOf(url) == m_home; };
            for (const zqScanUtils::TPageLink &link : zqScanUtils::FindPageLinks(page.Html, page.FinalUrl, isOwn)) {
                const QUrl url(link.Url);
                if (known.contains(keyOf(url)) || url.path().contains(file))
                    continue;
                // Marked when it enters a queue, not when it is loaded, so a page linked from many
                // others is queued once.
                known += keyOf(url);
                (promisesAddresses(link) ? promising : others).push_back(url.toString(QUrl::RemoveFragment | QUrl::FullyEncoded));
            }
        }
        // Chosen anew for each page, so a promising link found on an ordinary page is the next to
        // be read.
        place = promising.empty() ? OtherPage : ContactPage;
        std::deque<QString> &next = place == ContactPage ? promising : others;
        if (next.empty() || !mayGoOn())
            break;
        page = load(next.front(), start);
        // Only after loading, because load() gets the address as a reference to this entry of the
        // queue.
        next.pop_front();
        if (page.Code >= 1000) { // a dead link hides no address, but a server that fails may
            addError(page);
            // load() didn't count this one. Without it, a server that fails at each link would
            // never bring the crawl to MaxPages.
            ++m_pages;
        } else if (place == ContactPage && platform::MayBeThere(page.Code) && m_result.Error.ErrorMessage.isEmpty()) {
            // Only the first such hint is kept, and it sets no error code, so Start() still puts
            // its own sentence in front.
            m_result.Error.ErrorMessage = tr("This page could not be read: %1 (%2).").arg(platform::readableUrl(page.Url), page.Error);
        }
    }
}

void TMyScanner::search(const QString &text, Place place)
{
    // Who reads these would complain about the letter, or can't do anything with it.
    static const QRegularExpression notForLetters(
        uR"(^((no|do[-_.]?not)[-_.]?reply|newsletter|unsubscribe|postmaster|mailer(-daemon)?@)" // nobody does
        uR"(|datenschutz|data[-_.]?protection|protecci[oó]n[-_.]?(de)?[-_.]?datos|(abuse|privacy|dpo|dsb|dsgvo|gdpr|rgpd|lopd|rodo|iod|avg)\b)"
        uR"(|bewerbung|karriere|career|kariera|re[ck]ru|emploi|empleo|lavor[ao]|curriculum|rezume|vacature|vakans|(jobs?|hr|rh|rrhh|cv|praca)@)"
        uR"(|rechnung|buchhaltung|invoice|billing|accounting|compta|contabil|boekhoud|fa[ck]tur|fattur|buh@)"
        uR"(|retoure|returns?@|widerruf|reklamac)"
        uR"(|(vorname|first-?name|pr[eé]nom|nombre|nome|imi[eę]|voornaam)[-_.])" // "So you reach our staff"
        uR"(|(your[-_.]?(e-?mail|name)|example|username)@))"_s, // of a template
        anyCase);
    static const QRegularExpression forAll(u"^(info|[ck]onta[ck]to?|contato|hello|hallo|hola|bonjour|office|bureau|biuro|mail|post|webmaster)@"_s,
                                           anyCase);
    // Forms show how an address looks, and many sites still have the one of the template that they were made of.
    static const QRegularExpression sample(
        uR"(^(.*\.)?((example|beispiel|exemple|ejemplo|esempio|muster(mann|firma)?)(\.\w+)+)"
        uR"(|(my|your)-?(domain|site|website|company|email)\.\w+|(domain|website|company|email)\.com|domain\.tld)$)"_s, anyCase);
    constexpr auto ofTags = anyCase | QRegularExpression::DotMatchesEverythingOption;
    // A script is matched as a whole and then skipped, so comment marks inside it remove nothing
    // and the addresses in its code are still found.
    static const QRegularExpression unseen(uR"(placeholder\s*=\s*["']?[^"'<>]*|<script\b.*?</script>(*SKIP)(*FAIL)|<!--.*?-->)"_s, ofTags);
    static const QRegularExpression ofAuthors(uR"(<(head|script|style)\b.*?(</\1>|<body\b|\z))"_s, ofTags); // of the site's theme, and of what runs in it
    // Whose site is linked beside his address has designed or hosts this one, unless both have the same name.
    const auto isOtherFirm = [&](const QString &domain) {
        // Names are compared by their first label, so "shop-mail.test" is no other firm for
        // "shop.test". "studio.test" is one as soon as the text also contains "//studio.test".
        const QString name = m_domain.section(u'.', 0, 0), otherName = domain.section(u'.', 0, 0);
        return domain != m_home && !otherName.contains(name) && !name.contains(otherName)
            && (text.contains(u"//"_s + domain, Qt::CaseInsensitive) || text.contains(u"www."_s + domain, Qt::CaseInsensitive));
    };
    const QString shown = QString(text).remove(unseen);
    // With OwnDomainOnly this stays empty, so no address at another domain can become m_owner.
    const QStringList ofOwners = m_config.Options.OwnDomainOnly ? QStringList() : FindEMails(QString(shown).remove(ofAuthors));
    const QSet<QString> mayBeOwners(ofOwners.begin(), ofOwners.end());
    for (const QString &address : FindEMails(shown)) {
        // The dot in the comparisons below keeps "myshop.test" from passing for a part of
        // "shop.test". With OwnDomainOnly just the domain itself counts, without its parents and
        // subdomains.
        const QString domain = address.section(u'@', 1);
        // The blog "blog.shop.test" names "ann@shop.test".
        const bool isOwn = domain == m_domain
            || (!m_config.Options.OwnDomainOnly && (domain.endsWith(u'.' + m_domain) || m_domain.endsWith(u'.' + domain)));
        // Set before the filters: a site that shows only "noreply@" at its own domain does have
        // addresses there, so bestEMails() won't offer one of another domain instead.
        m_showsOwn |= isOwn;
        // The domain that was asked for is exempt from the samples, so a site that really has such
        // a name keeps its addresses.
        if (m_excluded.contains(address) || address.contains(notForLetters) || (domain != m_domain && domain.contains(sample)))
            continue;
        if (isOwn) {
            addEMail(address, address.contains(forAll) ? 3 : 2);
            continue;
        }
        // Five are enough for the message that Start() builds from them.
        if (m_elsewhere.size() < 5 && !m_elsewhere.contains(address, Qt::CaseInsensitive))
            m_elsewhere += address;
        // Only a higher place replaces the owner, so among equal places the first address found
        // stays.
        if (place > m_ownersPlace && mayBeOwners.contains(address) && !isOtherFirm(domain)) {
            m_owner = address;
            m_ownersPlace = place;
        }
    }
}

void TMyScanner::addEMail(const QString &address, int rating)
{
    const auto isIt = [&](const Address &known) { return !known.text.compare(address, Qt::CaseInsensitive); };
    // From 1000 addresses on, only those rated 3 are still taken, so the general mailboxes of such
    // a site aren't lost.
    const bool isTrap = rating < 3 && m_addresses.size() >= 1000; // some pages invent endless addresses for those who collect them
    // An address that is known keeps its first rating: a guessed "info@" doesn't lower the one
    // found on a page. Guesses haven't been through search(), so the exclusion list is asked here
    // again.
    if (!isTrap && !m_excluded.contains(address) && std::ranges::none_of(m_addresses, isIt))
        m_addresses += Address{address, rating};
}

void TMyScanner::addError(const TFetchedPage &page)
{
    if (page.Error.isEmpty())
        return;
    TZQEMailFindErrorRecord &error = m_result.Error;
    // An error on a page with a code below 300 gets -1, as Start() takes 0 for no error. With
    // several errors the texts add up, but the code is that of the last.
    error.Code = page.Code >= 300 ? page.Code : -1;
    if (!error.ErrorMessage.isEmpty())
        error.ErrorMessage += u"\r\n"_s;
    error.ErrorMessage += (page.Code == 404 ? tr("Page not found") : page.Error) + u"  ("_s + page.Url + u')';
}

// The stable sort keeps the order of finding within a rating: "ann@" with 2, "info@" with 3 and
// "bob@" with 2 become "info@", "ann@", "bob@".
QStringList TMyScanner::bestEMails()
{
    // Those that were found first stand where a site tells how to reach it, the others on its pages about data protection, jobs and the like.
    std::ranges::stable_sort(m_addresses, std::greater(), &Address::rating);
    QStringList best;
    for (const Address &address : std::as_const(m_addresses))
        best += address.text;
    // An address at another domain is a last resort, for a site that gave none at its own.
    if (best.isEmpty() && !m_showsOwn && !m_owner.isEmpty())
        best += m_owner;
    // mid() takes a negative length as "all the rest", so a negative MaxEMails is raised to 0 and
    // gives an empty list.
    return best.mid(0, std::max(0, m_config.Options.MaxEMails));
}

QString TMyScanner::connectionSettings() const
{
    const platform::Connection &used = m_config.Fetch.Connection;
    const auto flag = [](bool on) { return on ? u"True"_s : u"False"_s; };
    // An address without an "@" comes back whole, as its only section is also the last.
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
