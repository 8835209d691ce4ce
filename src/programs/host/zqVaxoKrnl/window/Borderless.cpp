#include "zqVaxoKrnl/window/Borderless.h"
#include "zqStSkins/uSkinManager.h"
#include <QPainter>
#include <QWindow>

namespace zqVaxoKrnl {

void TBorderless::paintEvent(QPaintEvent *event)
{
    QDialog::paintEvent(event);
    QPainter painter(this);
    painter.setPen(zqStSkins::SkinManager().getColor("field"));
    painter.drawRect(rect().adjusted(0, 0, -1, -1));
}

void TBorderless::mousePressEvent(QMouseEvent *)
{
    windowHandle()->startSystemMove();
}

} // namespace zqVaxoKrnl
