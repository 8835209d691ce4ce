#include "JXSEJob/PageRequest.h"
#include "platform/network/HostLookup.h"
#include "platform/network/Logins.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "zqBase/BaseThread.h"
#include "zqScanUtils/PageFetcher.h"
#include <QCoreApplication>
#include <QFile>
#include <QProcess>
#include <QTemporaryDir>
#include <QUrl>

using namespace std::chrono_literals;
using platform::HttpAnswer;
using platform::HttpOutcome;

namespace JXSEJob {

namespace {

constexpr qint64 longestPage = 16 << 20;
constexpr int indexedPages = -1662, links = -1658;

// Is the total all that the caller reads?
bool asksForTotal(const CachedQuestion &asked)
{
    constexpr int theirAddresses = 7, linkingPages = 2, ranks = -1660;
    constexpr int pageRank = -10240; // stands in a result
    return asked.seId != pageRank && ((asked.toolId == indexedPages && asked.mode != theirAddresses)
        || (asked.toolId == links && asked.mode != linkingPages) || asked.toolId == ranks);
}

QByteArray digest(const JXSEPars::TSERequest &request)
{
    return platform::md5Text(request.url.toUtf8() + '\n' + request.post.value_or(QByteArray())).toLatin1();
}

bool isSuccess(int status)
{
    return status >= 200 && status < 300;
}

class PageJob : public Object<core::IJob>
{
public:
    explicit PageJob(const std::shared_ptr<PageRequest> &request) : m_request(request)
    {
        m_request->error = tr("The request was called off.");
    }
    ~PageJob() override
    {
        m_request->turn.reset();
        m_request->done = true;
        m_request->run->changed.set();
    }

    void DoRun(zqBase::TBaseThread &thread, const QVariant &) override
    {
        m_isStopped = [this, &thread] { return m_request->run->stopped || thread.GetStopped(); };
        if (m_isStopped())
            return;
        try {
            load();
            m_request->isUnderstood = true;
        } catch (...) {
            m_request->error = platform::currentExceptionText();
            m_request->detail = detail();
        }
    }

private:
    void load();
    CachedPage ask();
    void send(const JXSEPars::TSERequest &request);
    void fetch(const JXSEPars::TSERequest &request);
    void render(const JXSEPars::TSERequest &request);
    void read(const CachedPage &page);
    void checkRefusal() const;
    QString detail() const;

