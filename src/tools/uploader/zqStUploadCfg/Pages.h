#pragma once
// Each page names its settings when it is made.
#include "platform/objects/Text.h"
#include "zqStUploadCfg/uUploaderCfg.h"

namespace zqStUploadCfg {

using TPage = std::unique_ptr<TzqBaseConfig>;

TPage FTPSettingsPage(TMainUploaderCfg &config);
TPage LayoutSettingsPage(TMainUploaderCfg &config);
TPage FiltersSettingsPage(TMainUploaderCfg &config);
TPage ShortcutSettingsPage(TMainUploaderCfg &config);
TPage QuickDirSettingsPage(TMainUploaderCfg &config);

} // namespace zqStUploadCfg
