/*
 * Sends one mail over SMTP with libcurl and turns a failure into an exception with a text for the
 * user. sendMail runs exchange on a worker and meanwhile asks the caller whether to stop. The
 * library's callbacks fill one Result per round with the server's replies, the recipient they are
 * about and copies of the sockets. Once the worker has finished, sendMail reads that Result and
 * returns, throws, or goes round again with more log-in ways or another log-in. Refused log-ins
 * are remembered as long as the program runs.
 */
#include "platform/network/Smtp.h"
#include "platform/network/Connection.h"
#include "platform/network/Curl.h"
#include "platform/network/HttpClient.h"
#include "platform/network/Issuers.h"
#include "platform/network/Logins.h"
#include "platform/network/Mime.h"
#include "platform/network/ServerReply.h"
#include "platform/objects/Text.h"
#include "platform/threads/Worker.h"
#include <QDateTime>
#include <QUrl>
#include <cstring>
#include <fcntl.h>
#include <map>
#include <mutex>
#include <sys/socket.h>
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
        // A copy stays valid after the library has closed its own socket, whose number could by
        // then belong to another file that cut() would hit.
        sockets.m_copies.push_back(fcntl(socket, F_DUPFD_CLOEXEC, 0));
        return CURL_SOCKOPT_OK;
    }
    // shutdown acts on the connection itself, so the library's wait on its own descriptor ends,
    // too. sendMail calls this again and again after a stop, which also reaches sockets that were
    // opened later.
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

// What one round of sendMail learns. The callbacks write it while the worker runs, so the rest may
// be read only after that; just the sockets have a lock of their own.
struct Result
{
    Sockets sockets;
    CURLcode code = CURLE_OK;
    QByteArray refusal;   // the last answer that wasn't a good one
    QByteArray recipient; // whom it is about
    ServerReply reply;
    // The first: an AUTH command went out. The second: there is a user name, but no AUTH had gone
    // out by the latest command that tellStep knows.
    bool asksLogin = false, ignoresLogin = false;
    QByteArray missingIssuer;
    char error[CURL_ERROR_SIZE] = {};

    // A server that greeted and then stalled has left a reply, so it doesn't count as silent.
    bool isSilent() const { return code == CURLE_OPERATION_TIMEDOUT && reply.text().isEmpty(); }

    static size_t hear(char *bytes, size_t, size_t size, void *self)
    {
        Result &result = *static_cast<Result *>(self);
        result.reply.hear(QByteArray(bytes, qsizetype(size)).trimmed());
        if (result.reply.code() >= 400)
            result.refusal = result.reply.text();
        return size;
    }
};

void setPatience(CURL *easy, std::chrono::seconds time)
{
    // Zero would switch the speed limit off instead of making it strict.
    const long seconds = long(std::max<qint64>(1, time.count()));
    for (const CURLoption limit : {CURLOPT_SERVER_RESPONSE_TIMEOUT, CURLOPT_LOW_SPEED_TIME})
        curl_easy_setopt(easy, limit, seconds);
}

// The server's own words go before the library's error, and the recipient is named if the refused
// command was about one.
QString reason(const SmtpMail &mail, const Result &result)
{
    const QString refusal = QString::fromUtf8(result.refusal), error = transferError(result.code, result.error);
    // Then it takes mails to its own people only, and says something like "Relay access denied".
    const QString hint = result.ignoresLogin && mail.security == SmtpMail::Plain && refusal.startsWith(u'5')
        ? u' ' + tr("(It offers no log-in over this connection. Please choose StartTls or SSL in the account's settings.)") : QString();
    if (!refusal.isEmpty() && !result.recipient.isEmpty())
        return tr("The mail server refuses the recipient %1: %2").arg(QString::fromUtf8(result.recipient), refusal) + hint;
    if (!refusal.isEmpty())
        return tr("The mail server answered: %1").arg(refusal) + hint;
    if (result.code == CURLE_SSL_CONNECT_ERROR && error.contains(u"wrong version number"))
        return tr("The mail server doesn't speak SSL at port %1. Please choose StartTls, or the port for SSL, mostly 465. (%2)").arg(mail.port).arg(error);
    if (result.code == CURLE_PEER_FAILED_VERIFICATION && error.contains(u"subject name")) // a customer's "mail.a.test" is mostly the provider's server
        return tr("The certificate of %1 is for another name. Please enter the server's own name, which your mail provider tells. (%2)").arg(mail.server, error);
    if (result.isSilent()) // as port 25 in most homes, and one for SSL to whoever begins without
        return tr("The mail server doesn't answer. If it never has, please change port and connection type in the account's settings: mostly 587 with StartTls, "
                  "or 465 with SSL. (%1)").arg(error);
    return error;
}

