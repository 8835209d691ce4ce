/*
 * Appends text to logs in one folder, which is made on demand. dbg() writes unconditionally, under
 * a lock for the whole process, and first sets a full log aside; a TDebug decides once, in its
 * constructor, whether it writes at all. Both hand a finished entry to append(), which opens the
 * file for that entry alone.
 */
#include "JXSECmn/Debug.h"
#include "JXSECmn/Common.h"
#include <QStringBuilder>
#include <unistd.h>

namespace JXSECmn {
namespace {

constexpr qint64 longestLog = 32 << 20;
std::mutex writing;

QString pathOf(const QString &log)
{
    const QDir folder(JXSESorvanePath() + u"/Debug"_qs);
    folder.mkpath(u"."_qs);
    return folder.filePath(log);
}

// Writes in one piece, so that the lines of several processes don't mix.
void append(const QString &path, const QString &text)
{
    QFile file(path);
    if (file.open(QIODevice::Append | QIODevice::Unbuffered))
        file.write(QString(text + u"\r\n"_qs).toUtf8());
}

QString timeNow(QStringView format)
{
    return QTime::currentTime().toString(format);
}

} // namespace

void dbg(const QString &text, const QString &log)
{
    static QHash<QString, QDate> lastDays;
    const std::lock_guard lock(writing);
    const QString path = pathOf(log), old = path + u".old"_qs;
    if (QFileInfo(path).size() >= longestLog) {
        QFile::remove(old);
        QFile::rename(path, old);
    }
    const bool isNew = QFileInfo(path).size() == 0;
    QString entry = isNew ? QString(QChar(QChar::ByteOrderMark)) : QString();
    // The exchange comes before isNew so that today is noted for a new log too; otherwise its
    // second entry would repeat the day line. A log's first entry in this process finds an invalid
    // date and gets the line as well.
    if (const QDate today = QDate::currentDate(); std::exchange(lastDays[log], today) != today || isNew)
        entry += u"---- %1 -----\r\n"_qs.arg(today.toString(u"dd\\MM\\yy"));
    // "[12:34:56.789 1234] " takes 20 places, so further lines stand below the text of the first.
    const QString lines = text.trimmed().remove(u'\r').replace(u'\n', u"\r\n"_qs + QString(20, u' '));
    append(path, entry + u"[%1 %2] %3"_qs.arg(timeNow(u"HH:mm:ss.zzz"), QString::number(gettid()).leftJustified(4, u'0'), lines));
}

TDebug::TDebug(const QString &name) : m_log(UnderDebug() ? pathOf(name + u".log"_qs) : QString())
{
    if (!m_log.isEmpty())
        append(m_log, u"\r\n"_qs + QDate::currentDate().toString(u"yyyy.MM.dd"));
}

void TDebug::Debug(const QString &text, const QStringList &details) const
{
    if (m_log.isEmpty())
        return;
    // Text that is empty or begins with a space goes without the time, as a continuation of what
    // was logged before.
    QString entry = text.isEmpty() || text.startsWith(u' ') ? text : QString(timeNow(u"HH:mm:ss:zzz") % u' ' % text);
    for (const QString &line : details) {
        if (!line.trimmed().isEmpty())
            entry += u"\r\n\t" % line;
    }
    qDebug("%s", qUtf8Printable(entry));
    append(m_log, entry);
}

} // namespace JXSECmn
