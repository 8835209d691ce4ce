// Prints ever more tables to PDF: the time for a page has to stay the same.
#include "measure.h"
#include "zqHtmlPreview/HtmlPage.h"
#include "zqHtmlPreview/HtmlViewerPreview.h"
#include <QApplication>
#include <QPrinter>
#include <QTemporaryDir>

int main(int argc, char **argv)
{
    // Has to come before the QApplication, which picks its platform while it is constructed.
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QApplication application(argc, argv);
    const QTemporaryDir folder;
    const QString table = "<table border=1><thead><tr><th>Words<th>Page<th>Links</thead>"
        + QString("<tr><td>mountain bikes<td>http://a.test/bikes<td>12").repeated(50) + "</table>";
    // Each step is four times the last: with 50 rows a table that makes 1000, 4000 and 16000 rows.
    for (const int tables : {20, 80, 320}) {
        const QString html = table.repeated(tables);
        QPrinter printer;
        printer.setOutputFileName(folder.filePath("table.pdf"));
        int pages = 0;
        measure(qPrintable(QString("%1 tables").arg(tables)), [&] {
            // Built inside the measured part, so that reading the HTML counts as well as printing
            // it.
            zqHtmlPreview::HtmlPage page(html, {});
            pages = zqHtmlPreview::PrintHtml(printer, page);
        });
        std::printf("    %d pages\n", pages);
    }
}
