#pragma once
// Plain FTP: one connection, one thread at a time. Calls serve messages while they wait, and connect again when the server has hung up.
// Paths on the server are bytes, since it may spell its names in any character set.
//
//     FtpClient client;
//     client.host = "ftp.a.test";
//     if (!client.open() || !client.changeFolder("/www"))
//         throw Exception(client.replyText());
#include "platform/network/FtpParse.h"
#include "platform/network/ServerReply.h"
#include "platform/threads/Sync.h"
#include <QString>
#include <chrono>
#include <functional>
#include <mutex>
#include <vector>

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
    bool isOpen() const { return socket() >= 0; }
    int socket() const;                  // between calls it becomes readable only when the server hangs up; -1: none
    std::optional<QByteArray> system();  // "UNIX Type: L8"
    [[nodiscard]] bool changeFolder(const QByteArray &path);
    QByteArray folder() const { return m_folder; } // as the server calls it
    std::optional<QByteArray> list(bool hidden = false); // of the folder
    std::optional<QByteArray> listOf(const QByteArray &folder, bool hidden);
    const QByteArray &cutListing() const { return m_cutListing; } // a failed one's, when the server tells only a large folder's first files
    std::optional<qint64> size(const QByteArray &remote);
    // In seconds since 1970; a listing's dates have no time zone. Unless the answer's code is 250, it may be by the server's own clock.
    std::optional<qint64> modified(const QByteArray &remote);
    // From 0, a file that exists is replaced in one step. Of any other, what has arrived stays, to be continued.
    [[nodiscard]] bool download(const QByteArray &remote, const QByteArray &file, qint64 offset = 0);
    [[nodiscard]] bool upload(const QByteArray &file, const QByteArray &remote, qint64 offset = 0); // from an offset it appends
    bool uploadBegan() const { return m_upload != Upload::None; } // then the last one has changed the server's file, also if it failed
    enum Where { InFolder, Anywhere };                            // the latter for whole paths
    [[nodiscard]] bool command(const QByteArrayList &lines, Where = InFolder); // SITE CHMOD, DELE, MKD, RMD, RNFR with RNTO, NOOP
    void abort();                                                 // from any thread, at once; all fails until goOn() or open()
    void goOn() { m_aborted.reset(); }

    int replyCode() const { return m_replyCode; } // 0: the failure isn't the server's answer
    QString replyText() const { return m_replyText; }

private:
    struct Connection;
    struct Request;
    bool perform(const Request &request);
    int transfer(const Request &request);
    void heard(const QByteArray &line);
    bool fail(const QString &why);
    std::optional<QByteArray> listing(const Request &folder, bool hidden);
    std::optional<QByteArray> linesOf(Request request, const char *command);
    void watchSockets();
    void shutSockets(int how);

    mutable std::mutex m_socketsGuard;
    std::vector<int> m_sockets; // of commands: several while the library tries a host's addresses
    bool m_greeted = false;     // from then on new sockets are for data
    std::unique_ptr<Connection> m_connection;
    Event m_aborted{Event::Manual};
    QByteArray m_folder, m_toldFolder, m_cutListing;
    enum class Upload { None, Asked, Accepted } m_upload = Upload::None;
    bool m_justLoggedIn = false, m_lacksMlst = false, m_filesPass = false; // no firewall stops them
    int m_replyCode = 0;
    QString m_replyText, m_refusal; // the first one of several commands, though others have followed
    bool m_anyAnswerWillDo = false; // to the last command
    ServerReply m_reply; // as it comes
};

int ftpPort(const QString &text); // 21 for what is no number, such as "ftp"

} // namespace platform