// Feeds the mail to the library and follows its commands. It only refers to the mail and the
// result, so both must outlive the transfer. onGiven, onRefused and onStep are called from here,
// and so on the worker.
struct Source
{
    const SmtpMail &mail;
    Result &result;
    QByteArrayView left = mail.message;
    CURL *easy = nullptr;

    static size_t read(char *buffer, size_t, size_t size, void *self)
    {
        Source &source = *static_cast<Source *>(self);
        source.result.refusal.clear(); // what was refused so far was not the mail
        const qsizetype length = std::min(qsizetype(size), source.left.size());
        memcpy(buffer, source.left.data(), size_t(length));
        source.left = source.left.sliced(length);
        if (source.left.isEmpty()) {
            // The server may look for viruses before it answers (RFC 5321, 4.5.3.2.6).
            setPatience(source.easy, std::max<std::chrono::seconds>(source.mail.timeout, std::chrono::minutes(10)));
            if (source.mail.onGiven)
                source.mail.onGiven();
        }
        return size_t(length);
    }

    // A reply doesn't say which command it answers, so this picks the commands out of the
    // library's log as they are sent.
    static int tellStep(CURL *, curl_infotype kind, char *bytes, size_t size, void *self)
    {
        // In the order of SmtpMail::Step, since the index is compared with its values and handed
        // to onStep.
        constexpr const char *commands[] = {"AUTH ", "MAIL FROM:", "RCPT TO:", "DATA\r"};
        const Source &source = *static_cast<Source *>(self);
        const QByteArrayView line(bytes, qsizetype(size));
        for (int step = 0; kind == CURLINFO_HEADER_OUT && step <= SmtpMail::Message; ++step) {
            if (!line.startsWith(commands[step]))
                continue;
            // The next command shows that the last one was answered. If a is refused and b comes
            // next, "RCPT TO:<b>" reports a, and only then do the fields change to b. If no
            // command follows, as when all recipients are refused, the refusal stays for sendMail
            // to throw.
            if (source.mail.onRefused && !source.result.recipient.isEmpty() && !source.result.refusal.isEmpty())
                source.mail.onRefused(reason(source.mail, source.result));
            source.result.refusal.clear();
            source.result.asksLogin |= step == SmtpMail::Login;
            // Comes after asksLogin is set, so that the AUTH command itself doesn't count as a
            // log-in ignored.
            source.result.ignoresLogin = source.mail.login && !source.mail.login->user.isEmpty() && !source.result.asksLogin;
            const qsizetype address = line.indexOf('<') + 1;
            source.result.recipient = step == SmtpMail::Recipient ? line.sliced(address, line.indexOf('>') - address).toByteArray() : QByteArray();
            if (source.mail.onStep)
                source.mail.onStep(SmtpMail::Step(step));
        }
        return 0;
    }
};

// Throws before anything is sent. QUrl leaves the host empty if the text can't be one.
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

