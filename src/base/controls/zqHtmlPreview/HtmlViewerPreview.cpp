#include "zqHtmlPreview/HtmlViewerPreview.h"
#include "platform/objects/Text.h"
#include "zqHtmlPreview/HtmlPage.h"
#include "zqHtmlPreview/PrintPreviewForm.h"
#include <QDate>
#include <QLocale>
#include <QPageRanges>
#include <QPainter>
#include <QPrinter>

namespace zqHtmlPreview {

// Neither needs a printer: the print dialog always offers a PDF file.
void HtmlPrint(const QString &fileName)
{
    TfmPrintPreview(fileName).Print();
}

void HtmlPreview(const QString &fileName)
{
    TfmPrintPreview(fileName).exec();
}

void HtmlPreviewHeaded(const QString &fileName, const QString &header)
{
    TfmPrintPreview(fileName, nullptr, header).exec();
}

// Range and order are the program's to follow, and the copies, too, of a printer that makes none: a PDF file.
static QList<int> sheetsOf(const QPrinter &printer, int pages)
{
    const QPageRanges chosen = printer.pageRanges();
    QList<int> sheets;
    for (int copy = printer.supportsMultipleCopies() ? 1 : printer.copyCount(); copy > 0; --copy) {
        for (int page = 1; page <= pages; ++page) {
            if (chosen.isEmpty() || chosen.contains(page))
                sheets << page;
        }
    }
    if (!printer.collateCopies())
        std::ranges::sort(sheets);
    if (printer.pageOrder() == QPrinter::LastPageFirst)
        std::ranges::reverse(sheets);
    return sheets;
}

int PrintHtml(QPrinter &printer, const QString &html, const QString &folder, const PrintOptions &options)
{
    const QRectF paper = printer.pageRect(QPrinter::Inch);
    const int width = int(paper.width() * 96), footer = options.footer ? 24 : 0, header = options.header.isEmpty() ? 0 : footer;
    HtmlPage page(html, {folder});
    double scale = options.scale;
    if (scale <= 0) {
        const int needed = page.layOut(width).width();
        scale = needed > width ? double(width) / needed : 1;
    }
    const int pageWidth = int(width / scale), pageHeight = int((paper.height() * 96 - header - footer) / scale);
    page.layOut(pageWidth);
    const std::vector<int> breaks = page.pageBreaks(std::max(pageHeight, 1));
    const int count = int(breaks.size()) - 1;
    const std::vector<HtmlPage::Drawing> pages = page.pages(breaks);
    QPainter painter(&printer);
    bool isFirst = true;
    for (const int i : sheetsOf(printer, count)) {
        if (options.before && !options.before(i, count))
            break;
        if (!std::exchange(isFirst, false))
            printer.newPage();
        const QRect part(0, breaks[i - 1], pageWidth, breaks[i] - breaks[i - 1]);
        painter.save();
        painter.scale(printer.resolution() / 96.0, printer.resolution() / 96.0);
        if (options.footer) {
            QFont font("Open Sans");
            font.setPixelSize(11);
            painter.setFont(font);
            painter.drawText(QRectF(0, 0, width, header), Qt::AlignLeft | Qt::AlignTop, options.header);
            const QRectF line(0, paper.height() * 96 - footer, width, footer);
            painter.drawText(line, Qt::AlignLeft | Qt::AlignBottom, QLocale().toString(QDate::currentDate(), QLocale::ShortFormat));
            painter.drawText(line, Qt::AlignRight | Qt::AlignBottom, tr("Page %1 of %2").arg(i).arg(count));
        }
        painter.translate(0, header);
        painter.scale(scale, scale);
        painter.translate(0, -part.y());
        painter.setClipRect(part);
        pages[i - 1](painter);
        painter.restore();
    }
    return count;
}

void ForgetPrintChoices(QPrinter &printer)
{
    printer.setFromTo(0, 0);
    printer.setPageOrder(QPrinter::FirstPageFirst);
    printer.setCopyCount(1);
}

} // namespace zqHtmlPreview
