#pragma once
// The parts of a cell for documents, which don't draw it themselves.
#include "zqStSkinTree/uBaseVirtualTree.h"

namespace zqStSkinTree {

bool ShowsNumber(const TCell &cell); // its text is its value and no more
QString TextOfChange(const TChange &change); // "(▲3)"; empty for none
QColor ColorOfChange(const TChange &change);
QByteArray PictureAsPng(const QIcon &picture); // 16 x 16

} // namespace zqStSkinTree
