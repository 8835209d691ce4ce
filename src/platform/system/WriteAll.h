#pragma once
#include <QByteArrayView>
#include <QIODevice>

namespace platform {

// A full disk takes a part, and only the next write tells why: without that a device's errorString() is "Unknown error".
inline bool writeAll(QIODevice &to, QByteArrayView bytes)
{
    while (!bytes.isEmpty()) {
        const qint64 written = to.write(bytes.data(), bytes.size());
        if (written <= 0)
            return false;
        bytes = bytes.sliced(written);
    }
    return true;
}

} // namespace platform
