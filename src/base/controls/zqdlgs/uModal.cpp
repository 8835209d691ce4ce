#include "zqdlgs/uModal.h"
#include <QApplication>
#include <QPointer>
#include <QWidget>

namespace zqdlgs {

FakeModal FakeModalStart()
{
    struct State
    {
        QPointer<QWidget> active = QApplication::activeWindow(), focused = QApplication::focusWidget();
        QList<QPointer<QWidget>> disabled;

        ~State()
        {
            for (const QPointer<QWidget> &window : disabled) {
                if (window)
                    window->setEnabled(true);
            }
            if (active)
                active->activateWindow();
            if (focused)
                focused->setFocus();
        }
    };
    auto state = std::make_shared<State>();
    if (QWidget *holder = QWidget::mouseGrabber())
        holder->releaseMouse();
    for (QWidget *window : QApplication::topLevelWidgets()) {
        if (window->isVisible() && window->isEnabled()) {
            window->setEnabled(false);
            state->disabled += window;
        }
    }
    return state;
}

} // namespace zqdlgs
