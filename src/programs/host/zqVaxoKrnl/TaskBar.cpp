#include "zqVaxoKrnl/TaskBar.h"
#include "platform/Text.h"
#include "zqStSkins/Pictures.h"
#include <QHBoxLayout>
#include <QStyleOptionToolButton>

namespace zqVaxoKrnl {

TTaskButton::TTaskButton(const QIcon &picture, const QString &text)
{
    setIcon(picture);
    setText(text);
    setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    setProperty("skin", "task");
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

void TTaskButton::initStyleOption(QStyleOptionToolButton *option) const
{
    QToolButton::initStyleOption(option);
    const int beside = QToolButton::sizeHint().width() - option->fontMetrics.size(Qt::TextShowMnemonic, option->text).width();
    option->text = option->fontMetrics.elidedText(option->text, Qt::ElideRight, width() - beside, Qt::TextShowMnemonic);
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
    m_start->setIcon(zqStSkins::icon("main/quick-launch"));
    m_start->setText(tr("Quick Launch"));
    m_start->hide();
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

QToolButton *TTaskBar::AddStatus(const QIcon &picture, const QString &text, const QString &hint)
{
    auto *button = new QToolButton;
    button->setIcon(picture);
    button->setText(text);
    button->setToolTip(hint);
    button->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    m_status->addWidget(button);
    return button;
}

} // namespace zqVaxoKrnl
