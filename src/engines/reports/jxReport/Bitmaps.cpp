/*
 * Decodes a BMP, makes its fuchsia pixels transparent and encodes it as PNG; picture is only
 * replaced once that has succeeded.
 */
#include "jxReport/Bitmaps.h"
#include <QBuffer>
#include <QImage>

namespace jxReport {

bool BmpToPng(const QString &name, QByteArray &picture)
{
    if (name.section(u'.', -1).compare(u"bmp", Qt::CaseInsensitive))
        return false;
    // Lines of 32-bit pixels have no padding, so they can be walked as one run.
    QImage image = QImage::fromData(picture, "BMP").convertToFormat(QImage::Format_ARGB32);
    auto *pixels = reinterpret_cast<QRgb *>(image.bits());
    std::replace(pixels, pixels + image.sizeInBytes() / qsizetype(sizeof(QRgb)), qRgb(255, 0, 255), qRgba(0, 0, 0, 0));
    QBuffer png;
    if (image.isNull() || !image.save(&png, "PNG"))
        return false;
    picture = png.data();
    return true;
}

} // namespace jxReport
