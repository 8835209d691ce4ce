#pragma once
#include "jxImport/Exchange.h"

namespace jxImport {

// Lets the user choose the source and its rows. `types` are TypesFor() the wanted one. None: cancelled.
Ref<IjxData> ExecuteImportDialog(const Tools &tools, const Ref<core::InamedValues> &params, const QStringList &types);

} // namespace jxImport
