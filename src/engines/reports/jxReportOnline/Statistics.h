#pragma once
// What reports and the statistics tool both need to know of a project's visitor statistics.
#include "core/Sites.h"
#include "platform/database/Database.h"
#include <QMap>

namespace jxReportOnline {

inline const QStringList PasswordKinds{"master", "guest", "ecommerce"}; // as the service names them; PWDTYPE counts from 1
using TPasswords = QMap<QString, QString>;                              // by kind

// stat.qdb, with a connection of its own.
class TStatisticsStore
{
public:
    TStatisticsStore();

    int CheckProject(const core::ISiteGeneric &project); // its id in this database, made when missing
    TPasswords LoadPasswords(int project);
    void SavePassword(const core::ISiteGeneric &project, const QString &kind, const QString &password); // an empty one forgets it
    int RefScheme(int project); // which referrer gets the credit for a purchase

private:
    platform::Database m_database;
};

QString ScrambledPassword(const QString &password); // for the wire

struct TTransaction
{
    int Id;
    QString Name;
};
QList<TTransaction> SiteTransactions(int serverId); // those that the user has defined

struct TEnteredPassword
{
    QString Password;
    bool Remember = true;
};
// Main thread. None: cancelled. With a refused one the dialog says so, and offers it for mending.
std::optional<TEnteredPassword> AskPassword(const core::ISiteGeneric &project, const QString &kind, const QString &refused = {});

} // namespace jxReportOnline
