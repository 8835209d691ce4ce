#pragma once
// The days whose sessions the history lists: a fixed period, or one of the last five that the user picked.
#include <QDate>
#include <QList>

class QMenu;

namespace scheduler {

class TPeriodSelector
{
public:
    enum Kind { Any, Today, ThisWeek, ThisMonth, Last3Months, Last6Months, ThisYear, FirstCustom }; // stored as numbers
    struct Range
    {
        QDate from{}, to{}; // both included; invalid for any time
        QString caption{};
    };

    int kind() const { return m_kind; }
    void SelectPeriod(int kind); // one that doesn't exist is "Any"
    void SelectRange(const Range &range);
    Range GetRange(const QDate &today = QDate::currentDate()) const { return rangeOf(m_kind, today); }

    QString SaveCustomRanges() const;
    void LoadCustomRanges(const QString &saved);

    QMenu *NewMenu(std::function<void()> changed); // it must not outlive this

private:
    Range rangeOf(int kind, const QDate &today) const;

    int m_kind = Any;
    QList<Range> m_custom; // the newest first
};

} // namespace scheduler
