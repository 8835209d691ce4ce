#pragma once
// What the report engine and its renderers share.
#include "jxReport/Renderers.h"
#include "jxReport/Report.h"

namespace jxRenderer {

QString ExpandReportMacros(const QString &path); // %corepath%, %viewer%: the program folder, its Templates

// The path for a file of that name in a new folder of its own, which goes together with the file when that belongs to a
// temporary result. What can't stand in a name becomes "_".
QString NewTempFileName(const QString &name);

bool IsFalseText(const QString &text); // "", "0", "false"

// Literals of the scripts: 'it\'s'. What isn't quoted stays as it is.
QString QuoteScriptString(const QString &text);
QString UnquoteScriptString(const QString &text);

// The picture of a chart; none when there is no renderer for it.
Ref<jxReport::IrenderedReportFiles> RenderChartImage(const Ref<jxReport::IjxReport> &report, const QString &renderId, int width,
                                                     int height);

} // namespace jxRenderer
