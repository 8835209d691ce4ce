#include "zqVaxoKrnl/TaskBar.h"
#include "platform/objects/Text.h"
#include "zqStSkins/Pictures.h"
#include <QApplication>
#include <QFrame>
#include <QHBoxLayout>
#include <QMenu>

namespace zqVaxoKrnl {

static void dress(QToolButton &button, const QIcon &picture, const QString &text)
{
    button.setIcon(picture);
    button.setText(text);
    button.setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    button.setAutoRaise(true);
    QFont small = QApplication::font();
    small.setPixelSize(12);
    button.setFont(small);
}

TTaskButton::TTaskButton(const QIcon &picture)
{
    dress(*this, picture, {});
    setProperty("skin", "task");
    setCheckable(true);
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
}

QSize TTaskButton::sizeHint() const
{
    return {160, QToolButton::sizeHint().height()}; // all alike, or a crowded bar would squeeze short names out first
}

QSize TTaskButton::minimumSizeHint() const
{
    const int height = sizeHint().height();
    return {height, height}; // its picture
}

TTaskBar::TTaskBar() : QToolBar(tr("Taskbar"))
{
    setObjectName("TaskBar");
    setMovable(false);
    setContextMenuPolicy(Qt::PreventContextMenu);
    auto *all = new QWidget;
    auto *row = new QHBoxLayout(all);
    row->setContentsMargins({});
    row->setSpacing(4);
    m_start = new QToolButton;
    dress(*m_start, zqStSkins::icon("main/quick-launch"), {});
    QFont bold = m_start->font();
    bold.setWeight(QFont::DemiBold);
    m_start->setFont(bold);
    row->addWidget(m_start);
    auto *line = new QFrame;
    line->setFrameShape(QFrame::VLine);
    line->setFixedHeight(20);
    row->addWidget(line);
    for (QHBoxLayout **part : {&m_windows, &m_status}) {
        *part = new QHBoxLayout;
        (*part)->setSpacing(4);
        row->addLayout(*part);
        if (part == &m_windows)
            row->addStretch(1);
    }
    addWidget(all);
}

QToolButton *TTaskBar::AddWindow(const QIcon &picture)
{
    auto *button = new TTaskButton(picture);
    m_windows->addWidget(button);
    return button;
}

QToolButton *TTaskBar::AddStatus(const QIcon &picture, const QString &text, QMenu *menu, QAction *command)
{
    auto *button = new QToolButton;
    dress(*button, picture, text);
    m_status->addWidget(button);
    if (command)
        connect(button, &QToolButton::clicked, command, &QAction::trigger);
    if (!menu)
        return button;
    const auto open = [button, menu] { menu->exec(button->mapToGlobal(QPoint(0, -menu->sizeHint().height()))); };
    button->setContextMenuPolicy(Qt::CustomContextMenu);
    connect(button, &QWidget::customContextMenuRequested, menu, open);
    if (!command)
        connect(button, &QToolButton::clicked, menu, open);
    return button;
}

} // namespace zqVaxoKrnl
