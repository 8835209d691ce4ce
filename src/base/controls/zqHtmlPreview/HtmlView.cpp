/*
 * Shows an HtmlPage in a scroll area and turns mouse, keyboard and focus events into scrolling,
 * selecting and following links. A page comes in through setPage(), which builds the page object,
 * drops the state that counted in the former one, and then lays out. Words have page coordinates
 * and events have those of the viewport; offset() leads from one to the other. The selection is a
 * pair of places, m_from and m_to, in the order in which they were made, so its readers sort them
 * first. m_pressed and m_focused count in the page's links(), with -1 for none.
 */
#include "zqHtmlPreview/HtmlView.h"
#include "platform/network/Urls.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "zqFileUtils/uFilesUtils.h"
#include "zqHtmlPreview/HtmlPage.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqStSkins/cssColors.h"
#include "zqStSkins/uSkinManager.h"
#include "zqStSkins/uSkinUtils.h"
#include <QAction>
#include <QApplication>
#include <QClipboard>
#include <QFileInfo>
#include <QMouseEvent>
#include <QPainter>
#include <QScrollBar>
#include <QTextLayout>

namespace zqHtmlPreview {

HtmlView::HtmlView(LinkHandler follow, QWidget *parent) : QAbstractScrollArea(parent), m_follow(std::move(follow))
{
    setFrameShape(NoFrame);
    setFocusPolicy(Qt::StrongFocus);
    // Without tracking, move events come only while a button is down, and neither the hand over a
    // link nor hover() would work.
    viewport()->setMouseTracking(true);
    verticalScrollBar()->setSingleStep(20);
    // The actions added below become the context menu as well as the shortcuts.
    setContextMenuPolicy(Qt::ActionsContextMenu);
    const auto add = [this](const QString &text, QKeySequence::StandardKey key, auto call) {
        auto action = new QAction(text, this);
        action->setShortcut(key);
        action->setShortcutContext(Qt::WidgetWithChildrenShortcut);
        connect(action, &QAction::triggered, this, call);
        addAction(action);
    };
    add(tr("&Copy"), QKeySequence::Copy, &HtmlView::copy);
    add(tr("Select &All"), QKeySequence::SelectAll, &HtmlView::selectAll);
    // setPage() takes references and writes to these two members, so it gets copies. A change of
    // skin thus also clears the selection and scrolls back to the top.
    connect(&zqStSkins::SkinManager(), &zqStSkins::TSkinManager::Changed, this, [this] { setPage(QString(m_html), PageSources(m_sources)); });
    // The event handlers use m_page without asking whether it is there, so even a new view needs a
    // page, if an empty one.
    setHtml({});
}

HtmlView::~HtmlView() = default;

void HtmlView::LoadFromFile(const QString &fileName, const QString &folder)
{
    // Without a folder, the file's own is where relative addresses start. If reading throws,
    // setHtml() isn't reached and the page shown before stays.
    setHtml(ReadHtmlFile(fileName), folder.isEmpty() ? QFileInfo(fileName).absolutePath() : folder);
}

void HtmlView::setPage(const QString &html, const PageSources &sources)
{
    m_html = WithInterfaceStyle(html);
    m_sources = sources;
    m_page = std::make_unique<HtmlPage>(m_html, m_sources);
    // Places and link numbers count in the page that was just replaced. They go before layOut(),
    // since a scroll bar that comes or goes may cause a resizeEvent(), which reads the selection.
    m_from = m_to = {};
    m_pressed = m_focused = -1;
    layOut();
    describe();
    verticalScrollBar()->setValue(0);
    horizontalScrollBar()->setValue(0);
}

// A reader of the screen tells the page, and then each link that Tab comes to.
void HtmlView::describe()
{
    QString told;
    // The end lies one word behind the last, so text() never meets it and takes the last word
    // whole: with 3 words the end is {3, 0}, and words 0 to 2 are read in full.
    if (m_focused < 0)
        told = text({}, {int(m_page->words().size()), 0});
    for (const HtmlPage::Word &word : m_page->words()) {
        if (m_focused >= 0 && word.link == m_focused)
            told += word.text;
    }
    setAccessibleDescription(told);
}

void HtmlView::layOut()
{
    // The viewport's own size may just be changing with the scroll bars.
    QSize room = maximumViewportSize();
    // This also lays the page out for that width, so the last call of layOut() below must have the
    // final width: painting and mouse use the positions it leaves.
    const auto needsBar = [&](int width) {
        return verticalScrollBarPolicy() != Qt::ScrollBarAlwaysOff && m_page->layOut(width).height() > room.height();
    };
    // A long page is tried beside the bar at once: then one layout is enough.
    constexpr qsizetype Long = 20'000;
    const int besideBar = std::max(room.width() - verticalScrollBar()->sizeHint().width(), 1);
    // With room for 800 and a bar of 16, a short page is tried at 800 and, if too high, laid out
    // at 784. A long one is tried at 784 first, and gets the 800 back if it fits.
    if (needsBar(m_html.size() > Long ? besideBar : room.width()))
        room.setWidth(besideBar);
    const QSize page = m_page->layOut(room.width());
    // The horizontal bar takes only height, so the lines needn't be broken again, but the vertical
    // range must grow by as much.
    if (page.width() > room.width() && horizontalScrollBarPolicy() != Qt::ScrollBarAlwaysOff)
        room.rheight() -= horizontalScrollBar()->sizeHint().height();
    verticalScrollBar()->setPageStep(room.height());
    horizontalScrollBar()->setPageStep(room.width());
    // A page 1000 high in a room of 600 scrolls from 0 to 400; one that fits gets 0 to 0.
    verticalScrollBar()->setRange(0, std::max(page.height() - room.height(), 0));
    horizontalScrollBar()->setRange(0, std::max(page.width() - room.width(), 0));
    viewport()->update();
}

int HtmlView::heightForWidth(int width) const
{
    // A page of its own, since laying out the shown one for another width would move the words
    // under the selection and the mouse. It reads the whole HTML at each call.
    return HtmlPage(m_html, m_sources).layOut(width).height();
}

QPoint HtmlView::offset() const
{
    return {horizontalScrollBar()->value(), verticalScrollBar()->value()};
}

void HtmlView::paintEvent(QPaintEvent *event)
{
    QPainter painter(viewport());
    painter.fillRect(event->rect(), palette().base());
    painter.translate(-offset());
    // The painter is moved to page coordinates, so the part to draw has to be moved the other way.
    const QRect part = event->rect().translated(offset());
    m_page->draw(painter, part);
    drawSelection(painter, part);
    if (m_focused >= 0 && hasFocus())
        drawFocus(painter);
    // The view's own focus mark belongs to the viewport, not to the scrolled page. It gives way to
    // the ring while a link has the focus.
    painter.resetTransform();
    if (m_focused < 0)
        zqStSkins::DrawViewFocus(painter, *this);
}

// A ring around the link's part in each line.
void HtmlView::drawFocus(QPainter &painter) const
{
    std::map<int, QRect> lines;
    for (const HtmlPage::Word &word : m_page->words()) {
        // Words with the same bottom join in one rectangle, so a link broken over two lines gets
        // two rings rather than one around both lines.
        if (word.link == m_focused)
            lines[word.rect.bottom()] |= word.rect;
    }
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(zqStSkins::HTMLToColor("accent", palette().link().color()), 2));
    for (const auto &[bottom, line] : lines)
        painter.drawRoundedRect(line.adjusted(-3, -1, 3, 1), 4, 4);
}

