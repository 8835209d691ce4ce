#pragma once
// What jxReport.dat holds: the list of reports, their transformations, templates and scripts.
#include "jxReport/Processor.h"

namespace jxReport {

// Without an id the list itself. Throws when there is no such report. Lasts until the end.
zqxml::TXmlNode GetReportNode(const QString &reportId);

Ref<IreportTransformStorage> OpenDefinitions();

} // namespace jxReport
