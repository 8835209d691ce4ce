#pragma once
// What the tables of all five reports show alike. Main thread only.
#include "JXSEBaseDlg/Tables.h"
#include "Refcore/DezariScanTypesUnit.h"

namespace Refreports {

QList<JXSECmn::TJXSEDescription> ShownEngines(const Refcore::TDezariScanRecord &record); // in the order of their columns

// The value is the id of a page or competitor, which is shown as a link with its mark. Those with a picture sort first, then colours.
JXSEBaseDlg::TDraw PhraseDraw(const Refcore::TDezariScanRecord &record);

void FillNotScanned(zqStSkinTree::TCell &cell, const QString &reason = {});

} // namespace Refreports
