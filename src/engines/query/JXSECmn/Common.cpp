/*
 * Holds the process-wide lock of the query tools and their notices to the host's log. The lock
 * pairs one semaphore with a counter per thread, so that only a thread's outermost entry waits and
 * only its last exit releases.
 */
#include "JXSECmn/Common.h"
#include "framework/contracts/Hubcfg.h"
#include "core/Coreinst.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QStringBuilder>

namespace JXSECmn {
namespace {

platform::Semaphore &global()
{
    static platform::Semaphore semaphore(1);
    return semaphore;
}
// The semaphore knows no owner; this depth is what lets a thread enter again without waiting for
// itself.
thread_local int entered = 0;

void tell(const QString &source, int project, const QString &text)
{
    const QString support = tr("To inform Sorvane about the problem, please <a href=\"%2\">contact Sorvane Support Team</a>.");
    zqVaxoUtils::MessageToMeX(source, project, core::withLinks(u"%1 <br />" % support, text, u"sendmgr://ProblemsReport"_qs), core::LogError);
}

} // namespace

void SeGlobalLock()
{
    if (entered == 0)
        platform::waitFor(global(), {}, platform::Serve::Calls);
    ++entered;
}

// Must run on the thread that locked. After two locks the first unlock leaves a depth of 1 and the
// semaphore taken; the second one releases it.
void SeGlobalUnlock()
{
    if (--entered == 0)
        global().release();
}

int GetRetryConnect()
{
    return Hubcfg::UserConnection().retries;
}

void MexError(const QString &text)
{
    // An empty source and project -1 stand for a notice that belongs to no tool or project.
    tell({}, -1, text);
}

void MexUnError(const QString &text)
{
    tell({}, -1, tr("Unexpected error: %1.").arg(text));
}

void MexUnAppError(const QString &text)
{
    tell({}, -1, tr("Unexpected application error: %1.").arg(text));
}

void MexFatalError(const Ref<zqDataStore::IDataStore> &store, const QString &text)
{
    tell(store->GetWide(u"PluginName"_qs), store->GetI32(u"ProjectGlobalId"_qs), text);
}

bool UnderDebug()
{
    return platform::hasSwitch(u"debug"_qs);
}

QString JXSESorvanePath()
{
    return platform::programFolder();
}

} // namespace JXSECmn
