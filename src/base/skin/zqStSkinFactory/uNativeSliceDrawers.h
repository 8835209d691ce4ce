#pragma once

namespace zqStSkinFactory {

// Drawers that leave the look to the desktop's own style: "xpButton" and others.
void RegisterNativeDrawers();

} // namespace zqStSkinFactory
