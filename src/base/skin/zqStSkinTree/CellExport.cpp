/*
 * Turns the parts of a tree cell into texts, colors and PNG bytes, using the skin's colors.
 * TakeDay changes the cell it is given; the other functions only read.
 */
#include "zqStSkinTree/CellExport.h"
#include "zqStSkins/Pictures.h"
#include "zqStSkins/uSkinManager.h"
#include "zqUtils/PatternFormat.h"
#include <QBuffer>
#include <QPainter>
#include <cmath>

using zqStSkins::SkinManager;

namespace zqStSkinTree {

QString ShownNumber(const TCell &cell)
{
    const QString number = TBaseVirtualTree::isNumber(cell.value) ? zqUtils::PlainNumber(cell.text) : QString();
    // One in the last decimal: "0.003" gives 0.001, so a value of 0.0034 matches and 0.0036
    // doesn't. The bit above one half allows for floating-point error.
    const double unit = std::pow(10, -double(number.section(u'.', 1).size()));
    return std::abs(number.toDouble() - cell.value.toDouble()) <= unit * 0.501 ? number : QString();
}

QString TextOfChange(const TChange &change, const QLocale &locale)
{
    // Indexed by the kind, so the order must follow TChange's values. An amount of 0 leaves the
    // mark alone, as in "(+)".
    const char *const marks[] = {"", "▲", "▼", "+", "−"};
    return change.kind ? QString("(%1%2)").arg(marks[change.kind], change.by ? locale.toString(change.by) : QString()) : QString();
}

QString TakeDay(TCell &cell, const QLocale &locale)
{
    if (!cell.day.isValid())
        return {};
    // Cuts at the last bracket, so earlier ones stay in the text.
    cell.text.truncate(cell.text.lastIndexOf(u" ("));
    return u'(' + locale.toString(cell.day, QLocale::ShortFormat) + u')';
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
