// crawl URL [memory|sql] [list]
// Crawls a site as its tools do: the real engine, job queue, load manager and page store. With `list` a line for each page:
// HTTP status, depth, address.
#include "Crawlcfg/uConfObjIntf.h"
#include "Crawldbstore/uDBStorage.h"
#include "Crawlvstore/uVStorage.h"
#include "platform/system/Application.h"
#include "platform/threads/Sync.h"
#include "scanner/uScanner.h"
#include <QCoreApplication>
#include <chrono>
#include <sys/resource.h>

using namespace Crawlopsintf;

namespace {

struct EndHandler : scanner::TBaseScannerHandler
{
    // Belongs to the handler, which crawl() also holds through a shared pointer, so it outlives
    // the wait.
    platform::Event ended{platform::Event::Manual};
    // The store is saved along the way, so the measured time includes what saving costs, above all
    // with the SQL store.
    void OnControlJobTimeCount(IScanner &scanner, TBaseThread &) override { scanner.GetStorage()->SaveData(); }
    void OnControlJobAfterRun(IScanner &scanner, TBaseThread &) override
    {
        // Saved before the event is set: the time that crawl() takes ends with a complete store,
        // not in the middle of the last save.
        scanner.GetStorage()->SaveData();
        ended.set();
    }
};

void list(const IPageStorage &store)
{
    for (const int id : store.GetAllPageIDs()) {
        // Dereferenced without a test, as the id has just come from the same store and the crawl
        // is over by then.
        const TPage page = *store.Page(id);
        std::printf("%d %d %s\n", page.RespCode, page.Deep, qPrintable(page.URL));
    }
}

int crawl(const QString &url, bool sql, bool listed)
{
    const auto scanner = scanner::CreateScanner(Crawlcfg::ConfigManager()->GetRoot());
    const auto store = sql ? Crawldbstore::CreateDBPageStorage(QStringLiteral("benchmark"), 1, scanner) : Crawlvstore::CreateVPageStorage(scanner);
    // Address, store and job number have to be set before Start().
    scanner->GetOptions()->SetValue(QStringLiteral("InitialURL"), url);
    scanner->GetOptions()->SetValue(QStringLiteral("Storage"), toVariant(store));
    scanner->SetJobID(1);
    const auto end = std::make_shared<EndHandler>();
    scanner->RegisterHandler(QStringLiteral("End"), end);
    // Registering only makes the handler known under its name; this turns it on.
    scanner->SwitchHandler(QStringLiteral("End"), true);
    scanner->GetSiteURL(); // reads the user's settings, as the suite has before anybody can crawl
    // Taken after the settings are read, so that only the crawl is timed.
    const auto start = std::chrono::steady_clock::now();
    scanner->Start();
    platform::waitFor(end->ended);
    const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    rusage usage;
    // Read before the list and the count of links, whose memory would otherwise raise the peak.
    getrusage(RUSAGE_SELF, &usage);

    if (listed)
        list(*store);
    qsizetype links = 0;
    for (const int id : store->GetAllPageIDs())
        links += store->GetRecord(id)->GetOutLinkIDs().size();
    const int pages = store->GetCheckedPageCount();
    // Goes to stderr, so that the list on stdout can be piped alone. Linux counts ru_maxrss in
    // kilobytes: 204800 is printed as 200 MB.
    std::fprintf(stderr, "%d pages, %lld links, %.2f seconds (%.0f pages a second), %ld MB\n", pages, static_cast<long long>(links), seconds,
        pages / seconds, usage.ru_maxrss / 1024);
    scanner->ReleaseStorage();
    return 0;
}

} // namespace

int main(int argc, char **argv)
{
    // Must exist before QCoreApplication::arguments() is called.
    const platform::Application application(argc, argv, platform::Application::Console);
    const QStringList arguments = QCoreApplication::arguments().sliced(1);
    if (arguments.isEmpty()) {
        std::fprintf(stderr, "crawl URL [memory|sql] [list]\n");
        return 2;
    }
    // The words after the address may come in either order. "memory" is never looked for: without
    // "sql" the store is in memory.
    return crawl(arguments.first(), arguments.contains(QStringLiteral("sql")), arguments.contains(QStringLiteral("list")));
}
