/*
 * Keeps a window's place and the state of its named controls in the registry and brings them back.
 * storePlacement() ties a Placement to the window: it restores the place at once and the controls
 * when the window is polished, and saves both when the window is hidden. It uses the same four
 * functions that are open to other callers, and these share one key per window below the product's
 * root. What is saved must be read back with the same control names.
 */
#include "zqUtils/uPropertyStorage.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "zqBase/uKernelConsts.h"
#include <QEvent>
#include <QGuiApplication>
#include <QHeaderView>
#include <QScreen>
#include <QSplitter>
#include <QStyle>

namespace zqUtils {

using platform::Registry;

namespace {

constexpr int Normal = 1, Maximized = 3; // stored as "ShowCmd"

QString fullKey(const QString &key)
{
    return zqBase::RegSorvaneRoot() + '\\' + key;
}

// The entry for one screen size, such as "NormPos(1920x1080)".
QString sized(const QString &name, const QScreen *screen)
{
    return QStringLiteral("%1(%2x%3)").arg(name).arg(screen->size().width()).arg(screen->size().height());
}

QScreen *storedScreen(const QString &key, const QWidget *window)
{
    const QString name = Registry::value(key, "Screen").toString();
    for (QScreen *screen : QGuiApplication::screens()) {
        if (screen->name() == name)
            return screen;
    }
    // The screen of last time may be gone; then the one where the window is now counts.
    return window->screen();
}

// Where the window may lie.
QRect roomOf(const QWidget *window, const QScreen *screen)
{
    if (!window->isWindow())
        return window->parentWidget()->rect();
    // setGeometry() places a window without its frame, so the top is lowered by the height of a
    // title bar, which would otherwise end up above the screen.
    return screen->availableGeometry().adjusted(0, window->style()->pixelMetric(QStyle::PM_TitleBarHeight), 0, 0);
}

QHeaderView *headerOf(const QWidget *list)
{
    for (QHeaderView *header : list->findChildren<QHeaderView *>()) {
        // Tables have a vertical header as well; the columns belong to the horizontal one.
        if (header->orientation() == Qt::Horizontal)
            return header;
    }
    return nullptr;
}

// The window is its QObject parent and so deletes it. It acts only through the events it watches,
// and hands them all on.
class Placement : public QObject
{
public:
    Placement(QWidget *window, const QString &key, const QStringList &controls, PlacementOptions options)
        : QObject(window), m_window(window), m_key(key), m_controls(controls), m_options(options)
    {
        // isKnown() has to come before restorePlace(), which moves the window as well as
        // answering. Inner windows are not placed here.
        if (window->isWindow() && isKnown() && restorePlace(window, key))
            window->setWindowState(window->windowState() | Qt::WindowMaximized);
        // A window that is polished already gets no Polish event any more, so its controls are
        // restored right away.
        if (window->testAttribute(Qt::WA_WState_Polished))
            restore();
        window->installEventFilter(this);
    }

    bool eventFilter(QObject *, QEvent *event) override
    {
        if (event->type() == QEvent::Polish) // its lists have their columns by now
            restore();
        else if (event->type() == QEvent::Hide && !event->spontaneous())
            save();
        return false;
    }

private:
    // A missing entry reads as 0 and so passes. With version 2, values stored by version 1 are
    // taken up, those of version 3 are not.
    bool isKnown() const { return Registry::value(fullKey(m_key), "StorageVersion", 0).toInt() <= m_options.version; }

    void restore() const
    {
        if (!isKnown())
            return;
        restoreControls(m_window, m_key, m_controls);
        const QString name = m_options.activeControl ? Registry::value(fullKey(m_key), "ActiveControl").toString() : QString();
        // isVisibleTo() also works while the window itself isn't shown yet. A control that is
        // hidden inside the window doesn't get the focus.
        if (QWidget *active = name.isEmpty() ? nullptr : m_window->findChild<QWidget *>(name); active && active->isVisibleTo(m_window))
            active->setFocus();
    }

    void save() const
    {
        platform::remember([this] {
            // While maximised, minimised or full-screen, geometry() isn't the place to return to,
            // so normalGeometry() is stored then.
            const bool normal = !(m_window->windowState() & (Qt::WindowMaximized | Qt::WindowMinimized | Qt::WindowFullScreen));
            if (m_window->isWindow())
                savePlace(m_window, m_key, normal ? m_window->geometry() : m_window->normalGeometry(), m_window->isMaximized());
            saveControls(m_window, m_key, m_controls);
            Registry::setValue(fullKey(m_key), "StorageVersion", m_options.version);
            // Without a focused control the name stored earlier stays.
            if (const QWidget *active = m_window->focusWidget(); active && m_options.activeControl)
                Registry::setValue(fullKey(m_key), "ActiveControl", active->objectName());
        });
    }