void HtmlView::drawSelection(QPainter &painter, const QRect &part) const
{
    // Dragging backwards leaves m_to before m_from. When both are equal, nothing is selected and
    // the loop doesn't start.
    const auto [first, last] = std::minmax(m_from, m_to);
    for (int i = first.word; i <= last.word && i < int(m_page->words().size()) && first != last; ++i) {
        const HtmlPage::Word &word = m_page->words()[i];
        if (!word.rect.intersects(part))
            continue;
        const QFontMetrics metrics(word.font);
        const int from = i == first.word ? metrics.horizontalAdvance(word.text.left(first.character)) : 0;
        const int to = i == last.word ? metrics.horizontalAdvance(word.text.left(last.character)) : word.rect.width();
        painter.save();
        // The whole word is drawn again at its old place and clipped to the chosen characters, so
        // that letters don't shift when a selection begins or ends within it.
        painter.setClipRect(QRect(word.rect.x() + from, word.rect.y(), to - from, word.rect.height()), Qt::IntersectClip);
        QColor back = palette().highlight().color();
        // A picture, a word without text, has to shine through the highlight; text is drawn anew
        // on top of it.
        back.setAlpha(word.text.isEmpty() ? 96 : 255);
        painter.fillRect(word.rect, back);
        painter.setFont(word.font);
        painter.setPen(palette().highlightedText().color());
        painter.setLayoutDirection(word.direction);
        painter.drawText(word.rect.x(), word.rect.y() + metrics.ascent(), word.text);
        painter.restore();
    }
}

