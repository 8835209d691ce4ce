// The review of 1,000 reciprocal agreements with 1,000 hosts, each page of 25 KB as four user agents; and how soon Stop takes effect. The processor's time has the servers' in it.
#include "Allycore/Database.h"
#include "PartnerPages.h"
#include "core/Coreinst.h"
#include "measure.h"
#include "platform/system/Application.h"
#include <QTimer>
#include <cstdio>

using namespace Allycore;
using namespace std::chrono_literals;

namespace {

// Also decides the exit code: main() returns non-zero unless exactly this many agreements end
// without a complaint.
constexpr int agreementCount = 1000;

// Gives 100 paragraphs of about 200 characters of text, each with a link to a different foreign
// site. That makes some 25 KB and 100 links before the one that main() appends.
QString filler()
{
    QString html;
    for (int i = 0; i < 100; ++i)
        html += "<p>" + QString("Water that has boiled spoils green tea. ").repeated(5) + QString("<a href='http://site%1.test/'>More</a></p>").arg(i);
    return html;
}

void measureStop(const char *what, const WebAnswer &page)
{
    PartnerPages web;
    web.agree("slow", page);
    const auto check = web.start();
    // An event loop, since sleeping would keep this thread's events from being handled. After the
    // second only Stop() and what follows it are timed.
    QEventLoop loop;
    QTimer::singleShot(1s, &loop, &QEventLoop::quit);
    loop.exec();
    measure(what, [&] {
        check->Stop();
        web.finish(*check);
    });
}

} // namespace

int main(int argc, char **argv)
{
    const OwnHome home;
    platform::Application application(argc, argv);
    core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb"));
    const auto connection = OpenConnection();

    PartnerPages web;
    const WebAnswer page = web.pageWith(filler() + "<a href='SHOP/'>Good tea</a>");
    QByteArray myLinks[10];
    Write([&] {
        for (int i = 0; i < agreementCount; ++i) {
            const QString host = QString("host%1").arg(i);
            // Spreads the links over ten pages of mine: host123 goes into myLinks[3] and has
            // "/friends3" as its MyFrom, so each page gets 100 links. They can be served only
            // after the loop, when they are complete.
            myLinks[i % 10] += "<a href='" + web.url(host).toUtf8() + "'>A friend</a>";
            web.agree(host, page, [&](TAgreement &terms) {
                terms.Kind = akReciprocal;
                terms.MyCheck = true;
                terms.MyFrom = web.url("shop", QString("/friends%1").arg(i % 10));
            });
        }
    });
    for (int i = 0; i < 10; ++i)
        web.server.set("/friends" + QByteArray::number(i), {.body = myLinks[i]});

    measure("checked and saved", [&] { web.review(); });
    measure("checked and saved again", [&] { web.review(); });
    TjxPartnerAgreements all;
    measure("loaded and rated", [&] { all = TjxPartnerAgreements::Load(web.projectId); });
    const auto kept = std::ranges::count(all.Agreements, rNotApplicable, &TjxPartnerAgreement::Worst);
    std::printf("%d agreements are kept, after %d requests\n", int(kept), int(web.server.requests().size()));

    measureStop("Stop, with a silent server", {.delay = 1h});
    // A million bytes in pieces of 10, with 50 ms between them, would take 5,000 seconds.
    measureStop("Stop, with an endless page", {.body = QByteArray(1'000'000, 'x'), .pause = 50ms, .piece = 10});
    return kept != agreementCount;
}
