// makeskin SKIN-FOLDER SHARE-FOLDER, run here: adds to a skin its palette (palette.txt, a color a line) and the pictures that
// pictures.txt names, a line each:
//
//     main/add                 list-add             from a folder here or from the icon theme
//     ranking/changes/up       sort-up       ok     always in that color of the skin
//     Templates/x/images.png   viewimage            a file of the program folder instead of the skin's
//
// Each becomes an SVG that is drawn in `currentColor`. One that can't be found stops the build.
#include "platform/objects/Exception.h"
#include <QDir>
#include <QFileInfo>
#include <QGuiApplication>
#include <QPainter>
#include <QRegularExpression>
#include <QSvgRenderer>
#include <cstdio>

namespace {

QByteArray read(const QString &fileName)
{
    QFile file(fileName);
    if (!file.open(QIODevice::ReadOnly))
        throw Exception(fileName + ": " + file.errorString());
    return file.readAll();
}

QStringList lines(const QString &fileName)
{
    return QString::fromUtf8(read(fileName)).split('\n', Qt::SkipEmptyParts);
}

void write(const QString &fileName, const QByteArray &data)
{
    QDir().mkpath(QFileInfo(fileName).path());
    QFile file(fileName);
    if (!file.open(QIODevice::WriteOnly) || file.write(data) != data.size())
        throw Exception(fileName + ": " + file.errorString());
}

// The theme colors its drawings by a style sheet that only a desktop understands.
QByteArray inOneColor(QString svg)
{
    static const QRegularExpression noise("<\\?xml.*?\\?>|<!--.*?-->|<(style|metadata)\\b.*?</\\1>|\\s(class|id)=\"[^\"]*\"",
        QRegularExpression::DotMatchesEverythingOption);
    static const QRegularExpression colors("#(?!fff\\b|ffffff\\b)[0-9a-f]{3,6}\\b", QRegularExpression::CaseInsensitiveOption);
    svg.remove(noise).replace(colors, "currentColor").replace("<svg", "<svg fill=\"currentColor\"");
    return svg.simplified().toUtf8();
}

QByteArray picture(const QString &name)
{
    for (const char *folder : {"pictures/", "image/skin/"})
        if (const QString file = folder + name + ".svg"; QFile::exists(file))
            return read(file).trimmed();
    for (const char *kind : {"actions", "status", "places", "devices"})
        if (const QString file = QString("/usr/share/icons/breeze/%1/16/%2.svg").arg(kind, name); QFile::exists(file))
            return inOneColor(QString::fromUtf8(read(file)));
    throw Exception("There is no picture " + name);
}

void writePng(const QString &fileName, QByteArray svg, int scale)
{
    QSvgRenderer drawing(svg.replace("currentColor", "#46545C"));
    const QSize size = drawing.defaultSize().width() > 64 ? drawing.defaultSize() : QSize(16, 16); // a logo keeps its own
    QImage image(size * scale, QImage::Format_ARGB32_Premultiplied);
    image.fill(Qt::transparent);
    QPainter painter(&image);
    drawing.render(&painter);
    painter.end();
    QDir().mkpath(QFileInfo(fileName).path());
    if (!image.save(fileName))
        throw Exception("Cannot write " + fileName);
}

void makePicture(const QStringList &row, const QString &skinFolder, const QString &shareFolder)
{
    const QString name = row[0];
    QByteArray svg = picture(row.value(1));
    svg.replace("%number", QByteArray::number(name.section('/', -1).toInt() + 1));
    if (row.size() > 2)
        svg.replace("<svg", "<svg color=\"" + row[2].toUtf8() + '"');
    if (!name.endsWith(".png"))
        return write(skinFolder + "/image/UI/" + name + ".svg", svg);
    writePng(shareFolder + '/' + name, svg, 1);
    writePng(shareFolder + '/' + name.chopped(4) + "@2x.png", svg, 2);
}

void writePalette(const QString &fileName)
{
    const QStringList names = lines("palette.txt");
    QByteArray data;
    QDataStream stream(&data, QIODevice::WriteOnly);
    stream.setByteOrder(QDataStream::LittleEndian);
    stream << qint32(names.size());
    for (const QString &name : names) {
        const QColor color(name);
        stream << quint8(color.red()) << quint8(color.green()) << quint8(color.blue()) << quint8(0);
    }
    write(fileName, data);
}

} // namespace

int main(int argc, char **argv)
{
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QGuiApplication application(argc, argv);
    const QString skinFolder = application.arguments().value(1), shareFolder = application.arguments().value(2);
    try {
        writePalette(skinFolder + "/style/default.xcs");
        for (const QString &line : lines("pictures.txt"))
            makePicture(line.split('\t'), skinFolder, shareFolder);
    } catch (const Exception &error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
