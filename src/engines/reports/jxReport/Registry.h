#pragma once
#include "framework/contracts/Renderers.h"
#include "jxFactory/Data.h"

namespace jxReport {

// These throw when nobody offers the interface, or the library that does can't be loaded.
Ref<IInterface> NewRenderer(const Guid &format, const std::function<Ref<IreportDataProcessor>()> &processor);
Ref<IInterface> NewDataSource(const Guid &source);

} // namespace jxReport
