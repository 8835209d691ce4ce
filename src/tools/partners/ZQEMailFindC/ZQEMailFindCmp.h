#pragma once
// Finds the e-mail addresses of sites. On a worker:
//
//     TZQEMailFindCmp finder;
//     const auto site = finder.Run({.Sites = {domain}}, stop).SiteData.first();
//     if (site.Status == TZQEMailFindSiteStatus::Found)
//         use(site.EMails);
//
// The engine is loaded when it is first needed; IZQEMailFindScanner tells what the calls do. Any thread.
#include "ZQEMailFind/ZQEMailFindIntfUnit.h"
#include <mutex>
#include <stop_token>

namespace ZQEMailFindC {

using namespace ZQEMailFind;

class TZQEMailFindCmp : public TZQEMailFindEvents // a run has the handlers of its start
{
public:
    void Start(const TZQEMailFindConfig &config, bool startSuspended = false) { engine()->Start(config, *this, startSuspended); }
    // Starts, and waits for the end. Throws what a handler has thrown.
    TZQEMailFindProgressRecord Run(const TZQEMailFindConfig &config, std::stop_token stop);
    void Stop(bool wait) { engine()->Stop(wait); }
    void Suspend() { engine()->Suspend(); }
    void Resume() { engine()->Resume(); }
    bool IsSuspended() const { return engine()->IsSuspended(); }
    TZQEMailFindCurrentStatus GetCurrentStatus() const;
    TZQEMailFindProgressRecord ReadProgressData() const { return engine()->ReadProgressData(); }
    void ClearProgressData() { engine()->ClearProgressData(); }
    TLookups Lookups() const { return engine()->Lookups(); }

private:
    Ref<IZQEMailFindScanner> engine() const;

    mutable std::mutex m_guard;
    mutable Ref<IZQEMailFindScanner> m_engine;
};

} // namespace ZQEMailFindC
