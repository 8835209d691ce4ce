#pragma once
// The e-mail finder as its users see it. They reach it through ZQEMailFindC/ZQEMailFindCmp.h.
#include "platform/objects/Interface.h"
#include <QDateTime>
#include <chrono>
#include <functional>

namespace ZQEMailFind {

struct TZQEMailFindConfig
{
    QStringList Sites{};         // addresses, or domains
    QStringList SelectedSites{}; // when there are some, only these of `Sites`
    QStringList SkippedSites{};  // of the selected ones
    bool SyncEvents = false;     // events come on the main thread, else on the finder's own
    int MaxEMails = 2;           // of a site
    bool UseSiteDetails = false, UseWhois = false; // see TLookups
    bool ScanPages = true;
    int MaxPages = 20;           // of a site, lookups included; 0: no limit
    bool GuessMailboxes = false; // webmaster@, admin@, support@, sales@, info@
    bool OwnDomainOnly = true;
    int MaxParallelSites = 3;
    bool AuthenticationUI = false; // may ask for a password
};

enum class TZQEMailFindCurrentStatus { Idle, Running, Stopping };
enum class TZQEMailFindSiteStatus { Waiting, Running, Found, Failed, Stopped };

struct TZQEMailFindErrorRecord
{
    int Code = 0; // the HTTP status, from 1000 up the network's error; 0: the pages were read and hold no address; -1: any other failure
    QString ErrorMessage{}, ConnectionSettings{};
};

struct TZQEMailFindSiteRecord
{
    qint64 ReceivedBytes = 0;
    TZQEMailFindErrorRecord Error{}; // of a failed one
    TZQEMailFindSiteStatus Status = TZQEMailFindSiteStatus::Waiting;
    QString EMails{}; // comma text, the best first
    QDateTime StartTime{}, FinishTime{};
};

struct TZQEMailFindProgressRecord
{
    int SiteCount = 0, DoneCount = 0;
    float Percent = 0;
    QList<TZQEMailFindSiteRecord> SiteData{};
    QDateTime StartTime{};
    std::chrono::milliseconds RemainingTime{}; // 0 while it isn't known
    QString StatusText{};
    qint64 ReceivedBytes = 0; // of the sites with addresses
    QStringList SiteUrls{};   // at the places of SiteData
};

// What a handler throws ends the run, and OnShowMsgEvent tells of it.
struct TZQEMailFindEvents
{
    using SiteEvent = std::function<void(int site, const TZQEMailFindProgressRecord &)>;
    std::function<void(const QString &message)> OnShowMsgEvent{};
    std::function<void()> OnStartEvent{}, OnFinishEvent{};
    SiteEvent OnProgressEvent{};      // a site has begun or ended
    SiteEvent OnReceiveEmailsEvent{}; // it has ended with addresses
    std::function<void(const TZQEMailFindProgressRecord &)> OnTimeProgressEvent{}; // also every 4 seconds
};

// The services whose hosts the knowledge base knows. The others aren't asked.
struct TLookups
{
    bool SiteDetails = false, Whois = false;
};

// Any thread. Releasing it stops a run and waits.
class IZQEMailFindScanner : public virtual IInterface
{
public:
    static constexpr Iid<IZQEMailFindScanner> iid{"{5ADFE5B3-3B8F-48B3-9CAC-FAC5E30E49CE}"};
    // Throws when there is no site, or a run already.
    virtual void Start(const TZQEMailFindConfig &config, const TZQEMailFindEvents &events, bool startSuspended) = 0;
    virtual void Suspend() = 0; // no further site begins
    virtual void Resume() = 0;
    virtual void Stop(bool wait) = 0;
    virtual void Wait() = 0; // for the end of the run
    virtual bool IsSuspended() const = 0;
    virtual TZQEMailFindCurrentStatus GetCurrentStatus() const = 0;
    virtual TZQEMailFindProgressRecord ReadProgressData() const = 0; // of the last run, also after its end
    virtual void ClearProgressData() = 0;                            // throws during a run
    virtual TLookups Lookups() const = 0;
};

} // namespace ZQEMailFind

extern "C" Ref<IInterface> GetTZQEObject();
