/*
 * Turns presses of the left button into drags. onDrag() gives the grip an event filter that asks
 * `begin` at a press for a function, then calls that with the distance from the press as the mouse
 * moves. Esc calls it with no distance, which puts things back, and ends the drag as the button's
 * release does. addResizer() and moveByHeader() remember the width or place at the press and apply
 * the whole distance to that.
 */
#include "zqStSkinCtrls/Dragging.h"
#include "zqStSkinCtrls/Layouts.h"
#include <QCoreApplication>
#include <QMouseEvent>

namespace zqStSkinCtrls {

namespace {

class Drag : public QObject
{
public:
    Drag(QWidget *grip, std::function<Follow(QPoint)> begin) : QObject(grip), m_begin(std::move(begin)) { grip->installEventFilter(this); }

private:
    bool eventFilter(QObject *watched, QEvent *event) override
    {
        switch (event->type()) {
        case QEvent::ShortcutOverride:
        case QEvent::KeyPress:
            return escape(*static_cast<QKeyEvent *>(event));
        case QEvent::MouseButtonPress:
        case QEvent::MouseButtonDblClick:
        case QEvent::MouseMove:
        case QEvent::MouseButtonRelease:
            // During a drag the filter sits on the application too, and sees mouse events of other
            // widgets, which must not pass for the grip's.
            return watched == parent() && mouse(*static_cast<QMouseEvent *>(event));
        default:
            return false;
        }
    }
    bool mouse(const QMouseEvent &event)
    {
        // Global, because the grip moves along with what it drags.
        const QPoint at = event.globalPosition().toPoint();
        if (!(event.buttons() & Qt::LeftButton)) {
            m_held = false;
            stop();
        } else if (event.button() == Qt::LeftButton) {
            m_start = at;
            m_follow = m_begin(event.position().toPoint());
            m_held = bool(m_follow);
            if (m_held)
                qApp->installEventFilter(this); // keys go where the focus is, which a grip doesn't take
        } else if (m_follow) {
            m_follow(at - m_start);
        }
        return m_held;
    }
    // It is neither a short cut now nor the dialog's Cancel.
    bool escape(QKeyEvent &event)
    {
        if (!m_follow || event.key() != Qt::Key_Escape)
            return false;
        event.accept();
        // ShortcutOverride comes first; accepting it makes Qt send the key on as a KeyPress, and
        // only then is the drag put back.
        if (event.type() == QEvent::KeyPress) {
            m_follow({});
            stop();
        }
        return true;
    }
    void stop()
    {
        if (std::exchange(m_follow, nullptr))
            qApp->removeEventFilter(this);
    }

    const std::function<Follow(QPoint)> m_begin;
    Follow m_follow;
    QPoint m_start;
    bool m_held = false; // also after Esc, until the button comes up
};

} // namespace

void onDrag(QWidget *grip, std::function<Follow(QPoint)> begin)
{
    new Drag(grip, std::move(begin));
}

void addResizer(QWidget *panel, int minSize)
{
    QWidget *line = skinned("line", new QWidget);
    line->setFixedWidth(1);
    QWidget *grip = named("Resizer", zqStSkinCtrls::panel(row({line})));
    // 3 and 4 pixels beside the line of 1 make up the width of 8.
    grip->layout()->setContentsMargins(3, 4, 4, 4);
    grip->setFixedWidth(8);
    grip->setCursor(Qt::SizeHorCursor);
    qobject_cast<QBoxLayout *>(panel->layout())->insertWidget(0, grip);
    onDrag(grip, [panel, minSize](QPoint) -> Follow {
        // With a width of 200 at the press, 30 to the left give 230, and 150 to the right give
        // `minSize` if that is 75.
        return [panel, minSize, width = panel->width()](QPoint distance) { panel->setFixedWidth(std::max(minSize, width - distance.x())); };
    });
}

void moveByHeader(QGroupBox *sheet)
{
    onDrag(sheet, [sheet](QPoint pressed) -> Follow {
        // Without a function there is no drag, and the press goes on to the sheet.
        if (pressed.y() >= sheet->contentsRect().top())
            return {};
        return [sheet, place = sheet->pos()](QPoint distance) { sheet->move(place + distance); };
    });
}

} // namespace zqStSkinCtrls
