// A web server of the test's own, on a port that the system chose; also a proxy, whose paths are whole addresses.
//
//     WebServer server;
//     server.set("/", {.body = "<p>Hello</p>"});
//     server.set("/old", {.status = 301, .lines = {"Location: /"}});
//     fetch({.url = server.url("/old")});
//     EXPECT_EQ(server.requests().size(), 2);
#pragma once
#include <QByteArray>
#include <QList>
#include <QMap>
#include <QString>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

struct WebRequest
{
    QByteArray method, path; // the path with its query
    QList<QByteArray> lines;
    QByteArray body;
    int connection = 0; // requests over one connection have one number

    QByteArray value(const QByteArray &name) const
    {
        for (const QByteArray &line : lines) {
            if (line.toLower().startsWith(name.toLower() + ':'))
                return line.mid(name.size() + 1).trimmed();
        }
        return {};
    }
};

struct WebAnswer
{
    int status = 200;
    QList<QByteArray> lines{}; // "Name: value"; Content-Length comes by itself
    QByteArray body{};
    bool chunked = false;
    qsizetype breakAfter = -1;         // hangs up after so many bytes of the body
    std::chrono::milliseconds delay{}; // before the answer
    std::chrono::milliseconds pause{}; // after each `piece` bytes of the body
    // Has to be above zero, since the loop in send() moves on by it.
    qsizetype piece = 1000;
    QByteArray raw{}; // sent in place of all that; then it hangs up
};

// For an answer with the line "Content-Encoding: gzip".
inline QByteArray gzipped(const QByteArray &text)
{
    // gzip ends with the CRC-32 of the unpacked text, worked out here bit by bit.
    quint32 sum = ~0u;
    for (const char c : text) {
        sum ^= uchar(c);
        for (int bit = 0; bit < 8; ++bit)
            sum = sum >> 1 ^ (sum & 1 ? 0xEDB88320 : 0);
    }
    // Copied as it lies in memory; gzip wants the low byte first, so this counts on a
    // little-endian machine.
    const quint32 end[] = {~sum, quint32(text.size())};
    const QByteArray packed = qCompress(text); // length, two bytes of zlib's head, the data, a sum
    // Only the bare deflate data is kept: 6 bytes go in front and 4 at the end, so of 30 bytes the
    // 20 from offset 6 on remain. The head's length is given because it contains null bytes.
    return QByteArray("\x1f\x8b\x08\0\0\0\0\0\0\x03", 10) + packed.mid(6, packed.size() - 10)
        + QByteArray(reinterpret_cast<const char *>(end), 8);
}

// The first thread accepts connections and gives each one a thread of its own, which answers its
// requests one after another. The mutex guards what these threads share with the test: the
// answers, the requests, the open connections and the stop flag.
class WebServer
{
public:
    using Handler = std::function<WebAnswer(const WebRequest &)>; // called on the server's threads

    WebServer()
    {
        m_socket = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        // The port is still 0 here, so the system picks a free one, and getsockname() tells which.
        if (bind(m_socket, reinterpret_cast<sockaddr *>(&address), size) || listen(m_socket, 256)
            || getsockname(m_socket, reinterpret_cast<sockaddr *>(&address), &size))
            qFatal("The test's web server doesn't start");
        m_port = ntohs(address.sin_port);
        m_threads.emplace_back([this] { acceptAll(); });
    }
    ~WebServer()
    {
        {
            // Let go before the joins, because each connection's thread needs it to finish. The
            // sockets are only shut down here, which wakes a waiting recv(); their own threads
            // close them.
            const std::lock_guard lock(m_mutex);
            m_stopped = true;
            for (const int connection : m_connections)
                shutdown(connection, SHUT_RDWR);
        }
        m_stop.notify_all();
        // On Linux this wakes accept4(), which then fails.
        shutdown(m_socket, SHUT_RDWR);
        m_threads.front().join(); // after it no other thread is added
        for (size_t i = 1; i < m_threads.size(); ++i)
            m_threads[i].join();
        close(m_socket);
    }

    int port() const { return m_port; }
    QString address() const { return QStringLiteral("127.0.0.1:%1").arg(m_port); }
    QString url(const QString &path = QStringLiteral("/")) const { return QStringLiteral("http://") + address() + path; }

    // The path as it is asked for, else the path without its query; other paths answer 404.
    void set(const QByteArray &path, const WebAnswer &answer)
    {
        serve(path, [answer](const WebRequest &) { return answer; });
    }
    void serve(const QByteArray &path, Handler handler)
    {
        const std::lock_guard lock(m_mutex);
        m_answers[path] = std::move(handler);
    }
    QList<WebRequest> requests() const
    {
        const std::lock_guard lock(m_mutex);
        return m_requests;
    }
    void forgetRequests()
    {
        const std::lock_guard lock(m_mutex);
        m_requests.clear();
    }

private:
    void acceptAll()
    {
        for (int number = 1;; ++number) {
            const int connection = accept4(m_socket, nullptr, nullptr, SOCK_CLOEXEC);
            // Taken before the flag is read: a new connection is either in the list when the
            // destructor goes through it, or closed right here.
            const std::lock_guard lock(m_mutex);
            if (m_stopped || connection < 0) {
                if (connection >= 0)
                    close(connection);
                return;
            }
            m_connections.append(connection);
            m_threads.emplace_back([this, connection, number] {
                QByteArray buffer;
                while (serve(connection, number, buffer)) {
                }
                const std::lock_guard lock(m_mutex);
                // Removed and closed under one lock, so the destructor can't shut down a number
                // that the system has already given to something else.
                m_connections.removeOne(connection);
                close(connection);
            });
        }
    }

