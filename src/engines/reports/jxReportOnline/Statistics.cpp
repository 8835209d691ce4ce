/*
 * Reads and writes what the statistics reports need from two local databases: passwords, the
 * referrer scheme and the names of transactions. TStatisticsStore holds one database open for its
 * lifetime, and its methods each work in their own transaction or statement. Passwords are stored
 * protected, under the number of their kind, and are scrambled separately for sending.
 */
#include "jxReportOnline/Statistics.h"
#include "platform/objects/Text.h"
#include "platform/system/Registry.h"
#include "zqBase/OnlineService.h"
#include "zqUtils/uTools.h"

using platform::Query, platform::Transaction;

namespace jxReportOnline {

TStatisticsStore::TStatisticsStore() : m_database(platform::openDatabase("Pomvia.dll")) {}

// Gives the key that the database itself uses for the project, which PWD refers to; it differs
// from the local id that the reading methods take.
int TStatisticsStore::CheckProject(const core::ISiteGeneric &project)
{
    int id = 0;
    Transaction transaction(m_database);
    transaction.run([&] {
        id = transaction.execute("EXECUTE PROCEDURE CHECKPROJECT(?, ?)", project.GetServerId(), project.GetId()).integer(0);
    });
    return id;
}

// A project without stored passwords gives an empty result.
TPasswords TStatisticsStore::LoadPasswords(int project)
{
    Transaction transaction(m_database, Transaction::Read);
    TPasswords passwords;
    for (Query stored(transaction, "SELECT PWDTYPE, PSWD FROM PWD JOIN PROJECT P ON PWD.PROJECT_ID = P.ID WHERE P.LOCALID = ?",
                      project); stored.next();) {
        // Kinds are stored from 1, so type 1 is the first of PasswordKinds. A password that can't
        // be unprotected is left out, as if none were stored.
        if (const auto password = platform::unprotect(stored.bytes(1)))
            passwords[PasswordKinds.value(stored.integer(0) - 1)] = QString::fromUtf8(*password);
    }
    return passwords;
}

void TStatisticsStore::SavePassword(const core::ISiteGeneric &project, const QString &kind, const QString &password)
{
    // Must come first: for an unknown kind indexOf() gives -1, which would be stored as kind 0.
    if (!PasswordKinds.contains(kind))
        throw Exception(tr("Incorrect password type %1").arg(kind));
    QVariantMap values{{"PROJECT", CheckProject(project)}, {"KIND", int(PasswordKinds.indexOf(kind)) + 1}};
    // An empty password means forgetting the stored one.
    if (password.isEmpty())
        return platform::execute(m_database, "DELETE FROM PWD WHERE PROJECT_ID = :PROJECT AND PWDTYPE = :KIND", values);
    values["PSWD"] = platform::protect(password.toUtf8());
    platform::execute(m_database, "UPDATE OR INSERT INTO PWD (PROJECT_ID, PWDTYPE, PSWD) VALUES (:PROJECT, :KIND, :PSWD)", values);
}

int TStatisticsStore::RefScheme(int project)
{
    Transaction transaction(m_database, Transaction::Read);
    // A project whose scheme is NULL is treated like one without a row: both get the default
    // below.
    Query scheme(transaction, "SELECT REF_SCHEME FROM CAMPAIGN C JOIN PROJECT P ON C.ID = P.ID WHERE P.LOCALID = ? AND REF_SCHEME IS NOT NULL",
                 project);
    return scheme.next() ? scheme.integer(0) : 3;
}

QString ScrambledPassword(const QString &password)
{
    // The bytes go through Latin-1 so that each becomes one character, whatever its value.
    return QString::fromLatin1(zqUtils::XorEncode(zqBase::ServiceKey(zqBase::UserKey), password.toUtf8()));
}

// Takes the project's id on the server, not the local one, and opens the other database for each
// call.
QList<TTransaction> SiteTransactions(int serverId)
{
    platform::Database projects = platform::openDatabase("zqVaxoKrnl.dll");
    Transaction transaction(projects, Transaction::Read);
    QList<TTransaction> transactions;
    for (Query rows(transaction, "SELECT ID_TRAN, NAME FROM PTRANS WHERE SRV_ID_SITE = ? ORDER BY ID_TRAN", serverId); rows.next();)
        transactions.append({rows.integer(0), rows.text(1)});
    return transactions;
}

} // namespace jxReportOnline
