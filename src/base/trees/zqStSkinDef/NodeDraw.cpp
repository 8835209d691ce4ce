/*
 * Sets a cell's text and adds to the pictures it already has, unless the image found is null.
 */
#include "zqStSkinDef/NodeDraw.h"
#include "core/Images.h"

namespace zqStSkinDef::NodeDraw {

void Fill(zqStSkinTree::TCell &cell, const QString &name, const core::ImageList *images, int imageIndex)
{
    cell.text = name;
    if (const QIcon picture = images ? images->image(imageIndex) : QIcon(); !picture.isNull())
        cell.pictures << picture;
}

} // namespace zqStSkinDef::NodeDraw
