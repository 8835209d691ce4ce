/*
 * Loads addresses through a strategy chosen by scheme. Load completes the options, calls the
 * strategy, turns an exception from it into a result and passes that to the request's handlers.
 * Web addresses go to LoadHttp, with a disk cache if the options name one, and local files to
 * LoadFile; further schemes can be registered. ReadOptions translates a configuration tree into
 * options, and usualOptions builds on it for requests that bring none. Caches and strategies have
 * a mutex each, and neither is held while a page loads.
 */
#include "Crawlcfg/uConfObjIntf.h"
#include "Crawlcommon/ScannerConsts.h"
#include "Fetchmgr/Loaders.h"
#include "Fetchmgr/uLoaderCache.h"
#include "core/Corebase.h"
#include "platform/network/Urls.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include <QDir>
#include <QStringBuilder>
#include <QXmlStreamReader>

namespace Fetchmgr {

namespace {

// The disk caches by name. Their folders have names of their own: a cache's may be anything.
class Caches
{
public:
    // The same name always yields the same object, so all its users share one mutex for the
    // folder. A new name is entered in the catalogue before its cache is created, so that the
    // folder can be found again in the next run.
    std::shared_ptr<TLoaderCache> open(const QString &name)
    {
        const std::lock_guard lock(m_guard);
        readCatalogue();
        auto &cache = m_open[name];
        if (!cache) {
            if (!m_folders.contains(name)) {
                // Takes 36 characters after the first, the length of a GUID without its braces.
                m_folders[name] = Guid::create().toString().mid(1, 36);
                saveCatalogue();
            }
            cache = std::make_shared<TLoaderCache>(m_folder % u'/' % m_folders[name]);
        }
        return cache;
    }

    void clear()
    {
        // The names are copied and the lock is given up before open, which takes the same mutex
        // and would otherwise wait forever. Since open also creates caches not used in this run,
        // the folders of earlier runs are emptied as well.
        QStringList names;
        {
            const std::lock_guard lock(m_guard);
            readCatalogue();
            names = m_folders.keys();
        }
        for (const QString &name : names)
            open(name)->ClearCache();
    }

private:
    void readCatalogue()
    {
        // Runs once, at the first use, and counts as done even if there is no catalogue yet. The
        // caller holds m_guard.
        if (std::exchange(m_read, true))
            return;
        QDir(platform::programFolder() % u"/Cache/LoadManager/cache").removeRecursively(); // of a time when caches kept posted passwords
        QDir().mkpath(m_folder);
        QFile file(m_folder % u"/catalog");
        if (!file.open(QIODevice::ReadOnly))
            return;
        for (QXmlStreamReader xml(&file); !xml.atEnd();) {
            if (xml.readNext() != QXmlStreamReader::StartElement || xml.name() != u"cache")
                continue;
            const QString folder = xml.attributes().value(QLatin1String("location")).toString();
            // The folder becomes part of a path, so only a GUID is accepted. A name whose entry is
            // dropped here gets a new folder when it is next opened.
            if (!Guid::parse(folder).isNull())
                m_folders[xml.attributes().value(QLatin1String("name")).toString()] = folder;
        }
    }
    void saveCatalogue() const
    {
        QByteArray text;
        QXmlStreamWriter xml(&text);
        xml.writeStartDocument();
        xml.writeStartElement(QStringLiteral("data"));
        for (auto it = m_folders.begin(); it != m_folders.end(); ++it) {
            xml.writeEmptyElement(QStringLiteral("cache"));
            xml.writeAttribute(QStringLiteral("name"), it.key());
            xml.writeAttribute(QStringLiteral("location"), *it);
        }
        xml.writeEndDocument();
        platform::writeFile(m_folder % u"/catalog", text);
    }

    const QString m_folder = platform::programFolder() % u"/Cache/LoadManager/pages";
    std::mutex m_guard; // of what follows
    bool m_read = false;
    QMap<QString, QString> m_folders;
    QHash<QString, std::shared_ptr<TLoaderCache>> m_open;
};

class TLoadManager : public core::TBaseManager<ILoadManager>
{
public:
    TLoadManager();
    TLoadResult Load(const TLoadRequest &request) override;
    TLoadOptions ReadOptions(const Crawlcfg::ILinkedParams &options) const override;
    void ClearAllCaches() override { m_caches.clear(); }
    void RegisterLoaderStrategy(int scheme, const TLoaderStrategy &strategy) override
    {
        const std::lock_guard lock(m_guard);
        m_strategies[scheme] = strategy;
    }
    // The scheme stays in the table with an empty strategy, which Load treats like an unknown
    // scheme.
    void UnregisterLoaderStrategy(int scheme) override { RegisterLoaderStrategy(scheme, {}); }

private:
    TLoadOptions usualOptions(const QString &url) const;
    // Returns a copy, so the load runs without the lock and strategies can be registered
    // meanwhile.
    TLoaderStrategy strategy(int scheme)
    {
        const std::lock_guard lock(m_guard);
        return m_strategies.value(scheme);
    }

