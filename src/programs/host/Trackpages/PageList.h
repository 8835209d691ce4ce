#pragma once
// A site's pages: the files of its local copy, joined by their ids with the pages that the service knows.
//
//     TPageList pages(database, site);
//     pages.MergeScan(AnalyseFiles(homeFolder, files, site, scripts), homeFolder);
//     pages.SavePages();
//
// The database gets what is true of the files. Names, groups and amounts go to the service, and come back with its answer.
#include "Trackpages/TrackingCode.h"
#include <vector>

namespace platform {
class Database;
}

namespace Trackpages {

enum TSaved { NeverSent, InStep, Changed, ToDelete }; // stored
constexpr int MaxAlias = 100, MaxName = 60;

struct TPageFile
{
    QString file{}; // "/shop/tea.html" below the home folder; empty: the local copy lacks the page
    int timeStamp = 0;
    TScriptState script = NotApplicable;
    int codeVersion = 0;
    int id = 0; // at the service; of a replica the negative of the one it has copied
    bool operator==(const TPageFile &) const = default;
};

struct TPageSettings
{
    QString alias{};
    int group = 0, transaction = 0; // the service's ids
    qint64 amount = 0;              // hundredths
    TSaved saved = NeverSent;
    bool ofOtherUser = false;
};

struct TPage : TPageFile, TPageSettings
{
    int row = 0;      // in the database
    QString status{}; // why the last work on it failed, or a remark
    QString formerFile{}; // of a page that the local copy lacks

    bool CarriesId() const { return id > 0 && (script == Inserted || script == OldFormat); }
    bool IsTracked() const { return saved != ToDelete && (CarriesId() || (file.isEmpty() && id > 0)); }
    bool IsToSend() const { return saved == ToDelete || (saved != InStep && CarriesId()); }
    void ForgetId();

    // What they change is sent with the next "save_pages".
    void SetAlias(const QString &name);
    void SetGroup(int serviceId);
    void SetTransaction(int serviceId); // without one the amount goes
    void SetAmount(qint64 hundredths);  // only with a transaction
};

struct TName // of a content group, or of a transaction type
{
    int id = 0; // at the service; 0: new
    QString name;
};
struct TChanges
{
    QString params;
    int count = 0;
};
TChanges NameChanges(const QList<TName> &before, const QList<TName> &after); // for "save_pgroups" and "save_ptrans"

struct TScan
{
    std::vector<TPage> pages;
    bool whole = true; // else nothing is known of the files that it lacks
};
// Any thread. `goOn` is asked before each file, with the percentage done.
TScan AnalyseFiles(const QString &homeFolder, const QStringList &paths, int site, const TScripts &scripts,
                   const std::function<bool(int percent)> &goOn = {});
int FileTimeStamp(const QString &path);

class TPageList
{
public:
    TPageList(platform::Database &database, int site); // loads

    void Load(); // anew; what isn't saved or sent yet stays
    void SavePages();
    void MergeScan(TScan scan, const QString &homeFolder);
    void Tidy(); // drops the rows that have neither a file nor an id, and sorts
    int CountWithoutId() const; // of those that will need one

    TChanges BuildPagesParams() const; // for "save_pages"
    void MarkSent();

    int Site() const { return m_site; }
    std::vector<TPage> rows;
    QList<TName> groups, transactions;

private:
    void markReplicas(std::vector<TPage> &found, const QString &homeFolder) const;

    platform::Database &m_database;
    const int m_site;
    QHash<int, TPageFile> m_stored; // by row
};

QString ScrambledText(const QString &text); // names and masks, as they travel

} // namespace Trackpages
