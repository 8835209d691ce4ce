/*
 * Sums up the journal's records for each period and tool as comma text, and remembers how far the
 * reporting has come. Compute takes the break point stored for the period, works out a range of
 * whole periods from it and the clock, and queries JOBS once for each of them. It leaves the
 * period and the end of the range in the object, where GetBreakPoint reads them. SetBreakPoint
 * puts a confirmed end into the storage section, and the next Compute for the same period starts
 * after it unless Force is given.
 */
#include "Crawlcommon/ScannerConsts.h"
#include "Logbookmgr/Recording.h"
#include "core/Coreinst.h"

namespace Logbookmgr {

namespace {

class TJournalStatistic : public Object<IJournalStatistic>
{
public:
    explicit TJournalStatistic(Clock clock) : m_clock(std::move(clock)) {}

    QString Compute(int periodAndFlags, int count) override
    {
        // The period sits in the low 16 bits and Force above them, so Force | Weekly still gives 7
        // here. The helpers below read m_period, so it must be set before them.
        m_period = periodAndFlags & 0xffff;
        if (count <= 0 || (m_period != Daily && m_period != Weekly && m_period != Monthly))
            return {};
        const TimeStamp reported = periodAndFlags & Force ? TimeStamp() : parsed(section()->Read(key(m_period)).toString());
        const QDate end = firstOpenDay(m_clock().wall);
        QDate start = moved(end, -count);
        // Cuts off what was reported: a daily break point of 10 March 23:59:59 moves the start to
        // 11 March.
        if (TimeStamp{start, QTime(0, 0)} < reported)
            start = firstOpenDay(reported);

        const auto database = JournalDatabase();
        platform::Transaction transaction(*database, platform::Transaction::Read);
        platform::Query sums(transaction, QString(
            "SELECT PLUGIN_NAME, SUM(IIF(TASK_TYPE = 1, 1, 0)), SUM(IIF(TASK_TYPE = 1, %1, 0)) / 1000,"
            " SUM(IIF(TASK_TYPE = 2, 1, 0)), SUM(IIF(TASK_TYPE = 2, %1, 0)) / 1000"
            " FROM JOBS WHERE TASK_TYPE IN (1, 2) AND START_DATE >= :A AND START_DATE < :B GROUP BY PLUGIN_NAME").arg(SpentSql));
        QStringList rows;
        count = 0;
        // Days are half-open, so no record falls into two periods; one that runs past midnight
        // counts where it started. A period without records still takes a number.
        for (QDate day = start; day < end; day = moved(day, 1), sums.close()) {
            ++count;
            sums.bind("A", TimeStamp{day}.day()).bind("B", TimeStamp{moved(day, 1)}.day());
            while (sums.next())
                rows << QStringList{QString::number(count), sums.text(0), sums.text(1), sums.text(2), sums.text(3), sums.text(4)}.join(',');
        }
        // Set before the return below, so that a range without records can be confirmed as well.
        m_breakPoint = {end.addDays(-1), QTime(23, 59, 59, 999)};
        if (rows.isEmpty())
            return {};
        const QString header = QString("Period: %1-%2 (%3,%4/%5)")
            .arg(start.toString("dd.MM.yyyy"), m_breakPoint.date.toString("dd.MM.yyyy"), nameOf(m_period), QString::number(count),
                 reported.isNull() ? "<none>" : reported.time.toString("HH:mm:ss ") + reported.date.toString("dd.MM.yyyy"));
        return Crawlcommon::CommaText(QStringList{header, "period.num,plugin,ui.count,ui.time,schd.count,schd.time"} + rows);
    }

    QString GetBreakPoint() const override
    {
        return m_breakPoint.isNull() ? QString() : Crawlcommon::CommaText({written(m_breakPoint), QString::number(m_period)});
    }

    bool SetBreakPoint(const QString &text) override
    {
        const QStringList items = Crawlcommon::SplitCommaText(text.isEmpty() ? GetBreakPoint() : text);
        if (items.size() != 2 || parsed(items[0]).isNull())
            return false;
        section()->Write(key(items[1].toInt()), written(parsed(items[0])));
        return true;
    }

private:
    static Ref<core::IDbParams> section() { return core::Storage()->Section("journal.statistic"); }
    static QString nameOf(int period) { return period == Daily ? "daily" : period == Weekly ? "weekly" : period == Monthly ? "monthly" : "<unknown>"; }
    static QString key(int period) { return "break_point." + nameOf(period); }
    static QString written(const TimeStamp &stamp) { return stamp.date.toString("yyyy-MM-dd ") + stamp.time.toString("HH:mm:ss"); }
    static TimeStamp parsed(const QString &text)
    {
        const QTime time = text.contains(' ') ? QTime::fromString(text.section(' ', 1), Qt::ISODate) : QTime(0, 0);
        return time.isValid() ? TimeStamp{QDate::fromString(text.section(' ', 0, 0), Qt::ISODate), time} : TimeStamp();
    }

    // Daily and Weekly are also their lengths in days, while months follow the calendar.
    QDate moved(QDate day, int periods) const { return m_period == Monthly ? day.addMonths(periods) : day.addDays(periods * m_period); }

    // Where the first period begins that doesn't count as complete at that time.
    QDate firstOpenDay(const TimeStamp &at) const
    {
        constexpr double Complete = 0.7;
        const int place = m_period == Daily ? 1 : m_period == Weekly ? at.date.dayOfWeek() : at.date.day();
        const double passed = m_period == Daily ? at.time.hour() / 24.0 : place / double(m_period == Weekly ? 7 : at.date.daysInMonth());
        // Goes back to the period's first day, then one period on if more than 0.7 has passed. For
        // weeks, Thursday (4/7 = 0.57) gives this Monday and Friday (5/7 = 0.71) the next one.
        return moved(at.date.addDays(1 - place), passed > Complete);
    }

    const Clock m_clock;
    int m_period = 0;
    TimeStamp m_breakPoint;
};

} // namespace

Ref<IJournalStatistic> CreateStatistic(const Clock &clock)
{
    return std::make_shared<TJournalStatistic>(clock);
}

} // namespace Logbookmgr
