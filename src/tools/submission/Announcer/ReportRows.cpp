/*
 * Builds the rows of the summary and the detailed report from the project's submission history,
 * and keeps the report filters in the database. Both reports go through the history by engine,
 * treat manual and automatic engines differently, and pass each admitted row to add(), which keeps
 * the totals in the head in step with the rows.
 */
#include "Announcer/ReportRows.h"

using platform::Query, platform::Transaction;

namespace Announcer {

QList<TFilter> ReadFilters()
{
    const auto database = SubmissionDatabase();
    Transaction transaction(*database, Transaction::Read);
    QList<TFilter> filters;
    // The columns must be in the order of TFilter's members. No sort order is requested, so
    // callers cannot rely on one.
    for (Query rows(transaction, R"(SELECT ID, "ORDER", NAME, "AUTO", "MANUAL", SUCCESS, FAILED FROM FILTERS)"); rows.next();)
        filters += {rows.integer(0), rows.integer(1), rows.text(2), rows.boolean(3), rows.boolean(4), rows.boolean(5), rows.boolean(6)};
    return filters;
}

int SaveFilter(const TFilter &filter)
{
    const auto database = SubmissionDatabase();
    Transaction transaction(*database);
    // Updates the row with this id or inserts one, and RETURNING gives the id in both cases.
    // "ORDER" is not written here.
    const int id = transaction.execute(R"(UPDATE OR INSERT INTO FILTERS (ID, NAME, "AUTO", "MANUAL", SUCCESS, FAILED) VALUES (:ID, :NAME, :A, :M, :S, :F))"
                                       " MATCHING (ID) RETURNING ID",
                                       filter.ID, filter.Name, filter.Auto, filter.Manual, filter.Success, filter.Failed).integer(0);
    transaction.commit();
    return id;
}

void DeleteFilter(int id)
{
    execute(*SubmissionDatabase(), "DELETE FROM FILTERS WHERE ID = :ID", {{"ID", id}});
}

static void add(TReportRows &report, TReportRow row)
{
    // An engine is counted when it differs from the row before, so the rows of one engine must be
    // added together: A, A, B counts 2, but A, B, A would count 3.
    report.Head.Engines += report.Rows.empty() || report.Rows.back().Engine != row.Engine;
    report.Head.Count(row.Result, row.Pages);
    report.Rows.push_back(std::move(row));
}

static bool isManual(const TSession &session, const QString &name)
{
    const TSubData *engine = session.Knowledge.Find(name);
    return engine ? engine->IsManual() : session.Own.Find(name) != nullptr;
}

static void addManual(TReportRows &report, const TSession &session, const TFilter &filter, const QString &name, const QString &page, TStatistic record)
{
    // Success is taken from the status, not from the record; a record whose status is unknown
    // gives no row.
    if (const TManualStatus *status = session.Knowledge.FindStatus(record.Status); status && filter.Admits(true, status->Status))
        add(report, {name, page, record.ADate, status->Status, status->Description, record.Comment.simplified()});
}

TReportRows SummaryRows(TSession &session, const TFilter &filter)
{
    TReportRows report;
    for (const auto &[name, records] : session.Data().History().All().asKeyValueRange()) {
        if (isManual(session, name)) {
            addManual(report, session, filter, name, {}, session.ReadManualRecord(name));
        } else if (session.Knowledge.Find(name)) { // also of pages that have left the project's list since
            // Successes and failures are summed separately: three good pages and one failed give
            // two rows, with 3 and 1 pages, each with its latest date. Records without a date are
            // left out.
            for (const bool result : {true, false}) {
                TReportRow row{.Engine = name, .Page = {}, .Date = 0, .Result = result, .Pages = 0};
                for (const TStatistic &record : records) {
                    if (record.ADate && record.Result == result)
                        ++row.Pages, row.Date = std::max(row.Date, record.ADate);
                }
                if (row.Pages && filter.Admits(false, result))
                    add(report, row);
            }
        }
    }
    return report;
}

TReportRows DetailedRows(TSession &session, const TFilter &filter)
{
    const auto &history = session.Data().History().All();
    // If groups are shown, records kept under group G with the members A and B appear as A and as
    // B, both reading G's records. The map sorts by shown name, which keeps each engine's rows
    // together for add().
    QMap<QString, QString> shown; // with the name that its records are kept under
    for (const QString &name : history.keys()) {
        const qsizetype others = shown.size();
        for (const TSubData &member : session.Knowledge.Engines) {
            if (session.Data().Settings().ShowGroups && member.grName == name && !member.IsManual())
                shown[member.SENAME] = name;
        }
        // Taken only if no member was added above.
        if (shown.size() == others && (session.Knowledge.Find(name) || session.Own.Find(name)))
            shown[name] = name;
    }
    TReportRows report;
    QHash<QString, QStringList> sortedPages;
    for (const auto &[name, kept] : shown.asKeyValueRange()) {
        const TCliHistory::Records records = history[kept];
        // Sorted once per stored name, as several members may share it.
        if (!sortedPages.contains(kept))
            (sortedPages[kept] = records.keys()).sort();
        const bool byHand = isManual(session, kept);
        for (const QString &page : std::as_const(sortedPages[kept])) {
            const TStatistic record = records[page];
            if (byHand)
                addManual(report, session, filter, name, page, record);
            else if (record.ADate && filter.Admits(false, record.Result))
                add(report, {name, page, record.ADate, record.Result, {}, record.Comment.simplified()});
        }
    }
    return report;
}

} // namespace Announcer