    static bool readMore(int connection, QByteArray &buffer)
    {
        char bytes[16384];
        const ssize_t length = recv(connection, bytes, sizeof bytes, 0);
        if (length > 0)
            buffer.append(bytes, length);
        return length > 0;
    }

    bool serve(int connection, int number, QByteArray &buffer)
    {
        while (!buffer.contains("\r\n\r\n")) {
            if (!readMore(connection, buffer))
                return false;
        }
        WebRequest request;
        const qsizetype end = buffer.indexOf("\r\n\r\n");
        request.lines = buffer.first(end).replace('\r', "").split('\n');
        const QList<QByteArray> first = request.lines.takeFirst().split(' ');
        request.method = first.value(0);
        request.path = first.value(1);
        request.connection = number;
        // 0 without such a line. With the head's end at 50 and a length of 7, the request is
        // complete at 61 bytes.
        const qsizetype length = request.value("Content-Length").toLongLong();
        while (buffer.size() < end + 4 + length) {
            if (!readMore(connection, buffer))
                return false;
        }
        request.body = buffer.mid(end + 4, length);
        // What remains is the start of the next request, if the client sent it without waiting.
        buffer.remove(0, end + 4 + length);

        Handler handler = [](const WebRequest &) { return WebAnswer{.status = 404, .body = "Not here"}; };
        {
            const std::lock_guard lock(m_mutex);
            // Stored before the answer goes out, so a test that has its answer also finds the
            // request.
            m_requests.append(request);
            const QByteArray path = m_answers.contains(request.path) ? request.path : request.path.split('?').first();
            handler = m_answers.value(path, handler);
        }
        // Called without the lock, so a handler may use set() or requests() itself, and a slow one
        // doesn't hold up other connections.
        return send(connection, request, handler(request));
    }

    // False when the connection has to end.
    bool send(int connection, const WebRequest &request, const WebAnswer &answer)
    {
        if (!wait(answer.delay))
            return false;
        if (!answer.raw.isEmpty()) {
            write(connection, answer.raw);
            return false;
        }
        QByteArray head = "HTTP/1.1 " + QByteArray::number(answer.status) + ' ' + reason(answer.status) + "\r\n";
        for (const QByteArray &line : answer.lines)
            head += line + "\r\n";
        // A Content-Length among the answer's own lines replaces the counted one. The count is of
        // the whole body, even for HEAD or when breakAfter cuts it: of 10 bytes with breakAfter 4,
        // the client is promised 10 and gets 4.
        if (answer.chunked)
            head += "Transfer-Encoding: chunked\r\n";
        else if (answer.status != 304 && !head.toLower().contains("\r\ncontent-length:"))
            head += "Content-Length: " + QByteArray::number(answer.body.size()) + "\r\n";
        head += "\r\n";
        QByteArray body = request.method == "HEAD" ? QByteArray() : answer.body;
        if (answer.breakAfter >= 0)
            body.truncate(answer.breakAfter);
        const bool pieces = answer.chunked || answer.pause.count();
        // MSG_MORE lets head and body leave together. It is left out when no body follows at once,
        // or the system would hold the head back.
        if (!write(connection, head, pieces || body.isEmpty() ? 0 : MSG_MORE) || (!pieces && !write(connection, body)))
            return false;
        for (qsizetype i = 0; pieces && i < body.size(); i += answer.piece) {
            QByteArray piece = body.mid(i, answer.piece);
            // A chunk begins with its size in hex: 1000 bytes are announced as "3e8".
            if (answer.chunked)
                piece = QByteArray::number(piece.size(), 16) + "\r\n" + piece + "\r\n";
            if (!write(connection, piece) || !wait(answer.pause))
                return false;
        }
        // Before the closing chunk, so a chunked body stays visibly unfinished.
        if (answer.breakAfter >= 0)
            return false;
        return !answer.chunked || write(connection, "0\r\n\r\n");
    }

    static QByteArray reason(int status)
    {
        static const QMap<int, QByteArray> reasons{
            {200, "OK"}, {206, "Partial Content"}, {301, "Moved Permanently"}, {302, "Found"}, {304, "Not Modified"},
            {401, "Unauthorized"}, {403, "Forbidden"}, {404, "Not Found"}, {500, "Internal Server Error"}, {503, "Service Unavailable"},
        };
        return reasons.value(status, "Answer");
    }

    static bool write(int connection, const QByteArray &bytes, int flags = 0)
    {
        for (qsizetype done = 0; done < bytes.size();) {
            // May take only a part of the bytes, hence the loop. Without MSG_NOSIGNAL, a client
            // that has hung up would end the whole test program by SIGPIPE.
            const ssize_t length = ::send(connection, bytes.data() + done, bytes.size() - done, MSG_NOSIGNAL | flags);
            if (length <= 0)
                return false;
            done += length;
        }
        return true;
    }

    // False when the server ends.
    bool wait(std::chrono::milliseconds time)
    {
        std::unique_lock lock(m_mutex);
        // The destructor's notice ends the wait early, so a long delay doesn't hold up the end of
        // a test.
        return time.count() ? !m_stop.wait_for(lock, time, [this] { return m_stopped; }) : !m_stopped;
    }

    int m_socket = -1, m_port = 0;
    mutable std::mutex m_mutex;
    std::condition_variable m_stop;
    bool m_stopped = false;
    QList<int> m_connections;
    QMap<QByteArray, Handler> m_answers;
    QList<WebRequest> m_requests;
    // The accepting thread is first; threads of ended connections stay until the destructor joins
    // them.
    std::vector<std::thread> m_threads;
};
