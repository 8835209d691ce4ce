#include "zqStSkinTree/CellExport.h"
#include "zqStSkins/Pictures.h"
#include "zqStSkins/uSkinManager.h"
#include <QBuffer>
#include <QLocale>
#include <QPainter>

using zqStSkins::SkinManager;

namespace zqStSkinTree {

bool ShowsNumber(const TCell &cell)
{
    bool isNumber = false;
    return TBaseVirtualTree::isNumber(cell.value) && QLocale().toDouble(cell.text, &isNumber) == cell.value.toDouble() && isNumber;
}

QString TextOfChange(const TChange &change)
{
    const char *const marks[] = {"", "▲", "▼", "+", "−"};
    return change.kind ? QString("(%1%2)").arg(marks[change.kind], change.by ? QLocale().toString(change.by) : QString()) : QString();
}

QColor ColorOfChange(const TChange &change)
{
    return SkinManager().getColor(change.kind == TChange::Up || change.kind == TChange::Added ? "ok" : "err");
}

QByteArray PictureAsPng(const QIcon &picture)
{
    QImage image(16, 16, QImage::Format_ARGB32_Premultiplied);
    image.fill(Qt::transparent);
    QPainter painter(&image);
    zqStSkins::DrawPicture(painter, image.rect(), picture, SkinManager().getColor("ink2"));
    painter.end();
    QByteArray bytes;
    QBuffer buffer(&bytes);
    image.save(&buffer, "png");
    return bytes;
}

} // namespace zqStSkinTree