void exchange(const SmtpMail &mail, const QByteArray &url, const std::optional<SmtpLogin> &login, const char *ways, Result &result)
{
    Source source{mail, result}; // asked until the handle is gone, which still says its farewell
    const std::unique_ptr<CURL, void (*)(CURL *)> handle(curl_easy_init(), curl_easy_cleanup);
    CURL *const easy = source.easy = handle.get();
    // The library copies these strings, so the temporary bytes may go right after the call.
    const auto text = [&](CURLoption option, const QString &value) {
        curl_easy_setopt(easy, option, value.toUtf8().constData());
    };
    trustSystemCertificates(easy, &result.missingIssuer);
    // The path is our name there. Servers refuse one without a domain, which most computers have.
    curl_easy_setopt(easy, CURLOPT_URL, (url + "/%5B127.0.0.1%5D").constData());
    curl_easy_setopt(easy, CURLOPT_PROTOCOLS_STR, "smtp,smtps");
    // An empty text also overrules a proxy from the environment.
    curl_easy_setopt(easy, CURLOPT_PROXY, "");
    curl_easy_setopt(easy, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(easy, CURLOPT_QUICK_EXIT, 1L); // a stop doesn't wait for the name server
    curl_easy_setopt(easy, CURLOPT_ERRORBUFFER, result.error);
    // With ALL the transfer fails if the server doesn't encrypt, before the log-in or the mail
    // goes out.
    curl_easy_setopt(easy, CURLOPT_USE_SSL, long(mail.security == SmtpMail::Plain ? CURLUSESSL_NONE : CURLUSESSL_ALL));
    if (login) {
        curl_easy_setopt(easy, CURLOPT_LOGIN_OPTIONS, ways);
        text(CURLOPT_USERNAME, login->user);
        text(CURLOPT_PASSWORD, QString(login->password).replace(QChar::Nbsp, u' ')); // in which some providers' pages show it (RFC 4013, 2.1)
    }
    curl_easy_setopt(easy, CURLOPT_CONNECTTIMEOUT, long(std::max<qint64>(1, mail.timeout.count())));
    setPatience(easy, mail.timeout);
    // Together with setPatience: less than one byte a second for that long counts as a timeout.
    curl_easy_setopt(easy, CURLOPT_LOW_SPEED_LIMIT, 1L);
    curl_easy_setopt(easy, CURLOPT_HEADERDATA, &result);
    curl_easy_setopt(easy, CURLOPT_HEADERFUNCTION, Result::hear);

    // Without this the library wouldn't call tellStep.
    curl_easy_setopt(easy, CURLOPT_VERBOSE, 1L);
    curl_easy_setopt(easy, CURLOPT_DEBUGDATA, &source);
    curl_easy_setopt(easy, CURLOPT_DEBUGFUNCTION, Source::tellStep);
    curl_easy_setopt(easy, CURLOPT_SOCKOPTDATA, &result.sockets);
    curl_easy_setopt(easy, CURLOPT_SOCKOPTFUNCTION, Sockets::add);
    // The progress callback calls stopped without a check, so it stays off if there is none. As
    // sendMail asks too, stopped must bear calls from two threads.
    curl_easy_setopt(easy, CURLOPT_NOPROGRESS, long(!mail.stopped));
    curl_easy_setopt(easy, CURLOPT_XFERINFODATA, &mail);
    curl_easy_setopt(easy, CURLOPT_XFERINFOFUNCTION, +[](void *mail, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
        return int(static_cast<SmtpMail *>(mail)->stopped());
    });

    // The library would mark a mail to "me@müller.de" as one for new servers only, and others on its way send it back.
    text(CURLOPT_MAIL_FROM, asciiMailAddress(mail.sender));
    curl_slist *recipients = nullptr;
    for (const QString &recipient : mail.recipients)
        recipients = curl_slist_append(recipients, asciiMailAddress(recipient).toUtf8().constData());
    const std::unique_ptr<curl_slist, void (*)(curl_slist *)> list(recipients, curl_slist_free_all);
    curl_easy_setopt(easy, CURLOPT_MAIL_RCPT, recipients);
    // Without onRefused, one refused recipient ends the transfer for all; with it, the others
    // still get the mail.
    curl_easy_setopt(easy, CURLOPT_MAIL_RCPT_ALLLOWFAILS, long(bool(mail.onRefused)));
    curl_easy_setopt(easy, CURLOPT_UPLOAD, 1L);
    curl_easy_setopt(easy, CURLOPT_READDATA, &source);
    curl_easy_setopt(easy, CURLOPT_READFUNCTION, Source::read);
    curl_easy_setopt(easy, CURLOPT_INFILESIZE_LARGE, curl_off_t(mail.message.size()));

    result.code = curl_easy_perform(easy);
}

// Each scheduled report would try an expired password anew, and a few failures may have the mailbox locked.
class RefusedLogins
{
public:
    bool has(const SmtpMail &mail)
    {
        const std::lock_guard lock(m_guard);
        const auto known = m_refused.find(keyOf(mail)); // by the wall clock, since timers rest while the computer sleeps
        // A refusal at 8:00 holds until just before 14:00. The absolute value lets it expire as
        // well if the clock was set far back.
        return known != m_refused.end() && std::abs(known->second.secsTo(QDateTime::currentDateTimeUtc())) < 6 * 3600;
    }
    void set(const SmtpMail &mail, bool refused)
    {
        const std::lock_guard lock(m_guard);
        if (refused)
            m_refused[keyOf(mail)] = QDateTime::currentDateTimeUtc();
        else
            m_refused.erase(keyOf(mail));
    }

private:
    static QStringList keyOf(const SmtpMail &mail)
    {
        const SmtpLogin login = mail.login.value_or(SmtpLogin());
        // The password belongs to the key, so a corrected one is tried at once.
        return {mail.server, QString::number(mail.port), login.user, login.password};
    }

    std::mutex m_guard;
    std::map<QStringList, QDateTime> m_refused;
};

} // namespace

