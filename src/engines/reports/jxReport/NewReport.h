#pragma once
#include "jxReport/Report.h"

namespace jxReport {

Ref<IjxReport> NewReport(const QString &reportId);

} // namespace jxReport
