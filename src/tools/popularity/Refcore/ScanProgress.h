#pragma once
// What a scan has to do, how far it has come, and how long it will take.
#include "JXSEIntf/Connector.h"
#include "Refcore/DezariScanUnit.h"
#include <deque>
#include <mutex>

namespace Refcore {

// Goes by the last fifteen steps, the newer the more.
class TTimeCalcEx
{
public:
    using Clock = std::chrono::steady_clock;
    explicit TTimeCalcEx(Clock::time_point start = Clock::now()) : m_start(start), m_samples{{start, 0}} {}

    void PutDone(int done, Clock::time_point now = Clock::now());
    bool IsCalculated() const;
    QString GetLeftStr(int left) const;

private:
    struct Sample
    {
        Clock::time_point time;
        int done;
    };
    double getSpeed() const; // seconds a task

    Clock::time_point m_start;
    std::deque<Sample> m_samples;
};

// Tells the connector of each change. Any thread.
class TScanProgress
{
public:
    using TKind = TScanItem::TKind;
    TScanProgress(const JXSEIntf::TJXSEScanTaskConnectorCmp &connector, const QHash<int, QString> &engineNames);

    void BeginPhase(TKind kind, const QList<TScanItem> &items);
    TKind Phase() const;
    void EstimateAnew(); // after a pause
    QList<int> Reopen(); // the places of this phase's items that aren't done, which wait again

    void SetState(TKind kind, int place, JXSEJobCmn::TSETaskState state, const QString &remark = {});
    void Fail(TKind kind, int place, int code, const QString &message, const QString &detail = {});
    void SetTraffic(qint64 cache, qint64 internet);
    void TellTime(); // every two seconds at most

    TScanItem Item(TKind kind, int place) const;
    QList<TScanItem> Items(TKind kind) const;
    int PlaceOf(TQueryKey query) const; // -1: there is none
    int PlaceOf(int rankId, const QString &domain) const;

private:
    void change(TKind kind, int place, const std::function<void(TScanItem &)> &edit);

    const JXSEIntf::TJXSEScanTaskConnectorCmp &m_connector;
    const QHash<int, QString> m_names;
    const QTime m_started = QTime::currentTime();
    mutable std::mutex m_guard;
    TKind m_phase = TScanItem::Query;
    std::array<QList<TScanItem>, 3> m_items; // by kind
    std::map<TQueryKey, int> m_queries;
    std::map<std::pair<int, QString>, int> m_ranks;
    int m_done = 0, m_doneBefore = 0; // of the phase; when the estimate began
    int m_percentTold = -1;
    qint64 m_bytesCache = 0, m_bytesInternet = 0;
    TTimeCalcEx m_estimate;
    TTimeCalcEx::Clock::time_point m_nextTold;
};

} // namespace Refcore
