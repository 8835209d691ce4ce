/*
 * Keeps a button at the right end of the menu bar, to the left of the corner widget if one is
 * showing. The bar filters the events of its child widgets, so the button follows when the corner
 * widget moves, changes its size, appears or goes.
 */
#include "zqVaxoKrnl/window/MenuBar.h"
#include <QChildEvent>
#include <QToolButton>

namespace zqVaxoKrnl {

TMenuBar::TMenuBar(QAction *command) : m_button(new QToolButton(this))
{
    m_button->setDefaultAction(command);
    m_button->setAutoRaise(true);
}

void TMenuBar::childEvent(QChildEvent *event)
{
    // A child just added may not be fully constructed, so it is only watched here; its later
    // events lead to place.
    if (event->added() && event->child()->isWidgetType())
        event->child()->installEventFilter(this);
    else if (event->removed())
        QMetaObject::invokeMethod(this, &TMenuBar::place, Qt::QueuedConnection);
}

void TMenuBar::resizeEvent(QResizeEvent *event)
{
    QMenuBar::resizeEvent(event);
    place();
}

bool TMenuBar::eventFilter(QObject *child, QEvent *event)
{
    const QEvent::Type type = event->type();
    const bool moved = type == QEvent::Move || type == QEvent::Resize || type == QEvent::Show || type == QEvent::Hide;
    if (moved && child != m_button && child == cornerWidget(Qt::TopRightCorner))
        place();
    if (type == QEvent::Show && child == cornerWidget(Qt::TopLeftCorner))
        cornerWidget(Qt::TopLeftCorner)->hide(); // the tool's picture stands on the task bar already
    return QMenuBar::eventFilter(child, event);
}

void TMenuBar::place()
{
    const QWidget *corner = cornerWidget(Qt::TopRightCorner);
    // In a bar 800 wide without a corner widget the right edge is 796, and a button 24 wide stands
    // at 772.
    const int right = corner && !corner->isHidden() ? corner->x() : width() - 4;
    m_button->resize(m_button->sizeHint().boundedTo({28, height()}));
    m_button->move(right - m_button->width(), (height() - m_button->height()) / 2);
}

} // namespace zqVaxoKrnl
