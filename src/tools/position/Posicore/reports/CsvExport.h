#pragma once
// All stored rankings as one flat table, and its CSV file.
#include "Posicore/ProjectStore.h"
#include "Posicore/UrlMap.h"

class QWidget;

namespace Posicore {

enum TCsvEncoding { csvAnsi, csvUtf8, csvWide, csvBig }; // the first two are UTF-8

struct TCsvParam // a character may be missing
{
    QString Delimiter = ",", Other{}, Qualifier = "\"", DateDelimiter = "/";
    TCsvEncoding Encoding = csvAnsi;
    QString DateOrder{}; // "dmy" …; empty: as the system writes dates
};
TCsvParam GetCsvParam();
void SetCsvParam(const TCsvParam &param);

struct TExportRecord // a natural or paid result, or a query that found none
{
    qint64 Competition = 0;
    int Day = 0, Engine = 0, Keyword = 0;
    int Url = 0; // the own site's page, or the competitor's site
    int Page = 0, Organic = 0, Paid = 0;
    bool IsPaid = false, InSubdomain = false;
};

struct TExportData
{
    bool OfCompetitors = false;
    QHash<int, QString> Engines, Keywords;
    TUrlMap Urls;
    QList<TExportRecord> Records; // oldest first
};
TExportData LoadExportData(const TProjectStore &store, const TSelection &selection, std::stop_token stop = {});

// `rows` are places in the Records. No text becomes a formula. Throws when it can't write or is stopped; an older file then stays.
void SaveCSV(const QString &fileName, const TExportData &data, const QList<int> &rows, const TCsvParam &param, std::stop_token stop = {});

// Modal. `ui` is the key of the page's settings.
void ShowAdvCsvExport(QWidget *owner, const TExportData &data, const QString &ui);

} // namespace Posicore
