#pragma once
// The audit's own database, DB/radovoz.qdb, and its other files.
#include "platform/database/Database.h"
#include "radovoz/scan/FormData.h"
#include "radovoz/scan/Orphans.h"

namespace radovoz {

// A project's folders, without a slash at the end.
QString ReportRootOf(int project);   // holds History and the next one
QString ReportFolderOf(int project); // the present reports

struct TReportEntry
{
    int ID, ID_Parent, Level; // level 0: a group, 1: a report
    QString Caption, Template; // the file of a report's data; of a group its page in PathToRepTpl()
};
QList<TReportEntry> LoadReportCatalogue(); // by ID; throws

struct TScanInfo
{
    QDateTime Date{}; // of its start; invalid: there was no scan
    int Seconds = 0;
    int PagesCount = 0; // checked web pages of the site
    bool operator==(const TScanInfo &) const = default;
};

struct THistoryRow
{
    TScanInfo Scan{};
    QString Description{};
    QString SDDate = Scan.Date.toString(u"yyyy.MM.dd"), SDTime = Scan.Date.toString(u"hh.mm.ss"); // its folders in History
};

// What is saved together with the crawled pages.
struct TSessionData
{
    TScanInfo Scan{};
    QList<TFormData> Forms{};
    TOrphans Orphans{};
};

// Those of one project. Any thread; each call is a transaction, and throws when it fails.
class TDatas
{
public:
    explicit TDatas(int project);
    static QString FileName();

    TSessionData LoadSession();
    void SaveSession(const TSessionData &session);

    void StoreReportBuildInfo(const TScanInfo &scan); // the present reports were built from it
    void ForgetReports();                             // they are out of date
    bool HasReport(const QDateTime &scanDate);

    QList<THistoryRow> LoadHistory(); // the oldest first; takes over the history file of an older version
    QString HistoryFolder(const THistoryRow &row) const;
    THistoryRow StoreHistory(const TScanInfo &scan); // a scan that is there already keeps its description
    void DeleteHistory(const QDateTime &scanDate);   // its row only

    void DeleteSiteData();

private:
    platform::Query query(platform::Transaction &transaction, const QString &sql) const; // with :SITE
    void write(const std::function<void(platform::Transaction &)> &work);
    void storeScanInfo(platform::Transaction &transaction, const TScanInfo &scan, bool isLast, const TOrphans &orphans = {}) const;
    void insertHistory(platform::Transaction &transaction, const THistoryRow &row) const;
    QList<THistoryRow> readHistory(platform::Transaction &transaction) const;
    void importOldHistory();

    const int m_project;
    platform::Database m_database;
};

} // namespace radovoz
