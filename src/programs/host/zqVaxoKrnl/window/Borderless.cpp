#include "zqVaxoKrnl/window/Borderless.h"
#include "zqStSkins/uSkinManager.h"
#include <QPainter>
#include <QWindow>
#include <utility>

namespace zqVaxoKrnl {

void TBorderless::paintEvent(QPaintEvent *event)
{
    QDialog::paintEvent(event);
    QPainter painter(this);
    painter.setPen(zqStSkins::SkinManager().getColor("field"));
    painter.drawRect(rect().adjusted(0, 0, -1, -1));
}

// Not at the press: after the tap of a touchpad, over by then, the window would stick to the mouse. The release of a move goes to the desktop.
void TBorderless::mouseMoveEvent(QMouseEvent *)
{
    if (std::exchange(m_isPressed, false))
        windowHandle()->startSystemMove();
}

} // namespace zqVaxoKrnl
