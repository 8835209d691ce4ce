#pragma once
// Updates/Log/update.log, which downloads and installations write for the support.
#include <QString>

namespace Patchcommon {

QString UpdateLogFile();

enum class Logged { Yes, CannotOpen, CannotWrite }; // errno tells why
// One line, whole, whichever threads and processes write. CR LF inside it becomes "<#NL>".
Logged AppendToUpdateLog(const QString &line);

} // namespace Patchcommon
