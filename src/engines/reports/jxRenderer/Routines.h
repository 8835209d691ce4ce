#pragma once
// What the report engine and its renderers share.
#include "framework/contracts/Renderers.h"
#include "jxFactory/Data.h"
#include "framework/contracts/Report.h"
#include "platform/network/SafeAddress.h"

namespace jxRenderer {

QString ExpandReportMacros(const QString &path); // %corepath%, %viewer%: the program folder, its Templates

// The path for a file of that name in a new folder of its own, which goes together with the file when that belongs to a
// temporary result. What can't stand in a name becomes "_".
QString NewTempFileName(const QString &name);
QString FileNameFor(const QString &title); // "_" for blanks as well; leaves place for an ending

bool IsFalseText(const QString &text); // "", "0", "false"

// Literals of the scripts: 'it\'s'. What isn't quoted stays as it is.
QString QuoteScriptString(const QString &text);
QString UnquoteScriptString(const QString &text);

// Renders into a temporary file of that name, which goes with the result, or at once when the rendering fails. Never gives none.
Ref<jxReport::IrenderedReportFiles> RenderTemporary(jxReport::IreportRendererFile &renderer, const QString &name);

using platform::IsSafeAddress;

} // namespace jxRenderer
