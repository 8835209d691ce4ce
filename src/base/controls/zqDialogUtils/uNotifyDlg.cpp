/*
 * Shows a message in a corner and tells through callbacks what becomes of it. Show() places it;
 * after that the two animations draw it through showShare(), the application's state hides it and
 * brings it back by way of m_steppedBack, and joinModalDialog() lets it follow modal dialogs.
 * Hide(), which a finished fade also calls, ends in closeEvent(), where OnCloseQuery may refuse
 * and OnClose is queued. showWhole() is the way back from any half-drawn state.
 */
#include "zqDialogUtils/uNotifyDlg.h"
#include "framework/contracts/Host.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkins/Pictures.h"
#include <QApplication>
#include <QCloseEvent>
#include <QMenu>
#include <QScreen>
#include <QSizeGrip>
#include <QWindow>

using namespace zqStSkinCtrls;

namespace zqDialogUtils {

constexpr int leastHeight = 80;
constexpr Qt::WindowFlags ownWindow = Qt::Tool | Qt::FramelessWindowHint | Qt::WindowStaysOnTopHint | Qt::WindowDoesNotAcceptFocus;

// The events that nobody handles do nothing.
template <class... Arguments> static void notify(const std::function<void(Arguments...)> &event, std::type_identity_t<Arguments>... arguments)
{
    if (event)
        event(arguments...);
}

static bool isLeft(Qt::Corner corner)
{
    return corner == Qt::TopLeftCorner || corner == Qt::BottomLeftCorner;
}

static bool isTop(Qt::Corner corner)
{
    return corner == Qt::TopLeftCorner || corner == Qt::TopRightCorner;
}

// On Wayland each new window takes the keyboard from whoever types, and lies anywhere: there the balloon is a part of the main one.
static QWidget *windowToStandIn()
{
    QWidget *main = QGuiApplication::platformName().startsWith(u"wayland") ? core::Host()->window() : nullptr;
    return main && main->isVisible() ? main : nullptr;
}

// A program that is only in the tray never becomes the active one.
static bool hasWindowToReturnTo()
{
    return std::ranges::any_of(QApplication::topLevelWidgets(), [](const QWidget *window) {
        return window->isVisible() && (window->windowType() == Qt::Window || window->windowType() == Qt::Dialog)
            && !window->inherits("QSystemTrayIconSys");
    });
}

THintNotifyDialog::THintNotifyDialog()
    : QWidget(nullptr, ownWindow),
      m_mark(new QLabel), m_caption(styled("bold", new QLabel)), m_counter(styled("gray_text", new QLabel)),
      m_previous(toolButton("main/navigate/previos", tr("Previous message"), [this] { notify(OnNavigate, -1); })),
      m_next(toolButton("main/navigate/next", tr("Next message"), [this] { notify(OnNavigate, 1); })),
      m_menu(toolButton({}, tr("Menu"))),
      m_text(new zqHtmlPreview::HtmlView([this](const QString &address) { OnUrlClick ? OnUrlClick(address) : zqHtmlPreview::OpenLink(address); })),
      m_userIsAway(QGuiApplication::applicationState() != Qt::ApplicationActive)
{
    setAttribute(Qt::WA_ShowWithoutActivating);
    setAttribute(Qt::WA_QuitOnClose, false);
    setProperty("skin", "popup");
    auto close = toolButton({}, tr("Close"), [this] { Hide(); });
    close->setIcon(style()->standardIcon(QStyle::SP_TitleBarCloseButton));
    m_menu->setPopupMode(QToolButton::InstantPopup);
    m_menu->hide();
    auto header = row({m_mark, grow(m_caption), m_counter, m_previous, m_next, m_menu, close});
    header->setContentsMargins(12, 4, 4, 4);
    header->setSpacing(4); // the longest caption fits in beside the counter
    auto all = column({header, skinned("line", new QWidget), grow(m_text)}, 0);
    all->itemAt(1)->widget()->setFixedHeight(1);
    all->setContentsMargins(1, 1, 1, 1);
    setLayout(all);
    (new QSizeGrip(this))->setGeometry(0, 0, 12, 12); // it grows away from its corner of the screen
    setMinimumSize(220, leastHeight);
    resize(360, 180);
    setStyle(nsInfo);
    setMessages(0, 0);
    connect(&m_timer, &QTimer::timeout, this, [this] {
        if (!m_steppedBack) // it isn't over before the user has seen it
            notify(OnTimer);
    });
    m_appear.setDuration(400);
    m_appear.setKeyValues({{0, 0.0}, {1, 1.0}});
    m_fade.setKeyValues({{0, 1.0}, {1, 0.0}});
    for (QVariantAnimation *each : {&m_appear, &m_fade})
        connect(each, &QVariantAnimation::valueChanged, this, [this, each](const QVariant &share) {
            // A value that changes while the animation stands still is ignored, lest it undo what
            // showWhole() has set.
            if (each->state() == QAbstractAnimation::Running)
                showShare(share.toDouble());
        });
    // Qt emits finished() only when the end is reached, so stopping a fade in showWhole() doesn't
    // close the balloon.
    connect(&m_fade, &QVariantAnimation::finished, this, [this] { Hide(); });
    connect(qApp, &QGuiApplication::applicationStateChanged, this, [this](Qt::ApplicationState state) {
        // Noted even when nothing is showing, since Show() decides by it. Stepping back only hides
        // the widget: no closeEvent() comes, and IsShowing() stays true.
        m_userIsAway = state != Qt::ApplicationActive;
        if (!IsShowing())
            return;
        m_steppedBack = m_userIsAway;
        setVisible(!m_steppedBack);
    });
}

// A modal dialog keeps the mouse from all windows but its own.
void THintNotifyDialog::joinModalDialog()
{
    if (!isWindow())
        return;
    QWindow *const dialog = isVisible() ? QGuiApplication::modalWindow() : nullptr;
    // The last lift is taken back first, so that repeated calls don't add up. With a dialog frame
    // from 300 to 699 the buttons begin at 640; a balloon 180 high at 600 is lifted by 140 to 460
    // and ends at 639. Without a dialog it returns to 600.
    const QRect place = geometry().translated(0, std::exchange(m_lifted, 0));
    if (dialog) {
        constexpr int buttonRow = 60;
        const QRect frame = dialog->frameGeometry(), buttons = frame.adjusted(0, frame.height() - buttonRow, 0, 0);
        if (buttons.intersects(place))
            m_lifted = place.top() - std::max(0, buttons.top() - height());
    }
    move(place.left(), place.top() - m_lifted);
    if (!windowHandle() || windowHandle()->transientParent() == dialog)
        return;
    // One that was opened over the balloon has it for its owner, and Qt would go round the two for ever.
    const bool owned = dialog && windowHandle()->isAncestorOf(dialog);
    windowHandle()->setTransientParent(owned ? nullptr : dialog);
    if (dialog) // another one may lie below it
        connect(dialog, &QWindow::visibleChanged, this, [this] { QTimer::singleShot(0, this, &THintNotifyDialog::joinModalDialog); },
                Qt::SingleShotConnection);
}

bool THintNotifyDialog::event(QEvent *event)
{
    // Put off until Qt is through with the event, since modal window and visibility are still
    // changing during it.
    if (event->type() == QEvent::WindowBlocked || event->type() == QEvent::Show || event->type() == QEvent::Hide)
        QTimer::singleShot(0, this, &THintNotifyDialog::joinModalDialog);
    return QWidget::event(event);
}

void THintNotifyDialog::wheelEvent(QWheelEvent *event)
{
    // A notch is 120 units, so smaller movements count as 0 and are dropped. Only the header turns
    // pages, as the text scrolls itself; click() does nothing on a disabled arrow, so the ends
    // hold.
    if (const int notches = event->angleDelta().y() / 120; notches && event->position().y() < m_text->y() && m_next->isVisible())
        (notches < 0 ? m_previous : m_next)->click();
}

void THintNotifyDialog::setCaption(const QString &caption)
{
    m_caption->setText(caption);
    setWindowTitle(caption);
}

void THintNotifyDialog::setText(const QString &html, const QString &folder)
{
    m_text->setHtml(html, folder);
}

void THintNotifyDialog::setStyle(TstNotifyStyle style)
{
    const QStyle::StandardPixmap marks[] = {QStyle::SP_MessageBoxCritical, QStyle::SP_MessageBoxWarning, QStyle::SP_MessageBoxInformation};
    m_mark->setPixmap(QWidget::style()->standardIcon(marks[style]).pixmap(QSize(16, 16), devicePixelRatio()));
}

void THintNotifyDialog::setPopup(QMenu *menu)
{
    m_menu->setMenu(menu);
    m_menu->setVisible(menu);
}

void THintNotifyDialog::setMessages(int index, int count)
{
    m_counter->setText(QString("%1/%2").arg(index + 1).arg(count));
    for (QWidget *each : QList<QWidget *>{m_counter, m_previous, m_next})
        each->setVisible(count > 1);
    m_previous->setEnabled(index > 0);
    m_next->setEnabled(index < count - 1);
}

bool THintNotifyDialog::eventFilter(QObject *parent, QEvent *event)
{
    // The filter stays installed on an earlier parent, whose size no longer matters.
    if (event->type() == QEvent::Resize && parent == parentWidget())
        moveToCorner();
    return false;
}

void THintNotifyDialog::moveToCorner()
{
    const QWidget *parent = parentWidget();
    const QWidget *over = m_aligned == naMainForm ? core::Host()->window() : m_aligned == naActiveForm ? QApplication::activeWindow() : nullptr;
    const QRect room = parent ? parent->rect() : over ? over->frameGeometry() : QApplication::primaryScreen()->availableGeometry();
    constexpr int buttonRows = 120; // the host's task bar, and above it the row in which tools have Save and the like
    // In a parent these are its own coordinates, otherwise those of the screen. On a screen of
    // 1920 x 1080 a balloon of 360 x 180 at the bottom right gets left = 1919 - 360 - 7 = 1552,
    // which leaves 8 pixels free, and top = 1079 - 180 - 120 = 779.
    move(isLeft(m_corner) ? room.left() + 8 : room.right() - width() - 7, isTop(m_corner) ? room.top() + 8 : room.bottom() - height() - buttonRows);
    // This is a fresh place; joinModalDialog() would otherwise take an old lift off it.
    m_lifted = 0;
}

void THintNotifyDialog::Show()
{
    QWidget *parent = windowToStandIn();
    // setParent() hides a widget, so it is called only for a real change.
    if (parentWidget() != parent)
        setParent(parent, parent ? Qt::SubWindow : ownWindow);
    if (parent)
        parent->installEventFilter(this);
    moveToCorner();
    showWhole();
    create();
    // One that waits is already placed and whole; the handler of applicationStateChanged has only
    // to make it visible.
    m_steppedBack = !isVisible() && m_userIsAway && hasWindowToReturnTo();
    if (m_steppedBack)
        return;
    if (!isVisible() && m_animate != nmNone) {
        // Before show(), or the whole balloon would flash up first. A further message in a visible
        // one isn't animated.
        showShare(0);
        m_appear.start();
    }
    show();
    raise();
    joinModalDialog(); // also with a further message
}

// Sliding, it grows out of its corner; the window keeps its size, so that the text isn't wrapped anew.
void THintNotifyDialog::showShare(double share)
{
    if (m_animate == nmFade || m_animate == nmNone)
        return setWindowOpacity(m_animate == nmFade ? share : 1);
    QSize part = size();
    int &length = m_animate == nmScrollHorizontal ? part.rwidth() : part.rheight();
    // At least one pixel, because an empty region means no mask and would show everything. At a
    // share of 0.25 a height of 180 gives 45, and in a bottom corner the visible strip begins at
    // 135.
    length = std::max(1, qRound(length * share));
    const QPoint at(isLeft(m_corner) ? 0 : width() - part.width(), isTop(m_corner) ? 0 : height() - part.height());
    setMask(share < 1 ? QRegion(QRect(at, part)) : QRegion());
}

void THintNotifyDialog::showWhole()
{
    m_appear.stop();
    m_fade.stop();
    showShare(1);
}

void THintNotifyDialog::Hide()
{
    // close() runs closeEvent() before it returns, so the flag marks just this call as one that
    // has to ask.
    m_asks = true;
    close();
    m_asks = false;
}

void THintNotifyDialog::RollUp(bool rolled)
{
    if (rolled == m_text->isHidden())
        return;
    QRect place = geometry();
    if (rolled)
        m_unrolledHeight = height();
    m_text->setVisible(!rolled);
    // The lower limit has to go first, or setGeometry() would keep the header at 80.
    setMinimumHeight(rolled ? 1 : leastHeight);
    // The bottom edge stays: from 779 to 958, a header 30 high gets 959 - 30 = 929 as its top, and
    // unrolling leads back to 779.
    place.setTop(place.bottom() + 1 - (rolled ? layout()->minimumSize().height() : m_unrolledHeight));
    setGeometry(place);
}

void THintNotifyDialog::closeEvent(QCloseEvent *event)
{
    // A log-out closes all windows, and ends at the first that refuses: the main window would stay.
    if ((m_asks || event->spontaneous()) && OnCloseQuery && !OnCloseQuery()) {
        event->ignore();
        // A refusal may come at the end of a fade, when nothing is left to see.
        showWhole();
        return;
    }
    // Otherwise IsShowing() would stay true, and the user's return would open the closed balloon
    // again.
    m_steppedBack = false;
    StopTimer();
    QMetaObject::invokeMethod(this, [this] { notify(OnClose); }, Qt::QueuedConnection); // it may show the next one
}

void THintNotifyDialog::HideTimed(std::chrono::milliseconds time)
{
    // The time is that of the whole fade, not a delay before it. With nmNone showShare() keeps the
    // balloon whole, and it vanishes at the end.
    if (!IsShowing() || underMouse())
        return;
    m_appear.stop();
    m_fade.setDuration(int(time.count()));
    m_fade.start();
}

void THintNotifyDialog::cancelHide()
{
    if (m_fade.state() != QAbstractAnimation::Running)
        return;
    showWhole();
    StopTimer();
    notify(OnCancelHide);
}

void THintNotifyDialog::StopTimer()
{
    // OnStopTimer is told only of a timer that was running, however often this is called.
    if (!m_timer.isActive())
        return;
    m_timer.stop();
    notify(OnStopTimer);
}

void THintNotifyDialog::enterEvent(QEnterEvent *event)
{
    QWidget::enterEvent(event);
    cancelHide();
    notify(OnMouseEnter);
}

void THintNotifyDialog::leaveEvent(QEvent *event)
{
    QWidget::leaveEvent(event);
    notify(OnMouseLeave);
}

} // namespace zqDialogUtils