void HtmlView::resizeEvent(QResizeEvent *)
{
    // Places count words, and another width may change their number, so the text must be taken
    // before layOut() to tell whether the places still mean the same.
    const QString chosen = selectedText().simplified();
    layOut();
    if (selectedText().simplified() != chosen) // lines that break elsewhere have other blanks, each of them a word
        m_from = m_to = {};
}

// The nearest word of the nearest line, so that a selection may begin beside the text.
HtmlView::Place HtmlView::placeAt(QPoint point) const
{
    // 0 within the range, else the distance to its nearer end: for 10 to 20, both 5 and 25 are 5
    // away.
    const auto away = [](int value, int from, int to) { return value < from ? from - value : value > to ? value - to : 0; };
    const auto &words = m_page->words();
    const auto distance = [&](const QRect &rect, int word) { // a text on a picture is meant, not that
        // Tuples compare from left to right: the line decides first, then the distance within it,
        // and only at a tie does text win over a picture.
        return std::tuple(away(point.y(), rect.top(), rect.bottom()), away(point.x(), rect.left(), rect.right()), words[word].text.isEmpty());
    };
    Place place;
    auto least = std::tuple(INT_MAX, INT_MAX, true);
    for (int i = 0; i < int(words.size()); ++i) {
        if (distance(words[i].rect, i) >= least)
            continue;
        // seenPart() is asked only for words whose whole rectangle would already win. Hidden words
        // give null and can't be chosen; among equals the first in the text stays.
        if (const QRect part = m_page->seenPart(i); !part.isNull() && distance(part, i) < least) {
            least = distance(part, i);
            place.word = i;
        }
    }
    if (words.empty())
        return place;
    const HtmlPage::Word &word = words[place.word];
    QTextLayout text(word.text, word.font);
    text.beginLayout();
    const QTextLine line = text.createLine();
    text.endLayout();
    // The x within the word becomes the nearest gap between two characters, so a click on the
    // right half of a letter lands behind it.
    place.character = line.isValid() ? line.xToCursor(point.x() - word.rect.x()) : 0;
    return place;
}

QRect HtmlView::caret(Place place) const
{
    if (place.word >= int(m_page->words().size()))
        return {};
    const HtmlPage::Word &word = m_page->words()[place.word];
    const int before = QFontMetrics(word.font).horizontalAdvance(word.text.left(place.character));
    return {word.rect.x() + before, word.rect.y(), 1, word.rect.height()};
}

void HtmlView::select(Place from, Place to)
{
    m_from = from;
    m_to = to;
    const QRect end = caret(to);
    QScrollBar *bar = verticalScrollBar();
    // Scrolls only when the end is out of sight, and then puts it in the middle: with a viewport
    // 400 high, an end at 1000 sets the bar to 800.
    if (end.isValid() && (end.top() < bar->value() || end.bottom() > bar->value() + viewport()->height()))
        bar->setValue(end.top() - viewport()->height() / 2);
    viewport()->update();
}

int HtmlView::linkAt(QPoint point) const
{
    for (const HtmlPage::Word &word : m_page->words()) {
        // Unlike placeAt(), this wants a direct hit, so a click beside a link selects but doesn't
        // follow.
        if (word.link >= 0 && word.rect.contains(point))
            return word.link;
    }
    return -1;
}

