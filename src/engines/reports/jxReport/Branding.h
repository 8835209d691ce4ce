#pragma once
// Archives that only exist while a report is rendered: its templates attach their pictures as they do from any other.
#include "jxFactory/Archive.h"
#include "jxReport/Processor.h"

namespace jxReport {

// What the user's settings say about reports: "replogo", "report_header" and "report_footer" with the pictures of these texts.
// Its attributes are report_style, report_header and report_footer. What is missing goes into the log.
// In its place a client's profile, which is such an archive, when the report has one in Base64 as "profile::archive".
Ref<jxFactory::IzqArchive> NewBranding(const QString &profile = {});

// The pictures in a report's own data.
Ref<jxFactory::IzqArchive> NewReportImages(const Ref<IreportTree> &images);

} // namespace jxReport
