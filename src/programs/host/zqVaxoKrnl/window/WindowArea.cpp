#include "zqVaxoKrnl/window/WindowArea.h"
#include <QCoreApplication>
#include <QKeyEvent>
#include <QTabWidget>

namespace zqVaxoKrnl {

// Tabs themselves hear the keys only while the focus is inside them.
static bool turnPage(const QWidget &window, QKeyEvent &key)
{
    if (!(key.modifiers() & Qt::ControlModifier) || (key.key() != Qt::Key_Tab && key.key() != Qt::Key_Backtab))
        return false;
    for (QTabWidget *tabs : window.findChildren<QTabWidget *>()) {
        if (tabs->window() == &window && tabs->isVisible() && tabs->isEnabled() && tabs->count() > 1)
            return QCoreApplication::sendEvent(tabs, &key);
    }
    return false;
}

// QMdiArea watches the whole program, and takes the keys of all that descends from it: also of a tool's dialogs.
bool TWindowArea::eventFilter(QObject *watched, QEvent *event)
{
    const bool pressed = event->type() == QEvent::KeyPress;
    const auto *widget = pressed || event->type() == QEvent::KeyRelease ? qobject_cast<QWidget *>(watched) : nullptr;
    if (!widget || widget->window() == window())
        return QMdiArea::eventFilter(watched, event);
    return pressed && widget->isWindow() && turnPage(*widget, *static_cast<QKeyEvent *>(event));
}

} // namespace zqVaxoKrnl
