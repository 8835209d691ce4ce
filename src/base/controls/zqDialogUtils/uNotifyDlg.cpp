#include "zqDialogUtils/uNotifyDlg.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkins/Pictures.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QApplication>
#include <QCloseEvent>
#include <QMenu>
#include <QScreen>
#include <QSizeGrip>
#include <QWindow>

using namespace zqStSkinCtrls;

namespace zqDialogUtils {

constexpr int leastHeight = 80;

// The events that nobody handles do nothing.
template <class... Arguments> static void notify(const std::function<void(Arguments...)> &event, std::type_identity_t<Arguments>... arguments)
{
    if (event)
        event(arguments...);
}

THintNotifyDialog::THintNotifyDialog()
    : QWidget(nullptr, Qt::Tool | Qt::FramelessWindowHint | Qt::WindowStaysOnTopHint | Qt::WindowDoesNotAcceptFocus),
      m_mark(new QLabel), m_caption(styled("bold", new QLabel)), m_counter(styled("gray_text", new QLabel)),
      m_previous(toolButton("main/navigate/previos", tr("Previous message"), [this] { notify(OnNavigate, -1); })),
      m_next(toolButton("main/navigate/next", tr("Next message"), [this] { notify(OnNavigate, 1); })),
      m_menu(toolButton({}, tr("Menu"))),
      m_text(new zqHtmlPreview::HtmlView([this](const QString &address) { OnUrlClick ? OnUrlClick(address) : zqHtmlPreview::OpenLink(address); })),
      m_fade(this, "windowOpacity")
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
    auto all = column({header, skinned("line", new QWidget), grow(m_text)}, 0);
    all->itemAt(1)->widget()->setFixedHeight(1);
    all->setContentsMargins(1, 1, 1, 1);
    setLayout(all);
    (new QSizeGrip(this))->setGeometry(0, 0, 12, 12); // it grows away from its corner of the screen
    setMinimumSize(220, leastHeight);
    resize(360, 180);
    setStyle(nsInfo);
    setMessages(0, 0);
    connect(&m_timer, &QTimer::timeout, this, [this] { notify(OnTimer); });
    connect(&m_fade, &QPropertyAnimation::finished, this, [this] { Hide(); });
    connect(qApp, &QGuiApplication::applicationStateChanged, this, [this](Qt::ApplicationState state) {
        if (!IsShowing())
            return;
        m_steppedBack = state != Qt::ApplicationActive;
        setVisible(!m_steppedBack);
    });
}

// A modal dialog keeps the mouse from all windows but its own.
void THintNotifyDialog::joinModalDialog()
{
    QWindow *const dialog = isVisible() ? QGuiApplication::modalWindow() : nullptr;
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
    if (event->type() == QEvent::WindowBlocked || event->type() == QEvent::Show || event->type() == QEvent::Hide)
        QTimer::singleShot(0, this, &THintNotifyDialog::joinModalDialog);
    return QWidget::event(event);
}

void THintNotifyDialog::wheelEvent(QWheelEvent *event)
{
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

void THintNotifyDialog::Show()
{
    const auto main = qobject_cast<QWidget *>(platform::objectOf(zqVaxoUtils::MainFormHandle()));
    const QWidget *over = m_aligned == naMainForm ? main : m_aligned == naActiveForm ? QApplication::activeWindow() : nullptr;
    const QRect room = over ? over->frameGeometry() : QApplication::primaryScreen()->availableGeometry();
    constexpr int buttonRows = 120; // the host's task bar, and above it the row in which tools have Save and the like
    const bool left = m_corner == Qt::TopLeftCorner || m_corner == Qt::BottomLeftCorner;
    const bool top = m_corner == Qt::TopLeftCorner || m_corner == Qt::TopRightCorner;
    move(left ? room.left() + 8 : room.right() - width() - 7, top ? room.top() + 8 : room.bottom() - height() - buttonRows);
    m_fade.stop();
    setWindowOpacity(1);
    m_steppedBack = false;
    show();
    raise();
}

void THintNotifyDialog::Hide()
{
    close();
}

void THintNotifyDialog::RollUp(bool rolled)
{
    if (rolled == m_text->isHidden())
        return;
    QRect place = geometry();
    if (rolled)
        m_unrolledHeight = height();
    m_text->setVisible(!rolled);
    setMinimumHeight(rolled ? 1 : leastHeight);
    place.setTop(place.bottom() + 1 - (rolled ? layout()->minimumSize().height() : m_unrolledHeight));
    setGeometry(place);
}

void THintNotifyDialog::closeEvent(QCloseEvent *event)
{
    if (OnCloseQuery && !OnCloseQuery()) {
        event->ignore();
        m_fade.stop();
        setWindowOpacity(1);
        return;
    }
    m_steppedBack = false;
    StopTimer();
    QMetaObject::invokeMethod(this, [this] { notify(OnClose); }, Qt::QueuedConnection); // it may show the next one
}

void THintNotifyDialog::HideTimed(std::chrono::milliseconds time)
{
    if (!IsShowing() || underMouse())
        return;
    m_fade.setDuration(int(time.count()));
    m_fade.setStartValue(1.0);
    m_fade.setEndValue(0.0);
    m_fade.start();
}

void THintNotifyDialog::cancelHide()
{
    if (m_fade.state() != QAbstractAnimation::Running)
        return;
    m_fade.stop();
    setWindowOpacity(1);
    StopTimer();
    notify(OnCancelHide);
}

void THintNotifyDialog::StopTimer()
{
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
