#pragma once
#include "Termcore/ViewData.h"

namespace zqStSkinTree {
class TTree;
}

namespace Termhunter {

// A report of the basket as the view's tree shows it; none without the report engine.
Ref<IInterface> NewViewReport(const Termcore::TViewData &view, zqStSkinTree::TTree &tree);

} // namespace Termhunter
