#pragma once
// What the position checker keeps of one site: the profile document, and the results of the three rank reports day by day.
//
// Windows, scheduled scans and editors all change the same documents, so nobody writes a copy back: every change reads, changes and
// writes in one transaction. Any thread; copies share the connection, which stays open while one of them lives.
#include "Posicore/DayResults.h"
#include <stop_token>

namespace platform {
class Database;
class Transaction;
}

namespace Posicore {

// Posted with the site's address after its profile document has changed: core::Subscription(ProfileChannel, …).
inline const QString ProfileChannel = QStringLiteral("zarazi_profile::channel");
void ProfileCngNotify(const QString &siteUrl);

class TProjectStore
{
public:
    explicit TProjectStore(const QString &siteUrl);                   // a site that is new to the tool gets its id here
    static std::optional<TProjectStore> Find(const QString &siteUrl); // adds nothing
    static std::optional<TProjectStore> ById(int id);

    int Id() const { return m_id; } // the tool's own, not the host's
    const QString &SiteUrl() const { return m_siteUrl; }

    TProfileDocument ProfileLoad() const; // empty for a new site; throws when it is damaged
    // Gives the document as it is now. Nothing is written or announced when `change` changes nothing or throws. Keep it short: other
    // writers wait, and it must not write through a store itself.
    TProfileDocument ProfileChange(const std::function<void(TProfileDocument &)> &change) const;
    TSelection Select(int report, std::optional<int> profileId = {}) const { return Posicore::Select(ProfileLoad(), report, profileId); }

    // The days with a result for any of the selected queries, newest first. Days after today are left out here and below: what a clock
    // that was ahead has stored would stay the last scan until that day comes.
    QList<QDate> Days(const TSelection &selection, std::stop_token stop = {}, int most = INT_MAX) const;
    // So many of them, and the older ones that tell what was known of each query when these began.
    QList<QDate> LastDays(const TSelection &selection, int newest, std::stop_token stop) const;
    TDayResults Day(int report, QDate day) const; // without queries when there is none
    // Oldest first, one in memory at a time. An invalid date sets no limit.
    void ForEachDay(int report, QDate from, QDate to, const std::function<void(const TDayResults &)> &visit, std::stop_token stop = {}) const;
    void StoreResults(int report, QDate day, const QList<TQueryResult> &queries) const; // see TDayResults::Merge()

    // Monthly searches and visits, by keyword id.
    enum TMetric { StatisticsVisits = -20, MonthlySearches = -21, AnalyticsVisits = -26 };
    struct TMetrics
    {
        QDate Day{}; // when they were fetched
        QMap<int, qint64> Values{};
        QMap<int, QDate> Days{}; // of the values that are older
    };
    TMetrics Metrics(TMetric metric) const;
    void StoreMetrics(TMetric metric, const TMetrics &metrics) const; // in place of the former ones

    void Remove() const; // all of it, and the site's id

private:
    TProjectStore(std::shared_ptr<platform::Database> database, int id, const QString &siteUrl);
    void write(const std::function<void(platform::Transaction &)> &work) const;

    std::shared_ptr<platform::Database> m_database;
    int m_id = 0;
    QString m_siteUrl;
};

} // namespace Posicore
