#pragma once
// stat.qdb, with a connection of its own: the window has one, and each request. Every call is one transaction.
#include "Statcore/Campaigns.h"
#include "Statcore/ReportAnswer.h"

namespace Statcore {

struct TCachedReport
{
    TReportAnswer Answer;
    QDateTime Requested;
    bool IsFullData = false;
};

using TColumnSizes = QMap<QString, QString>; // "Width_Visits", "Sort_Visits"

class TStatDataModule
{
public:
    TStatDataModule();

    // The database follows the shipped catalogue whenever that has changed; in between the service may amend it.
    TCatalogue LoadCatalogue();
    void SetFavorite(int report, bool favorite);

    bool GetReportSettings(int report, TReportSettings &settings); // false: there are none, and these stay
    void SetReportSettings(int report, TReportSettings settings);
    void ClearChartSettings(); // of all reports
    TColumnSizes GetColumnSize(int report, int table);
    void SetColumnSize(int report, int table, const TColumnSizes &changed); // an empty value removes its name

    QString ReadDataStore(const QString &name);
    void WriteDataStore(const QString &name, const QString &text);
    void WriteDataStoreInt(const QString &name, int number) { WriteDataStore(name, QString::number(number)); }
    QString GetVar(const QString &name);
    void SetVar(const QString &name, const QString &value);

    // Links that the user has opened. Main thread.
    bool IsClickedText(const QString &text);
    void AddClickedText(const QString &text);

    std::optional<TCachedReport> ReadReportData(const TStatReport &asked, const TSiteSettings &site); // throws for a damaged one
    void SaveReportData(const TReportAnswer &answer, const TStatReport &asked, const TSiteSettings &site); // with all that it brings
    static QStringList DataIdNames(const TSiteSettings &site); // in the data store: of all sites, and of this one

    TCampaigns LoadCampaigns(int cacheId);
    void SaveCampaigns(int cacheId, const TCampaigns &campaigns); // and drops the reports that depend on them

    void ClearProjectData(int cacheId); // campaigns, passwords, reports
    // These take the host's id.
    void ClearCache(int project);
    void DeleteProject(int project);

private:
    void storeCatalogue(TCatalogue catalogue, const QString &stamp);
    QString readText(const QString &procedure, const QVariantList &values);

    platform::Database m_database;
};

} // namespace Statcore
