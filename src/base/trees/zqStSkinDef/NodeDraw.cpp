#include "zqStSkinDef/NodeDraw.h"
#include "core/Images.h"
#include "zqStSkins/SliceStyleFactory.h"
#include <QFontMetrics>

namespace zqStSkinDef::NodeDraw {

void Fill(zqStSkinTree::TCell &cell, const QString &name, const core::ImageList *images, int imageIndex)
{
    cell.text = name;
    if (const QIcon picture = images ? images->image(imageIndex) : QIcon(); !picture.isNull())
        cell.pictures << picture;
}

QSize TextSize(const QString &text, const QFont &font)
{
    return QFontMetrics(font).size(0, text);
}

QSize TextSize(const QString &text, const QString &style)
{
    return TextSize(text, zqStSkins::getStyle(style)->Normal.Font);
}

} // namespace zqStSkinDef::NodeDraw
