#pragma once
// The link tool's reports without their pages, with the very tables that these show. Main thread; reached by name.
#include "Refcore/Task.h"

extern "C" {

// Fills a report made by ReportIdOf(). Throws when there is nothing to show.
void FillReport(jxReport::IjxReport &report, const Refcore::TReportRequest &request);
// Fills it and hands it to the project's clients, after asking the user.
void PublicReport(const Ref<jxReport::IjxReport> &report, int hostProject, const Refcore::TReportRequest &request);
}
