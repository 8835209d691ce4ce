#pragma once
#include "JXSECmn/Tools.h"

namespace JXSECmn {

// Does what ImportPhrases does in Tools.h, for any type that tools export ("urls", "filenames" …): only the texts, each once.
QStringList ImportValues(const ReportStore &store, const QString &dataType);

} // namespace JXSECmn
