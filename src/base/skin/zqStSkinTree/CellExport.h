#pragma once
// The parts of a cell for documents, which don't draw it themselves.
#include "zqStSkinTree/uBaseVirtualTree.h"

namespace zqStSkinTree {

QString ShownNumber(const TCell &cell); // the value as its text rounds it, as programs write it: "0.003"; empty when the text says more
QString TextOfChange(const TChange &change, const QLocale &locale = {}); // "(▲3)"; empty for none
// Of "2,000 (9 Mar 2026)", a number with a remark, leaves the number, which spreadsheets can add up, and gives the rest.
QString TakeRemark(TCell &cell);
QDate DayOfRemark(const QString &remark); // for readers who write it otherwise
QColor ColorOfChange(const TChange &change);
QByteArray PictureAsPng(const QIcon &picture); // 16 x 16

} // namespace zqStSkinTree
