#pragma once
// One scan from its start to the next: asks engines and sources side by side, and stores each query when it is complete.
#include "Crawlcommon/MasksAdv.h"
#include "JXSEJobCmn/Job.h"
#include "Refcore/LinkingPages.h"
#include "Refcore/ScanProgress.h"
#include "platform/threads/Worker.h"
#include <set>

namespace Refcore {

class TDezariTasksDataModule
{
public:
    TDezariTasksDataModule(const TDezariScanRecord &record, const JXSEIntf::TJXSEScanTaskConnectorCmp &connector, int hostProjectId, bool hasWindow);
    ~TDezariTasksDataModule();

    // Main thread.
    void Start();
    bool HasNextPhase() const;
    bool HasFoundPages() const;
    void StartNextPhase();
    void RescanErrors();
    void SetSuspended(bool on);
    void Stop(bool wait);

    bool IsSuspended() const { return m_isSuspended; }
    bool IsRunning() const { return m_parts > 0; }
    QDate Day() const { return m_day; }
    const TDezariScanRecord &Record() const { return m_record; }
    const TScanProgress &Progress() const { return m_progress; }

private:
    void run(const QList<int> &places); // of the phase's items
    void finishPart();
    void startThread(const std::function<void(const TSources &)> &work);
    void waitWhileSuspended();

    void connectJob(JXSEJobCmn::TJXSEJobCmp &job, TScanItem::TKind kind);
    void startJob(TScanItem::TKind kind, const QList<int> &places);
    int placeOf(TScanItem::TKind kind, const JXSEJobCmn::TSEWorkProgressRecord &progress, int task) const;
    void receive(TScanItem::TKind kind, int place, const JXSEJobCmn::TSEDataRecord &page);
    void taskChanged(TScanItem::TKind kind, int place, const JXSEJobCmn::TSEWorkProgressDetailRecord &task);
    void storeRank(const TScanItem &item, qint64 rank);

    void askSource(const TSources &sources, int source);
    void askIndex(const TSources &sources, int source);
    void askWebmasterTools(const TSources &sources);
    void readPages(const TSources &sources, const QList<int> &places);
    void storeCompleteTexts();

    void takePages(TQueryKey query, QStringList urls);
    QList<int> phrasesOf(TQueryKey query) const { return query.PhraseId ? QList{query.PhraseId} : m_record.PhraseIds; }

    const TDezariScanRecord m_record;
    const JXSEIntf::TJXSEScanTaskConnectorCmp &m_connector;
    const int m_hostProjectId;
    const bool m_hasWindow;
    const QDate m_day = QDate::currentDate();
    const std::vector<Crawlcommon::TMaskAdv> m_ignored;
    const TLinkStore m_store{m_day};
    TScanProgress m_progress;

    mutable std::mutex m_guard; // of what the first phase has found, and of pausing
    std::set<QString> m_foundUrls, m_foundDomains;
    TUrlMap m_urlMap;
    std::condition_variable_any m_resumed;
    std::atomic<bool> m_isSuspended = false;

    QHash<int, QStringList> m_arrived;    // by place, of the queries under way; the job's thread's
    std::optional<TLinkingPages> m_pages; // the reading thread's
    JXSEJobCmn::TSEWorkStartData m_start; // of the phase's job

    std::atomic<int> m_parts = 0;   // the job and the threads that are at work
    std::shared_ptr<bool> m_isHeard; // false: the finish of this run isn't told
    std::stop_source m_stop;
    JXSEJobCmn::TJXSEJobCmp m_queryJob, m_rankJob;
    std::vector<std::unique_ptr<platform::Worker>> m_threads;
};

} // namespace Refcore
