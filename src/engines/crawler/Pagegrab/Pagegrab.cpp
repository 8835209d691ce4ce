// Writes the text of a page as a browser shows it after its scripts have run, or with -html=1 its markup then. The caller tells by
// the output file whether there was any; what went wrong stands in the standard error.
//
//     Pagegrab -url=ADDRESS [-input=PAGE.HTML] -output=TEXT [-mask=REGEXP] [-html=1] [-timeout=SECONDS] [-proxy=HOST:PORT] [-debug=1]
//              [-language=ACCEPT-LANGUAGE] [-cookies=FILE] [-post=FIELDS]
//
// Input and output are UTF-16 without a mark. With a page in the input file that one is shown, as if it had come from the address.
// The file of cookies, empty at first, carries them from one call to the next. The fields, "a=1&b=2", are sent there as a form.
// A log-in for the proxy, "user:password", stands in the environment as PROXY_LOGIN, where other users can't read it.
#include "platform/network/Urls.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Patterns.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include <QCoreApplication>
#include <QElapsedTimer>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QProcess>
#include <QRegularExpression>
#include <QTemporaryDir>
#include <csignal>
#include <cstdio>
#include <fcntl.h>
#include <poll.h>
#include <sys/resource.h>
#include <unistd.h>

namespace {

QString option(const QString &name)
{
    for (const QString &argument : QCoreApplication::arguments().sliced(1)) {
        const qsizetype equals = argument.indexOf(u'=');
        if (equals > 0 && (argument[0] == u'-' || argument[0] == u'/') && argument.sliced(1, equals - 1).compare(name, Qt::CaseInsensitive) == 0)
            return argument.sliced(equals + 1);
    }
    return {};
}

QString textOf(const QByteArray &utf16)
{
    return QString(reinterpret_cast<const QChar *>(utf16.constData()), utf16.size() / 2);
}

// A browser without a window, steered through two pipes. Pages come from strangers: it has a folder of its own, which goes with
// it, its processes may use only so much memory, and they end with this object, whatever they are doing.
class Browser
{
public:
    explicit Browser(const QString &proxy);
    ~Browser();
    QJsonObject call(const QString &method, const QJsonObject &parameters, int milliseconds);
    std::function<void(const QString &event, const QJsonObject &parameters)> onEvent;
    void send(const QString &method, const QJsonObject &parameters);
    QString session;

private:
    std::optional<QJsonObject> receive(int milliseconds);

