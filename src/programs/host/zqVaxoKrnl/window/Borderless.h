#pragma once
#include <QDialog>

namespace zqVaxoKrnl {

// A dialog without the desktop's title bar: it is moved by its ground.
class TBorderless : public QDialog
{
public:
    explicit TBorderless(QWidget *parent) : QDialog(parent, Qt::FramelessWindowHint) {}

protected:
    void paintEvent(QPaintEvent *event) override;
    void mousePressEvent(QMouseEvent *) override { m_isPressed = true; }
    void mouseReleaseEvent(QMouseEvent *) override { m_isPressed = false; }
    void mouseMoveEvent(QMouseEvent *event) override;

private:
    bool m_isPressed = false;
};

} // namespace zqVaxoKrnl
