#pragma once
#include <QByteArray>

namespace zqUtils {

QByteArray Gzip(const QByteArray &bytes, int level = 6);
// What isn't packed stays as it is, what is damaged comes out empty. Stops as soon as it has more than `limit` bytes.
QByteArray Gunzip(const QByteArray &bytes, qsizetype limit);

} // namespace zqUtils
