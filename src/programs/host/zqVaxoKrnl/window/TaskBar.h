#pragma once
// The bar at the bottom: the start button, a button for each open tool window, and what runs in the background.
#include "core/Forms.h"
#include <QToolBar>
#include <QToolButton>

class QHBoxLayout;
class QMenu;

namespace zqVaxoKrnl {

class TTaskButton : public QToolButton
{
public:
    explicit TTaskButton(const QIcon &picture);
    void SetCaption(const QString &tool, const QString &project); // without a project: the tool has none
    QSize minimumSizeHint() const override;

private:
    friend class TTaskBar;
    int widthWith(const QString &text) const;
    QString caption() const { return m_project.isEmpty() ? m_tool : m_tool + " :: " + m_project; }

    QString m_tool, m_project;
};

class TTaskBar : public QToolBar
{
public:
    TTaskBar();
    TTaskButton *AddWindow(const QIcon &picture); // checked while its window is the active one
    // Its menu opens by the right button, and by the left one when there is no command. Without a menu it does nothing.
    QToolButton *AddStatus(const QIcon &picture, const QString &text, QMenu *menu, QAction *command);
    QToolButton *StartButton() const { return m_start; }

protected:
    bool eventFilter(QObject *row, QEvent *event) override;

private:
    void fitWindows();

    QToolButton *m_start;
    QWidget *m_row;
    QHBoxLayout *m_windows, *m_status;
};

} // namespace zqVaxoKrnl
