// The e-mail finder on 100 sites of 20 pages each; then how soon it and the letter sender stop when a server never ends.
#include "WebServer.h"
#include "ZQEMailFindC/ZQEMailFindCmp.h"
#include "core/Coreinst.h"
#include "framework/contracts/EMail.h"
#include "framework/contracts/EmailAccounts.h"
#include "measure.h"
#include "platform/system/Application.h"
#include "platform/threads/Sync.h"

using namespace ZQEMailFindC;
using namespace std::chrono_literals;

// The thread hands its own stop token to the work. Assigning an empty jthread asks the former one
// to stop and joins it, so the time measured is from that request until the work has returned.
static void measureStop(const char *what, const std::function<void(std::stop_token)> &work)
{
    std::jthread worker(work);
    platform::waitFor({}, 1250ms);
    measure(what, [&] { worker = {}; });
}

int main(int argc, char **argv)
{
    const OwnHome home;
    const platform::Application application(argc, argv);
    core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb"));

    WebServer web;
    QByteArray page = QByteArray("<p>Tea &amp; biscuits are <b>served</b> all day, with <img src='cup@2x.png'> milk or lemon.</p>\n").repeated(500);
    // With the start page this makes 40 addresses, twice the 20 pages that are to be read of each
    // site.
    for (int i = 1; i < 40; ++i)
        page += "<a href='/?" + QByteArray::number(i) + "'>Page</a>";
    web.serve("/", [&](const WebRequest &request) {
        const QByteArray address = request.path == "/?19" ? " ann@" + request.value("Host").split(':').first() : QByteArray();
        return WebAnswer{.body = page + address, .delay = 20ms};
    });
    QStringList sites;
    for (int i = 0; i < 100; ++i)
        sites += QString("site%1.localhost:%2").arg(i).arg(web.port());
    TZQEMailFindProgressRecord result;
    measure("100 sites of 20 pages (goal 30,000)", [&] { result = TZQEMailFindCmp().Run({.Sites = sites}, {}); });
    std::printf("%lld pages of 50 KB, each after 20 ms; %ld sites have their address\n", web.requests().size(),
                long(std::ranges::count(result.SiteData, TZQEMailFindSiteStatus::Found, &TZQEMailFindSiteRecord::Status)));

    const auto find = [&](std::stop_token stop) { TZQEMailFindCmp().Run({.Sites = sites}, stop); };
    web.set("/", {.delay = 600s});
    measureStop("stop at silent sites (goal 1,000)", find);
    // About 50,000 bytes in pieces of 10, 100 ms apart, would take some 500 seconds for one page.
    web.set("/", {.body = page, .pause = 100ms, .piece = 10});
    measureStop("stop in endless pages (goal 1,000)", find);

    const auto account = core::manager<jxEMailAccounts::IjxEmailAccountManager>("jxEMailAccounts")->NewAccount();
    // A web server waits for its client to speak first.
    account->Set({.Name = {}, .SenderName = {}, .Address = "me@a.test", .Server = "127.0.0.1", .Port = web.port(), .UserName = {}, .Password = {}});
    const auto mail = core::manager<jxEMail::IjxEMailManager>("jxEMail")->NewEMail();
    mail->GetParams()->SetValue("email::account_id", account->ID());
    mail->GetParams()->SetValue("email::to", "you@b.test");
    measureStop("stop at a silent mail server (goal 1,000)", [&](std::stop_token stop) {
        // A stopped Send() may leave by this exception. Let out of the thread's function it would
        // end the whole process.
        try {
            mail->Send(stop);
        } catch (const Abort &) {
        }
    });
}
