#pragma once
// One connection to an FTP server, with a thread of its own that runs the commands in turn and keeps it alive.
#include "platform/network/Ftp.h"
#include "platform/objects/Exception.h"
#include "zqSTFilesCommon/uFilesClasses.h"
#include "zqVaxoUtils/FtpOptions.h"
#include <QFile>
#include <deque>
#include <thread>

namespace zqSTFilesCommon {

struct TFTPSettings : zqVaxoUtils::TFtpOptions
{
    int TimeOut = 60;         // seconds
    bool SendCommand = true;  // NOOP while idle,
    int SendCommandTime = 30; // every so many seconds
    bool SendFullList = true; // LIST -a
};

enum TIpFtpDirStyle { dsNone, dsUnix, dsDos, dsVms = 4 };

// The server is there, and says no.
class EFTPRefusal : public Exception
{
public:
    using Exception::Exception;
};

// Of a large folder the server tells only the first files.
class EFTPCutListing : public EFTPRefusal
{
public:
    EFTPCutListing(const QString &text, const QList<TFileEntry> &entries) : EFTPRefusal(text), Entries(entries) {}
    const QList<TFileEntry> Entries;
};

// The protocol of a connection, without the password. It is also kept in LOG/Uploader.log.
class TFTPLogs : public QObject
{
public:
    TFTPLogs();
    ~TFTPLogs() override;
    void AddStrings(const QString &text);                  // any thread
    std::function<void(const QStringList &lines)> OnLines; // on the main thread, several at once; no line has a break

private:
    void flush();

    QFile m_file;
    std::mutex m_guard;
    QStringList m_waiting;
};

// Commands may come from any thread, with whole paths. Each waits for its end, on the main thread with the windows alive, and
// throws the server's answer as an Exception, or an Abort when it was cancelled. A connection that has dropped is made anew.
class TFTPThread
{
public:
    // `onConnection` is called on the connection's thread when it is lost, and when it is back.
    TFTPThread(TFTPLogs &log, std::function<void(bool alive)> onConnection);
    ~TFTPThread();

    QString Login(const TFTPSettings &settings); // the home folder
    void Quit();
    QString Cwd(const QString &folder); // as the server calls it; empty when it refuses
    QList<TFileEntry> List(const QString &folder, bool *isCut = nullptr); // who passes `isCut` makes do with a large folder's first files
    std::optional<qint64> Size(const QString &file) { return ask("SIZE ", file, &platform::FtpClient::size); }
    std::optional<qint64> Modified(const QString &file) { return ask("MDTM ", file, &platform::FtpClient::modified); }
    void Del(const QString &file);
    void Mkd(const QString &folder);
    void Rmd(const QString &folder);
    void Ren(const QString &from, const QString &to); // within a folder
    void SetAttr(const QString &path, const QString &mode);

    struct TTransfer
    {
        QString Remote, Local;
        qint64 Offset = 0;
        std::function<void(qint64 position)> OnProgress{}; // on the connection's thread
        bool Began = false;                                // an upload has changed the server's file
    };
    void Get(TTransfer &transfer);
    void Put(TTransfer &transfer);

    void Abort(); // the commands that run or wait, at once
    void Close(); // those and all later ones
    bool IsClosing() const { return m_closing; }
    TIpFtpDirStyle DirStyle() const { return m_style; }

    // While this lives, the event aborts every command that this thread gives.
    class TCancelScope
    {
    public:
        explicit TCancelScope(platform::Event &event);
        ~TCancelScope();
        Q_DISABLE_COPY_MOVE(TCancelScope)
    };

private:
    struct Command;
    void run(const QString &what, const std::function<bool()> &work);
    std::optional<qint64> ask(const QString &what, const QString &file, std::optional<qint64> (platform::FtpClient::*question)(const QByteArray &));
    void runOn(const QString &what, const QByteArray &verb, const QString &path);
    void transfer(const QString &what, TTransfer &transfer, bool sends);
    bool login();
    QList<TFileEntry> parse(const QByteArray &listing);
    void learnZone(const QString &folder, const QList<TFileEntry> &entries);
    void showOurTime(QList<TFileEntry> &entries) const;
    void execute();
    void perform(Command &command);
    void idle();
    void setAlive(bool alive);
    QByteArray folderOperand(const QString &folder) const;
    std::optional<QByteArray> operand(const QString &path);

    TFTPLogs &m_log;
    const std::function<void(bool)> m_onConnection;
    platform::FtpClient m_client;
    std::atomic<bool> m_closing = false, m_ending = false;
    std::atomic<TIpFtpDirStyle> m_style = dsNone;
    // These belong to the connection's thread.
    TFTPSettings m_settings;
    QString m_home;
    bool m_alive = false;
    std::optional<int> m_zone; // of the dates that the server lists, in seconds

    std::mutex m_guard;
    std::deque<std::shared_ptr<Command>> m_commands; // the first one may be running
    platform::Event m_wake{platform::Event::Automatic};
    std::jthread m_thread;
};

} // namespace zqSTFilesCommon
