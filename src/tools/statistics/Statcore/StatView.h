#pragma once
// What a statistics window knows: its site, the current report, and what the user has chosen for it.
#include "Statcore/ReportTable.h"
#include "Statcore/StatDataModule.h"
#include "Statcore/StatServerWork.h"

namespace Statcore {

// A report out of the cache.
struct TShownReport
{
    QList<TReportTable> Tables;
    QString SelectorName, Selector; // what a link has narrowed it to: "Search engine:", its name
    QString Summary;
    int LineCount = 1, BatchSize = 1;
    QDateTime Requested;
    bool IsFullData = false;

    int BatchCount() const { return (LineCount - 1) / BatchSize + 1; }
    QString LinesText(qint64 batch) const; // "Showing: 51-100 of 230"
    bool IsStale(const QDateTime &now) const;
};

class TStatView
{
public:
    TStatView(); // with the report and period that the last window had

    TStatDataModule Data;
    TCatalogue Catalogue;
    TStatAccount Account;
    TReportConfig Config;
    TReportSettings Settings;

    const TSiteSettings &Site() const { return Account.Site; }
    void SelectProject(const Ref<core::ISiteGeneric> &project);
    void ReadSite(); // again; what is kept of it goes when its statistics have been started anew
    void ForgetSite(); // the service has no statistics of it

    const TOneReport &Report() const { return *m_report; }
    TStatReport Asked() const { return {*m_report, Config}; }
    // Opens it with the look that the user has left it in, and in a period that it allows.
    void Open(const TOneReport &report, const TReportConfig &config);
    void SaveSettings();
    void SaveLastView();
    void SetFavorite(bool favorite);

    QList<TStatTran> TransactionChoices() const;
    void ChooseTransaction(int id);
    void ChooseRatio(int button);
    // The charts' look as all tools share it. When it is another than last time, no report keeps its own.
    void CheckChartSettings(const QString &shared);

    std::optional<TShownReport> Load(); // none: it isn't cached
    QString PeriodText() const; // empty for reports that don't depend on it

private:
    const TOneReport *m_report;
    bool m_isOpen = false;
};

} // namespace Statcore
