#include "JXSEJob/PageRequest.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "zqBase/BaseThread.h"
#include "zqUTF/CodePages.h"
#include "zqUTF/EncodingHTML.h"
#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QFile>
#include <QProcess>
#include <QTemporaryDir>

using platform::HttpAnswer;
using platform::HttpOutcome;

namespace JXSEJob {

namespace {

constexpr qint64 longestPage = 16 << 20;

// Is the total all that the caller reads?
bool asksForTotal(const CachedQuestion &asked)
{
    constexpr int indexedPages = -1662, theirAddresses = 7, links = -1658, linkingPages = 2, ranks = -1660;
    constexpr int pageRank = -10240; // stands in a result
    return asked.seId != pageRank && ((asked.toolId == indexedPages && asked.mode != theirAddresses)
        || (asked.toolId == links && asked.mode != linkingPages) || asked.toolId == ranks);
}

QByteArray digest(const JXSEPars::TSERequest &request)
{
    return platform::md5Text(request.url.toUtf8() + '\n' + request.post.value_or(QByteArray())).toLatin1();
}

QString textOf(const HttpAnswer &answer)
{
    zqUTF::THtmlEncoding encoding(65001);
    encoding.SetReplaceCharset(false);
    encoding.HtmlPageToUnicode(answer.body, zqUTF::GetCodePage(answer.head.charset()));
    return encoding.GetUnicodeData();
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
    void fetch();
    void render();
    JXSEPars::TSEPage parsed(const CachedPage &page) const;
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
        r.page = parsed(*r.cached);
        return;
    }
    const bool isRendered = !r.request.render.isEmpty();
    isRendered ? render() : fetch();
    r.turn.reset();
    r.bytes = m_answer.body.size();
    if (m_answer.outcome == HttpOutcome::Stopped)
        throw Exception(r.error);
    r.code = m_answer.status ? m_answer.status : m_answer.error;
    if (m_answer.outcome == HttpOutcome::LimitReached)
        throw Exception(tr("The search engine's page is too long."));
    if (m_answer.outcome != HttpOutcome::Answered)
        throw Exception(m_answer.text);

    const bool isPage = m_answer.status >= 200 && m_answer.status < 300;
    const CachedPage page{m_answer.url, isRendered ? QString::fromUtf8(m_answer.body) : textOf(m_answer)};
    try {
        r.page = parsed(page);
    } catch (...) {
        if (isPage)
            throw;
    }
    r.page.refused |= m_answer.status == 403 || m_answer.status == 429;
    if (r.page.refused)
        throw Exception(tr("The search engine refuses to answer for now. Please scan it again later, with fewer phrases."));
    if (!isPage)
        throw Exception(tr("The search engine answered: %1 %2").arg(m_answer.status).arg(m_answer.text));
    try {
        if (r.run->cache)
            r.run->cache->store(r.key, digest(r.request), page);
    } catch (const Exception &error) { // the page is there all the same
        qWarning("%s", error.what());
    }
}

JXSEPars::TSEPage PageJob::parsed(const CachedPage &page) const
{
    const CachedQuestion &asked = m_request->key;
    const JXSEPars::TSEPage read = m_request->rules.parse(page.html, m_request->question, page.address);
    const QList<JXSEJobCmn::TSEResult> &results = read.data.Results;
    const auto isNatural = [](const auto &result) { return result.Kind == 'n'; };
    if (asksForTotal(asked)) {
        if (!read.data.Total && std::ranges::any_of(results, isNatural))
            throw Exception(tr("The search engine doesn't tell how many pages it has found."));
        return read;
    }
    const auto isKnown = [&](const auto &result) { return isNatural(result) && !result.Url.isEmpty(); };
    if (std::ranges::any_of(results, isNatural) && std::ranges::none_of(results, isKnown)) // every site would be "not found"
        throw Exception(tr("The search engine hides the addresses of all its results."));
    return read;
}

void PageJob::fetch()
{
    const PageRequest &r = *m_request;
    m_answer = platform::fetch({.url = r.request.url,
                                .lines = r.request.lines,
                                .body = r.request.post,
                                .connection = r.run->connection,
                                .cookies = r.cookies->jar,
                                .maxBody = longestPage,
                                .askLogin = r.run->askLogin,
                                .stopped = m_isStopped});
}

// The page as a browser has it after its scripts have run, by the program that does so.
void PageJob::render()
{
    const PageRequest &r = *m_request;
    if (r.request.post)
        throw Exception(tr("The engine's rules ask the browser to send a form, which it can't."));
    const QTemporaryDir folder;
    const QString output = folder.filePath("page"), cookies = folder.filePath("cookies");
    platform::writeFile(cookies, r.cookies->ofBrowser);
    QStringList arguments{"-html=1", "-url=" + r.request.url, "-output=" + output, "-mask=" + r.request.render,
                          "-timeout=" + QString::number(r.run->connection.timeout / std::chrono::seconds(1)), "-cookies=" + cookies,
                          "-language=" + QString::fromUtf8(platform::HttpHead{r.request.lines}.value("Accept-Language"))};
    if (const QString proxy = platform::proxyFor(r.request.url, r.run->connection); !proxy.isEmpty())
        arguments += "-proxy=" + proxy;
    QProcess program;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert("TMPDIR", folder.path()); // what it leaves there when it is broken off goes with the folder
    program.setProcessEnvironment(environment);
    program.start(QCoreApplication::applicationDirPath() + "/Pagegrab", arguments);
    while (!program.waitForFinished(100) && program.state() != QProcess::NotRunning) {
        if (m_isStopped())
            program.kill();
    }
    m_answer.url = r.request.url;
    r.cookies->ofBrowser = platform::readFile(cookies);
    if (program.error() == QProcess::FailedToStart)
        throw Exception(program.errorString());
    if (m_isStopped()) {
        m_answer.outcome = HttpOutcome::Stopped;
    } else if (QFile::exists(output)) {
        const QByteArray text = platform::readFile(output);
        m_answer.status = 200;
        m_answer.body = QString(reinterpret_cast<const QChar *>(text.constData()), text.size() / 2).toUtf8();
    } else {
        m_answer.outcome = HttpOutcome::TimedOut;
        m_answer.error = 10060;
        m_answer.text = tr("The search engine's page didn't appear in time.");
    }
}

QString PageJob::detail() const
{
    const QString &address = m_request->request.url;
    const QString proxy = platform::proxyFor(address, m_request->run->connection);
    return tr("Address: %1").arg(address) + '\n' + tr("Proxy: %1").arg(proxy.isEmpty() ? tr("none") : proxy) + "\n\n"
           + textOf(m_answer).left(1000);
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
