#pragma once
// What the three services that deliver reports want to be told, and what their answers lead to.
#include "Sessionxml/Requests.h"
#include "jxReportOnline/Online.h"

namespace jxReportOnline {

// Lives for one call of the data source, with all its retries.
class TSessionxmlReportJob
{
public:
    static std::unique_ptr<TSessionxmlReportJob> For(const QString &reportId);
    virtual ~TSessionxmlReportJob() = default;

    const zqxml::TXmlNode Definition;
    const QString Command, ReportBlock, PluginName;

    virtual void InitParams(core::InamedValues &params) = 0;
    // What only the request may know: a report's parameters are cached, mailed and published.
    virtual void AddAccount(core::INamedParams &) {}
    virtual void PrepareRequest(core::INamedParams &, const core::InamedValues &) {} // before each sending
    virtual void CheckAnswer(const zqxml::TXmlDocument &) {}
    virtual bool HandleServerError(const EXmlReportException &, const core::INamedParams &) { return false; } // true: send it again

protected:
    TSessionxmlReportJob(zqxml::TXmlNode definition, const QString &command, const QString &block, const QString &plugin)
        : Definition(definition), Command(command), ReportBlock(block), PluginName(plugin)
    {
    }
};

} // namespace jxReportOnline
