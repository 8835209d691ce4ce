#pragma once
// The parts of a cell for documents, which don't draw it themselves.
#include "zqStSkinTree/uBaseVirtualTree.h"

namespace zqStSkinTree {

QString ShownNumber(const TCell &cell); // the value as its text rounds it, as programs write it: "0.003"; empty when the text says more
QString TextOfChange(const TChange &change, const QLocale &locale = {}); // "(▲3)"; empty for none
QString TakeDay(TCell &cell, const QLocale &locale = {}); // "(9 Mar 2026)"; leaves the number, which spreadsheets can add up
QColor ColorOfChange(const TChange &change);
QByteArray PictureAsPng(const QIcon &picture); // 16 x 16

} // namespace zqStSkinTree
