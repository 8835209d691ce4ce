/*
 * Keeps the items a scan works through, one list a kind, and tells the connector of each change
 * along with the overall progress and the time left. BeginPhase() fills a list and makes its kind
 * current. SetState() and Fail() then go through change(), which edits the item, adjusts the count
 * of finished ones and ends in TellTime(). One mutex guards all of this state and is released
 * before the connector is called, so the connector may ask this object for items.
 */
#include "Refcore/ScanProgress.h"
#include "platform/objects/Text.h"

using namespace JXSEJobCmn;
using namespace std::chrono_literals;

namespace Refcore {

// A failed item is over too, so the count can reach the total despite failures.
static bool isOver(const TScanItem &item)
{
    return item.State == tsDone || item.State == tsFailed;
}

// Counts rise strictly from sample to sample. The same count again replaces the last sample with a
// later time, so a standstill lengthens the last step. The starting sample has count 0, which is
// turned away here, so the deque never runs empty.
void TTimeCalcEx::PutDone(int done, Clock::time_point now)
{
    if (done <= 0 || done < m_samples.back().done)
        return;
    if (done == m_samples.back().done)
        m_samples.pop_back();
    m_samples.push_back({now, done});
    if (m_samples.size() > 15)
        m_samples.pop_front();
}

bool TTimeCalcEx::IsCalculated() const
{
    // The start is a sample as well, so this takes at least three different counts.
    return m_samples.size() > 3 && m_samples.back().time - m_start > 30s;
}

double TTimeCalcEx::getSpeed() const
{
    // Each step weighs 1.1 times the one before. Two steps of one task, 10 and then 20 seconds
    // long, give (1.1 * 10 + 1.21 * 20) / (1.1 + 1.21), about 15.2 seconds. With a single sample
    // it would divide by zero, hence the check of IsCalculated() in GetLeftStr().
    double weight = 1, time = 0, done = 0;
    for (size_t i = 1; i < m_samples.size(); ++i) {
        const Sample &before = m_samples[i - 1], &sample = m_samples[i];
        weight *= 1.1;
        time += weight * ((sample.time - before.time) / 1.0s);
        done += weight * (sample.done - before.done);
    }
    return time / done;
}

QString TTimeCalcEx::GetLeftStr(int left) const
{
    if (!IsCalculated())
        return tr("calculating...");
    constexpr int day = 24 * 60;
    // Days round up once a tenth of the next has passed: 4464 minutes give "4 d.", but 4463 give
    // "3 d. 2 h.". Below two such days minutes round up to tens: 125 become 130, "2 h. 10 min.".
    const qint64 minutes = qRound64(getSpeed() * left) / 60, days = (minutes + day * 9 / 10) / day, tens = (minutes + 9) / 10 * 10;
    if (days >= 4)
        return tr("%1 d.").arg(days);
    if (days >= 2)
        return tr("%1 d. %2 h.").arg(minutes / day).arg(minutes % day / 60);
    if (minutes >= 120)
        return tr("%1 h. %2 min.").arg(tens / 60).arg(tens % 60);
    return minutes ? tr("%1 min.").arg(minutes) : tr("less than 1 min.");
}

TScanProgress::TScanProgress(const JXSEIntf::TJXSEScanTaskConnectorCmp &connector, const QHash<int, QString> &engineNames)
    : m_connector(connector), m_names(engineNames)
{
}

void TScanProgress::BeginPhase(TKind kind, const QList<TScanItem> &items)
{
    const std::lock_guard lock(m_guard);
    m_phase = kind;
    m_items[kind] = items;
    for (int place = 0; place < items.size(); ++place) {
        if (kind == TScanItem::Query)
            m_queries[items[place].Key] = place;
        else if (kind == TScanItem::Rank)
            m_ranks[{items[place].Key.SeId, items[place].Text}] = place;
    }
    m_done = m_doneBefore = 0;
    m_bytesCache = m_bytesInternet = 0;
    m_estimate = TTimeCalcEx();
    m_nextTold = {};
}

TScanItem::TKind TScanProgress::Phase() const
{
    const std::lock_guard lock(m_guard);
    return m_phase;
}

void TScanProgress::EstimateAnew()
{
    const std::lock_guard lock(m_guard);
    // The new estimate counts from 0, so earlier work is subtracted: after 40 done tasks, the 43rd
    // is its third.
    m_doneBefore = m_done;
    m_estimate = TTimeCalcEx();
}

QList<int> TScanProgress::Reopen()
{
    const std::lock_guard lock(m_guard);
    QList<TScanItem> &items = m_items[m_phase];
    QList<int> places;
    for (int place = 0; place < items.size(); ++place) {
        // Failed items wait again too, and keep their error for now.
        if (TScanItem &item = items[place]; item.State != tsDone) {
            item.State = tsWaiting;
            places += place;
        }
    }
    m_done = m_doneBefore = int(items.size() - places.size());
    m_estimate = TTimeCalcEx();
    m_nextTold = {};
    return places;
}

void TScanProgress::SetState(TKind kind, int place, TSETaskState state, const QString &remark)
{
    change(kind, place, [&](TScanItem &item) {
        if (state == tsDone) // until then a former error holds
            item = {.Kind = kind, .Key = item.Key, .Text = item.Text, .ErrorMessage = remark};
        item.State = state;
    });
}

void TScanProgress::Fail(TKind kind, int place, int code, const QString &message, const QString &detail)
{
    change(kind, place, [&](TScanItem &item) { item = {kind, item.Key, item.Text, tsFailed, code, message, detail}; });
}

// `edit` runs under the lock, so it must not call this object's public methods, which would lock
// the mutex again. `place` must lie within the list.
void TScanProgress::change(TKind kind, int place, const std::function<void(TScanItem &)> &edit)
{
    TDezariProgress event;
    {
        const std::lock_guard lock(m_guard);
        TScanItem &item = m_items[kind][place];
        const bool wasOver = isOver(item);
        edit(item);
        // Adds 1, 0 or -1: a failed item that is set waiting again leaves the count.
        if (kind == m_phase)
            m_done += isOver(item) - wasOver;
        event.Item = item;
        event.Progress = {.Tasks = int(m_items[m_phase].size()), .TasksDone = m_done, .Phrases = {item.Text},
            .SeNames = {m_names.value(item.Key.SeId)},
            .Details = {{.SeId = item.Key.SeId, .State = item.State, .ErrorCode = item.ErrorCode, .ErrorMessage = item.ErrorMessage,
                         .ErrorDetail = item.ErrorDetail}}};
    }
    event.Tag = kind == TScanItem::Rank;
    m_connector.DoScanProgress(event);
    TellTime();
}

void TScanProgress::SetTraffic(qint64 cache, qint64 internet)
{
    const std::lock_guard lock(m_guard);
    m_bytesCache = cache;
    m_bytesInternet = internet;
}

void TScanProgress::TellTime()
{
    std::unique_lock lock(m_guard);
    const int total = int(m_items[m_phase].size()), done = m_done;
    const auto now = TTimeCalcEx::Clock::now();
    if (!total)
        return;
    // Each new percent is told at once: after many quick pages a silent one may give no other occasion for minutes.
    const int percent = int(100LL * done / total);
    // Of 200 tasks, the first one done is still 0 percent and may have to wait; the second makes 1
    // percent and is told at once.
    if (std::exchange(m_percentTold, percent) == percent && now < m_nextTold)
        return;
    // The estimate is fed at this pace only, so that a burst of quick percents doesn't push out
    // its older samples.
    if (now >= m_nextTold) {
        m_nextTold = now + 2s;
        m_estimate.PutDone(done - m_doneBefore, now);
    }
    const QString text = tr("Started: %1, estimated time remaining: %2").arg(m_started.toString("h:mm"), m_estimate.GetLeftStr(total - done));
    QString hint = tr("Phase: %1, tasks: %2, completed: %3 (%4%).").arg(m_phase == TScanItem::Query ? 1 : 2).arg(total).arg(done)
                       .arg(QLocale().toString(100.0 * done / total, 'f', 2));
    if (m_phase != TScanItem::Page)
        hint.append(u'\n').append(tr("Data read from cache: %1 bytes. Data requested from the Internet: %2 bytes.").arg(m_bytesCache).arg(m_bytesInternet));
    lock.unlock();
    m_connector.DoTimeProgress(true, text, total, done, hint);
}

TScanItem TScanProgress::Item(TKind kind, int place) const
{
    const std::lock_guard lock(m_guard);
    // A place outside the list gives a default item.
    return m_items[kind].value(place);
}

QList<TScanItem> TScanProgress::Items(TKind kind) const
{
    const std::lock_guard lock(m_guard);
    return m_items[kind];
}

int TScanProgress::PlaceOf(TQueryKey query) const
{
    const std::lock_guard lock(m_guard);
    const auto found = m_queries.find(query);
    return found == m_queries.end() ? -1 : found->second;
}

int TScanProgress::PlaceOf(int rankId, const QString &domain) const
{
    const std::lock_guard lock(m_guard);
    const auto found = m_ranks.find({rankId, domain});
    return found == m_ranks.end() ? -1 : found->second;
}

} // namespace Refcore
