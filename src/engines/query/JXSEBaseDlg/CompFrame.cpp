/*
 * Lets the user choose what a report is compared with, and shows a calendar dialog for picking an
 * older day. A choice from Init, a button, a menu entry or the dialog passes through possible(),
 * which replaces what can't be had, before it reaches m_choice and updateButtons shows it. A
 * change made through choose() also calls OnChange, while Init stays silent. The days run newest
 * first, so index 0 is the last scan and index 1 the previous one. AllowBest belongs before Init,
 * since only possible() tests whether Best is on offer.
 */
#include "JXSEBaseDlg/CompFrame.h"
#include "zqStSkins/Pictures.h"
#include <QMenu>

using namespace JXSECmn;
using namespace zqStSkinCtrls;

namespace JXSEBaseDlg {

constexpr int ListedDays = 5; // beside the last one; older ones are in the calendar

static QAction *addChoice(QMenu &menu, const QString &text, bool chosen, const Action &choose)
{
    // The menu owns the entry and is the context of its connection, so clearing the menu before a
    // refill removes both.
    QAction *entry = menu.addAction(text, &menu, choose);
    entry->setCheckable(true);
    entry->setChecked(chosen);
    return entry;
}

TCompFrame::TCompFrame()
{
    const auto make = [this](const char *name, const QString &text, TReportCmp mode, void (TCompFrame::*fill)(QMenu &)) {
        // A press changes only the mode. A chosen day survives a visit to Best or None, and
        // without one the request for rcDate ends as rcPrev in possible().
        const auto press = [this, mode] { choose({mode, m_choice.Period, m_choice.Day}); };
        QToolButton *made = fill ? splitButton(text, press, new QMenu) : toolButton({}, {}, press);
        // Filled anew at each opening, so that the ticks and days follow the current choice and
        // the latest Init.
        if (QMenu *menu = made->menu())
            connect(menu, &QMenu::aboutToShow, this, [this, menu, fill] { menu->clear(), (this->*fill)(*menu); });
        made->setText(text);
        made->setToolButtonStyle(Qt::ToolButtonTextOnly);
        made->setAutoRaise(false);
        made->setCheckable(true);
        return named(name, made);
    };
    m_none = make("btnNone", tr("None"), rcNone, nullptr);
    m_earlier = make("btnComp", tr("Previous"), rcDate, &TCompFrame::fillDays);
    m_best = make("btnBest", tr("Best"), rcBest, &TCompFrame::fillPeriods);
    auto buttons = row({skinned("switch first", m_none), skinned("switch middle", m_earlier), skinned("switch last", m_best)});
    buttons->setContentsMargins(1, 1, 1, 1);
    buttons->setSpacing(0);
    setLayout(fill(row({named("lbCompare", styled("gray_text", new QLabel(tr("Compare to:")))), panel(buttons, "switch")})));
    updateButtons();
}

void TCompFrame::AllowBest(bool allow)
{
    m_best->setVisible(allow);
    skinned(allow ? "switch middle" : "switch last", m_earlier);
}

void TCompFrame::Init(const QList<QDate> &days, const TComparison &choice)
{
    m_days = days;
    m_choice = possible(choice);
    updateButtons();
}

// The index is -1 for a day without a scan, 0 for the last scan and 1 for the previous one; in all
// three cases the day is dropped. A dated comparison left without a day then becomes rcPrev, so
// picking the day at index 1 is the same as Previous. The period is kept throughout.
TComparison TCompFrame::possible(TComparison choice) const
{
    if (choice.Mode == rcPrev || m_days.indexOf(choice.Day) < 2)
        choice.Day = {};
    // isHidden tells what AllowBest has set even while the frame isn't on screen yet, when
    // isVisible would be false.
    if ((choice.Mode == rcDate && !choice.Day.isValid()) || (choice.Mode == rcBest && m_best->isHidden()))
        choice = {rcPrev, choice.Period};
    return choice;
}

void TCompFrame::choose(TComparison choice)
{
    choice = possible(choice);
    const bool changed = std::exchange(m_choice, choice) != choice;
    // Needed even if the choice is the same: the click has already toggled the checkable button,
    // and a second click on None would leave it unchecked.
    updateButtons();
    if (changed && OnChange)
        OnChange();
}

void TCompFrame::updateButtons()
{
    m_none->setChecked(m_choice.Mode == rcNone);
    m_earlier->setChecked(m_choice.Mode == rcPrev || m_choice.Mode == rcDate);
    m_best->setChecked(m_choice.Mode == rcBest);
    m_earlier->setText(m_choice.Day.isValid() ? FormatDateShort(m_choice.Day) : tr("Previous"));
    m_best->setToolTip(BestPeriodName(m_choice.Period));
    for (QToolButton *button : {m_none, m_earlier, m_best})
        button->setEnabled(m_days.size() > 1);
}

void TCompFrame::fillDays(QMenu &menu)
{
    // Without a day the tick goes to index 1. A choice at index 7 is beyond the listed 1 to 5 and
    // ticks the calendar entry instead.
    const qsizetype chosen = m_choice.Day.isValid() ? m_days.indexOf(m_choice.Day) : 1;
    for (int i = 1; i <= ListedDays && i < m_days.size(); ++i) {
        const QString day = FormatDateShort(m_days[i]);
        addChoice(menu, i == 1 ? tr("Previous (%1)").arg(day) : day, i == chosen, [this, date = m_days[i]] {
            choose({rcDate, m_choice.Period, date});
        });
        if (i == 1)
            menu.addSeparator();
    }
    menu.addSeparator();
    QAction *other = addChoice(menu, tr("Choose date..."), chosen > ListedDays, [this] { chooseDate(); });
    other->setIcon(zqStSkins::icon("main/date"));
    // The last scan and the five listed days make six, so the calendar has something to add only
    // from the seventh.
    other->setEnabled(m_days.size() > ListedDays + 1);
}

void TCompFrame::fillPeriods(QMenu &menu)
{
    const std::pair<int, QString> periods[] = {
        {0, tr("Ever")}, {1, tr("This month")}, {3, tr("Last 3 months")}, {6, tr("Last 6 months")}, {-1, tr("This year")}};
    for (const auto &[period, text] : periods)
        addChoice(menu, text, period == m_choice.Period, [this, period = period] { choose({rcBest, period, m_choice.Day}); });
}

void TCompFrame::chooseDate()
{
    TDateSelect dialog(m_days, m_choice.Day.isValid() ? m_choice.Day : m_days.value(1));
    if (dialog.exec() == QDialog::Accepted)
        choose({rcDate, m_choice.Period, dialog.Date()});
}

TDayFilter::TDayFilter(QList<QDate> days) : m_days(std::move(days))
{
    std::ranges::sort(m_days);
}

// With scans on the 3rd and the 8th, both the 3rd and the 5th lead to the 8th; the 8th has nothing
// after it and is given back.
QDate TDayFilter::calcNextDate(QDate date) const
{
    const auto later = std::ranges::upper_bound(m_days, date);
    return later == m_days.end() ? date : *later;
}

// lower_bound finds the first day that isn't before the date, so the one in front of it is truly
// earlier, whether or not the date itself had a scan.
QDate TDayFilter::calcPrevDate(QDate date) const
{
    const auto same = std::ranges::lower_bound(m_days, date);
    return same == m_days.begin() ? date : same[-1];
}

TDateSelect::TDateSelect(const QList<QDate> &days, QDate current)
    : TdlgSimple3(tr("Choose date"), tr("Choose the scan date to compare with")),
      m_calendar(named("SelectedDate", new zqStCalendar::Tfrm_SelectedDate))
{
    setWindowTitle(tr("Choose date"));
    const auto calendar = m_calendar->getICalendar();
    const auto filter = std::make_shared<TDayFilter>(days.mid(1));
    m_calendar->setVisible_pnl_select(false);
    calendar->getDayPeriod()->setFilter(filter);
    calendar->setConstrainStart(filter->StartDate());

    auto years = named("DateMenu", new QMenu);
    QMenu *year = nullptr;
    for (const QDate day : days.mid(1)) {
        // Comparing with the latest submenu is enough, because the days are in order and those of
        // one year stand together.
        if (!year || year->title() != QString::number(day.year()))
            year = years->addMenu(QString::number(day.year()));
        year->addAction(FormatDateShort(day), this, [calendar, day] { calendar->setCurrentDate(day); });
    }
    QPushButton *list = named("DateCombo", menuButton(FormatDateShort(current), years));
    connect(m_calendar, &zqStCalendar::Tfrm_SelectedDate::OnChange, list, [list](QDate day) { list->setText(FormatDateShort(day)); });
    calendar->setCurrentDate(current);

    const auto step = [](const char *name, QAction *action) {
        auto made = named(name, new QToolButton);
        made->setDefaultAction(action);
        made->setAutoRaise(true);
        return made;
    };
    setContent(column({grow(m_calendar), row({step("btnPrev", m_calendar->getCalendar()->getPrevPeriod()), grow(list),
                                             step("btnNext", m_calendar->getCalendar()->getNextPeriod())})}));
}

QDate TDateSelect::Date() const
{
    return m_calendar->getICalendar()->getCurrentDate();
}

void TDateSelect::accept()
{
    m_calendar->Change();
    TdlgSimple3::accept();
}

} // namespace JXSEBaseDlg
