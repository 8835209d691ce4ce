#pragma once
// The providers of back-links. A request and its answer travel in one id store.
//
//     const auto request = IdStore_Create();
//     request->SetValue(ukCommand, ucLoadSettings);
//     if (const Ref<IUrlApi> provider = UrlApiMgr()->Provider(upIndex); provider && !provider->Execute(request))
//         show(request->GetValue(ukError).toString());
#include "zqDataStore/uIdStore.h"
#include <stop_token>

namespace zqScanUtils {

enum TUrlProvider { upIndex = 1, upWebmasterTools = 2, upPageScanner = 3 };
enum TUrlCommand { ucLogo = 2, ucBackLinks = 3, ucCounts = 4, ucLoadSettings = 9, ucSaveSettings = 10, ucCheckAccount = 14 };
enum TUrlResult { urDone = 0, urFailed = -1, urCancelled = -3, urNoAccount = -4, urRefused = -5, urVerifyAccount = -6 };
enum TUrlLinkKind { lkText = 1, lkImage = 2, lkFrame = 4, lkMap = 6, lkObject = 7 };

enum TUrlKey {
    ukCommand = 1,
    ukLogin = 2,
    ukSecret = 3,        // password or access token
    ukStop = 5,          // std::stop_token
    ukResult = 9,        // below 0 a failure; of a page: the HTTP status, from 1000 up a connection failure
    ukPageError = 11,    // empty when the page was read
    ukServiceName = 12,
    ukPageUrl = 13,      // the address asked for, also after a redirect
    ukKeepDays = 17,
    ukCount = 18,        // of a count's item; in the settings the links of one query
    ukUrl = 20,
    ukTexts = 21,        // link texts by number; of an item its number there, of a page's link the text
    ukUrls = 22,         // linking pages by number, as values or as children with ukUrl; of an item its number there
    ukTargets = 23,      // for the page scanner addresses by id; of an item its target's id; of a page its links to the targets
    ukLinkKind = 24,
    ukItems = 25,
    ukLogoFile = 29,
    ukItemsDone = 33,
    ukOnProgress = 35,   // TUrlApiEvent
    ukWork = 38,         // the addresses to work on, by id; below ukProgress the pages read since the receiver last emptied it
    ukError = 39,
    ukRegistration = 43, // of the Settings()
    ukId = 45,           // the host's project; of a page's link its target
    ukSite = 52,         // one address, or several by id
    ukIndex = 53,        // 1 fresh, 2 historic
    ukProgress = 57,
    ukState = 58,        // 3: finished
    ukTotal = 60,
    ukIgnored = 63,      // masks of domains
    ukEachPage = 64,     // 1: progress is told after each page
    ukDone = 65,
    ukPageDetail = 67,   // of a page that was read: why nobody knows its links
    ukFoundUrl = 68,     // of a page that was read: its address after redirects
    ukVerifyHint = 1000,
    ukAskProxyLogin = 1001 // 1: may open the password window for a proxy, never for the pages' sites
};

using TUrlApiEvent = std::function<void(const Ref<zqDataStore::IIdStore> &request)>; // on the thread that executes

class IUrlApi : public virtual IInterface
{
public:
    static constexpr Iid<IUrlApi> iid{"{DA6C74A3-A6DC-457A-AE78-02F83AB028AF}"};
    virtual bool Execute(const Ref<zqDataStore::IIdStore> &request) = 0; // on the calling thread; false: ukResult is below 0
    virtual void Cancel() = 0;                                           // from any thread
    virtual Ref<zqDataStore::IIdStore> Settings() const = 0;
};

class IUrlApiMgr : public virtual IInterface
{
public:
    static constexpr Iid<IUrlApiMgr> iid{"{ACD29A11-E87C-4F04-AF4B-3C42B466B576}"};
    virtual Ref<IUrlApi> Provider(int number) const = 0; // a new one; none of a service that can't be asked
    virtual void SetProvider(int number, std::function<Ref<IUrlApi>()> make) = 0;
};

Ref<IUrlApiMgr> UrlApiMgr(); // has the page scanner

} // namespace zqScanUtils
