/*
 * A dialog that overrides its own painting and its handling of mouse presses.
 */
#pragma once
#include <QDialog>

namespace zqVaxoKrnl {

class TAboutBox : public QDialog
{
public:
    explicit TAboutBox(QWidget *parent);

protected:
    void paintEvent(QPaintEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
};

} // namespace zqVaxoKrnl
