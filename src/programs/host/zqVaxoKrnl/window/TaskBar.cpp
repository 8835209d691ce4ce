/*
 * Lays out a row with the start button, the window buttons and, at the far end, the status
 * buttons, and fits the window buttons into the room left over. The bar filters the events of its
 * inner row: each resize or layout request runs fitWindows(), so a new button or caption needs no
 * call of its own. TTaskButton keeps the tool and project names apart, so that the bar can choose
 * between the long and the short text.
 */
#include "zqVaxoKrnl/window/TaskBar.h"
#include "platform/objects/Text.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqStSkins/Pictures.h"
#include <QApplication>
#include <QFrame>
#include <QHBoxLayout>
#include <QMenu>
#include <numeric>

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

// Qt takes a single & as the mark of a shortcut letter, so it is doubled: "R&D" is stored as
// "R&&D" and shows as "R&D".
void TTaskButton::SetCaption(const QString &tool, const QString &project)
{
    m_tool = QString(tool).replace(u'&', "&&");
    m_project = QString(project).replace(u'&', "&&");
    setText(caption());
}

// Swaps the text's share in the size hint and keeps the rest, the picture and margins. With a hint
// of 120, a present text of 80 and a new one of 50, the result is 90. TextShowMnemonic measures a
// doubled & as one.
int TTaskButton::widthWith(const QString &text) const
{
    const auto length = [this](const QString &words) { return fontMetrics().size(Qt::TextShowMnemonic, words).width(); };
    return sizeHint().width() - length(this->text()) + length(text);
}

// Lets the layout squeeze a button down to a square; the text's width would else be its minimum.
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
    m_row = new QWidget;
    m_row->installEventFilter(this);
    auto *row = zqStSkinCtrls::fill(new QHBoxLayout(m_row));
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
    // The stretch between the two parts keeps windows at the start and status buttons at the end.
    for (QHBoxLayout **part : {&m_windows, &m_status}) {
        *part = new QHBoxLayout;
        (*part)->setSpacing(4);
        row->addLayout(*part);
        if (part == &m_windows)
            row->addStretch(1);
    }
    addWidget(m_row);
}

TTaskButton *TTaskBar::AddWindow(const QIcon &picture)
{
    auto *button = new TTaskButton(picture);
    m_windows->addWidget(button);
    return button;
}

bool TTaskBar::eventFilter(QObject *, QEvent *event)
{
    // fitWindows() can itself cause a layout request. The next pass arrives at the same texts and
    // widths, which Qt ignores as unchanged, so it comes to rest.
    if (event->type() == QEvent::Resize || event->type() == QEvent::LayoutRequest)
        fitWindows();
    return false;
}

// The buttons are as wide as their texts. Where there is no room for that, the name of the project goes that all have in common, then the longest
// texts are cut.
void TTaskBar::fitWindows()
{
    QList<TTaskButton *> buttons;
    // The cast holds because only AddWindow() puts anything into this layout.
    for (int i = 0; i < m_windows->count(); ++i)
        buttons += static_cast<TTaskButton *>(m_windows->itemAt(i)->widget());
    if (buttons.isEmpty())
        return;
    const int spaces = m_windows->spacing() * int(buttons.size() - 1);
    // What the start button, line, status part and gaps leave. For a row of 1000, a layout hint of
    // 700 with 400 of it for the windows, and three buttons with gaps of 4, that is 1000 - 300 - 8
    // = 692.
    int room = m_row->width() - (m_row->layout()->sizeHint().width() - m_windows->sizeHint().width()) - spaces;
    QStringList texts;
    QList<int> widths;
    // Fills texts and widths for one kind of text and returns the sum; the last call decides what
    // is shown.
    const auto measure = [&](auto text) {
        texts.clear(), widths.clear();
        for (const TTaskButton *button : std::as_const(buttons)) {
            texts += text(*button);
            widths += button->widthWith(texts.last());
        }
        return std::accumulate(widths.begin(), widths.end(), 0);
    };
    const auto isOther = [&](const TTaskButton *button) { return !button->m_project.isEmpty() && button->m_project != buttons[0]->m_project; };
    if (measure([](const TTaskButton &button) { return button.caption(); }) > room && std::ranges::none_of(buttons, isOther))
        measure([](const TTaskButton &button) { return button.m_tool; });
    // The widths may be sorted as they are no longer matched to buttons; texts keeps the buttons'
    // order.
    std::ranges::sort(widths);
    int longest = QWIDGETSIZE_MAX;
    // Shorter texts leave their spare room to longer ones. With room 300 and widths 60, 100 and
    // 200 the shares are 100, 120 and 140: the first two fit, and the limit becomes 140. If all
    // fit, the maximum lifts any earlier limit.
    for (qsizetype i = 0; i < widths.size() && longest == QWIDGETSIZE_MAX; room -= widths[i++]) {
        if (const int share = room / int(widths.size() - i); widths[i] > share)
            longest = std::max(share, buttons[0]->minimumSizeHint().width());
    }
    for (qsizetype i = 0; i < buttons.size(); ++i) {
        buttons[i]->setText(texts[i]);
        buttons[i]->setMaximumWidth(longest);
    }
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
    // Opens upwards by the menu's own height, since the bar lies at the bottom.
    const auto open = [button, menu] { menu->exec(button->mapToGlobal(QPoint(0, -menu->sizeHint().height()))); };
    button->setContextMenuPolicy(Qt::CustomContextMenu);
    connect(button, &QWidget::customContextMenuRequested, menu, open);
    if (!command)
        connect(button, &QToolButton::clicked, menu, open);
    return button;
}

} // namespace zqVaxoKrnl
