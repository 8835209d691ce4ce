#pragma once
// "Compare to: None | Previous | Best" above a report.
#include "JXSECmn/Comparison.h"
#include "zqStCalendar/uSelectedDate.h"
#include "zqdlgs/Dialogs.h"

namespace JXSEBaseDlg {

class TCompFrame : public QWidget
{
public:
    TCompFrame();

    void AllowBest(bool allow);
    // The days with a scan, newest first: with fewer than two there is no choice. What can't be had gives way to the previous scan.
    void Init(const QList<QDate> &days, const JXSECmn::TComparison &choice);
    const JXSECmn::TComparison &Choice() const { return m_choice; }
    std::function<void()> OnChange; // by the user

private:
    void choose(JXSECmn::TComparison choice);
    JXSECmn::TComparison possible(JXSECmn::TComparison choice) const;
    void chooseDate();
    void updateButtons();
    void fillDays(QMenu &menu);
    void fillPeriods(QMenu &menu);

    QList<QDate> m_days;
    JXSECmn::TComparison m_choice;
    QToolButton *m_none, *m_earlier, *m_best;
};

// The days of a calendar on which there was a scan.
class TDayFilter : public Object<zqStCalendar::IDateFilter>
{
public:
    explicit TDayFilter(QList<QDate> days);
    bool testDate(QDate date) const override { return std::ranges::binary_search(m_days, date); }
    QDate StartDate() const override { return m_days.value(0); }
    QDate FinishDate() const override { return m_days.value(m_days.size() - 1); }
    QDate calcNextDate(QDate date) const override;
    QDate calcPrevDate(QDate date) const override;

private:
    QList<QDate> m_days; // oldest first
};

class TDateSelect : public zqdlgs::TdlgSimple3
{
public:
    TDateSelect(const QList<QDate> &days, QDate current); // newest first; that one can't be compared with itself
    QDate Date() const;
    void accept() override;

private:
    zqStCalendar::Tfrm_SelectedDate *m_calendar;
};

} // namespace JXSEBaseDlg
