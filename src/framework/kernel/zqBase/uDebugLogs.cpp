/*
 * Appends events with their time to a text file, one thread at a time.
 */
#include "zqBase/uDebugLogs.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include <QLocale>

namespace zqBase {

void TEventLog::WriteEventString(const QString &text)
{
    if (!Enabled)
        return;
    const QDateTime now = QDateTime::currentDateTime();
    const QLocale locale;
    const QString time = DateTimeFormat.isEmpty()
        ? locale.toString(now.date(), QLocale::ShortFormat) + ' ' + locale.toString(now.time(), "HH:mm:ss")
        : now.toString(DateTimeFormat);
    const QByteArray line = (time + ' ' + text + "\r\n").toUtf8();
    const std::lock_guard guard(m_lock);
    // Opened for each line and closed again. Without a buffer a full disk already shows in what
    // write() returns, not first on closing, where nobody would hear of it.
    QFile file(FileName);
    if (!file.open(QIODevice::Append | QIODevice::Unbuffered) || file.write(line) != line.size())
        throw Exception(tr("Cannot write %1: %2").arg(FileName, file.errorString()));
}

} // namespace zqBase
