#pragma once
// What a query tool's window, its report manager, its report pages and its scan know of each other.
#include "core/Logmessages.h"
#include <functional>

namespace core {
class IPluginHelper;
}

namespace JXSEIntf {

class TJXSEScanTaskConnectorCmp;
struct TMainReportData; // what a page tells the window about its report

using TOnFormActivateDeactivateEvent = std::function<void(bool isActive)>;

// The tool's window.
class IJXSEPlugin : public virtual IInterface
{
public:
    static constexpr Iid<IJXSEPlugin> iid{"{E984F3D1-37D0-45F1-8122-40A5A668670F}"};
    virtual void ShowMsg(const core::LogText &text, int kind) = 0; // into the log, for the current project; a core::LogKind
    virtual int GetLocalProjectId() = 0;                     // the host's
    virtual int GetServerProjectId() = 0;                    // the online service's; 0: none
    virtual QString GetProjectDescription() = 0;
    virtual QString GetProjectUrl() = 0;
    virtual int GetMyProjectId() = 0; // the tool's own
    virtual void EnableDisableInterface(bool enable) = 0; // locks nest
    virtual void EnableDisableAllReportAction(bool enable) = 0;
    virtual Ref<core::IPluginHelper> GetPluginHelper() = 0;
    virtual void SetOnFormActivateDeactivateEvent(TOnFormActivateDeactivateEvent handler) = 0;
    virtual bool IsFormActive() = 0;
};

// Any thread.
class IJXSEStatusBar : public virtual IInterface
{
public:
    static constexpr Iid<IJXSEStatusBar> iid{"{B57F1B14-CEA6-4090-AAB3-0269F150EC82}"};
    virtual void SetMainStatusText(const QString &text) = 0;
    virtual void SetBuildReportProgress(bool visible, int total, int done) = 0;
    virtual void SetReqProgress(bool visible, const QString &text, int total, int done, const QString &hint) = 0;
};

class IJXSEReportDataAction : public virtual IInterface
{
public:
    static constexpr Iid<IJXSEReportDataAction> iid{"{E10003D1-0B5C-4388-B99A-6BF76E947605}"};
    virtual void DoPrintReport() = 0;
    virtual void DoPreviewReport() = 0;
    virtual void DoSaveReport() = 0;
    virtual void DoSendEmail() = 0;
    virtual void SetMainReportData(const TMainReportData &data) = 0;
    virtual const TMainReportData &GetMainReportData() = 0;
};

class IJXSEReportManager : public virtual IInterface
{
public:
    static constexpr Iid<IJXSEReportManager> iid{"{47A56DA7-2391-43F8-BC56-474B0CE69B0A}"};
    virtual void FillData() = 0;
    virtual void ShowWebBrowser(bool show, const QString &fileName) = 0;
    virtual void FinishScan() = 0;
    virtual void StopScan() = 0;
    virtual void ShowErrorLabelButton() = 0;
    virtual void HideErrorLabelButton() = 0;
    virtual void UpdateStartCaption() = 0;
};

struct TChangeSummary // rows by how they changed
{
    int Found = 0, NotFound = 0, UpDown = 0, Up = 0, Down = 0, Added = 0, Removed = 0, Changed = 0;
};

// A report page.
class IJXSEReport : public virtual IInterface
{
public:
    static constexpr Iid<IJXSEReport> iid{"{58D230A6-6B03-408A-AF5F-6A7A23190A5B}"};
    virtual void ReportDataChange(int pluginId, int reportId) = 0; // loads anew for the current project and profile
    virtual void StartScan() = 0;
    virtual void StopScan() = 0;
    virtual void RescanErrors() = 0;
    virtual bool HasNextPhase() = 0;
    virtual bool CanStartNextPhase(QString &reason) = 0; // the reason why not
    virtual void StartNextPhase() = 0;
    virtual void ErrorScan() = 0; // shows the errors of the scan
    virtual void ShowSummary(const TChangeSummary &summary) = 0;
    virtual QString GetLastScanFormatDt() = 0;
    virtual int GetLastScanDt() = 0;
    virtual void SetReportTitles(const QString &name, const QString &description, const QString &hint) = 0;
    virtual void ShowProfileManager() = 0;
    virtual bool IsCustomStart() = 0; // starts in its own way
    virtual void DoCustomStart() = 0;
    virtual QString GetStartCaption() = 0;
    virtual bool CanConfigureAndRun() = 0;
    virtual QString GetConfigureStatusString() = 0;
};

class IJXSEScan : public virtual IInterface
{
public:
    static constexpr Iid<IJXSEScan> iid{"{5728B2F4-C623-43C7-ABF7-94D44C3FE0B9}"};
    virtual void StartUp() = 0;
    virtual void DeStartUp() = 0;
    virtual void Init(TJXSEScanTaskConnectorCmp *connector) = 0; // stays the caller's
    virtual void Start() = 0;
    virtual bool HasNextPhase() = 0;
    virtual bool CanStartNextPhase(QString &reason) = 0;
    virtual void StartNextPhase() = 0;
    virtual void Suspend() = 0;
    virtual void Resume() = 0;
    virtual bool IsSuspended() = 0;
    virtual void Stop(bool wait) = 0;
    virtual bool GetCurrentStatus() = 0; // is it at work?
    virtual void RescanErrors() = 0;
};

class IJXSEProfileInfo : public virtual IInterface
{
public:
    static constexpr Iid<IJXSEProfileInfo> iid{"{33B9E68B-BAA4-4838-AE6E-80CB3038EA89}"};
    virtual void GetProfileDescriptions(QString &shortText, QString &longText) = 0;
};

} // namespace JXSEIntf
