/*
 * Asks the update server for a short answer and reports through a pipe how that went, while the
 * return value tells the same as a code. Failed attempts are repeated up to CheckAttempts times.
 */
#include "Patchcommon/UpdateServer.h"
#include "Patchnet/Download.h"
#include "Patchnet/Patchnet.h"
#include "framework/contracts/UpdaterTest.h"
#include "platform/objects/Text.h"
#include "platform/threads/Pipe.h"
#include "zqBase/Ulogout.h"

using namespace Patchnet;

static TCheckResult check()
{
    platform::PipeClient pipe(CheckPipe);
    if (!pipe.isOpen())
        return NoPipe;
    const platform::Event stop(platform::Event::Manual, false, TerminateEvent, platform::Event::Folder);
    const QString url = Patchcommon::UpdateUrl(QString("type=install&revision=%1").arg(Patchcommon::InstalledRevision()));
    QString failure;
    for (int made = 0; made < CheckAttempts; ++made) {
        const platform::HttpAnswer answer = Get({.url = url, .maxBody = 1 << 20, .stopped = [&] { return stop.isSet(); }});
        if (answer.outcome == platform::HttpOutcome::Stopped)
            return WrongAnswer;
        if (IsComplete(answer)) {
            // A complete answer is not enough, since a proxy may send a page of its own. The body
            // must begin with this word, in upper or lower case.
            const bool isOurs = answer.body.left(7).toUpper() == "SORVANE";
            pipe.write(isOurs ? "OK" : tr("Server failure. Please try again later"));
            return isOurs ? Reached : WrongAnswer;
        }
        failure = tr("Network error: %1").arg(FailureText(answer)) + u' ' + AttemptMark;
        // With three attempts the pipe gets the numbers 0, 1 and 2 here, and 3 after the loop.
        pipe.write(failure + QString::number(made));
    }
    pipe.write(failure + QString::number(CheckAttempts));
    return NoAnswer;
}

int CheckNet()
{
    try {
        return check();
    } catch (...) {
        zqBase::CreateReport(platform::currentExceptionText());
        return WrongAnswer;
    }
}
