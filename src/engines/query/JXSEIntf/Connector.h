#pragma once
// Carries the events of a scan to whoever drives it: a report page or a scheduled task.
//
//     TJXSEScanTaskConnectorCmp connector;
//     connector.OnGetProjectData = [&](TScanProjectData &project) { … };
//     scan->Init(&connector);
#include <QString>
#include <functional>

namespace JXSEJobCmn {
struct TJXSEJobCmpProgressEventData;
}

namespace JXSEIntf {

struct TScanProjectData
{
    int LocalProjectId = 0, MyProjectId = 0; // the host's, the tool's own
    int ReportCode = 0;
    QString ProjectUrl, ProjectDescription;
};

// Each handler runs on the thread that raises the event; one that isn't set is left out.
class TJXSEScanTaskConnectorCmp
{
public:
    std::function<void(bool visible, const QString &startLeftTime, int total, int done, const QString &hint)> OnTimeProgress;
    std::function<void(const QString &text)> OnShowMsg;
    std::function<void()> OnStart, OnFinish, OnStartScan, OnFinishScan, OnRescanErrors;
    std::function<void(TScanProjectData &)> OnGetProjectData;
    std::function<void(const JXSEJobCmn::TJXSEJobCmpProgressEventData &)> OnScanProgress;

    void DoTimeProgress(bool visible, const QString &startLeftTime, int total, int done, const QString &hint) const
    {
        raise(OnTimeProgress, visible, startLeftTime, total, done, hint);
    }
    void DoShowMsg(const QString &text) const { raise(OnShowMsg, text); }
    void DoStart() const { raise(OnStart); }
    void DoFinish() const { raise(OnFinish); }
    void DoStartScan() const { raise(OnStartScan); }
    void DoFinishScan() const { raise(OnFinishScan); }
    void DoRescanErrors() const { raise(OnRescanErrors); }
    void DoScanProgress(const JXSEJobCmn::TJXSEJobCmpProgressEventData &data) const { raise(OnScanProgress, data); }
    TScanProjectData DoGetProjectData() const; // throws without a handler

private:
    template<class Handler, class... Arguments>
    static void raise(const Handler &handler, const Arguments &...arguments)
    {
        if (handler)
            handler(arguments...);
    }
};

} // namespace JXSEIntf