    Caches m_caches;
    std::mutex m_guard; // of the strategies
    QHash<int, TLoaderStrategy> m_strategies;
};

TLoadManager::TLoadManager()
{
    const auto web = [this](const TLoadRequest &request, const TLoadOptions &options) {
        // The plain pointer outlives the temporary shared one because m_open keeps its own
        // reference as long as the manager exists.
        return LoadHttp(request, options, options.cache.isEmpty() ? nullptr : m_caches.open(options.cache).get());
    };
    m_strategies = {{Crawlcommon::scHttp, web}, {Crawlcommon::scHttps, web}, {Crawlcommon::scFile, LoadFile}};
}

TLoadOptions TLoadManager::usualOptions(const QString &url) const
{
    TLoadOptions options = ReadOptions(*Crawlcfg::ConfigManager()->GetRoot());
    options.lines += {"Cache-Control: no-cache", "Referer: " + platform::canonicalUrl(url).toLatin1()};
    options.logFailures = true;
    options.stopSize = 16 << 20;
    // The whole load may take at least a minute, and never less than the connection's timeout: 30
    // seconds give 60, 90 give 90.
    options.longest = std::max<std::chrono::milliseconds>(std::chrono::minutes(1), options.connection.timeout);
    return options;
}

TLoadResult TLoadManager::Load(const TLoadRequest &request)
{
    const auto options = request.options ? request.options : std::make_shared<const TLoadOptions>(usualOptions(request.url));
    // A scheme of 0 means that the request leaves it to the address.
    const int scheme = request.scheme ? request.scheme : Crawlcommon::GetScheme(request.url);
    TLoadResult result;
    try {
        // Without a strategy the result keeps its default state, and the handlers are told all the
        // same.
        if (const TLoaderStrategy load = strategy(scheme))
            result = load(request, *options);
    } catch (...) {
        result = {.state = rsException, .text = platform::currentExceptionText(), .location = request.url, .time = QDateTime::currentDateTimeUtc()};
    }
    result.scheme = scheme;
    if (request.onlyHead) // a local file has been read all the same
        result.body.clear();
    // They run one after the other in the calling thread, before Load returns, and after the body
    // has been dropped for a request of the head alone.
    for (const auto &handler : request.handlers)
        handler->OnRequest_thDone(request, result);
    return result;
}

TLoadOptions TLoadManager::ReadOptions(const Crawlcfg::ILinkedParams &tree) const
{
    TLoadOptions options;
    const auto value = [&](const char *name) { return tree.GetValue(QString::fromLatin1(name)); };
    const auto text = [&](const char *name) { return value(name).toString(); };
    // Tells a missing value from a false one: without http_AutoRedirect redirects are followed,
    // with it set to false they are not.
    const auto flag = [&](const char *name, bool missing = false) {
        const QVariant found = value(name);
        return found.isValid() ? found.toBool() : missing;
    };
    const auto line = [&](const char *name, const char *option) {
        if (const QString found = text(option); !found.isEmpty())
            options.lines += QByteArray(name) + ": " + found.toUtf8();
    };

    platform::Connection &connection = options.connection;
    connection.proxyMode = value("Proxy_Mode").toInt();
    connection.httpProxy = text("HTTP_Proxy");
    connection.httpsProxy = text("HTTPS_Proxy");
    connection.socksProxy = text("SOCKS_Proxy");
    connection.bypass = text("Proxy_Exclude");
    connection.detect = flag("Proxy_AutoDetect_Enabled");
    connection.useScript = flag("Proxy_AutoScript_Enabled");
    connection.script = text("Proxy_AutoScript");
    connection.timeout = std::chrono::seconds(value("Timeout").toInt());
    connection.retries = value("RetriesCount").toInt();
    connection.userAgent = text("HTTP_UserAgent");
    if (flag("HTTP_UserAgent_Tag") && !connection.userAgent.isEmpty())
        connection.userAgent += u' ' % platform::userAgent();
    const auto login = [&](const char *user, const char *password) -> QString {
        // Encoded so that a separator within the name or password isn't taken for one of the
        // address: "a@b" becomes "a%40b".
        const auto escaped = [&](const char *name) { return QString::fromLatin1(text(name).toUtf8().toPercentEncoding()); };
        return text(user).isEmpty() ? QString() : escaped(user) % u':' % escaped(password) % u'@';
    };
    const QString proxyLogin = login("http_ProxyUsername", "http_ProxyPassword");
    for (QString *proxy : {&connection.httpProxy, &connection.httpsProxy}) {
        // Only what follows the last @ is kept, so a login already there is replaced:
        // "old:x@host:8080" with "new:y@" gives "new:y@host:8080".
        if (!proxy->isEmpty() && !proxyLogin.isEmpty())
            *proxy = proxyLogin % proxy->section(u'@', -1);
    }
    if (const QString server = text("http_SocksServer"); !server.isEmpty()) { // whatever the profile says
        const QString level = text("http_SocksLevel").toLower(), port = text("http_SocksPort");
        connection.proxyMode = platform::Connection::Manual;
        connection.httpProxy = connection.httpsProxy = connection.bypass = {};
        connection.socksProxy = u"socks" % (level == u"4" || level == u"4a" ? level : QStringLiteral("5h")) % u"://"
            % (flag("http_SocksAuthentication", true) ? login("http_SocksUsercode", "http_SocksPassword") : QString())
            % server % u':' % (port.isEmpty() ? QStringLiteral("1080") : port);
    }
    options.localAddress = text("http_LocalAddr");

    line("Accept", "http_Accept");
    line("Referer", "http_Reference");
    line("Content-Type", "http_ContentTypePost");
    if (flag("http_NoCache"))
        options.lines += "Cache-Control: no-cache";
    if (const QDateTime since = value("http_ModifiedSince").toDateTime(); since.isValid())
        options.lines += "If-Modified-Since: " + platform::httpDate(since);
    // Only the presence of the option counts; its value is not read.
    if (tree.Exists(QStringLiteral("nopNotUserAgent")))
        options.lines += "User-Agent:";
    // Either end may be missing: 100 and nothing gives "bytes=100-", all from there on; nothing
    // and 500 gives "bytes=-500", the last 500 bytes.
    const QString first = text("http_ContentRangeBegin"), last = text("http_ContentRangeEnd");
    if (!first.isEmpty() || !last.isEmpty())
        options.lines += "Range: bytes=" + first.toLatin1() + '-' + last.toLatin1();

    const QVariant limit = value("http_MaxRedirectLevel");
    options.redirects = !flag("http_AutoRedirect", true) ? 0 : limit.isValid() ? limit.toInt() : options.redirects;
    // This limit can only lower the number: 10 redirects with a limit of 3 give 3, while 0 with
    // the same limit stays 0.
    if (const QVariant most = value("RelocateLimit"); most.isValid())
        options.redirects = std::min(options.redirects, most.toInt());
    options.decode = flag("ContentPack", true);
    options.askLogin = flag("nophttp_AuthenticationUI", true);
    options.checkCertificate = flag("https_SSLContext_VerifyMode_SSLvrfPEER");
    options.verifyFile = text("nophttps_SSLContext_VerifyFile");
    options.verifyDir = text("nophttps_SSLContext_VerifyDirs");
    // Without the flag the name stays empty, and the web strategy then opens no cache.
    if (flag("UseLoadManagerCache"))
        options.cache = text("DownLoadCache");
    options.update = flag("UpdateRequest");
    options.logFailures = flag("allow_msg");
    options.plugName = text("PlugName");
    // A missing value gives -1, as toInt alone would make it 0, the same as a site numbered 0.
    options.siteId = value("Site_ID").isValid() ? value("Site_ID").toInt() : -1;

    options.initialUrl = text("InitialURL");
    options.homePage = text("LSHomePage");
    options.startDir = text("LSStartDir");
    options.startFile = text("LSStartFile");
    options.browseDirs = flag("LSBrowDir");
    return options;
}

} // namespace
} // namespace Fetchmgr

extern "C" Ref<IInterface> CreateManager()
{
    // Each call makes a new manager, with caches and strategies of its own.
    return std::make_shared<Fetchmgr::TLoadManager>();
}
