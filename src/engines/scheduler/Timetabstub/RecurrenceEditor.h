#pragma once
// How often a job repeats, and between which days: for the scheduler's dialog and the dashboard's profiles.
#include "Timetabstub/Scheduler.h"
#include <QWidget>

namespace Timetabstub {

class RecurrenceEditor : public QWidget
{
public:
    enum Start { DateAndTime, DateOnly }; // without a field for it the time of day stays as it is
    explicit RecurrenceEditor(const Schedule &schedule, Start start = DateAndTime); // one that doesn't repeat shows as daily

    Schedule schedule() const;
    bool IsValid() const; // a weekly one needs a day; the editor says so itself

private:
    void load();
    QLayout *weeklyPage();
    QLayout *monthlyPage();
    QLayout *duration(Start start);

    const Schedule m_loaded;
    FreqType m_kind = Daily; // Monthly for both sorts of it
    int m_days = 1;
    int m_weeks = 1, m_weekdays = 1;
    bool m_relative = false;
    int m_dayOfMonth = 1, m_dayMonths = 1;
    int m_which = 1, m_what = 1, m_theMonths = 1;
    TimeStamp m_start;
    bool m_ends = false;
    QDate m_end;
    QWidget *m_hint = nullptr;
};

} // namespace Timetabstub
