#pragma once
// The user's logo as reports show it: a designer's file may have thousands of pixels.
#include <QByteArray>

namespace zqExport {

struct TLogo
{
    QByteArray Picture; // what is too large becomes a PNG with twice the density of screens
    int Width = 0;      // on the page; 0: it isn't known as a picture
};
TLogo LogoOf(const QByteArray &file);

} // namespace zqExport