    QWidget *const m_window;
    const QString m_key;
    const QStringList m_controls;
    const PlacementOptions m_options;
};

} // namespace

void storePlacement(QWidget *window, const QString &key, const QStringList &controls, PlacementOptions options)
{
    new Placement(window, key, controls, options);
}

void savePlace(const QWidget *window, const QString &key, const QRect &normal, bool maximized)
{
    platform::remember([&] {
        const QString stored = fullKey(key);
        const QScreen *screen = window->screen();
        Registry::setValue(stored, "ShowCmd", maximized ? Maximized : Normal);
        // The state is written by now, but the place stored before stays as it is.
        if (!normal.isValid())
            return;
        // An inner window's geometry is relative to its parent already. For a screen that begins
        // at x 1920, a window at 2020 is stored as 100.
        const QPoint origin = window->isWindow() ? screen->geometry().topLeft() : QPoint();
        const QRect place = normal.translated(-origin);
        // Left, top, right and bottom, the last two one past the window: x 100 and width 300 store
        // a right edge of 400.
        const QString text = QStringLiteral("%1,%2,%3,%4")
                                 .arg(place.x())
                                 .arg(place.y())
                                 .arg(place.x() + place.width())
                                 .arg(place.y() + place.height());
        // Kept without a size too, as the fallback for a screen size that has no entry yet.
        Registry::setValue(stored, "NormPos", text);
        Registry::setValue(stored, sized("NormPos", screen), text);
        Registry::setValue(stored, "Screen", screen->name());
    });
}

bool restorePlace(QWidget *window, const QString &key, bool maximized)
{
    const QString stored = fullKey(key);
    const QScreen *screen = storedScreen(stored, window);
    const QString text = Registry::value(stored, sized("NormPos", screen), Registry::value(stored, "NormPos").toString()).toString();
    const QStringList edges = text.split(u',');
    // With anything but four parts the window stays where it is; the maximised state is still
    // answered.
    if (edges.size() == 4) {
        // QRect's corners lie inside the rectangle, hence the 1 taken off: 100 and 400 become 100
        // to 399, again 300 wide.
        QRect place(QPoint(edges[0].toInt(), edges[1].toInt()), QPoint(edges[2].toInt() - 1, edges[3].toInt() - 1));
        const QRect room = roomOf(window, screen);
        if (window->isWindow())
            place.translate(screen->geometry().topLeft());
        // Shrinking goes first, because std::clamp() needs a lower bound that isn't above the
        // upper one. In a room from 0 to 1919, a window 800 wide can have its left edge from 0 to
        // 1120.
        place.setSize(place.size().boundedTo(room.size()));
        place.moveLeft(std::clamp(place.left(), room.left(), room.right() + 1 - place.width()));
        place.moveTop(std::clamp(place.top(), room.top(), room.bottom() + 1 - place.height()));
        if (place.isValid())
            window->setGeometry(place);
    }
    return Registry::value(stored, "ShowCmd", maximized ? Maximized : Normal).toInt() == Maximized;
}

void saveControls(const QWidget *window, const QString &key, const QStringList &controls)
{
    platform::remember([&] {
        const QString stored = fullKey(key);
        for (const QString &control : controls) {
            // "chbSavePass.checked" looks for the widget "chbSavePass". One that isn't there is
            // passed over and its stored value stays.
            const auto *widget = window->findChild<QWidget *>(control.section(u'.', 0, 0));
            if (!widget)
                continue;
            if (control.contains(u'.'))
                Registry::setValue(stored, control, widget->property(qPrintable(control.section(u'.', 1))));
            else if (const auto *splitter = qobject_cast<const QSplitter *>(widget))
                Registry::setValue(stored, control, splitter->saveState());
            else if (const QHeaderView *header = headerOf(widget))
                Registry::setValue(stored, control, header->saveState());
        }
    });
}

void restoreControls(QWidget *window, const QString &key, const QStringList &controls)
{
    for (const QString &control : controls) {
        auto *widget = window->findChild<QWidget *>(control.section(u'.', 0, 0));
        // A control without a stored value keeps the state the window gave it.
        const QVariant value = Registry::value(fullKey(key), control);
        if (!widget || !value.isValid())
            continue;
        // The kinds are told apart in the same order as in saveControls(), so that a stored state
        // returns to the kind of object that made it.
        if (control.contains(u'.'))
            widget->setProperty(qPrintable(control.section(u'.', 1)), value);
        else if (auto *splitter = qobject_cast<QSplitter *>(widget))
            splitter->restoreState(value.toByteArray());
        else if (QHeaderView *header = headerOf(widget))
            header->restoreState(value.toByteArray());
    }
}

} // namespace zqUtils
