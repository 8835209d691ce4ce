#pragma once
// A month's days and a date edit, to pick one day.
//
//     const auto days = new Tfrm_SelectedDate;
//     days->getICalendar()->getDayPeriod()->setFilter(scanDays);
//     days->getICalendar()->setCurrentDate(compared);
//     previous->setDefaultAction(days->getCalendar()->getPrevPeriod());
#include "platform/objects/Interface.h"
#include <QDate>
#include <QWidget>

class QAction;

namespace zqStCalendar {

// The caller's: which days may be chosen.
class IDateFilter : public virtual IInterface
{
public:
    static constexpr Iid<IDateFilter> iid{"{AD53E98D-E231-45D6-9178-38676D60CE08}"};
    virtual bool testDate(QDate date) const = 0;
    virtual QDate StartDate() const = 0; // an invalid one is no limit
    virtual QDate FinishDate() const = 0;
    // Where the actions and the arrow keys go; the date itself when there is none.
    virtual QDate calcNextDate(QDate date) const = 0;
    virtual QDate calcPrevDate(QDate date) const = 0;
};

class IDayPeriod : public virtual IInterface
{
public:
    static constexpr Iid<IDayPeriod> iid{"{D14C63ED-0613-48D8-AEE7-A499D115B895}"};
    virtual void setFilter(const Ref<IDateFilter> &filter) = 0; // none offers every day
};

class ICalendarControl : public virtual IInterface
{
public:
    static constexpr Iid<ICalendarControl> iid{"{04F83E90-0DB2-46B1-8365-67D81E328C82}"};
    virtual void setConstrainStart(QDate date) = 0; // the earliest day offered
};

class ICalendar : public virtual ICalendarControl
{
public:
    static constexpr Iid<ICalendar> iid{"{6B0E5C1D-7A42-4F39-9C58-2D1F8E3A7B64}"};
    virtual QDate getCurrentDate() const = 0; // today at first
    virtual void setCurrentDate(QDate date) = 0; // also one that the user couldn't choose
    virtual Ref<IDayPeriod> getDayPeriod() = 0;
};

// For two buttons outside the frame. They are disabled where there is no further day.
class TDateSelectControl
{
public:
    virtual QAction *getPrevPeriod() const = 0;
    virtual QAction *getNextPeriod() const = 0;

protected:
    ~TDateSelectControl() = default;
};

class Tfrm_SelectedDate : public QWidget
{
    Q_OBJECT

public:
    explicit Tfrm_SelectedDate(QWidget *parent = nullptr);
    ~Tfrm_SelectedDate() override;

    Ref<ICalendar> getICalendar() const;
    TDateSelectControl *getCalendar() const;
    void UpdateCalendar(); // after the filter's days have changed
    void setVisible_pnl_select(bool visible); // the row with the date edit
    void Change(); // takes over a date that is being typed, if it may be chosen

Q_SIGNALS:
    void OnChange(QDate date); // after each new date, the user's or the program's

private:
    class TCalendar;
    Ref<TCalendar> m_calendar;
};

} // namespace zqStCalendar
