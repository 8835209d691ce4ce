// The position checker's window with a large project: 1,000 keywords on 5 engines, scanned on 365 days, and a new keyword.
#include "FakeEngines.h"
#include "Posicore/ProjectStore.h"
#include "../tests/ToolWindow.h"
#include "core/Coreinst.h"
#include "measure.h"
#include "platform/system/Application.h"
#include "zqStSkinCtrls/Blocks.h"
#include <QElapsedTimer>
#include <QTimer>
#include <cstdio>
#include <sys/resource.h>

using namespace Posicore;
using namespace std::chrono_literals;
using zqStSkinCtrls::ViewSwitch;

namespace {

constexpr int keywordCount = 1000, dayCount = 365;
const QString site = QStringLiteral("https://www.shop.test/");

// The processor time is what the process used since the previous call, so it also includes work
// between two measurements, and with several threads it can exceed the elapsed seconds. The peak
// memory is that of the whole run so far and never falls.
void print(const QString &what, double seconds)
{
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    static std::clock_t before = 0;
    const std::clock_t now = std::clock();
    const double used = double(now - std::exchange(before, now)) / CLOCKS_PER_SEC;
    std::printf("%-44s %8.3f s   %6.2f s of processors   peak %4ld MB\n", qPrintable(what), seconds, used, usage.ru_maxrss / 1024);
    std::fflush(stdout);
}

double timeOf(const std::function<void()> &work)
{
    QElapsedTimer timer;
    timer.start();
    work();
    return double(timer.nsecsElapsed()) / 1e9;
}

// From 1 to 30; for a quarter 0: not found.
int positionOf(int engine, int keyword, int day)
{
    // The fixed seed 0 gives repeated runs the same positions. Of the 40 remainders, 0 to 29
    // become 1 to 30, and 30 to 39 become 0.
    const int place = int(qHashMulti(0, engine, keyword, day) % 40);
    return place < 30 ? place + 1 : 0;
}

QString pageOf(int keyword)
{
    return QString("/teas/a-page-about-sort-%1.html").arg(keyword);
}

// Sets up one keyword more than it stores results for, so keyword 1,001 has no history. The scans
// go from yesterday back to 365 days ago; today stays free for measureScan().
void fill(const TProjectStore &store)
{
    store.ProfileChange([](TProfileDocument &document) {
        TNamedProfile profile{.Name = "All"};
        for (int engine = 0; engine < FakeEngines::Count; ++engine)
            profile.Engines += FakeEngines::Alpha + engine;
        for (int keyword = 1; keyword <= keywordCount + 1; ++keyword)
            profile.Keywords += document.PutKeyword({keyword, QString("tea %1").arg(keyword)});
        document.PutProfile(repMySite, profile);
    });
    const TSelection selection = store.Select(repMySite);
    for (int day = 1; day <= dayCount; ++day) {
        QList<TQueryResult> results;
        for (const TEngine &engine : selection.Engines) {
            for (const TPhrase &keyword : selection.Keywords.first(keywordCount)) {
                results.append({engine.Id, keyword.Id, 1'000'000 + keyword.Id});
                // A 0 leaves the query without a hit, which stands for not found. (at + 9) / 10
                // rounds up to pages of ten: 10 gives 1 and 11 gives 2.
                if (const int at = positionOf(engine.Id, keyword.Id, day))
                    results.last().Hits.append({0, at + 2, (at + 9) / 10, 0, {at, 2}, pageOf(keyword.Id)});
            }
        }
        store.StoreResults(repMySite, QDate::currentDate().addDays(-day), results);
    }
}

// The time until the window is idle again and drawn.
double timeIn(const ToolWindow &tool, const std::function<void()> &act)
{
    // The first processEvents() delivers what the action has queued, which may be what starts the
    // work; without it the loop could find the window idle too early. The loop then sleeps between
    // events rather than spinning, and grab() brings the drawing into the measured time.
    return timeOf([&] {
        act();
        QCoreApplication::processEvents();
        QEventLoop loop;
        while (tool.window->IsBusy() || tool.page().IsBuilding())
            loop.processEvents(QEventLoop::WaitForMoreEvents);
        tool.window->grab();
    });
}

void measurePage(const ToolWindow &tool)
{
    const auto &views = tool.control<ViewSwitch>("Tab");
    // View 2 comes last and stays open, so the filters and buttons below are timed in it.
    for (const int view : {1, 3, 4, 0, 2})
        print("view " + views.button(view)->text(), timeIn(tool, [&] { views.button(view)->click(); }));
    QMenu *filters = tool.control<QPushButton>("btnFilter").menu();
    for (const QString filter : {"Changed", "In top-10", "All results"})
        print("filter " + filter, timeIn(tool, [&] { ToolWindow::entry(filters, filter)->trigger(); }));
    print("best ever", timeIn(tool, [&] { tool.click("btnBest"); }));
    print("previous scan", timeIn(tool, [&] { tool.click("btnComp"); }));
}

// Times the way from the action to its dialog, then acts in that.
void measureDialog(const ToolWindow &tool, const char *action, const QString &title, const std::function<void(QDialog &)> &measure)
{
    QElapsedTimer time;
    // Registered before the action is triggered, because the handler runs while trigger() is still
    // waiting for the dialog. The clock starts after registering, and grab() comes before the
    // reading so that drawing counts.
    inDialog(title, [&](QDialog &dialog) {
        dialog.grab();
        print(title, double(time.elapsed()) / 1000);
        measure(dialog);
        dialog.reject();
    });
    time.start();
    tool.control<QAction>(action).trigger();
}

void measureDialogs(const ToolWindow &tool)
{
    const auto timeOfClick = [](QDialog &dialog, QAbstractButton &button) { return timeOf([&] { button.click(), dialog.grab(); }); };
    measureDialog(tool, "aHistoryExt", "Advanced position history", [&](QDialog &dialog) {
        QMenu *periods = control<QMenu>(dialog, "mnOptions").actions().first()->menu();
        // Chosen first so that the views below are timed with all days.
        print("  all days", timeOf([&] { ToolWindow::entry(periods, "All")->trigger(), dialog.grab(); }));
        for (const int view : {1, 2, 3, 0}) {
            QAbstractButton &button = *control<ViewSwitch>(dialog, "Tab").button(view);
            print("  " + button.text(), timeOfClick(dialog, button));
        }
    });
    measureDialog(tool, "aExportCsv", "Comprehensive rankings report", [&](QDialog &dialog) {
        print("  without empty rows", timeOfClick(dialog, control<QAbstractButton>(dialog, "chEmpty")));
        print("  sorted by keyword", timeOf([&] { control<zqStSkinTree::TTree>(dialog, "Report").Sort(1), dialog.grab(); }));
    });
}

void measureScan(const ToolWindow &tool)
{
    FakeEngines engines;
    engines.otherwise = [](int engine, const QString &phrase) {
        // Undoes the phrase built in fill(): "tea 7" gives 7. Day 0 isn't among the stored days,
        // so today gets positions of its own.
        const int keyword = phrase.section(' ', 1).toInt();
        return FakeEngines::Results{{positionOf(engine, keyword, 0), site.chopped(1) + pageOf(keyword)}};
    };
    QElapsedTimer sinceTick;
    qint64 longest = 0;
    QTimer tick;
    // The timer needs the window's event loop. While that is blocked no tick arrives, so the
    // longest gap between ticks shows how long the window couldn't react: about 5 ms when free,
    // some 200 after a block of 200 ms.
    QObject::connect(&tick, &QTimer::timeout, [&] { longest = std::max(longest, sinceTick.restart()); });
    tick.start(5ms);
    sinceTick.start();
    print("scan of all queries, up to three pages each", timeIn(tool, [&] { tool.click("StartStopTBXButton"); }));
    print("  the window stood still for at most", double(longest) / 1000);
    int pages = 0;
    for (int engine = 0; engine < FakeEngines::Count; ++engine)
        pages += engines.requests(FakeEngines::Alpha + engine);
    // Five engines and 1,001 keywords make 5,005 queries if the scan covers them all.
    std::printf("  %d pages, %lld queries stored\n", pages, qint64(TProjectStore(site).Day(repMySite, QDate::currentDate()).Queries.size()));
}

} // namespace

int main(int argc, char **argv)
{
    const OwnHome home;
    platform::Application application(argc, argv);
    core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb"));
    FakeEngines::offer();
    print("storing all days, one by one", timeOf([] { fill(TProjectStore(site)); }));
    // Optional, so that the window can be made inside the timed lambda and still live until the
    // end.
    std::optional<ToolWindow> tool;
    const double making = timeOf([&] { tool.emplace(site, ToolWindow::Pages(), 0, ToolWindow::AtOnce); });
    print("opening the page", making + timeOf([&] { ToolWindow::waitFor([&] { return tool->window->GetMainReportData().Summary.Found > 0; }); }));
    measurePage(*tool);
    measureDialogs(*tool);
    // The scan comes last, since it adds a day to the project that the other measurements would
    // otherwise include.
    measureScan(*tool);
}
