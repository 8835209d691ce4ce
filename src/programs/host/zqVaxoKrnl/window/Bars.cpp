/*
 * Tool bars that drop their texts when the window is too narrow for them. Fit remembers the width
 * it is given, and SetDisplay calls it again with that width when the user picks another look from
 * the context menu. The width with texts is measured once and kept until the bar's actions change.
 */
#include "zqVaxoKrnl/window/Bars.h"
#include "platform/objects/Text.h"
#include <QActionGroup>
#include <QContextMenuEvent>
#include <QLayout>
#include <QMenu>

namespace zqVaxoKrnl {

TBar::TBar(const QString &title, Display display) : QToolBar(title), m_display(display)
{
    setMovable(false);
    setToolButtonStyle(display == ImageOnly ? Qt::ToolButtonIconOnly : Qt::ToolButtonTextBesideIcon);
}

void TBar::SetDisplay(Display display)
{
    m_display = display;
    Fit(m_available);
}

int TBar::WidthWithTexts()
{
    // Measuring switches the bar to texts for real; Fit sets the final style right after it.
    if (!m_textWidth) {
        setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
        layout()->invalidate();
        m_textWidth = layout()->sizeHint().width();
    }
    return m_textWidth;
}

void TBar::Fit(int width)
{
    m_available = width;
    const bool texts = m_display == ImageAndText && WidthWithTexts() <= width;
    setToolButtonStyle(texts ? Qt::ToolButtonTextBesideIcon : Qt::ToolButtonIconOnly);
}

void TBar::actionEvent(QActionEvent *event)
{
    QToolBar::actionEvent(event);
    m_textWidth = 0;
}

void TBar::contextMenuEvent(QContextMenuEvent *event)
{
    QMenu menu;
    QActionGroup choice(&menu);
    for (const auto &[display, text] : {std::pair(ImageAndText, tr("Image and text")), std::pair(ImageOnly, tr("Image only"))}) {
        QAction *action = menu.addAction(text, this, [this, display = display] { SetDisplay(display); });
        action->setCheckable(true);
        action->setChecked(display == m_display);
        choice.addAction(action);
    }
    menu.exec(event->globalPos());
}

} // namespace zqVaxoKrnl
