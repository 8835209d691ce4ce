/*
 * Lets the user pick a mark and shows it beside a phrase, in a one-line field or in the margin of
 * a many-line editor. TImgSelect only hands the picked mark to its callback; the owner passes it
 * on to SetImage or MarkSelectedLines. The many-line editor keeps its marks in a table by trimmed
 * text, which loading fills, marking changes, and both painting and storing read.
 */
#include "JXSEPhrases/uImgEdit.h"
#include "JXSECmn/Pictures.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqStSkins/Pictures.h"
#include <QButtonGroup>
#include <QMimeData>
#include <QPainter>
#include <QTextBlock>

using namespace Qt::StringLiterals;
using JXSECmn::ImageToConfig;

namespace JXSEPhrases {

constexpr int markSize = 16, marginWidth = 22;

TImgSelect::TImgSelect(const std::function<void(int mark)> &picked)
{
    auto grid = zqStSkinCtrls::fill(new QGridLayout(this));
    grid->setSpacing(1);
    auto buttons = new QButtonGroup(this); // gives the arrow keys
    buttons->setExclusive(false);
    const auto add = [&](int mark, const QIcon &picture, const QString &name, int row, int column) {
        auto button = new QToolButton;
        button->setObjectName(u"btnMark%1"_s.arg(mark));
        button->setIcon(picture);
        button->setToolTip(name);
        button->setAutoRaise(true);
        button->setFocusPolicy(Qt::TabFocus); // a click leaves the keyboard and the selection in the text
        // The callback is copied into each connection, since the reference ends with the
        // constructor.
        connect(button, &QToolButton::clicked, this, [picked, mark] { picked(mark); });
        buttons->addButton(button);
        grid->addWidget(button, row, column);
    };
    for (int i = 0; i < MarksOfAKind; ++i)
        add(i, ImageToConfig(i), tr("Color %1").arg(i + 1), 0, i);
    // The colours fill columns 0 to 15 of the first row, so this button stands in column 16, and
    // column 17 takes the spare width.
    add(NoMark, zqStSkins::icon(u"main/cancel2"_s), tr("No mark"), 0, MarksOfAKind);
    for (int i = 0; i < MarksOfAKind; ++i)
        add(FirstPictureMark + i, ImageToConfig(FirstPictureMark + i), tr("Picture %1").arg(i + 1), 1, i);
    grid->setColumnStretch(MarksOfAKind + 1, 1);
}

TImgEdit::TImgEdit() : m_picture(addAction(QIcon(), LeadingPosition))
{
    SetImage(NoMark);
    connect(this, &QLineEdit::textChanged, this, [this](QString text) {
        // setText emits textChanged again, but by then the text has no line breaks, so the second
        // call ends it.
        if (text.contains(u'\n') || text.contains(u'\r'))
            setText(text.remove(u'\n').remove(u'\r'));
    });
}

void TImgEdit::SetImage(int mark)
{
    m_mark = mark;
    m_picture->setIcon(ImageToConfig(mark));
    // A mark without a picture hides the action, so that it leaves no gap before the text.
    m_picture->setVisible(!m_picture->icon().isNull());
    update(); // it moves the text, which Qt forgets
}

TMultiImgEdit::TMultiImgEdit(zqUtils::Texts wanted) : m_wanted(wanted), m_margin(new QWidget(this))
{
    setLineWrapMode(NoWrap);
    setTabChangesFocus(true);
    // Without wrapping each phrase is one line high, and this strip at its left holds the mark.
    setViewportMargins(marginWidth, 0, 0, 0);
    m_margin->installEventFilter(this);
    connect(this, &QPlainTextEdit::updateRequest, m_margin, [this] { m_margin->update(); });
}

void TMultiImgEdit::LoadLines(TPhrases phrases)
{
    std::ranges::sort(phrases, [](const TPhrase &a, const TPhrase &b) { return a.Text.localeAwareCompare(b.Text) < 0; });
    m_marks.clear();
    QStringList lines;
    for (const TPhrase &phrase : phrases) {
        // Of equal texts the last one's mark counts, as the table has one entry for a text.
        m_marks[phrase.Text] = phrase.Mark;
        lines += phrase.Text;
    }
    lines.removeDuplicates();
    setPlainText(lines.join(u'\n'));
}

TPhrases TMultiImgEdit::StoreLines() const
{
    TPhrases phrases;
    for (const QString &line : toPlainText().split(u'\n')) {
        // Only text and mark come back; the rest has its defaults, so the phrases are checked and
        // have no Id. Equal lines aren't joined here.
        if (const QString text = line.trimmed(); !text.isEmpty())
            phrases += {.Text = text, .Mark = m_marks.value(text, NoMark)};
    }
    return phrases;
}

void TMultiImgEdit::MarkSelectedLines(int mark)
{
    const QTextCursor cursor = textCursor();
    // Without a selection both ends are the cursor, so its line alone is marked. With "tea" and
    // "cup" on two lines, a selection from 0 to 4 reaches both, since "cup" begins at 4.
    for (QTextBlock line = document()->findBlock(cursor.selectionStart()); line.isValid() && line.position() <= cursor.selectionEnd();
         line = line.next()) {
        if (const QString text = line.text().trimmed(); !text.isEmpty())
            m_marks[text] = mark;
    }
    m_margin->update();
}

QString TMultiImgEdit::TextsOf(const QString &copied) const
{
    return zqUtils::TextColumn(zqUtils::CsvAsCopied(copied, m_wanted), m_wanted);
}

void TMultiImgEdit::insertFromMimeData(const QMimeData *source)
{
    // Pasted and dropped text both come through here, so neither brings in more than the wanted
    // texts.
    insertPlainText(zqUtils::PastedTexts(source->text(), m_wanted));
    ensureCursorVisible();
}

void TMultiImgEdit::resizeEvent(QResizeEvent *event)
{
    QPlainTextEdit::resizeEvent(event);
    const QRect text = viewport()->geometry();
    // The base class must have placed the viewport first, because the strip is set against its
    // left edge.
    m_margin->setGeometry(text.left() - marginWidth, text.top(), marginWidth, text.height());
}

bool TMultiImgEdit::eventFilter(QObject *watched, QEvent *event)
{
    if (event->type() != QEvent::Paint || watched != m_margin)
        return QPlainTextEdit::eventFilter(watched, event);
    // Qt lets a widget be painted only during its own paint event, so the marks are drawn from
    // here, and `true` keeps the widget from handling the event again.
    paintMarks();
    return true;
}

void TMultiImgEdit::paintMarks()
{
    QPainter painter(m_margin);
    for (QTextBlock line = firstVisibleBlock(); line.isValid(); line = line.next()) {
        const int top = int(blockBoundingGeometry(line).translated(contentOffset()).top());
        // Lines further down are out of sight, so a long list costs no more than the visible part.
        if (top > m_margin->height())
            break;
        if (const int mark = m_marks.value(line.text().trimmed(), NoMark); mark != NoMark)
            ImageToConfig(mark).paint(&painter, marginWidth - markSize, top, markSize, fontMetrics().height());
    }
}

} // namespace JXSEPhrases
