#pragma once
// What jxReport.dat holds: the list of reports, their transformations, templates and scripts.
#include "jxReport/Processor.h"

namespace jxReport {

class TreportDat
{
public:
    TreportDat();
    // Without an id the list itself. Throws when there is no such report.
    zqxml::TXmlNode GetReportNode(const QString &reportId) const;

private:
    zqxml::TXmlDocument m_document;
};

Ref<IreportTransformStorage> OpenDefinitions();

} // namespace jxReport
