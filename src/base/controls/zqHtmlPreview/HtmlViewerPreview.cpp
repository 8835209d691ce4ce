/*
 * Cuts a laid-out HTML page into sheets of paper and draws them on a QPrinter. Printing or
 * previewing a file builds a TfmPrintPreview, whose drawing comes back here to PrintHtml().
 * PrintHtml() and CountPages() both cut through Paper::sheetsOf(), which lays the page out anew,
 * so breaks and drawings belong to the layout they were taken from. The other functions surround a
 * print job: they test the print server, name a PDF file, reset a dialog's choices and put a
 * finished PDF file in the place of an old one.
 */
#include "zqHtmlPreview/HtmlViewerPreview.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "platform/system/Responds.h"
#include "zqFileUtils/uFilesUtils.h"
#include "zqHtmlPreview/HtmlPage.h"
#include "zqHtmlPreview/PrintPreviewForm.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QDate>
#include <QDir>
#include <QLibrary>
#include <QLineEdit>
#include <QLocale>
#include <QPageRanges>
#include <QPainter>
#include <QPrintDialog>
#include <QPrinter>
#include <QScopeGuard>
#include <QTemporaryDir>
#include <cmath>
#include <future>
#include <set>

namespace zqHtmlPreview {

static void onPaper(const QString &fileName, const QString &header, const std::function<void(TfmPrintPreview &)> &show)
{
    std::optional<TfmPrintPreview> pages;
    try {
        pages.emplace(fileName, nullptr, header);
    } catch (const Abort &) { // by the user, while a long report was read
        return;
    }
    show(*pages);
}

// Neither needs a printer: the print dialog always offers a PDF file.
void HtmlPrint(const QString &fileName)
{
    onPaper(fileName, {}, &TfmPrintPreview::Print);
}

void HtmlPreview(const QString &fileName)
{
    HtmlPreviewHeaded(fileName, {});
}

void HtmlPreviewHeaded(const QString &fileName, const QString &header)
{
    onPaper(fileName, header, &TfmPrintPreview::exec);
}

// Range and order are the program's to follow, and the copies, too, of a printer that makes none: a PDF file.
QList<int> SheetsOf(const QPrinter &printer, int pages)
{
    const QPageRanges chosen = printer.pageRanges();
    QList<int> sheets;
    for (int copy = printer.supportsMultipleCopies() ? 1 : printer.copyCount(); copy > 0; --copy) {
        for (int page = 1; page <= pages; ++page) {
            if (chosen.isEmpty() || chosen.contains(page))
                sheets << page;
        }
    }
    // Three pages in two copies come as 1 2 3 1 2 3; sorting makes 1 1 2 2 3 3, and reversing then
    // gives 3 3 2 2 1 1.
    if (!printer.collateCopies())
        std::ranges::sort(sheets);
    if (printer.pageOrder() == QPrinter::LastPageFirst)
        std::ranges::reverse(sheets);
    return sheets;
}

// A sheet in the screen's pixels.
struct Paper
{
    // Inches times 96: a printable width of 180 mm gives 680 pixels. The header takes its height
    // from the footer, so footer has to be declared before it.
    Paper(const QPrinter &printer, const PrintOptions &options)
        : size(printer.pageRect(QPrinter::Inch).size() * 96), width(std::max(int(size.width()), 1)), footer(options.footer ? 24 : 0),
          header(options.header.isEmpty() ? 0 : footer)
    {
    }
    static constexpr int least = 96; // margins may leave nothing, and each sheet has to bring the end nearer
    // Header and footer keep their size on paper, so they go off before the division: 1009 pixels
    // less a footer of 24 hold 1970 pixels of the page at a scale of 0.5.
    int heightAt(double scale) const { return std::max(int((size.height() - header - footer) / scale), least); }
    // Where the sheets begin and end. What is still too wide at that scale goes on beside them.
    struct Sheets
    {
        double scale;
        // Edges, one more than there are sheets: {0, 680, 1360} across and {0, 900, 1800, 2500}
        // down make 2 * 3 = 6.
        std::vector<int> across, down;
        int count() const { return int((across.size() - 1) * (down.size() - 1)); }
    };
    Sheets sheetsOf(HtmlPage &page, double scale) const
    {
        constexpr double smallest = 0.25;
        // Shrinking needs a first layout, to see how wide the page gets: 1000 pixels on a paper of
        // 680 give 0.68, and 4000 give 0.25 instead of 0.17. A narrow page isn't enlarged.
        if (scale <= 0)
            scale = std::clamp(double(width) / page.layOut(width).width(), smallest, 1.0);
        const int pageWidth = std::max(int(std::ceil(width / scale)), least); // or the last letter of a long line would take a further sheet
        page.layOut(pageWidth);
        return {scale, page.columnBreaks(pageWidth), page.pageBreaks(heightAt(scale))};
    }

