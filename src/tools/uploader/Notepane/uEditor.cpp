// The text editor and viewer, with its print preview.
#include "Notepane/uNotepane.h"
#include "zqHtmlPreview/HtmlViewerPreview.h"
#include "zqSTFilesCommon/uShareFilesClasses.h"
#include "zqSourceEdit/FindDialog.h"
#include "zqSourceEdit/PageCharset.h"
#include "zqSourceEdit/SourceEdit.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkins/Pictures.h"
#include "zqdlgs/TypedText.h"
#include <QApplication>
#include <QClipboard>
#include <QMenuBar>
#include <QPainter>
#include <QPrintDialog>
#include <QPrintPreviewWidget>
#include <QPrinter>
#include <QProgressDialog>
#include <QScopedValueRollback>
#include <QStatusBar>
#include <QTextBlock>
#include <QToolBar>

using namespace zqStSkinCtrls;
using namespace zqSourceEdit;

namespace Notepane {
namespace {

// The action hangs on owner in three ways: as its child, through addAction(), which makes the
// shortcuts work in owner's window, and as the context of run, which is thus never called once
// owner is gone.
QAction *command(QWidget *owner, const char *name, const QString &text, const QString &picture, const QList<QKeySequence> &keys, Action run)
{
    const auto action = named(name, new QAction(zqStSkins::icon(picture), text, owner));
    action->setShortcuts(keys);
    owner->addAction(action);
    QObject::connect(action, &QAction::triggered, owner, std::move(run));
    return action;
}

// None is a separator.
template<class Holder>
Holder *holding(Holder *holder, const QList<QAction *> &actions)
{
    // Adding an action to a menu or toolbar doesn't hand it over: it stays the child of the widget
    // given to command(), so one action can stand in both and be enabled or hidden in one place.
    for (QAction *action : actions) {
        if (action)
            holder->QWidget::addAction(action);
        else
            holder->addSeparator();
    }
    return holder;
}

// QPlainTextEdit::print() holds the window until a long text is through, and can't be cancelled.
bool print(const QPlainTextEdit &text, QPrinter &printer)
{
    // One dialog serves both passes: its maximum is the number of blocks while pages are counted,
    // then the number of sheets while they are drawn.
    QProgressDialog progress(tr("Rendering pages..."), tr("Cancel"), 0, text.blockCount(), QApplication::activeWindow());
    progress.setWindowModality(Qt::ApplicationModal);
    progress.setMinimumDuration(500);
    progress.setValue(0);

    // The editor's font has to be set in pixels, as pixelSize() is -1 for one set in points. At 96
    // pixels to the inch a pixel is 0.75 point, so 16 pixels become 12 points, which keep their
    // size at any printer resolution.
    QFont font = text.font();
    font.setPointSizeF(font.pixelSize() * 0.75);
    // The margin is 2 cm in the printer's dots: at 300 dots per inch, 300 / 2.54 * 2 = 236.
    const double margin = printer.resolution() / 2.54 * 2, lineHeight = QFontMetricsF(font, &printer).lineSpacing();
    // The painter's origin is the corner of the printable area, not of the paper. If that area
    // starts 50 dots in, the paper starts at -50 and, with a margin of 236, the text at 186.
    const QRectF paper = printer.paperRect(QPrinter::DevicePixel).translated(-printer.pageRect(QPrinter::DevicePixel).topLeft())
                             .adjusted(margin, margin, -margin, -margin);
    // At least one, since the count of lines is divided by it below, even on paper smaller than
    // its margins.
    const int linesOnPage = std::max(int(paper.height() / lineHeight), 1);
    QTextOption wrapping;
    wrapping.setTabStopDistance(QFontMetricsF(font, &printer).horizontalAdvance(u' ') * 4);
    QTextBlock laidOut;
    std::unique_ptr<QTextLayout> layout; // kept, as one line can fill many pages
    // Lays out a block for the paper's width and keeps only the last one, so the reference holds
    // until another block is asked for. Both passes go through it, and so break lines at the same
    // places.
    const auto onPaper = [&](const QTextBlock &block) -> const QTextLayout & {
        if (laidOut == block)
            return *layout;
        laidOut = block;
        layout = std::make_unique<QTextLayout>(block.text(), font, &printer);
        // The screen's layout carries the colours of a syntax highlighter; they aren't part of the
        // block's text.
        layout->setFormats(block.layout()->formats());
        wrapping.setWrapMode(zqdlgs::WrapModeFor(block.text()));
        layout->setTextOption(wrapping);
        layout->beginLayout();
        // An empty block gets one line too, so blank lines keep their height on paper.
        for (QTextLine line = layout->createLine(); line.isValid(); line = layout->createLine())
            line.setLineWidth(paper.width());
        layout->endLayout();
        return *layout;
    };

    // Where a page begins. Drawing needs only this to start at any page, without going through
    // those before it.
    struct TPlace
    {
        QTextBlock block;
        int line; // of the several that a long one takes on paper
    };
    std::vector<TPlace> pages;
    int lines = 0, told = 0;
    for (QTextBlock block = text.document()->begin(); block.isValid() && !progress.wasCanceled(); block = block.next()) {
        for (int line = 0, count = onPaper(block).lineCount(); line < count; ++line) {
            if (lines++ % linesOnPage == 0)
                pages.push_back({block, line});
        }
        // Each report lets waiting events run, which takes time, but without any the Cancel button
        // would be dead. The block's number stays below the maximum; reaching it would make the
        // dialog reset itself before the drawing.
        if (lines - told > 1000) {
            told = lines;
            progress.setValue(block.blockNumber()); // also serves the window, if the value is a new one
        }
    }

    QPainter painter(&printer);
    painter.setFont(font);
    // Page numbers counted from 1, hence the - 1 below. If they were 3, 4, 5, the first sheet
    // would start at pages[2] and bear the number 3.
    const QList<int> sheets = zqHtmlPreview::SheetsOf(printer, int(pages.size()));
    progress.setMaximum(int(sheets.size()));
    for (int i = 0; i < sheets.size() && !progress.wasCanceled(); ++i) {
        progress.setValue(i);
        // The painter starts on a first page of its own, so a new one is needed only between
        // sheets.
        if (i)
            printer.newPage();
        auto [block, line] = pages[sheets[i] - 1];
        for (int drawn = 0; drawn < linesOnPage && block.isValid(); block = block.next(), line = 0) {
            // The layout leaves each line at its origin, so the height on the sheet comes from
            // drawn alone.
            for (const QTextLayout &shown = onPaper(block); line < shown.lineCount() && drawn < linesOnPage; ++line, ++drawn)
                shown.lineAt(line).draw(&painter, paper.topLeft() + QPointF(0, drawn * lineHeight));
        }
        // The number stands 1 cm below the text's area, halfway into the lower margin.
        painter.drawText(paper.adjusted(0, 0, 0, margin / 2), Qt::AlignRight | Qt::AlignBottom, QString::number(sheets[i]));
    }
    return !progress.wasCanceled();
}

// Shows what print() would put on paper, by letting it draw into the preview's printer. The text
// and the printer are the editor's and have to outlive this window; the action given as print does
// the real printing.
class TfrmPreview : public QDialog
{
public:
    TfrmPreview(QPlainTextEdit &text, QPrinter &printer, const Action &print) : QDialog(text.window())
    {
        setWindowTitle(tr("Print preview"));
        const auto pages = new QPrintPreviewWidget(&printer);
        const auto status = named("lblPage", styled("status", new QLabel));
        // The handler holds copies of pages and page, as go and what it refers to end with the
        // constructor. page is asked at each click, so it starts from the page shown then.
        const auto go = [&](const char *name, const QString &caption, const QString &picture, const QKeySequence &key, std::function<int()> page) {
            return command(this, name, caption, "main/navigate/" + picture, {key}, [=] { pages->setCurrentPage(page()); });
        };
        QAction *first = go("ac_First", tr("First page"), "first", Qt::Key_Home, [] { return 1; });
        QAction *previous = go("ac_Prev", tr("Previous page"), "previos", Qt::Key_PageUp, [=] { return pages->currentPage() - 1; });
        QAction *next = go("ac_Next", tr("Next page"), "next", Qt::Key_PageDown, [=] { return pages->currentPage() + 1; });
        QAction *last = go("ac_Last", tr("Last page"), "last", Qt::Key_End, [=] { return pages->pageCount(); });
        QAction *printing = command(this, "ac_Print", tr("Print"), "main/edit/print", {QKeySequence::Print}, print);
        // On page 1 of 5 the first two actions are off and the last two on, so no click can ask
        // for page 0 or 6.
        const auto showPlace = [=] {
            status->setText(tr("Page %1 of %2").arg(pages->currentPage()).arg(pages->pageCount()));
            for (QAction *back : {first, previous})
                back->setEnabled(pages->currentPage() > 1);
            for (QAction *on : {next, last})
                on->setEnabled(pages->currentPage() < pages->pageCount());
        };
        // Connected after the handler that command() has set, and Qt calls them in that order, so
        // the new page is already current here.
        for (const QAction *turning : {first, previous, next, last})
            connect(turning, &QAction::triggered, this, showPlace);
        // Runs whenever the preview needs its pages anew. The result is dropped: cancelling just
        // ends the drawing early.
        connect(pages, &QPrintPreviewWidget::paintRequested, &text, [&text](QPrinter *pages) { Notepane::print(text, *pages); });
        // The number of pages is known only after they have been drawn, so the label and the
        // actions are set again then.
        connect(pages, &QPrintPreviewWidget::previewChanged, this, showPlace);
        const auto bar = new QStatusBar;
        bar->addWidget(status);
        setLayout(fill(column({holding(new QToolBar(tr("Preview")), {first, previous, nullptr, next, last, nullptr, printing}), grow(pages), bar}, 0)));
        resize(text.window()->size());
    }
};

class TText : public SourceEdit
{
public:
    // Qt has no signal for this mode. It is called without a check, so it has to be set before the
    // first key arrives; makeStatusBar() does that.
    Action OnOverwriteMode;

private:
    void keyPressEvent(QKeyEvent *event) override
    {
        // Keys with a modifier go on too, so Shift+Tab or Ctrl+Insert keep what they do elsewhere.
        if (isReadOnly() || event->modifiers() || (event->key() != Qt::Key_Tab && event->key() != Qt::Key_Insert))
            return SourceEdit::keyPressEvent(event);
        if (event->key() == Qt::Key_Tab)
            return QPlainTextEdit::keyPressEvent(event); // some kinds of files need the character itself
        setOverwriteMode(!overwriteMode());
        OnOverwriteMode();
    }
};

// Open() of the base reads the file and calls Load(), which builds the text, the status bar and
// the commands. Saving goes through saveText() to the base's Save(), and each way of closing goes
// through reject().
class TfrmEditor : public TNotepane
{
public:
    using TNotepane::TNotepane;

