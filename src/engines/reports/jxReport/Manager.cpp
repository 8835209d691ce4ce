/*
 * Offers the engine's functions through IreportManager; the manager keeps no state, and
 * CreateManager(), exported with C linkage, makes a new one at each call.
 */
#include "core/Corebase.h"
#include "jxReport/Definitions.h"
#include "jxReport/Message.h"
#include "jxReport/NewReport.h"
#include "jxReport/Registry.h"

namespace jxReport {
namespace {

class TReportManager : public core::TBaseManager<IreportManager>
{
public:
    Ref<IjxReport> CreateReport(const QString &reportId) override { return NewReport(reportId); }
    Ref<IjxReportMessage> CreateReportMessage() override { return NewReportMessage(); }
    Ref<IInterface> CreateDataSource(const Guid &source) override { return NewDataSource(source); }
    // The namespace is needed here: without it the method would call itself without end.
    zqxml::TXmlNode GetReportNode(const QString &reportId) override { return jxReport::GetReportNode(reportId); }
};

} // namespace
} // namespace jxReport

extern "C" Ref<IInterface> CreateManager()
{
    return query<IInterface>(std::make_shared<jxReport::TReportManager>());
}
