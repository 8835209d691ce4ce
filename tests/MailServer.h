// A mail server of the test's own, on a port that the system chose. It keeps what it gets.
//
//     MailServer server({.password = "secret"});
//     …
//     EXPECT_EQ(server.mails()[0].recipients, QByteArrayList({"you@b.test"}));
#pragma once
#include <QByteArrayList>
#include <QList>
#include <chrono>
#include <mutex>
#include <netinet/in.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

// Speaks just enough SMTP over loopback for a test to see what a client sends and how it takes
// refusals, delays and hang-ups. One thread accepts connections and serves them one after another,
// so a second client waits until the first has left. Commands go into a log and finished mails
// into a list, both under one mutex, and the test reads copies of them. The options are fixed at
// the start; only the password can change while the server runs.
struct ReceivedMail
{
    QByteArray sender;
    QByteArrayList recipients;
    QByteArray text;
};

struct MailServerOptions
{
    QByteArray password{};     // asks for a login with it
    QByteArray wrongLogin{"535 Wrong password"};
    QByteArray refuses{};      // answers this recipient with 550
    QByteArray hangsUpAfter{}; // this command; ".": a mail's text
    std::chrono::milliseconds thinks{}; // before it takes a mail
    int putsOff = 0;                    // so many mails,
    QByteArray withWords{"451 4.7.1 Please try again later"};
};

class MailServer
{
public:
    explicit MailServer(const MailServerOptions &options = {})
        : m_options(options), m_socket(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)), m_password(options.password)
    {
        // The port stays 0, which lets the system choose, and getsockname() then fills in the real
        // one. The thread starts last, when the socket already listens.
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        if (bind(m_socket, reinterpret_cast<sockaddr *>(&address), size) || listen(m_socket, 8)
            || getsockname(m_socket, reinterpret_cast<sockaddr *>(&address), &size))
            qFatal("The test's mail server doesn't start");
        m_port = ntohs(address.sin_port);
        m_thread = std::thread([this] {
            for (int connection; (connection = accept4(m_socket, nullptr, nullptr, SOCK_CLOEXEC)) >= 0; close(connection))
                serve(connection);
        });
    }
    ~MailServer()
    {
        // shutdown() makes the blocked accept4() fail, which ends the thread's loop. join() also
        // waits for a connection that is still being served, so the client has to leave before the
        // server is destroyed.
        shutdown(m_socket, SHUT_RDWR);
        m_thread.join();
        close(m_socket);
    }
    int port() const { return m_port; }
    QList<ReceivedMail> mails() const
    {
        const std::lock_guard lock(m_mutex);
        return m_mails;
    }
    void setPassword(const QByteArray &password)
    {
        const std::lock_guard lock(m_mutex);
        m_password = password;
    }
    QByteArrayList commands() const // of all connections
    {
        const std::lock_guard lock(m_mutex);
        return m_commands;
    }

private:
    void serve(int connection)
    {
        const auto say = [&](const QByteArray &line) {
            return send(connection, (line + "\r\n").constData(), line.size() + 2, MSG_NOSIGNAL) > 0;
        };
        QByteArray buffer;
        // Returns the text up to and including the end mark and keeps the rest for the next call,
        // as one recv() can bring several lines or half of one. An empty result means that the
        // client has gone.
        const auto readUntil = [&](const QByteArray &end) {
            char bytes[4096];
            while (!buffer.contains(end)) {
                const ssize_t size = recv(connection, bytes, sizeof bytes, 0);
                if (size <= 0)
                    return QByteArray();
                buffer.append(bytes, size);
            }
            const QByteArray found = buffer.first(buffer.indexOf(end) + end.size());
            buffer.remove(0, found.size());
            return found;
        };
        ReceivedMail mail;
        say("220 test");
        for (QByteArray line; !(line = readUntil("\r\n").trimmed()).isEmpty();) {
            const QByteArray command = line.left(4).toUpper();
            const QByteArray address = line.mid(line.indexOf('<') + 1, line.indexOf('>') - line.indexOf('<') - 1);
            {
                const std::lock_guard lock(m_mutex);
                m_commands << line;
            }
            if (!m_options.hangsUpAfter.isEmpty() && command == m_options.hangsUpAfter)
                return;
            if (command == "EHLO") {
                say(m_options.password.isEmpty() ? "250 test" : "250-test\r\n250-SMTPUTF8\r\n250 AUTH GSSAPI PLAIN");
            } else if (command == "AUTH" && !line.endsWith("PLAIN")) {
                // AUTH GSSAPI comes here, so a client that tries it first has to go on to PLAIN.
                say("535 No ticket");
            } else if (command == "AUTH") {
                say("334 ");
                const QByteArray login = QByteArray::fromBase64(readUntil("\r\n").trimmed());
                const std::lock_guard lock(m_mutex);
                // A PLAIN login ends in NUL and the password, and only that end is compared: with
                // "secret" any user passes, but "xsecret" fails for want of the NUL before it.
                say(login.endsWith('\0' + m_password) ? "235 Welcome" : m_options.wrongLogin);
            } else if (command == "MAIL" && m_putsOff > 0) {
                --m_putsOff;
                say(m_options.withWords);
            } else if (command == "MAIL") {
                mail = {.sender = address, .recipients = {}, .text = {}};
                say("250 ok");
            } else if (command == "RCPT" && !m_options.refuses.isEmpty() && address == m_options.refuses) {
                say("550-5.1.1 Nobody has this name. See\r\n550 5.1.1  http://help.test/");
            } else if (command == "RCPT") {
                mail.recipients << address;
                say("250 ok");
            } else if (command == "DATA") {
                say("354 go on");
                // Chopping leaves the line break before the closing dot, and the replacement takes
                // back the dot that a client doubles at the start of a line: "a\r\n..b\r\n.\r\n"
                // is kept as "a\r\n.b\r\n".
                mail.text = readUntil("\r\n.\r\n").chopped(3).replace("\r\n..", "\r\n.");
                if (m_options.hangsUpAfter == ".")
                    return;
                std::unique_lock lock(m_mutex);
                m_commands << ".";
                // The lock is free while the server thinks, so a test can see "." in commands()
                // before the mail is there. The mail is listed before the answer goes out, so a
                // client that has its 250 finds it in mails().
                lock.unlock();
                std::this_thread::sleep_for(m_options.thinks);
                lock.lock();
                m_mails << mail;
                say("250 ok");
            } else {
                say(command == "QUIT" ? "221 bye" : "502 What?");
            }
        }
    }

    const MailServerOptions m_options;
    const int m_socket;
    // m_putsOff is read from m_options, which must therefore be declared before it. It counts down
    // over all connections, on the serving thread alone.
    int m_port = 0, m_putsOff = m_options.putsOff;
    std::thread m_thread;
    mutable std::mutex m_mutex;
    QList<ReceivedMail> m_mails;
    QByteArrayList m_commands;
    QByteArray m_password;
};