    // With changes that couldn't be saved it stays open: they exist nowhere else.
    void reject() override
    {
        // A save shows its progress while events go on, so closing can be asked for in its middle.
        // It then cancels the transfer, and the window stays.
        if (m_saving)
            zqSTFilesCommon::CancelProgress(this);
        else if (!m_text->document()->isModified() || mayDropChanges())
            TNotepane::reject();
    }

private:
    void Load(const QByteArray &bytes, bool readOnly) override
    {
        // Kept for saveText(), which has to write the text in the charset it was read in.
        m_charset = PageCharset(bytes, IsPage());
        m_text = named("SynEdit", new TText);
        m_text->setFrameShape(QFrame::NoFrame);
        const QString text = m_charset.decode(bytes);
        readOnly ? m_text->setPlainText(text) : m_text->setSource(text); // which keeps each line end
        // Comes before makeCommands(), which chooses the commands by it, and before the flags
        // below, which it would replace. They let the keyboard move and select in a text that is
        // only viewed.
        m_text->setReadOnly(readOnly);
        m_text->setTextInteractionFlags(m_text->textInteractionFlags() | Qt::TextSelectableByKeyboard);

        const auto menus = new QMenuBar;
        const auto tools = new QToolBar;
        setLayout(fill(column({tools, grow(m_text), makeStatusBar()}, 0)));
        layout()->setMenuBar(menus);
        makeCommands(*menus, *tools);
        m_text->setFocus();
    }

