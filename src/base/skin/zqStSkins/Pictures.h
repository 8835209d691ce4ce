#pragma once
// Pictures of the skin: vectors, sharp at any size and scale, in the color of their place and state.
//
//     button->setIcon(icon("main/add"));
//
// data/skin/pictures.txt lists them: a new one is a line there. One that is drawn in `currentColor` takes the color given to
// DrawPicture(), else that of the icon's mode. Marks (`color="err"` at the svg element) keep their own until they are disabled.
#include <QIcon>

class QPainter;

namespace zqStSkins {

// The icon has a second drawing, "name.on", for what is open or on. Also "plugin://Zarazi#default"; null when there is none.
QIcon icon(const QString &name);
// All that lie in a folder itself, in the order of their names: "main/profiles/keyword-color".
QList<QIcon> iconSet(const QString &path);

QIcon PictureFromSvg(const QByteArray &svg, const QByteArray &on = {}); // another drawing for QIcon::On
void DrawPicture(QPainter &painter, const QRect &rect, const QIcon &picture, const QColor &color, QIcon::Mode mode = QIcon::Normal,
    QIcon::State state = QIcon::Off);

} // namespace zqStSkins
