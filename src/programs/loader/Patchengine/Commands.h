#pragma once
// The commands of an update's entries: Copy("{upd}\a.so", "{app}\lib\a.so") Delete("{app}\lib\b.*"). See docs/updates.md.
#include "Patchcommon/UpdateList.h"
#include "Patchengine/Tasks.h"

namespace Patchengine {

using TMacros = QList<std::pair<QString, QString>>; // "{app}" and its value, in the order in which they are replaced

QString GetUnpackDir(); // {upd}
TMacros MacrosOf(int targetRevision);

enum class ListKind { Update, Restore };
// Throws for a command that is unknown, or would change what it mustn't.
QList<TUPAction> ProcessUPActionList(const Patchcommon::TUPBasicAction &entry, ListKind kind, int step, const TMacros &macros);

} // namespace Patchengine