// Returns the log-in that the server accepted, or none if the mail went out without an AUTH
// command.
std::optional<SmtpLogin> sendMail(const SmtpMail &mail)
{
    const QByteArray url = address(mail);
    if (mail.recipients.isEmpty())
        throw SmtpRefusal(tr("The mail has no recipient."));
    std::optional<SmtpLogin> login = mail.login;
    const auto loginRefused = [&login](const QString &text) {
        return SmtpLoginRefused(login && login->password.isEmpty() // as after a backup came to another machine
            ? tr("The log-in of the mail account isn't known on this computer. Please enter user name and password in the account's settings.") : text);
    };
    static RefusedLogins refusedLogins;
    if (mail.sparesAccount && refusedLogins.has(mail))
        throw loginRefused(tr("The mail server has refused the user name and password, and isn't asked again for some hours. Please check the "
                              "account's settings."));
    const QString mailbox = login && !login->user.isEmpty() ? login->user : mail.sender; // a server has many, each with its own log-in
    // Not Kerberos, which many servers of companies offer: the library would try nothing else.
    constexpr const char *bare = "AUTH=PLAIN;AUTH=LOGIN", *hidden = "AUTH=DIGEST-MD5;AUTH=CRAM-MD5;AUTH=NTLM",
                         *any = "AUTH=DIGEST-MD5;AUTH=CRAM-MD5;AUTH=NTLM;AUTH=PLAIN;AUTH=LOGIN";
    // Many servers offer hidden ways and can't check them, since they keep no readable passwords.
    const bool isEncrypted = mail.security != SmtpMail::Plain;
    // An encrypted connection starts with the bare ways and goes on to any only if the server
    // offers neither. hidesPassword skips that first step, and without encryption it leaves only
    // the hidden ways.
    const char *ways = mail.hidesPassword ? (isEncrypted ? any : hidden) : isEncrypted ? bare : any;
    for (;;) {
        // New in each round, so that no refusal or flag of the last one decides about this one.
        // The worker writes to it and is declared after it, so it goes first.
        Result result;
        Worker worker([&](Worker &) {
            QByteArrayList issuers;
            do
                exchange(mail, url, login, ways, result);
            // The field is emptied for the next attempt, which may miss another issuer.
            while (result.code == CURLE_PEER_FAILED_VERIFICATION
                   && loadIssuer(std::exchange(result.missingIssuer, {}), issuers, {}, QString::fromLatin1(url), mail.stopped));
        });
        bool isCut = false;
        while (!worker.wait(std::chrono::milliseconds(100), Serve::Messages)) {
            if (mail.stopped && mail.stopped()) {
                result.sockets.cut();
                isCut = true;
            }
        }
        worker.finish();
        // The library also gives this code when the server offers none of the allowed ways; then
        // no refusal was heard.
        const bool isNoWayOffered = result.code == CURLE_LOGIN_DENIED && result.refusal.isEmpty();
        // This sets any in each case but repeats only after bare, so it happens once at most.
        if (isNoWayOffered && std::exchange(ways, any) == bare)
            continue;
        if (isNoWayOffered)
            throw Exception(mail.hidesPassword && !isEncrypted
                ? tr("Nothing was sent: over this connection the mail server takes only passwords that anybody on the way could read. Please choose "
                     "StartTls or SSL in the account's settings.")
                : tr("The mail server offers no way to log on with a user name and password."));
        const bool isLoginRefused = result.code == CURLE_LOGIN_DENIED && !result.refusal.startsWith('4'); // "454": it can't tell for now
        // Success removes the entry. Other failures say nothing about the password and leave the
        // record alone.
        if (result.code == CURLE_OK || isLoginRefused)
            refusedLogins.set(mail, isLoginRefused);
        if (result.code == CURLE_OK)
            return result.asksLogin ? login : std::nullopt;
        // If the server had already refused something before the cut, that is told instead.
        if (result.code == CURLE_ABORTED_BY_CALLBACK || (isCut && result.refusal.isEmpty()))
            throw Abort();
        // A server that says why before it hangs up has left a refusal, and so gets to SmtpRefusal
        // below.
        if (result.refusal.isEmpty() && (result.code == CURLE_RECV_ERROR || result.code == CURLE_SEND_ERROR))
            throw SmtpConnectionLost(reason(mail, result));
        if (result.code != CURLE_LOGIN_DENIED && !result.refusal.isEmpty())
            throw SmtpRefusal(reason(mail, result));
        if (result.isSilent() || result.code == CURLE_COULDNT_RESOLVE_HOST || result.code == CURLE_COULDNT_CONNECT)
            throw SmtpUnreached(reason(mail, result));
        // This includes a log-in answered with a 4xx code. Past this line, the user name and
        // password themselves were refused.
        if (!isLoginRefused)
            throw Exception(reason(mail, result));
        const SmtpLogin sent = login.value_or(SmtpLogin());
        const HttpLogin refused{HttpLogin::Basic, sent.user.toUtf8(), sent.password.toUtf8()};
        const LoginQuestion question{.server = QString::fromUtf8(url), .realm = mailbox, .refusal = QString::fromUtf8(result.refusal)};
        const std::optional<HttpLogin> next = mail.askLogin ? findLogin(question, refused, true) : std::nullopt;
        if (!next)
            throw loginRefused(tr("The mail server doesn't accept the user name and password. %1").arg(reason(mail, result)));
        // The next round tries it, until one is accepted or findLogin has none.
        login = SmtpLogin{QString::fromUtf8(next->user), QString::fromUtf8(next->password)};
    }
}

} // namespace platform
