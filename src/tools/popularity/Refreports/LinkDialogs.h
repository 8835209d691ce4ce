#pragma once
// The modal dialogs of the reports on linking pages, link texts and linking sites.
#include "JXSEIntf/ReportData.h"
#include "Refcore/DezariScanUnit.h"
#include "Refcore/Links.h"

namespace Refreports {

// Edits a filter's data and gives the new ones; none: cancelled.
std::optional<QString> EditFilter(Refcore::TScanCode analysis, const QString &caption, const QString &data);

// The pages of one site that link to the project, or to one competitor, on the last day.
void ShowLinkDetails(JXSEIntf::IJXSEReportDataAction &window, int hostProject, const Refcore::TLinks &links, int site, int competitor);

void ShowTextHistory(JXSEIntf::IJXSEReportDataAction &window, const Refcore::TLinks &links, int text, Refcore::TLinkType type);

void ShowTextScanErrors(const Refcore::TDezariScan &scan); // leads to those of each stage

} // namespace Refreports
