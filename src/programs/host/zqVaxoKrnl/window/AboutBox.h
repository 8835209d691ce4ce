/*
 * A dialog on the borderless, draggable base, with a painting of its own.
 */
#pragma once
#include "zqVaxoKrnl/window/Borderless.h"

namespace zqVaxoKrnl {

class TAboutBox : public TBorderless
{
public:
    explicit TAboutBox(QWidget *parent);

protected:
    void paintEvent(QPaintEvent *event) override;
};

} // namespace zqVaxoKrnl
