// An FTP server of the test's own for the files of a folder: passive, for "ann" with "s3cret". Folders named "locked" are refused.
// A test makes it misbehave by taking commands over:
//
//     server.intercept([](FtpServer::Session &session) { return session.verb == "LIST" && session.say("550 No."); });
#pragma once
#include <QByteArrayList>
#include <QDir>
#include <dirent.h>
#include <fcntl.h>
#include <list>
#include <mutex>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

// Each connection is served on a thread of its own and gets its own passive listener as soon as it
// is accepted. Descriptors in m_sockets are only shut down while the server runs and are closed in
// the destructor, after the threads have ended. A number closed earlier could be reused, and
// hangUp() would then shut down something else.
class FtpServer
{
public:
    // What acts gives true, "taken over".
    struct Session
    {
        const int control;
        // The accepted data connection, or -1 between transfers.
        int data = -1;
        QByteArray verb{}, argument{}, folder = "/";

        // With MSG_NOSIGNAL, writing to a client that has gone gives an error instead of ending
        // the test with SIGPIPE.
        static bool send(int to, const QByteArray &bytes) { return ::send(to, bytes.constData(), size_t(bytes.size()), MSG_NOSIGNAL) >= 0; }
        // True whether or not the line got through, so that a handler can return it directly as
        // "taken over".
        bool say(const QByteArray &line) const { return send(control, line + "\r\n"), true; }
        bool transfer(const std::function<void()> &work, const QByteArray &end = "226 Done") // without an end it falls silent
        {
            say("150 Here it comes");
            work();
            // The client knows that the data is complete by the end of this connection, so it is
            // closed before the final reply.
            close(std::exchange(data, -1));
            return end.isEmpty() || say(end);
        }
        bool deliver(const QByteArray &bytes, const QByteArray &end = "226 Done")
        {
            return transfer([&] { send(data, bytes); }, end);
        }
        bool hangUp() const { return shutdown(control, SHUT_RDWR), true; }
    };

    explicit FtpServer(const QString &root) : m_root(QDir(root).canonicalPath().toUtf8()), m_control(listener())
    {
        m_thread = std::jthread([this] {
            std::list<std::jthread> sessions;
            for (int connection; (connection = accept4(m_control, nullptr, nullptr, SOCK_CLOEXEC)) >= 0;) {
                const int data = listener();
                const std::lock_guard lock(m_guard);
                m_sockets << connection << data;
                sessions.emplace_back([=, this] { serve(connection, data); });
            }
            // Has to come before the list of sessions is destroyed: that joins their threads,
            // which may still be waiting for a command or a data connection.
            hangUp();
        });
    }
    ~FtpServer()
    {
        // Wakes the accept4() of m_thread, which then fails and ends the loop. Closing comes last,
        // when no thread uses the descriptors any more.
        shutdown(m_control, SHUT_RDWR);
        m_thread.join();
        for (const int each : m_sockets << m_control)
            close(each);
    }
    int port() const { return portOf(m_control); }

