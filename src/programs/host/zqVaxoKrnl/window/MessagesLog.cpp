/*
 * A dock window for messages that keeps its place between runs. The constructor restores side,
 * sizes and floating state from the registry, and SavePlace writes them back. Width and height are
 * remembered separately, since the docked window has a chosen width at the sides and a chosen
 * height at the top or bottom.
 */
#include "zqVaxoKrnl/window/MessagesLog.h"
#include "platform/system/Registry.h"
#include "zqVaxoKrnl/Main.h"
#include <QLabel>

namespace zqVaxoKrnl {

static QVariant stored(const char *name, const QVariant &missing = {})
{
    return platform::Registry::value(UiKey(), QLatin1String("ToolMessenger.") + name, missing);
}

static void store(const char *name, const QVariant &value)
{
    platform::Registry::setValue(UiKey(), QLatin1String("ToolMessenger.") + name, value);
}

TMessagesLog::TMessagesLog(QMainWindow &form)
    : QDockWidget(tr("Messages Log")), m_form(form), m_docked(stored("DockedWidth").toInt(), stored("DockedHeight").toInt())
{
    setObjectName("ToolMessenger");
    auto *nothing = new QLabel(tr("There are no messages."));
    nothing->setAlignment(Qt::AlignCenter);
    setWidget(nothing); // until the first one
    const int area = stored("CurrentDock").toInt();
    // Nothing stored reads as 0, which like any unknown number puts the window at the bottom.
    const bool isKnown = area == Qt::LeftDockWidgetArea || area == Qt::RightDockWidgetArea || area == Qt::TopDockWidgetArea;
    form.addDockWidget(isKnown ? Qt::DockWidgetArea(area) : Qt::BottomDockWidgetArea, this);
    hide();
    if (stored("FloatingMode").toBool()) {
        setFloating(true);
        restoreGeometry(stored("FloatingPlace").toByteArray());
    }
}

void TMessagesLog::SavePlace()
{
    // For a hidden window the size was already noted in hideEvent.
    if (isVisible())
        noteSize();
    store("CurrentDock", int(m_form.dockWidgetArea(this)));
    store("DockedWidth", m_docked.width());
    store("DockedHeight", m_docked.height());
    store("FloatingMode", isFloating());
    if (isFloating())
        store("FloatingPlace", saveGeometry());
}

bool TMessagesLog::isAside() const
{
    return m_form.dockWidgetArea(const_cast<TMessagesLog *>(this)) & (Qt::LeftDockWidgetArea | Qt::RightDockWidgetArea);
}

void TMessagesLog::noteSize()
{
    // Just the measure that the user can choose on this side is noted; the other follows the main
    // window. A floating size would spoil the docked one.
    if (!isFloating())
        isAside() ? m_docked.setWidth(width()) : m_docked.setHeight(height());
}

void TMessagesLog::showEvent(QShowEvent *event)
{
    QDockWidget::showEvent(event);
    if (isFloating())
        return;
    const int chosen = isAside() ? m_docked.width() : m_docked.height();
    // Used while no size is stored: a quarter of the main window, but at least 140. A height of
    // 1000 gives 250, one of 400 gives 140.
    const int usual = std::max(140, (isAside() ? m_form.width() : m_form.height()) / 4);
    m_form.resizeDocks({this}, {chosen > 0 ? chosen : usual}, isAside() ? Qt::Horizontal : Qt::Vertical);
}

void TMessagesLog::hideEvent(QHideEvent *event)
{
    noteSize();
    QDockWidget::hideEvent(event);
}

} // namespace zqVaxoKrnl
