/*
 * Lets the user choose a day, week, month or year by a switch, two arrows and a menu. Parts keeps
 * one date for each kind, the limits and the first day of the week; start, end and text are worked
 * out from these when asked for. Setters change that state and then call show, which moves the
 * dates inside the limits and refreshes the controls. Picks by arrow or menu go through choose,
 * which raises the event when the start has really changed.
 */
#include "zqSTDateFrame/uMonDate.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqUtils/PatternFormat.h"
#include <QCalendarWidget>
#include <QMenu>
#include <QTimer>
#include <QWidgetAction>
#include <array>

using namespace zqStSkinCtrls;

namespace zqSTDateFrame {

namespace {

// The index is also the button's place in the switch, and kind - tdDay leads back. The enum, this
// array and the button captions must keep the same order.
constexpr TDateTypePeriod kinds[] = {tdDay, tdWeek, tdMonth, tdYear};
constexpr int yearsOffered = 10; // by the menu, on each side; the arrows go further

TDateTypePeriod known(int kind)
{
    return kind >= tdDay && kind <= tdYear ? TDateTypePeriod(kind) : tdDay;
}

// Callers pass the start of a period, so months count from the 1st and are never cut short, as 31
// January plus a month would be.
QDate moved(TDateTypePeriod kind, QDate date, int periods)
{
    return kind == tdYear ? date.addYears(periods) : kind == tdMonth ? date.addMonths(periods) : date.addDays(kind == tdWeek ? 7 * periods : periods);
}

// Expects the start of the period: a week from 3 June ends its text with 9 June, six days on,
// while DateEnd gives 10 June.
QString textOf(TDateTypePeriod kind, QDate start)
{
    const auto day = [](QDate date) { return zqUtils::FormatDate("ddddd", date.startOfDay()); };
    const QString year = QString::number(start.year());
    return kind == tdYear ? year
        : kind == tdMonth ? QLocale().standaloneMonthName(start.month()) + u' ' + year
        : kind == tdWeek  ? day(start) + " - " + day(start.addDays(6))
                          : day(start);
}

} // namespace

struct Tfrm_MonDate::Parts
{
    explicit Parts(Tfrm_MonDate &frame) : frame(frame) {}

    QDate startOf(TDateTypePeriod kind, QDate date) const
    {
        // For a week, the remainder is the number of days to go back. Qt counts Monday as 1 and
        // Sunday as 7: with weeks from Sunday, a Monday gives (1 - 7 + 7) % 7 = 1. Without the
        // added 7 it would be -6 and lead forward.
        return kind == tdYear ? QDate(date.year(), 1, 1)
            : kind == tdMonth ? QDate(date.year(), date.month(), 1)
            : kind == tdWeek  ? date.addDays(-((date.dayOfWeek() - firstDay + 7) % 7))
                              : date;
    }
    // An invalid upper limit needs its own check, since qMin would pick it over any real date. If
    // the limits cross, the lower one wins.
    QDate nearest(QDate date) const { return qMax(least, most.isValid() ? qMin(date, most) : date); } // an invalid date is the least
    // A period counts if part of it lies within the limits. With a lower limit of 15 March, 1
    // March moves to the 15th, whose month starts on 1 March again, so March is offered; 1
    // February ends up in March too and is not.
    bool offers(QDate start) const { return startOf(kind, nearest(start)) == start; }
    void choose(QDate date);
    void show();
    void fillMenu();
    void addDays();
    void addPeriod(QMenu &parent, QDate start);

    Tfrm_MonDate &frame;
    TDateTypePeriod kind = tdDay;
    // Holds the date as picked, not the period's start, so a week can be worked out anew when its
    // first day changes.
    std::array<QDate, tdYear + 1> days; // by kind: one day of its selection
    QDate least, most;
    Qt::DayOfWeek firstDay = Qt::Monday;

