#pragma once
// Pictures of the skin: vectors, sharp at any size and scale, in the color of their place and state.
//
//     button->setIcon(icon("main/add"));
//
// data/skin/pictures.txt lists them. One that is drawn in `currentColor` takes the color given to DrawPicture(), else that of the
// icon's mode. Marks (`color="err"` at the svg element) keep their own until they are disabled.
#include <QIcon>

class QPainter;

namespace zqStSkins {

// Also "plugin://Zarazi#default". Null when the skin has no such picture.
QIcon icon(const QString &name);
// All that lie in a folder itself, in the order of their names: "main/profiles/keyword-color".
QList<QIcon> iconSet(const QString &path);

QIcon PictureFromSvg(const QByteArray &svg);
void DrawPicture(QPainter &painter, const QRect &rect, const QIcon &picture, const QColor &color, QIcon::Mode mode = QIcon::Normal,
    QIcon::State state = QIcon::Off);

} // namespace zqStSkins
