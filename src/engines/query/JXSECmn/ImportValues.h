#pragma once
#include "JXSECmn/Tools.h"

namespace JXSECmn {

// As ImportPhrases in Tools.h, for any type that tools export ("urls", "filenames" …): only the texts, each once.
QStringList ImportValues(const ReportStore &store, const QString &dataType);

} // namespace JXSECmn
