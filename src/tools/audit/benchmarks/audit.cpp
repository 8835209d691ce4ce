// audit [PAGES]     audits a made-up site of 20,000 pages with 30 links each, which a second process serves
// audit URL [list]  audits a real one, without external links; with `list` a line for each broken link and anchor
// audit window …    does either in the audit's window, and goes through its lists and reports; needs a display
// It tells what each step takes, how long the main thread stood still meanwhile, and the memory.
#include "AuditWindow.h"
#include "WebServer.h"
#include "framework/contracts/Renderers.h"
#include "platform/system/Application.h"
#include "radovoz/reports/Reports.h"
#include "zqStSkins/uSkinManager.h"
#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QDir>
#include <QProcess>
#include <QTabWidget>
#include <QTemporaryDir>
#include <QTimer>
#include <ctime>
#include <sys/resource.h>

using namespace radovoz;

namespace {

WebAnswer madeUpPage(int number, int pages)
{
    const auto link = [](const QByteArray &address) { return "<li><a href=\"" + address + "\" class=item>Something to read</a>"; };
    const auto page = [](qint64 n) { return "/page?n=" + QByteArray::number(n); };
    QByteArray body = "<!doctype html><title>Page " + QByteArray::number(number) + "</title><link rel=stylesheet href=/style.css>";
    // Pages 0, 10, 20 and so on go without a description, so that the audit has something to
    // report.
    if (number % 10)
        body += "<meta name=description content='What this page is about, in a sentence of the usual length.'>";
    body += "<h1 id=start>Welcome</h1><img src=/logo.png alt=Logo width=90 height=30><img src='/photo.png?n=" + QByteArray::number(number % 500)
        + (number % 7 ? "' width=640 height=480>" : "'>");
    // The first eight links go to pages 0 to 7. The next eight form a tree that reaches every page
    // from page 0: page 3 links to 25 to 32. The last ten are scattered but the same in each run:
    // for page 1 and i = 16, 1,683,583 % 20,000 gives page 3583. LL keeps the product from
    // overflowing with large sites.
    for (int i = 0; i < 26; ++i) // a menu, the pages below it, and others
        body += link(page((i < 8 ? i : i < 16 ? number * 8 + i - 7 : number * 7919LL + i * 104729) % pages));
    // Pages 1, 101, 201 and so on link to an address under /gone/, and pages 2, 102, 202 to an
    // anchor that their neighbour does not have. With 20,000 pages that makes 200 of each; the
    // others link to the home page.
    body += link(number % 100 == 1 ? "/gone/" + QByteArray::number(number) : number % 100 == 2 ? page(number - 1) + "#none" : page(0));
    return {.lines = {"Content-Type: text/html"}, .body = body + "<p>" + QByteArray(6000, 'x')};
}

// Serves until its input ends.
int serve(int pages)
{
    WebServer server;
    const auto answer = [&server, pages](const WebRequest &request) {
        server.forgetRequests();
        // "/page?n=" has 8 characters, so "/page?n=123" gives 123. Of "/" nothing is left, which
        // converts to 0, the home page.
        return madeUpPage(request.path.mid(8).toInt(), pages);
    };
    server.serve("/", answer);
    server.serve("/page", answer);
    server.set("/style.css", {.lines = {"Content-Type: text/css"}, .body = "p { margin: 0 }"});
    for (const QByteArray path : {"/logo.png", "/photo.png"})
        server.set(path, {.lines = {"Content-Type: image/png"}, .body = QByteArray(800, ' ')});
    // The parent process waits for this line. Into a pipe, output is buffered in full, so without
    // the flush it would not arrive.
    std::printf("%s\n", qPrintable(server.url()));
    std::fflush(stdout);
    std::getchar();
    return 0;
}

// Runs steps on the main thread and measures each one. A timer ticks every 10 ms in the same
// thread, so a late tick shows how long the thread was blocked. In the audit without a window it
// also owns the site, which is null between closing and opening again; in the window's audit it
// stays null and only measure is used.
class Benchmark : public TSiteBehavior
{
public:
    explicit Benchmark(const QString &url) : m_url(url)
    {
        // As the window's timer does, but more often.
        m_timer.callOnTimeout([this] {
            m_longestStall = std::max(m_longestStall, m_sinceTick.restart());
            if (site)
                m_progress = site->TakeProgress();
        });
        m_timer.start(10);
    }

