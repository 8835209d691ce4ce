#pragma once
// Shows the online service's reports in a tool's window: table, chart, filters and history, or a page that tells why not. The window
// sends the requests itself (Sessionxml/Requests.h). Main thread.
//
//     m_frame = core::manager<IDocframeFactory>("Docframe")->CreateFrame({.group_name = "Monitoring"});
//     layout->addWidget(m_frame->GetControl());
//     m_frame->Events().refresh_linkclick = [this] { refresh(); };
//     m_frame->SetProjectId(project);
//
//     m_frame->ShowLoadingPage(true);                                  // for each request
//     m_frame->ShowAnswer(id, blocks.Find("monData"), request);
//     m_frame->ShowResultPage();
//     m_frame->AddHistory(hash, caption, period);
//
// The report's transformation needs a <tree>, and may have an <xChart> and a <tree ref_id="batches">. A cell's <link value="…"
// rlink="report=mstat1&amp;report::period=day"/> leads elsewhere.
#include "core/NamedValues.h"
#include "framework/contracts/Report.h"
#include "zqxml/Xml.h"
#include <functional>

class QWidget;

namespace Docframe {

struct TDocframeOptions
{
    QString group_name{};     // under which each project's views are kept; without one they last as long as the frame
    bool report_sort = false; // the user may sort the table; it is then printed as any tree
    bool hide_history = false, hide_controlpanel = false;
    int history_limit = 15;
};

// They come after the input event that caused them.
struct TDocframeEvents
{
    using Link = QMap<QString, QString>;
    std::function<void()> changing_view, refresh_linkclick, campaigns, ratio_change, transaction_change;
    std::function<void(const Link &link)> report_linkclick, batches_linkclick;
    std::function<void(const QVariant &params)> history_click; // those of AddHistory(); the report is shown already
};

struct TReportInfo
{
    QString ReportId;
    zqxml::TXmlDocument Answer;
    Ref<core::INamedParams> Params; // of the request; change them, then BuildReport()
};

class IDocframe : public virtual IInterface
{
public:
    static constexpr Iid<IDocframe> iid{"{A081EA0D-F6FC-463B-9950-30A8202E7016}"};
    virtual QWidget *GetControl() = 0; // goes with the frame, or with its parent; after that nothing may be called
    virtual TDocframeEvents &Events() = 0;

    virtual int GetProjectId() const = 0;
    virtual void SetProjectId(int project) = 0; // another one clears view and history; -1: none
    virtual zqxml::TXmlNode GetExternalSettings(bool ofProject) = 0; // free for the caller; else of the shown report

    // False: there is no answer. One with a fault gives the error page; so does an exception, which passes on.
    virtual bool ShowAnswer(const QString &reportId, const zqxml::TXmlDocument &answer, const Ref<core::INamedParams> &request) = 0;
    virtual void BuildReport() = 0;
    virtual void ClearView(bool clearHistory) = 0;
    virtual void ShowResultPage() = 0;
    virtual void ShowNoCachePage() = 0;
    virtual void ShowLoadingPage(bool clear) = 0; // this and the next leave a table that is still there
    virtual void ShowAbortedPage(bool clear) = 0;
    virtual void ShowNoDataPage(bool clear) = 0;

    virtual const TReportInfo *GetReportInfo() const = 0; // none while nothing is loaded
    bool IsReportLoaded() const { return GetReportInfo(); }
    virtual bool IsReportVisible() const = 0;
    virtual bool IsChartBuilt() const = 0;
    virtual bool IsChartVisible() const = 0;
    virtual bool IsTableVisible() const = 0;
    virtual bool IsLegendVisible() const = 0;
    virtual Ref<jxReport::IjxReport> GetOutputReport() = 0; // what is seen, for printing and export; none while nothing is loaded

    virtual void SetTransactions(zqxml::TXmlNode list) = 0; // the site's own: children with "id" and "name"
    virtual int GetTransactionId() const = 0;
    virtual int GetRatioId() const = 0;

    // Adds an entry for the loaded report, unless the current entry has that key.
    virtual void AddHistory(const QString &key, const QString &caption, const QVariant &params) = 0;
    virtual void ClearHistory() = 0;
};

class IDocframeFactory : public virtual IInterface
{
public:
    static constexpr Iid<IDocframeFactory> iid{"{84460C46-D4BF-4AB9-B013-409AD3618DE0}"};
    virtual Ref<IDocframe> CreateFrame(const TDocframeOptions &options) = 0;
};

} // namespace Docframe
