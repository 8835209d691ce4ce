/*
 * Turns the skin's picture files into icons that render their drawing at the size and in the color
 * asked for. icon() and iconSet() make paths below image/ui and read them through the skin
 * manager; a drawing goes on to PictureFromSvg(), which keeps one QIcon for each pair of drawings.
 * When such an icon is painted, its engine picks the drawing by state and the color by mode, and
 * the pixmap ends up in QPixmapCache. DrawPicture() hands its color down through a variable of the
 * file, since QIcon::paint() has no parameter for it.
 */
#include "zqStSkins/Pictures.h"
#include "zqStSkins/uSkinManager.h"
#include "zqStSkins/uSkinUtils.h"
#include <QDir>
#include <QIconEngine>
#include <QPainter>
#include <QPixmapCache>
#include <QRegularExpression>
#include <QSvgRenderer>
#include <mutex>

namespace zqStSkins {
namespace {

// Invalid at other times, so icons that Qt paints by itself fall through to the colors of their
// mode.
QColor placeColor; // while DrawPicture() runs

struct Svg
{
    Svg(const QByteArray &svg) : data(svg), plain(svg.contains("currentColor")), hash(qHash(svg))
    {
        // The search stays within the svg tag, and the space before the name keeps an attribute
        // that merely ends in "color" from matching. Without a match the mark is empty.
        static const QRegularExpression color("<svg[^>]*\\scolor=\"([^\"]+)");
        mark = color.match(QString::fromUtf8(svg)).captured(1);
    }

    // With the mark "err" a normal icon gets err; a disabled one skips the mark and takes the
    // color of its place, or ink3 when there is none. A drawing without currentColor gets an
    // invalid color, so all its modes share one cached pixmap per size.
    QColor colorOf(QIcon::Mode mode) const
    {
        if (!plain)
            return {};
        if (!mark.isEmpty() && mode != QIcon::Disabled)
            return SkinManager().getColor(mark);
        if (placeColor.isValid())
            return placeColor;
        return SkinManager().getColor(mode == QIcon::Disabled ? "ink3" : mode == QIcon::Selected ? "accent" : "ink2");
    }

    QPixmap render(const QSize &size, const QColor &color) const
    {
        // Color and size are part of the key, so another skin color simply finds no old pixmap.
        const QString key = QString("skin%1/%2/%3x%4").arg(hash).arg(color.rgba()).arg(size.width()).arg(size.height());
        QPixmap pixmap;
        if (QPixmapCache::find(key, &pixmap))
            return pixmap;
        pixmap = QPixmap(size);
        pixmap.fill(Qt::transparent);
        // Replaces in a copy, as data must keep its currentColor for the next color.
        QSvgRenderer renderer(QByteArray(data).replace("currentColor", color.name().toLatin1()));
        renderer.setAspectRatioMode(Qt::KeepAspectRatio);
        QPainter painter(&pixmap);
        renderer.render(&painter);
        painter.end();
        QPixmapCache::insert(key, pixmap);
        return pixmap;
    }

    QByteArray data;
    QString mark; // the color that it always has
    bool plain;
    size_t hash;
};

class SvgEngine : public QIconEngine
{
public:
    SvgEngine(const QByteArray &off, const QByteArray &on) : m_off(off), m_on(on.isEmpty() ? off : on) {}

    QIconEngine *clone() const override { return new SvgEngine(*this); }
    QSize actualSize(const QSize &size, QIcon::Mode, QIcon::State) override { return size; }
    QPixmap pixmap(const QSize &size, QIcon::Mode mode, QIcon::State state) override
    {
        const Svg &svg = state == QIcon::On ? m_on : m_off;
        return svg.render(size, svg.colorOf(mode));
    }
    void paint(QPainter *painter, const QRect &rect, QIcon::Mode mode, QIcon::State state) override
    {
        // Renders in device pixels: a place of 16 by 16 under a scale of 1.5 asks for a pixmap of
        // 24 by 24, which then isn't stretched. The empty source rectangle means the whole pixmap.
        const QRectF place = DeviceRect(*painter, rect);
        const QSizeF size = painter->deviceTransform().mapRect(place).size();
        painter->drawPixmap(place, pixmap(size.toSize(), mode, state), {});
    }

private:
    Svg m_off, m_on;
};

QString fileOf(QString name)
{
    return "image/ui/" + QDir::cleanPath(name.replace("://", "/").replace('#', '/').replace('\\', '/')).toLower();
}

// The file comes without its extension: a drawing, or the bitmap of a skin that has no drawings.
QIcon pictureAt(const QString &file)
{
    if (const QByteArray svg = SkinManager().ReadFile(file + ".svg"); !svg.isEmpty())
        return PictureFromSvg(svg, SkinManager().ReadFile(file + ".on.svg"));
    for (const char *type : {".png", ".ico"})
        if (QPixmap bitmap; bitmap.loadFromData(SkinManager().ReadFile(file + type)))
            return bitmap;
    return {};
}

} // namespace

QIcon icon(const QString &name)
{
    return pictureAt(fileOf(name));
}

QList<QIcon> iconSet(const QString &path)
{
    const QString folder = fileOf(path) + '/';
    // The name may hold neither a slash nor a point, which leaves out subfolders and the
    // "name.on.svg" drawings.
    QStringList files = SkinManager().FileNames().filter(QRegularExpression('^' + QRegularExpression::escape(folder) + "[^/.]+\\.(svg|png|ico)$"));
    files.sort();
    QList<QIcon> icons;
    for (const QString &file : std::as_const(files))
        icons << pictureAt(file.left(file.lastIndexOf('.')));
    return icons;
}

QIcon PictureFromSvg(const QByteArray &svg, const QByteArray &on)
{
    static std::mutex guard;
    // Never deleted, so no icon is destroyed after main() has ended.
    static auto *const known = new QHash<std::pair<QByteArray, QByteArray>, QIcon>; // exports tell pictures apart by their cacheKey()
    const std::lock_guard lock(guard);
    QIcon &picture = (*known)[{svg, on}];
    if (picture.isNull())
        picture = QIcon(new SvgEngine(svg, on));
    return picture;
}

void DrawPicture(QPainter &painter, const QRect &rect, const QIcon &picture, const QColor &color, QIcon::Mode mode, QIcon::State state)
{
    placeColor = color;
    picture.paint(&painter, rect, Qt::AlignCenter, mode, state);
    placeColor = QColor();
}

} // namespace zqStSkins
