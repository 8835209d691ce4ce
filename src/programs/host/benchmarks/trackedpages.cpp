// How long 10,000 pages of 20 KB take to be scanned, to get the tracking code, and to be merged with the online service's list.
#include "Trackpages/PageWork.h"
#include "core/Coreinst.h"
#include "measure.h"
#include "online/Edition.h"
#include "online/Tracking.h"
#include "platform/system/Application.h"
#include "zqSelector/ShellSelect.h"
#include "zqVaxoKrnl/online/TrackingData.h"
#include <QDir>
#include <QTemporaryDir>

using namespace Trackpages;
using namespace zqVaxoKrnl;

// Joins the reply's lines and has them split again, so that the benchmark hands over an answer
// parsed from text.
static Sessionxml::TAnswer answerOf(const OnlineReply &reply)
{
    return Sessionxml::TAnswer::SplitLines(QString::fromUtf8(reply.lines.join('\n')));
}

int main(int argc, char **argv)
{
    const OwnHome home;
    const QTemporaryDir copy;
    platform::Application application(argc, argv);
    const Edition edition(OnlineService().edition());
    OpenProjects();
    OnlineTracking service;
    OnlineReply delivered;
    service.addScripts(delivered);
    // The scripts must be stored before ReadScripts(), whose result the scan and the insertion
    // use.
    StoreScripts(answerOf(delivered), false);
    const TScripts scripts = ReadScripts();

    constexpr int count = 10'000, site = 101;
    // One paragraph line has 45 bytes, so 450 of them make the 20 KB of a page.
    const QByteArray text = "<html><head><script>var a = 1;</script></head><body>\n" + QByteArray("<p>Green <a href='/'>tea</a> from Japan.</p>\n").repeated(450) + "</body></html>\n";
    for (int i = 0; i < count; ++i) {
        // A hundred pages share a folder: page 1234 is 12/tea-1234.html. For the other 99 mkdir
        // fails, as the folder is there already, and that is ignored.
        QDir(copy.path()).mkdir(QString::number(i / 100));
        if (QFile page(copy.filePath(QString("%1/tea-%2.html").arg(i / 100).arg(i))); page.open(QIODevice::WriteOnly))
            page.write(text);
    }
    TPageList pages(ProjectsDatabase(), site);
    // Called twice: first with an empty page list, at the end with every page known and carrying
    // its code.
    const auto scanAndMerge = [&] {
        const auto scanner = core::manager<zqSelector::IShellFactory>("zqSelector")->CreateScanner();
        const auto folder = scanner->GetSelections()->AddRow();
        folder->SetValue("value", copy.path());
        folder->SetValue("checked", true);
        TScan scan;
        measure("found and analysed", [&] {
            QStringList paths;
            scanner->Scan({.found = [&](const zqSelector::ShellItem &file) { paths += file.path; }});
            scan = AnalyseFiles(copy.path(), paths, site, scripts);
        });
        measure("merged into the page list, and saved", [&] { pages.MergeScan(scan, copy.path()), pages.SavePages(); });
    };
    scanAndMerge();
    TPageIDStorage ids("Benchmark");
    // Exactly one id for each page, so the work needn't ask for more.
    ids.AddRange(1, count);
    measure("code inserted, each page safely on the disk", [&] {
        TPageWork work(pages, ids, scripts, {.homeFolder = copy.path(), .scriptUrl = "/sorvane.js"});
        for (TPage &page : pages.rows)
            work.InsertPageCode(page);
        pages.SavePages();
    });

    // Puts the pages straight into the imitated service under the ids they have here, spread over
    // groups 0 to 19. MarkSent() then makes the local list agree, as if they had been sent.
    for (const TPage &page : pages.rows)
        service.sites[site].data["pages"][page.id] = OnlineTracking::scrambled(page.file) + QString(",%1,0,0").arg(page.id % 20);
    pages.MarkSent();
    OnlineReply list;
    online_tracking::deliver(service, "pages", {.command = "pages", .fields = {{"ids", "u101:all"}}, .blocks = {}, .web = {}}, list);
    // The same answer both times; only the state of the local tables differs.
    for (const char *what : {"the service's list read and merged, all new", "the service's list read and merged, all known"})
        measure(what, [&] { MergeTrackingData(TrackingTables[0], answerOf(list)); });
    measure("page list loaded", [&] { pages.Load(); });
    scanAndMerge();
    // The exit code is 0 only if each page is in step with the service and the second scan has
    // added none twice.
    return std::ranges::count(pages.rows, InStep, &TPage::saved) == count && pages.rows.size() == count ? 0 : 1;
}
