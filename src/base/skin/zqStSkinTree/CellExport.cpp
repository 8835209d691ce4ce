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
    const qsizetype end = cell.text.indexOf(u" (");
    if (end < 0 || !cell.text.endsWith(u')'))
        return {};
    const QString figure = cell.text.first(end);
    QString remark = cell.text.sliced(end + 2).chopped(1);
    if ((figure != u'-' && ShownNumber({.text = figure, .value = cell.value}).isEmpty())
        || !zqUtils::PlainNumber(remark).isEmpty()) // alone, "(2)" is minus two to a spreadsheet
        return {};
    if (const QDate day = QLocale().toDate(remark, QLocale::ShortFormat); day.isValid()) // of two figures for the year Qt makes 1926
        remark = locale.toString(day.year() < 2000 ? day.addYears(100) : day, QLocale::ShortFormat);
    remark = u'(' + remark + u')';
    cell.text = cell.below.isEmpty() ? figure : figure + u' ' + remark;
    return cell.below.isEmpty() ? remark : QString();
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
