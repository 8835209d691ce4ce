// A service that the code under test talks to. The test program needs zqVaxoCtrls and depends on Sessionport.
#pragma once
#include "OnlineService.h"
#include "core/Coreinst.h"
#include "online/Edition.h"
#include "zqVaxoCtrls/uVServ.h"

// Has a fresh session, into which nobody logs on: for tests of the host, which does that.
struct InstalledService : OnlineService
{
    InstalledService() { core::Core()->Register("Sessionport", {}); }
    ~InstalledService() { core::Core()->Register("Sessionport", {}); }

    const Edition installed{edition()};
};

// Logs on when a command needs it, as the host does; so the thread that made it serves messages while workers send.
struct LoggedOn : InstalledService
{
    LoggedOn()
    {
        host.All.OnSessionClosed = [this](const QString &, bool) { logOn(); };
        host.Connect();
        logOn();
        forgetRequests();
    }
    void logOn() { host.OpenSession(user, QString::fromLatin1(onlineXor(passwordKey, password.toUtf8()).toHex())); }

    zqVaxoCtrls::TSessionport host;
};
