#pragma once
// Reports, as the tools make them.
//
//     const auto manager = core::manager<IreportManager>("jxReport");
//     const auto report = manager->CreateReport("links");
//     report->GetData()->Params()->SetValue("project::localid", project);
//     report->GetData()->Table("links")->AddRow()->SetValue("url", url);
//     report->Preview();
//
// or into a file:
//
//     const auto renderer = report->Renderer<IreportRendererMHT>(); // Renderers.h
//     renderer->SetFileName(fileName);
//     renderer->Render();
//
// What it shows of the data is told by its definition: data/reports/README.md. That also makes groups, from rows with a common
// value; rows that the tool itself puts below others (IjxRow::AddRow) are seen by no report.
//
// Failures are exceptions with a text for the user. A report belongs to one thread at a time.
#include "platform/objects/Interface.h"
#include <QStringList>
#include <stop_token>

namespace jxFactory {
class IjxData; // jxFactory/Data.h
}
namespace zqxml {
class TXmlNode;
}

namespace jxReport {

class IjxReport : public virtual IInterface
{
public:
    static constexpr Iid<IjxReport> iid{"{24707D20-CB3E-4FA6-812F-3FD0B8E5B748}"};
    virtual Ref<jxFactory::IjxData> GetData() = 0; // its Params() are the report's named parameters
    // One of the formats in Renderers.h. The first call reads the report's definition and its parameters.
    virtual Ref<IInterface> GetRenderer(const Guid &format) = 0;
    template<class I>
    Ref<I> Renderer()
    {
        return query<I>(GetRenderer(I::iid));
    }
    virtual void Print() = 0;
    virtual void Preview() = 0;
    virtual void Export() = 0; // asks for a file and a format
    struct Letter
    {
        int account = -1; // the default one
        QString to = {}, cc = {}, bcc = {}, subject = {}, body = {};
        Guid format = {}; // IreportRendererMHT::iid: attached; IreportRendererMSG::iid: in the mail itself
        bool interactive = true; // shows the send dialog, and failures in the log
        std::stop_token stop = {}; // of sending without a dialog
        std::function<void()> onWait = {}; // the reports are read, and only the server lets them, or others before them, wait for minutes
    };
    virtual void Mail(const Letter &letter) = 0;
};

// Several reports in one mail.
class IjxReportMessage : public virtual IInterface
{
public:
    static constexpr Iid<IjxReportMessage> iid{"{22C53124-6C6D-4C99-A3D6-1B4161726AFA}"};
    virtual void Add(const Ref<IjxReport> &report) = 0;
    virtual void Send(const IjxReport::Letter &letter) = 0;
};

class IreportManager : public virtual IInterface
{
public:
    static constexpr Iid<IreportManager> iid{"{24707D30-CB3E-4FA6-812F-3FD0B8E5B748}"};
    virtual Ref<IjxReport> CreateReport(const QString &reportId) = 0; // an unknown id shows when the report is rendered
    virtual Ref<IjxReportMessage> CreateReportMessage() = 0;
    virtual Ref<IInterface> CreateDataSource(const Guid &source) = 0; // fills a report's data from a tree, a chart, XML
    template<class I>
    Ref<I> DataSource()
    {
        return query<I>(CreateDataSource(I::iid));
    }
    // The report's element in the list of reports; without an id the list itself. It lives as long as the manager.
    virtual zqxml::TXmlNode GetReportNode(const QString &reportId) = 0;
};

} // namespace jxReport