    QWidget *makeStatusBar()
    {
        const auto bar = named("StatusBar", new QStatusBar);
        const auto place = new QLabel, modified = new QLabel, mode = new QLabel;
        for (QLabel *label : {place, modified, mode}) {
            label->setMinimumWidth(80);
            label->setAlignment(Qt::AlignCenter);
            bar->addWidget(styled("status", label));
        }
        // Both numbers count from 1, so the start of the text is shown as 1:1, padded to a fixed
        // width. The signals tell only of changes, hence the first call by hand.
        const auto update = [=, this] {
            const QTextCursor cursor = m_text->textCursor();
            place->setText(QString::asprintf("%6d:%3d", cursor.blockNumber() + 1, cursor.positionInBlock() + 1));
            modified->setText(m_text->document()->isModified() ? tr("Modified") : QString());
            mode->setText(m_text->isReadOnly() ? tr("ReadOnly") : m_text->overwriteMode() ? tr("Overwrite") : tr("Insert"));
        };
        connect(m_text, &QPlainTextEdit::cursorPositionChanged, bar, update);
        connect(m_text, &QPlainTextEdit::modificationChanged, bar, update);
        m_text->OnOverwriteMode = update;
        update();
        return bar;
    }

    void makeCommands(QMenuBar &menus, QToolBar &tools)
    {
        // Gives no replacement while a save runs: its bytes have been taken already, and
        // saveText() then marks the text as unmodified, so a change in between would pass for
        // saved.
        const auto finder = new FindDialog(m_text, [this](const QString &, const QString &with, int, int) {
            return m_saving ? std::nullopt : std::optional(with);
        });
        finder->setNotFound(tr("Cannot find %1"));
        connect(finder, &FindDialog::replacedAll, this, [finder](int count) {
            QMessageBox::information(finder, finder->windowTitle(), count == 1 ? tr("1 word is replaced") : tr("%1 words are replaced ").arg(count));
        });

        const auto add = [this](auto... arguments) { return command(m_text, arguments...); };
        using Keys = QList<QKeySequence>;
        const bool edits = !m_text->isReadOnly();
        QAction *save = add("ac_Save", tr("&Save"), "editor/save", Keys{QKeySequence::Save}, [this] { std::ignore = saveText(); });
        QAction *preview = add("ac_Preview", tr("Print preview"), "main/edit/preview", Keys{Qt::CTRL | Qt::SHIFT | Qt::Key_P},
                               [this] { showPreview(); });
        QAction *print = add("ac_Print", tr("Print"), "main/edit/print", Keys{QKeySequence::Print}, [this] { printText(); });
        QAction *exit = add("ac_Exit", tr("E&xit"), "", Keys{Qt::ALT | Qt::Key_X}, [this] { reject(); });
        QAction *undo = add("ac_EditUndo", tr("&Undo"), "editor/undo", Keys{QKeySequence::Undo, Qt::ALT | Qt::Key_Backspace}, [this] { m_text->undo(); });
        QAction *redo = add("ac_EditRedo", tr("&Redo"), "editor/redo", Keys{Qt::CTRL | Qt::Key_Y}, [this] { m_text->redo(); });
        QAction *cut = add("ac_EditCut", tr("Cu&t"), "editor/cut", Keys{QKeySequence::Cut}, [this] { m_text->cut(); });
        QAction *copy = add("ac_EditCopy", tr("&Copy"), "editor/copy", Keys{QKeySequence::Copy}, [this] { m_text->copy(); });
        QAction *paste = add("ac_EditPaste", tr("&Paste"), "editor/paste", Keys{QKeySequence::Paste}, [this] {
            if (m_text->canPaste()) // Qt would end the program
                m_text->paste();
        });
        // Without a selection this is disabled by follow() below, and the Delete key is left to
        // the text, which removes the next character.
        QAction *remove = add("ac_EditDelete", tr("&Delete"), "", Keys{Qt::Key_Delete}, [this] { m_text->textCursor().removeSelectedText(); });
        QAction *all = add("ac_EditSelectAll", tr("Select &All"), "", Keys{}, [this] { m_text->selectAll(); });
        QAction *again = add("ac_FindAgain", tr("Find again"), "", Keys{Qt::Key_F3}, [finder, edits] {
            FindDialog::hasText() ? finder->findNext() : finder->find(edits);
        });
        QAction *find = add("ac_Find", tr("Find..."), "editor/find", Keys{QKeySequence::Find}, [finder, edits] { finder->find(edits); });
        QAction *replace = add("ac_Replace", tr("Replace..."), "editor/replace", Keys{Qt::CTRL | Qt::Key_R}, [finder] { finder->replace(); });
        QAction *wrap = add("ac_Wrap", tr("Wrap"), "editor/wrap", Keys{Qt::Key_F2}, [this] {
            m_text->setLineWrapMode(m_text->lineWrapMode() == QPlainTextEdit::NoWrap ? QPlainTextEdit::WidgetWidth : QPlainTextEdit::NoWrap);
        });
        wrap->setCheckable(true);
        wrap->setVisible(!edits);
        // Qt also disables a hidden action, and with it its shortcut, so Ctrl+S does nothing in
        // the viewer.
        for (QAction *editing : {save, undo, redo, cut, paste, remove, replace})
            editing->setVisible(edits);

        // For signals that carry a bool. They come only on a change, so the actions start
        // disabled, which fits a text just loaded: unmodified, nothing to undo, nothing selected.
        const auto follow = [this](auto signal, const QList<QAction *> &actions) {
            for (QAction *action : actions) {
                action->setEnabled(false);
                connect(m_text, signal, action, &QAction::setEnabled);
            }
        };
        follow(&QPlainTextEdit::modificationChanged, {save});
        follow(&QPlainTextEdit::undoAvailable, {undo});
        follow(&QPlainTextEdit::redoAvailable, {redo});
        follow(&QPlainTextEdit::copyAvailable, {cut, copy, remove});
        const auto followClipboard = [this, paste] { paste->setEnabled(m_text->canPaste()); };
        // The clipboard outlives this window; with paste as the context the connection ends
        // together with the action.
        connect(QApplication::clipboard(), &QClipboard::dataChanged, paste, followClipboard);
        followClipboard();

        holding(menus.addMenu(tr("&File")), {save, nullptr, preview, print, nullptr, exit});
        holding(menus.addMenu(tr("&Edit")), {undo, redo, nullptr, find, again, replace, nullptr, wrap, nullptr, cut, copy, paste, remove, all});
        holding(&tools, edits ? QList<QAction *>{save, nullptr, preview, print, nullptr, undo, redo, nullptr, cut, copy, paste, nullptr, find, replace}
                              : QList<QAction *>{wrap, nullptr, preview, print, nullptr, copy, nullptr, find});
    }

