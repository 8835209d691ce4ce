#pragma once
// The dialog "Advanced position history": all positions of the own site over time.
#include "JXSEBaseDlg/BaseForm.h"
#include "Posicore/history/HistoryFiles.h"

namespace zqStSkinTree {
class TTree;
}

namespace Posicore {

// Modal. `ui` is the key of the page's settings.
void ShowAdvancedHistory(JXSEBaseDlg::TBaseForm &window, const QString &ui, const TSelection &selection, const TRankHistory &history);

// The table must live as long as the tree shows it. For charts each row bears the colour of its line, and each group a link.
void FillHistoryTree(zqStSkinTree::TTree &tree, const THistoryTable &table, THistoryFiles::TParts parts);

} // namespace Posicore