    QTemporaryDir m_folder;
    QProcess m_process;
    int m_commands[2], m_answers[2];
    int m_lastId = 0;
    QByteArray m_received;
};

Browser::Browser(const QString &proxy)
{
    if (pipe2(m_commands, O_CLOEXEC) || pipe2(m_answers, O_CLOEXEC))
        throw Exception(tr("Cannot start the browser."));
    QStringList arguments{"--headless", "--disable-gpu", "--remote-debugging-pipe", "--user-data-dir=" + m_folder.path(), "--no-first-run",
                          "--disable-background-networking", "--disable-dev-shm-usage", "--mute-audio",
                          "--enable-features=NetworkServiceInProcess2"}; // a process less: a third of the start
    if (!proxy.isEmpty())
        arguments += "--proxy-server=" + proxy;
    if (geteuid() == 0) // it refuses to run otherwise, and processes without a sandbox guard nothing
        arguments += {"--no-sandbox", "--no-zygote", "--in-process-gpu"};
    m_process.setChildProcessModifier([this] {
        setpgid(0, 0);
        const rlimit memory{2u << 30, 2u << 30}, file{256u << 20, 256u << 20};
        setrlimit(RLIMIT_DATA, &memory);
        setrlimit(RLIMIT_FSIZE, &file);
        // The browser reads from 3 and writes to 4; each of our ends may be one of these.
        const int commands = fcntl(m_commands[0], F_DUPFD, 10), answers = fcntl(m_answers[1], F_DUPFD, 10);
        dup2(commands, 3);
        dup2(answers, 4);
        ::close(commands);
        ::close(answers);
    });
    m_process.setWorkingDirectory(m_folder.path());
    m_process.setStandardErrorFile(QProcess::nullDevice());
    m_process.start("chromium-headless-shell", arguments);
    if (!m_process.waitForStarted())
        throw Exception(tr("Cannot start %1: %2").arg(m_process.program(), m_process.errorString()));
    ::close(m_commands[0]);
    ::close(m_answers[1]);
}

Browser::~Browser()
{
    kill(-pid_t(m_process.processId()), SIGKILL);
    m_process.waitForFinished();
    ::close(m_commands[1]);
    ::close(m_answers[0]);
}

void Browser::send(const QString &method, const QJsonObject &parameters)
{
    QJsonObject message{{"id", ++m_lastId}, {"method", method}, {"params", parameters}};
    if (!session.isEmpty())
        message["sessionId"] = session;
    const QByteArray text = QJsonDocument(message).toJson(QJsonDocument::Compact) + '\0';
    for (qsizetype at = 0; at < text.size();) {
        const ssize_t written = write(m_commands[1], text.constData() + at, size_t(text.size() - at));
        if (written <= 0)
            throw Exception(tr("The browser has ended."));
        at += written;
    }
}

std::optional<QJsonObject> Browser::receive(int milliseconds)
{
    for (const QElapsedTimer timer = [] { QElapsedTimer t; t.start(); return t; }();;) {
        if (const qsizetype end = m_received.indexOf('\0'); end >= 0) {
            const auto message = QJsonDocument::fromJson(m_received.first(end)).object();
            m_received.remove(0, end + 1);
            return message;
        }
        pollfd waiting{m_answers[0], POLLIN, 0};
        const int rest = milliseconds - int(timer.elapsed());
        if (rest <= 0 || poll(&waiting, 1, rest) <= 0)
            return {};
        char bytes[65536];
        const ssize_t count = read(m_answers[0], bytes, sizeof bytes);
        if (count <= 0)
            throw Exception(tr("The browser has ended."));
        m_received.append(bytes, count);
    }
}

QJsonObject Browser::call(const QString &method, const QJsonObject &parameters, int milliseconds)
{
    send(method, parameters);
    QElapsedTimer timer;
    timer.start();
    for (const int id = m_lastId;;) {
        const auto message = receive(milliseconds - int(timer.elapsed()));
        if (!message)
            throw Exception(tr("The browser does not answer."));
        if (message->value("id") == id)
            return message->value("result").toObject();
        if (onEvent && message->contains("method"))
            onEvent(message->value("method").toString(), message->value("params").toObject());
    }
}

void giveCookies(Browser &browser, const QString &fileName, int limit)
{
    const QJsonArray cookies = QJsonDocument::fromJson(platform::readFile(fileName)).object().value("cookies").toArray();
    for (const QJsonValue &kept : cookies) { // one by one: a cookie that is turned down would take the others with it
        QJsonObject cookie = kept.toObject();
        if (cookie.value("session").toBool())
            cookie.remove("expires");
        browser.call("Network.setCookie", cookie, limit);
    }
}

// Shows the page; none when no text matches in time.
std::optional<QString> grab(const QString &url, const QString &html, const QRegularExpression &mask, int limit, bool debug)
{
    const auto parts = platform::splitUrl(url);
    if (!parts || !parts->scheme.startsWith(u"http", Qt::CaseInsensitive))
        throw Exception(tr("%1 is no web address.").arg(url));
    const QString login = qEnvironmentVariable("PROXY_LOGIN");
    qunsetenv("PROXY_LOGIN"); // the browser gets it when it asks
    Browser browser(option("proxy"));
    const QJsonObject target = browser.call("Target.createTarget", {{"url", "about:blank"}}, limit);
    browser.call("Browser.setDownloadBehavior", {{"behavior", "deny"}}, limit);
    browser.session = browser.call("Target.attachToTarget", {{"targetId", target["targetId"]}, {"flatten", true}}, limit)["sessionId"].toString();
    if (const QString language = option("language"); !language.isEmpty()) {
        browser.call("Network.enable", {}, limit);
        browser.call("Network.setExtraHTTPHeaders", {{"headers", QJsonObject{{"Accept-Language", language}}}}, limit);
    }
    const QString cookies = option("cookies");
    if (!cookies.isEmpty())
        giveCookies(browser, cookies, limit);
    const QString form = option("post");
    bool proxyAsked = false, proxyRefused = false;
    if (!html.isEmpty() || !form.isEmpty() || !option("proxy").isEmpty()) {
        browser.onEvent = [&, given = html.isEmpty() && form.isEmpty()](const QString &event, const QJsonObject &request) mutable {
            if (event == u"Fetch.authRequired") {
                const bool isProxys = request["authChallenge"]["source"] == "Proxy";
                const bool isKnown = isProxys && !login.isEmpty() && !std::exchange(proxyAsked, true);
                proxyRefused |= isProxys && !isKnown;
                const QJsonObject answer{{"response", isKnown ? "ProvideCredentials" : "CancelAuth"}, {"username", login.section(u':', 0, 0)},
                                         {"password", login.section(u':', 1)}};
                return browser.send("Fetch.continueWithAuth", {{"requestId", request["requestId"]}, {"authChallengeResponse", answer}});
            }
            if (event != u"Fetch.requestPaused")
                return;
            if (std::exchange(given, true))
                return browser.send("Fetch.continueRequest", {{"requestId", request["requestId"]}});
            if (html.isEmpty()) {
                QJsonArray lines{QJsonObject{{"name", "Content-Type"}, {"value", "application/x-www-form-urlencoded"}}};
                const QJsonObject own = request["request"]["headers"].toObject();
                for (auto line = own.begin(); line != own.end(); ++line)
                    lines += QJsonObject{{"name", line.key()}, {"value", line.value()}};
                return browser.send("Fetch.continueRequest", {{"requestId", request["requestId"]}, {"method", "POST"}, {"headers", lines},
                                                              {"postData", QString::fromLatin1(form.toUtf8().toBase64())}});
            }
            const QJsonObject type{{"name", "Content-Type"}, {"value", "text/html; charset=utf-8"}};
            browser.send("Fetch.fulfillRequest", {{"requestId", request["requestId"]}, {"responseCode", 200},
                                                  {"responseHeaders", QJsonArray{type}}, {"body", QString::fromLatin1(html.toUtf8().toBase64())}});
        };
        browser.call("Fetch.enable", {{"patterns", QJsonArray{QJsonObject{{"resourceType", "Document"}}}}, {"handleAuthRequests", true}}, limit);
    }
    const QJsonObject shown = browser.call("Page.navigate", {{"url", url}}, limit);
    if (proxyRefused)
        throw Exception(tr("The proxy server asks for a user name and password. Please enter them, with the proxy's host, under Maintenance > "
                           "Settings > General > HTTP."));
    if (shown.contains("errorText"))
        throw Exception(shown["errorText"].toString());

    QElapsedTimer sinceLoaded, sinceBegin;
    sinceBegin.start();
    while ((sinceLoaded.isValid() ? sinceLoaded : sinceBegin).elapsed() < limit) {
        const QString script = QString("document.readyState == 'complete' ? document.body ? %1 : '' : null")
                                   .arg(option("html") == "1" ? "document.documentElement.outerHTML" : "document.body.innerText");
        const QJsonValue text = browser.call("Runtime.evaluate", {{"expression", script}, {"returnByValue", true}}, limit)["result"].toObject()["value"];
        if (text.isString()) {
            if (!sinceLoaded.isValid())
                sinceLoaded.start();
            if (debug)
                platform::writeFile("v" + QString::number(QDateTime::currentMSecsSinceEpoch()), text.toString().toUtf8());
            if (mask.match(text.toString()).hasMatch()) {
                if (!cookies.isEmpty())
                    platform::writeFile(cookies, QJsonDocument(browser.call("Network.getAllCookies", {}, limit)).toJson());
                return text.toString();
            }
        }
        usleep(100'000);
    }
    return {};
}

} // namespace

int main(int argc, char **argv)
{
    const QCoreApplication application(argc, argv);
    std::signal(SIGPIPE, SIG_IGN); // the browser may end first
    const bool debug = option("debug").toInt() > 0;
    try {
        const QString input = option("input");
        const int seconds = option("timeout").toInt();
        const QRegularExpression mask(platform::LongMatches + option("mask"));
        if (!mask.isValid())
            throw Exception(tr("The mask is wrong: %1").arg(mask.errorString()));
        const auto text = grab(option("url"), input.isEmpty() ? QString() : textOf(platform::readFile(input)), mask, (seconds > 0 ? seconds : 30) * 1000, debug);
        if (text)
            platform::writeFile(option("output"), QByteArray(reinterpret_cast<const char *>(text->constData()), text->size() * 2));
        else if (debug)
            std::fputs("No text matches the mask.\n", stderr);
    } catch (const Exception &error) {
        std::fprintf(stderr, "%s\n", error.what());
        return debug;
    }
    return 0;
}
