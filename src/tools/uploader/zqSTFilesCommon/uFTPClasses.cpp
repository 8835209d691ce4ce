#include "zqSTFilesCommon/uFTPClasses.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/threads/Messages.h"
#include "zqBase/uDebugLogs.h"
#include "zqSTFilesCommon/FileNames.h"
#include <QDir>
#include <poll.h>

using namespace std::chrono_literals;
using platform::FtpClient;

namespace zqSTFilesCommon {
namespace {

constexpr int MostWaitingLines = 10000, LongestLine = 2000;
constexpr qint64 LargestLog = 16 << 20;

thread_local platform::Event *cancelEvent = nullptr;

void debugLog(const QString &text)
{
    static zqBase::TEventLog log;
    [[maybe_unused]] static const bool ready = [] {
        const QString folder = platform::programFolder() + "/DEBUG/Uploader/";
        log.FileName = folder + "event.log";
        return log.Enabled = platform::hasSwitch(QStringLiteral("trafflog")) && QDir().mkpath(folder);
    }();
    log.WriteEventString(text);
}

FtpClient::Where whereOf(const QByteArray &operand)
{
    return operand.startsWith('/') ? FtpClient::Anywhere : FtpClient::InFolder;
}

} // namespace

TFTPLogs::TFTPLogs() : m_file(platform::programFolder() + "/LOG/Uploader.log")
{
    QDir().mkpath(platform::programFolder() + "/LOG");
    // All connections write into it; it begins anew with the program.
    static bool begun = false;
    if (m_file.open(QIODevice::Append | QIODevice::Unbuffered) && !std::exchange(begun, true))
        m_file.resize(0);
}

TFTPLogs::~TFTPLogs()
{
    OnLines = {};
    flush();
}

void TFTPLogs::AddStrings(const QString &text)
{
    const std::lock_guard lock(m_guard);
    if (m_waiting.isEmpty())
        QMetaObject::invokeMethod(this, [this] { QTimer::singleShot(50ms, this, &TFTPLogs::flush); }, Qt::QueuedConnection);
    if (m_waiting.size() == MostWaitingLines)
        m_waiting.removeFirst();
    m_waiting += text.contains(u"> PASS") ? QStringLiteral("> PASS *Hidden*") : text.left(LongestLine).replace(u'\r', u' ').replace(u'\n', u' ');
}

void TFTPLogs::flush()
{
    std::unique_lock lock(m_guard);
    const QStringList lines = std::exchange(m_waiting, {});
    lock.unlock();
    if (lines.isEmpty())
        return;
    if (m_file.size() > LargestLog)
        m_file.resize(0);
    if (m_file.isOpen())
        m_file.write((lines.join(u"\n\r") + "\n\r").toUtf8());
    if (OnLines)
        OnLines(lines);
}

struct TFTPThread::Command
{
    const QString what;
    const std::function<bool()> work;
    bool running = false, aborted = false;
    std::exception_ptr error{};
    platform::Event done{platform::Event::Manual};
};

TFTPThread::TCancelScope::TCancelScope(platform::Event &event)
{
    cancelEvent = &event;
}

TFTPThread::TCancelScope::~TCancelScope()
{
    cancelEvent = nullptr;
}

TFTPThread::TFTPThread(TFTPLogs &log, std::function<void(bool)> onConnection) : m_log(log), m_onConnection(std::move(onConnection))
{
    m_client.onLine = [this](const QString &line) { m_log.AddStrings(line); };
    m_thread = std::jthread([this] { execute(); });
}

TFTPThread::~TFTPThread()
{
    Close();
    m_ending = true;
    m_wake.set();
}

void TFTPThread::Abort()
{
    const std::lock_guard lock(m_guard);
    for (const auto &command : m_commands) {
        command->aborted = true;
        if (command->running)
            m_client.abort();
    }
}

void TFTPThread::Close()
{
    m_closing = true;
    Abort();
}

void TFTPThread::run(const QString &what, const std::function<bool()> &work)
{
    const std::shared_ptr<Command> command(new Command{what, work});
    {
        const std::lock_guard lock(m_guard);
        if (m_closing || (cancelEvent && cancelEvent->isSet()))
            throw platform::Abort();
        m_commands.push_back(command);
    }
    m_wake.set();
    const auto serve = platform::isMainThread() ? platform::Serve::Messages : platform::Serve::Nothing;
    if (platform::Waitable *const either[] = {&command->done, cancelEvent}; cancelEvent && platform::waitFor(either, {}, serve) == 1)
        Abort();
    platform::waitFor(command->done, {}, serve);
    if (command->error)
        std::rethrow_exception(command->error);
}

void TFTPThread::execute()
{
    for (;;) {
        std::unique_lock lock(m_guard);
        if (m_commands.empty()) {
            lock.unlock();
            if (m_ending)
                return;
            idle();
            continue;
        }
        const std::shared_ptr<Command> command = m_commands.front();
        command->running = true;
        m_client.goOn();
        lock.unlock();
        perform(*command);
        lock.lock();
        m_commands.pop_front();
        if (command->aborted) {
            m_client.close(); // the next command logs in again
            if (command->error)
                command->error = std::make_exception_ptr(platform::Abort());
        }
        command->done.set();
    }
}

void TFTPThread::perform(Command &command)
try {
    const auto aborted = [&] {
        const std::lock_guard lock(m_guard);
        return command.aborted;
    };
    if (aborted())
        throw platform::Abort();
    debugLog(command.what);
    if (command.work())
        return setAlive(m_client.isOpen() || m_alive);
    const QString text = m_client.replyText();
    const int code = m_client.replyCode();
    debugLog(QStringLiteral("Error %1 %2").arg(code).arg(text));
    if (!code)
        m_log.AddStrings(text);
    if (code >= 400 && code != 421 && code != 530) {
        setAlive(true);
        throw EFTPRefusal(text);
    }
    if (m_alive && !m_client.isOpen() && !aborted()) {
        debugLog(QStringLiteral("ReConnect !!!!"));
        const auto timeout = std::exchange(m_client.timeout, std::min(m_client.timeout, 5s)); // the user has waited already
        const bool isBack = m_client.command({"PWD"}, FtpClient::Anywhere);
        m_client.timeout = timeout;
        setAlive(isBack || aborted());
    }
    throw Exception(text);
} catch (...) {
    command.error = std::current_exception();
}

void TFTPThread::idle()
{
    platform::Descriptor server(m_client.socket(), POLLIN);
    platform::Waitable *const either[] = {&m_wake, &server};
    const auto calm = m_alive && m_settings.SendCommand && !m_closing ? platform::Timeout(std::max(m_settings.SendCommandTime, 1) * 1s) : std::nullopt;
    const int woken = platform::waitFor(std::span(either, m_client.isOpen() ? 2 : 1), calm, platform::Serve::Nothing);
    if (woken == 1) {
        m_client.close();
        m_log.AddStrings(tr("! The server has closed the connection."));
        setAlive(false);
    } else if (woken == platform::TimedOut) {
        const std::lock_guard lock(m_guard);
        if (!m_closing) // "*": any answer will do
            m_commands.emplace_back(new Command{QStringLiteral("send NOOP"), [this] { return m_client.command({"*NOOP"}, FtpClient::Anywhere); }});
    }
}

void TFTPThread::setAlive(bool alive)
{
    if (!m_home.isEmpty() && std::exchange(m_alive, alive) != alive)
        m_onConnection(alive);
}

bool TFTPThread::login()
{
    ApplyFtpOptions(m_client, m_settings);
    m_client.timeout = m_settings.TimeOut * 1s;
    if (!m_client.open())
        return false;
    const QString home = TextOf(m_client.folder());
    const auto description = m_client.system();
    if (!description && m_client.replyCode() < 500)
        return false;
    const QByteArray system = description.value_or(QByteArray()).split(' ').value(0).toUpper();
    debugLog("SystemDesc " + QString::fromUtf8(system));
    m_style = system.contains("WIND") ? dsDos : system.contains("UNIX") ? dsUnix : system.contains("VMS") ? dsVms : dsNone;
    m_home = home.isEmpty() ? QStringLiteral("/") : WithoutSlash(home);
    m_zone.reset();
    return m_alive = true;
}

QString TFTPThread::Login(const TFTPSettings &settings)
{
    QString home;
    run(QStringLiteral("send Login, Host %1, Port %2, Path %3, TimeOut %4")
            .arg(settings.Host_Name, settings.Host_Port, settings.FTPStartDir, QString::number(settings.TimeOut)), [&] {
        m_settings = settings;
        m_home.clear();
        m_alive = false;
        const bool isIn = login();
        home = WithSlash(m_home);
        return isIn;
    });
    return home;
}

void TFTPThread::Quit()
{
    Abort(); // a NOOP
    run(QStringLiteral("Disconnect"), [this] {
        m_client.close();
        m_client.host.clear(); // nothing connects again by itself
        m_home.clear();
        m_alive = false;
        return true;
    });
}

QByteArray TFTPThread::folderOperand(const QString &folder) const
{
    const QString path = WithoutSlash(folder);
    return BytesOf(m_style == dsVms && m_home != u"/" && path.startsWith(m_home + u'/') ? path.sliced(m_home.size()) : path);
}

// Unix servers take the whole path, which saves a command. Others get the name, in its folder.
std::optional<QByteArray> TFTPThread::operand(const QString &path)
{
    if (m_style != dsVms && m_style != dsDos && path.startsWith(u'/'))
        return BytesOf(WithoutSlash(path));
    return m_client.changeFolder(folderOperand(FolderOf(path))) ? std::optional(BytesOf(NameOf(path))) : std::nullopt;
}

QString TFTPThread::Cwd(const QString &folder)
try {
    QString real;
    run("send CWD " + folder, [&] {
        const bool isThere = m_client.changeFolder(folderOperand(folder));
        real = WithSlash(TextOf(m_client.folder()));
        return isThere;
    });
    return real;
} catch (const EFTPRefusal &) {
    return {};
}

QList<TFileEntry> TFTPThread::parse(const QByteArray &listing)
{
    QList<TFileEntry> entries;
    const int padding = platform::FtpPadding(listing);
    const QDate today = QDate::currentDate();
    bool understood = false;
    for (qsizetype from = 0, end, count = 0; from < listing.size(); from = end + 1) {
        if (++count % 1024 == 0) {
            const std::lock_guard lock(m_guard);
            if (m_commands.front()->aborted)
                throw platform::Abort();
        }
        if ((end = listing.indexOf('\n', from)) < 0)
            end = listing.size();
        const auto line = platform::FtpParse(listing.mid(from, end - from), padding, today);
        understood |= line.has_value();
        if (!line || line->Name.isEmpty() || line->Name == "." || line->Name == "..")
            continue;
        const bool isFolder = line->TryCwd && line->Link.isEmpty() && !line->TryRetr, isLink = line->TryCwd && !isFolder;
        entries += {.Name = TextOf(line->Name), .Attributes = !isFolder ? 0u : line->Name.startsWith('.') ? faDirectory | faHidden : faDirectory,
                    .FileSize = isFolder ? 0 : std::max<qint64>(line->Size, 0), .FileDate = line->MTime, .Link = isLink ? fl_Shell : fl_no,
                    .PathLink = TextOf(line->Link), .Rights = QString::fromLatin1(line->Mode)};
    }
    if (const QByteArray text = listing.trimmed(); !understood && !text.isEmpty() && (text.contains('\n') || !text.startsWith("total"))) {
        m_log.AddStrings("!!!   " + QString::fromUtf8(text.left(LongestLine)));
        if (text.contains('\n') && m_style != dsVms) // whose empty folders have a head and a total
            throw Exception(tr("The server lists its files in an unknown form."));
    }
    return entries;
}

static bool hasTime(const TFileEntry &entry)
{
    return entry.FileDate.isValid() && entry.FileDate.time() != QTime(0, 0); // of older files only the day is listed
}

// Most servers list their dates in GMT, whatever the user's clock shows. They tell the true time of a single file.
void TFTPThread::learnZone(const QString &folder, const QList<TFileEntry> &entries)
{
    const TFileEntry *newest = nullptr;
    for (const TFileEntry &entry : entries) {
        if (hasTime(entry) && !(entry.Attributes & faDirectory) && entry.Link == fl_no && (!newest || entry.FileDate > newest->FileDate))
            newest = &entry;
    }
    if (!newest)
        return;
    const auto name = operand(WithSlash(folder) + newest->Name);
    const auto moment = name ? m_client.modified(*name) : std::nullopt;
    constexpr int quarter = 15 * 60, widest = 14 * 60 * 60;
    const qint64 ahead = moment ? qRound64(double(newest->FileDate.toSecsSinceEpoch() - *moment) / quarter) * quarter : 0;
    const bool isSure = ahead || m_client.replyCode() == 250; // else both may be by the server's own clock
    m_zone = isSure && std::abs(ahead) <= widest ? int(ahead) : QDateTime::currentDateTime().offsetFromUtc();
}

void TFTPThread::showOurTime(QList<TFileEntry> &entries) const
{
    if (!m_zone || *m_zone == QDateTime::currentDateTime().offsetFromUtc())
        return;
    for (TFileEntry &entry : entries) {
        if (!hasTime(entry))
            continue;
        const time_t moment = entry.FileDate.toSecsSinceEpoch() - *m_zone;
        tm local{};
        localtime_r(&moment, &local);
        entry.FileDate = entry.FileDate.addSecs(local.tm_gmtoff - *m_zone);
    }
}

QList<TFileEntry> TFTPThread::List(const QString &folder, bool *isCut)
{
    QList<TFileEntry> entries;
    try {
        run("send LIST " + folder, [&] {
            const auto listing = m_client.listOf(folderOperand(folder), m_settings.SendFullList && m_style != dsVms);
            entries = parse(listing.value_or(m_client.cutListing()));
            if (listing && !m_zone)
                learnZone(folder, entries);
            showOurTime(entries);
            return listing.has_value();
        });
    } catch (const EFTPRefusal &error) {
        if (entries.isEmpty())
            throw;
        if (!isCut)
            throw EFTPCutListing(tr("The server lists only the first %1 items of this folder. (%2)").arg(entries.size()).arg(error.text()), entries);
        *isCut = true;
    }
    return entries;
}

std::optional<qint64> TFTPThread::ask(const QString &what, const QString &file, std::optional<qint64> (FtpClient::*question)(const QByteArray &))
try {
    std::optional<qint64> answer;
    run("send " + what + file, [&] {
        const auto name = operand(file);
        return name && ((answer = (m_client.*question)(*name)) || m_client.replyCode() / 100 == 2);
    });
    return answer;
} catch (const EFTPRefusal &) {
    return {};
}

void TFTPThread::runOn(const QString &what, const QByteArray &verb, const QString &path)
{
    run(what + u' ' + path, [&] {
        const auto name = operand(path);
        return name && m_client.command({verb + ' ' + *name}, whereOf(*name));
    });
}

void TFTPThread::Del(const QString &file)
{
    runOn(QStringLiteral("send DELE"), "DELE", file);
}

void TFTPThread::Mkd(const QString &folder)
{
    runOn(QStringLiteral("send MKD"), "MKD", folder);
}

void TFTPThread::Rmd(const QString &folder)
{
    runOn(QStringLiteral("send RMD"), "RMD", folder);
}

void TFTPThread::SetAttr(const QString &path, const QString &mode)
{
    runOn("send CHMOD " + mode, "SITE CHMOD " + mode.toLatin1(), path);
}

void TFTPThread::Ren(const QString &from, const QString &to)
{
    run("send Rename " + from + u' ' + to, [&] {
        const auto old = operand(from), name = old ? operand(to) : std::nullopt;
        return name && m_client.command({"RNFR " + *old, "RNTO " + *name}, whereOf(*name));
    });
}

void TFTPThread::transfer(const QString &what, TTransfer &transfer, bool sends)
{
    run(what, [&] {
        const auto name = operand(transfer.Remote);
        if (!name)
            return false;
        m_client.onProgress = [&](qint64 position) {
            if (transfer.OnProgress)
                transfer.OnProgress(position);
            return true;
        };
        const QByteArray local = BytesOf(transfer.Local);
        const bool isDone = sends ? m_client.upload(local, *name, transfer.Offset) : m_client.download(*name, local, transfer.Offset);
        m_client.onProgress = {};
        transfer.Began |= sends && m_client.uploadBegan();
        return isDone;
    });
}

void TFTPThread::Get(TTransfer &file)
{
    transfer("send GET " + file.Remote + u' ' + file.Local, file, false);
}

void TFTPThread::Put(TTransfer &file)
{
    transfer("send PUT " + file.Local + u' ' + file.Remote, file, true);
}

} // namespace zqSTFilesCommon
