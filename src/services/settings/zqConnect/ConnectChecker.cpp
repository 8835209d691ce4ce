// Asks the online service, or without one the selected project's site, over HTTP and over HTTPS. Then it lets the loader
// ask the update server.
#include "Sessionxml/Wire.h"
#include "core/Coreinst.h"
#include "framework/contracts/Host.h"
#include "framework/contracts/Hubcfg.h"
#include "framework/contracts/UpdaterTest.h"
#include "platform/network/HostLookup.h"
#include "platform/network/Http.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/threads/Pipe.h"
#include "zqBase/Updates.h"
#include "zqConnect/CheckerForm.h"
#include "zqVaxoCtrls/uVServ.h"
#include <QCoreApplication>
#include <QProcess>
#include <QUrl>

namespace zqConnect {
namespace {

enum TErrorKind { NoError = 0, ConnectionError = 1, UnexpectedAnswer = 2 };

struct TAttempt
{
    TErrorKind kind = NoError;
    QString message{};
    QString elsewhere{}; // the host that the answer leads to, if it is another one
};

TAttempt askService(bool secure, std::stop_token stop)
{
    using namespace zqVaxoCtrls;
    TAttempt attempt{UnexpectedAnswer};
    TSessionport service(stop);
    service.All.OnCommandComplete = [&](const QString &, const QStringList &answer) {
        if (Sessionxml::TAnswer(answer).Value("CommandConfirm").trimmed() == u"nop")
            attempt = {};
    };
    service.All.OnCommandAborted = [&](const QString &, const QStringList &answer) { attempt.message = Sessionxml::TAnswer(answer).Value("SessionMessage"); };
    try {
        service.Communicate("nop /NOSES", "noses=1", secure);
    } catch (const ESessionError &error) {
        attempt = {error.number() == ssTimeout || error.number() == ssNoConnection ? ConnectionError : UnexpectedAnswer, error.text()};
    }
    return attempt;
}

TAttempt askSite(QUrl site, bool secure, const platform::Connection &connection, std::stop_token stop)
{
    if (const QString scheme = secure ? "https" : "http"; site.scheme() != scheme) {
        site.setScheme(scheme);
        site.setPort(-1);
    }
    const platform::HttpAnswer answer = platform::fetch({.url = site.toString(QUrl::FullyEncoded), .connection = connection, .maxBody = 0, .redirects = 0,
        .stopped = [&] { return stop.stop_requested(); }});
    if (!answer.status || answer.error)
        return {ConnectionError, answer.text};
    // Whatever else the site says, it has been reached. These come from a proxy or a network that has not.
    const bool isGateway = answer.status == 407 || answer.status == 511 || (answer.status >= 502 && answer.status <= 504);
    const QString next = site.resolved(QUrl(answer.head.location())).host();
    return {isGateway ? UnexpectedAnswer : NoError, QString("%1 %2").arg(answer.status).arg(answer.text),
            platform::withoutWww(next) == platform::withoutWww(site.host()) ? QString() : next};
}

TCheckerTexts texts()
{
    return {tr("Connection test"), tr("Check whether Sorvane can connect to the Internet"), tr("Press \"Start test\" to check the Internet connection"),
            tr("Please wait while Sorvane tests the connection..."), tr("Cancelling test... Please wait."), tr("Connection test completed successfully"),
            tr("Connection test error. See log for details"), tr("Connection test cancelled by user"), tr("Test cancelled by user"),
            tr("Learn more on Internet Connection settings..."), "connections", 25100};
}

QString adviceFor(int kinds)
{
    const QString advice[] = {{},
        tr("Check your Internet connection settings and make sure your firewall does not block Sorvane from accessing the Internet."),
        tr("Ensure your firewall or antivirus software does not block Sorvane from sending data to the Internet, and then try again."),
        tr("Sorvane encountered several errors while trying to access the Internet. Check your Internet connection settings and ensure your firewall or "
           "antivirus software does not block Sorvane from accessing and sending data to the Internet, and then try again.")};
    return advice[kinds];
}

class TFrmConnectChecker : public TCheckerForm
{
public:
    explicit TFrmConnectChecker(const TCheckParams &params) : TCheckerForm(texts(), params) { Success = tr("Your Internet connection is working fine."); }

private:
    void Test(std::stop_token stop) override
    {
        QUrl site;
        if (!zqVaxoCtrls::TSessionport::IsAvailable()) {
            auto projects = core::SiteManager()->Projects();
            projects.prepend(core::SiteManager()->ById(core::Host()->currentProject()));
            projects.removeIf([](const auto &each) { return !each || platform::isNearby(QUrl::fromUserInput(each->GetUrl()).host()); });
            if (projects.isEmpty())
                throw Exception(tr("The test asks the site of a project on the Internet. Please add one first."));
            const auto own = std::ranges::find_if(projects, [](const auto &each) { return each->Value("STAT_ACTIVATED").toInt() != 4; });
            const auto project = own == projects.end() ? projects.first() : *own; // the demo project's only if there is no other
            site = QUrl::fromUserInput(project->GetUrl());
            LogLine(tr("The server is that of the project \"%1\": %2").arg(project->GetDescription(), site.host()));
        }
        const platform::Connection connection = Hubcfg::UserConnection();
        int overall = NoError;
        QStringList reached;
        QString elsewhere;
        for (const bool secure : {false, true}) {
            const QString protocol = secure ? "HTTPS" : "HTTP";
            int kinds = NoError;
            TAttempt attempt;
            for (int number = 1; number <= 3 && (number == 1 || kinds); ++number) {
                BeginStep(tr("Testing %1 queries to the server").arg(protocol), number);
                attempt = site.isEmpty() ? askService(secure, stop) : askSite(site, secure, connection, stop);
                if (stop.stop_requested())
                    return;
                kinds = attempt.kind ? kinds | attempt.kind : NoError;
                Advice = adviceFor(overall | kinds);
                if (!attempt.kind)
                    StepSucceeded();
                else if (attempt.kind == ConnectionError)
                    StepFailed(tr("%1 test failed. Connection error:").arg(protocol) + u' ' + attempt.message);
                else
                    StepFailed(tr("%1 test failed. Unexpected response.").arg(protocol) + u' ' + attempt.message);
            }
            overall |= kinds;
            if (!kinds)
                reached += protocol;
            if (!secure)
                elsewhere = attempt.elsewhere;
            SetProgress(1 + secure);
        }
        if (overall == ConnectionError && !elsewhere.isEmpty()) {
            LogLine(tr("Over HTTP one is sent to %1. Many public networks do so until you have logged in there with a web browser.").arg(elsewhere));
        } else if (overall == ConnectionError && reached == QStringList(site.scheme().toUpper())) {
            LogLine(tr("The site answers over %1 only, as its address says. The connection to the Internet works.").arg(reached.first()));
            overall = NoError;
        }
        Advice = adviceFor(overall);
        if (zqBase::TakesUpdates())
            Advice = adviceFor(overall | testUpdater(stop));
        else
            LogLine(tr("The test of Sorvane Updater is skipped: this edition takes no updates."));
        SetProgress(3);
    }

