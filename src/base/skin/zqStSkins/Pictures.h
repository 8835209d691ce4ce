#pragma once
// Pictures of the skin: vectors, sharp at any size and scale. One that is drawn in `currentColor` takes the colour of its
// place: that given to DrawPicture(), else the text's of the icon's mode.
#include <QIcon>

class QPainter;

namespace zqStSkins {

QIcon PictureFromSvg(const QByteArray &svg);
void DrawPicture(QPainter &painter, const QRect &rect, const QIcon &picture, const QColor &color, QIcon::Mode mode = QIcon::Normal,
    QIcon::State state = QIcon::Off);

} // namespace zqStSkins
