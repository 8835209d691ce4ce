#pragma once
#include "jxFactory/Data.h"
#include "zqStSkinTree/TreeCtrl.h"

namespace jxReportTree {

// Writes a tree as its user sees it into a report's data: visible columns in their order, rows sorted and filtered, with links,
// bars and changes. Pictures stand once each in the table "report_images". An older table of that name goes.
void ExportTree(const zqStSkinTree::TTree &tree, const Ref<jxFactory::IjxData> &data, const QString &name);

} // namespace jxReportTree
