#pragma once
// Settings in the projects database. While the settings dialog is open they are read and written in its transaction, so that its
// Cancel takes them back.
#include "framework/contracts/HostMessages.h"
#include "zqVaxoUtils/uStorage.h"
#include "zqVaxoUtils/uzqTools.h"

namespace zqVaxoUtils {

// None while the dialog is closed. The answer comes from the main thread, so hold no lock that it may wait for.
inline platform::Transaction *SettingsTransaction()
{
    platform::Transaction *lent = nullptr;
    const platform::Handle host = MainFormHandle();
    return host && platform::sendMessage(host, zqVaxoKrnl::WM_SETTINGSFORWARD, 0, qintptr(&lent)) == 1 ? lent : nullptr;
}

inline void WithStorage(platform::Transaction *lent, const std::function<void(TZQStorage &)> &work)
{
    TZQStorage storage = lent ? TZQStorage(*lent) : TZQStorage();
    if (lent && lent->isActive()) // the dialog ends what it has begun
        work(storage);
    else
        storage.GetTransaction().run([&] { work(storage); });
}

} // namespace zqVaxoUtils
