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
    const double unit = std::pow(10, -double(number.section(u'.', 1).size()));
    return std::abs(number.toDouble() - cell.value.toDouble()) <= unit * 0.501 ? number : QString();
}

QString TextOfChange(const TChange &change, const QLocale &locale)
{
    const char *const marks[] = {"", "▲", "▼", "+", "−"};
    return change.kind ? QString("(%1%2)").arg(marks[change.kind], change.by ? locale.toString(change.by) : QString()) : QString();
}

QString TakeRemark(TCell &cell, const QLocale &locale)
{
    const bool isDay = cell.earlier.isValid();
    const qsizetype end = isDay ? cell.text.lastIndexOf(u" (") : cell.text.indexOf(u" (");
    if (end < 0 || !cell.text.endsWith(u')'))
        return {};
    const QString text = cell.text.first(end), remark = isDay ? u'(' + locale.toString(cell.earlier, QLocale::ShortFormat) + u')' : cell.text.sliced(end + 1);
    if (!cell.below.isEmpty()) {
        if (isDay)
            cell.text = text + u' ' + remark;
        return {};
    }
    const bool isNumber = !zqUtils::PlainNumber(remark.sliced(1).chopped(1)).isEmpty(); // alone, "(2)" is minus two to a spreadsheet
    if (!isDay && (isNumber || ShownNumber({.text = text, .value = cell.value}).isEmpty()))
        return {};
    cell.text = text;
    return remark;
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
