#pragma once
// Asks search engines for phrases and hands back their result pages.
//
//     TSEWorkStartData start;
//     start.ToolId = -1659;
//     start.SeIds = {-1604, -1381};
//     start.Phrases = {"green tea", "black tea"};
//     start.Pages = 3;
//
//     TJXSEJobCmp job;
//     job.OnReceivePage = [&](qintptr, int task, const TSEWorkProgressRecord &progress, const TSEDataRecord &page, bool &stop) {
//         stop = keep(page); // true: no further pages of this engine and phrase
//     };
//     job.OnFinish = [&](qintptr) { … };
//     job.Start(start); // returns at once
#include "JXSEJobCmn/Records.h"
#include "platform/objects/Interface.h"
#include <functional>

namespace core {
class InamedValues;
}

namespace JXSEJobCmn {

struct TSELocation
{
    int SeId = 0;
    QString Text;
    bool operator==(const TSELocation &) const = default;
};

struct TSEWordSearch // names a task
{
    int SeId = 0, PhraseIndex = 0, LocationIndex = -1;
};

class TSEWorkStartData
{
public:
    virtual ~TSEWorkStartData() = default;
    virtual Ref<core::InamedValues> GetOptions() const { return {}; }

    qintptr Tag = 0;            // first argument of every handler
    int ToolId = 0, Mode = 0;   // the kind of query
    int Project = 0;            // the pages are kept for a later look as long as it exists, without one for an hour
    QList<int> SeIds;           // asked without a location
    QList<TSELocation> Locations;
    QStringList Phrases;        // keywords, or addresses without scheme
    QString ExtraWords;         // a word that some queries need
    bool ByPages = true;        // the depth: so many result pages, else so many results
    int Pages = 1, Results = 0; // 0 results: one page
    bool NaturalOnly = false;   // results of other kinds are dropped before they are counted
    bool NormalizeUrls = false; // result addresses are made whole and readable
    bool Interactive = false;   // a user is there to be asked for a log-in
    bool MainThreadEvents = false; // handlers run on the main thread, and the run waits for them
    // A rescan: these tasks go on with the page that they lack, all others stay as they are. Empty: everything, from the start.
    QList<TSEWordSearch> Retry;
};

struct THTTPReqRecord
{
    QString Url, Referer, UserAgent; // the last two empty: none; that of the connection profile
};

// Called one at a time on the run's own thread, unless the main thread was asked for. The progress is there for the call only.
struct TSEJobEvents
{
    std::function<void(qintptr tag)> OnStart, OnFinish;                // once each; nothing follows OnFinish
    std::function<void(qintptr tag, const QString &text)> OnShowMsg;   // trouble of the run as a whole
    std::function<void(qintptr tag, int task, const TSEWorkProgressRecord &)> OnProgress; // a task changed its state
    std::function<void(qintptr tag, const TSEWorkProgressRecord &)> OnTimeProgress;       // after each page, and every 3 s
    std::function<void(qintptr tag, int task, const TSEWorkProgressRecord &, const TSEDataRecord &page, bool &stop)> OnReceivePage;
    // Called also for a page that the cache has. `skip` ends the task as done.
    std::function<void(qintptr tag, int task, const TSEWorkProgressRecord &, THTTPReqRecord &request, bool &skip)> OnBeforeReqPage;
};

// What windows and reports hold: it outlives the component. Any thread.
class IJXSEJob : public virtual IInterface
{
public:
    static constexpr Iid<IJXSEJob> iid{"{563A1695-44F0-41D2-A388-E526C2520AEB}"};
    virtual TSEWorkProgressRecord ReadProgress() const = 0;
};

enum TSEJobStatus { jsIdle, jsQuerying, jsStopping }; // idle again once OnFinish has returned

// What the library JXSEJob makes for a component.
class TJXSEObject
{
public:
    virtual ~TJXSEObject() = default; // stops and waits
    virtual void Start(const TSEWorkStartData &start, bool suspended) = 0;
    virtual void Stop(bool wait) = 0;
    virtual void Suspend() = 0;
    virtual void Resume() = 0;
    virtual bool IsSuspended() const = 0;
    virtual TSEJobStatus GetCurrentStatus() const = 0;
    virtual Ref<IJXSEJob> GetJXSEJobInterface() const = 0;
};

// All operations work from any thread; set the handlers before Start().
class TJXSEJobCmp : public TSEJobEvents
{
public:
    TJXSEJobCmp();
    // Suspended: the run begins, events included, with Resume(). What is wrong with the start record is told by OnShowMsg, before
    // OnFinish. Waits for a run that is just ending; throws while one is at work.
    void Start(const TSEWorkStartData &start, bool suspended = false) { m_object->Start(start, suspended); }
    // Breaks off what is under way; only OnFinish follows. `wait` returns after that, serving calls meanwhile: never in a handler,
    // nor under a lock that a handler takes. The destructor does the same.
    void Stop(bool wait) { m_object->Stop(wait); }
    void Suspend() { m_object->Suspend(); } // a page under way still arrives
    void Resume() { m_object->Resume(); }
    bool IsSuspended() const { return m_object->IsSuspended(); }
    TSEJobStatus GetCurrentStatus() const { return m_object->GetCurrentStatus(); }
    Ref<IJXSEJob> GetJXSEJobInterface() const { return m_object->GetJXSEJobInterface(); }

private:
    const std::unique_ptr<TJXSEObject> m_object;
};

} // namespace JXSEJobCmn
