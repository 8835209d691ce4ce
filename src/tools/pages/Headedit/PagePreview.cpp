#include "Headedit/PagePreview.h"
#include "Headedit/PageTags.h"
#include "platform/network/Urls.h"
#include "zqSourceEdit/SourceEdit.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqStSkins/cssColors.h"
#include "zqUTF/EncodingUtils.h"
#include "zqUTF/ServerCode.h"
#include <QApplication>
#include <QElapsedTimer>
#include <QKeyEvent>
#include <QPainter>
#include <QRegularExpression>
#include <QScrollBar>
#include <array>

namespace Headedit {

using namespace zqStSkinCtrls;
using zqHtmlPreview::HtmlPage;

constexpr int LeastInterval = 200;

QWidget *makePreviewPlace()
{
    auto place = panel(fill(column({})));
    place->setMinimumHeight(120);
    return place;
}

// Laying out a page of megabytes would hold the window for seconds at each letter.
static qsizetype shownLength(const QString &page)
{
    constexpr int MostTags = 4000;
    qsizetype end = -1;
    for (int tags = 0; tags < MostTags; ++tags)
        if ((end = page.indexOf(u'<', end + 1)) < 0)
            return page.size();
    return end;
}

PagePreview::PagePreview(SourceEdit *source, Downloads *downloads)
    : HtmlView([](const QString &) {}), m_source(source)
{
    qDeleteAll(actions()); // to copy and select in the view alone, whatever is chosen in the source
    setAccessibleName(tr("Preview"));
    setAttribute(Qt::WA_InputMethodEnabled);
    m_from.isWebPage = true;
    m_from.web = [this, downloads](const QString &address) {
        return downloads->body(address, platform::isWebUrl(m_from.folder) ? m_from.folder : QString());
    };
    connect(downloads, &Downloads::finished, this, [this] { m_refresh.start(); });
    m_refresh.setSingleShot(true);
    m_refresh.setInterval(LeastInterval);
    connect(&m_refresh, &QTimer::timeout, this, &PagePreview::RefreshPreview);
    connect(source, &QPlainTextEdit::textChanged, this, [this] {
        if (!m_refresh.isActive())
            m_refresh.start();
    });
}

void PagePreview::setSources(const QString &folder, const QString &root)
{
    m_from.folder = folder;
    m_from.root = root;
}

// A page that takes long is shown again less often while somebody types.
void PagePreview::RefreshPreview()
{
    m_refresh.stop();
    m_stale = !isVisible();
    if (m_stale)
        return;
    QElapsedTimer time;
    time.start();
    const int top = verticalScrollBar()->value(), left = horizontalScrollBar()->value();
    const QString all = m_source->text(), text = zqUTF::MarkupOf(all.first(shownLength(all)), u' ');
    m_isCut = text.size() < all.size();
    m_letters = lettersOf(text);
    setPage(marked(text), m_from);
    findWords();
    verticalScrollBar()->setValue(top);
    horizontalScrollBar()->setValue(left);
    SyncSourceToPreview();
    Q_EMIT refreshed();
    m_refresh.setInterval(std::max(int(time.elapsed()), LeastInterval));
}

void PagePreview::showEvent(QShowEvent *event)
{
    HtmlView::showEvent(event);
    if (m_stale)
        RefreshPreview();
}

void PagePreview::resizeEvent(QResizeEvent *event)
{
    HtmlView::resizeEvent(event);
    findWords(); // lines that break elsewhere have other blanks
    SyncSourceToPreview(); // what is chosen stays in view
}

// A page's words end at these; a non-breaking blank is a letter of its word.
static bool isBlank(QChar c)
{
    return c == u' ' || (c >= u'\t' && c <= u'\r');
}

static const QString restOfTag = "(?:=\\s*(?:\"[^\"]*\"|'[^']*')|[^>])*+>"; // a quote too many is a letter

static QRegularExpression unseenOr(const QString &others)
{
    return QRegularExpression("<!--.*?(?:-->|$)|"
        "<(script|style|title|textarea|select|noscript|object|iframe|template|svg|math)\\b.*?(?:</\\1\\s*>|$)|" + others,
        QRegularExpression::CaseInsensitiveOption | QRegularExpression::DotMatchesEverythingOption);
}

namespace {

// The part of the page that somebody deletes or takes along in the view.
struct Chosen
{
    explicit Chosen(const SourceEdit &source);

