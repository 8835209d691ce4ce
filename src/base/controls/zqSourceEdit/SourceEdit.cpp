/*
 * Edits a page's source as plain text with line numbers and coloured markup. setSource() notes the
 * page's line ends before the document turns them into blocks, and source() puts them back, while
 * text() has '\n' between lines. The highlighter works block by block and hands its state at the
 * end of a line to the next one. It also holds the test for locked places, which replace(),
 * Backspace and Delete ask before they change anything. The numbers are a child widget in the left
 * margin that calls back into the edit to paint.
 */
#include "zqSourceEdit/SourceEdit.h"
#include "zqSourceEdit/PlainText.h"
#include "zqStSkins/cssColors.h"
#include <QMimeData>
#include <QPainter>
#include <QRegularExpression>
#include <QScrollBar>
#include <QSyntaxHighlighter>
#include <QTextBlock>
#include <QTextDocumentFragment>

namespace zqSourceEdit {

namespace {

constexpr int LineEndProperty = QTextFormat::UserProperty; // of a line whose end before it isn't the page's usual one
constexpr int Indent = 4;
constexpr int LongestColoured = 300'000; // each colour in a line makes all of it slower

// The view points into the text given to linesOf(), which has to outlive the list.
struct Line
{
    QStringView end; // before it
    int start;
};

// QPlainTextEdit begins a new line at each of these.
std::vector<Line> linesOf(QStringView text)
{
    std::vector<Line> lines;
    for (int i = 0; i < text.size(); ++i) {
        const QChar c = text[i];
        if (c != '\n' && c != '\r' && c != QChar::ParagraphSeparator && c != QChar(0xfdd0) && c != QChar(0xfdd1))
            continue;
        // "\r\n" is one end: "a\r\nb\nc" gives "\r\n" with start 3 and "\n" with start 5. The
        // first line has no end before it, so it has no entry.
        const int length = c == '\r' && i + 1 < text.size() && text[i + 1] == '\n' ? 2 : 1;
        lines.push_back({text.mid(i, length), i + length});
        i += length - 1;
    }
    return lines;
}

} // namespace

class SourceEdit::Numbers : public QWidget
{
public:
    explicit Numbers(SourceEdit *edit) : QWidget(edit), m_edit(edit) {}

private:
    void paintEvent(QPaintEvent *event) override { m_edit->paintNumbers(*event); }
    SourceEdit *m_edit;
};

class SourceEdit::Colours : public QSyntaxHighlighter
{
public:
    explicit Colours(QTextDocument *page) : QSyntaxHighlighter(page) {}
    std::function<bool(int place)> isLocked;

private:
    // These are the block states that Qt keeps and also the indices into the colours in paint(),
    // so both have to stay in the same order.
    enum State { Text, Comment, Tag, DoubleQuoted, SingleQuoted, Script, Style };

    void highlightBlock(const QString &line) override
    {
        // Qt reports -1 before the first block, which becomes Text.
        int state = std::max(previousBlockState(), int(Text));
        for (int i = 0; i < line.size();) {
            const int from = i;
            // Lines too long to be coloured are scanned all the same, as the lines after them need
            // the state.
            const int shown = next(line, i, state);
            if (shown != Text && line.size() < LongestColoured)
                paint(from, i - from, shown);
        }
        // Comes after the tokens so that its colour replaces theirs. The test gets places in the
        // document, not in the line, and is asked for each character.
        if (isLocked) {
            for (int i = 0; i < line.size(); ++i) {
                if (isLocked(currentBlock().position() + i))
                    paint(i, 1, Comment);
            }
        }
        // When this differs from the state before, Qt highlights the next block too, so an opened
        // comment recolours what follows.
        setCurrentBlockState(state);
    }

    // Goes to the end of the next token and tells how to show it.
    int next(const QString &line, int &i, int &state) const
    {
        const auto until = [&](const QString &end, int after) {
            const auto found = line.indexOf(end, i, Qt::CaseInsensitive);
            i = int(found < 0 ? line.size() : found + end.size());
            // Returns the old state, since the token just passed still belongs to it, and only
            // then sets the new one. Without an end in this line the state stays for the next.
            return std::exchange(state, found < 0 ? state : after);
        };
        switch (state) {
        case Comment: return until("-->", Text);
        case DoubleQuoted: return until("\"", Tag);
        case SingleQuoted: return until("'", Tag);
        case Script:
        case Style: {
            const auto end = line.indexOf(state == Script ? "</script" : "</style", i, Qt::CaseInsensitive);
            // Stops before the end tag, not behind it, so that the next call reads "</script" as a
            // tag.
            i = int(end < 0 ? line.size() : end);
            if (end >= 0)
                state = Text;
            return Script;
        }
        case Tag:
            if (line[i] == '"' || line[i] == '\'') {
                state = line[i++] == '"' ? DoubleQuoted : SingleQuoted;
                return DoubleQuoted;
            }
            if (line[i++] == '>') {
                state = Text;
                // The tag from behind its '<' to its '>', as in "script src=x>"; an end tag gives
                // "/script>" and so opens nothing. If the '<' is in an earlier line, lastIndexOf()
                // gives -1 and this begins at the start of the line.
                const auto tag = QStringView(line).first(i).sliced(line.lastIndexOf('<', i - 1) + 1);
                if (tag.startsWith(u"script", Qt::CaseInsensitive) && !tag.endsWith(u"/>"))
                    state = Script;
                else if (tag.startsWith(u"style", Qt::CaseInsensitive))
                    state = Style;
            }
            return Tag;
        default:
            // Here and for a tag only the state changes; i stays, and the next call consumes the
            // token.
            if (QStringView(line).mid(i).startsWith(u"<!--"))
                return state = Comment;
            // The '<' in "a < b" remains text, as a blank follows it.
            if (line[i] == '<' && i + 1 < line.size() && (line[i + 1].isLetter() || line[i + 1] == '/' || line[i + 1] == '!'))
                return state = Tag;
            // Searches from i + 1 so that a '<' that opens nothing is passed; from i the loop
            // would never get on.
            const auto found = line.indexOf('<', i + 1);
            i = int(found < 0 ? line.size() : found);
            return Text;
        }
    }

