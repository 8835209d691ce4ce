#include "zqVaxoKrnl/TaskBar.h"
#include "platform/Text.h"
#include "zqStSkins/Pictures.h"
#include <QHBoxLayout>
#include <QMenu>
#include <QStyleOptionToolButton>
#include <QStylePainter>

namespace zqVaxoKrnl {

TTaskButton::TTaskButton(const QIcon &picture, const QString &text)
{
    setIcon(picture);
    setText(text);
    setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    setProperty("skin", "task");
    setAutoRaise(true);
    setCheckable(true);
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
}

QSize TTaskButton::sizeHint() const
{
    return QToolButton::sizeHint().boundedTo({160, QWIDGETSIZE_MAX});
}

QSize TTaskButton::minimumSizeHint() const
{
    const int height = sizeHint().height();
    return {height, height}; // its picture
}

void TTaskButton::paintEvent(QPaintEvent *)
{
    QStyleOptionToolButton option;
    initStyleOption(&option);
    const int beside = QToolButton::sizeHint().width() - fontMetrics().horizontalAdvance(text());
    option.text = fontMetrics().elidedText(text(), Qt::ElideRight, width() - beside);
    QStylePainter(this).drawComplexControl(QStyle::CC_ToolButton, option);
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
    m_start->setAutoRaise(true);
    m_start->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    m_start->setProperty("style", "bold");
    row->addWidget(m_start);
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
    button->setAutoRaise(true);
    button->setIcon(picture);
    button->setText(text);
    button->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    const auto open = [button, menu] { menu->exec(button->mapToGlobal(QPoint(0, -menu->sizeHint().height()))); };
    button->setContextMenuPolicy(Qt::CustomContextMenu);
    connect(button, &QWidget::customContextMenuRequested, menu, open);
    if (command)
        connect(button, &QToolButton::clicked, command, &QAction::trigger);
    else
        connect(button, &QToolButton::clicked, menu, open);
    m_status->addWidget(button);
    return button;
}

} // namespace zqVaxoKrnl
