#pragma once
// What is kept of a run of FetchPages: its failures, and how long it will yet take.
#include "platform/objects/Interface.h"
#include "zqScanUtils/PageFetcher.h"
#include <QElapsedTimer>
#include <mutex>

namespace zqDataStore {
class IIdStore;
}

namespace zqScanUtils {

class ScanErrorHunter // any thread
{
public:
    void Add(const TFetchedPage &page, const QString &remark = {}); // the remark follows the address
    int Count() const;
    Ref<zqDataStore::IIdStore> Errors() const; // as ShowErrorsDetail3 takes them

private:
    mutable std::mutex m_guard;
    QList<TFetchedPage> m_errors;
};

struct TTimeProgress
{
    int Percent = 0;
    std::chrono::seconds TimeLeft{}; // 0 while it can't be told
    QString Text{};
};

class ScanTimeHunter
{
public:
    explicit ScanTimeHunter(qsizetype pages); // the time runs from now
    void LeaveOut(const std::function<void()> &pause);
    TTimeProgress PageDone();

private:
    const qsizetype m_pages;
    qsizetype m_done = 0;
    qint64 m_paused = 0;
    QElapsedTimer m_time;
};

} // namespace zqScanUtils
