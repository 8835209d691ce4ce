#include "platform/network/Ftp.h"
#include "platform/objects/Text.h"
#include <QBuffer>
#include <QSaveFile>
#include <QUrl>
#include <curl/curl.h>

using namespace std::chrono_literals;

namespace platform {

constexpr qint64 LongestListing = 128 << 20;

struct FtpClient::Connection
{
    const std::unique_ptr<CURLM, CURLMcode (*)(CURLM *)> multi{curl_multi_init(), curl_multi_cleanup}; // keeps it open
    const std::unique_ptr<CURL, void (*)(CURL *)> easy{curl_easy_init(), curl_easy_cleanup};
};

struct FtpClient::Request
{
    QByteArrayList commands{};
    QByteArray file{};        // none: the folder
    QIODevice *data = nullptr; // none: only the commands
    bool sends = false;
    const char *listCommand = nullptr;
    qint64 offset = 0;
};

FtpClient::FtpClient() = default;

FtpClient::~FtpClient()
{
    close();
}

bool FtpClient::open()
{
    close();
    m_aborted.reset();
    return changeFolder({});
}

void FtpClient::close()
{
    if (m_connection)
        curl_easy_setopt(m_connection->easy.get(), CURLOPT_VERBOSE, 0L);
    m_connection.reset();
    m_folder.clear();
}

bool FtpClient::changeFolder(const QByteArray &path)
{
    m_toldFolder.clear();
    if (!command(path.isEmpty() ? QByteArrayList{"PWD"} : QByteArrayList{"CWD " + path, "PWD"}))
        return false;
    m_folder = m_toldFolder.isEmpty() ? path : m_toldFolder;
    return true;
}

std::optional<QByteArray> FtpClient::list(bool hidden)
{
    QBuffer listing;
    listing.open(QIODevice::WriteOnly);
    return perform({.data = &listing, .listCommand = hidden ? "LIST -a" : "LIST"}) ? std::optional(listing.data()) : std::nullopt;
}

bool FtpClient::download(const QByteArray &remote, const QString &fileName, qint64 offset)
{
    QFile rest(fileName);
    QSaveFile whole(fileName);
    QFileDevice &file = offset ? static_cast<QFileDevice &>(rest) : whole;
    const bool opened = offset ? rest.resize(offset) && rest.open(QIODevice::Append) : whole.open(QIODevice::WriteOnly);
    if (opened && perform({.file = remote, .data = &file, .offset = offset}) && (offset ? rest.flush() : whole.commit()))
        return true;
    return file.error() != QFileDevice::NoError && fail(tr("Cannot write %1: %2").arg(fileName, file.errorString()));
}

bool FtpClient::upload(const QString &fileName, const QByteArray &remote)
{
    QFile file(fileName);
    if (!file.open(QIODevice::ReadOnly))
        return fail(tr("Cannot read %1: %2").arg(fileName, file.errorString()));
    return perform({.file = remote, .data = &file, .sends = true});
}

bool FtpClient::command(const QByteArrayList &lines)
{
    return perform({.commands = lines});
}

bool FtpClient::fail(const QString &why)
{
    m_replyCode = 0;
    m_replyText = why;
    return false;
}

void FtpClient::heard(const QByteArray &line)
{
    if (const int code = line.left(3).toInt(); code >= 100) {
        m_replyCode = code;
        m_replyText = QString::fromUtf8(line);
    }
    if (const qsizetype from = line.indexOf('"') + 1; line.startsWith("257") && from)
        m_toldFolder = line.mid(from, line.lastIndexOf('"') - from).replace("\"\"", "\"");
    if (onLine)
        onLine(line.startsWith("> PASS ") ? QStringLiteral("> PASS *") : QString::fromUtf8(line));
}

bool FtpClient::perform(const Request &request)
{
    // The connection may be a new one, so each request names its folder.
    const QByteArrayList commands = (m_folder.isEmpty() ? QByteArrayList() : QByteArrayList{"CWD " + m_folder}) + request.commands;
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
    curl_easy_setopt(easy, CURLOPT_PROXY, "");
    curl_easy_setopt(easy, CURLOPT_NOSIGNAL, 1L);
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
        return request.data ? size_t(request.data->write(bytes, qint64(size))) : size;
    });

    m_replyCode = 0;
    const auto result = CURLcode(transfer(request));
    if (result == CURLE_OK)
        return true;
    if (result == CURLE_ABORTED_BY_CALLBACK)
        return fail(tr("426 Operation aborted."));
    if (result == CURLE_WRITE_ERROR && request.listCommand)
        return fail(tr("The server's listing has no end."));
    return m_replyCode < 400 && fail(QString::fromUtf8(curl_easy_strerror(result)));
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
    while (!waitFor(m_aborted, 0ms) && (!onProgress || onProgress(request.data ? request.data->pos() : 0))) {
        int count = 0;
        curl_multi_perform(multi, &count);
        if (const CURLMsg *done = curl_multi_info_read(multi, &count))
            return done->data.result;
        curl_multi_poll(multi, nullptr, 0, 20, nullptr);
    }
    return CURLE_ABORTED_BY_CALLBACK;
}

int ftpPort(const QString &text)
{
    const int port = text.trimmed().toUShort();
    return port ? port : 21;
}

} // namespace platform
