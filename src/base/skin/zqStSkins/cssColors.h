#pragma once
// Colors as texts of style sheets, reports and charts.
#include <QColor>

namespace zqStSkins {

// "#rgb", "#rrggbb", "rgb(r, g, b)", a color that the skin names ("accent"), an HTML name, or one of the system's ("ButtonFace",
// which is the skin's). "transparent" shows nothing, "inherit" is no color. Anything else gives the default.
QColor HTMLToColor(const QString &text, const QColor &defaultColor = {});
QString ColorToHTML(const QColor &color); // "#RRGGBB"

// A colour, or "pal:3[-20%]": the third color of the skin's palette, in which the count begins anew at its end, darkened by a fifth of
// its brightness; "[+16]" adds to each of red, green and blue.
QColor ExprToColor(const QString &expression, const QColor &defaultColor = {});
void ReLoadPalette(const QByteArray &file); // a damaged one leaves the palette as it is

} // namespace zqStSkins
