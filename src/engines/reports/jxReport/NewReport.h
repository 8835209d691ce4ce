/*
 * Declares the factory that makes a report from its id.
 */
#pragma once
#include "framework/contracts/Report.h"
#include "jxFactory/Data.h"

namespace jxReport {

Ref<IjxReport> NewReport(const QString &reportId);

} // namespace jxReport
