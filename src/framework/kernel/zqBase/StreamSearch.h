#pragma once
#include <QIODevice>
#include <optional>

namespace zqBase {

// Where the pattern next begins in a stream of any length, which then stands behind it; without one, at its end.
std::optional<qint64> FindNext(QIODevice &stream, const QByteArray &pattern, qint64 blockSize = 16384);

} // namespace zqBase
