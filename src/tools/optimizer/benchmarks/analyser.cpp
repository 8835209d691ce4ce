// The page analyser without the network: a whole advice run of three keywords against five competitors of 200 KB, the density of a
// page of 2.5 MB, and how soon a run on that page stops. The pages are those of Debian's package python3.11-doc.
//
//     analyser                        the figures
//     analyser KEYWORD PAGE …         the faults that it finds in these files or addresses, in pairs
#include "Gradecore/Advice.h"
#include "Gradecore/AdviceCompare.h"
#include "FakeEngines.h"
#include "measure.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include <QEventLoop>
#include <QTimer>

using namespace Gradecore;

static const QString Library = "/usr/share/doc/python3.11/html/";

// Fetches the page in this thread, as Run() is called directly and not through a queue, then
// measures it for the one keyword and prints those advices that are faults.
static void printFaults(const QString &keyword, const QString &file)
{
    struct : TJobThread
    {
        TPageSource page;
        void Execute() override { FetchPages(*this, {&page}); }
    } job;
    // The second member marks a local file: a name without "://" is read from disk, anything with
    // a scheme is fetched.
    job.page = {file, !file.contains("://")};
    job.Run();
    const TdmSeData rules({});
    const THTMLAnaliser html(job.page);
    std::printf("%s, \"%s\", titled \"%s\"%s\n", qPrintable(file), qPrintable(keyword), qPrintable(html.GetTitle()), qPrintable(job.page.ErrorDetail));
    // Of each message only the part before the first closing bold tag is printed: a bold "No
    // title" with an explanation behind it gives just "No title".
    for (const TAdvice &advice : Advise(rules, html.Analyse({keyword}, {TStopWords()}).value(0)))
        if (advice.IsFault)
            std::printf("    %s\n", qPrintable(advice.Message.Text.section("</b>", 0, 0).remove("<b>")));
}

int main(int argc, char **argv)
{
    const OwnHome home;
    platform::Application application(argc, argv);
    // A keyword at the end without its page is ignored: with three arguments only the first two
    // make a pair.
    for (int i = 1; i + 1 < argc; i += 2)
        printFaults(argv[i], argv[i + 1]);
    if (argc > 1)
        return 0;

    WebServer server;
    FakeEngines engines;
    FakeEngines::Results results;
    const QByteArray large = platform::readFile(Library + "contents.html");
    server.set("/contents", {.body = large});
    // The first name gets rank 0, which no run asks for, as it is the user's page in the first
    // measurement; the other five get the ranks 1 to 5 that job->Ranks lists. Each page is cut at
    // 200 << 10 = 204800 bytes.
    for (int rank = 0; const char *name : {"os", "stdtypes", "datetime", "multiprocessing", "ssl", "unittest"}) {
        server.set(QByteArray("/") + name, {.body = platform::readFile(Library + "library/" + name + ".html").left(200 << 10)});
        results[rank++] = server.url(QString("/") + name);
    }
    engines.otherwise = [&](int, const QString &) { return results; };

    QEventLoop loop;
    const auto advice = [&](const QString &page) {
        auto job = std::make_unique<TAdviceCompareThread>();
        job->PageUrl = server.url(page);
        job->KeywordList = {"file descriptor", "string", "time zone"};
        job->Engine = LoadEngineList().first();
        job->Engine.Code = FakeEngines::Alpha;
        job->Ranks = {1, 2, 3, 4, 5};
        job->ReportsFolder = qEnvironmentVariable("REPORTS", home.path()) + '/';
        job->OnDestroy = [&] { loop.quit(); };
        return job;
    };
    measure("Three keywords, six pages of 200 KB, with the report", [&] {
        const TRunningJob running(advice("/os"));
        loop.exec();
    });
    measure("Density of 2.5 MB, all areas and lengths", [&] {
        const TPageSource page{.URL = server.url("/contents"), .Source = QString::fromUtf8(large)};
        CountDensity(page, {1023, 15, 0.5}, TStopWords(TStopWords::ShippedFile()));
    });
    // OnAnalysing ends the loop after the delay, and only then does the timed reset() destroy the
    // run, so the figure is how long it takes to get rid of it at that moment.
    for (const int delay : {0, 100, 300}) {
        auto job = advice("/contents");
        job->OnAnalysing = [&] { QTimer::singleShot(delay, &loop, &QEventLoop::quit); };
        auto running = std::make_unique<TRunningJob>(std::move(job));
        loop.exec();
        measure(qPrintable(QString("Stop, %1 ms into the analysis of 2.5 MB").arg(delay)), [&] { running.reset(); });
    }
}
