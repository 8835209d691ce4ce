// An FTP server of the test's own for the files of a folder: passive, one connection at a time, for "ann" with "s3cret".
// Folders named "locked" are refused.
#pragma once
#include <QDir>
#include <netinet/in.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

class FtpServer
{
public:
    explicit FtpServer(const QString &root) : m_root(QDir(root).canonicalPath()), m_control(listener()), m_data(listener())
    {
        m_thread = std::jthread([this] {
            for (int connection; (connection = accept4(m_control, nullptr, nullptr, SOCK_CLOEXEC)) >= 0; close(connection))
                serve(connection);
        });
    }
    ~FtpServer()
    {
        for (const int each : {m_control, m_data})
            shutdown(each, SHUT_RDWR);
        m_thread.join();
        close(m_control);
        close(m_data);
    }
    int port() const { return portOf(m_control); }

private:
    static int listener()
    {
        const int made = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        const sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
        if (bind(made, reinterpret_cast<const sockaddr *>(&address), sizeof address) || ::listen(made, 8))
            qFatal("The test's FTP server doesn't start");
        return made;
    }
    static int portOf(int socket)
    {
        sockaddr_in address{};
        socklen_t size = sizeof address;
        getsockname(socket, reinterpret_cast<sockaddr *>(&address), &size);
        return ntohs(address.sin_port);
    }
    static QByteArray receive(int connection, std::optional<char> end)
    {
        QByteArray bytes;
        for (char byte; recv(connection, &byte, 1, 0) == 1 && byte != end;)
            bytes += byte;
        return bytes;
    }
    static QByteArray listing(const QString &folder)
    {
        QByteArray lines;
        for (const QFileInfo &entry : QDir(folder).entryInfoList(QDir::AllEntries | QDir::Hidden | QDir::System)) {
            char target[256];
            const ssize_t length = readlink(qUtf8Printable(entry.filePath()), target, sizeof target);
            lines += (length > 0 ? "l" : entry.isDir() ? "d" : "-") + ("rw-r--r-- 1 ann www " + QByteArray::number(entry.size())) + " Mar  1  2005 "
                + entry.fileName().toUtf8() + (length > 0 ? " -> " + QByteArray(target, length) : "") + "\r\n";
        }
        return lines;
    }

    void serve(int connection)
    {
        const auto send = [](int to, const QByteArray &bytes) { ::send(to, bytes.constData(), size_t(bytes.size()), MSG_NOSIGNAL); };
        const auto say = [&](const QByteArray &line) { send(connection, line + "\r\n"); };
        QString folder = m_root;
        qint64 offset = 0;
        int data = -1;
        const auto transfer = [&](const std::function<void()> &work) {
            say("150 Here it comes");
            work();
            close(std::exchange(data, -1));
            say("226 Done");
        };
        say("220 Ready");
        for (QByteArray line; !(line = receive(connection, '\n').trimmed()).isEmpty();) {
            const QByteArray verb = line.split(' ')[0];
            const QString argument = QString::fromUtf8(line.mid(verb.size() + 1));
            QFile file(argument.startsWith(u'/') ? m_root + argument : folder + u'/' + argument);
            const QFileInfo info(file);
            if (verb == "USER") {
                say("331 Password");
            } else if (verb == "PASS") {
                say(argument == u"s3cret" ? "230 Welcome" : "530 Login incorrect.");
            } else if (verb == "PWD") {
                say("257 \"" + (folder == m_root ? "/" : folder.mid(m_root.size()).toUtf8()) + "\" is here");
            } else if (verb == "CWD" && info.isDir() && info.fileName() != u"locked") {
                folder = info.canonicalFilePath().startsWith(m_root) ? info.canonicalFilePath() : m_root;
                say("250 There");
            } else if (verb == "EPSV") {
                say("229 Passive (|||" + QByteArray::number(portOf(m_data)) + "|)");
                close(std::exchange(data, accept4(m_data, nullptr, nullptr, SOCK_CLOEXEC)));
            } else if (verb == "LIST") {
                transfer([&] { send(data, listing(folder)); });
            } else if (verb == "SIZE" && info.isFile()) {
                say("213 " + QByteArray::number(info.size()));
            } else if (verb == "REST") {
                offset = argument.toLongLong();
                say("350 Go on");
            } else if (verb == "RETR" && file.open(QIODevice::ReadOnly)) {
                transfer([&] { send(data, file.readAll().mid(std::exchange(offset, 0))); });
            } else if (verb == "STOR" && file.open(QIODevice::WriteOnly | QIODevice::Unbuffered)) {
                transfer([&] { file.write(receive(data, {})); });
            } else {
                say(verb == "TYPE" || verb == "QUIT" ? "200 Fine" : "550 No way.");
            }
        }
        close(data);
    }

    const QString m_root;
    const int m_control, m_data;
    std::jthread m_thread;
};
