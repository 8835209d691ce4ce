#pragma once
// A scan of the link tool, for a report page or a scheduled task.
//
//     const auto scan = std::make_shared<TDezariScan>(true);
//     scan->Init(&connector);
//     if (scan->CheckDataPresent(profile))
//         scan->Start();
//
// Each Start(), RescanErrors() and StartNextPhase() is answered by one DoFinish() on the main thread, unless Stop(true) comes first.
// Every query or page that begins, ends or fails is a DoScanProgress() with a TDezariProgress. A query that is done has been
// stored; but one of the link text analysis only when it is done once more, after the last of its pages has been tried, or at a stop.
#include "JXSEIntf/Interfaces.h"
#include "JXSEJobCmn/Records.h"
#include "Refcore/LinkStore.h"
#include <mutex>

namespace Refcore {

class TDezariTasksDataModule;

struct TScanItem // a query or a linking page
{
    enum TKind { Query, Rank, Page } Kind = Query;
    TQueryKey Key{};   // of a Query; of a Rank only the engine
    QString Text{};    // the address asked about, or that of the page
    JXSEJobCmn::TSETaskState State = JXSEJobCmn::tsWaiting;
    int ErrorCode = 0; // the HTTP status; from 1000 up a connection failure
    QString ErrorMessage{}, ErrorDetail{};

    // Also while it is tried again, and when that was stopped.
    bool HasFailed() const { return State == JXSEJobCmn::tsFailed || (State != JXSEJobCmn::tsDone && !ErrorMessage.isEmpty()); }
};

struct TDezariProgress : JXSEJobCmn::TJXSEJobCmpProgressEventData // its Progress has this item as its only task
{
    TScanItem Item;
};

class TDezariScan : public Object<JXSEIntf::IJXSEScan>
{
public:
    // With a window, a source's failure goes to the host's log; without, its item is all that tells of it.
    explicit TDezariScan(bool hasWindow);
    ~TDezariScan() override; // stops and waits

    // ---- main thread
    // Makes the Record() of the profile, for the connector's project and ReportCode (a TScanCode). Not while it is at work.
    bool CheckDataPresent(const QStringList &profile);
    void SetRecord(const TDezariScanRecord &record);
    const TDezariScanRecord &Record() const { return m_record; }

    void StartUp() override {}
    void DeStartUp() override { Stop(true); }
    void Init(JXSEIntf::TJXSEScanTaskConnectorCmp *connector) override;
    void Start() override;
    bool HasNextPhase() override;
    bool CanStartNextPhase(QString &reason) override;
    void StartNextPhase() override;
    void Suspend() override;
    void Resume() override;
    bool IsSuspended() override;
    void Stop(bool wait) override;
    bool GetCurrentStatus() override;
    void RescanErrors() override; // of the current phase
    bool MayRescanHelp() const;   // not without a connection, when not one host was found, nor with pages that are gone

    void ShowQueryErrors() const; // the window with those of engines, sources and ranks
    void ShowPageErrors() const;
    void ShowErrors() const;      // one after the other, as far as there are any

    // ---- any thread; about the last scan until the next starts
    QDate Day() const;
    bool IsSecondPhase() const; // ranks, or the linking pages
    std::optional<JXSEJobCmn::TSETaskState> QueryState(int seId, int phraseId) const; // none: it isn't part of the scan
    std::optional<JXSEJobCmn::TSETaskState> RankState(int seId, const QString &domain) const;
    QList<TScanItem> Items(TScanItem::TKind kind) const; // ranks and pages: once the second phase has started
    QList<TScanItem> Errors() const;                     // of both phases
    bool HasErrors() const;                              // and Record() is what was scanned
    QMap<TQueryKey, QString> Failures() const;           // why queries have no result, though they may be done

private:
    const bool m_hasWindow;
    const JXSEIntf::TJXSEScanTaskConnectorCmp *m_connector = nullptr;
    TDezariScanRecord m_record;
    mutable std::mutex m_guard;
    std::unique_ptr<TDezariTasksDataModule> m_engine; // of the last scan; the main thread alone changes it
};

// How far the scan is with a query that wasn't done when this was asked for; none for all others. Any thread.
using TPendingQueries = std::function<std::optional<JXSEJobCmn::TSETaskState>(TQueryKey)>;
TPendingQueries PendingQueries(const std::shared_ptr<const TDezariScan> &scan);

QString AbsentDataText(); // what to do about a profile that has nothing to scan

} // namespace Refcore
