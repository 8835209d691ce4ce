#pragma once
// A project's submissions: one record for each engine or directory and page, which later ones overwrite.
#include "platform/database/Database.h"
#include <QHash>
#include <QMap>

namespace Announcetask {

// Days since 30 December 1899 by the local clock, which are quick to compare; 0 is none.
using TDateTime = double;
TDateTime Now();

struct TStatistic
{
    int Id = 0; // of its row; 0: there is none
    bool Result = false;
    TDateTime ADate = 0; // none when it holds only a note
    QString Comment{};
    int Status = 0; // of an automatic one 1 or 0; of one by hand a TManualStatus
};

// Read at once and written through. A failed write throws and changes nothing.
class TCliHistory
{
public:
    using Records = QHash<QString, TStatistic>; // by the page's address
    using Engines = QMap<QString, Records>;     // by the engine's name
    TCliHistory(platform::Database &database, int project);

    const Engines &All() const { return m_records; }
    TStatistic ReadStatistic(const QString &name, const QString &url) const { return m_records.value(name).value(url); }
    void Take(const Engines &saved); // what another one has written

    struct TResult
    {
        QString Name, Url;
        bool Result;
        int Status;
        QString Comment{};
    };
    Engines SaveStatistic(const QList<TResult> &results); // with the present time; gives their records
    void SaveComment(const QString &name, const QString &url, const QString &comment);
    void RemoveStatistic(const QString &name, const QStringList &urls);
    void FollowSite(const QString &name, const QString &url); // with its only record, unless there is one for that address

private:
    Engines write(const QList<TResult> &results, bool isSubmission);

    platform::Database &m_database;
    const int m_project;
    Engines m_records;
};

} // namespace Announcetask