    // True only when the text is saved, and on the server too if it came from there. After a
    // failure the text stays modified, so closing asks again.
    bool saveText()
    {
        if (m_saving)
            return false;
        // Set back on each way out. Until then it turns away a second save, replacements, and
        // closing.
        const QScopedValueRollback saving(m_saving, true);
        if (!Save([this] { return m_charset.encode(m_text->source(), false); }))
            return false;
        m_text->document()->setModified(false);
        return true;
    }

    bool mayDropChanges()
    {
        const QString file = fontMetrics().elidedText(Path, Qt::ElideMiddle, 250);
        QMessageBox box(QMessageBox::Question, tr("Edit"), tr("Text in \"%1\"\nhas been changed.\nDo you want to save changes?").arg(file),
                        QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel, this);
        const int answer = box.exec();
        // Yes lets the window close only if the save succeeds. Cancel, or closing the box, keeps
        // it open.
        return answer == QMessageBox::No || (answer == QMessageBox::Yes && saveText());
    }

    // Made at the first need and then kept, so the preview and the printing share one set of paper
    // settings.
    QPrinter &printer()
    {
        if (!m_printer)
            m_printer.emplace().setDocName(QFileInfo(Path).fileName());
        return *m_printer;
    }

    void showPreview()
    {
        zqHtmlPreview::FindPrintServer();
        TfrmPreview(*m_text, printer(), [this] { printText(); }).exec();
    }

    void printText()
    {
        zqHtmlPreview::FindPrintServer();
        // Runs after a cancelled dialog too, and once the dialog, declared later, is gone.
        const auto forget = qScopeGuard([this] { zqHtmlPreview::ForgetPrintChoices(printer()); });
        // The parent is the preview if printing was asked for there, otherwise the editor.
        QPrintDialog dialog(&printer(), QApplication::activeModalWidget());
        zqHtmlPreview::ProposePdf(dialog);
        if (dialog.exec() == QDialog::Accepted)
            zqHtmlPreview::PrintWhole(printer(), [this] { return print(*m_text, printer()); });
    }

    // Null until Load(), then owned by the window through its layout.
    TText *m_text = nullptr;
    PageCharset m_charset;
    std::optional<QPrinter> m_printer;
    bool m_saving = false;
};

} // namespace

TNotepane *NewEditor(QWidget *owner)
{
    return new TfrmEditor(owner);
}

} // namespace Notepane