void HtmlView::follow(int link)
{
    const QString address = m_page->links()[link]; // the handler may load another page
    // Addresses within the page never reach the handler: "#prices" scrolls to the anchor "prices".
    if (address.startsWith('#'))
        scrollTo(address.mid(1));
    else if (m_follow)
        m_follow(address);
    else
        OpenLink(address);
}

void HtmlView::scrollTo(const QString &anchor)
{
    if (const int top = m_page->anchor(anchor); top >= 0)
        verticalScrollBar()->setValue(top);
}

void HtmlView::mousePressEvent(QMouseEvent *event)
{
    if (event->button() != Qt::LeftButton)
        return;
    const QPoint point = event->pos() + offset();
    m_pressed = linkAt(point);
    if (std::exchange(m_focused, -1) >= 0)
        describe();
    m_to = placeAt(point);
    // With Shift the old start stays, and the click moves only the end of the selection.
    if (!(event->modifiers() & Qt::ShiftModifier))
        m_from = m_to;
    m_selecting = true;
    viewport()->update();
}

void HtmlView::mouseMoveEvent(QMouseEvent *event)
{
    const QPoint point = event->pos() + offset();
    if (!m_selecting) {
        const int link = linkAt(point);
        viewport()->setCursor(link >= 0 ? Qt::PointingHandCursor : Qt::ArrowCursor);
        viewport()->setToolTip(link >= 0 && tellsAddress(m_page->links()[link]) ? zqStSkinCtrls::plain(m_page->links()[link]) : QString());
        if (m_page->hover(point))
            viewport()->update();
        return;
    }
    // Each move above or below the viewport scrolls by 20 pixels, so a selection can grow beyond
    // what is seen.
    if (const int y = event->pos().y(); y < 0 || y > viewport()->height())
        verticalScrollBar()->setValue(verticalScrollBar()->value() + (y < 0 ? -20 : 20));
    m_to = placeAt(point);
    viewport()->update();
}

void HtmlView::mouseReleaseEvent(QMouseEvent *event)
{
    if (event->button() != Qt::LeftButton)
        return;
    m_selecting = false;
    const int pressed = std::exchange(m_pressed, -1);
    // A link is followed only when press and release hit the same one and nothing was selected in
    // between; a drag that starts on a link just selects. The state is reset before, since
    // follow() may replace the page.
    if (pressed >= 0 && m_from == m_to && linkAt(event->pos() + offset()) == pressed)
        follow(pressed);
}

void HtmlView::mouseDoubleClickEvent(QMouseEvent *event)
{
    const Place place = placeAt(event->pos() + offset());
    if (m_page->words().empty())
        return;
    // m_pressed isn't set here, so the release that ends a double click doesn't follow a link once
    // more.
    m_from = {place.word, 0};
    m_to = {place.word, int(m_page->words()[place.word].text.size())};
    viewport()->update();
}

void HtmlView::keyPressEvent(QKeyEvent *event)
{
    if (m_focused >= 0 && (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter || event->key() == Qt::Key_Space))
        follow(m_focused);
    else if (event->key() == Qt::Key_Home)
        verticalScrollBar()->triggerAction(QAbstractSlider::SliderToMinimum);
    else if (event->key() == Qt::Key_End)
        verticalScrollBar()->triggerAction(QAbstractSlider::SliderToMaximum);
    else
        QAbstractScrollArea::keyPressEvent(event);
}

// Tab goes to the first link at once.
void HtmlView::focusInEvent(QFocusEvent *event)
{
    QAbstractScrollArea::focusInEvent(event);
    viewport()->update();
    const bool back = event->reason() == Qt::BacktabFocusReason;
    if (!back && event->reason() != Qt::TabFocusReason)
        return;
    m_focused = -1;
    // From -1, focusNextPrevChild() goes to the first link, or backwards to the last. Without
    // links it would pass the focus on at once, and Tab could never stop at this view.
    if (!m_page->links().empty())
        focusNextPrevChild(!back);
}