    // What he doesn't see there, and tags whose other half lies outside: without its "</b>" all the rest of the page would be bold.
    QString stays;
    QString goes;
};

Chosen::Chosen(const SourceEdit &source)
{
    const QString part = source.textCursor().selectedText().replace(QChar::ParagraphSeparator, '\n');
    static const QRegularExpression markup = unseenOr(
        "\\x{FFFF}+|<(/?)(?!(?:br|hr|img|input|wbr)\\b)([a-z][^\\s/>]*)" + restOfTag);
    struct Tag
    {
        qsizetype from, length;
        QString name;
        bool isEnd;
    };
    std::vector<Tag> tags;
    for (const QRegularExpressionMatch &match : markup.globalMatch(zqUTF::MarkupOf(part, u'\uFFFF'))) {
        const Tag tag{match.capturedStart(), match.capturedLength(), match.captured(3).toLower(), match.capturedLength(2) > 0};
        const bool joins = !tag.isEnd && (tag.name == "p" || tag.name == "li"); // the rest of one with that of the next
        const bool isSame = !tags.empty() && !tag.name.isEmpty() && tags.back().name == tag.name;
        const bool isPair = isSame && tags.back().isEnd != tag.isEnd && (tag.isEnd || joins);
        if (isPair || (isSame && joins))
            tags.pop_back();
        if (!isPair)
            tags.push_back(tag);
    }
    // The words of two cells, or of a heading and its text, stay apart. Rows and cells without their table would break another one.
    static const QRegularExpression block("^(?:h[1-6]|p|div|li|d[dt]|t[dhr])$"),
        cells("(<table\\b(?:[^<]++|<(?!/?table\\b)|(?1))*+</table\\s*>)(*SKIP)(*FAIL)|(?:\\s*</?t(?:head|body|foot|[dhr])\\b[^<>]*>)+\\s*",
            QRegularExpression::CaseInsensitiveOption);
    qsizetype done = 0;
    for (const Tag &tag : tags) {
        goes += part.sliced(done, tag.from - done);
        if (tag.name.contains(block) && !goes.isEmpty() && !isBlank(goes.back()))
            goes += ' ';
        stays += part.sliced(tag.from, tag.length);
        done = tag.from + tag.length;
    }
    goes += part.sliced(done);
    goes.replace(cells, " ");
}

} // namespace

std::vector<PagePreview::Letter> PagePreview::lettersOf(const QString &source)
{
    static const QRegularExpression markup = unseenOr("</?[a-z!?]" + restOfTag + "|&(#?\\w+);");
    std::vector<Letter> letters;
    const auto plain = [&](int from, int to) {
        for (int i = from; i < to; ++i) {
            if (!isBlank(source[i])) // both halves of a letter have its whole place: nothing is typed between them, or deletes one
                letters.push_back({source[i].toLower(), i - source[i].isLowSurrogate(), i + 1 + source[i].isHighSurrogate()});
        }
    };
    int done = 0;
    for (auto matches = markup.globalMatch(source); matches.hasNext();) {
        const QRegularExpressionMatch match = matches.next();
        plain(done, int(match.capturedStart()));
        done = int(match.capturedEnd());
        if (match.capturedLength(2) <= 0)
            continue;
        for (const QChar c : zqUTF::DecodeAmpersand(match.captured())) {
            if (!isBlank(c))
                letters.push_back({c.toLower(), int(match.capturedStart()), done});
        }
    }
    plain(done, int(source.size()));
    return letters;
}

bool PagePreview::beginsWord(int letter) const
{
    return !letter || m_letters[size_t(letter)].from > m_letters[size_t(letter - 1)].to;
}

// The page hides some words, repeats others, and makes up its own: each from the source brings its place along.
QString PagePreview::marked(const QString &source) const
{
    QString marked;
    int done = 0;
    for (int i = 0; i < int(m_letters.size()); ++i) {
        if (const int from = m_letters[size_t(i)].from; beginsWord(i)) {
            marked.append(QStringView(source).mid(done, from - done)).append(zqHtmlPreview::MarkOfWord(i));
            done = from;
        }
    }
    return marked.append(QStringView(source).mid(done));
}

void PagePreview::findWords()
{
    const auto &words = page().words();
    const int end = int(m_letters.size());
    const auto isSame = [](QChar shown, const Letter &letter) { return shown.toLower() == letter.letter; };
    m_words.assign(words.size(), -1);
    int next = end;
    for (size_t i = 0; i < words.size(); ++i) {
        const QString &text = words[i].text;
        if (text.isEmpty() || isBlank(text[0]))
            continue;
        int first = words[i].mark;
        if (first < 0) // one of several Chinese letters, each of which is a word, or made up
            first = next < end && !beginsWord(next) ? next : end;
        next = first + int(text.size());
        if (next <= end && std::equal(text.begin(), text.end(), m_letters.begin() + first, isSame))
            m_words[i] = first;
        else
            next = end;
    }
}

int PagePreview::sourceOf(Place place) const
{
    if (place.word >= int(m_words.size()))
        return -1;
    if (const int first = m_words[size_t(place.word)]; first >= 0)
        return place.character ? m_letters[size_t(first + place.character - 1)].to : m_letters[size_t(first)].from;
    // A blank: its beginning is the end of the word before it.
    const int step = place.character ? 1 : -1;
    for (int word = place.word + step; word >= 0 && word < int(m_words.size()); word += step) {
        if (const int first = m_words[size_t(word)]; first >= 0)
            return step > 0 ? m_letters[size_t(first)].from : m_letters[size_t(first + lengthOf(word) - 1)].to;
    }
    // The page begins or ends with what isn't text there, as that of <noscript>.
    return m_letters.empty() ? -1 : place.character ? m_letters.back().to : m_letters.front().from;
}

PagePreview::Place PagePreview::placeOf(int source, Side side) const
{
    const auto after = std::ranges::partition_point(m_letters, [&](const Letter &letter) { return letter.to <= source; });
    int letter = int(after - m_letters.begin());
    const bool behind = letter > 0 && (side == Behind || letter == int(m_letters.size()));
    letter -= behind;
    Place place;
    int nearest = -1; // a text that a table holds beside its cells is shown before it
    for (int word = 0; word < int(m_words.size()); ++word) {
        if (const int first = m_words[size_t(word)]; first > nearest && first <= letter) {
            nearest = first;
            place = {word, std::min(letter - first + behind, lengthOf(word))};
        }
    }
    return place;
}

void PagePreview::SyncSourceToPreview()
{
    if (m_stale)
        return;
    const int from = m_source->selectionStart(), to = m_source->selectionEnd();
    const bool typedAtEnd = from == to && from > 0 && !isBlank(m_source->document()->characterAt(from - 1));
    const Place start = placeOf(from, typedAtEnd ? Behind : Before);
    select(start, from == to ? start : placeOf(to, Behind));
}

void PagePreview::SyncPreviewToSource()
{
    const auto [first, last] = std::minmax({selectedFrom(), selectedTo()});
    const int from = sourceOf(first), to = first == last ? from : sourceOf(last);
    if (from >= 0)
        m_source->select(from, std::max(from, to));
}

// What changes next is meant for the page as it is now, which may have been laid out for an earlier source.
void PagePreview::catchUp()
{
    if (m_refresh.isActive())
        RefreshPreview();
}

void PagePreview::mousePressEvent(QMouseEvent *event)
{
    catchUp();
    HtmlView::mousePressEvent(event);
    SyncPreviewToSource(); // the click may end a change elsewhere in the page, which moves the place
}

void PagePreview::mouseReleaseEvent(QMouseEvent *event)
{
    HtmlView::mouseReleaseEvent(event);
    SyncPreviewToSource();
}

void PagePreview::keyPressEvent(QKeyEvent *event)
{
    catchUp();
    const int key = event->key();
    const bool shift = event->modifiers() & Qt::ShiftModifier;
    const bool ctrl = event->modifiers() & Qt::ControlModifier;
    const bool toEnd = (key == Qt::Key_Home || key == Qt::Key_End) && !ctrl; // of the line
    if (ctrl && (key == Qt::Key_Left || key == Qt::Key_Right)) {
        chooseWord(key == Qt::Key_Right);
        if (!shift)
            select(selectedTo(), selectedTo());
        return SyncPreviewToSource();
    }
    if (toEnd || key == Qt::Key_Left || key == Qt::Key_Right || key == Qt::Key_Up || key == Qt::Key_Down) {
        moveCaret(key, shift);
        return;
    }
    const QString typed = event->text();
    const bool letter = !typed.isEmpty() && typed[0].isPrint() && !ctrl && !(event->modifiers() & Qt::AltModifier);
    const bool enter = key == Qt::Key_Return || key == Qt::Key_Enter;
    const bool erases = key == Qt::Key_Backspace || (key == Qt::Key_Delete && !shift); // with Shift it cuts
    const auto means = [event](QKeySequence::StandardKey keys) { return event->matches(keys); };
    if (means(QKeySequence::Copy))
        return copyChosen();
    if (means(QKeySequence::SelectAll))
        return chooseAll();
    if (means(QKeySequence::Undo) || means(QKeySequence::Redo)) { // wherever the source's cursor is
        means(QKeySequence::Undo) ? m_source->undo() : m_source->redo();
        return RefreshPreview();
    }
    // In the source, others would delete half tags, and Ctrl+K all the rest of a line.
    if (!letter && !enter && !erases && !means(QKeySequence::Cut) && !means(QKeySequence::Paste))
        return HtmlView::keyPressEvent(event);
    if (erases && ctrl && selectedFrom() == selectedTo())
        chooseWord(key == Qt::Key_Delete);
    edit([&] {
        if (letter)
            m_source->insertPlainText(typed.toHtmlEscaped());
        else if (enter)
            beginLine(shift ? "<br>" : "<p>");
        else if (erases)
            erase(key == Qt::Key_Delete);
        else
            QApplication::sendEvent(m_source, event);
    });
}

// Letters of several keys, such as those with an accent. The source shows them while they aren't complete.
void PagePreview::inputMethodEvent(QInputMethodEvent *event)
{
    QInputMethodEvent typed(event->preeditString(), event->attributes());
    typed.setCommitString(event->commitString().toHtmlEscaped(), event->replacementStart(), event->replacementLength());
    edit([&] { QApplication::sendEvent(m_source, &typed); });
}

// Before the text stand "<!DOCTYPE", "<?php" and the head: nobody means these who types in the preview, but the source's cursor is there
// until somebody has clicked, or has chosen all of it. False: the page has no place for text.
bool PagePreview::enterText()
{
    const int from = m_source->selectionStart(), to = m_source->selectionEnd(), first = m_letters.empty() ? -1 : m_letters.front().from;
    if (first >= 0 && from >= first)
        return true;
    const QString markup = MarkupOf(m_source->text());
    JXHtmlLib::TjxWideHTMLParser parser;
    parser.Parse(markup);
    const JXHtmlLib::TjxWideTagNode *body = parser.Root.Find(u"body");
    const int start = body ? EndOfTag(markup, *body) : 0;
    if (first >= 0 && (!body || from < start)) // else he has just emptied the page's first heading
        m_source->select(first, from == to ? first : std::clamp(to, first, m_letters.back().to));
    else if (from < start)
        m_source->select(start, start);
    return first >= 0 || body || from > 0 || markup.isEmpty();
}

// A search also finds what the page doesn't show, as the address of a link: who then types here hasn't chosen that.
bool PagePreview::showsChosen() const
{
    const int from = m_source->selectionStart(), to = m_source->selectionEnd();
    const auto begin = std::ranges::partition_point(m_letters, [&](const Letter &letter) { return letter.to <= from; });
    const auto end = std::ranges::partition_point(m_letters, [&](const Letter &letter) { return letter.from < to; });
    if (from == to || (begin != m_letters.begin() && (begin - 1)->to == from)) // blanks or tags behind a word
        return true;
    for (int word = 0; word < int(m_words.size()); ++word) {
        if (const int first = m_words[size_t(word)]; first >= 0 && first < end - m_letters.begin() && first + lengthOf(word) > begin - m_letters.begin())
            return true;
    }
    return false;
}

void PagePreview::chooseAll()
{
    selectAll();
    SyncPreviewToSource();
}

void PagePreview::copyChosen()
{
    m_source->setCopied(Chosen(*m_source).goes);
    m_source->copy();
    m_source->setCopied({});
}

bool PagePreview::enterChosen()
{
    if (m_source->isReadOnly())
        return false;
    catchUp();
    if (m_isCut && (m_letters.empty() || m_source->selectionEnd() > m_letters.back().to)) // nobody would see what changes
        return false;
    if (const int caret = sourceOf(selectedTo()); caret >= 0 && !showsChosen())
        m_source->select(caret, caret);
    return enterText() && !m_source->isReadOnly(); // a template's locked part may begin there
}

void PagePreview::edit(const std::function<void()> &change)
{
    if (!enterChosen())
        return;
    const int before = m_source->document()->revision();
    const Chosen chosen(*m_source);
    m_source->setCopied(chosen.goes);
    m_source->setPastesText(true);
    change();
    m_source->setPastesText(false);
    m_source->setCopied({});
    if (m_source->document()->revision() == before)
        return;
    if (!chosen.stays.isEmpty()) {
        QTextCursor cursor = m_source->textCursor();
        const int place = cursor.position();
        cursor.joinPreviousEditBlock();
        cursor.insertText(chosen.stays);
        cursor.endEditBlock();
        m_source->select(place, place);
    }
    RefreshPreview();
}

void PagePreview::beginLine(const QString &tag)
{
    static const QRegularExpression headingEnd("^(?:</\\w+>)*?</h[1-6]>", QRegularExpression::CaseInsensitiveOption);
    const int caret = m_source->selectionEnd();
    const auto end = headingEnd.match(m_source->text().mid(caret, 100));
    if (tag == "<p>" && caret == m_source->selectionStart() && end.hasMatch()) // the next paragraph is no part of the heading
        m_source->select(caret + int(end.capturedLength()), caret + int(end.capturedLength()));
    m_source->insertPlainText(tag);
    m_begun = m_source->textCursor();
    m_begun.movePosition(QTextCursor::Left, QTextCursor::MoveAnchor, int(tag.size()));
    m_begun.movePosition(QTextCursor::Right, QTextCursor::KeepAnchor, int(tag.size()));
    m_begun.setKeepPositionOnInsert(true);
}

// What the reader sees before or behind the caret, never a part of a tag.
void PagePreview::erase(bool behind)
{
    const int caret = m_source->selectionStart();
    if (caret != m_source->selectionEnd()) {
        m_source->insertPlainText({});
        return;
    }
    const QString begun = m_begun.selectedText(); // once that tag is gone, what is typed there
    if (!behind && m_begun.selectionEnd() == caret && (begun == "<p>" || begun == "<br>"))
        return m_begun.removeSelectedText();
    const auto after = std::ranges::partition_point(m_letters, [&](const Letter &letter) { return letter.to <= caret; });
    const Letter *letter = after == (behind ? m_letters.end() : m_letters.begin()) ? nullptr : &*(behind ? after : after - 1);
    const int from = behind ? caret : letter ? letter->to : std::max(caret - 1, 0), to = !behind ? caret : letter ? std::max(letter->from, caret) : caret + 1;
    // The nearest of these is meant, or else the letter beyond: a line's end, of which two paragraphs become one, a picture, or a blank. Server code
    // and the borders of other blocks stay; but the caret may stand behind its own block's end, and a <br> too many follow it.
    static const QRegularExpression parts = unseenOr(QString("\\s*(?:(^<p\\b%1|</(p|li)\\s*>\\s*<\\3\\b%1|<br\\b%1)"
        "|(?!</\\w+>(?:\\z|\\s*(?><!--.*?-->\\s*)*<br\\b))(</?(?:p|li|h[1-6]|div|t[dhr]|d[dt]|figcaption)\\b%1))\\s*"
        "|(\\x{FFFF})|(<img\\b%1|\\s)|</?[a-z]%1").arg(restOfTag));
    QRegularExpressionMatch nearest;
    for (const QRegularExpressionMatch &match : parts.globalMatch(zqUTF::MarkupOf(m_source->text(), u'\uFFFF').mid(from, to - from))) {
        if (match.lastCapturedIndex() > 1 && !(behind && nearest.hasMatch()))
            nearest = match;
    }
    for (const int goes : {2, 6}) {
        if (nearest.capturedLength(goes) > 0)
            return m_source->replace(from + int(nearest.capturedStart(goes)), int(nearest.capturedLength(goes)), {});
    }
    if (letter && !nearest.hasMatch())
        m_source->replace(letter->from, letter->to - letter->from, {});
}

// From the caret to the end of the word, or of the next one.
void PagePreview::chooseWord(bool behind)
{
    if (m_words.empty())
        return;
    const int step = behind ? 1 : -1, last = behind ? int(m_words.size()) - 1 : 0;
    Place to = selectedTo();
    const auto end = [&] { return behind ? lengthOf(to.word) : 0; };
    for (bool isOver = to.character != end(); !isOver && to.word != last;)
        isOver = m_words[size_t(to.word += step)] >= 0; // blanks aren't there
    to.character = end();
    select(selectedFrom(), to);
    SyncPreviewToSource();
}

void PagePreview::moveCaret(int key, bool extend)
{
    const auto &words = page().words();
    if (words.empty())
        return;
    Place to = selectedTo();
    const int step = key == Qt::Key_Left || key == Qt::Key_Up || key == Qt::Key_Home ? -1 : 1;
    const auto next = [&] {
        to.character += step;
        if (to.character >= 0 && to.character <= lengthOf(to.word))
            return true;
        int word = to.word + step;
        while (word >= 0 && word < int(words.size()) && page().seenPart(word).isNull())
            word += step;
        if (word < 0 || word >= int(words.size())) {
            to.character -= step;
            return false;
        }
        to.word = word;
        to.character = step > 0 ? std::min(1, lengthOf(to.word)) : std::max(lengthOf(to.word) - 1, 0);
        return true;
    };
    const QRect start = caret(to);
    Place best = to;
    if (key == Qt::Key_Left || key == Qt::Key_Right) {
        next();
    } else if (key == Qt::Key_Home || key == Qt::Key_End) {
        while (next() && std::abs(caret(to).y() - start.y()) < start.height() / 2)
            best = to;
        to = best;
    } else {
        int line = start.y(), least = INT_MAX;
        while (next()) {
            const QRect here = caret(to);
            if (std::abs(here.y() - start.y()) < start.height() / 2)
                continue;
            if (least == INT_MAX)
                line = here.y();
            else if (std::abs(here.y() - line) > here.height() / 2)
                break;
            if (const int away = std::abs(here.x() - start.x()); away < least) {
                least = away;
                best = to;
            }
        }
        to = best;
    }
    select(extend ? selectedFrom() : to, to);
    SyncPreviewToSource();
}

void PagePreview::paintEvent(QPaintEvent *event)
{
    HtmlView::paintEvent(event);
    if (!hasFocus() || selectedFrom() != selectedTo())
        return;
    QPainter painter(viewport());
    painter.fillRect(caret(selectedTo()).translated(-horizontalScrollBar()->value(), -verticalScrollBar()->value()),
        zqStSkins::HTMLToColor("ink"));
}

} // namespace Headedit

#include "moc_PagePreview.cpp"
