// The link text analysis of a popular site: ten of its pages, named by 10,000 pages of 25 KB on 100 hosts.
#include "JXSEIntf/Connector.h"
#include "LinkShop.h"
#include "Refcore/DezariScanUnit.h"
#include "measure.h"
#include "platform/system/Application.h"
#include <QElapsedTimer>
#include <QEventLoop>
#include <QTimer>
#include <cstdio>
#include <sys/resource.h>

using namespace Refcore;

namespace {

// Ten targets with 1000 pages each give the 10,000 linking pages, which are spread over 100 hosts.
constexpr int targetCount = 10, pagesOfEach = 1000, hostCount = 100;

QByteArray pageOf(const QByteArray &site, int number)
{
    QByteArray html = "<html><head><title>About tea</title></head><body>";
    // A hundred links that don't lead to the shop surround the only one that does, so the scan has
    // to sort them out.
    for (int i = 0; i < 100; ++i)
        html += "<p>" + QByteArray("Water that has boiled spoils green tea. ").repeated(5) + "<a href=\"/more/" + QByteArray::number(i) + "\">More</a></p>";
    // The number decides both target and phrase: page 4321 links to tea4, by 4321 / 1000, with the
    // text "Good tea 1321", by 4321 % 3000. So there are 3000 different phrases. The site's
    // address must end with a slash.
    return html + "<a href=\"" + site + "tea" + QByteArray::number(number / pagesOfEach) + "\">Good tea " + QByteArray::number(number % 3000) + "</a>";
}

// Meanwhile the main thread does what a window would: it asks for the state and reads the database.
void measure(const char *what, JXSEIntf::TJXSEScanTaskConnectorCmp &connector, const TDezariScan &scan, const std::function<void()> &begin)
{
    QEventLoop loop;
    // Set before begin(), and anew for each measurement, since it refers to the loop of this call.
    connector.OnFinish = [&] { loop.quit(); };
    QElapsedTimer whole, pause;
    qint64 longest = 0;
    QTimer tick;
    QObject::connect(&tick, &QTimer::timeout, [&] {
        scan.Errors();
        JXSECmn::TFib fib("SEDATA");
        db_GetDataStore(fib, "View");
        // Only what exceeds the interval counts as held: 65 ms between two ticks of 20 ms make 45.
        longest = std::max(longest, pause.restart() - tick.interval());
    });
    // Processor time of all threads of the process, which is why the server's is in it.
    const std::clock_t before = std::clock();
    whole.start();
    pause.start();
    tick.start(20);
    begin();
    loop.exec();
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    // The peak is that of the process since its start, so the second measurement can't show less
    // than the first.
    std::printf("%-36s %7.2f s   %6.2f s of processors, the server's too   window held %3lld ms   peak %4ld MB   %d errors\n", what,
                double(whole.elapsed()) / 1000, double(std::clock() - before) / CLOCKS_PER_SEC, longest, usage.ru_maxrss / 1024, int(scan.Errors().size()));
}

} // namespace

int main(int argc, char **argv)
{
    const OwnHome home;
    platform::Application application(argc, argv);
    LinkEngines::offer();
    LinkEngines web;
    const LinkShop shop;
    // The server makes each page when asked, from the number behind the question mark:
    // "/page?4321" gives 4321.
    web.sites.serve("/page", [site = shop.url.toUtf8()](const WebRequest &request) {
        return WebAnswer{.body = pageOf(site, request.path.split('?').last().toInt())};
    });
    QStringList targets;
    for (int target = 0; target < targetCount; ++target) {
        const QString path = QString("/tea%1").arg(target);
        targets += QString::number(shop.addPhrase(JXSECmn::ptOwnPage, path));
        QStringList urls;
        // Numbers go on from one target to the next, from 1000 to 1999 for the second, so no page
        // serves two targets. Each host gets 10 pages of every target.
        for (int number = target * pagesOfEach; urls.size() < pagesOfEach; ++number)
            urls += web.url(QString("host%1").arg(number % hostCount), QString("/page?%1").arg(number));
        web.list(LinkEngines::Alpha, shop.site + path, urls);
    }

    JXSEIntf::TJXSEScanTaskConnectorCmp connector;
    connector.OnGetProjectData = [&](JXSEIntf::TScanProjectData &project) { project = {1, shop.project, scanLinkTexts, shop.url, {}}; };
    TDezariScan scan(false);
    scan.Init(&connector);
    scan.CheckDataPresent({QString("SEsChecked=%1").arg(LinkEngines::Alpha), "URLsChecked=" + targets.join(',')});
    measure("1,000 result pages", connector, scan, [&] { scan.Start(); });
    // Goes on with the pages that the first stage has found, so the order of the two measurements
    // is fixed.
    measure("10,000 linking pages read and stored", connector, scan, [&] { scan.StartNextPhase(); });

    platform::Transaction transaction(*JXSECmn::ToolDatabase("SEDATA"), platform::Transaction::Read);
    platform::Query links(transaction, "SELECT COUNT(*) FROM DEZARIRESULTTEXT_DETAIL WHERE LINKTYPE = 0");
    links.next();
    std::printf("%d text links are stored\n", links.integer(0));
    // The benchmark checks its own result too: the exit code is 0 only if exactly 10,000 text
    // links were stored, one for each page.
    return links.integer(0) != targetCount * pagesOfEach;
}
