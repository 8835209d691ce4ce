/*
 * A toolbar of legend entries that can be docked at a side of its main window or float as a window
 * of its own. Its parent has to be a QMainWindow, as SetDock() and Dock() cast to it unchecked.
 * Changing between the two forms hides the bar, and so does hiding the chart, so m_wanted keeps
 * what the caller asked for apart from what is on screen.
 */
#include "XSvxPack/ChartLegend.h"
#include <QActionGroup>
#include <QEvent>
#include <QGuiApplication>
#include <QMainWindow>
#include <QMenu>
#include <QShortcut>
#include <QToolButton>

namespace XSvxPack {
namespace {

const QMap<QString, Qt::ToolBarArea> docks{
    {"top", Qt::TopToolBarArea}, {"bottom", Qt::BottomToolBarArea}, {"left", Qt::LeftToolBarArea}, {"right", Qt::RightToolBarArea}};

QIcon swatch(const QColor &color)
{
    QPixmap picture(32, 32);
    picture.fill(color);
    return picture;
}

// Qt takes a single & as the mark of a shortcut key: "R&D" has to be passed as "R&&D" to show
// unchanged.
QString withoutShortcut(QString caption)
{
    return caption.replace('&', "&&");
}

} // namespace

TChartLegend::TChartLegend(const QString &title) : QToolBar(title)
{
    setIconSize({10, 10});
    setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
}

QAction *TChartLegend::AddEntry(const Entry &entry)
{
    constexpr int widest = 220;
    const QString caption = fontMetrics().elidedText(entry.caption, Qt::ElideMiddle, widest);
    QAction *action = addAction(withoutShortcut(caption));
    // A shortened caption is given in full in the tip. The <nobr> makes the tip rich text, so the
    // rest has to be escaped.
    action->setToolTip("<nobr>" + (caption == entry.caption ? entry.hint : entry.caption + ": " + entry.hint).toHtmlEscaped());
    if (entry.color.isValid())
        action->setIcon(swatch(entry.color));
    if (entry.clicked) {
        action->setCheckable(true);
        action->setChecked(entry.checked);
        // `triggered` comes from the user's click and not from setChecked(), so setting the state
        // in code doesn't call the handler.
        connect(action, &QAction::triggered, this, entry.clicked);
    }
    auto *shown = static_cast<QToolButton *>(widgetForAction(action));
    shown->setFocusPolicy(Qt::TabFocus);
    if (entry.choices.isEmpty())
        return action;
    // The button owns the menu and the menu owns the group, so all of them go with the entry.
    auto *menu = new QMenu(shown);
    auto *oneOf = new QActionGroup(menu);
    for (const Choice &choice : entry.choices) {
        QAction *item = oneOf->addAction(menu->addAction(withoutShortcut(choice.caption), this, choice.choose));
        item->setCheckable(true);
        item->setChecked(choice.chosen);
    }
    shown->setMenu(menu);
    shown->setPopupMode(entry.clicked ? QToolButton::MenuButtonPopup : QToolButton::InstantPopup);
    new QShortcut(Qt::ALT | Qt::Key_Down, shown, shown, &QToolButton::showMenu, Qt::WidgetShortcut);
    return action;
}

void TChartLegend::Clear()
{
    for (QAction *entry : actions()) {
        removeAction(entry);
        // Deleted later because the action may be the one whose handler is running now.
        entry->deleteLater();
    }
}

QString TChartLegend::Dock() const
{
    if (isFloating())
        return QString("%1,%2").arg(x()).arg(y());
    return docks.key(static_cast<QMainWindow *>(parentWidget())->toolBarArea(this));
}

void TChartLegend::SetDock(const QString &place)
{
    // setWindowFlags() hides the bar and may thereby set m_wanted to false, so the wish is saved
    // before and applied at the end.
    const bool wanted = m_wanted;
    const QPoint corner(place.section(',', 0, 0).toInt(), place.section(',', 1).toInt());
    if (place.contains(',') && QGuiApplication::screenAt(corner)) { // that screen may be gone
        setWindowFlags(Qt::Tool | Qt::FramelessWindowHint);
        adjustSize();
        move(corner);
    } else {
        setWindowFlags(Qt::Widget);
        // Unknown places go to the top, also a position such as "5000,80" that no screen contains
        // any more.
        static_cast<QMainWindow *>(parentWidget())->addToolBar(docks.value(place, Qt::TopToolBarArea), this);
    }
    setVisible(wanted);
}

void TChartLegend::setVisible(bool visible)
{
    m_wanted = visible;
    QToolBar::setVisible(visible && (!isFloating() || parentWidget()->isVisible()));
}

bool TChartLegend::event(QEvent *event)
{
    // The filter on the parent lets a floating bar follow when the chart is shown or hidden.
    if (event->type() == QEvent::ParentChange && parentWidget())
        parentWidget()->installEventFilter(this);
    // No layout manages a floating bar, so it fits itself to its entries when they change.
    if (event->type() == QEvent::LayoutRequest && isFloating())
        adjustSize();
    return QToolBar::event(event);
}

bool TChartLegend::eventFilter(QObject *, QEvent *event)
{
    // Calls the base class so that m_wanted stays as it is and the bar comes back together with
    // the chart.
    if (isFloating() && (event->type() == QEvent::Show || event->type() == QEvent::Hide))
        QToolBar::setVisible(m_wanted && event->type() == QEvent::Show);
    return false;
}

} // namespace XSvxPack
