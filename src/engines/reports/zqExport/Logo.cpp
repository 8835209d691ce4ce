#include "zqExport/Logo.h"
#include <QBuffer>
#include <QImage>
#include <QImageReader>
#include <QMimeDatabase>

namespace zqExport {

TLogo LogoOf(const QByteArray &file)
{
    constexpr QSize room(240, 48);
    constexpr int density = 2, dotsPerMeter = 3780; // of a screen
    QBuffer source;
    source.setData(file);
    QImageReader reader(&source);
    // Mail programs show no others, least of all drawings (SVG).
    const bool isForMails = QByteArrayList{"png", "jpeg", "gif"}.contains(reader.format());
    QImage image = QImage::fromData(file);
    QSize size = image.size() / std::max(1, qRound(double(image.dotsPerMeterX()) / dotsPerMeter));
    const bool fits = size.boundedTo(room) == size;
    if (image.isNull()) {
        // Browsers show more kinds than Qt. But the setting may come from anybody's backup, and any other file would go out with the reports.
        const bool isPicture = QMimeDatabase().mimeTypeForData(file).name().startsWith(QLatin1StringView("image/"));
        return {isPicture ? file : QByteArray(), {}};
    }
    if (fits && isForMails)
        return {file, QString::number(size.width())};
    if (!fits)
        size = size.scaled(room, Qt::KeepAspectRatio).expandedTo({1, 1});
    reader.setScaledSize(size * density); // keeps a drawing sharp
    image = reader.read();
    image.setDotsPerMeterX(dotsPerMeter * density);
    image.setDotsPerMeterY(dotsPerMeter * density);
    TLogo logo{{}, QString::number(image.width() / density)};
    QBuffer png(&logo.Picture);
    image.save(&png, "png");
    return logo;
}

} // namespace zqExport
