// The link tool's window on a popular site: 100,000 links a day from 20,000 sites, on 50 days; one in fifty changes each day.
#include "JXSECmn/DeletedSites.h"
#include "JXSECmn/Values.h"
#include "LinkShop.h"
#include "LinksWindow.h"
#include "Refcore/Garbage.h"
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "measure.h"
#include "platform/system/Application.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkins/uSkinManager.h"
#include <sys/resource.h>

using namespace Refcore;

namespace {

// Four queries of 25,000 links make up a day's 100,000; each following day drops 2,000 of them and
// adds 2,000 new ones.
constexpr int perQuery = 25'000, perDay = 2'000, firstId = 10'000'000;

// Each of the four queries has pages of its own, so that every link is a row.
void fill(const LinkShop &shop, int days)
{
    platform::Database &database = *JXSECmn::ToolDatabase("SEDATA");
    const QString id = QString("%1 + :I").arg(firstId);
    const auto times = std::bind_front(repeat, std::ref(database));
    // 7919 shares no factor with 20,000, so the remainders give 20,000 different names, in another
    // order than the ids.
    times(20'000, "INSERT INTO SITEDOMAINCACHE VALUES (" + id + ", 'blog' || MOD(:I * 7919, 20000) || '.example');");
    times(30'000, "INSERT INTO TEXTSTORE VALUES (" + id + ", :I, 'good green tea ' || MOD(:I * 7919, 30000));");
    times(4 * perQuery + days * perDay, "INSERT INTO URLCACHE VALUES (" + id + ", :I, 'https://blog' || MOD((MOD(:I, 20000) + 1) * 7919, 20000) "
                                        "|| '.example/articles/about-green-tea-' || :I || '.html');");
    for (int day = 0, header = firstId; day < days; ++day) {
        for (int query = 0; query < 4; ++query, ++header) {
            // Odd queries ask Alpha, even ones Beta; queries 2 and 3 take the first target, 0 and
            // 1 the second. The last day stored is yesterday.
            const auto key = [&](int first, int second) {
                return QString("%1, %2, %3").arg(query % 2 ? LinkShop::Alpha : LinkShop::Beta).arg(query / 2 ? first : second)
                    .arg(JXSECmn::DtToSmallDt(QDate::currentDate().addDays(day - days)));
            };
            // On day 1, query 2 gets the pages 2003, 2007, 2011 and so on. Steps of four keep the
            // queries apart, and as 2,000 is divisible by four, a page stays with its query on the
            // next day.
            const QString page = QString("(%1 + 4 * (:I - 1))").arg(day * perDay + query + 1), url = QString("%1 + %2").arg(firstId).arg(page);
            const auto oneOf = [&](int count) { return QString("%1 + MOD(%2, %3) + 1").arg(firstId).arg(page).arg(count); };
            execute(database, QString("INSERT INTO DEZARIADVAN VALUES (%1, %2)").arg(header).arg(key(shop.leaf, shop.pot)));
            execute(database, QString("INSERT INTO DEZARIRESULTTEXT VALUES (%1, %2)").arg(header).arg(key(shop.home, shop.green)));
            times(perQuery, QString("INSERT INTO DEZARIRESULTDATASCAN VALUES (%1, %2, %3);").arg(key(shop.home, shop.green), oneOf(20'000), url));
            times(perQuery, QString("INSERT INTO DEZARIADVAN_DETAIL VALUES (%1, %2, %3, %3);").arg(header).arg(oneOf(20'000), url));
            times(perQuery, QString("INSERT INTO DEZARIRESULTTEXT_DETAIL VALUES (%1, %2, %3, 0, %4, NULL);").arg(header).arg(oneOf(20'000), url, oneOf(30'000)));
        }
    }
}

// The longest time in which the window doesn't answer.
void held(const char *what, const std::function<void()> &work)
{
    // Processor time of this thread alone; beside the clock's time it tells a window that computes
    // from one that waits.
    const auto busy = [] {
        timespec time{};
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
        return time.tv_sec * 1000 + time.tv_nsec / 1'000'000;
    };
    QElapsedTimer pause;
    qint64 longest = 0, busiest = 0, before = busy();
    QTimer tick;
    // The timer only fires while work runs the event loop, so a long gap between two ticks is a
    // time without answers.
    QObject::connect(&tick, &QTimer::timeout, [&] {
        longest = std::max(longest, pause.restart());
        busiest = std::max(busiest, busy() - before);
        before = busy();
    });
    pause.start();
    tick.start(5);
    work();
    std::printf("%-44s %5lld ms (processor %lld)\n", what, longest, busiest);
}

void measureTab(const LinkShop &shop, TScanCode scan, const char *name)
{
    // Filled within the measurement, so that building the window is timed and the window is still
    // there for the later steps.
    std::optional<LinksWindow> tool;
    measure(name, [&] { tool.emplace(shop.url, scan); });
    const QStringList views = tool->page().Setup().Views;
    for (int view = int(views.size()) - 1; view >= 0; --view) {
        measure(qPrintable("  " + views[view]), [&] {
            tool->control<zqStSkinCtrls::ViewSwitch>("Tab").button(view)->click();
            tool->waitUntilIdle();
        });
    }
    // Set up before the click, which doesn't return while a modal dialog is open.
    inDialog({}, [](QDialog &dialog) { dialog.reject(); });
    measure("  details", [&] { tool->click("btnHistory"); });
    if (!views.isEmpty()) // the one with most rows
        tool->control<zqStSkinCtrls::ViewSwitch>("Tab").button(int(views.size()) - 1)->click();
    tool->waitUntilIdle();
    inDialog({}, [](QDialog &dialog) {
        control<QPlainTextEdit>(dialog, "ExcludeRichEdit").setPlainText("*123*");
        dialog.accept();
    });
    measure("  a filter", [&] { tool->choose("btnFilter", "Edit"); });

    // The engines know no link any more, so the report lists all as removed; one page keeps the scan running for a while.
    LinkEngines web;
    web.list(LinkEngines::Alpha, shop.site, {web.page("blog", "/1", "No link")});
    // A scan of link texts is stopped at the page it reads, the others at a query such as
    // "pot.test 1".
    web.hold(scan == scanLinkTexts ? "/1" : (IsOfCompetitors(scan) ? "pot.test" : shop.site + "/green") + " 1");
    held("  the window is held by a scan", [&] {
        tool->click("StartStopTBXButton");
        QTest::qWait(8000);
    });
    held("  and by the whole report after it", [&] {
        web.release();
        if (scan == scanLinkTexts) // which would read all pages once more
            tool->click("StartStopTBXButton");
        tool->waitUntilIdle();
    });
}

} // namespace

int main(int argc, char **argv)
{
    const OwnHome home;
    platform::Application application(argc, argv);
    if (const QString problem = zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")); !problem.isEmpty())
        qWarning("%s", qPrintable(problem));
    // Writes out each line when it is complete, even into a pipe; this must come before the first
    // output.
    setvbuf(stdout, nullptr, _IOLBF, 0);
    core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb"));
    LinkEngines::offer();
    const auto database = JXSECmn::ToolDatabase("SEDATA");
    const LinkShop shop;
    measure("storing all days", [&] { fill(shop, argc > 1 ? atoi(argv[1]) : 50); });
    // The first argument is the number of days; any second one skips the tabs and goes straight to
    // the deletion.
    if (argc < 3) {
    measureTab(shop, scanLinkingPages, "Linking pages");
    measureTab(shop, scanLinkTexts, "Link text analysis");
    measureTab(shop, scanLinkingSites, "Linking sites overview");
    }
    RememberSite(12345, "https://small.test/");
    measure("deleting another project", [] { CollectGarbage(12345); });
    measure("  and, beside it, what nobody uses any more", [] {
        // The deletion leaves jobs in a queue, so this waits until none is left, running events
        // meanwhile.
        while (core::manager<core::IJobManager>("jobqueue")->Counts(JXSECmn::SharedTextsJobs()).total)
            QTest::qWait(50);
    });
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    // Linux gives the peak in kilobytes.
    std::printf("peak %ld MB\n", usage.ru_maxrss / 1024);
}
