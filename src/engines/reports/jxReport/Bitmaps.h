#pragma once
#include <QByteArray>
#include <QString>

namespace jxReport {

// A picture whose name or extension says "bmp" becomes a PNG, in which fuchsia is transparent. False: it stays as it is.
bool BmpToPng(const QString &name, QByteArray &picture);

} // namespace jxReport