    const QSizeF size;
    const int width, footer, header;
};

int CountPages(const QPrinter &printer, HtmlPage &page, const PrintOptions &options)
{
    return Paper(printer, options).sheetsOf(page, options.scale).count();
}

static void drawPart(QPainter &painter, const QRect &part, const HtmlPage::Drawing &draw)
{
    painter.save();
    painter.translate(-part.x(), -part.y());
    painter.setClipRect(part);
    draw(painter);
    painter.restore();
}

// What draws the captions of the tables that go on from sheet to sheet, by their tops.
static std::map<int, HtmlPage::Drawing> repeatedCaptions(const HtmlPage &page, const std::vector<int> &breaks, int height)
{
    // A drawing reaches from one edge to the next, so a caption needs an edge at its top and one
    // below its last pixel. A caption from 40 to 59 gives 0, 40, 60, and the drawing at index 1 is
    // the one for 40. The set sorts the edges and drops doubles.
    std::set<int> edges{0};
    std::map<int, HtmlPage::Drawing> captions;
    for (const int top : breaks) {
        if (const QRect repeated = page.captionsAt(top, height); !repeated.isNull()) {
            edges.insert({repeated.top(), repeated.bottom() + 1});
            captions[repeated.top()];
        }
    }
    const std::vector<int> parts(edges.begin(), edges.end());
    const std::vector<HtmlPage::Drawing> drawings = page.pages(parts);
    for (size_t i = 0; i < drawings.size(); ++i) {
        if (const auto found = captions.find(parts[i]); found != captions.end())
            found->second = drawings[i];
    }
    return captions;
}

int PrintHtml(QPrinter &printer, HtmlPage &page, const PrintOptions &options)
{
    const Paper paper(printer, options);
    const int width = paper.width, footer = paper.footer, header = paper.header;
    const Paper::Sheets cut = paper.sheetsOf(page, options.scale);
    const auto &[scale, across, down] = cut;
    const int count = cut.count();
    const std::vector<HtmlPage::Drawing> pages = page.pages(down);
    // The height has to be the one used for the sheets below, since captions.at() throws for a top
    // that isn't in the map.
    const std::map<int, HtmlPage::Drawing> captions = repeatedCaptions(page, down, paper.heightAt(scale));
    QPainter painter(&printer);
    bool isFirst = true;
    const QList<int> sheets = SheetsOf(printer, count);
    for (const int i : sheets) {
        // Asked before newPage(), so that stopping leaves no blank sheet behind.
        if (options.before && !options.before(i, int(sheets.size())))
            break;
        if (!std::exchange(isFirst, false))
            printer.newPage();
        const size_t column = size_t(i - 1) % (across.size() - 1), line = size_t(i - 1) / (across.size() - 1);
        const QRect part(QPoint(across[column], down[line]), QPoint(across[column + 1] - 1, down[line + 1] - 1));
        painter.save();
        painter.scale(printer.resolution() / 96.0, printer.resolution() / 96.0);
        if (options.footer) {
            // Drawn before the page's own scale is applied, so header and footer are as large at
            // 50% as at 200%.
            QFont font("Open Sans");
            font.setPixelSize(11);
            painter.setFont(font);
            painter.drawText(QRectF(0, 0, width, header), Qt::AlignLeft | Qt::AlignTop, options.header);
            const QRectF line(0, paper.size.height() - footer, width, footer);
            painter.drawText(line, Qt::AlignLeft | Qt::AlignBottom, QLocale().toString(QDate::currentDate(), QLocale::ShortFormat));
            painter.drawText(line, Qt::AlignRight | Qt::AlignBottom, tr("Page %1 of %2").arg(i).arg(count));
        }
        // Moving comes first: after the scaling the header's 24 pixels would shrink or grow with
        // the page.
        painter.translate(0, header);
        painter.scale(scale, scale);
        if (const QRect repeated = page.captionsAt(part.y(), paper.heightAt(scale)); !repeated.isNull()) {
            drawPart(painter, {part.x(), repeated.y(), part.width(), repeated.height()}, captions.at(repeated.top()));
            painter.translate(0, repeated.height());
        }
        drawPart(painter, part, pages[line]);
        painter.restore();
    }
    return count;
}

template <class Function> static Function *cups(const char *name)
{
    // Null when the library or the function isn't there. Nothing checks the type, so it has to
    // match the C declaration.
    return reinterpret_cast<Function *>(QLibrary::resolve("cups", 2, name));
}

void FindPrintServer()
{
    using Password = const char *(const char *prompt, void *server, const char *method, const char *resource, void *data);
    const auto askPasswords = cups<void(Password *, void *data)>("cupsSetPasswordCB2");
    const auto list = cups<int(void **jobs, const char *printer, int own, int which)>("cupsGetJobs");
    const auto release = cups<void(int count, void *jobs)>("cupsFreeJobs");
    const auto useServer = cups<void(const char *name)>("cupsSetServer"); // in the calling thread
    if (!askPasswords || !list || !release || !useServer)
        return;
    std::packaged_task<void()> question([=] { // the user's open jobs are the shortest answer
        askPasswords([](auto...) -> const char * { return nullptr; }, nullptr); // it would ask in the terminal, and wait there
        void *jobs = nullptr;
        const int count = list(&jobs, nullptr, true, 0);
        release(count, jobs);
    });
    // The future of a packaged_task doesn't wait in its destructor, as that of std::async would.
    // The detached thread may outlive this call, so the lambda copies its function pointers.
    const auto answer = question.get_future();
    std::thread(std::move(question)).detach();
    const auto patience = std::min<std::chrono::milliseconds>(std::chrono::seconds(10), platform::longestPatience);
    const bool isSilent = answer.wait_for(patience) == std::future_status::timeout;
    // CUPS takes a name with a leading slash for a local socket, and this one fails at once. Null
    // brings back the default, so an answering server is used again after a silent one.
    useServer(isSilent ? "/dev/null" : nullptr);
    if (isSilent)
        zqVaxoUtils::MessageToMeX(tr("Printing"), -1, tr("The print server doesn't answer, so there are no printers now, only previews and PDF files."),
                                  core::LogWarning);
}

void ProposePdf(QPrintDialog &dialog)
{
    auto *file = dialog.findChild<QLineEdit *>("filename");
    const QString name = zqFileUtils::SafeFileName(dialog.printer()->docName()).left(80); // in any script it fits into 255 bytes
    if (file && !name.isEmpty() && dialog.printer()->outputFileName().isEmpty())
        file->setText(QDir::home().filePath(name + ".pdf"));
}

void ForgetPrintChoices(QPrinter &printer)
{
    // Zeros stand for no range, which SheetsOf() takes as the whole page.
    printer.setFromTo(0, 0);
    printer.setPageOrder(QPrinter::FirstPageFirst);
    printer.setCopyCount(1);
}

void CheckPdf(const QString &fileName)
{
    QFile file(fileName);
    const bool isThere = file.exists() && file.open(QIODevice::ReadOnly);
    // A whole PDF file ends in this mark. A file of fewer than 8 bytes is read from its start, and
    // an empty one throws.
    if (isThere && !(file.seek(std::max<qint64>(file.size() - 8, 0)) && file.readAll().contains("%%EOF")))
        throw Exception(tr("Cannot write %1: %2").arg(fileName, tr("the disk may be full")));
}

void PrintWhole(QPrinter &printer, const std::function<bool()> &print)
{
    const QString target = printer.outputFileName();
    if (target.isEmpty()) // it goes to paper
        return void(print());
    const QTemporaryDir folder;
    if (!folder.isValid())
        throw Exception(folder.errorString());
    const QString printed = folder.filePath("printed.pdf");
    // Made before the name changes, so the target comes back after an exception or a cancelled
    // job, too.
    const auto restore = qScopeGuard([&] { printer.setOutputFileName(target); });
    printer.setOutputFileName(printed);
    if (!print())
        return;
    // The painter that print() uses must have ended by now, since the end of the PDF file is
    // written then.
    CheckPdf(printed);
    platform::writeFile(target, platform::readFile(printed));
}

} // namespace zqHtmlPreview
