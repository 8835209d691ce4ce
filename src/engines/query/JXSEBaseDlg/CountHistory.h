#pragma once
// The two modal dialogs that show what engines have counted for sites or pages, day by day: indexed pages, links.
#include "JXSEBaseDlg/HistoryBaseForm.h"
#include "JXSEBaseDlg/Tables.h"

namespace JXSEBaseDlg {

struct TDayCount
{
    QDate Day{};
    qint64 Count = -1; // unknown
};
using TCountHistory = QHash<std::pair<int, int>, QList<TDayCount>>; // by engine and site; the newest day first

struct TCountSource
{
    struct TEngine
    {
        int Id;
        QString Name;
        bool LowerIsBetter = false;
    };
    struct TSite
    {
        int Id;
        QString Caption, Url;
    };

    JXSEIntf::IJXSEReportDataAction &Window;
    QString Layout;           // the key of the table's columns
    QList<TEngine> Engines{}; // in the order of their columns
    QList<TSite> Sites{};
    TDraw SiteDraw{}; // by its id
    std::function<TCountHistory(const QList<int> &sites)> Read{};
};

void ShowCountHistory(const TCountSource &source, const THistorySetup &setup, int site); // one site at a time, with a chart
void ShowCountChanges(const TCountSource &source, const THistorySetup &setup, const QString &status); // all, by date or by site

} // namespace JXSEBaseDlg
