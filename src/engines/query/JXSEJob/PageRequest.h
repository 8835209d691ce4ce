#pragma once
// One result page on its way: prepared by its run, loaded and read on the host's queue.
#include "JXSEJob/PageCache.h"
#include "JXSEJob/Turn.h"
#include "JXSEPars/Rules.h"
#include "core/Jobs.h"
#include "platform/network/Http.h"
#include "platform/threads/Sync.h"

namespace JXSEJob {

// What a run shares with its requests. One that was broken off may outlive the run.
struct RunContext
{
    std::atomic<bool> stopped = false, suspended = false;
    platform::Event changed{platform::Event::Automatic}; // the run has to look again
    platform::Event finished{platform::Event::Manual};   // OnFinish has returned
    platform::Connection connection;
    bool askLogin = false;
    std::shared_ptr<PageCache> cache; // none when it can't be used
};

struct Cookies // used by one request at a time
{
    std::shared_ptr<platform::CookieJar> jar = std::make_shared<platform::CookieJar>();
    QByteArray ofBrowser; // as the browser helper writes and reads them
};

struct PageRequest
{
    std::shared_ptr<RunContext> run;
    JXSEPars::TSERules rules;
    JXSEPars::TSEQuestion question;
    JXSEPars::TSERequest request;
    CachedQuestion key;
    std::shared_ptr<Cookies> cookies;
    std::optional<CachedPage> cached;
    std::unique_ptr<Turn> turn; // unless the page is cached

    std::atomic<bool> done = false; // then the rest is there:
    bool isUnderstood = false;
    bool isUntold = false; // the page is understood, but the engine doesn't tell the only figure that was wanted
    JXSEPars::TSEPage page;
    qint64 bytes = 0;
    int code = 10053; // the status, or a number from 1000 up when no answer came: at first, that it was called off
    QString error, detail;

    void findInCache();
};

// Tells the run when it has ended, also when the queue drops it.
Ref<core::IJob> makeJob(const std::shared_ptr<PageRequest> &request);

} // namespace JXSEJob
