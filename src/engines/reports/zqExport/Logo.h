#pragma once
// The user's logo as reports show it: a designer's file may have thousands of pixels.
#include <QByteArray>
#include <QString>

namespace zqExport {

struct TLogo
{
    QByteArray Picture; // what is too large, or no picture for mails, becomes a PNG with twice the density of screens
    QString Width;      // of its <img>, since mail programs know no style that limits it; empty: it isn't known as a picture
};
TLogo LogoOf(const QByteArray &file);

} // namespace zqExport
