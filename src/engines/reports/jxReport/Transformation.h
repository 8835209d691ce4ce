#pragma once
#include "jxReport/DataProcessor.h"

namespace jxReport {

// Runs a <rows> element of a transformation document over the processor's tables.
std::shared_ptr<jxRenderer::TreportTree> Transform(TreportDataProcessor &processor, zqxml::TXmlNode rows);

bool IsTransform(zqxml::TXmlAttribute attribute); // transform:…
bool PassesCondition(TreportDataProcessor &processor, zqxml::TXmlNode rows); // whether the report has the table at all
Exception IllegalTag(const QString &tag, const QString &parent);

} // namespace jxReport
