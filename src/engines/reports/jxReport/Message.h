#pragma once
#include "framework/contracts/Report.h"
#include "jxFactory/Data.h"

namespace jxReport {

Ref<IjxReportMessage> NewReportMessage();
QString TitleOf(const Ref<IjxReport> &report); // as its readers are told
void MailReport(const Ref<IjxReport> &report, const IjxReport::Letter &letter);

} // namespace jxReport
