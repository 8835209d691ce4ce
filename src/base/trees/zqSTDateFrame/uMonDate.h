#pragma once
// A low frame to pick a day, a week, a month or a year.
//
//     const auto period = new Tfrm_MonDate;
//     period->EndToday();
//     period->SetTypePeriod(tdWeek);
//     connect(period, &Tfrm_MonDate::DateChange, this, [=] { show(period->DateStart(), period->DateEnd()); });
#include <QDate>
#include <QWidget>

class QAction;

namespace zqSTDateFrame {

enum TDateTypePeriod { tdUnknown, tdDay, tdWeek, tdMonth, tdYear }; // stored as numbers

class Tfrm_MonDate : public QWidget
{
    Q_OBJECT
    Q_PROPERTY(int TypePeriod READ GetTypePeriod WRITE setStoredPeriod)

public:
    explicit Tfrm_MonDate(QWidget *parent = nullptr); // with today, as a day
    ~Tfrm_MonDate() override;

    TDateTypePeriod GetTypePeriod() const;
    void SetTypePeriod(TDateTypePeriod kind); // raises DateChange; what is no kind counts as tdDay

    // One selection is kept for each kind: the period that holds the date. These neither change the kind nor raise the event.
    void SetSelectedDay(QDate date) { select(tdDay, date); }
    void SetSelectedWeek(QDate date) { select(tdWeek, date); }
    void SetSelectedMonth(QDate date) { select(tdMonth, date); }
    void SetSelectedYear(QDate date) { select(tdYear, date); }
    void SetDateStart(QDate date) { select(GetTypePeriod(), date); }
    QDate SelectedDay() const { return selected(tdDay); }
    QDate SelectedWeek() const { return selected(tdWeek); } // its first day
    QDate SelectedMonth() const { return selected(tdMonth); }
    QDate SelectedYear() const { return selected(tdYear); }

    QDate DateStart() const { return selected(GetTypePeriod()); }
    QDate DateEnd() const; // the day after the period's last one
    QString Text() const;

    // Periods wholly outside can't be selected; a selection outside moves to the nearest. An invalid date is no limit.
    void SetMinDate(QDate date);
    void SetMaxDate(QDate date);
    void EndToday(); // the limit moves on at midnight
    void SetIsStartWeekMonday(bool monday); // else on Sunday; true at first

    QAction *PeriodAction(TDateTypePeriod kind) const; // of its button, to enable and disable
    void Change(); // raises DateChange

Q_SIGNALS:
    void DateChange(QDate start);

private:
    void setStoredPeriod(int kind);
    void select(TDateTypePeriod kind, QDate date);
    QDate selected(TDateTypePeriod kind) const;

    struct Parts;
    std::unique_ptr<Parts> m;
};

} // namespace zqSTDateFrame
