// A report of 10,000 rows and 6 columns in each of its forms: `reports [rows]`, or `reports 100 folder` to keep the files.
#include "core/Coreinst.h"
#include "jxFactory/Archive.h"
#include "jxReport/Renderers.h"
#include "jxReport/Report.h"
#include "platform/Application.h"
#include <QBuffer>
#include <QDir>
#include <QElapsedTimer>
#include <cstdio>
#include <sys/resource.h>

using namespace jxReport;

namespace {

// Times the filling of a report's table and its rendering to Excel, then prints the peak memory.
// define writes a new archive with a menu entry and a template for the report links, after
// removing any old file. Only then can main create that report by name, fill its table row by row
// and render it to links.xls.
void define()
{
    const QString fileName = platform::programFolder() + "/Templates/jxReport.dat";
    QDir().mkpath(platform::programFolder() + "/Templates");
    QFile::remove(fileName);
    const auto archive = core::manager<jxFactory::IzqArchiveFactory>("jxFactory")->OpenArchive(fileName, jxFactory::ReadWrite);
    archive->BeginUpdate();
    // The name links ties the parts together: the transform's id, the name of the .rpt object, the
    // FROM in it and the table that main fills must agree.
    const std::pair<const char *, QByteArray> objects[] = {
        {"reports", "<viewer><reportmenu><reports><report id='links' name='Links'><transform id='links'/></report></reports></reportmenu></viewer>"},
        {"links.rpt", "<report xmlns:transform='transform' xmlns:render='render'><transform><rows ref_id='table'>"
                      "<row transform:FROM='links' transform:OBJECTS='*'/></rows></transform>"
                      "<render><excel><data render:from='table'/></excel></render></report>"}};
    for (const auto &[name, text] : objects) {
        QBuffer buffer;
        // Set before opening, because QBuffer ignores setData while it is open.
        buffer.setData(text);
        buffer.open(QIODevice::ReadOnly);
        archive->AddObject(name)->LoadFromStream(buffer);
    }
    archive->EndUpdate();
}

} // namespace

int main(int argc, char **argv)
{
    qputenv("QT_QPA_PLATFORM", "offscreen");
    platform::Application application(argc, argv);
    // Text that isn't a number gives 0 from atoi, and so a report without rows.
    const int rows = argc > 1 ? atoi(argv[1]) : 10000;
    const QDir folder(argc > 2 ? QString::fromLocal8Bit(argv[2]) : QDir::tempPath());
    define();
    QElapsedTimer time;
    time.start();
    const auto report = core::manager<IreportManager>("jxReport")->CreateReport("links");
    const auto table = report->GetData()->Table("links");
    for (int i = 0; i < rows; ++i) {
        const auto row = table->AddRow();
        row->SetValue("Page", QString("http://www.example.com/catalogue/page%1.html").arg(i));
        // The ampersand is a character that markup has to escape.
        row->SetValue("Title", QString("Page number %1 & its title").arg(i));
        row->SetValue("Visits", i * 37 % 10007);
        row->SetValue("Share", i * 0.37);
        // The dates repeat after a year: row 365 has 2026-01-01 again, like row 0.
        row->SetValue("Seen", QDate(2026, 1, 1).addDays(i % 365).toString("yyyy-MM-dd"));
        // Rows 0, 7, 14 and so on are "Not found", one in seven.
        row->SetValue("State", i % 7 ? "OK" : "Not found");
    }
    // restart returns the time so far and begins again from zero, so the next figure leaves out
    // the filling.
    std::printf("data   %5lld ms\n", time.restart());

    const auto renderer = report->Renderer<IreportRendererExcel>();
    renderer->SetFileName(folder.filePath("links.xls"));
    renderer->Render();
    std::printf("excel  %5lld ms\n", time.restart());

    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    std::printf("memory %5ld MB\n", usage.ru_maxrss / 1024);
}
