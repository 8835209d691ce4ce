#pragma once
// The scan of all six reports: asks the selected engines for the selection's phrases, looks for the own site or the competitors
// among the results, and stores them under the day on which it began.
//
//     TScaner scan(store, store.Select(repMySite));
//     scan.OnFinish = [] { platform::postMain(…); };
//     scan.Start();
//     … data.Follow(scan) and scan.Progress() from a timer …
//
// Only a complete query is stored. One that fails or is stopped leaves what the day had before. A location that an engine
// newly fails to take is told to the user.
#include "JXSEJobCmn/Job.h"
#include "Posicore/ProjectStore.h"
#include "platform/threads/Sync.h"

namespace Posicore {

struct TQueryError
{
    TEngine Engine;
    int KeywordId = 0;
    QString Keyword;
    int Code = 0;
    QString Message, Detail;
    QString Text() const; // "Search engine: …, Query: …, Error code: …"
};

struct TScanProgress
{
    int Tasks = 0, Done = 0;
    qint64 BytesCache = 0, BytesInternet = 0;
    QString Status;       // when it began and how long it will take
    QString Text() const; // "Tasks: …, completed: …"
};

// The numbers are the result states of scheduled tasks.
enum TScanOutcome { soDone = 1, soQueriesFailed = 2, soFailed = 3, soStopped = 4 };

// All operations work from any thread. Set these before Start(); the handlers run on the scan's threads, without any lock.
class TScaner
{
public:
    TScaner(TProjectStore store, TSelection selection, QDate day = QDate::currentDate());
    ~TScaner(); // stops and waits; not in a handler

    bool Interactive = false; // a user is there to be asked for a log-in
    std::function<void(const TScanProgress &)> OnProgress;
    std::function<void(const TQueryError &)> OnQueryFailed; // also when a later round mends it
    std::function<void(const QString &text)> OnMessage;     // trouble of the scan as a whole
    std::function<void(const QString &text)> OnRemark;      // of side work; without it OnMessage is told
    std::function<void()> OnStopped;                        // before OnFinish, when Stop() has ended it
    std::function<void()> OnFinish;                         // all is stored, IsScan() is false

    // Runs on the process's pool beside the queries of the next Start(); the scan ends when it has. What it throws, but for Abort,
    // is a remark, and counts as a failed query does: the positions are good all the same.
    void AddSideWork(std::function<void(std::stop_token)> work);

    // All queries, or those with these numbers. Failed ones are tried again, as often as the connection settings say.
    void Start(const QList<int> &queries = {});
    void RescanErrors(); // once it is over: the failed queries go on with the page they lack
    void Stop(bool wait = false);
    void Pause();
    void Resume();
    bool Wait(platform::Timeout limit = {}); // until OnFinish has returned; false: timed out

    bool IsScan() const;
    QDate Day() const;
    const TProjectStore &Store() const;
    const TSelection &Selection() const;
    TScanProgress Progress() const;
    QList<JXSEJobCmn::TSETaskState> States() const;   // by query; tsDone for those that it doesn't ask
    QList<TQueryResult> Results(int from = 0) const;  // in the order they were completed
    QList<TQueryError> Errors() const;                // of the queries that stand as failed
    bool HasStored() const;                           // there are any, and all are saved; for OnFinish
    Ref<JXSEJobCmn::IJXSEJob> Job() const;            // for the errors window
    TScanOutcome Outcome() const;

private:
    class Private;
    const std::unique_ptr<Private> d;
};

// Sets the handlers for progress, failed queries, messages and a stop so that they reach the log of a scheduled task.
void ReportToTask(TScaner &scan, const Ref<IInterface> &task);

} // namespace Posicore
