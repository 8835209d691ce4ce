/*
 * Downloads files in resumable pieces and lets only those with the right checksums reach their
 * targets. DownloadFile repeats fetchRest, which asks for the missing bytes and hands them to a
 * TPartialFile. That class appends them to a .part file and keeps the server's validators in
 * partials.ini, while two followers compute SHA-256 and CRC32 from the same file on their own
 * threads. A section in partials.ini decides whether a .part file is kept and continued. The
 * watcher is told of progress, asked whether to stop, and asked whether to retry.
 */
#include "Patchnet/Download.h"
#include "Patchcommon/UpdateFolders.h"
#include "Patchcommon/UpdateLog.h"
#include "Patchcommon/UpdateServer.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/IniFile.h"
#include "platform/system/Sha256.h"
#include "platform/system/WriteAll.h"
#include "platform/threads/Worker.h"
#include "zqUtils/CRC32.h"
#include "zqUtils/uCompileTime.h"
#include <QDir>
#include <QSysInfo>
#include <QUrl>
#include <filesystem>

using namespace std::chrono_literals;
using platform::HttpAnswer, platform::HttpOutcome;

namespace Patchnet {
namespace {

// Reads a file on a thread of its own while it is written, so that checksums cost a download no time.
class TFollower
{
public:
    TFollower(const QString &fileName, std::function<void(QByteArrayView)> take) : m_worker([=, this](platform::Worker &worker) {
        QFile file(fileName);
        QByteArray block(1 << 18, Qt::Uninitialized);
        for (bool isOpen = file.open(QIODevice::ReadOnly | QIODevice::Unbuffered); isOpen && worker.proceed();) {
            // The flag is read before the file. If it was already set and the read still finds
            // nothing, the writer had finished and the end is real; read the other way round,
            // bytes written in between would be lost.
            const bool isLast = m_isWritten;
            if (const qint64 length = file.read(block.data(), block.size()); length > 0)
                take(QByteArrayView(block).first(length));
            else if (isLast)
                break;
            else
                std::this_thread::sleep_for(5ms);
        }
    })
    {
    }
    // False: stopped before it has read all.
    bool Finish(const IDownloadWatcher &watcher)
    {
        // Call it only when the last byte is in the file, because the thread then takes the next
        // empty read for the end.
        m_isWritten = true;
        while (!m_worker.wait(50ms, platform::Serve::Nothing)) {
            if (watcher.IsStopped())
                return false;
        }
        return true;
    }

private:
    // Must stay before m_worker: members are built in this order, and the thread reads the flag
    // from its start.
    std::atomic<bool> m_isWritten = false;
    platform::Worker m_worker;
};

// Two readers of the same file, so that the two checksums are computed side by side.
struct TChecksums
{
    explicit TChecksums(const QString &fileName)
        : hashing(fileName, [this](QByteArrayView bytes) { sha256.add(bytes); }),
          summing(fileName, [this](QByteArrayView bytes) { zqUtils::CalcCRC32(bytes, crc); })
    {
    }
    platform::Sha256 sha256;
    // The CRC starts with all bits set and is inverted only when it is compared.
    quint32 crc = ~0u;
    // Declared last, so that the threads start after the sums they add to exist, and are destroyed
    // before them.
    TFollower hashing, summing;
};

// The beginning of a file, and by what the server knows that version of it.
class TPartialFile
{
public:
    explicit TPartialFile(const QString &name) : m_name(name), m_index(folder() + "/partials.ini"), m_file(folder() + u'/' + name + ".part")
    {
        // Without a section nothing tells which version the old bytes belong to, so they are cut
        // off.
        open(m_index.hasSection(name) ? QIODevice::Append : QIODevice::Truncate);
    }
    ~TPartialFile()
    {
        // What could not be resumed is not left behind. This also clears the empty file that
        // MoveTo opens after a success.
        if (!m_index.hasSection(m_name))
            m_file.remove();
    }

    qint64 Size() const { return m_size; }
    bool IsResumable() const { return m_size > 0 && m_index.hasSection(m_name); }
    QList<QByteArray> RequestLines() const
    {
        if (!IsResumable())
            return {};
        QList<QByteArray> lines{"Range: bytes=" + QByteArray::number(m_size) + '-'};
        // With If-Range a server whose file has changed sends all of the new one with status 200
        // instead of a piece that doesn't fit. The ETag is preferred to the date.
        if (const QString tag = m_index.value(m_name, "ETag"), date = m_index.value(m_name, "Last-Modified"); !tag.isEmpty() || !date.isEmpty())
            lines += "If-Range: " + (tag.isEmpty() ? date : tag).toLatin1();
        return lines;
    }