    const std::shared_ptr<PageRequest> m_request;
    std::function<bool()> m_isStopped;
    HttpAnswer m_answer;
};

void PageJob::load()
{
    PageRequest &r = *m_request;
    if (r.cached) {
        r.code = 200;
        r.bytes = r.cached->html.size();
        read(*r.cached);
        return checkRefusal();
    }
    CachedPage page = ask();
    if (const JXSEPars::TSENextPage no = r.page.declining; !no.url.isEmpty()) { // then it answers, as it does to a person
        send({no.url, no.post.isEmpty() ? std::nullopt : std::optional(no.post), r.request.lines, r.request.render});
        page = ask();
    }
    r.turn.reset();
    checkRefusal();
    if (!isSuccess(m_answer.status))
        throw Exception(tr("The search engine answered: %1 %2").arg(m_answer.status).arg(m_answer.text));
    try {
        if (r.run->cache)
            r.run->cache->store(r.key, digest(r.request), page);
    } catch (const Exception &error) { // the page is there all the same
        qWarning("%s", error.what());
    }
}

CachedPage PageJob::ask()
{
    PageRequest &r = *m_request;
    r.page = {};
    send(r.request);
    r.bytes += m_answer.body.size();
    if (m_answer.outcome == HttpOutcome::Stopped)
        throw Exception(r.error);
    r.code = m_answer.status ? m_answer.status : m_answer.error;
    if (m_answer.outcome == HttpOutcome::LimitReached)
        throw Exception(tr("The search engine's page is too long."));
    if (m_answer.outcome != HttpOutcome::Answered)
        throw Exception(m_answer.text);
    const CachedPage page{m_answer.url, r.request.render.isEmpty() ? zqScanUtils::TextOfPage(m_answer) : QString::fromUtf8(m_answer.body)};
    try {
        read(page);
    } catch (...) {
        if (isSuccess(m_answer.status))
            throw;
    }
    r.page.refused |= m_answer.status == 403 || m_answer.status == 429;
    return page;
}

void PageJob::read(const CachedPage &page)
{
    PageRequest &r = *m_request;
    r.page = r.rules.parse(page.html, r.question, page.address);
    const QList<JXSEJobCmn::TSEResult> &results = r.page.data.Results;
    const auto isNatural = [](const auto &result) { return result.Kind == 'n'; };
    if (asksForTotal(r.key)) {
        const bool isTold = r.page.data.Total || std::ranges::none_of(results, isNatural);
        r.isUntold = !isTold && (r.key.toolId == indexedPages || r.key.toolId == links) && !r.rules.tellsTotal;
        if (!isTold && !r.isUntold)
            throw Exception(tr("The search engine doesn't tell how many pages it has found."));
        return;
    }
    const auto isKnown = [&](const auto &result) { return isNatural(result) && !result.Url.isEmpty(); };
    if (std::ranges::any_of(results, isNatural) && std::ranges::none_of(results, isKnown)) // every site would be "not found"
        throw Exception(tr("The search engine hides the addresses of all its results."));
}

void PageJob::checkRefusal() const
{
    const JXSEPars::TSEPage &page = m_request->page;
    if (!page.declining.url.isEmpty())
        throw Exception(tr("The search engine asks about cookies before it answers, and our No hasn't helped. Please scan it again later."));
    if (page.offTopic)
        throw Exception(tr("The search engine answered something else than was asked, as it does to robots. Please scan it again later, with fewer phrases."));
    if (page.refused)
        throw Exception(tr("The search engine refuses to answer for now. Please scan it again later, with fewer phrases."));
}

void PageJob::send(const JXSEPars::TSERequest &request)
{
    request.render.isEmpty() ? fetch(request) : render(request);
}

void PageJob::fetch(const JXSEPars::TSERequest &request)
{
    const PageRequest &r = *m_request;
    m_answer = platform::fetch({.url = request.url,
                                .lines = request.lines,
                                .body = request.post,
                                .connection = r.run->connection,
                                .cookies = r.cookies->jar,
                                .total = std::max<std::chrono::milliseconds>(2min, r.run->connection.timeout),
                                .maxBody = longestPage,
                                .askLogin = r.run->askLogin,
                                .stopped = m_isStopped});
}

// From the proxy's setting, or else a saved one.
std::optional<platform::HttpLogin> loginFor(const QString &server, const platform::Connection &connection)
{
    const QString address = server.section(u'/', -1);
    for (const QString &setting : {connection.httpProxy, connection.httpsProxy}) {
        if (!setting.endsWith(u'@' + address))
            continue;
        const QByteArray login = setting.chopped(address.size() + 1).toUtf8();
        const qsizetype colon = login.indexOf(':') < 0 ? login.size() : login.indexOf(':');
        return platform::HttpLogin{.user = QByteArray::fromPercentEncoding(login.first(colon)), .password = QByteArray::fromPercentEncoding(login.mid(colon + 1))};
    }
    return platform::findLogin({.proxy = true, .server = server}, {}, false);
}

// The page as a browser has it after its scripts have run, by the program that does so.
void PageJob::render(const JXSEPars::TSERequest &request)
{
    const PageRequest &r = *m_request;
    const QTemporaryDir folder;
    const QString output = folder.filePath("page"), cookies = folder.filePath("cookies");
    platform::writeFile(cookies, r.cookies->ofBrowser);
    QStringList arguments{"-html=1", "-url=" + request.url, "-output=" + output, "-mask=" + request.render,
                          "-timeout=" + QString::number(r.run->connection.timeout / std::chrono::seconds(1)), "-cookies=" + cookies,
                          "-language=" + QString::fromUtf8(platform::HttpHead{request.lines}.value("Accept-Language"))};
    if (request.post)
        arguments += "-post=" + QString::fromUtf8(*request.post);
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert("TMPDIR", folder.path()); // what it leaves there when it is broken off goes with the folder
    const QString proxy = platform::proxyFor(request.url, r.run->connection, m_isStopped), proxyServer = "http://" + proxy.section(u'/', -1);
    std::optional<platform::HttpLogin> login;
    if (!proxy.isEmpty()) {
        arguments += "-proxy=" + proxy;
        login = loginFor(proxyServer, r.run->connection);
        if (login && !platform::mayTryProxyLogin(proxyServer, *login, m_isStopped))
            login.reset();
        if (login)
            environment.insert("PROXY_LOGIN", QString::fromUtf8(login->user + ':' + login->password));
    }
    m_answer.outcome = HttpOutcome::Stopped;
    if (m_isStopped())
        return;
    QProcess program;
    program.setProcessEnvironment(environment);
    program.start(QCoreApplication::applicationDirPath() + "/Pagegrab", arguments);
    while (!program.waitForFinished(100) && program.state() != QProcess::NotRunning) {
        if (m_isStopped())
            program.kill();
    }
    const QString why = QString::fromUtf8(program.readAllStandardError()).trimmed();
    if (login) {
        using Answer = platform::ProxyAnswer;
        const bool isRefused = why.contains("proxy server asks"), isShown = QFile::exists(output);
        platform::tellProxyAnswer(proxyServer, *login, QUrl(request.url).host(), isRefused ? Answer::Refused : isShown ? Answer::Accepted : Answer::Unknown);
    }
    m_answer = {};
    m_answer.url = request.url;
    r.cookies->ofBrowser = platform::readFile(cookies);
    if (program.error() == QProcess::FailedToStart)
        throw Exception(tr("Cannot start %1: %2").arg(program.program(), program.errorString()));
    if (m_isStopped()) {
        m_answer.outcome = HttpOutcome::Stopped;
    } else if (QFile::exists(output)) {
        const QByteArray text = platform::readFile(output);
        m_answer.status = 200;
        m_answer.body = QString(reinterpret_cast<const QChar *>(text.constData()), text.size() / 2).toUtf8();
    } else if (!why.isEmpty()) {
        const bool isUnknown = why.contains("ERR_NAME_NOT_RESOLVED") || why.contains("ERR_INTERNET_DISCONNECTED");
        m_answer.outcome = HttpOutcome::NetworkError;
        m_answer.error = isUnknown ? 11001 : why.contains("ERR_CERT_") ? 1002 : 10061;
        m_answer.text = isUnknown ? platform::unknownHostText(QUrl(request.url).host()) : tr("The search engine's page can't be shown: %1").arg(why);
        if (why.contains("ERR_CERT_AUTHORITY_INVALID")) // Chromium has a list of its own, whatever the system trusts
            m_answer.text += tr(". Perhaps a firewall or virus scanner reads this network's encrypted pages. Then Chromium needs its certificate, a .crt "
                                "file. Install libnss3-tools, and enter in a terminal: mkdir -p ~/.pki/nssdb; certutil -d sql:$HOME/.pki/nssdb -A -t C,, "
                                "-n company -i FILE.crt");
    } else {
        m_answer.outcome = HttpOutcome::TimedOut;
        m_answer.error = 10060;
        m_answer.text = tr("The search engine's page didn't appear in time.");
    }
}

QString PageJob::detail() const
{
    const QString &address = m_request->request.url;
    const QString proxy = platform::proxyFor(address, m_request->run->connection, m_isStopped);
    return tr("Address: %1").arg(address) + '\n' + tr("Proxy: %1").arg(proxy.isEmpty() ? tr("none") : proxy) + "\n\n"
           + zqScanUtils::TextOfPage(m_answer).left(1000);
}

} // namespace

void PageRequest::findInCache()
{
    try {
        if (run->cache)
            cached = run->cache->findRecent(key, digest(request));
    } catch (const Exception &error) { // the engine has the page as well
        qWarning("%s", error.what());
    }
}

Ref<core::IJob> makeJob(const std::shared_ptr<PageRequest> &request)
{
    return std::make_shared<PageJob>(request);
}

} // namespace JXSEJob
