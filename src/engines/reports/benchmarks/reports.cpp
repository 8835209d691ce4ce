// A report of 10,000 rows and 6 columns in each of its forms, and how long cancelling takes: `reports [rows]`, or
// `reports 100 folder` to keep the files.
#include "core/Coreinst.h"
#include "jxReport/Processor.h"
#include "framework/contracts/Renderers.h"
#include "jxFactory/Data.h"
#include "platform/system/Application.h"
#include <QDir>
#include <QElapsedTimer>
#include <QTemporaryDir>
#include <cstdio>
#include <sys/resource.h>
#include <thread>

using namespace jxReport;

namespace {

// Mixes texts, numbers and dates, so that the renderers have different kinds of values to write.
Ref<IjxReport> newReport(int rows)
{
    const auto report = core::manager<IreportManager>("jxReport")->CreateReport("tree");
    const auto table = report->GetData()->Table("tree");
    for (int i = 0; i < rows; ++i) {
        const auto row = table->AddRow();
        row->SetValue("Page", QString("http://www.example.com/catalogue/page%1.html").arg(i));
        // The "&" has to be escaped in the HTML forms.
        row->SetValue("Title", QString("Page number %1 & its title").arg(i));
        row->SetValue("Visits", i * 37 % 10007);
        row->SetValue("Share", i * 0.37);
        row->SetValue("Seen", QDate(2026, 1, 1).addDays(i % 365).toString("yyyy-MM-dd"));
        // Rows 0, 7, 14 and so on are "Not found".
        row->SetValue("State", i % 7 ? "OK" : "Not found");
    }
    return report;
}

// The caller builds the report beforehand, so only making the renderer and rendering are timed.
template<class I>
qint64 render(const Ref<IjxReport> &report, const QString &fileName)
{
    QElapsedTimer time;
    time.start();
    const auto renderer = report->Renderer<I>();
    renderer->SetFileName(fileName);
    renderer->Render();
    return time.elapsed();
}

// Cancels at ten moments of the work; gives the longest that it then went on.
template<class I>
qint64 cancel(int rows, const QString &fileName, qint64 duration)
{
    qint64 longest = 0;
    for (int i = 0; i < 10; ++i) {
        // A new report for each try, so that an earlier cancelling has no effect on it.
        const auto report = newReport(rows);
        const auto processor = query<IreportProcessorHolder>(report)->GetProcessor();
        QElapsedTimer time;
        std::thread other([&] {
            // For a duration of 400 ms the moments are 0, 40, 80 and so on up to 360 ms.
            std::this_thread::sleep_for(std::chrono::milliseconds(duration * i / 10));
            // Started just before cancelling, so the time covers only what the renderer still does
            // afterwards.
            time.start();
            processor->Cancel();
        });
        // Abort is the expected end, but a rendering that finishes before it is cancelled is fine
        // too.
        try {
            render<I>(report, fileName);
        } catch (const Abort &) {
        }
        // The other thread writes to time, so it may be read only after the join.
        other.join();
        longest = std::max(longest, time.elapsed());
    }
    return longest;
}

template<class I>
void measure(const char *name, int rows, const QDir &folder)
{
    const QString fileName = folder.filePath(QString("report.") + name);
    const qint64 duration = render<I>(newReport(rows), fileName);
    // The full run sets the moments for cancelling. The cancelled runs write to another name,
    // which leaves the finished file whole.
    std::printf("%-4s %5lld ms, cancelled within %3lld ms\n", name, duration, cancel<I>(rows, fileName + ".cancelled", duration));
}

} // namespace

int main(int argc, char **argv)
{
    // Must come before the application, which picks its platform when it is made; no screen is
    // needed then.
    qputenv("QT_QPA_PLATFORM", "offscreen");
    platform::Application application(argc, argv);
    const int rows = argc > 1 ? atoi(argv[1]) : 10000;
    // Removed with its files at the end, so they stay only when a folder is given.
    const QTemporaryDir temporary;
    const QDir folder(argc > 2 ? QString::fromLocal8Bit(argv[2]) : temporary.path());
    measure<IreportRendererHTML>("htm", rows, folder);
    measure<IreportRendererMHT>("mht", rows, folder);
    measure<IreportRendererExcel>("xls", rows, folder);
    measure<IreportRendererCSV>("csv", rows, folder);
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    // The peak, which Linux gives in kilobytes.
    std::printf("memory %ld MB\n", usage.ru_maxrss / 1024);
}
