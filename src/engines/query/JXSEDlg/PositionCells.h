#pragma once
// What a cell with a site's position among the results is made of. A position of 0 is "not found".
#include "JXSEJobCmn/Records.h"
#include "zqStSkinTree/uBaseVirtualTree.h"

namespace JXSEDlg {

void FillStatus(JXSEJobCmn::TSETaskState state, zqStSkinTree::TCell &cell);
QString NumberText(qint64 number); // 0 is "-"
void FillNumber(qint64 number, zqStSkinTree::TCell &cell);
void FillKind(int kind, zqStSkinTree::TCell &cell);
zqStSkinTree::TChange PositionChange(int now, int before);

// The lines of its hint.
QString PreviousScanText(QDate day, int position, int page);
QString LastScanText(QDate day, int position, int page);

int LastBothWays(bool a, bool b, zqStSkinTree::TSortType type);   // compares so that what is true stays last
int ComparePositions(int a, int b, zqStSkinTree::TSortType type); // 0 stays last

} // namespace JXSEDlg