void HtmlView::focusOutEvent(QFocusEvent *event)
{
    QAbstractScrollArea::focusOutEvent(event);
    viewport()->update();
}

// Tab goes through the links before it leaves the page.
bool HtmlView::focusNextPrevChild(bool next)
{
    // With 3 links, Tab goes from -1 to 0, 1 and 2; the next step, 3, is out of range, becomes -1
    // and lets the focus leave. Shift+Tab starts at 2 and leaves after 0.
    const int count = int(m_page->links().size()), link = m_focused < 0 && !next ? count - 1 : m_focused + (next ? 1 : -1);
    m_focused = link >= 0 && link < count ? link : -1;
    describe();
    viewport()->update();
    if (m_focused < 0)
        return QAbstractScrollArea::focusNextPrevChild(next);
    for (const HtmlPage::Word &word : m_page->words()) {
        if (word.link != m_focused)
            continue;
        const int top = verticalScrollBar()->value();
        // Scrolls no further than needed: for a word from 900 to 919 in a viewport 400 high, the
        // bar may stand from 520 to 900, so 0 becomes 520 and 600 stays.
        verticalScrollBar()->setValue(std::clamp(top, word.rect.bottom() + 1 - viewport()->height(), word.rect.top()));
        break;
    }
    return true;
}

bool HtmlView::tellsAddress(const QString &link) const
{
    return platform::isWebUrl(link);
}

bool HtmlView::viewportEvent(QEvent *event)
{
    // The mouse leaves the viewport, not this widget, so the event is caught here. A point outside
    // the page ends what hover() had changed.
    if (event->type() == QEvent::Leave && m_page->hover({-1, -1}))
        viewport()->update();
    return QAbstractScrollArea::viewportEvent(event);
}

QString HtmlView::text(Place from, Place to) const
{
    const auto [first, last] = std::minmax(from, to);
    QString text;
    QRect before;
    int paragraph = 0;
    for (int i = first.word; i <= last.word && i < int(m_page->words().size()) && first != last; ++i) {
        const HtmlPage::Word &word = m_page->words()[i];
        const bool goesOn = std::exchange(paragraph, word.paragraph) == word.paragraph;
        // A word below the former one, or wholly to its left, begins a new line. Only a new
        // paragraph gives a line break, and none is put before the first visible text.
        if (!before.isNull() && (word.rect.top() > before.bottom() || word.rect.right() < before.left())) {
            if (goesOn) // one sentence stays in one cell of a spreadsheet, and a long address whole
                text += word.isAfterBlank && !text.endsWith(' ') ? " " : "";
            else if (!QStringView(text).trimmed().isEmpty())
                text += '\n';
        } else if (!before.isNull() && word.rect.left() > before.right() + 2)
            text += '\t'; // the next cell of a table
        const int start = i == first.word ? first.character : 0;
        // Only the first and last word are cut. When they are the same, 1 to 4 of "Hello" gives
        // "ell".
        text += word.text.mid(start, (i == last.word ? last.character : word.text.size()) - start);
        before = word.rect;
    }
    return text.replace(QChar::Nbsp, ' '); // as browsers do: with it, spreadsheets take "33.3 %" for a text
}

void HtmlView::selectAll()
{
    const auto &words = m_page->words();
    m_from = {};
    m_to = words.empty() ? Place{} : Place{int(words.size()) - 1, int(words.back().text.size())};
    viewport()->update();
}

void HtmlView::copy() const
{
    // Without a selection the clipboard keeps what it has.
    if (const QString text = selectedText(); !text.isEmpty())
        QApplication::clipboard()->setText(text);
}

void OpenLink(const QString &address)
{
    const QString scheme = address.section(':', 0, 0).toLower();
    // Other schemes, and addresses without one, do nothing and raise no error; the exception is
    // only for a browser or mail program that couldn't be opened.
    if ((scheme == "http" || scheme == "https" || scheme == "mailto") && !zqFileUtils::OpenAssocBrowserNewWindow(address))
        throw Exception(tr("Cannot open URL %1.").arg(address));
}

} // namespace zqHtmlPreview
