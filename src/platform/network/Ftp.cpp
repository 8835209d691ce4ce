#include "platform/network/Ftp.h"
#include "platform/network/Curl.h"
#include "platform/objects/Digits.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include <QBuffer>
#include <QDeadlineTimer>
#include <QFile>
#include <QRandomGenerator>
#include <QRegularExpression>
#include <QUrl>
#include <fcntl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

using namespace std::chrono_literals;

namespace platform {

constexpr qint64 LongestListing = 128 << 20, LongFile = 1 << 20;
constexpr long BufferSize = 64 << 10; // made anew for each file: a larger one would be mapped and unmapped each time

struct FtpClient::Connection
{
    const std::unique_ptr<CURLM, CURLMcode (*)(CURLM *)> multi{curl_multi_init(), curl_multi_cleanup}; // keeps it open
    const std::unique_ptr<CURL, void (*)(CURL *)> easy{curl_easy_init(), curl_easy_cleanup};
    bool talked = false;
    QDeadlineTimer serveAgain{0};
};

struct FtpClient::Request
{
    QByteArrayList commands{};
    QByteArray file{};        // none: the folder
    QIODevice *data = nullptr; // none: only the commands
    bool sends = false;
    const char *listCommand = nullptr;
    qint64 offset = 0;
    Where where = InFolder;
};

static bool openFile(QFile &file, const QByteArray &name, int flags, QIODevice::OpenMode mode)
{
    const int descriptor = ::open(name.constData(), flags | O_CLOEXEC | O_NONBLOCK, 0666); // a pipe would never open
    return descriptor >= 0 && file.open(descriptor, mode | QIODevice::Unbuffered, QFile::AutoCloseHandle);
}

static FtpClient::Where whereOf(const QByteArray &path)
{
    return path.startsWith('/') ? FtpClient::Anywhere : FtpClient::InFolder;
}

FtpClient::FtpClient() = default;

FtpClient::~FtpClient()
{
    close();
}

bool FtpClient::open()
{
    close();
    m_aborted.reset();
    m_lacksMlst = m_filesPass = false;
    m_reply = {};
    if (changeFolder({}))
        return true;
    static const QRegularExpression secure(QStringLiteral("^534|^SSH|ssl|tls|encrypt|clear.?text|use auth"), QRegularExpression::CaseInsensitiveOption);
    const QString told = m_replyCode ? m_replyText : QString::fromUtf8(m_reply.text());
    if ((m_replyCode || told.startsWith(u"SSH")) && told.contains(secure))
        m_replyText = tr("The server demands an encrypted connection, and only plain FTP is supported. (%1)").arg(told);
    return false;
}

void FtpClient::close()
{
    if (m_connection)
        curl_easy_setopt(m_connection->easy.get(), CURLOPT_VERBOSE, 0L);
    shutSockets(SHUT_RD); // QUIT is sent, and no answer waited for
    m_connection.reset();
    m_folder.clear();
}

void FtpClient::abort()
{
    m_aborted.set();
    shutSockets(SHUT_RDWR); // the library waits for a transfer's last answer without calling us
}

int FtpClient::socket() const
{
    const std::lock_guard lock(m_socketsGuard);
    return m_sockets.empty() ? -1 : m_sockets.front();
}

void FtpClient::shutSockets(int how)
{
    const std::lock_guard lock(m_socketsGuard);
    for (const int each : m_sockets)
        shutdown(each, how);
}

void FtpClient::watchSockets()
{
    CURL *const easy = m_connection->easy.get();
    curl_easy_setopt(easy, CURLOPT_SOCKOPTDATA, this);
    curl_easy_setopt(easy, CURLOPT_SOCKOPTFUNCTION, +[](void *client, curl_socket_t made, curlsocktype) {
        auto &self = *static_cast<FtpClient *>(client);
        fcntl(made, F_SETFD, FD_CLOEXEC);
        const std::lock_guard lock(self.m_socketsGuard);
        if (!self.m_greeted)
            self.m_sockets.push_back(made);
        return int(CURL_SOCKOPT_OK);
    });
    curl_easy_setopt(easy, CURLOPT_CLOSESOCKETDATA, this);
    curl_easy_setopt(easy, CURLOPT_CLOSESOCKETFUNCTION, +[](void *client, curl_socket_t ended) {
        auto &self = *static_cast<FtpClient *>(client);
        const std::lock_guard lock(self.m_socketsGuard);
        if (std::erase(self.m_sockets, ended) && self.m_sockets.empty())
            self.m_greeted = false;
        return ::close(ended);
    });
}

std::optional<QByteArray> FtpClient::system()
{
    return command({"SYST"}, Anywhere) ? std::optional(m_replyText.mid(4).toUtf8()) : std::nullopt;
}

bool FtpClient::changeFolder(const QByteArray &path)
{
    m_toldFolder.clear();
    if (!command(path.isEmpty() ? QByteArrayList{"PWD"} : QByteArrayList{"CWD " + path, "PWD"}, whereOf(path)))
        return false;
    m_folder = m_toldFolder.isEmpty() ? path : m_toldFolder;
    return true;
}

std::optional<QByteArray> FtpClient::list(bool hidden)
{
    return listing({}, hidden);
}

std::optional<QByteArray> FtpClient::listOf(const QByteArray &folder, bool hidden)
{
    return listing({.commands = {"CWD " + folder}, .where = whereOf(folder)}, hidden);
}

std::optional<QByteArray> FtpClient::listing(const Request &folder, bool hidden)
{
    const auto lines = linesOf(folder, hidden ? "LIST -a" : "LIST");
    const bool isRefused = !lines && m_replyCode >= 450 && m_cutListing.isEmpty();
    const bool isTakenForName = hidden && (isRefused || (lines && lines->trimmed().isEmpty())); // as some servers do with the option
    return isTakenForName ? linesOf(folder, "LIST") : lines;
}

std::optional<QByteArray> FtpClient::linesOf(Request request, const char *command)
{
    QBuffer lines;
    lines.open(QIODevice::WriteOnly);
    request.data = &lines;
    request.listCommand = command;
    m_cutListing.clear();
    if (!perform(request))
        return {};
    // The library takes every 450 for an empty folder, and servers tell some failures as success.
    const auto says = [this](const char *words) { return m_replyText.contains(QLatin1String(words), Qt::CaseInsensitive); };
    if ((m_replyCode >= 400 && !says("no files")) || says("failed to open") || says("output truncated")) {
        m_replyCode = std::max(m_replyCode, 450);
        if (says("output truncated"))
            m_cutListing = lines.data();
        return {};
    }
    return lines.data();
}

std::optional<qint64> FtpClient::size(const QByteArray &remote)
{
    bool isNumber = false;
    const qint64 size = command({"TYPE I", "SIZE " + remote}, whereOf(remote)) ? m_replyText.mid(4).toLongLong(&isNumber) : 0;
    return isNumber && size >= 0 ? std::optional(size) : std::nullopt;
}

std::optional<qint64> FtpClient::modified(const QByteArray &remote)
{
    static const QRegularExpression told(QStringLiteral("(?:^213 |[ ;]modify=)(\\d{14})"), QRegularExpression::CaseInsensitiveOption);
    const auto answerTo = [&](const char *verb) -> std::optional<qint64> {
        if (!command({verb + remote}, whereOf(remote)))
            return {};
        QDateTime time = QDateTime::fromString(told.match(QString::fromUtf8(m_reply.text())).captured(1), QStringLiteral("yyyyMMddhhmmss"));
        time.setTimeSpec(Qt::UTC);
        return time.isValid() ? std::optional(time.toSecsSinceEpoch()) : std::nullopt;
    };
    if (const auto exact = m_lacksMlst ? std::nullopt : answerTo("MLST "))
        return exact;
    m_lacksMlst |= m_replyCode == 500 || m_replyCode == 502;
    return answerTo("MDTM ");
}

bool FtpClient::download(const QByteArray &remote, const QByteArray &fileName, qint64 offset)
{
    const auto cannotWrite = [&](const QString &why) { return fail(tr("Cannot write %1: %2").arg(QString::fromUtf8(fileName), why)); };
    struct stat old;
    const bool replaces = !offset && !stat(fileName.constData(), &old);
    if (replaces && !S_ISREG(old.st_mode))
        return cannotWrite(tr("It is no file."));
    const std::unique_ptr<char, void (*)(void *)> real(replaces ? realpath(fileName.constData(), nullptr) : nullptr, free);
    const QByteArray target = real ? QByteArray(real.get()) : fileName;
    const QByteArray written = !replaces ? target
        : target.left(target.lastIndexOf('/') + 1) + ".download-" + QByteArray::number(QRandomGenerator::global()->generate64(), 36);

    QFile file;
    if (!openFile(file, written, O_WRONLY | (offset ? 0 : O_CREAT | O_EXCL), QIODevice::WriteOnly)
        || (offset && !(file.resize(offset) && file.seek(offset))))
        return cannotWrite(qt_error_string());
    if (replaces)
        takeRights(file.handle(), target);
    if (perform({.file = remote, .data = &file, .offset = offset, .where = whereOf(remote)})) {
        if (!replaces || (!fdatasync(file.handle()) && !rename(written.constData(), target.constData())))
            return true;
        cannotWrite(qt_error_string());
    } else if (file.error() != QFileDevice::NoError) {
        cannotWrite(file.errorString());
    }
    if (replaces || !file.size())
        unlink(written.constData());
    return false;
}

bool FtpClient::upload(const QByteArray &fileName, const QByteArray &remote, qint64 offset)
{
    m_upload = Upload::None;
    const auto cannotRead = [&](const QString &why) { return fail(tr("Cannot read %1: %2").arg(QString::fromUtf8(fileName), why)); };
    QFile file;
    if (!openFile(file, fileName, O_RDONLY, QIODevice::ReadOnly))
        return cannotRead(qt_error_string());
    if (struct stat state; fstat(file.handle(), &state) || !S_ISREG(state.st_mode))
        return cannotRead(tr("It is no file."));
    if (!file.seek(offset) || !perform({.file = remote, .data = &file, .sends = true, .offset = offset, .where = whereOf(remote)}))
        return file.error() != QFileDevice::NoError && cannotRead(file.errorString());
    // Where a firewall cuts off what is long, the server takes that for the file's end. To ask after each short file would take its time.
    const qint64 sent = file.pos();
    const auto progress = std::exchange(onProgress, {});
    const qint64 arrived = sent > LongFile ? size(remote).value_or(sent) : sent;
    onProgress = progress;
    return arrived >= sent || fail(tr("Only %1 of %2 bytes have arrived. A firewall may cut off long files.").arg(arrived).arg(sent));
}

bool FtpClient::command(const QByteArrayList &lines, Where where)
{
    return perform({.commands = lines, .where = where});
}

bool FtpClient::fail(const QString &why)
{
    m_replyCode = 0;
    m_replyText = why;
    return false;
}

void FtpClient::heard(const QByteArray &line)
{
    if (line.startsWith("> "))
        m_reply = {}, m_replyCode = 0, m_anyAnswerWillDo = !m_refusal.isEmpty() || line.startsWith("> OPTS ") || line == "> NOOP";
    else
        m_reply.hear(line);
    if (const int code = line.left(3).toInt(); code >= 100) {
        m_replyCode = code;
        m_replyText = QString::fromUtf8(code < 400 ? line : m_reply.text());
        if (code >= 400 && !m_anyAnswerWillDo)
            m_refusal = m_replyText;
        if (m_upload == Upload::Asked)
            m_upload = code < 400 ? Upload::Accepted : Upload::None;
    }
    if (line.startsWith("SSH-")) // waits for our side's greeting, as the library does for an FTP server's
        shutSockets(SHUT_RDWR);
    m_greeted = m_connection->talked = true;
    m_justLoggedIn |= line.startsWith("> USER ");
    if (line.startsWith("> STOR ") || line.startsWith("> APPE "))
        m_upload = Upload::Asked;
    if (const qsizetype from = line.indexOf('"') + 1; line.startsWith("257") && from)
        m_toldFolder = line.mid(from, line.lastIndexOf('"') - from).replace("\"\"", "\"");
    if (onLine)
        onLine(line.startsWith("> PASS ") ? QStringLiteral("> PASS *Hidden*") : QString::fromUtf8(line));
}

bool FtpClient::perform(const Request &request)
{
    // On a connection that has carried nothing but files with whole paths, the library would go home after our commands, and hide their answer.
    const bool wholePath = request.file.startsWith('/');
    if (m_justLoggedIn && !wholePath && request.commands != QByteArrayList{"PWD"} && !command({"PWD"}, Anywhere))
        return false;
    // The connection may be a new one, so each request names its folder.
    const bool namesFolder = request.where == InFolder && !m_folder.isEmpty();
    QByteArrayList commands = namesFolder ? QByteArrayList{"CWD " + m_folder} : QByteArrayList();
    if (!isOpen()) // until then Windows reads names in its own character set; "*": others know no such command
        commands.prepend("*OPTS UTF8 ON");
    for (const QByteArray &line : request.commands) // without "*" the library would hang up after a refusal
        commands += request.data || line.startsWith('*') ? line : '*' + line;
    const QByteArray login = user.toUtf8(), secret = password.toUtf8(), said = commands.join() + request.file + login + secret;
    if (said.contains('\r') || said.contains('\n') || said.contains('\0'))
        return fail(tr("FTP can't handle names with a line break."));
    QUrl server;
    server.setScheme(QStringLiteral("ftp"));
    server.setHost(host.trimmed());
    server.setPort(port);
    if (server.host().isEmpty() || !server.isValid())
        return fail(tr("\"%1\" is no address of an FTP server.").arg(host));

    if (!m_connection)
        m_connection = std::make_unique<Connection>();
    CURL *const easy = m_connection->easy.get();
    curl_easy_reset(easy);
    curl_easy_setopt(easy, CURLOPT_URL, QByteArray(server.toEncoded() + '/' + request.file.toPercentEncoding()).constData());
    char error[CURL_ERROR_SIZE] = ""; // names host and port
    curl_easy_setopt(easy, CURLOPT_ERRORBUFFER, error);
    const auto forget = qScopeGuard([&] { curl_easy_setopt(easy, CURLOPT_ERRORBUFFER, nullptr); });
    curl_easy_setopt(easy, CURLOPT_PROXY, "");
    curl_easy_setopt(easy, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(easy, CURLOPT_QUICK_EXIT, 1L); // an abort doesn't wait for the name server
    curl_easy_setopt(easy, CURLOPT_BUFFERSIZE, BufferSize);
    curl_easy_setopt(easy, CURLOPT_UPLOAD_BUFFERSIZE, BufferSize);
    watchSockets();
    curl_easy_setopt(easy, CURLOPT_TCP_KEEPALIVE, 1L); // routers forget a connection of commands that is silent during a long transfer
    curl_easy_setopt(easy, CURLOPT_USERNAME, login.constData());
    curl_easy_setopt(easy, CURLOPT_PASSWORD, secret.constData());
    curl_easy_setopt(easy, CURLOPT_FTP_FILEMETHOD, long(CURLFTPMETHOD_NOCWD));
    curl_easy_setopt(easy, CURLOPT_FTPPORT, passive ? nullptr : "-");
    const long seconds = long(std::max<qint64>(1, timeout.count()));
    for (const CURLoption limit : {CURLOPT_CONNECTTIMEOUT, CURLOPT_SERVER_RESPONSE_TIMEOUT, CURLOPT_LOW_SPEED_TIME})
        curl_easy_setopt(easy, limit, seconds);
    curl_easy_setopt(easy, CURLOPT_LOW_SPEED_LIMIT, 1L);
    curl_easy_setopt(easy, CURLOPT_VERBOSE, 1L);
    curl_easy_setopt(easy, CURLOPT_DEBUGDATA, this);
    curl_easy_setopt(easy, CURLOPT_DEBUGFUNCTION, +[](CURL *, curl_infotype kind, char *bytes, size_t size, void *self) {
        if (kind == CURLINFO_HEADER_IN || kind == CURLINFO_HEADER_OUT)
            static_cast<FtpClient *>(self)->heard((kind == CURLINFO_HEADER_OUT ? "> " : "") + QByteArray(bytes, qsizetype(size)).trimmed());
        return 0;
    });

    curl_slist *quoted = nullptr;
    for (const QByteArray &line : commands)
        quoted = curl_slist_append(quoted, line.constData());
    const std::unique_ptr<curl_slist, void (*)(curl_slist *)> list(quoted, curl_slist_free_all);
    curl_easy_setopt(easy, CURLOPT_QUOTE, quoted);
    curl_easy_setopt(easy, CURLOPT_CUSTOMREQUEST, request.listCommand);
    curl_easy_setopt(easy, CURLOPT_UPLOAD, long(request.sends));
    if (!request.data)
        curl_easy_setopt(easy, CURLOPT_NOBODY, 1L);
    // Without SIZE, which saves a quarter of a small file's time: the server's last answer tells whether all has come.
    curl_easy_setopt(easy, CURLOPT_IGNORE_CONTENT_LENGTH, long(!request.offset));
    if (request.sends)
        curl_easy_setopt(easy, CURLOPT_APPEND, long(request.offset > 0));
    else
        curl_easy_setopt(easy, CURLOPT_RESUME_FROM_LARGE, curl_off_t(request.offset));
    curl_easy_setopt(easy, CURLOPT_READDATA, request.data);
    curl_easy_setopt(easy, CURLOPT_READFUNCTION, +[](char *bytes, size_t, size_t size, void *file) {
        const qint64 count = static_cast<QIODevice *>(file)->read(bytes, qint64(size));
        return count < 0 ? size_t(CURL_READFUNC_ABORT) : size_t(count);
    });
    curl_easy_setopt(easy, CURLOPT_WRITEDATA, &request);
    curl_easy_setopt(easy, CURLOPT_WRITEFUNCTION, +[](char *bytes, size_t, size_t size, void *asked) {
        const Request &request = *static_cast<const Request *>(asked);
        if (request.listCommand && request.data->size() > LongestListing)
            return size_t(0);
        // Only the write after a short one tells that the disk is full.
        for (qint64 done = 0, count; request.data && done < qint64(size); done += count) {
            if ((count = request.data->write(bytes + done, qint64(size) - done)) <= 0)
                return size_t(0);
        }
        return size;
    });

    m_replyCode = 0;
    m_refusal.clear();
    const auto result = CURLcode(transfer(request));
    if (result == CURLE_OK && !request.data && !m_refusal.isEmpty()) {
        m_replyCode = m_refusal.left(3).toInt();
        m_replyText = m_refusal;
        return false;
    }
    if (result == CURLE_OK) {
        m_justLoggedIn &= wholePath;
        m_filesPass |= bool(request.data);
        return true;
    }
    if (result == CURLE_ABORTED_BY_CALLBACK || m_aborted.isSet())
        return fail(tr("426 Operation aborted."));
    if (result == CURLE_WRITE_ERROR && request.listCommand)
        return fail(tr("The server's listing has no end."));
    if (result == CURLE_SEND_ERROR && m_upload == Upload::Accepted && request.sends && m_replyCode < 400)
        return fail(tr("The server takes no more of the file. Its disk may be full, or the connection has dropped."));
    const bool awaitsData = m_reply.code() == 227 || m_reply.code() == 229; // the server has named a port, and nothing was asked since
    if (!m_filesPass && awaitsData && (result == CURLE_COULDNT_CONNECT || result == CURLE_OPERATION_TIMEDOUT))
        return fail(tr("A firewall lets commands through, but no files. Try it without passive FTP, or ask the provider to open the passive ports."));
    return m_replyCode < 400 && fail(transferError(result, error));
}

int FtpClient::transfer(const Request &request)
{
    CURLM *const multi = m_connection->multi.get();
    CURL *const easy = m_connection->easy.get();
    curl_multi_add_handle(multi, easy);
    const auto leave = qScopeGuard([&] {
        curl_easy_setopt(easy, CURLOPT_VERBOSE, 0L); // the farewell is no answer to the request
        curl_multi_remove_handle(multi, easy);
    });
    // Serving messages in each round would cost more than a small file does.
    const auto isAborted = [&] {
        if (!m_connection->serveAgain.hasExpired())
            return false;
        m_connection->serveAgain.setRemainingTime(5ms);
        return waitFor(m_aborted, 0ms);
    };
    if (m_aborted.isSet())
        return CURLE_ABORTED_BY_CALLBACK;
    int quietRounds = 0;
    while (!isAborted() && (!onProgress || onProgress(request.data ? request.data->pos() : 0))) {
        int count = 0;
        curl_multi_perform(multi, &count);
        if (const CURLMsg *done = curl_multi_info_read(multi, &count))
            return done->data.result;
        // Soon after an answer the library may have its next step ready, and yet wait for no socket at all.
        quietRounds = std::exchange(m_connection->talked, false) ? 0 : std::min(quietRounds + 1, 6);
        if (quietRounds >= 2)
            curl_multi_poll(multi, nullptr, 0, 1 << (quietRounds - 1), nullptr);
    }
    return CURLE_ABORTED_BY_CALLBACK;
}

int ftpPort(const QString &text)
{
    const int port = latinDigits(text).trimmed().toUShort();
    return port ? port : 21;
}

} // namespace platform