    void paint(int from, int length, int what)
    {
        const char *colors[] = {"ink", "ink3", "accent", "ok", "ok", "err", "err"};
        setFormat(from, length, zqStSkins::HTMLToColor(colors[what]));
    }
};

SourceEdit::SourceEdit() : m_numbers(new Numbers(this)), m_colours(new Colours(document()))
{
    QFont fixed({"Noto Sans Mono", "DejaVu Sans Mono"});
    fixed.setPixelSize(13);
    setFont(fixed);
    setLineWrapMode(NoWrap);
    setTabStopDistance(QFontMetricsF(fixed).horizontalAdvance(' ') * Indent);
    // The margin grows with the digits of the last line's number.
    connect(this, &QPlainTextEdit::blockCountChanged, this, [this] { setViewportMargins(numbersWidth(), 0, 0, 0); });
    connect(this, &QPlainTextEdit::updateRequest, this, [this](const QRect &rect, int dy) {
        if (dy)
            m_numbers->scroll(0, dy);
        else
            m_numbers->update(0, rect.y(), m_numbers->width(), rect.height());
    });
    // The signal comes only when the count changes, so the first margin is set here, after the
    // font that it is measured with.
    setViewportMargins(numbersWidth(), 0, 0, 0);
}

void SourceEdit::setSource(const QString &page)
{
    const std::vector<Line> lines = linesOf(page);
    QMap<QString, int> count;
    for (const Line &line : lines)
        ++count[line.end.toString()];
    m_lineEnd = "\r\n";
    int most = 0;
    // With equal counts the first in the map's order wins, so "\n" comes before "\r\n". A page
    // without line ends keeps the "\r\n" from above.
    for (auto each = count.cbegin(); each != count.cend(); ++each) {
        if (each.value() > most) {
            most = each.value();
            m_lineEnd = each.key();
        }
    }
    m_mixed = count.size() > 1;
    setPlainText(page);
    if (!m_mixed)
        return;
    // Marking the lines must be neither a step that the user can undo nor a change to save.
    document()->setUndoRedoEnabled(false);
    QTextBlock block = document()->begin();
    for (const Line &line : lines) {
        // Moves on before the first use, because the first entry is the end before the second
        // block.
        block = block.next();
        if (line.end == m_lineEnd)
            continue;
        QTextBlockFormat format;
        format.setProperty(LineEndProperty, line.end.toString());
        QTextCursor(block).setBlockFormat(format);
    }
    document()->setUndoRedoEnabled(true);
    document()->setModified(false);
}

QString SourceEdit::text() const
{
    return TextOf(this);
}

QString SourceEdit::source() const
{
    if (!m_mixed)
        return document()->toRawText().replace(QChar::ParagraphSeparator, m_lineEnd);
    QString page = document()->begin().text();
    for (QTextBlock block = document()->begin().next(); block.isValid(); block = block.next()) {
        const QString end = block.blockFormat().stringProperty(LineEndProperty);
        page += end.isEmpty() ? m_lineEnd : end;
        page += block.text();
    }
    return page;
}

void SourceEdit::select(int from, int to)
{
    QTextCursor cursor = textCursor();
    // The count includes the closing paragraph separator, so this is the last place a cursor can
    // have: 0 in an empty document.
    const int last = document()->characterCount() - 1;
    cursor.setPosition(std::clamp(from, 0, last));
    cursor.setPosition(std::clamp(to, 0, last), QTextCursor::KeepAnchor);
    setTextCursor(cursor);
}

void SourceEdit::replace(int from, int length, const QString &with)
{
    // Does nothing, without telling the caller, if either end is locked. Both ends have to be
    // places in the document, as nothing clamps them here.
    if (m_colours->isLocked && (m_colours->isLocked(from) || m_colours->isLocked(from + length)))
        return;
    QTextCursor cursor(document());
    cursor.setPosition(from);
    cursor.setPosition(from + length, QTextCursor::KeepAnchor);
    cursor.insertText(with);
}

void SourceEdit::setLocked(std::function<bool(int)> locked)
{
    m_colours->isLocked = std::move(locked);
    m_colours->rehighlight();
}

void SourceEdit::keyPressEvent(QKeyEvent *event)
{
    if (isReadOnly())
        return QPlainTextEdit::keyPressEvent(event);
    const bool back = event->key() == Qt::Key_Backspace;
    if (m_colours->isLocked && !textCursor().hasSelection() && (back || event->key() == Qt::Key_Delete)) {
        // Only a copy moves to where the deletion would end; the edit's own cursor stays.
        QTextCursor erased = textCursor();
        const bool word = event->modifiers() & Qt::ControlModifier;
        erased.movePosition(back ? (word ? QTextCursor::PreviousWord : QTextCursor::PreviousCharacter)
                                 : (word ? QTextCursor::NextWord : QTextCursor::NextCharacter));
        if (m_colours->isLocked(erased.position()))
            return; // a template's marker
    }
    if (event->key() == Qt::Key_Tab && !event->modifiers()) {
        // Fills up to the next multiple of Indent: 3 blanks in column 5, 4 in column 8.
        insertPlainText(QString(Indent - textCursor().positionInBlock() % Indent, ' '));
    } else if ((event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter) && !event->modifiers()) {
        // Only blanks left of the cursor are repeated. Enter in column 2 of a line indented by 4
        // inserts 2, and the other 2 move down with the rest.
        const QString before = textCursor().block().text().left(textCursor().positionInBlock());
        static const QRegularExpression blanks("^[ \t]*");
        insertPlainText('\n' + blanks.match(before).captured());
        ensureCursorVisible();
    } else {
        QPlainTextEdit::keyPressEvent(event);
    }
}

// insertFromMimeData() prefers this format, so markup copied here is pasted as it was and not
// escaped.
static const QString Markup = QStringLiteral("application/x-sorvane-markup");

// Qt's own makes plain blanks of those that don't break.
QMimeData *SourceEdit::createMimeDataFromSelection() const
{
    auto copied = new QMimeData;
    if (m_copied.isNull()) {
        copied->setText(textCursor().selectedText().replace(QChar::ParagraphSeparator, '\n'));
        copied->setData(Markup, copied->text().toUtf8());
        return copied;
    }
    copied->setData(Markup, m_copied.toUtf8());
    copied->setHtml("<meta charset=\"utf-8\">" + m_copied); // for letters and text documents; a page's title would show the tags
    // Images leave an object replacement character in the plain text, which is removed.
    copied->setText(QTextDocumentFragment::fromHtml(m_copied).toPlainText().remove(QChar::ObjectReplacementCharacter));
    return copied;
}

void SourceEdit::insertFromMimeData(const QMimeData *pasted)
{
    static const QRegularExpression last("\n+$");
    QMimeData markup;
    if (pasted->hasFormat(Markup))
        markup.setText(QString::fromUtf8(pasted->data(Markup)));
    else if (m_pastesText)
        markup.setText(pasted->text().remove('\r').remove(last).toHtmlEscaped().replace('\n', "<br>\n"));
    QPlainTextEdit::insertFromMimeData(markup.hasText() ? &markup : pasted);
}

int SourceEdit::numbersWidth() const
{
    // Room for at least three digits keeps the margin steady up to 999 lines. The 16 pixels
    // include the 8 that paintNumbers() leaves at the right.
    return fontMetrics().horizontalAdvance('0') * std::max(int(QString::number(blockCount()).size()), 3) + 16;
}

void SourceEdit::resizeEvent(QResizeEvent *event)
{
    QPlainTextEdit::resizeEvent(event);
    const QRect inside = contentsRect();
    m_numbers->setGeometry(inside.left(), inside.top(), numbersWidth(), inside.height());
}

// Other tabs choose places in it while it has no size, which scrolls anywhere.
void SourceEdit::showEvent(QShowEvent *event)
{
    QPlainTextEdit::showEvent(event);
    const auto settle = [this] {
        horizontalScrollBar()->setValue(0);
        ensureCursorVisible();
    };
    // Queued, so that it runs after the current event has been handled.
    QMetaObject::invokeMethod(this, settle, Qt::QueuedConnection);
}

void SourceEdit::paintNumbers(QPaintEvent &event)
{
    QPainter painter(m_numbers);
    painter.fillRect(event.rect(), zqStSkins::HTMLToColor("window"));
    painter.setFont(font());
    painter.setPen(zqStSkins::HTMLToColor("ink3"));
    for (QTextBlock block = firstVisibleBlock(); block.isValid(); block = block.next()) {
        // From the document's coordinates to the viewport's, whose heights are those of the
        // numbers too, as the margin at the top is 0.
        const QRectF place = blockBoundingGeometry(block).translated(contentOffset());
        if (place.top() > event.rect().bottom())
            break;
        painter.drawText(QRectF(0, place.top(), m_numbers->width() - 8, place.height()), Qt::AlignRight,
            QString::number(block.blockNumber() + 1));
    }
}

} // namespace zqSourceEdit
