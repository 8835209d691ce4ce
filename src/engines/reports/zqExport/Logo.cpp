#include "zqExport/Logo.h"
#include <QBuffer>
#include <QImage>

namespace zqExport {

TLogo LogoOf(const QByteArray &file)
{
    constexpr QSize room(240, 48);
    constexpr int density = 2, dotsPerMeter = 3780; // of a screen
    QImage image = QImage::fromData(file);
    const QSize size = image.size() / std::max(1, qRound(double(image.dotsPerMeterX()) / dotsPerMeter));
    if (image.isNull() || size.boundedTo(room) == size)
        return {file, image.isNull() ? QString() : QString::number(size.width())};
    image = image.scaled(size.scaled(room, Qt::KeepAspectRatio).expandedTo({1, 1}) * density, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    image.setDotsPerMeterX(dotsPerMeter * density);
    image.setDotsPerMeterY(dotsPerMeter * density);
    TLogo logo{{}, QString::number(image.width() / density)};
    QBuffer png(&logo.Picture);
    image.save(&png, "png");
    return logo;
}

} // namespace zqExport
