#pragma once

namespace zqStSkinFactory {

void RegisterStripDrawers();

} // namespace zqStSkinFactory