    // Tells the time until the site is idle again, and what else is waited for has come.
    void measure(const char *step, const std::function<void()> &begin, const std::function<bool()> &hasCome = [] { return true; })
    {
        QElapsedTimer time;
        time.start();
        // Started anew, or the time between two steps would count as a stall of this one.
        m_sinceTick.start();
        m_longestStall = 0;
        // This clock adds up the processor time of all threads, so it can exceed the time elapsed.
        const std::clock_t before = std::clock();
        begin();
        // Sleeps until an event comes. The 10 ms timer makes sure that one does, so hasCome is
        // asked again even when nothing else happens.
        while ((site && site->Activity() != TActivity::Idle) || !hasCome())
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
        QCoreApplication::processEvents(); // a window draws itself
        // Without a running exec(), processEvents leaves objects given to deleteLater alone.
        // Deleting them here counts their cost in this step.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        rusage usage;
        getrusage(RUSAGE_SELF, &usage);
        // The stretch since the last tick counts too, as a blocked thread may not have ticked
        // again yet. The memory is the peak of the process so far, which Linux gives in KB, so it
        // never falls from step to step.
        std::fprintf(stderr, "%-28s %6.2f s, of processors %6.2f s   main thread still for %5.2f s   %4ld MB at most\n", step,
                     double(time.elapsed()) / 1000, double(std::clock() - before) / CLOCKS_PER_SEC,
                     double(std::max(m_longestStall, m_sinceTick.elapsed())) / 1000, usage.ru_maxrss / 1024);
    }
    void open()
    {
        // The project number stays 1, so opening again after a reset finds what was saved, and
        // ReportFolderOf(1) fits.
        site = std::make_unique<TSite>(*this, TPropertyContainer{1, m_url});
        site->Open();
    }
    void scanUntil(int checked)
    {
        // Cleared, so that the progress of an earlier scan does not end the loop at once. On
        // return the scan is normally still running, for the caller to stop.
        m_progress = {};
        site->StartScan(TScanMode::New);
        while (site->Activity() != TActivity::Idle && m_progress.checkedNow < checked)
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    }
    void report(const std::function<void(TBaseThread &)> &work)
    {
        site->Run(TActivity::Reporting, work, [this](bool succeeded) { failed |= !succeeded; });
    }
    void change(const std::function<void(TAuditOptions &)> &edit) const
    {
        // Edits a copy, saves it, and only then tells the site that its options have changed.
        TAuditOptions options = *site->Config().Options();
        edit(options);
        site->Config().SaveSiteAndFtpOptions(options, options);
        site->OptionsChanged();
    }

    std::unique_ptr<TSite> site;
    bool failed = false;

private:
    void ShowMessage(const core::LogText &text, int) override { std::fprintf(stderr, "%s\n", qPrintable(text.html)); }
    void ScanEnded(const TScanOutcome &outcome) override { failed |= outcome.failed || outcome.unreachable; }

