#pragma once

namespace zqStSkinFactory {

void RegisterDrawers();

} // namespace zqStSkinFactory
