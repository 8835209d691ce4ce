#pragma once
#include "jxReport/Report.h"

namespace jxReport {

Ref<IjxReportMessage> NewReportMessage();
void MailReport(const Ref<IjxReport> &report, const IjxReport::Letter &letter);

} // namespace jxReport
