#include "zqStSkins/Pictures.h"
#include "zqStSkins/uSkinManager.h"
#include "zqStSkins/uSkinUtils.h"
#include <QDir>
#include <QIconEngine>
#include <QPainter>
#include <QPixmapCache>
#include <QRegularExpression>
#include <QSvgRenderer>

namespace zqStSkins {
namespace {

QColor placeColor; // while DrawPicture() runs

QString colorOfMark(const QByteArray &svg)
{
    static const QRegularExpression color("<svg[^>]*\\scolor=\"([^\"]+)");
    return color.match(QString::fromUtf8(svg)).captured(1);
}

class SvgEngine : public QIconEngine
{
public:
    explicit SvgEngine(const QByteArray &svg)
        : m_svg(svg), m_mark(colorOfMark(svg)), m_plain(svg.contains("currentColor")), m_hash(qHash(svg))
    {
    }

    QIconEngine *clone() const override { return new SvgEngine(*this); }
    QSize actualSize(const QSize &size, QIcon::Mode, QIcon::State) override { return size; }
    QPixmap pixmap(const QSize &size, QIcon::Mode mode, QIcon::State) override { return render(size, mode); }
    void paint(QPainter *painter, const QRect &rect, QIcon::Mode mode, QIcon::State) override
    {
        const QRectF place = DeviceRect(*painter, rect);
        const QSizeF size = painter->deviceTransform().mapRect(place).size();
        painter->drawPixmap(place, render(size.toSize(), mode), {});
    }

private:
    QColor colorOf(QIcon::Mode mode) const
    {
        if (!m_mark.isEmpty() && mode != QIcon::Disabled)
            return SkinManager().getColor(m_mark);
        if (placeColor.isValid())
            return placeColor;
        return SkinManager().getColor(mode == QIcon::Disabled ? "ink3" : mode == QIcon::Selected ? "accent" : "ink2");
    }

    QPixmap render(const QSize &size, QIcon::Mode mode) const
    {
        const QColor color = m_plain ? colorOf(mode) : QColor();
        const QString key = QString("skin%1/%2/%3x%4").arg(m_hash).arg(color.rgba()).arg(size.width()).arg(size.height());
        QPixmap pixmap;
        if (QPixmapCache::find(key, &pixmap))
            return pixmap;
        pixmap = QPixmap(size);
        pixmap.fill(Qt::transparent);
        QSvgRenderer renderer(QByteArray(m_svg).replace("currentColor", color.name().toLatin1()));
        renderer.setAspectRatioMode(Qt::KeepAspectRatio);
        QPainter painter(&pixmap);
        renderer.render(&painter);
        painter.end();
        QPixmapCache::insert(key, pixmap);
        return pixmap;
    }

    QByteArray m_svg;
    QString m_mark;
    bool m_plain;
    size_t m_hash;
};

QString fileOf(QString name)
{
    return "image/ui/" + QDir::cleanPath(name.replace("://", "/").replace('#', '/').replace('\\', '/')).toLower();
}

} // namespace

QIcon icon(const QString &name)
{
    const QByteArray svg = SkinManager().ReadFile(fileOf(name) + ".svg");
    return svg.isEmpty() ? QIcon() : PictureFromSvg(svg);
}

QList<QIcon> iconSet(const QString &path)
{
    const QString folder = fileOf(path) + '/';
    QStringList files = SkinManager().FileNames().filter(QRegularExpression('^' + QRegularExpression::escape(folder) + "[^/]+$"));
    files.sort();
    QList<QIcon> icons;
    for (const QString &file : std::as_const(files))
        icons << PictureFromSvg(SkinManager().ReadFile(file));
    return icons;
}

QIcon PictureFromSvg(const QByteArray &svg)
{
    return QIcon(new SvgEngine(svg));
}

void DrawPicture(QPainter &painter, const QRect &rect, const QIcon &picture, const QColor &color, QIcon::Mode mode, QIcon::State state)
{
    placeColor = color;
    picture.paint(&painter, rect, Qt::AlignCenter, mode, state);
    placeColor = QColor();
}

} // namespace zqStSkins
