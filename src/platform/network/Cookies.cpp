#include "platform/network/Http.h"
#include "platform/network/Urls.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include <QHash>
#include <mutex>

namespace platform {

namespace {

struct Cookie
{
    QString name, value, domain, path;
    QDateTime expires; // invalid: with the session
    bool subdomains = false, secure = false;

    bool isExpired() const { return expires.isValid() && expires <= QDateTime::currentDateTimeUtc(); }
};

struct Page
{
    QString host, path;
    bool secure;

    explicit Page(const QString &url)
    {
        const UrlParts parts = splitUrl(url).value_or(UrlParts());
        host = parts.host.toString().toLower();
        path = parts.path.isEmpty() ? QStringLiteral("/") : parts.path.toString();
        secure = parts.scheme.compare(u"https", Qt::CaseInsensitive) == 0;
    }
    bool gets(const Cookie &cookie) const
    {
        const bool below = path.startsWith(cookie.path)
            && (cookie.path.endsWith(u'/') || path.size() == cookie.path.size() || path[cookie.path.size()] == u'/');
        return below && (cookie.subdomains || cookie.domain == host) && (secure || !cookie.secure) && !cookie.isExpired();
    }
};

std::optional<Cookie> readCookie(const Page &page, const QString &line, const QDateTime &received)
{
    const QStringList fields = line.split(u';');
    const qsizetype equals = fields[0].indexOf(u'=');
    Cookie cookie{fields[0].first(std::max<qsizetype>(equals, 0)).trimmed(), fields[0].sliced(equals + 1).trimmed(), page.host,
                  page.path.first(std::max<qsizetype>(page.path.lastIndexOf(u'/'), 1)), {}};
    bool hasAge = false;
    for (const QString &field : fields.sliced(1)) {
        const QString name = field.section(u'=', 0, 0).trimmed().toLower(), value = field.section(u'=', 1).trimmed();
        if (name == u"path" && value.startsWith(u'/')) {
            cookie.path = value;
        } else if (name == u"domain" && !value.isEmpty()) {
            cookie.domain = (value.startsWith(u'.') ? value.sliced(1) : value).toLower();
            cookie.subdomains = !isIpv4(cookie.domain);
        } else if (name == u"max-age") {
            hasAge = true;
            cookie.expires = received.addSecs(value.toLongLong());
        } else if (name == u"expires" && !hasAge) {
            cookie.expires = readHttpDate(value.toLatin1()).value_or(QDateTime());
        } else if (name == u"secure") {
            cookie.secure = true;
        }
    }
    const bool own = page.host == cookie.domain || (page.host.endsWith(u'.' + cookie.domain) && cookie.domain.contains(u'.'));
    if ((cookie.name.isEmpty() && cookie.value.isEmpty()) || !own || line.size() > 8192)
        return {};
    return cookie;
}

const QString storeKey = QStringLiteral("Software\\Sorvane\\Cookies");

} // namespace

class CookieJar::Private
{
public:
    void set(const QString &url, const QString &line, const QDateTime &received = QDateTime::currentDateTimeUtc())
    {
        const std::optional<Cookie> cookie = readCookie(Page(url), line, received);
        if (!cookie)
            return;
        const std::lock_guard lock(mutex);
        QList<Cookie> &known = cookies[cookie->domain];
        const auto old = std::ranges::find_if(known, [&](const Cookie &each) { return each.name == cookie->name && each.path == cookie->path; });
        if (old == known.end())
            known.append(*cookie);
        else
            *old = *cookie;
        known.removeIf([](const Cookie &each) { return each.isExpired(); });
        if (known.size() > 200)
            known.removeAt(100); // the first ones hold the log-in
        if (!stored)
            return;
        const QString name = cookie->domain + cookie->path + u' ' + cookie->name;
        attempt([&] {
            if (cookie->isExpired())
                Registry::removeValue(storeKey, name);
            else if (cookie->expires.isValid())
                Registry::setValue(storeKey, name, protect((url + u'\n' + received.toString(Qt::ISODate) + u'\n' + line).toUtf8()));
        });
    }

    QList<Cookie> forPage(const Page &page)
    {
        QList<Cookie> found;
        const std::lock_guard lock(mutex);
        if (cookies.isEmpty())
            return found;
        for (QStringView domain = page.host; !domain.isEmpty(); domain = domain.sliced(domain.indexOf(u'.') + 1)) {
            for (const Cookie &cookie : cookies.value(domain.toString())) {
                if (page.gets(cookie))
                    found.append(cookie);
            }
            if (!domain.contains(u'.'))
                break;
        }
        const auto isDeeper = [](const Cookie &a, const Cookie &b) { return a.path.size() > b.path.size(); };
        std::stable_sort(found.begin(), found.end(), isDeeper);
        return found;
    }

    std::mutex mutex;
    QHash<QString, QList<Cookie>> cookies; // by domain
    bool stored = false;
};

CookieJar::CookieJar() : d(std::make_unique<Private>()) {}
CookieJar::~CookieJar() = default;

void CookieJar::clear()
{
    const std::lock_guard lock(d->mutex);
    d->cookies.clear();
    if (d->stored)
        Registry::removeKey(storeKey);
}

void CookieJar::set(const QString &url, const QString &cookie)
{
    if (enabled)
        d->set(url, cookie);
}

QString CookieJar::value(const QString &url, const QString &name) const
{
    for (const Cookie &cookie : d->forPage(Page(url))) {
        if (cookie.name == name)
            return cookie.value;
    }
    return {};
}

QByteArray CookieJar::header(const QString &url) const
{
    QByteArray line;
    if (!enabled)
        return line;
    for (const Cookie &cookie : d->forPage(Page(url)))
        line += (line.isEmpty() ? "" : "; ") + (cookie.name.isEmpty() ? cookie.value : cookie.name + u'=' + cookie.value).toUtf8();
    return line;
}

std::shared_ptr<CookieJar> CookieJar::browser()
{
    static const std::shared_ptr<CookieJar> jar = [] {
        auto jar = std::make_shared<CookieJar>();
        for (const QString &name : Registry::valueNames(storeKey)) {
            const auto stored = unprotect(Registry::value(storeKey, name).toByteArray());
            const QString text = QString::fromUtf8(stored.value_or(QByteArray()));
            const QDateTime received = QDateTime::fromString(text.section(u'\n', 1, 1), Qt::ISODate);
            jar->d->set(text.section(u'\n', 0, 0), text.section(u'\n', 2), received);
        }
        jar->d->stored = true;
        return jar;
    }();
    return jar;
}

} // namespace platform