    // Whether the answer's body belongs in the file.
    bool Accept(const platform::HttpHead &head)
    {
        // The piece must start exactly where the file ends: with 1000 bytes held, only "bytes
        // 1000-…" is appended.
        if (head.status() == 206 && head.value("Content-Range").startsWith("bytes " + QByteArray::number(m_size) + '-'))
            return true;
        // A whole file, a piece from elsewhere or a range beyond the end makes the held bytes
        // useless. Other statuses, such as 503, leave them for a later attempt.
        if (head.status() == 200 || head.status() == 206 || head.status() == 416)
            Discard();
        // Comes after Discard, which would remove the section again. A server that doesn't offer
        // ranges gets no section, so its file starts over after a break.
        if (head.status() == 200 && head.value("Accept-Ranges") == "bytes") {
            for (const char *validator : {"ETag", "Last-Modified"})
                m_index.setValue(m_name, validator, QString::fromLatin1(head.value(validator)));
            m_index.save();
        }
        return head.status() == 200;
    }
    void Append(QByteArrayView bytes)
    {
        if (!platform::writeAll(m_file, bytes))
            fail(m_file.errorString());
        m_size += bytes.size();
    }
    void Discard()
    {
        forget();
        if (m_size > 0)
            open(QIODevice::Truncate);
    }

    // None: stopped.
    std::optional<bool> Is(const TWantedFile &wanted, const IDownloadWatcher &watcher)
    {
        if (!m_sums->hashing.Finish(watcher) || !m_sums->summing.Finish(watcher))
            return {};
        // A CRC that the caller didn't give is replaced by the computed one and so passes; SHA-256
        // must match in each case.
        return m_sums->sha256.result() == wanted.sha256 && wanted.crc.value_or(~m_sums->crc) == ~m_sums->crc;
    }
    // It begins anew.
    void MoveTo(const QString &target)
    {
        QDir().mkpath(QFileInfo(target).path());
        std::error_code error;
        // A rename puts the whole file at the target in one step, replacing one that is there. The
        // open file doesn't hinder it on Linux.
        if (std::filesystem::rename(m_file.filesystemFileName(), QFileInfo(target).filesystemFilePath(), error); error)
            fail(QString::fromStdString(error.message()));
        forget();
        open(QIODevice::Truncate);
    }

private:
    static QString folder()
    {
        const QString partials = Patchcommon::GetUpdatesDir() + "/Partials";
        QDir().mkpath(partials);
        return partials;
    }
    void open(QIODevice::OpenMode mode)
    {
        // The old followers go before the file is cut or reopened. The new ones read from the
        // first byte, so the sums also cover what an earlier run had loaded.
        m_sums.reset();
        m_file.close();
        if (!m_file.open(QIODevice::WriteOnly | QIODevice::Unbuffered | mode))
            fail(m_file.errorString());
        m_size = m_file.size();
        m_sums.emplace(m_file.fileName());
    }
    void forget()
    {
        if (m_index.hasSection(m_name)) {
            m_index.removeSection(m_name);
            m_index.save();
        }
    }
    [[noreturn]] void fail(const QString &why) const { throw Exception(tr("Cannot write data to '%1'.").arg(m_file.fileName()) + u' ' + why); }