    void intercept(std::function<bool(Session &)> handler) // called on the connection's thread
    {
        const std::lock_guard lock(m_guard);
        m_handler = std::move(handler);
    }
    // Reaches the control connections and the passive listeners. m_control isn't in the list, so a
    // client can connect again afterwards.
    void hangUp() // on everybody
    {
        const std::lock_guard lock(m_guard);
        for (const int each : std::as_const(m_sockets))
            shutdown(each, SHUT_RDWR);
    }
    // Counts commands that a handler took over too. The verb has to be spelt as the client sent
    // it.
    int heard(const QByteArray &verb) // how often
    {
        const std::lock_guard lock(m_guard);
        return int(m_verbs.count(verb));
    }
    // With an end it reads byte by byte, so that nothing behind the end is swallowed, and leaves
    // the end out: "PWD\r\n" up to '\n' gives "PWD\r". Without one it reads until the other side
    // closes, since a char never equals an empty optional.
    static QByteArray receive(int connection, std::optional<char> end = {})
    {
        QByteArray bytes;
        char some[4096];
        for (ssize_t count; (count = recv(connection, some, end ? 1 : sizeof some, 0)) > 0 && some[0] != end;)
            bytes.append(some, count);
        return bytes;
    }

private:
    static int listener()
    {
        const int made = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0), on = 1;
        setsockopt(made, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        // Port 0 lets the system choose a free one, which portOf() then finds out. Servers can
        // thus run side by side.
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
    static QByteArray listing(const QByteArray &folder)
    {
        QByteArray lines;
        dirent **names = nullptr;
        // If the folder can't be read, count is -1 and names stays null: the loop is skipped and
        // the listing is empty.
        const int count = scandir(folder.constData(), &names, nullptr, alphasort);
        for (int i = 0; i < count; free(names[i++])) {
            const QByteArray name = names[i]->d_name, path = folder + '/' + name;
            struct stat state{};
            // Follows links, so size and rights are those of the target. For a link that leads
            // nowhere they stay zero.
            stat(path.constData(), &state);
            char target[256];
            const ssize_t length = readlink(path.constData(), target, sizeof target);
            lines += length > 0 ? 'l' : S_ISDIR(state.st_mode) ? 'd' : '-';
            // From the owner's read bit down to the others' execute bit: 0644 gives "rw-r--r--".
            for (int bit = 0; bit < 9; ++bit)
                lines += state.st_mode & 0400 >> bit ? "rwx"[bit % 3] : '-';
            // The date is the same for every entry; the real time comes from MDTM.
            lines += " 1 ann www " + QByteArray::number(qint64(state.st_size)) + " Mar  1  2005 " + name
                + (length > 0 ? " -> " + QByteArray(target, length) : "") + "\r\n";
        }
        free(names);
        return lines;
    }

    bool isTakenOver(Session &session)
    {
        std::unique_lock lock(m_guard);
        m_verbs += session.verb;
        // Copied, and called without the lock, because a handler may itself call heard(), hangUp()
        // or intercept(), which lock the same mutex.
        const auto handler = m_handler;
        lock.unlock();
        return handler && handler(session);
    }

    void serve(int connection, int passive)
    {
        Session s{connection};
        qint64 offset = 0;
        QByteArray renamed;
        s.say("220 Ready");
        // Ends when the connection does. An empty command still holds its "\r" here and doesn't
        // end the session.
        for (QByteArray line; !(line = receive(connection, '\n')).isEmpty();) {
            line.chop(1);
            // A reference to the session's own verb: if a handler changes verb or argument and
            // returns false, the changed command is carried out.
            const QByteArray &verb = s.verb = line.split(' ')[0];
            s.argument = line.mid(verb.size() + 1);
            if (isTakenOver(s))
                continue;
            // The sizeof counts the closing zero, which stands for the space after the mode:
            // "CHMOD 644 /a.txt" loses 10 characters and leaves "/a.txt". The mode must therefore
            // have three digits.
            const QByteArray name = verb == "SITE" ? s.argument.mid(sizeof "CHMOD 644") : s.argument;
            const QByteArray path = m_root + (name.startsWith('/') ? name : s.folder + '/' + name);
            const char *const file = path.constData();
            struct stat state{};
            // If there is no such file, state stays zero and the conditions below that test it
            // fail, which leads to the 550 at the end.
            stat(file, &state);
            QFile opened;
            const auto opens = [&](int flags, QIODevice::OpenMode mode) {
                // Runs only after the verb has matched, so no other command creates or empties a
                // file. Unbuffered, the bytes are in the file before "226 Done" is said.
                const int descriptor = open(file, flags | O_CLOEXEC, 0644);
                return descriptor >= 0 && opened.open(descriptor, mode | QIODevice::Unbuffered, QFile::AutoCloseHandle);
            };
            if (verb == "USER") {
                s.say("331 Password");
            } else if (verb == "PASS") {
                // The refusal is a reply of two lines: the hyphen after the code announces more,
                // the space marks the last.
                s.say(name == "s3cret" ? "230 Welcome" : "530-Login\r\n530 incorrect.");
            } else if (verb == "SYST") {
                s.say("215 UNIX Type: L8");
            } else if (verb == "PWD") {
                s.say("257 \"" + s.folder + "\" is here");
            } else if (char real[PATH_MAX]; verb == "CWD" && S_ISDIR(state.st_mode) && !path.endsWith("/locked") && realpath(file, real)) {
                // Links and ".." are resolved by now. With the root /tmp/x, /tmp/x/tea becomes
                // "/tea", while the root itself and whatever lies outside it become "/".
                s.folder = QByteArray(real).startsWith(m_root + '/') ? real + m_root.size() : "/";
                s.say("250 There");
            } else if (verb == "EPSV") {
                s.say("229 Passive (|||" + QByteArray::number(portOf(passive)) + "|)");
                // The port is told first, as the client can't connect before it knows it. This
                // then waits for the client, and closes a data connection left from an earlier
                // EPSV.
                close(std::exchange(s.data, accept4(passive, nullptr, nullptr, SOCK_CLOEXEC)));
            } else if (verb == "LIST") {
                s.deliver(listing(m_root + s.folder));
            } else if (verb == "SIZE" && S_ISREG(state.st_mode)) {
                s.say("213 " + QByteArray::number(qint64(state.st_size)));
            } else if (verb == "MDTM" && state.st_mtime) {
                s.say("213 " + QDateTime::fromSecsSinceEpoch(state.st_mtime, Qt::UTC).toString("yyyyMMddhhmmss").toLatin1());
            } else if (verb == "REST") {
                offset = name.toLongLong();
                s.say("350 Go on");
            } else if (verb == "RETR" && opens(O_RDONLY, QIODevice::ReadOnly)) {
                // An offset counts for one download: after "REST 4", "abcdef" is sent as "ef", and
                // the next RETR starts at 0 again.
                s.deliver(opened.readAll().mid(std::exchange(offset, 0)));
            } else if ((verb == "STOR" || verb == "APPE") && opens(O_WRONLY | O_CREAT | (verb == "APPE" ? O_APPEND : O_TRUNC), QIODevice::WriteOnly)) {
                s.transfer([&] { opened.write(receive(s.data)); });
            } else if (verb == "RNFR") {
                renamed = path;
                s.say("350 And the new name");
            } else {
                // The operations are carried out while this is evaluated. Unknown verbs, failed
                // calls and commands whose condition above didn't hold all end in 550.
                const bool done = verb == "TYPE" || verb == "QUIT" || verb == "NOOP" || (verb == "DELE" && !unlink(file))
                    || (verb == "MKD" && !mkdir(file, 0755)) || (verb == "RMD" && !rmdir(file)) || (verb == "RNTO" && !rename(renamed.constData(), file))
                    || (verb == "SITE" && !chmod(file, s.argument.split(' ').value(1).toUInt(nullptr, 8)));
                s.say(done ? "200 Fine" : "550 No way.");
            }
        }
        close(s.data);
        s.hangUp();
    }

    const QByteArray m_root;
    const int m_control;
    // Guards m_sockets, m_verbs and m_handler, which the test and the connections' threads share.
    std::mutex m_guard;
    QList<int> m_sockets;
    QByteArrayList m_verbs;
    std::function<bool(Session &)> m_handler;
    std::jthread m_thread;
};