    std::array<QAction *, tdYear + 1> actions{};
    ViewSwitch *const buttons = named("Periods", viewSwitch({tr("Day"), tr("Week"), tr("Month"), tr("Year")}));
    // Must stay above the box, which takes it: members are initialised in the order they are
    // declared.
    QMenu *const menu = new QMenu;
    QPushButton *const box = named("DateBox", menuButton({}, menu));
    QToolButton *const previous =
        named("btnPrev", toolButton("main/navigate/previos", tr("Previous period"), [this] { choose(moved(kind, frame.DateStart(), -1)); }));
    QToolButton *const next = named("btnNext", toolButton("main/navigate/next", tr("Next period"), [this] { choose(frame.DateEnd()); }));
};

void Tfrm_MonDate::Parts::choose(QDate date)
{
    // Starts are compared, not dates, and after the limits were applied. Picking Wednesday in the
    // week already chosen raises nothing.
    const QDate before = frame.DateStart();
    frame.SetDateStart(date);
    if (frame.DateStart() != before)
        frame.Change();
}

void Tfrm_MonDate::Parts::show()
{
    // The moved dates replace the old ones, so widening the limits later doesn't bring a former
    // selection back.
    for (QDate &day : days)
        day = nearest(day);
    // A change signal from the switch would reach SetTypePeriod and raise DateChange for a mere
    // refresh.
    const QSignalBlocker notTheUsers(buttons);
    buttons->setCurrent(kind - tdDay);
    box->setText(frame.Text());
    const bool back = offers(moved(kind, frame.DateStart(), -1)), on = offers(frame.DateEnd());
    if ((previous->hasFocus() && !back) || (next->hasFocus() && !on))
        box->setFocus(); // else the keyboard would leave the frame
    previous->setEnabled(back);
    next->setEnabled(on);
}

void Tfrm_MonDate::Parts::addPeriod(QMenu &parent, QDate start)
{
    if (!offers(start))
        return;
    QAction *const item = parent.addAction(textOf(kind, start), &frame, [this, start] { choose(start); });
    item->setCheckable(true);
    item->setChecked(start == frame.DateStart());
    if (item->isChecked())
        parent.setActiveAction(item);
}

void Tfrm_MonDate::Parts::addDays()
{
    const auto calendar = new QCalendarWidget;
    calendar->setFirstDayOfWeek(firstDay);
    calendar->setVerticalHeaderFormat(kind == tdWeek ? QCalendarWidget::ISOWeekNumbers : QCalendarWidget::NoVerticalHeader);
    if (least.isValid())
        calendar->setMinimumDate(least);
    if (most.isValid())
        calendar->setMaximumDate(most);
    calendar->setSelectedDate(days[kind]);
    // Covers both mouse and Enter. Should both signals come for one pick, the second finds the
    // start unchanged and raises no event.
    for (const auto signal : {&QCalendarWidget::clicked, &QCalendarWidget::activated})
        connect(calendar, signal, &frame, [this](QDate date) {
            menu->close();
            choose(date);
        });
    // The action belongs to the menu and owns the calendar, so the next clear() in fillMenu
    // deletes both.
    const auto item = new QWidgetAction(menu);
    item->setDefaultWidget(calendar);
    menu->addAction(item);
    QMetaObject::invokeMethod(calendar, [calendar] { calendar->setFocus(); }, Qt::QueuedConnection); // once the menu is open
}

// Days and weeks are picked in a calendar; the months of other years stand in menus of their own.
void Tfrm_MonDate::Parts::fillMenu()
{
    menu->clear();
    // clear() leaves the submenus alive as children of the menu, and they would pile up with each
    // opening.
    qDeleteAll(menu->findChildren<QMenu *>(Qt::FindDirectChildrenOnly));
    if (kind == tdDay || kind == tdWeek)
        return addDays();
    const int now = frame.DateStart().year();
    const int reach = kind == tdYear ? yearsOffered : yearsOffered / 2;
    // Seen from 2024, months run from 2019 to 2029 and years from 2014 to 2034, cut to the years
    // of the limits. Single months outside them are dropped by addPeriod.
    for (int year = nearest({now - reach, 1, 1}).year(); year <= nearest({now + reach, 1, 1}).year(); ++year) {
        QMenu *const parent = kind == tdYear || year == now ? menu : menu->addMenu(QString::number(year));
        for (int month = 1; month <= (kind == tdYear ? 1 : 12); ++month)
            addPeriod(*parent, {year, month, 1});
    }
}

Tfrm_MonDate::Tfrm_MonDate(QWidget *parent) : QWidget(parent), m(std::make_unique<Parts>(*this))
{
    m->days.fill(QDate::currentDate());
    for (const TDateTypePeriod kind : kinds) {
        QAbstractButton *const button = m->buttons->button(kind - tdDay);
        QAction *const action = m->actions[kind] = new QAction(button->text(), this);
        connect(action, &QAction::triggered, button, &QAbstractButton::click);
        // The action leads and the button follows: whoever disables or hides the action from
        // PeriodAction does the same to the button.
        connect(action, &QAction::changed, button, [=] {
            button->setEnabled(action->isEnabled());
            button->setHidden(!action->isVisible());
        });
    }
    connect(m->buttons, &ViewSwitch::changed, this, [this](int index) { SetTypePeriod(kinds[index]); });
    // Filled at each opening, so it fits the current kind, limits and selection.
    connect(m->menu, &QMenu::aboutToShow, this, [this] { m->fillMenu(); });
    m->buttons->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    m->box->setAccessibleDescription(tr("Period"));
    QHBoxLayout *const dates = row({m->previous, grow(m->box), m->next});
    dates->setSpacing(2);
    setLayout(fill(column({m->buttons, dates})));
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    m->show();
}

// Stands here because unique_ptr needs the complete Parts to delete it.
Tfrm_MonDate::~Tfrm_MonDate() = default;

TDateTypePeriod Tfrm_MonDate::GetTypePeriod() const
{
    return m->kind;
}

void Tfrm_MonDate::SetTypePeriod(TDateTypePeriod kind)
{
    setStoredPeriod(kind);
}

// Raises the event even if the kind stays the same. show comes first, so that listeners read dates
// already within the limits.
void Tfrm_MonDate::setStoredPeriod(int kind)
{
    m->kind = known(kind);
    m->show();
    Change();
}

void Tfrm_MonDate::select(TDateTypePeriod kind, QDate date)
{
    // An invalid date leaves the selection as it was.
    if (date.isValid())
        m->days[kind] = date;
    m->show();
}

QDate Tfrm_MonDate::selected(TDateTypePeriod kind) const
{
    return m->startOf(kind, m->days[kind]);
}

QDate Tfrm_MonDate::DateEnd() const
{
    return moved(m->kind, DateStart(), 1);
}

QString Tfrm_MonDate::Text() const
{
    return textOf(m->kind, DateStart());
}

void Tfrm_MonDate::SetMinDate(QDate date)
{
    m->least = date;
    m->show();
}

void Tfrm_MonDate::SetMaxDate(QDate date)
{
    m->most = date;
    m->show();
}

// The limit is set at once and then every minute, so it follows a new day within a minute. The
// timer lives as long as the frame and replaces an upper limit set later by hand.
void Tfrm_MonDate::EndToday()
{
    const auto limit = [this] { SetMaxDate(QDate::currentDate()); };
    auto *clock = new QTimer(this);
    clock->callOnTimeout(this, limit);
    clock->start(std::chrono::minutes(1));
    limit();
}

void Tfrm_MonDate::SetIsStartWeekMonday(bool monday)
{
    m->firstDay = monday ? Qt::Monday : Qt::Sunday;
    m->show();
}

QAction *Tfrm_MonDate::PeriodAction(TDateTypePeriod kind) const
{
    return m->actions[known(kind)];
}

void Tfrm_MonDate::Change()
{
    Q_EMIT DateChange(DateStart());
}

} // namespace zqSTDateFrame

#include "moc_uMonDate.cpp"
