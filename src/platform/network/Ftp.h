#pragma once
// Plain FTP: one connection, one thread at a time. Calls serve messages while they wait, and connect again when the server has hung up.
// Paths on the server are bytes, since it may spell its names in any character set.
//
//     FtpClient client;
//     client.host = "ftp.a.test";
//     if (!client.open() || !client.changeFolder("/www"))
//         throw Exception(client.replyText());
#include "platform/network/FtpParse.h"
#include "platform/threads/Sync.h"
#include <QString>
#include <chrono>
#include <functional>

namespace platform {

class FtpClient
{
public:
    QString host, user, password;
    int port = 21;
    bool passive = true;
    std::chrono::seconds timeout{60}; // of silence

    std::function<void(const QString &line)> onLine; // the protocol; ours begin with "> ", the password is hidden
    std::function<bool(qint64 bytes)> onProgress;    // at least twenty times a second during each call; false ends it

    FtpClient();
    ~FtpClient();

    // False or none: replyText() tells why.
    [[nodiscard]] bool open();
    void close();
    [[nodiscard]] bool changeFolder(const QByteArray &path);
    QByteArray folder() const { return m_folder; } // as the server calls it
    std::optional<QByteArray> list(bool hidden = false); // of the folder
    [[nodiscard]] bool download(const QByteArray &remote, const QString &file, qint64 offset = 0); // from 0, it replaces the file in one step
    [[nodiscard]] bool upload(const QString &file, const QByteArray &remote);
    [[nodiscard]] bool command(const QByteArrayList &lines); // SITE CHMOD, DELE, MKD, RMD, RNFR with RNTO, NOOP
    void abort() { m_aborted.set(); }                        // from any thread; all fails until the next open()

    int replyCode() const { return m_replyCode; } // 0: the failure isn't the server's answer
    QString replyText() const { return m_replyText; }

private:
    struct Connection;
    struct Request;
    bool perform(const Request &request);
    int transfer(const Request &request);
    void heard(const QByteArray &line);
    bool fail(const QString &why);

    std::unique_ptr<Connection> m_connection;
    Event m_aborted{Event::Manual};
    QByteArray m_folder, m_toldFolder;
    int m_replyCode = 0;
    QString m_replyText;
};

int ftpPort(const QString &text); // 21 for what is no number, such as "ftp"

} // namespace platform
