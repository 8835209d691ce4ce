#pragma once
// HTML files on paper, with margins that are remembered per user.
#include <QList>
#include <QString>
#include <functional>

class QPrintDialog;
class QPrinter;

namespace zqHtmlPreview {

class HtmlPage;

void HtmlPrint(const QString &fileName);   // after the system's print dialog
void HtmlPreview(const QString &fileName); // in a window
void HtmlPreviewHeaded(const QString &fileName, const QString &header); // with that line above each page, and the footer

struct PrintOptions
{
    double scale = 0;    // 1 is the size on the screen; 0 shrinks what is too wide for the paper
    bool footer = false; // date and page numbers
    std::function<bool(int page, int sheets)> before = {}; // each page is drawn; false ends it there
    QString header = {}; // goes with the footer
};
// Prints the pages that the printer is set to. Returns how many the whole page has.
int PrintHtml(QPrinter &printer, HtmlPage &page, const PrintOptions &options = {});
int CountPages(const QPrinter &printer, HtmlPage &page, const PrintOptions &options = {});

// The pages in the order in which they are drawn, each as often as the printer's settings want it.
QList<int> SheetsOf(const QPrinter &printer, int pages);

// Belongs before a QPrinter is made and before its dialogs: with a silent server Qt would hold the whole program for minutes. So it
// is left with PDF files then.
void FindPrintServer();

// Names a PDF file after the document. Qt leaves the slashes in that name, and on Wayland proposes none.
void ProposePdf(QPrintDialog &dialog);

// A printer keeps the range, order and copies that its last dialog chose, and a preview would follow them.
void ForgetPrintChoices(QPrinter &printer);

// Qt tells nothing when the disk is full and a PDF file breaks off. These throw.
void CheckPdf(const QString &fileName);
void PrintWhole(QPrinter &printer, const std::function<bool()> &print); // an older file stays until the new one is whole; false: the user has cancelled it

} // namespace zqHtmlPreview
