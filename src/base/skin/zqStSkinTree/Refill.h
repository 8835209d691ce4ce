#pragma once
#include "zqStSkinTree/TreeCtrl.h"

namespace zqStSkinTree {

// `fill` makes the rows anew. Focus and selection stay at the top rows of the same id, and the list at its place on the screen; where
// the focused row is gone, the next one that stays has the focus.
void refill(TTree &tree, const std::function<int(const TNode &row)> &idOf, const std::function<void()> &fill);

} // namespace zqStSkinTree
