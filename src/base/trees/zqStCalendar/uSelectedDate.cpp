/*
 * Lets the user pick one day from a month grid, a typed date or two step actions, and keeps all of
 * them showing the same date. What the user does ends in choose(), which refuses days that aren't
 * offered, while the program's setCurrentDate() skips that test. From there the date is stored,
 * the controls follow in show(), and OnChange is emitted if the date is new. The start limit and
 * the optional filter decide which days are offered. Callers share the calendar object, so it
 * watches the frame through a pointer that turns null.
 */
#include "zqStCalendar/uSelectedDate.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqStSkins/Pictures.h"
#include "zqStSkins/SliceStyleFactory.h"
#include "zqStSkins/uSkinManager.h"
#include <QAction>
#include <QCalendarWidget>
#include <QKeyEvent>
#include <QPainter>
#include <QPointer>
#include <QTableView>

using namespace zqStSkinCtrls;
using namespace zqStSkins;

namespace zqStCalendar {

namespace {

// The month grid, with its own drawing and keys. Both functions must be set before it is painted
// or gets a key, since calling an empty std::function throws.
class TDayGrid : public QCalendarWidget
{
public:
    TDayGrid()
    {
        setVerticalHeaderFormat(NoVerticalHeader);
        setDateEditEnabled(false);
        findChild<QTableView *>()->installEventFilter(this);
    }
    using QCalendarWidget::updateCells;

    std::function<bool(QDate)> offers;
    std::function<bool(int key)> takesKey;
    bool marksOffered = false; // where they are the exception

protected:
    void paintCell(QPainter *painter, const QRect &rect, QDate date) const override
    {
        const bool chosen = date == selectedDate(), offered = isEnabled() && offers(date), marked = offered && marksOffered;
        painter->save();
        painter->fillRect(rect, SkinManager().getColor("paper"));
        if (chosen || marked) {
            painter->setRenderHint(QPainter::Antialiasing);
            painter->setPen(Qt::NoPen);
            painter->setBrush(SkinManager().getColor(!chosen ? "select" : isEnabled() ? "accent" : "ink3"));
            painter->drawRoundedRect(rect.adjusted(1, 1, -1, -1), 4, 4);
        }
        // focusWidget() can name a child that doesn't have the focus at present, hence hasFocus().
        // If it is null, isAncestorOf() returns false.
        if (chosen && isAncestorOf(focusWidget()) && focusWidget()->hasFocus() && focusWidget()->inherits("QTableView")) {
            painter->setPen(SkinManager().getColor("paper"));
            painter->drawRoundedRect(QRectF(rect).adjusted(2.5, 2.5, -2.5, -2.5), 3, 3);
        }
        painter->setFont(getStyle(chosen || marked ? "bold" : "text")->Normal.Font);
        painter->setPen(SkinManager().getColor(chosen ? "paper" : !offered ? "field" : date.month() == monthShown() ? "ink" : "ink3"));
        painter->drawText(rect, Qt::AlignCenter, QString::number(date.day()));
        painter->restore();
    }

    bool eventFilter(QObject *watched, QEvent *event) override
    {
        // True ends the key press here; what takeKey() declines goes on to Qt's own navigation.
        if (event->type() == QEvent::KeyPress && takesKey(static_cast<QKeyEvent *>(event)->key()))
            return true;
        return QCalendarWidget::eventFilter(watched, event);
    }
};

} // namespace

// Callers may hold it longer than the frame lives.
class Tfrm_SelectedDate::TCalendar : public Object<ICalendar, ICalendarControl, IDayPeriod>, public TDateSelectControl
{
public:
    explicit TCalendar(Tfrm_SelectedDate &frame);

    QDate getCurrentDate() const override { return m_date; }
    void setCurrentDate(QDate date) override;
    Ref<IDayPeriod> getDayPeriod() override { return self<IDayPeriod>(); }
    void setConstrainStart(QDate date) override { m_start = date, show(); }
    void setFilter(const Ref<IDateFilter> &filter) override { m_filter = filter, show(); }
    QAction *getPrevPeriod() const override { return m_previous; }
    QAction *getNextPeriod() const override { return m_next; }

    void show();
    void choose(QDate date); // the user's wish

    // Must stay declared before edit, whose initializer uses it.
    QDate typed = QDate::currentDate();
    QDateEdit *const edit = named("edDate", editor(typed));

private:
    QDate first() const { return qMax(m_start, m_filter ? m_filter->StartDate() : QDate()); } // an invalid date is the least
    QDate last() const { return m_filter ? m_filter->FinishDate() : QDate(); }
    bool offers(QDate date) const;
    QDate neighbour(QDate date, int direction) const;
    bool takeKey(int key);

