/*
 * Shows an HTML file as sheets of paper in a window and prints it. The constructor reads the file
 * into an HtmlPage, names the document, sets the stored margins and connects the controls. A
 * changed scale, footer or paper makes the preview widget ask for its pages again, by
 * paintRequested, and render() draws them. A print job goes through render() as well, so it has
 * the same scale, header and footer. Preview and dialogs share m_printer, so what a dialog sets
 * there also reaches the preview.
 */
#include "zqHtmlPreview/PrintPreviewForm.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "platform/threads/ServeWindows.h"
#include "zqBase/uKernelConsts.h"
#include "zqHtmlPreview/HtmlPage.h"
#include "zqHtmlPreview/HtmlViewerPreview.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkinCtrls/Focus.h"
#include <QDeadlineTimer>
#include <QFileInfo>
#include <QKeyEvent>
#include <QMenu>
#include <QPageSetupDialog>
#include <QPrintDialog>
#include <QPrintPreviewWidget>
#include <QProgressDialog>
#include <QThread>

using platform::Registry;
using namespace zqStSkinCtrls;

namespace zqHtmlPreview {

namespace {

QString marginsKey() { return zqBase::RegProfilesKey() + "\\Printer"; }

// In percent; the first shrinks, the last is the user's own.
const int scales[] = {0, 50, 60, 70, 80, 90, 100, 125, 150, 200, -1};

// A report of 5,000 rows has 7 MB, which take ten seconds and 300 MB of memory. From there it grows with the square.
std::unique_ptr<HtmlPage> read(const QString &fileName, QWidget *parent)
{
    constexpr qsizetype Long = 1'000'000, TooLong = 50'000'000;
    FindPrintServer(); // the window's printer comes next
    const QString html = WithInterfaceStyle(ReadHtmlFile(fileName));
    if (html.size() > TooLong)
        throw Exception(tr("This report is too long to be printed. Show fewer rows, by a filter for example, or export it."));
    PageSources sources{.folder = QFileInfo(fileName).absolutePath(), .isPaper = true};
    if (html.size() < Long)
        return std::make_unique<HtmlPage>(html, sources);
    QProgressDialog notice(tr("Preparing the pages... Please wait."), tr("Cancel"), 0, 0, parent);
    notice.setWindowModality(Qt::ApplicationModal);
    ignoreTyping(&notice); // the Enter that began the work doesn't stop it
    notice.show();
    QThread::msleep(50); // the window manager's answer
    QDeadlineTimer next(0);
    // Serves the construction below: it refers to locals, so it mustn't be called after read() has
    // returned. The windows get their turn at most every 100 ms, while Cancel is looked up at each
    // call. Abort leaves through the constructors of the page and the window and is caught in
    // onPaper().
    sources.row = [&] {
        if (next.hasExpired()) {
            platform::serveWindows();
            next.setRemainingTime(100);
        }
        if (notice.wasCanceled())
            throw Abort();
    };
    sources.row(); // paints the notice
    return std::make_unique<HtmlPage>(html, sources);
}

} // namespace

TfmPrintPreview::~TfmPrintPreview() = default;

// read() has to run before m_printer is made, since it tests the print server; so the class must
// declare m_page first. A header switches the footer on, without which it wouldn't be drawn.
TfmPrintPreview::TfmPrintPreview(const QString &fileName, QWidget *parent, const QString &header)
    : QDialog(parent, Qt::Window), m_page(read(fileName, parent)), m_header(header), m_printer(QPrinter::HighResolution),
      m_pages(new QPrintPreviewWidget(&m_printer)), m_footer(!header.isEmpty())
{
    const QString title = m_page->title().simplified();
    // ProposePdf() makes the file name out of this. A title of nothing but spaces counts as empty,
    // and "a.b.html" then gives "a.b".
    m_printer.setDocName(title.isEmpty() ? QFileInfo(fileName).completeBaseName() : title);
    readMargins();

    setWindowTitle(tr("Print Preview"));
    auto rebuild = [this] { m_pages->updatePreview(); };
    // The target is worked out at the click, as the current page and the count change until then.
    // Past either end SetCurrentPage() does nothing.
    auto go = [this](const char *picture, const QString &hint, std::function<int()> target) {
        return toolButton(picture, hint, [this, target] { SetCurrentPage(target()); });
    };
    auto first = go("main/navigate/first", tr("First page"), [] { return 1; });
    auto previous = go("main/navigate/previos", tr("Previous page"), [this] { return m_pages->currentPage() - 1; });
    auto next = go("main/navigate/next", tr("Next page"), [this] { return m_pages->currentPage() + 1; });
    auto last = go("main/navigate/last", tr("Last page"), [this] { return GetPageCount(); });
    auto current = named("tbiCurrentPage", numbersOnly(new QLineEdit("1"), 0, 99999));
    current->setFixedWidth(48);
    current->setAlignment(Qt::AlignRight);
    auto count = new QLabel;
    // textEdited tells of typing alone, so setText() here doesn't call this again. With 12 pages,
    // 250 becomes 12; an empty field counts as 0 and moves nothing.
    connect(current, &QLineEdit::textEdited, this, [this, current](const QString &text) {
        if (text.toInt() > GetPageCount())
            current->setText(QString::number(GetPageCount()));
        SetCurrentPage(current->text().toInt());
    });
    auto update = [this, first, previous, next, last, current, count] {
        const int page = m_pages->currentPage(), pages = GetPageCount();
        first->setEnabled(page > 1);
        previous->setEnabled(page > 1);
        next->setEnabled(page < pages);
        last->setEnabled(page < pages);
        // While the user types, the text stays if it names the shown page: "05" isn't turned into
        // "5".
        if (!current->hasFocus() || current->text().toInt() != page)
            current->setText(QString::number(page));
        count->setText(tr("of %1").arg(pages));
    };
    connect(m_pages, &QPrintPreviewWidget::previewChanged, this, update);
    connect(m_pages, &QPrintPreviewWidget::paintRequested, this,
        [this](QPrinter *printer) { render(*printer); });

    auto orientation = viewSwitch({tr("Portrait"), tr("Landscape")});
    connect(orientation, &ViewSwitch::changed, this,
        [this](int landscape) { m_pages->setOrientation(landscape ? QPageLayout::Landscape : QPageLayout::Portrait); });
    connect(m_pages, &QPrintPreviewWidget::previewChanged, orientation, [this, orientation] { // the dialogs turn the paper, too
        // Without it setCurrent() could come back as a change by the user and set the orientation
        // again, from within the preview's own signal.
        const QSignalBlocker isShown(orientation);
        orientation->setCurrent(m_printer.pageLayout().orientation() == QPageLayout::Landscape);
    });
    auto footer = hinted(tr("Turn headers and footers on or off"), editor(m_footer, tr("Footer")));
    connect(footer, &QCheckBox::toggled, this, rebuild);

    auto screen = named("cblScreenScale", new QComboBox);
    screen->addItems({tr("Page Width"), tr("Whole Page"), tr("Two Pages")});
    connect(screen, &QComboBox::currentIndexChanged, this, [this](int index) {
        m_pages->setViewMode(index == 2 ? QPrintPreviewWidget::FacingPagesView : QPrintPreviewWidget::SinglePageView);
        index == 0 ? m_pages->fitToWidth() : m_pages->fitInView();
    });
    screen->setMinimumWidth(120);
    auto print = named("cblPrintScale", new QComboBox);
    for (const int each : scales)
        print->addItem(each == 0 ? tr("Shrink To Fit") : each < 0 ? tr("Custom") : QString("%1%").arg(each));
    print->setMaxVisibleItems(15);
    auto custom = named("edCustom", editor(m_customScale, 25, 300));
    custom->setSingleStep(5);
    custom->setSuffix("%");
    custom->hide();
    connect(print, &QComboBox::currentIndexChanged, this, [this, custom, rebuild](int index) {
        // m_scale still holds the previous choice, where the custom scale starts: 70% gives 70,
        // "Shrink To Fit" gives 100. For the same reason the handler of valueChanged doesn't
        // rebuild yet, and the pages are drawn once, at the end.
        if (scales[index] < 0)
            custom->setValue(scales[m_scale] > 0 ? scales[m_scale] : 100);
        m_scale = index;
        custom->setVisible(scales[index] < 0);
        rebuild();
    });
    connect(custom, &QSpinBox::valueChanged, this, [this, rebuild] {
        if (scales[m_scale] < 0)
            rebuild();
    });

    m_pages->setContextMenuPolicy(Qt::CustomContextMenu);
    connect(m_pages, &QWidget::customContextMenuRequested, this, [this, first, previous, next, last](const QPoint &point) {
        QMenu menu;
        for (QToolButton *each : {first, previous, next, last})
            menu.addAction(each->icon(), each->toolTip(), each, &QToolButton::click)->setEnabled(each->isEnabled());
        menu.addSeparator();
        menu.addAction(tr("Print..."), this, &TfmPrintPreview::Print);
        menu.addAction(tr("Page Setup..."), this, &TfmPrintPreview::setUpPage);
        menu.exec(m_pages->mapToGlobal(point));
    });

    auto bar = row({mainButton(tr("Print..."), [this] { Print(); }, "main/edit/print"),
        button(tr("Page Setup..."), [this] { setUpPage(); }), orientation, footer, space(8), first, previous, QString(tr("Page")),
        current, count, next, last, space(8), screen, print, custom, stretch, button(tr("&Close"), [this] { reject(); })});
    bar->setContentsMargins(12, 8, 12, 8);
    auto all = fill(column({bar, grow(m_pages)}, 0));
    setLayout(all);
    resize(1136, 760);
    // The box stands at 0 until now, so this is a change, and its handler fits the whole page into
    // the view.
    screen->setCurrentIndex(1);
}

void TfmPrintPreview::keyPressEvent(QKeyEvent *event)
{
    if (event->key() != Qt::Key_Return && event->key() != Qt::Key_Enter) // after a page's number it isn't "Print..."
        QDialog::keyPressEvent(event);
}

// Draws on the given printer, for the preview and for a print job. False means that the user has
// cancelled, and PrintWhole() then leaves the target file as it was.
bool TfmPrintPreview::render(QPrinter &printer)
{
    QProgressDialog progress(tr("Rendering pages..."), tr("Cancel"), 0, 1, isVisible() ? this : parentWidget());
    progress.setWindowModality(Qt::ApplicationModal);
    progress.setMinimumDuration(500);
    progress.setValue(0);
    int done = 0;
    PrintHtml(printer, *m_page, {scale(), m_footer, [&](int page, int sheets) {
        progress.setLabelText(tr("Rendering page %1...").arg(page));
        progress.setMaximum(sheets);
        // page is the number in the document, while done counts sheets: pages 5 to 7 give the
        // values 0, 1 and 2 of 3. So the maximum, at which the dialog would reset itself, isn't
        // reached.
        progress.setValue(done++); // also serves the window
        return !progress.wasCanceled(); // abort() would also delete the pages that the preview shows
    }, m_header});
    return !progress.wasCanceled();
}

double TfmPrintPreview::scale() const
{
    // 125 gives 1.25. The 0 of the first choice stays 0, which tells PrintHtml() to find the
    // scale; the negative entry takes the user's own.
    return (scales[m_scale] < 0 ? m_customScale : scales[m_scale]) / 100.0;
}

int TfmPrintPreview::GetPageCount() const
{
    return m_pages->pageCount();
}

void TfmPrintPreview::SetCurrentPage(int page)
{
    if (page >= 1 && page <= GetPageCount())
        m_pages->setCurrentPage(page);
}

void TfmPrintPreview::Print()
{
    QPrintDialog dialog(&m_printer, isVisible() ? this : parentWidget());
    ProposePdf(dialog);
    dialog.setOption(QAbstractPrintDialog::PrintPageRange);
    dialog.setMinMax(1, 9999);
    const int shown = GetPageCount(); // none before the preview is
    dialog.setFromTo(1, shown ? shown : CountPages(m_printer, *m_page, {scale(), m_footer, {}, m_header}));
    // Also runs when the dialog is cancelled or an exception leaves. New paper needs a rebuild,
    // which is queued until the dialog is gone; if the window is destroyed first, the call is
    // dropped together with m_pages.
    const auto forget = qScopeGuard([this, before = m_printer.pageLayout()] {
        ForgetPrintChoices(m_printer);
        if (m_printer.pageLayout() != before)
            QMetaObject::invokeMethod(m_pages, &QPrintPreviewWidget::updatePreview, Qt::QueuedConnection);
    });
    if (dialog.exec() == Accepted)
        PrintWhole(m_printer, [this] { return render(m_printer); });
}

void TfmPrintPreview::setUpPage()
{
    QPageSetupDialog dialog(&m_printer, this);
    if (dialog.exec() != Accepted)
        return;
    writeMargins();
    m_pages->updatePreview();
}

void TfmPrintPreview::readMargins()
{
    // In hundredths of a millimetre.
    const int missing = Registry::exists(marginsKey()) ? 1500 : 1905;
    // 1905 is 19.05 mm, taken where the key doesn't exist; a key that lacks this side gives 15 mm.
    const auto margin = [&](const char *side) {
        return Registry::value(marginsKey(), QString("margin_") + side, missing).toInt() / 100.0;
    };
    const QMarginsF wanted(margin("left"), margin("top"), margin("right"), margin("bottom"));
    // A copy, so changing its units leaves the printer alone; the smallest margins then come in
    // millimetres like the stored ones.
    QPageLayout layout = m_printer.pageLayout();
    layout.setUnits(QPageLayout::Millimeter);
    const QMarginsF least = layout.minimumMargins();
    // Qt refuses margins below the printer's smallest, so a side is raised where needed: a stored
    // 3 mm becomes 4.2 mm if the printer can't do less.
    m_printer.setPageMargins({std::max(wanted.left(), least.left()), std::max(wanted.top(), least.top()),
        std::max(wanted.right(), least.right()), std::max(wanted.bottom(), least.bottom())}, QPageLayout::Millimeter);
}

void TfmPrintPreview::writeMargins()
{
    const QMarginsF margins = m_printer.pageLayout().margins(QPageLayout::Millimeter);
    platform::remember([&] {
        // Rounded, since 19.05 * 100 may come out just below 1905 and cutting it would lose a
        // hundredth.
        for (const auto &[side, value] : {std::pair("left", margins.left()), {"top", margins.top()}, {"right", margins.right()}, {"bottom", margins.bottom()}})
            Registry::setValue(marginsKey(), QString("margin_") + side, qRound(value * 100));
    });
}

} // namespace zqHtmlPreview
