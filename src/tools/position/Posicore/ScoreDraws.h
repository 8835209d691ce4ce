#pragma once
// Painters for the names of a selection. The value is the id; for keywords and engines 0 is the row "Total".
#include "Posicore/Selection.h"
#include "zqTreeTable/uTreeDraws.h"

namespace Posicore {

Ref<zqTreeTable::ITreeDraw> KeywordDraw(const TSelection &selection);
Ref<zqTreeTable::ITreeDraw> SeDraw(const TSelection &selection);
Ref<zqTreeTable::ITreeDraw> SiteDraw(const TSelection &selection);
void FillStatus(JXSEJobCmn::TSETaskState state, zqTreeTable::TCell &cell);

} // namespace Posicore
