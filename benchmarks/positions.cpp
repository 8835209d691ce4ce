// The position checker with a large project: 1,000 keywords on 5 engines, scanned on 365 days.
#include "FakeEngines.h"
#include "Posicore/AdvancedHistory.h"
#include "Posicore/CsvExport.h"
#include "Posicore/RankTables.h"
#include "Posicore/Scan.h"
#include "platform/system/Application.h"
#include "zqStSkinTree/TreeCtrl.h"
#include <QApplication>
#include <QElapsedTimer>
#include <QTemporaryDir>
#include <QTimer>
#include <cstdio>
#include <sys/resource.h>

using namespace Posicore;
using namespace std::chrono_literals;

namespace {

// Fills a project with made-up positions in a temporary folder, then times its reports, the
// history, a scan against fake engines and the CSV export. These steps open their own stores on
// the same site, so they depend on fill having run first. positionOf supplies both the stored days
// and the answers of the fake engines, with day 0 kept for the scan. timeOf measures a piece of
// work and print writes its line.
constexpr int keywordCount = 1000, dayCount = 365;
// The closing slash matters: measureScan chops it off before it adds pageOf, which begins with
// one.
const QString site = QStringLiteral("https://www.shop.test/");

// The seconds are the caller's, but processor time covers everything the process used since the
// previous print, in all threads, and the first line counts from the start of the program. The
// line for the longest update therefore shows next to none: the scan's line has already taken it.
// Peak memory is for the whole run and can't fall from line to line.
void print(const char *what, double seconds)
{
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    static std::clock_t before = 0;
    const std::clock_t now = std::clock();
    const double used = double(now - std::exchange(before, now)) / CLOCKS_PER_SEC;
    std::printf("%-44s %8.3f s   %6.2f s of processors   peak %4ld MB\n", what, seconds, used, usage.ru_maxrss / 1024);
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
    // The remainder is 0 to 39: 0 to 29 become positions 1 to 30, and the other ten become 0. The
    // seed is fixed, so the same three numbers give the same position again.
    const int place = int(qHashMulti(0, engine, keyword, day) % 40);
    return place < 30 ? place + 1 : 0;
}

QString pageOf(int keyword)
{
    return QString("/teas/a-page-about-sort-%1.html").arg(keyword);
}

void fill(const TProjectStore &store)
{
    store.ProfileChange([](TProfileDocument &document) {
        TNamedProfile profile{.Name = "All"};
        for (int engine = 0; engine < FakeEngines::Count; ++engine)
            profile.Engines += FakeEngines::Alpha + engine;
        // measureScan reads the number back out of the phrase, so it must remain the second word.
        for (int keyword = 1; keyword <= keywordCount; ++keyword)
            profile.Keywords += document.PutKeyword({keyword, QString("tea %1").arg(keyword)});
        document.PutProfile(repMySite, profile);
    });
    // Read after the profile is stored, since its engines and keywords drive the loops below.
    const TSelection selection = store.Select(repMySite);
    // Day 1 is yesterday and day 365 the oldest; today gets no results here.
    for (int day = 1; day <= dayCount; ++day) {
        QList<TQueryResult> results;
        for (const TEngine &engine : selection.Engines) {
            for (const TPhrase &keyword : selection.Keywords) {
                results.append({engine.Id, keyword.Id, 1'000'000 + keyword.Id});
                // For position 12 this stores 14, then 2, because (12 + 9) / 10 rounds up in tens.
                // Position 0 adds no hit, but the query itself is still stored.
                if (const int at = positionOf(engine.Id, keyword.Id, day))
                    results.last().Hits.append({0, at + 2, (at + 9) / 10, 0, {at, 2}, pageOf(keyword.Id)});
            }
        }
        store.StoreResults(repMySite, QDate::currentDate().addDays(-day), results);
    }
}

// As the page does it: the table is made, sorted and drawn.
double timeOfView(zqStSkinTree::TTree &tree, TRankTable &shown, const TRankData &data, TRankView view, int filter = TRankFilter::AllResults)
{
    return timeOf([&] {
        // Filter constants are negative: -1 becomes index 0, -3 index 2. The result goes into the
        // caller's variable, so the table bound to the tree outlives this call.
        shown = BuildRankTable(data, view, DefaultFilters()[-filter - 1]);
        shown.Table->Bind(&tree);
        // Renders the widget at once, which brings the drawing into the measured time.
        tree.grab();
    });
}

void measureViews(const TRankData &data)
{
    zqStSkinTree::TTree tree;
    tree.resize(1280, 720);
    tree.show();
    TRankTable shown;
    for (const TRankView view : RankViews(repMySite))
        print(qPrintable("view " + RankViewId(view).mid(1)), timeOfView(tree, shown, data, view));
    print("view by_se, filter \"Changed\"", timeOfView(tree, shown, data, rvBySe, TRankFilter::OnlyChanged));
}

void measureReports()
{
    // Optional, so that it can be constructed inside the timed work and still be used after it.
    std::optional<TRankData> data;
    print("open: profile, days, last and previous scan", timeOf([&] {
        const TProjectStore store(site);
        data.emplace(store, store.Select(repMySite));
        data->Load({});
    }));
    measureViews(*data);
    int found = 0;
    print("all 14 filters with their summaries", timeOf([&] {
        // A row that passes several filters is counted once for each of them in found.
        for (const TRankFilter &filter : DefaultFilters())
            found += Summarize(data->All(), filter).Found;
    }));
    print("best ever", timeOf([&] { data->Load({JXSECmn::rcBest}); }));
    qsizetype scans = 0;
    print("history of all queries", timeOf([&] { scans = LoadHistory(data->Store(), data->Selection()).Scans.size(); }));
    std::printf("  %lld stored queries, %d rows found by the filters\n", qint64(scans), found);
}

void measureAdvancedHistory()
{
    const TProjectStore store(site);
    const TSelection selection = store.Select(repMySite);
    TRankHistory history;
    THistoryOptions options{.Period = 0};
    // Builds table and tree anew on each call and reads options by reference, so changing Grouping
    // is enough to draw another arrangement.
    const auto show = [&] {
        const THistoryTable table(history, options);
        zqStSkinTree::TTree tree;
        FillHistoryTree(tree, table, false);
        tree.resize(1200, 700);
        tree.grab();
    };
    print("advanced history: all days read and drawn", timeOf([&] {
        history = LoadHistory(store, selection);
        options.Offer(selection, history);
        show();
    }));
    options.Grouping = THistoryOptions::ByPageKeyword;
    // Uses the history read above, so this times grouping and drawing without the reading.
    print("advanced history: by page", timeOf(show));
}

void measureScan()
{
    // Declared before the store and the scanner, so it is destroyed after them.
    FakeEngines engines;
    engines.otherwise = [](int engine, const QString &phrase) {
        // "tea 12" gives 12: section counts from 0.
        const int keyword = phrase.section(' ', 1).toInt();
        return FakeEngines::Results{{positionOf(engine, keyword, 0), site.chopped(1) + pageOf(keyword)}};
    };
    const TProjectStore store(site);
    TScaner scan(store, store.Select(repMySite));
    TRankData data(store, scan.Selection());
    data.Load({}, {}, scan.Day());
    double longest = 0;
    print("scan of all queries, up to three pages each", timeOf([&] {
        scan.Start();
        // While Wait returns false, the report is brought up to date between waits of up to 500
        // ms, and the slowest update is kept.
        while (!scan.Wait(500ms))
            longest = std::max(longest, timeOf([&] { data.Follow(scan); }));
    }));
    print("longest update of its report", longest);
    int pages = 0;
    for (const TEngine &engine : scan.Selection().Engines)
        pages += engines.requests(engine.Id);
    std::printf("  %d pages, %lld queries stored, %lld failed\n", pages, qint64(store.Day(repMySite, scan.Day()).Queries.size()),
                qint64(scan.Errors().size()));
}

void measureExport()
{
    const TProjectStore store(site);
    TExportData data;
    print("CSV export: reading all days", timeOf([&] { data = LoadExportData(store, store.Select(repMySite)); }));
    // Must be queued before the window opens, because the next call doesn't return until the
    // window is closed. The timer fires inside that window's event loop, when there is an active
    // modal widget to close.
    QTimer::singleShot(0, [] { QApplication::activeModalWidget()->close(); });
    print("CSV export: its window with all of them", timeOf([&] { ShowAdvCsvExport(nullptr, data, "Benchmark"); }));
}

} // namespace

int main(int argc, char **argv)
{
    // Declared first, so the folder is removed only after application is gone.
    const QTemporaryDir home;
    qputenv("SORVANE_HOME", home.path().toUtf8());
    // Qt chooses its platform plugin when the application is constructed, so this must be set
    // before it.
    qputenv("QT_QPA_PLATFORM", "offscreen");
    platform::Application application(argc, argv);
    FakeEngines::offer();
    print("storing all days, one by one", timeOf([] { fill(TProjectStore(site)); }));
    measureReports();
    measureAdvancedHistory();
    measureScan();
    measureExport();
}
