#include "platform/network/Smtp.h"
#include "platform/network/HttpClient.h"
#include "platform/network/Logins.h"
#include "platform/objects/Text.h"
#include "platform/threads/Sync.h"
#include <QUrl>
#include <curl/curl.h>
#include <cstring>
#include <fcntl.h>
#include <mutex>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

namespace platform {
namespace {

// The library asks only once a second whether it should stop, and then waits for an answer to its farewell.
class Sockets
{
public:
    ~Sockets() { std::ranges::for_each(m_copies, close); }
    static int add(void *self, curl_socket_t socket, curlsocktype)
    {
        Sockets &sockets = *static_cast<Sockets *>(self);
        const std::lock_guard lock(sockets.m_guard);
        sockets.m_copies.push_back(fcntl(socket, F_DUPFD_CLOEXEC, 0));
        return CURL_SOCKOPT_OK;
    }
    void cut()
    {
        const std::lock_guard lock(m_guard);
        for (const int socket : m_copies)
            shutdown(socket, SHUT_RDWR);
    }

private:
    std::mutex m_guard;
    std::vector<int> m_copies;
};

struct Result
{
    Sockets sockets;
    CURLcode code = CURLE_OK;
    QByteArray refusal; // the last answer that wasn't a good one
    char error[CURL_ERROR_SIZE] = {};
};

struct Source
{
    QByteArrayView left;
    Result &result;
    static size_t read(char *buffer, size_t, size_t size, void *self)
    {
        static_cast<Source *>(self)->result.refusal.clear(); // what was refused so far was not the mail
        QByteArrayView &left = static_cast<Source *>(self)->left;
        const qsizetype length = std::min(qsizetype(size), left.size());
        memcpy(buffer, left.data(), size_t(length));
        left = left.sliced(length);
        return size_t(length);
    }
};

int tellStep(CURL *, curl_infotype kind, char *bytes, size_t size, void *mail)
{
    constexpr const char *commands[] = {"AUTH ", "MAIL FROM:", "RCPT TO:", "DATA\r"};
    for (int step = 0; kind == CURLINFO_HEADER_OUT && step <= SmtpMail::Message; ++step) {
        if (QByteArrayView(bytes, qsizetype(size)).startsWith(commands[step]))
            static_cast<SmtpMail *>(mail)->onStep(SmtpMail::Step(step));
    }
    return 0;
}

QByteArray address(const SmtpMail &mail)
{
    QUrl url;
    url.setScheme(mail.security == SmtpMail::Ssl ? QStringLiteral("smtps") : QStringLiteral("smtp"));
    url.setHost(mail.server.trimmed());
    url.setPort(mail.port);
    if (url.host().isEmpty() || !url.isValid())
        throw Exception(tr("\"%1\" is no address of a mail server.").arg(mail.server));
    return url.toEncoded();
}

void exchange(const SmtpMail &mail, const QByteArray &url, const std::optional<SmtpLogin> &login, Result &result)
{
    const std::unique_ptr<CURL, void (*)(CURL *)> handle(curl_easy_init(), curl_easy_cleanup);
    CURL *const easy = handle.get();
    const auto text = [&](CURLoption option, const QString &value) {
        curl_easy_setopt(easy, option, value.toUtf8().constData());
    };
    trustSystemCertificates(easy);
    curl_easy_setopt(easy, CURLOPT_URL, url.constData());
    curl_easy_setopt(easy, CURLOPT_PROTOCOLS_STR, "smtp,smtps");
    curl_easy_setopt(easy, CURLOPT_PROXY, "");
    curl_easy_setopt(easy, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(easy, CURLOPT_ERRORBUFFER, result.error);
    curl_easy_setopt(easy, CURLOPT_USE_SSL, long(mail.security == SmtpMail::Plain ? CURLUSESSL_NONE : CURLUSESSL_ALL));
    if (login) {
        text(CURLOPT_USERNAME, login->user);
        text(CURLOPT_PASSWORD, login->password);
    }
    const long seconds = long(std::max<qint64>(1, mail.timeout.count()));
    curl_easy_setopt(easy, CURLOPT_CONNECTTIMEOUT, seconds);
    curl_easy_setopt(easy, CURLOPT_SERVER_RESPONSE_TIMEOUT, seconds);
    curl_easy_setopt(easy, CURLOPT_LOW_SPEED_TIME, seconds);
    curl_easy_setopt(easy, CURLOPT_LOW_SPEED_LIMIT, 1L);
    curl_easy_setopt(easy, CURLOPT_HEADERDATA, &result.refusal);
    curl_easy_setopt(easy, CURLOPT_HEADERFUNCTION, +[](char *bytes, size_t, size_t size, void *refusal) {
        if (size && (*bytes == '4' || *bytes == '5'))
            *static_cast<QByteArray *>(refusal) = QByteArray(bytes, qsizetype(size)).trimmed();
        return size;
    });

    if (mail.onStep) {
        curl_easy_setopt(easy, CURLOPT_VERBOSE, 1L);
        curl_easy_setopt(easy, CURLOPT_DEBUGDATA, &mail);
        curl_easy_setopt(easy, CURLOPT_DEBUGFUNCTION, tellStep);
    }
    curl_easy_setopt(easy, CURLOPT_SOCKOPTDATA, &result.sockets);
    curl_easy_setopt(easy, CURLOPT_SOCKOPTFUNCTION, Sockets::add);
    curl_easy_setopt(easy, CURLOPT_NOPROGRESS, long(!mail.stopped));
    curl_easy_setopt(easy, CURLOPT_XFERINFODATA, &mail);
    curl_easy_setopt(easy, CURLOPT_XFERINFOFUNCTION, +[](void *mail, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
        return int(static_cast<SmtpMail *>(mail)->stopped());
    });

    text(CURLOPT_MAIL_FROM, mail.sender);
    curl_slist *recipients = nullptr;
    for (const QString &recipient : mail.recipients)
        recipients = curl_slist_append(recipients, recipient.toUtf8().constData());
    const std::unique_ptr<curl_slist, void (*)(curl_slist *)> list(recipients, curl_slist_free_all);
    curl_easy_setopt(easy, CURLOPT_MAIL_RCPT, recipients);
    Source source{mail.message, result};
    curl_easy_setopt(easy, CURLOPT_UPLOAD, 1L);
    curl_easy_setopt(easy, CURLOPT_READDATA, &source);
    curl_easy_setopt(easy, CURLOPT_READFUNCTION, Source::read);
    curl_easy_setopt(easy, CURLOPT_INFILESIZE_LARGE, curl_off_t(mail.message.size()));

    result.code = curl_easy_perform(easy);
}

QString reason(const Result &result)
{
    if (!result.refusal.isEmpty())
        return tr("The mail server answered: %1").arg(QString::fromUtf8(result.refusal));
    return QString::fromUtf8(result.error[0] ? result.error : curl_easy_strerror(result.code));
}

} // namespace

std::optional<SmtpLogin> sendMail(const SmtpMail &mail)
{
    const QByteArray url = address(mail);
    if (mail.recipients.isEmpty())
        throw Exception(tr("The mail has no recipient."));
    std::optional<SmtpLogin> login = mail.login;
    const QString mailbox = login && !login->user.isEmpty() ? login->user : mail.sender; // a server has many, each with its own log-in
    for (;;) {
        Result result;
        Event done(Event::Manual);
        std::jthread worker([&] {
            exchange(mail, url, login, result);
            done.set();
        });
        bool isCut = false;
        while (!waitFor(done, std::chrono::milliseconds(100))) {
            if (mail.stopped && mail.stopped()) {
                result.sockets.cut();
                isCut = true;
            }
        }
        if (result.code == CURLE_OK)
            return login;
        if (result.code == CURLE_ABORTED_BY_CALLBACK || (isCut && result.refusal.isEmpty()))
            throw Abort();
        if (result.refusal.isEmpty() && (result.code == CURLE_RECV_ERROR || result.code == CURLE_SEND_ERROR))
            throw SmtpConnectionLost(reason(result));
        if (result.code != CURLE_LOGIN_DENIED && !result.refusal.isEmpty())
            throw SmtpRefusal(reason(result));
        if (result.code != CURLE_LOGIN_DENIED)
            throw Exception(reason(result));
        const SmtpLogin sent = login.value_or(SmtpLogin());
        const HttpLogin refused{HttpLogin::Basic, sent.user.toUtf8(), sent.password.toUtf8()};
        const LoginQuestion question{.server = QString::fromUtf8(url), .realm = mailbox};
        const std::optional<HttpLogin> next = mail.askLogin ? findLogin(question, refused, true) : std::nullopt;
        if (!next)
            throw Exception(tr("The mail server doesn't accept the user name and password. %1").arg(reason(result)));
        login = SmtpLogin{QString::fromUtf8(next->user), QString::fromUtf8(next->password)};
    }
}

} // namespace platform
