/*
 * Compares what this process holds in RAM and swap with what the system has left of both, read
 * anew from /proc at each call.
 */
#include "platform/system/Memory.h"
#include <QFile>

namespace platform {

std::atomic<int> mostMemory = 4;

// The sum of such lines as "SwapFree:   2097148 kB".
static qint64 kilobytes(const QString &fileName, const QList<QByteArray> &names)
{
    QFile file(fileName);
    qint64 sum = 0;
    for (const QByteArray &line : file.open(QIODevice::ReadOnly) ? file.readAll().split('\n') : QByteArrayList()) {
        const qsizetype colon = line.indexOf(':');
        if (names.contains(line.left(colon)))
            sum += line.sliced(colon + 1).simplified().split(' ').first().toLongLong();
    }
    return sum;
}

bool takesLastMemory()
{
    const qint64 left = kilobytes(QStringLiteral("/proc/meminfo"), {"MemAvailable", "SwapFree"}); // 0: the system doesn't tell
    // With 500 MB left and a factor of 4, this is true once the program holds more than 2000 MB.
    return left && kilobytes(QStringLiteral("/proc/self/status"), {"VmRSS", "VmSwap"}) > left * mostMemory;
}

} // namespace platform