    const QString m_url;
    QTimer m_timer;
    QElapsedTimer m_sinceTick;
    qint64 m_longestStall = 0;
    TScanProgress m_progress;
};

void describe(const TSite &site, bool listed)
{
    const IRadovozStorage &storage = site.Storage();
    qsizetype links = 0;
    storage.ForEachPage([&](const TPage &page) { links += storage.GetOutLinks(page.ID).size(); });
    const TAuditCounts counts = site.Counts();
    // -1 is printed when the number of broken anchors has no value.
    std::fprintf(stderr, "%d pages, %d objects, %lld links; broken: %d internal links, %d anchors\n", counts.pages, counts.objects, qlonglong(links),
                 counts.brokenInternal, counts.brokenAnchors.value_or(-1));
    // The list goes to stdout and the measurements to stderr, so the two can be redirected apart.
    for (const TPage &page : storage.Pages(listed ? storage.GetBrokenPages() : QList<int>()))
        std::printf("%s %s\n", page.QP & qpBrokenAnchor ? "anchor" : "link", qPrintable(page.URL));
}

int audit(const QString &url, bool listed)
{
    Benchmark run(url);
    run.measure("opening a new project", [&] { run.open(); });
    run.change([](TAuditOptions &options) { options.ScanCheckExt = false; });
    run.measure("audit, with saving", [&] { run.site->StartScan(TScanMode::New); });
    describe(*run.site, listed);
    // Kept for the end: the second audit is stopped halfway and closed without saving, so opening
    // again must show this number once more.
    const int checked = run.site->Counts().checked;
    run.measure("counts and problem totals", [&] { run.site->Counts(), GetProblemTotals(run.site->Storage()); });
    run.measure("all reports", [&] { run.report([&](TBaseThread &thread) { run.failed |= !BuildReports(*run.site, thread); }); });
    const QFileInfoList reports = QDir(ReportFolderOf(1)).entryInfoList(QDir::Files);
    std::fprintf(stderr, "they take %lld KB, in each audit that is kept\n",
                 std::accumulate(reports.begin(), reports.end(), 0LL, [](qint64 sum, const QFileInfo &file) { return sum + file.size(); }) / 1024);
    run.measure("judging anew", [&] { run.change([](TAuditOptions &options) { options.ScanCheckDesc = false; }); });
    run.measure("closing", [&] { run.site.reset(); });
    run.measure("opening again", [&] { run.open(); });
    run.scanUntil(checked / 2);
    run.measure("pausing a second audit", [&] { run.site->Stop(); });
    run.measure("closing without saving", [&] { run.site.reset(); });
    run.measure("opening again", [&] { run.open(); });
    core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb"));
    for (const QString name : {"ErrorsAndWarnings", "MissingSizes", "PageSizes"}) { // the longest ones
        run.measure(qPrintable(name + " as HTML"), [&] {
            run.report([name](TBaseThread &) {
                const auto page = OpenReport(ReportFolderOf(1) + u'/' + name + ".xml")->Renderer<jxReport::IreportRendererHTML>();
                page->SetInMemory(true);
                page->Render();
            });
        });
    }
    // Becomes the exit code: 1 after a failure, or when the count is not that of the first audit.
    return run.failed || run.site->Counts().checked != checked;
}

int auditInWindow(const QString &url)
{
    Benchmark run(url);
    AuditWindow audit(1, url);
    // The window has a site of its own, so measure can't see its activity and isIdle is asked
    // instead.
    const auto step = [&](const char *name, const std::function<void()> &begin) { run.measure(name, begin, [&] { return audit.isIdle(); }); };
    const auto press = [&](const char *name, const char *button) { step(name, [&] { audit.click(button); }); };
    step("opening a new project", [&] { audit.open(); });
    // It follows the opening by itself, sooner than a hand can press a button.
    run.measure("the web engine's start", [] {}, [until = QDeadlineTimer(500)] { return until.hasExpired(); });
    press("audit, with saving", "tbbRun");
    press("list of pages", "tbbLFPages");
    press("list of all addresses", "tbbLFAll");
    step("sorting it", [&] { audit.tree("LeftTree").Sort(0, zqStSkinTree::stDesc); });
    step("selecting all", [&] { audit.tree("LeftTree").selectAll(); });
    press("children of all", "bxChildren");
    step("sorting by description", [&] { audit.tree("ChildTree").Sort(2); });
    press("filtering them", "tbbFilterPages");
    press("parents", "bxParents");
    step("those of the logo or home page", [&] {
        zqStSkinTree::TTree &all = audit.tree("LeftTree");
        all.SetNodeFocused(all.Root()->shown().back());
        all.keyboardSearch(QStringLiteral("/logo"));
    });
    run.measure("the first preview", [&] { audit.click("bxPreview"); }, [&] { return audit.window->findChild<QWidget *>("WebBrowser"); });
    step("all reports", [&] { audit.get<QTabWidget>("TopPageControl").setCurrentIndex(1); });
    zqStSkinTree::TTree &reports = audit.tree("TreeReport");
    // The condition does the work here. Each time it is asked and the gauge is hidden, it presses
    // Down to show the next report, and it is met when no row lies below the current one.
    run.measure("showing each of them", [] {}, [&] {
        if (!audit.get<QWidget>("pnGauge").isHidden())
            return false;
        QTest::keyClick(&reports, Qt::Key_Down);
        return !reports.indexBelow(reports.currentIndex()).isValid();
    });
    const auto close = [&] { run.measure("closing", [&] { audit.close(); }, [&] { return !audit.window || !audit.window->isVisible(); }); };
    close();
    step("opening again", [&] { audit.open(); });
    // Has to be read before the window closes again. The list is expected to show by itself if the
    // results were saved.
    const bool hasResults = audit.tree("LeftTree").isVisible();
    close();
    return !hasResults;
}

} // namespace

int main(int argc, char **argv)
{
    // The serving process turns off here, before it would make a home folder or an Application.
    if (argc == 3 && !qstrcmp(argv[1], "serve"))
        return serve(QByteArray(argv[2]).toInt());
    // Declared before the application and so destroyed after it: the folder is deleted only once
    // nothing of the application is left to use it.
    const QTemporaryDir home;
    qputenv("SORVANE_HOME", home.path().toUtf8());
    const bool inWindow = argc > 1 && !qstrcmp(argv[1], "window");
    const platform::Application application(argc, argv, inWindow ? platform::Application::Windows : platform::Application::Console);
    // Drops the program's name and, if given, the word window, so that the address or number of
    // pages comes first in both modes.
    const QStringList arguments = QCoreApplication::arguments().sliced(1 + inWindow);
    const auto measure = [&](const QString &url) { return inWindow ? auditInWindow(url) : audit(url, arguments.contains(u"list")); };
    if (inWindow)
        (void)zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin"));
    if (arguments.value(0).startsWith(u"http"))
        return measure(arguments[0]);

    // The same program serves the site in a process of its own, which keeps its processor time and
    // memory out of the figures.
    QProcess server;
    server.start(QCoreApplication::applicationFilePath(), {"serve", arguments.value(0, "20000")});
    if (!server.waitForReadyRead())
        return 2;
    const int result = measure(QString::fromLatin1(server.readLine().trimmed()));
    // Ends the input that the server's getchar waits on, so that it returns and the process can
    // finish.
    server.closeWriteChannel();
    server.waitForFinished();
    return result;
}
