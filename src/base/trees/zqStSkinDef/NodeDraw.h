#pragma once
// How a node looks unless its class says otherwise.
#include "zqStSkinTree/uBaseVirtualTree.h"

namespace core {
class ImageList;
}

namespace zqStSkinDef::NodeDraw {

// The name, after the picture when the list has that one.
void Fill(zqStSkinTree::TCell &cell, const QString &name, const core::ImageList *images, int imageIndex);

} // namespace zqStSkinDef::NodeDraw
