#pragma once
// The bar at the bottom: the start button, a button for each open tool window, and what runs in the background.
#include "core/Forms.h"
#include <QToolBar>
#include <QToolButton>

class QHBoxLayout;
class QMenu;

namespace zqVaxoKrnl {

// A button as wide as its text while there is room.
class TTaskButton : public QToolButton
{
public:
    explicit TTaskButton(const QIcon &picture);
    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;
};

class TTaskBar : public QToolBar
{
public:
    TTaskBar();
    QToolButton *AddWindow(const QIcon &picture); // checked while its window is the active one
    // Its menu opens by the right button, and by the left one when there is no command. Without a menu it does nothing.
    QToolButton *AddStatus(const QIcon &picture, const QString &text, QMenu *menu, QAction *command);
    QToolButton *StartButton() const { return m_start; }

private:
    QToolButton *m_start;
    QHBoxLayout *m_windows, *m_status;
};

} // namespace zqVaxoKrnl
