#pragma once
// The lock, waiting, error notices and switches of the query tools.
#include "platform/threads/Sync.h"
#include "zqDataStore/uData.h"

namespace JXSECmn {

// One thread of the process at a time; it may enter again. The main thread serves calls of other threads while it waits, but no
// clicks and keys.
void SeGlobalLock();
void SeGlobalUnlock();
class TSeGlobalGuard
{
public:
    TSeGlobalGuard() { SeGlobalLock(); }
    ~TSeGlobalGuard() { SeGlobalUnlock(); }
    TSeGlobalGuard(const TSeGlobalGuard &) = delete;
    TSeGlobalGuard &operator=(const TSeGlobalGuard &) = delete;
};

// Serves messages meanwhile; false: timed out.
inline bool MsgWaitForSingleObject(platform::Waitable &object, platform::Timeout limit = {})
{
    return platform::waitFor(object, limit);
}

int GetRetryConnect(); // how often the user's connection profile tries again

// Writes into the host's log, with a link to the support.
void MexError(const QString &text);
void MexUnError(const QString &text);    // "Unexpected error: …"
void MexUnAppError(const QString &text); // of the program itself
void MexFatalError(const Ref<zqDataStore::IDataStore> &store, const QString &text); // of the store's tool and project
inline void MexError(const Ref<zqDataStore::IDataStore> &store, const QString &text) { MexFatalError(store, text); }

bool UnderDebug();
QString JXSESorvanePath(); // the program folder

} // namespace JXSECmn