    QString m_name;
    platform::IniFile m_index;
    QFile m_file;
    qint64 m_size = 0;
    std::optional<TChecksums> m_sums;
};

// An answer 200 also when the file is as long as it should be, or longer, whatever the server does after that.
HttpAnswer fetchRest(const TWantedFile &file, TPartialFile &partial, IDownloadWatcher &watcher)
{
    // Serves the display only. If the caller gave no size, it is worked out from the answer's
    // head.
    qint64 size = file.size;
    bool isOurs = true;
    // A size of 0 is unknown, so such a file never counts as full and the answer alone decides.
    const auto isFull = [&] { return file.size > 0 && partial.Size() >= file.size; };
    HttpAnswer answer = isFull() ? HttpAnswer() : Get({.url = platform::withTimestamp(file.url), .lines = partial.RequestLines(), .keepBody = false,
        .stopped = [&] { return watcher.IsStopped(); },
        .onHead = [&](const platform::HttpHead &head) {
            isOurs = partial.Accept(head);
            // Content-Length counts only what is still to come: 1000 bytes held and 500 announced
            // make 1500. After a 200 the file is empty by now, so the length is the whole.
            if (const qint64 length = head.value("Content-Length").toLongLong(); isOurs && !size && length > 0)
                size = partial.Size() + length;
            return isOurs;
        },
        .onData = [&](QByteArrayView bytes) {
            partial.Append(bytes);
            watcher.ShowBytes(partial.Size(), size, bytes.size());
            // The first block that goes beyond the told size ends the transfer. The file then
            // counts as full, and the checksums reject it.
            return !watcher.IsStopped() && (!file.size || partial.Size() <= file.size);
        }});
    if (isFull())
        answer.outcome = HttpOutcome::Answered, answer.status = 200;
    return answer;
}

// Sleeps in slices of 50 ms, so that a stop is noticed soon even during a long pause.
void pause(std::chrono::milliseconds time, const IDownloadWatcher &watcher)
{
    for (; time > 0ms && !watcher.IsStopped(); time -= 50ms)
        std::this_thread::sleep_for(50ms);
}

} // namespace

void WriteUpdateLog(const QString &text, int level)
{
    if (level)
        Patchcommon::AppendToUpdateLog(QString("%1 PATCHNET %2 %3").arg(QDateTime::currentDateTime().toString("yyyy.MM.dd hh:mm:ss"), QString::number(level), text));
}

HttpAnswer Get(platform::HttpRequest request)
{
    request.connection = Patchcommon::UpdateConnection();
    request.connection.userAgent = QString("Sorvane PATCHNET %1 (Linux %2)").arg(zqUtils::FileVersionString(), QSysInfo::kernelVersion());
    request.lines += "Pragma: no-cache";
    request.decode = false;
    WriteUpdateLog(QString("GET url=%1 prx=%2").arg(QUrl(request.url).toString(QUrl::RemovePassword), platform::proxyFor(request.url, request.connection, request.stopped)));
    HttpAnswer answer = platform::fetch(request);
    if (answer.outcome == HttpOutcome::TimedOut)
        answer.text = tr("The connection has timed out");
    WriteUpdateLog("status=" + FailureText(answer));
    return answer;
}

bool IsComplete(const HttpAnswer &answer)
{
    return answer.outcome == HttpOutcome::Answered && (answer.status == 200 || answer.status == 206);
}

QString FailureText(const HttpAnswer &answer)
{
    // An error number goes before the HTTP status. A text that already ends with the number is
    // returned as it is, so that it isn't added twice.
    const QString number = QString("#%1)").arg(answer.error ? answer.error : answer.status);
    return answer.text.endsWith(number) ? answer.text : QString(answer.text + " (" + number);
}

bool DownloadFile(const TWantedFile &file, IDownloadWatcher &watcher)
{
    // The partial file is found by the target's file name alone; the target's folder plays no
    // part.
    TPartialFile partial(QFileInfo(file.target).fileName());
    watcher.ShowCaption(file.message);
    watcher.ShowBytes(partial.Size(), file.size, 0);
    qint64 farthest = partial.Size();
    // `attempt` is the number of the try that comes next, hence 2 after the first failure.
    // `failures` counts only tries that brought no progress, and decides when the user is asked.
    for (int attempt = 2, failures = 0; !watcher.IsStopped(); ++attempt) {
        const HttpAnswer answer = fetchRest(file, partial, watcher);
        QString error = FailureText(answer);
        if (IsComplete(answer)) {
            const std::optional<bool> isRight = partial.Is(file, watcher);
            if (!isRight)
                break;
            if (*isRight)
                return partial.MoveTo(file.target), true;
            file.keepsRejected ? partial.MoveTo(file.target + ".bad") : partial.Discard();
            error = tr("'%1' is not the file that was signed").arg(QFileInfo(file.target).fileName());
        } else if (!partial.IsResumable()) {
            partial.Discard();
        }
        WriteUpdateLog(QString("attempt=%1 stat=%2").arg(attempt).arg(error));
        if (watcher.IsStopped())
            break;
        // A line that breaks now and then is no failure while it gets on.
        if (partial.Size() > farthest) {
            farthest = partial.Size();
            continue;
        }
        // An answer such as 404, with no error number, goes to the user at once, as repeating it
        // would hardly help. A file with wrong checksums is fetched again until the retries are
        // used up.
        const bool isRefused = !IsComplete(answer) && !answer.error;
        if (isRefused || ++failures >= Patchcommon::UpdateConnection().retries) {
            if (!watcher.AskRetry(tr("File download error") + u'\n' + error))
                break;
            // A user who chooses to retry grants the full number of silent tries again.
            failures = 0;
        } else if (answer.outcome == HttpOutcome::TimedOut) {
            watcher.ShowCaption(tr("%1 (Timeout: attempt #%2)").arg(file.message).arg(attempt));
        } else if (answer.error) {
            watcher.ShowCaption(tr("%1 (Socket error %2: attempt #%3)").arg(answer.text).arg(answer.error).arg(attempt));
            pause(10s, watcher);
            watcher.ShowCaption(file.message);
        }
    }
    return false;
}

} // namespace Patchnet
