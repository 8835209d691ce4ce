/*
 * Shows a repeating schedule as fields and turns them back into a Schedule. load() copies the
 * given schedule into members, the pages are built with fields that work on those members, and
 * schedule() writes them over a copy of what was loaded. Each kind of repetition has members of
 * its own, so switching between kinds loses no entries, and just those of the chosen kind are
 * written.
 */
#include "Timetabstub/RecurrenceEditor.h"
#include "Timetabstub/Schedulerutils.h"
#include "zqStSkinCtrls/Blocks.h"

namespace Timetabstub {

using namespace zqStSkinCtrls;

RecurrenceEditor::RecurrenceEditor(const Schedule &schedule, Start start) : m_loaded(schedule)
{
    // Comes before the fields are made, since they take their first values from the members.
    load();
    auto *pages = new QStackedWidget;
    QLayout *daily = column({row({tr("Every"), named("edtDailyDay", editor(m_days, 1, 366)), tr("day(s)"), stretch}), stretch});
    for (QLayout *page : {daily, weeklyPage(), monthlyPage()}) {
        page->setContentsMargins(10, 12, 10, 12);
        pages->addWidget(panel(page));
    }
    QGroupBox *period = group({}, pages);
    const auto kinds = radios(m_kind, {{tr("Daily"), Daily}, {tr("Weekly"), Weekly}, {tr("Monthly"), Monthly}});
    // The index ties together the button, its object name and its page, so the three lists must
    // keep the same order.
    for (int i = 0; i < kinds.size(); ++i) {
        const auto showPage = [pages, period, i, kind = named(std::array{"rbDaily", "rbWeekly", "rbMonthly"}[i], kinds[i])] {
            if (!kind->isChecked())
                return;
            pages->setCurrentIndex(i);
            period->setTitle(kind->text());
        };
        connect(kinds[i], &QRadioButton::toggled, this, showPage);
        // The button of the loaded kind is checked before the connection exists and sends no
        // signal, so its page is shown by hand. For the other two this call returns at once.
        showPage();
    }
    setLayout(fill(column({row({group(tr("Run"), column({kinds, stretch})), grow(period)}), group(tr("Duration"), duration(start)), stretch})));
}

// Brings stored numbers into the ranges that the fields accept. A type without a case below, such
// as Once, leaves the members at their defaults and so shows as every 1 day.
void RecurrenceEditor::load()
{
    const Schedule &schedule = m_loaded;
    m_start = schedule.activeStart.isNull() ? TimeStamp::now() : schedule.activeStart;
    m_ends = !schedule.activeEnd.isNull();
    // The end is never before the start: a start on 10 June with an end on 1 June gives 10 June.
    // Without an end, this is just the date proposed if the user chooses one.
    m_end = qMax(m_ends ? schedule.activeEnd.date : QDate::currentDate(), m_start.date);
    const int months = qBound(1, schedule.freqRecurrenceFactor, 12);
    switch (schedule.freqType) {
    case Daily:
        m_days = qBound(1, schedule.freqInterval, 366);
        break;
    case Weekly:
        m_kind = Weekly;
        // Keeps the seven weekday bits; Monday, 2, and Wednesday, 8, make 10. Nothing may be left,
        // and then the hint shows and IsValid() is false.
        m_weekdays = schedule.freqInterval & 0x7f;
        m_weeks = qBound(1, schedule.freqRecurrenceFactor, 57);
        break;
    case Monthly:
        m_kind = Monthly;
        m_dayOfMonth = qBound(1, schedule.freqInterval, 31);
        m_dayMonths = months;
        break;
    case MonthlyRelative:
        m_kind = Monthly;
        m_relative = true;
        // A number that has no name couldn't be shown in the list, so it falls back to the first
        // entry.
        m_which = placeName(schedule.freqRelativeInterval).isEmpty() ? 1 : schedule.freqRelativeInterval;
        m_what = dayKindName(schedule.freqInterval).isEmpty() ? 1 : schedule.freqInterval;
        m_theMonths = months;
        break;
    }
}

QLayout *RecurrenceEditor::weeklyPage()
{
    m_hint = named("pnlWeeklyHint", text(tr("At least one day of the week should be specified"), "red"));
    QList<LayoutItem> days;
    for (int day = Qt::Monday; day <= Qt::Sunday; ++day) {
        const int bit = weekdayBit(day);
        auto *box = named(std::array{"cbMon", "cbTue", "cbWed", "cbThur", "cbFri", "cbSat", "cbSun"}[day - 1],
                          new QCheckBox(weekdayName(day)));
        box->setChecked(m_weekdays & bit);
        connect(box, &QCheckBox::toggled, this, [this, bit] {
            // Flipping is right only because the box was set from the same bit before this
            // connection. Clearing Wednesday turns 10 into 2; connected earlier, the initial check
            // would have flipped the bit too.
            m_weekdays ^= bit;
            m_hint->setVisible(!m_weekdays);
        });
        days << box;
    }
    if (m_weekdays)
        m_hint->hide();
    return column({row({tr("Every"), named("edtWeeklyWeeks", editor(m_weeks, 1, 57)), tr("week(s) on:"), stretch}),
                   row(days << stretch), m_hint, stretch});
}

QLayout *RecurrenceEditor::monthlyPage()
{
    Choices<int> places, days;
    // The places are single bits, 1, 2, 4, 8 and 16, hence the doubling.
    for (int place = 1; place <= 16; place *= 2)
        places.append({placeName(place), place});
    for (int kind = 1; kind <= 10; ++kind)
        days.append({dayKindName(kind), kind});
    const auto sorts = radios(m_relative, {{tr("Day"), false}, {tr("The"), true}});
    const auto line = [](QRadioButton *radio, QList<QWidget *> fields, QWidget *months) {
        fields << new QLabel(tr("of every")) << months << new QLabel(tr("month(s)"));
        return row(QList<LayoutItem>{enables(radio, fields)} + QList<LayoutItem>(fields.begin(), fields.end()) << stretch);
    };
    return column({line(named("rbMonthlyDay", sorts[0]), {named("edtMonthlyDayDay", editor(m_dayOfMonth, 1, 31))},
                        named("edtMonthlyDayMonth", editor(m_dayMonths, 1, 12))),
                   line(named("rbMonthlyThe", sorts[1]),
                        {named("cbMonthlyFreqRelativeInterval", choice(m_which, places)), named("cbMonthlyFreq", choice(m_what, days))},
                        named("edtMonthlyTheMonth", editor(m_theMonths, 1, 12))),
                   stretch});
}

QLayout *RecurrenceEditor::duration(Start start)
{
    QDateEdit *first = named("dtStartDate", editor(m_start.date)), *last = named("dtEndDate", editor(m_end));
    last->setMinimumDate(m_start.date);
    first->setKeyboardTracking(false); // or the end would follow each date on the way
    // Raising the minimum also moves an end that lies before it: with the end on 10 June, a start
    // on 15 June takes the end to 15 June.
    connect(first, &QDateEdit::dateChanged, last, &QDateEdit::setMinimumDate);
    QList<LayoutItem> begins{first};
    // With DateOnly there is no time field, and m_start keeps the time that load() gave it.
    if (start == DateAndTime) {
        QTimeEdit *time = named("dtStartTime", editor(m_start.time));
        time->setDisplayFormat("HH:mm");
        begins << time;
    }
    const auto ends = radios(m_ends, {{tr("End date"), true}, {tr("No end date"), false}});
    auto *lines = form({{tr("Start date:"), row(begins << stretch)}});
    ends[0]->setMinimumHeight(last->sizeHint().height());
    lines->addRow(enables(named("rbEndDate", ends[0]), {last}), row({last, stretch}));
    lines->addRow(named("rbNoEndDate", ends[1]));
    return lines;
}

bool RecurrenceEditor::IsValid() const
{
    // Number fields can't be left out of range, so a week without days is the one incomplete
    // entry.
    return m_kind != Weekly || m_weekdays;
}

Schedule RecurrenceEditor::schedule() const
{
    // Starting from the loaded schedule keeps what has no field here, such as the subday values.
    // Numbers that the chosen kind doesn't use also stay as they were loaded.
    Schedule schedule = m_loaded;
    schedule.activeStart = m_start;
    // The last millisecond of the day, so that runs on the end date itself still belong to the
    // period.
    schedule.activeEnd = m_ends ? TimeStamp{m_end, QTime(23, 59, 59, 999)} : TimeStamp();
    schedule.freqType = m_kind;
    if (m_kind == Daily) {
        schedule.freqInterval = m_days;
    } else if (m_kind == Weekly) {
        schedule.freqInterval = m_weekdays;
        schedule.freqRecurrenceFactor = m_weeks;
    } else if (!m_relative) {
        schedule.freqInterval = m_dayOfMonth;
        schedule.freqRecurrenceFactor = m_dayMonths;
    } else {
        // m_kind is Monthly for both sorts, so the stored type is corrected here. The last Friday
        // of every 2 months becomes type 32 with interval 6, relative interval 16 and factor 2.
        schedule.freqType = MonthlyRelative;
        schedule.freqInterval = m_what;
        schedule.freqRelativeInterval = m_which;
        schedule.freqRecurrenceFactor = m_theMonths;
    }
    return schedule;
}

} // namespace Timetabstub
