/*
 * Finds and replaces text in a plain text editor, with a dialog or, through findNext(), without
 * it. What is wanted lies in one Search shared by all dialogs; pattern() makes the expression of
 * it, and matches() runs that over the text and asks m_fitting for each replacement. rest() and
 * next() narrow this to a direction and, if wanted, to the selection kept in m_range. run() does
 * the work of the buttons: it decides where to start, then selects, asks or replaces. m_chosen and
 * m_wanted tell it whether it goes on with the last search or begins a new one.
 */
#include "zqSourceEdit/FindDialog.h"
#include "zqSourceEdit/PlainText.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Patterns.h"
#include "platform/objects/Typed.h"
#include "platform/objects/Text.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqUTF/EncodingUtils.h"
#include "zqUtils/uPropertyStorage.h"
#include <QApplication>
#include <QMessageBox>
#include <QRegularExpression>
#include <QTabBar>
#include <QTextBlock>

namespace zqSourceEdit {

using namespace zqStSkinCtrls;

namespace {

struct Search
{
    bool matchCase = false, wholeWords = false, fromCursor = true, selectionOnly = false, regularExpression = false;
    int direction = 0; // 1: backward
    QString text, with;
    QStringList texts, replacements; // last ones first
};

// Lives as long as the program, so a text entered for one editor can be searched for in the next.
Search &search()
{
    static Search last;
    return last;
}

QRegularExpression pattern()
{
    const Search &wanted = search();
    QString text = wanted.text;
    if (!wanted.regularExpression) {
        text.clear();
        const bool inWords = std::ranges::any_of(wanted.text, [](QChar c) { return c.isLetterOrNumber(); });
        for (const QChar c : wanted.text)
            text += zqUTF::PatternOf(c, inWords);
        if (!wanted.matchCase)
            text = platform::withTurkishCapitals(text);
        // Looks for the escaped blank in the finished pattern, so it has to run after the loop.
        // "new file" then also finds "new&nbsp;file", or "new" at the end of a line and "file"
        // indented on the next.
        static const QRegularExpression blank("(?<=\\S)\\\\ (?=\\S)"); // between words, where office programs wrap a page's lines
        text.replace(blank, "(?:\\h|&nbsp;|\\h*\\n\\s*)");
    }
    // The group keeps an expression such as "a|b" together; without it the word's beginning would
    // hold for "a" only and its end for "b" only.
    if (wanted.wholeWords)
        text = platform::WordBegin + "(?:" + text + ")" + platform::WordEnd;
    auto options = QRegularExpression::UseUnicodePropertiesOption | QRegularExpression::MultilineOption;
    if (!wanted.matchCase)
        options |= QRegularExpression::CaseInsensitiveOption;
    const QRegularExpression made(platform::LongMatches + text, options);
    if (!made.isValid())
        throw Exception(made.errorString());
    return made;
}

// "$1" to "$9" stand for the groups of the match. These may hold prices, such as "$15".
QString filled(const QString &with, const QRegularExpressionMatch &match)
{
    QString text;
    for (qsizetype i = 0; i < with.size(); ++i) {
        // Only one digit counts: "$15" is group 1 followed by "5". "$0", "$x" and a "$" at the end
        // give 0 here and stay as they are. The groups are put in during a single pass, so a "$"
        // inside them isn't taken for another group.
        const int group = with[i] == u'$' ? with.mid(i + 1, 1).toInt() : 0;
        text += group ? match.captured(group) : QString(with[i]);
        i += group > 0;
    }
    return text;
}

QComboBox *history(const char *name)
{
    auto box = named(name, new QComboBox);
    box->setEditable(true);
    box->setInsertPolicy(QComboBox::NoInsert);
    box->setMinimumWidth(320);
    return box;
}

// An empty text is taken over but not listed; an empty replacement deletes what was found. A
// repeated text moves to the front, and the eleventh drops out. Refilling the box makes the first
// entry current, which is the text just entered.
void remember(QComboBox *box, QString &text, QStringList &all)
{
    text = box->currentText();
    if (text.isEmpty())
        return;
    all.removeAll(text);
    all.prepend(text);
    all = all.mid(0, 10);
    box->clear();
    box->addItems(all);
}

} // namespace

FindDialog::FindDialog(QPlainTextEdit *source, Fitting fitting)
    : QDialog(source), m_source(source), m_fitting(std::move(fitting)), m_pages(new QTabBar), m_text(history("cbSearchText")),
      m_with(history("cbReplaceText"))
{
    setWindowTitle(tr("Find and Replace"));
    m_pages->addTab(tr("Find"));
    m_pages->addTab(tr("Replace"));
    m_pages->setDrawBase(false);
    m_pages->setExpanding(false);
    m_texts = form({{tr("&Find what:"), m_text}, {tr("&Replace with:"), m_with}});

    Search &wanted = search();
    auto options = column({editor(wanted.matchCase, tr("C&ase sensitive")), editor(wanted.wholeWords, tr("&Whole words only")),
        named("cbSearchFromCursor", editor(wanted.fromCursor, tr("Search from &cursor"))),
        named("cbSearchSelectedOnly", editor(wanted.selectionOnly, tr("&Selected text only"))),
        editor(wanted.regularExpression, tr("Regular e&xpression"))}, 4);
    const auto directions = radios(wanted.direction, {{tr("F&orward"), 0}, {tr("&Backward"), 1}});
    auto direction = column({QString(tr("Direction")), directions, stretch}, 4);

    auto next = named("btnFind", mainButton(tr("Find next"), [this] { run(Find); }));
    auto all = named("btnReplaceAll", button(tr("Replace all"), [this] { run(ReplaceAll); }));
    auto replaceNext = named("btnReplace", button(tr("Replace"), [this] { run(Replace); }));
    auto cancel = named("btnCancel", button(tr("Cancel"), [this] { reject(); }));
    m_finding = next;
    m_replacing = {replaceNext, all};
    auto fields = column({m_texts, row({options, space(24), direction, stretch})}, 12);
    setLayout(dialogLayout(nullptr, column({m_pages, fields}, 12), {stretch, all, replaceNext, next, cancel}));
    connect(m_pages, &QTabBar::currentChanged, this, &FindDialog::showPage);
    // The first tab became current before the connection was made, so its page has to be set up by
    // hand.
    showPage(0);
    zqUtils::storePlacement(this, "Headediter\\UI\\TFindReplaceDialog");
}

void FindDialog::showPage(int page)
{
    m_texts->setRowVisible(1, page == 1);
    m_finding->setVisible(page == 0);
    for (QPushButton *button : m_replacing)
        button->setVisible(page == 1);
    (page ? m_replacing[0] : m_finding)->setDefault(true);
    m_text->setFocus();
}

void FindDialog::find(bool canReplace)
{
    show(0, canReplace);
}

void FindDialog::replace()
{
    show(1, true);
}

bool FindDialog::hasText()
{
    return !search().text.isEmpty();
}

void FindDialog::show(int page, bool canReplace)
{
    const QTextCursor cursor = m_source->textCursor();
    const bool severalLines = m_source->document()->findBlock(cursor.selectionStart())
        != m_source->document()->findBlock(cursor.selectionEnd());
    // A selection within one line is taken as the text to find. One over several lines is taken as
    // the place to search in: the last text stays, and "Selected text only" is ticked below.
    takeSelection();
    m_pages->setTabVisible(1, canReplace);
    m_pages->setCurrentIndex(page);
    m_text->setEditText(cursor.hasSelection() && !severalLines ? cursor.selectedText() : search().text);
    m_with->setEditText(search().with);
    auto selectedOnly = findChild<QCheckBox *>("cbSearchSelectedOnly");
    selectedOnly->setEnabled(cursor.hasSelection());
    selectedOnly->setChecked(severalLines);
    QDialog::show();
    activateWindow();
    m_text->setFocus();
    m_text->lineEdit()->selectAll();
}

void FindDialog::takeSelection()
{
    m_chosen = m_range = m_source->textCursor();
    // The position goes to the start and the anchor to the end, because keepPositionOnInsert holds
    // for the position only. Replacing a match at the very start thus leaves the range beginning
    // before the new text, while its end moves along with the edits.
    m_range.setPosition(m_chosen.selectionEnd());
    m_range.setPosition(m_chosen.selectionStart(), QTextCursor::KeepAnchor);
    m_range.setKeepPositionOnInsert(true); // what takes the place of its first word belongs to it
    m_wanted.clear();
}

// A search that goes on starts at the edge of the selection, so the match just found isn't found
// again. A new one obeys the options, and the selection comes before "from cursor".
int FindDialog::start(bool backward, bool goesOn) const
{
    const QTextCursor cursor = m_source->textCursor();
    if (!goesOn && search().selectionOnly)
        return backward ? m_range.selectionEnd() : m_range.selectionStart();
    if (!goesOn && !search().fromCursor)
        return backward ? int(TextOf(m_source).size()) : 0;
    return backward ? cursor.selectionStart() : cursor.selectionEnd();
}

// The matches between the two places, in the order of the text.
std::vector<FindDialog::Match> FindDialog::matches(int from, int to, bool firstOnly) const
{
    const Search &wanted = search();
    std::vector<Match> all;
    const QString text = TextOf(m_source);
    // Runs over the whole text from an offset, not over a cut-out piece, so that word borders and
    // lookbehinds see what stands before `from`.
    auto found = pattern().globalMatch(text, from);
    while (found.hasNext()) {
        const auto match = found.next();
        from = int(match.capturedEnd());
        if (match.capturedEnd() > to || (firstOnly && !all.empty()))
            return all;
        const int start = int(match.capturedStart()), length = int(match.capturedLength());
        // Empty matches, such as those of "x*" where there is no x, are left out: nothing could be
        // selected.
        if (length)
            all.push_back({start, length, m_fitting(text, wanted.regularExpression ? filled(wanted.with, match) : wanted.with, start, length)});
    }
    if (!found.isValid() && from < text.size()) // PCRE gave up
        throw Exception(tr("The expression takes too long."));
    return all;
}

// Backward too, the matches are counted from the beginning, and next() takes the last of them. For
// "aa" in "aaaaa" they are at 0 and 2, so a search from the end finds 2, not 3.
std::vector<FindDialog::Match> FindDialog::rest(int at, bool backward, bool firstOnly) const
{
    const bool inSelection = search().selectionOnly && !m_range.isNull();
    const int from = inSelection ? m_range.selectionStart() : 0;
    const int to = inSelection ? m_range.selectionEnd() : m_source->document()->characterCount();
    return backward ? matches(from, at, false) : matches(std::max(at, from), to, firstOnly);
}

FindDialog::Match FindDialog::next(int at, bool backward) const
{
    const std::vector<Match> found = rest(at, backward, true);
    return found.empty() ? Match() : found.back();
}

// Looks against the direction of the search, from the far edge of the selection, and counts only
// matches that can be replaced.
bool FindDialog::isBehind(bool backward) const
{
    const QTextCursor cursor = m_source->textCursor();
    return std::ranges::any_of(rest(backward ? cursor.selectionEnd() : cursor.selectionStart(), !backward, false),
        [](const Match &match) { return match.replacement.has_value(); });
}

void FindDialog::select(const Match &match)
{
    QTextCursor cursor = m_source->textCursor();
    cursor.setPosition(match.from);
    cursor.setPosition(match.from + match.length, QTextCursor::KeepAnchor);
    // Remembered so that run() can tell this selection from one the user makes later.
    m_source->setTextCursor(m_chosen = cursor);
    m_source->ensureCursorVisible();
    Q_EMIT found();
}

void FindDialog::tellNothing(bool backward)
{
    const QString message = isBehind(backward) ? tr("There are no more matches in this direction")
        : m_notFound.isEmpty() ? tr("Text not found") : m_notFound.arg(search().text);
    QTextCursor cursor = m_source->textCursor();
    cursor.setPosition(backward ? cursor.selectionStart() : cursor.selectionEnd());
    m_source->setTextCursor(cursor);
    QApplication::beep();
    QMessageBox box(QMessageBox::Information, windowTitle(), message,
        QMessageBox::Ok, isVisible() ? static_cast<QWidget *>(this) : m_source->window());
    box.exec();
}

void FindDialog::findNext(bool backward)
{
    const Match match = next(
        backward ? m_source->textCursor().selectionStart() : m_source->textCursor().selectionEnd(), backward);
    if (match.from < 0)
        tellNothing(backward);
    else
        select(match);
}

void FindDialog::run(Mode mode)
{
    Search &wanted = search();
    remember(m_text, wanted.text, wanted.texts);
    if (mode != Find)
        remember(m_with, wanted.with, wanted.replacements);
    if (wanted.text.isEmpty()) {
        QApplication::beep();
        m_text->setFocus();
        return;
    }
    const QTextCursor cursor = m_source->textCursor();
    const auto placeOf = [](const QTextCursor &chosen) { return std::pair(chosen.selectionStart(), chosen.selectionEnd()); };
    if (cursor.hasSelection() && placeOf(cursor) != placeOf(m_chosen)) // the user has made another one
        takeSelection();
    const bool backward = wanted.direction;
    // Direction and replacement are missing on purpose: changing them goes on from the cursor,
    // while a change of anything listed starts anew.
    const QVariantList now{wanted.text, wanted.matchCase, wanted.wholeWords, wanted.fromCursor, wanted.selectionOnly, wanted.regularExpression};
    const bool goesOn = m_wanted == now;
    if (!goesOn)
        m_wanted.clear();
    Match match;
    try {
        int place = start(backward, goesOn && mode != ReplaceAll);
        if (mode == ReplaceAll && wanted.fromCursor && !wanted.selectionOnly && isBehind(backward)
            && QMessageBox::question(this, windowTitle(), tr("Do you also want to replace the matches on the other side of the cursor?")) == QMessageBox::Yes)
            place = backward ? int(TextOf(m_source).size()) : 0;
        match = next(place, backward);
        // What is selected, as it is when it was found last, is still to be replaced.
        const int from = cursor.selectionStart();
        // After a find, the match to replace is the selected one, but the search starts behind it.
        // With "cat cat" and the first word selected, `match` is at 4 and `chosen` at 0, so
        // `chosen` wins. A match that comes earlier in the search's direction keeps its turn.
        const Match chosen = next(from, false);
        const bool isFirst = match.from < 0 || (backward ? chosen.from > match.from : chosen.from < match.from);
        if (mode != Find && isFirst && chosen.from == from && chosen.length == cursor.selectionEnd() - from)
            match = chosen;
    } catch (const Exception &error) {
        tellWrong(m_text, error.text());
        return;
    }
    if (match.from < 0)
        return tellNothing(backward);
    m_wanted = mode == ReplaceAll ? QVariantList() : now;
    if (mode == Find)
        return select(match);

    // The edge from which rest() still includes this match, so that "Yes to all" replaces it along
    // with the others.
    int place = backward ? match.from + match.length : match.from;
    bool asks = mode == Replace;
    while (asks && match.from >= 0) {
        int answer = QMessageBox::No;
        // Without a replacement the match can't be replaced, so it is passed over as if answered
        // No, without a question.
        if (match.replacement) {
            select(match);
            answer = confirm(match);
        }
        if (answer == QMessageBox::Cancel)
            return;
        asks = answer != QMessageBox::YesToAll;
        if (!asks)
            break;
        if (answer == QMessageBox::Yes)
            replace({match});
        // Steps over the new text, or replacing "a" by "aa" would find its own result again. A
        // match at 10 with 3 characters goes on at 15 after 5 were put in, and at 13 after a No.
        place = backward ? match.from : match.from + int(answer == QMessageBox::Yes ? match.replacement->size() : match.length);
        match = next(place, backward);
    }
    if (!asks)
        Q_EMIT replacedAll(replace(rest(place, backward, false)));
    Q_EMIT found();
}

int FindDialog::replace(std::vector<Match> all)
{
    std::erase_if(all, [](const Match &match) { return !match.replacement; });
    QTextCursor edit = m_source->textCursor();
    edit.beginEditBlock();
    // From the last to the first, because each replacement moves only what stands behind it, and
    // the earlier positions stay right. The edit block makes it a single step to undo.
    for (size_t i = all.size(); i-- > 0;) {
        const Match &match = all[i];
        edit.setPosition(match.from);
        edit.setPosition(match.from + match.length, QTextCursor::KeepAnchor);
        edit.insertText(*match.replacement);
    }
    edit.endEditBlock();
    return int(all.size());
}

// Where the match can still be seen.
int FindDialog::confirm(const Match &match)
{
    QMessageBox box(QMessageBox::Question, tr("Confirm replace"),
        tr("Replace this occurrence of \"%1\"?").arg(TextOf(m_source).mid(match.from, match.length)),
        QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel | QMessageBox::YesToAll, m_source->window());
    box.adjustSize();
    const QRect line = m_source->cursorRect(), view = m_source->viewport()->rect();
    // Begins at the cursor but stays inside the view: in a view of 800, a box of 300 for a cursor
    // at 600 moves to 500. In the lower third the box goes above the line, otherwise below it.
    const int x = box.width() > view.width() ? (view.width() - box.width()) / 2 : std::min(line.x(), view.width() - box.width());
    const int y = line.bottom() > view.height() * 2 / 3 ? line.top() - 4 - box.height() : line.bottom() + 4;
    box.move(m_source->viewport()->mapToGlobal(QPoint(x, y)));
    return box.exec();
}

} // namespace zqSourceEdit

#include "moc_FindDialog.cpp"
