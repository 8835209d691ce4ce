/*
 * Mirrors a project's rows of HISTORY in memory, keyed by engine name and then by page address.
 * The constructor reads them once; afterwards lookups come from m_records, and a change goes to
 * the database first and to m_records only when that has not thrown. Submissions and notes share
 * one write, which differs in the parts of a record that it replaces.
 */
#include "Announcetask/History.h"
#include "zqUtils/ValueFormat.h"

using platform::Query, platform::Transaction;

namespace Announcetask {

TDateTime Now()
{
    return zqUtils::ToDays(QDateTime::currentDateTime());
}

TCliHistory::TCliHistory(platform::Database &database, int project) : m_database(database), m_project(project)
{
    Transaction transaction(m_database, Transaction::Read);
    // The subtraction gives the days that TDateTime counts: 1.5 is noon on 31 December 1899. A row
    // without STATUS takes its RESULT instead.
    for (Query rows(transaction, "SELECT NAME, URL, ID, RESULT, CAST(ADATE - TIMESTAMP '1899-12-30' AS DOUBLE PRECISION), \"COMMENT\","
                                 " COALESCE(STATUS, RESULT) FROM HISTORY WHERE SITE_ID = :SITE",
                    m_project); rows.next();)
        m_records[rows.text(0)][rows.text(1)] = {rows.integer(2), rows.boolean(3), rows.real(4), rows.text(5), rows.integer(6)};
}

void TCliHistory::Take(const Engines &saved)
{
    // insert overwrites records with the same address and leaves the others.
    for (const auto &[name, records] : saved.asKeyValueRange())
        m_records[name].insert(records);
}

TCliHistory::Engines TCliHistory::SaveStatistic(const QList<TResult> &results)
{
    return write(results, true);
}

void TCliHistory::SaveComment(const QString &name, const QString &url, const QString &comment)
{
    write({{name, url, false, 0, comment}}, false);
}

TCliHistory::Engines TCliHistory::write(const QList<TResult> &results, bool isSubmission)
{
    const QVariant null = QVariant::fromValue(nullptr);
    Engines written;
    Transaction transaction(m_database);
    transaction.run([&] {
        // Starts afresh, in case the lambda is run again.
        written.clear();
        const TDateTime now = Now();
        Query store(transaction, "UPDATE OR INSERT INTO HISTORY (ID, SITE_ID, NAME, URL, RESULT, ADATE, \"COMMENT\", STYPE, STATUS)"
                                 " VALUES (:ID, :SITE, :NAME, :URL, :RESULT, :ADATE, :NOTE, :STYPE, :STATUS) MATCHING (ID) RETURNING ID");
        for (const TResult &each : results) {
            TStatistic record = ReadStatistic(each.Name, each.Url);
            // A submission replaces result, time, comment and status; a note replaces the comment
            // alone and keeps the rest.
            record = isSubmission ? TStatistic{record.Id, each.Result, now, each.Comment, each.Status}
                                  : TStatistic{record.Id, record.Result, record.ADate, each.Comment, record.Status};
            // A date of 0 is stored as NULL, so that a mere note does not look like a submission
            // of 1899.
            store.bind("ID", record.Id).bind("SITE", m_project).bind("NAME", each.Name).bind("URL", each.Url).bind("RESULT", record.Result)
                .bind("ADATE", record.ADate ? QVariant(zqUtils::FromDays(record.ADate)) : null).bind("NOTE", each.Comment.isEmpty() ? null : each.Comment)
                .bind("STYPE", isSubmission).bind("STATUS", record.Status).execute();
            // A new record had Id 0; the returned one lets the next write find this row.
            record.Id = store.integer(0);
            written[each.Name][each.Url] = record;
        }
    });
    Take(written);
    return written;
}

void TCliHistory::RemoveStatistic(const QString &name, const QStringList &urls)
{
    Transaction transaction(m_database);
    transaction.run([&] {
        Query remove(transaction, "DELETE FROM HISTORY WHERE ID = :ID");
        for (const QString &url : urls)
            remove.bind("ID", ReadStatistic(name, url).Id).execute();
    });
    for (const QString &url : urls)
        m_records[name].remove(url);
}

void TCliHistory::FollowSite(const QString &name, const QString &url)
{
    const Records records = m_records.value(name);
    // Nothing moves unless the engine has exactly one record, and that for another address.
    if (records.size() != 1 || records.contains(url))
        return;
    execute(m_database, "UPDATE HISTORY SET URL = :URL WHERE ID = :ID", {{"URL", url}, {"ID", records.begin()->Id}});
    m_records[name] = {{url, *records.begin()}};
}

} // namespace Announcetask
