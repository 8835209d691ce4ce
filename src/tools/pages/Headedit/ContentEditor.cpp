/*
 * Builds the panel in which a page's HTML source is edited beside a simple preview of it. The
 * preview works on the source editor, so the tool bar, the menu and the shortcuts end in changes
 * to one text. Moves of the cursor lead to updateEditable and updateFormatButtons, which set what
 * may be changed and which buttons are down, while a refreshed preview starts a timer that ends in
 * countKeywords. Saving and searching are left to the owner through signals. Formatting and
 * counting are skipped while the panel is hidden.
 */
#include "Headedit/ContentEditor.h"
#include "Headedit/FormatTags.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkins/Pictures.h"
#include "zqUTF/ServerCode.h"
#include "zqie/PageViewer.h"
#include "zqwtool/PageText.h"
#include <QApplication>
#include <QClipboard>
#include <QColorDialog>
#include <QMenu>
#include <QMimeData>
#include <QShortcut>

namespace Headedit {

using namespace zqStSkinCtrls;

// The preview is given the source editor when it is made, so m_source has to be initialised before
// m_preview.
ContentEditor::ContentEditor(Downloads *downloads)
    : m_source(named("SynEdit1", new SourceEdit)), m_preview(named("Viewer", new PagePreview(m_source, downloads))),
      m_viewer(new zqie::PageViewer), m_views(new QStackedWidget), m_note(styled("status", new QLabel)),
      m_place(makePreviewPlace()), m_counts(named("dbgrOptimizationContent", new KeywordTable({}, KeywordTable::WithPlaces))),
      m_words(named("lbWordsInBody", new QLabel)), m_repeats(repeatsWarning("lbcWarnings"))
{
    m_source->setAccessibleName(tr("Source"));
    m_save = named("btnSaveContent", mainButton(tr("Save"), [this] { Q_EMIT save(); }));
    m_note->setContentsMargins(12, 4, 12, 4);
    auto simple = fill(column({grow(m_preview), m_note}, 0));
    // Added first, this gets index 0 and the viewer index 1, which setLookedAt relies on.
    m_views->addWidget(panel(simple));
    m_views->addWidget(m_viewer);
    showPreviewIn(m_place);
    auto views = named("Panel70", split(Qt::Vertical, {m_place, m_source}));
    views->setSizes({1000, 1000});
    auto last = row({m_words, tr("words in BODY"), space(8), m_repeats, stretch, m_save});
    auto sheet = group(tr("Content"), {makeToolBar(), grow(views), row({grow(m_counts)}), last});
    auto all = fill(column({grow(sheet)}));
    setLayout(all);

    connect(m_source, &QPlainTextEdit::cursorPositionChanged, this, [this] {
        updateEditable();
        updateFormatButtons();
        // Follows the cursor only when the user moves it in the source, so that selections coming
        // from the preview aren't sent back to it. While a refresh is pending the preview still
        // shows the former text, and places in the two wouldn't match.
        if (m_source->hasFocus() && !m_preview->isPending())
            m_preview->SyncSourceToPreview();
    });
    // A selection can be dropped without moving the cursor. cursorPositionChanged isn't emitted
    // then, and Cut would stay enabled.
    connect(m_source, &QPlainTextEdit::copyAvailable, this, &ContentEditor::updateEditable);
    connect(m_preview, &PagePreview::refreshed, this, [this] {
        m_note->setText(m_preview->isCut() ? tr("Simple view for editing, of the beginning of this long page. Browsers show it in its own design.")
                                           : tr("Simple view for editing. Browsers show the page in its own design."));
        updateFormatButtons();
        // Starting a running timer again sets it back, so a series of refreshes leads to one
        // count, half a second after the last.
        m_counting.start();
    });
    m_counting.setSingleShot(true);
    m_counting.setInterval(500); // after the last letter: a long page takes a moment
    connect(&m_counting, &QTimer::timeout, this, &ContentEditor::countKeywords);
    const auto key = [this](QKeySequence::StandardKey keys, Action action) { // all of them: on GNOME, F3 isn't the first
        auto made = new QShortcut(keys, this, nullptr, nullptr, Qt::WidgetWithChildrenShortcut);
        connect(made, &QShortcut::activated, this, std::move(action));
    };
    key(QKeySequence::Find, [this] { Q_EMIT find(); });
    key(QKeySequence::FindNext, [this] { Q_EMIT findNext(false); });
    key(QKeySequence::FindPrevious, [this] { Q_EMIT findNext(true); });
    // Text copied in another program must enable Paste too.
    connect(QApplication::clipboard(), &QClipboard::dataChanged, this, &ContentEditor::updateEditable);
    // The preview's own policy is set in showPreviewIn, because it depends on where the preview is
    // shown.
    m_source->setContextMenuPolicy(Qt::CustomContextMenu);
    for (QAbstractScrollArea *view : std::initializer_list<QAbstractScrollArea *>{m_source, m_preview}) {
        connect(view, &QWidget::customContextMenuRequested, this,
            [this, view](const QPoint &place) { showMenu(view->viewport()->mapToGlobal(place)); });
    }
}

// The menu of both views, since they have the same selection.
void ContentEditor::showMenu(const QPoint &place)
{
    QMenu *menu = m_source->createStandardContextMenu();
    menu->setAttribute(Qt::WA_DeleteOnClose);
    // Takes over an action of Qt's standard menu by its object name. Its former connections are
    // cut first, or the source would be changed twice. An action that the menu doesn't have is
    // skipped.
    const auto change = [&](const char *name, Action action) {
        if (auto found = menu->findChild<QAction *>(name)) {
            found->disconnect(SIGNAL(triggered(bool)));
            connect(found, &QAction::triggered, this, std::move(action));
        }
    };
    change("edit-cut", [this] { cut(); });
    change("edit-copy", [this] { copy(); });
    change("edit-paste", [this] { paste(); });
    // Inserting an empty text removes the selection.
    change("edit-delete", [this] { replaceChosen([this] { m_source->insertPlainText({}); }); });
    change("select-all", [this] { m_preview->hasFocus() ? m_preview->chooseAll() : m_source->selectAll(); });
    menu->addSeparator();
    const QString key = QKeySequence(QKeySequence::Find).toString(QKeySequence::NativeText);
    menu->addAction(zqStSkins::icon("editor/find"), tr("Find") + '\t' + key, this, &ContentEditor::find);
    menu->popup(place);
}

// In the view that the user works in.
void ContentEditor::replaceChosen(const std::function<void()> &change)
{
    // A change made from the preview has to go through its edit, which gets the change as a
    // function; from the source it is applied directly.
    if (m_preview->hasFocus())
        m_preview->edit(change);
    else
        change();
}

QLayout *ContentEditor::makeToolBar()
{
    // The key is only named in the tool tip here. Binding it is left to the editor or to a
    // separate QShortcut.
    const auto tool = [](const char *name, const QString &text, const QString &picture, Action action, QKeySequence key = {}) {
        QToolButton *button = named(name, toolButton(picture, text, std::move(action)));
        if (!key.isEmpty())
            button->setToolTip(text + " (" + key.toString(QKeySequence::NativeText) + ')');
        return button;
    };
    auto undo = tool("actContentUndo", tr("Undo"), "editor/undo", [this] { m_source->undo(); }, QKeySequence::Undo);
    auto redo = tool("actContentRedo", tr("Redo"), "editor/redo", [this] { m_source->redo(); }, QKeySequence::Redo);
    new QShortcut(QKeySequence("Ctrl+Y"), this, redo, &QToolButton::click, Qt::WidgetWithChildrenShortcut); // as in office programs
    // The signals below report changes only, so the state of an empty history is set by hand.
    undo->setEnabled(false);
    redo->setEnabled(false);
    connect(m_source, &QPlainTextEdit::undoAvailable, undo, &QWidget::setEnabled);
    connect(m_source, &QPlainTextEdit::redoAvailable, redo, &QWidget::setEnabled);
    m_cut = tool("actContentCut", tr("Cut"), "editor/cut", [this] { cut(); }, QKeySequence::Cut);
    // The local variable hides the method of the same name, hence this->copy(); the same goes for
    // find.
    auto copy = tool("actContentCopy", tr("Copy"), "editor/copy", [this] { this->copy(); }, QKeySequence::Copy);
    copy->setEnabled(false);
    connect(m_source, &QPlainTextEdit::copyAvailable, copy, &QWidget::setEnabled);
    m_paste = tool("actContentPaste", tr("Paste"), "editor/paste", [this] { paste(); }, QKeySequence::Paste);
    auto find = tool("actContentFind", tr("Find"), "editor/find", [this] { Q_EMIT this->find(); }, QKeySequence::Find);
    const auto format = [&](const char *name, const QString &text, const char *picture, const QString &tag, QKeySequence key) {
        QToolButton *button = tool(name, text, picture, {}, key);
        new QShortcut(key, this, button, &QToolButton::click, Qt::WidgetWithChildrenShortcut); // its own would wait for a tenth of a second
        button->setCheckable(true);
        // clicked comes from the user alone. With toggled, each setChecked in updateFormatButtons
        // would change the page again.
        connect(button, &QToolButton::clicked, this, [this, tag](bool on) { toggleTag(tag, on); });
        return m_tags[tag] = button;
    };
    auto bold = format("actContentBold", tr("Bold"), "editor/bold", "B", QKeySequence::Bold);
    auto italic = format("actContentItalic", tr("Italic"), "editor/italic", "I", QKeySequence::Italic);
    auto underline = format("actContentUnderline", tr("Underline"), "editor/underline", "U", QKeySequence::Underline);
    m_palette = tool("actContentPalette", tr("Palette"), "editor/palette", [this] { wrapTextColor(); });
    auto bar = row({undo, redo, space(8), m_cut, copy, m_paste, space(8), find, space(8), bold, italic, underline, m_palette,
        stretch});
    bar->setSpacing(2);
    return bar;
}

// Moves the same views to another place, such as one outside this panel; adding them to a layout
// takes them out of the former one. The editing menu is offered only in the panel's own place.
void ContentEditor::showPreviewIn(QWidget *place)
{
    place->layout()->addWidget(m_views);
    m_preview->setContextMenuPolicy(place == m_place ? Qt::CustomContextMenu : Qt::DefaultContextMenu);
    // Qt hides a widget when it gets another parent.
    m_views->show();
}

void ContentEditor::setLookedAt(bool only)
{
    m_views->setCurrentIndex(only);
}

// The function tells for a position in the source whether it is locked; an empty one locks
// nothing. The buttons are updated at once, since the cursor may already stand in a locked place.
void ContentEditor::setProtected(bool readOnly, std::function<bool(int)> locked)
{
    m_readOnly = readOnly;
    m_locked = std::move(locked);
    m_source->setLocked(m_locked);
    updateEditable();
}

void ContentEditor::setChanged(bool changed)
{
    m_save->setEnabled(changed);
}

void ContentEditor::updateEditable()
{
    const int from = m_source->selectionStart(), to = m_source->selectionEnd();
    bool locked = m_readOnly;
    // The end is included, so a cursor without a selection is checked too: from 5 to 5 asks once,
    // about 5. The first locked place settles it for the whole selection.
    for (int place = from; m_locked && !locked && place <= to; ++place)
        locked = m_locked(place);
    m_source->setReadOnly(locked);
    // setReadOnly replaces these flags. Without the keyboard among them, the arrow keys couldn't
    // take the cursor out of a locked place again.
    m_source->setTextInteractionFlags(m_source->textInteractionFlags() | Qt::TextSelectableByKeyboard);
    m_cut->setEnabled(!locked && from != to);
    const QMimeData *copied = QApplication::clipboard()->mimeData(); // asked for its kind alone: it may be long, and in another program
    m_paste->setEnabled(!locked && copied && copied->hasText());
    m_palette->setEnabled(!locked);
    for (QToolButton *button : std::as_const(m_tags))
        button->setEnabled(!locked);
}

void ContentEditor::toggleTag(const QString &tag, bool wanted)
{
    // With the focus in the preview, its selection must first be carried over to the source, and
    // nothing is changed if that fails.
    const bool mayChange = !m_preview->hasFocus() || m_preview->enterChosen();
    const QString page = m_source->text();
    const int from = m_source->selectionStart(), to = m_source->selectionEnd();
    if (mayChange && IsFormatTagAt(page, tag, from, to) != wanted) {
        const TextChange change = ToggleFormatTag(page, tag, from, to, wanted);
        m_source->replace(change.from, change.length, change.text);
        // These positions count in the new text, so they are valid only after the replacement.
        m_source->select(change.selectFrom, change.selectTo);
    }
    // Needed even if nothing was changed: the click has already switched the button, which must
    // again show the state of the text.
    updateFormatButtons();
}

void ContentEditor::wrapTextColor()
{
    // Asked before the dialog opens, since that takes the focus and the preview would no longer
    // seem to be in use.
    if (m_preview->hasFocus() && !m_preview->enterChosen())
        return;
    const QColor color = QColorDialog::getColor(Qt::black, this);
    if (!color.isValid())
        return;
    const int from = m_source->selectionStart(), length = m_source->selectionEnd() - from;
    const QString open = "<font color=\"" + color.name().toUpper() + "\">", close = "</font>";
    const QString text = InEachCell(m_source->text().mid(from, length), open, close);
    m_source->replace(from, length, open + text + close);
    // The opening tag has 22 characters, so a word of three letters chosen at 10 is selected again
    // from 32 to 35. The size is taken from text and not from length, because InEachCell may have
    // made it longer.
    m_source->select(from + int(open.size()), from + int(open.size() + text.size()));
}

void ContentEditor::updateFormatButtons()
{
    if (!isVisible())
        return;
    // Fetched once for all buttons, since the page may be long.
    const QString page = m_source->text();
    for (auto button = m_tags.cbegin(); button != m_tags.cend(); ++button)
        button.value()->setChecked(IsFormatTagAt(page, button.key(), m_source->selectionStart(), m_source->selectionEnd()));
}

void ContentEditor::setKeywords(const QStringList &keywords)
{
    // Kept even while the panel is hidden and the count is skipped, so that the next count uses
    // them.
    m_keywords = keywords;
    countKeywords();
}

void ContentEditor::countKeywords()
{
    if (!isVisible())
        return;
    JXHtmlLib::TjxWideHTMLParser parser;
    parser.Parse(zqUTF::MarkupOf(m_source->text(), u' '));
    // If the page has no body tag, the whole tree is counted below, and then the title and these
    // other parts would be taken for visible text.
    for (const QStringView unseen : {u"title", u"script", u"style", u"template", u"noframes"})
        zqwtool::WideDeleteFromTree(parser.Root, unseen);
    const JXHtmlLib::TjxWideTagNode *body = parser.Root.Find(u"body"); // its tag may be left out
    const QString text = zqwtool::RawText(body ? *body : parser.Root).replace(zqwtool::Border, u'|'); // no phrase repeats from a heading to its text
    m_words->setText(QString::number(zqwtool::GetWordCnt(zqwtool::PrepareText(text))));
    // The call fills the table, and its result decides whether the warning about repeats is shown.
    m_repeats->setVisible(m_counts->count(m_keywords, text));
}

} // namespace Headedit

#include "moc_ContentEditor.cpp"
