/*
 * Draws a mark beside each visible line of a plain text editor. Colors and pictures are kept by
 * the whole text of a line, not by its position: equal lines share a mark, which follows them when
 * they move, and an edited line loses it. The setters change these tables and ask the gutter to
 * repaint; the gutter hands its painting back to the memo, which looks up the lines anew each
 * time.
 */
#include "jxaddctl/TibColorMemo.h"
#include <QPainter>
#include <QTextBlock>

namespace jxaddctl {

constexpr int gutterWidth = 22;

TTibColorMemo::TTibColorMemo(QWidget *parent) : QPlainTextEdit(parent)
{
    class Gutter : public QWidget
    {
    public:
        explicit Gutter(TTibColorMemo *memo) : QWidget(memo), m_memo(memo) {}
        void paintEvent(QPaintEvent *) override { m_memo->paintGutter(this); }

    private:
        TTibColorMemo *m_memo;
    };
    m_gutter = new Gutter(this);
    // Without wrapping a block is one line high, so a mark at the middle of the block stands
    // beside its text.
    setLineWrapMode(NoWrap);
    setTabChangesFocus(true);
    setViewportMargins(gutterWidth, 0, 0, 0);
    // The editor also sends this when it scrolls, which keeps the marks beside their lines.
    connect(this, &QPlainTextEdit::updateRequest, m_gutter, [this] { m_gutter->update(); });
}

void TTibColorMemo::SetColorByWord(const QString &word, const QColor &color)
{
    if (!color.isValid())
        m_colors.remove(word);
    else if (!word.isEmpty())
        m_colors.insert(word, color);
    m_gutter->update();
}

void TTibColorMemo::SetImageByWord(const QString &word, const QIcon &image)
{
    if (image.isNull())
        m_images.remove(word);
    else if (!word.isEmpty())
        m_images.insert(word, image);
    m_gutter->update();
}

QStringList TTibColorMemo::selectedLines() const
{
    QStringList lines;
    // Without a selection start and end are both the cursor, which gives the one line it is in. A
    // selection that ends at the very start of a line includes that line.
    const QTextBlock last = document()->findBlock(textCursor().selectionEnd());
    for (QTextBlock block = document()->findBlock(textCursor().selectionStart()); block.isValid(); block = block.next()) {
        lines += block.text();
        if (block == last)
            break;
    }
    return lines;
}

void TTibColorMemo::SetActiveSelectionColor(const QColor &color)
{
    for (const QString &line : selectedLines())
        SetColorByWord(line, color);
}

void TTibColorMemo::SetActiveSelectionImage(const QIcon &image)
{
    for (const QString &line : selectedLines())
        SetImageByWord(line, image);
}

void TTibColorMemo::resizeEvent(QResizeEvent *event)
{
    QPlainTextEdit::resizeEvent(event);
    const QRect inside = contentsRect();
    // Lies in the margin that the viewport leaves free: 22 less a gap of 4 is 18 pixels, enough
    // for a mark of 16.
    m_gutter->setGeometry(inside.x() + 4, inside.y(), gutterWidth - 4, viewport()->height());
}

void TTibColorMemo::paintGutter(QWidget *gutter)
{
    QPainter painter(gutter);
    painter.setRenderHint(QPainter::Antialiasing);
    for (QTextBlock block = firstVisibleBlock(); block.isValid(); block = block.next()) {
        // In coordinates of the viewport, which fit the gutter because both have the same top and
        // height.
        const QRectF line = blockBoundingGeometry(block).translated(contentOffset());
        if (line.top() > gutter->height())
            break;
        const QRect place(0, qRound(line.center().y()) - 8, 16, 16);
        if (const QIcon image = GetImageByWord(block.text()); !image.isNull()) {
            image.paint(&painter, place);
            continue;
        }
        const QColor color = GetColorByWord(block.text());
        if (color.isValid()) {
            painter.setPen(Qt::NoPen);
            painter.setBrush(color);
            painter.drawRoundedRect(place.adjusted(1, 1, -1, -1), 3, 3);
        }
        // An empty std::function would throw when called. It is asked for an invalid color too, so
        // a number can stand without a box.
        const int number = TibColorMemoGetColorNumber ? TibColorMemoGetColorNumber(color) : -1;
        if (number < 0)
            continue;
        QFont font = this->font();
        font.setPixelSize(10);
        painter.setFont(font);
        // Digits have to show on the box: #17607D has a lightness of (125 + 23) / 2 = 74 and gets
        // white ones. Without a box they take the color of the text.
        painter.setPen(!color.isValid() ? palette().text().color() : color.lightness() < 150 ? Qt::white : Qt::black);
        painter.drawText(place, Qt::AlignCenter, QString::number(number));
    }
}

} // namespace jxaddctl