    QPointer<Tfrm_SelectedDate> m_frame;
    TDayGrid *const m_grid = named("Days", new TDayGrid);
    QAction *const m_previous, *const m_next;
    Ref<IDateFilter> m_filter;
    QDate m_date = QDate::currentDate(), m_start;
};

Tfrm_SelectedDate::TCalendar::TCalendar(Tfrm_SelectedDate &frame)
    : m_frame(&frame), m_previous(new QAction(icon("main/navigate/previos"), tr("Previous date"), &frame)),
      m_next(new QAction(icon("main/navigate/next"), tr("Next date"), &frame))
{
    m_grid->offers = std::bind_front(&TCalendar::offers, this);
    m_grid->takesKey = std::bind_front(&TCalendar::takeKey, this);
    m_grid->setAccessibleName(tr("Calendar"));
    edit->setAccessibleName(tr("Date"));
    edit->setCalendarPopup(false);
    edit->setButtonSymbols(QAbstractSpinBox::NoButtons);
    // The frame is the context of these connections, so none of the lambdas runs once it is gone.
    connect(m_grid, &QCalendarWidget::selectionChanged, &frame, [this] { choose(m_grid->selectedDate()); });
    connect(edit, &QDateEdit::editingFinished, &frame, &Tfrm_SelectedDate::Change);
    connect(m_previous, &QAction::triggered, &frame, [this] { choose(neighbour(m_date, -1)); });
    connect(m_next, &QAction::triggered, &frame, [this] { choose(neighbour(m_date, 1)); });
    frame.setLayout(fill(column({edit, grow(m_grid)})));
    show();
}

bool Tfrm_SelectedDate::TCalendar::offers(QDate date) const
{
    return date.isValid() && date >= first() && (!last().isValid() || date <= last()) && (!m_filter || m_filter->testDate(date));
}

// The date itself when no day is offered on that side.
QDate Tfrm_SelectedDate::TCalendar::neighbour(QDate date, int direction) const
{
    QDate next = !m_filter ? date.addDays(direction) : direction > 0 ? m_filter->calcNextDate(date) : m_filter->calcPrevDate(date);
    if (!offers(date) && (next == date || !offers(next))) { // filters lead only from one of their days to another
        // Searches day by day, starting at the limit if the date lies outside it. With a start on
        // 10 May and no filter, going on from 3 May tries 4 May first and then lands on 10 May.
        // The scan gives up after 3660 days, so it ends even if no day is offered.
        next = direction > 0 ? qMax(date, first()) : last().isValid() ? qMin(date, last()) : date;
        for (int days = 0; days < 10 * 366 && !offers(next); ++days)
            next = next.addDays(direction);
    }
    return offers(next) ? next : date;
}

// With a filter the keys go from one of its days to the next.
bool Tfrm_SelectedDate::TCalendar::takeKey(int key)
{
    const bool back = key == Qt::Key_Left || key == Qt::Key_Up || key == Qt::Key_PageUp || key == Qt::Key_Home;
    const bool on = key == Qt::Key_Right || key == Qt::Key_Down || key == Qt::Key_PageDown || key == Qt::Key_End;
    if (!m_filter || (!back && !on))
        return false;
    const int direction = on ? 1 : -1;
    // The day to reach or pass. Where Home or End has no limit this is invalid, daysTo() gives 0,
    // and the date stays.
    const QDate goal = key == Qt::Key_Home ? first() : key == Qt::Key_End ? last()
        : key == Qt::Key_PageUp || key == Qt::Key_PageDown ? m_date.addMonths(direction) : m_date.addDays(direction);
    QDate date = m_date;
    // With 1, 8 and 15 May offered, Right on 1 May aims at 2 May and stops on 8 May. Page Down
    // aims at 1 June and ends on 15 May, where neighbour() returns the same date and the loop
    // breaks.
    while (date.daysTo(goal) * direction > 0) {
        const QDate next = neighbour(date, direction);
        if (date.daysTo(next) * direction <= 0)
            break;
        date = next;
    }
    choose(date);
    // Taken even if the date stays, or the grid would move on to a day that isn't offered.
    return true;
}

void Tfrm_SelectedDate::TCalendar::choose(QDate date)
{
    // A refused day is replaced by the present date. That isn't new, so nothing is emitted, but
    // show() puts the grid's selection and the edit right again.
    setCurrentDate(offers(date) ? date : m_date);
}

void Tfrm_SelectedDate::TCalendar::setCurrentDate(QDate date)
{
    const bool isNew = date.isValid() && std::exchange(m_date, date) != date;
    show();
    if (isNew && m_frame)
        Q_EMIT m_frame->OnChange(date);
}

void Tfrm_SelectedDate::TCalendar::show()
{
    if (!m_frame)
        return;
    // A new range or selection makes the grid emit selectionChanged, which would lead back into
    // choose().
    const QSignalBlocker notTheUsers(m_grid);
    m_grid->marksOffered = bool(m_filter);
    // Widened to hold the present date, which the program may set outside the limits; the grid
    // would otherwise move its selection into the range. With a start on 10 May and 3 May set, it
    // begins on 3 May.
    m_grid->setDateRange(first().isValid() ? qMin(first(), m_date) : QDate(1900, 1, 1), last().isValid() ? qMax(last(), m_date) : QDate(9999, 12, 31));
    m_grid->setSelectedDate(m_date);
    // The filter may answer differently while range and selection are unchanged, and then nothing
    // else would redraw the days.
    m_grid->updateCells();
    edit->setDate(m_date);
    m_previous->setEnabled(neighbour(m_date, -1) != m_date);
    m_next->setEnabled(neighbour(m_date, 1) != m_date);
}

Tfrm_SelectedDate::Tfrm_SelectedDate(QWidget *parent) : QWidget(parent), m_calendar(std::make_shared<TCalendar>(*this)) {}

// The edit loses the focus when it goes, and that would be taken for a date typed.
Tfrm_SelectedDate::~Tfrm_SelectedDate()
{
    // m_calendar is released before the QWidget base deletes the edit, so Change() must not be
    // called from there.
    m_calendar->edit->disconnect();
}

Ref<ICalendar> Tfrm_SelectedDate::getICalendar() const
{
    return m_calendar;
}

TDateSelectControl *Tfrm_SelectedDate::getCalendar() const
{
    return m_calendar.get();
}

void Tfrm_SelectedDate::UpdateCalendar()
{
    m_calendar->show();
}

void Tfrm_SelectedDate::setVisible_pnl_select(bool visible)
{
    m_calendar->edit->setVisible(visible);
}

void Tfrm_SelectedDate::Change()
{
    m_calendar->edit->interpretText();
    m_calendar->choose(m_calendar->typed);
}

} // namespace zqStCalendar

#include "moc_uSelectedDate.cpp"