    TErrorKind testUpdater(std::stop_token stop)
    {
        const QString step = tr("Testing HTTP queries from Sorvane Updater"), failed = tr("HTTP test (Sorvane Updater) failed. Connection error:") + u' ';
        BeginStep(step);
        platform::Event terminate(platform::Event::Manual, false, Patchnet::TerminateEvent, platform::Event::Folder), ended(platform::Event::Manual);
        terminate.reset();
        const std::stop_callback stopping(stop, [&] { terminate.set(); });
        std::optional<platform::PipeServer> pipe;
        QProcess loader;
        try {
            pipe.emplace(Patchnet::CheckPipe);
            connect(&loader, &QProcess::finished, this, [&] { ended.set(); });
            loader.start(QCoreApplication::applicationDirPath() + "/Sorvane", {"/checkconnection"});
            if (!loader.waitForStarted(-1))
                throw Exception(loader.errorString());
        } catch (const Exception &error) {
            StepFailed(tr("Error: Unable to start HTTP test (Sorvane Updater).") + u' ' + error.text());
            return ConnectionError;
        }
        bool isTold = false;
        // The pipe comes first, so that all is read before the end is seen.
        for (platform::Waitable *const either[] = {&*pipe, &ended}; platform::waitFor(either) == 0;) {
            const QString text = pipe->read().value_or(QString());
            const int before = text.contains(Patchnet::AttemptMark) ? text.right(1).toInt() : Patchnet::CheckAttempts - 1;
            if (text == u"OK" || before >= Patchnet::CheckAttempts || stop.stop_requested())
                continue;
            StepFailed(failed + text.section(Patchnet::AttemptMark, 0, 0).trimmed());
            isTold = before == Patchnet::CheckAttempts - 1;
            if (!isTold)
                BeginStep(step, before + 2);
        }
        if (stop.stop_requested())
            return NoError;
        if (loader.exitStatus() == QProcess::NormalExit && loader.exitCode() == Patchnet::Reached)
            return StepSucceeded(), NoError;
        if (!isTold)
            StepFailed(failed + tr("The updater has ended with code %1.").arg(loader.exitCode()));
        return UnexpectedAnswer;
    }
};

} // namespace

TCheckerForm *NewConnectChecker(const TCheckParams &params)
{
    return new TFrmConnectChecker(params);
}

} // namespace zqConnect
