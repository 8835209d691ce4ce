// Prints ever longer tables to PDF: the time for a page has to stay the same.
#include "measure.h"
#include "zqHtmlPreview/HtmlPage.h"
#include "zqHtmlPreview/HtmlViewerPreview.h"
#include <QApplication>
#include <QPrinter>
#include <QTemporaryDir>

int main(int argc, char **argv)
{
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QApplication application(argc, argv);
    const QTemporaryDir folder;
    for (const int rows : {1000, 4000, 16000}) {
        const QString html = "<table border=1>" + QString("<tr><td>mountain bikes<td>http://a.test/bikes<td>12").repeated(rows);
        QPrinter printer;
        printer.setOutputFileName(folder.filePath("table.pdf"));
        int pages = 0;
        measure(qPrintable(QString("%1 rows").arg(rows)), [&] {
            zqHtmlPreview::HtmlPage page(html, {});
            pages = zqHtmlPreview::PrintHtml(printer, page);
        });
        std::printf("    %d pages\n", pages);
    }
}
