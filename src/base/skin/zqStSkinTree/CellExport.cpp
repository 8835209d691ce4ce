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

QString TakeRemark(TCell &cell)
{
    const qsizetype end = cell.text.indexOf(u" (");
    const QString number = cell.text.left(end); // "-" is none
    if (end < 0 || !cell.text.endsWith(u')') || !cell.below.isEmpty() || (number != u'-' && ShownNumber({.text = number, .value = cell.value}).isEmpty()))
        return {};
    const QString remark = cell.text.sliced(end + 1);
    if (!zqUtils::PlainNumber(remark.sliced(1).chopped(1)).isEmpty()) // alone, "(2)" is minus two to a spreadsheet
        return {};
    cell.text.truncate(end);
    return remark;
}

QDate DayOfRemark(const QString &remark)
{
    const QDate day = remark.isEmpty() ? QDate() : QLocale().toDate(remark.sliced(1).chopped(1), QLocale::ShortFormat);
    return day.isValid() && day.year() < 2000 ? day.addYears(100) : day; // "26"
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
