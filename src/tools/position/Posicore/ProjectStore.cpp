/*
 * Keeps a site's profile, rank results and metrics as documents in database columns. Reading loads
 * a document in a transaction and parses it; changes to documents go through write(), which first
 * locks the project's row, so that reading, changing and storing form one turn. Results of a day
 * are stored in full and in a reduced form, and the search for days looks only at the reduced one.
 * Day 0 of the table for the own site holds no results but the metrics, which is why queries for
 * days start at 1.
 */
#include "Posicore/ProjectStore.h"
#include "JXSECmn/Comparison.h"
#include "JXSECmn/Projects.h"
#include "core/Coreinst.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "zqDataStore/uIdStoreTools.h"

using JXSECmn::DayNumber;
using platform::Query;
using platform::Transaction;
using zqDataStore::TIdStoreInfo;

namespace Posicore {
namespace {

const QString alias = QStringLiteral("zarazi");
constexpr TIdStoreInfo Ident_zarazi_profile{1, TIdStoreInfo::Deflate | TIdStoreInfo::Checksum}, Ident_zarazi_mysite_rate{2};
// Ids within the store of one metric: the day of the fetch, and two children that are keyed by
// keyword id.
enum MetricField { fFetched = -2, fValues = -6, fDays = -7 };

struct Column
{
    QString table, name = u"DOC"_qs;
};

Column fullColumn(int report)
{
    switch (report) {
    case repMySite: return {u"TAB_MYSITE_RATE"_qs};
    case repCompetitors: return {u"TAB_COMP_RATE"_qs};
    case repScore: return {u"TAB_SCORE_RATE"_qs};
    }
    throw Exception(tr("The report %1 keeps no rankings.").arg(report));
}

// The own site's reduced documents have a table to themselves, while the other reports keep theirs
// in DOC0 beside the full DOC: repScore gives TAB_SCORE_RATE and DOC0. A report without rankings
// throws in fullColumn().
Column reducedColumn(int report)
{
    return report == repMySite ? Column{u"TAB_MYSITE_RATE0"_qs} : Column{fullColumn(report).table, u"DOC0"_qs};
}

// DT and the document, oldest first.
Query selectDays(Transaction &transaction, const Column &column, int project, int first, int last, const QString &order = u"ID, DT"_qs)
{
    // Names of tables and columns can't be bound as parameters, so they go into the text; the
    // project and the days are bound.
    Query query(transaction, u"SELECT DT, %1 FROM %2 WHERE ID = :ID AND DT BETWEEN :A AND :B ORDER BY %3"_qs.arg(column.name, column.table, order),
                project, first, last);
    return query;
}

QByteArray readDocument(Transaction &transaction, const Column &column, int project, int day)
{
    Query query = selectDays(transaction, column, project, day, day);
    // A day without a row gives empty bytes, which readDay() takes for a day without results.
    return query.next() ? query.bytes(1) : QByteArray();
}

void writeDocument(Transaction &transaction, const Column &column, int project, int day, const QByteArray &document)
{
    // Only the named column is set in a row that exists, so DOC and DOC0 of the same day can be
    // written one after the other without losing either.
    transaction.execute(u"UPDATE OR INSERT INTO %1 (ID, DT, %2) VALUES (:ID, :DT, :DOC)"_qs.arg(column.table, column.name), project, day, document);
}

TDayResults readDay(Transaction &transaction, int report, int project, QDate day)
{
    // An invalid date isn't looked up at all and gives a day without queries.
    const QByteArray document = day.isValid() ? readDocument(transaction, fullColumn(report), project, DayNumber(day)) : QByteArray();
    return document.isEmpty() ? TDayResults{day} : LoadDay(report, day, document);
}

TProfileDocument readProfile(Transaction &transaction, int project, const QString &siteUrl)
{
    Query query(transaction, u"SELECT DOC FROM TAB_PROFILES WHERE ID = :ID"_qs, project);
    const auto root = zqDataStore::IdStore_Create();
    // No row means a new site and an empty document. A damaged one has to throw: if it came back
    // empty, the next ProfileChange() would store that over the keywords.
    if (query.next() && !IdStore_LoadFromMem(root, query.bytes(0)))
        throw Exception(tr("Error opening profile: %1.").arg(tr("the stored keywords and settings of %1 are damaged").arg(platform::readableUrl(siteUrl))));
    return TProfileDocument(root);
}

int newId(Transaction &transaction, int least)
{
    // GEN_ID with 0 reads the counter without moving it. With the counter at 50 and a least of 12
    // the step is MAXVALUE(1, -38) = 1 and gives 51; with a least of 80 it is 30 and gives 80. A
    // rollback doesn't turn the counter back, so numbers can be skipped but don't come twice.
    return transaction.execute(u"SELECT GEN_ID(GEN_PROJECT, MAXVALUE(1, CAST(:LEAST AS INT) - GEN_ID(GEN_PROJECT, 0))) FROM RDB$DATABASE"_qs,
                               least).integer(0);
}

// They can be fetched again: what is damaged counts as missing.
Ref<zqDataStore::IIdStore> readMetrics(Transaction &transaction, int project)
{
    const auto document = zqDataStore::IdStore_Create();
    // Clearing drops whatever a failed load may have left in the store.
    if (!IdStore_LoadFromMem(document, readDocument(transaction, fullColumn(repMySite), project, 0)))
        document->Clear();
    return document;
}

} // namespace

void ProfileCngNotify(const QString &siteUrl)
{
    if (const auto events = core::EventManager())
        events->Channel(ProfileChannel)->Post({}, 0, siteUrl);
}

TProjectStore::TProjectStore(std::shared_ptr<platform::Database> database, int id, const QString &siteUrl)
    : m_database(std::move(database)), m_id(id), m_siteUrl(siteUrl)
{
}

TProjectStore::TProjectStore(const QString &siteUrl) : m_database(JXSECmn::ToolDatabase(alias)), m_siteUrl(siteUrl)
{
    // A known site is found without the lock. Only a new one goes on to the second call, which may
    // add it and runs for one thread of the process at a time.
    m_id = JXSECmn::CheckProject_new(alias, siteUrl, false);
    if (m_id)
        return;
    static std::mutex adding; // a window and a task may meet a new site together
    const std::lock_guard lock(adding);
    m_id = JXSECmn::CheckProject_new(alias, siteUrl, true);
}

std::optional<TProjectStore> TProjectStore::Find(const QString &siteUrl)
{
    const auto database = JXSECmn::ToolDatabase(alias);
    const int id = JXSECmn::CheckProject_new(alias, siteUrl, false);
    return id ? std::optional(TProjectStore(database, id, siteUrl)) : std::nullopt;
}

std::optional<TProjectStore> TProjectStore::ById(int id)
{
    const auto database = JXSECmn::ToolDatabase(alias);
    Transaction transaction(*database, Transaction::Read);
    Query query(transaction, u"SELECT NAME FROM TAB_PROJECTS WHERE ID = :ID"_qs, id);
    return query.next() ? std::optional(TProjectStore(database, id, query.text(0))) : std::nullopt;
}

// Writers of one project take turns at its row, so each reads what the one before has written.
void TProjectStore::write(const std::function<void(Transaction &)> &work) const
{
    Transaction transaction(*m_database);
    transaction.run([&] {
        // Setting the name to itself changes nothing; it locks the row until the transaction ends.
        // It has to come before work(): otherwise two writers could read the same document, and
        // the later one would undo the other's change. No affected row means that the project is
        // gone.
        const Query &lock = transaction.execute(u"UPDATE TAB_PROJECTS SET NAME = NAME WHERE ID = :ID"_qs, m_id);
        if (lock.affected() == 0)
            throw Exception(tr("The project %1 has been deleted.").arg(platform::readableUrl(m_siteUrl)));
        work(transaction);
    });
}

TProfileDocument TProjectStore::ProfileLoad() const
{
    Transaction transaction(*m_database);
    return readProfile(transaction, m_id, m_siteUrl);
}

TProfileDocument TProjectStore::ProfileChange(const std::function<void(TProfileDocument &)> &change) const
{
    TProfileDocument document;
    bool isChanged = false;
    write([&](Transaction &transaction) {
        document = readProfile(transaction, m_id, m_siteUrl);
        // The document as it was, in text form, to tell afterwards whether `change` did anything.
        const QByteArray before = IdStore_ToStr(document.Root());
        document.NewPhraseId = [&](int least) { return newId(transaction, least); };
        change(document);
        // The function refers to the transaction, which ends with write(), while the document is
        // returned to the caller.
        document.NewPhraseId = {};
        // Compared before the counts and the project's id are set below, since these could differ
        // by themselves and make an untouched document look changed.
        isChanged = IdStore_ToStr(document.Root()) != before;
        if (!isChanged)
            return;
        document.KeepNextIds();
        document.Root()->SetValue(field::ProjectId, m_id);
        transaction.execute(u"UPDATE OR INSERT INTO TAB_PROFILES (ID, DOC) VALUES (:ID, :DOC)"_qs,
                            m_id, IdStore_SaveToMem(document.Root(), Ident_zarazi_profile));
    });
    // Only now is the transaction over, so a listener that loads the profile at once reads the new
    // one and doesn't wait for this writer.
    if (isChanged)
        ProfileCngNotify(m_siteUrl);
    return document;
}

QList<QDate> TProjectStore::Days(const TSelection &selection, std::stop_token stop, int most) const
{
    Transaction transaction(*m_database);
    QList<QDate> days;
    Query query = selectDays(transaction, reducedColumn(selection.Report), m_id, 1, DayNumber(QDate::currentDate()), u"DT DESC"_qs);
    // The order matters: next() comes last, so no further row is fetched once there are enough
    // days, a stop is requested or the selection has no queries.
    while (selection.QueryCount() > 0 && days.size() < most && !stop.stop_requested() && query.next()) {
        if (HasAnyQuery(query.bytes(1), selection))
            days.append(JXSECmn::DateOfDay(query.integer(0)));
    }
    return days;
}

QList<QDate> TProjectStore::LastDays(const TSelection &selection, int newest, std::stop_token stop) const
{
    Transaction transaction(*m_database);
    QList<QDate> days;
    QList<bool> known(selection.QueryCount()); // on the oldest of the newest days
    Query query = selectDays(transaction, reducedColumn(selection.Report), m_id, 1, DayNumber(QDate::currentDate()), u"DT DESC"_qs);
    // With newest = 2, the first day found is taken without `known`; from the second on, `known`
    // is passed along, and the search goes on into older days until each query is marked. A
    // selection without queries has an empty list, which contains no false, so nothing is read.
    while (known.contains(false) && !stop.stop_requested() && query.next()) {
        if (HasAnyQuery(query.bytes(1), selection, days.size() + 1 < newest ? nullptr : &known))
            days.append(JXSECmn::DateOfDay(query.integer(0)));
    }
    return days;
}

TDayResults TProjectStore::Day(int report, QDate day) const
{
    Transaction transaction(*m_database);
    return readDay(transaction, report, m_id, day);
}

void TProjectStore::ForEachDay(int report, QDate from, QDate to, const std::function<void(const TDayResults &)> &visit, std::stop_token stop) const
{
    Transaction transaction(*m_database);
    // The lower bound of 1 keeps the metrics at day 0 from being loaded as results, also when
    // `from` is invalid.
    Query query = selectDays(transaction, fullColumn(report), m_id, std::max(1, DayNumber(from)), DayNumber(to.isValid() ? to : QDate::currentDate()));
    // `visit` runs while the query is still open, and a stop takes effect between two days, not
    // within one.
    while (!stop.stop_requested() && query.next())
        visit(LoadDay(report, JXSECmn::DateOfDay(query.integer(0)), query.bytes(1)));
}

void TProjectStore::StoreResults(int report, QDate day, const QList<TQueryResult> &queries) const
{
    if (queries.isEmpty())
        return;
    // A day number of 0 would overwrite the metrics of the own site.
    if (DayNumber(day) <= 0)
        throw Exception(tr("Results can't be stored without their day."));
    write([&](Transaction &transaction) {
        TDayResults results = readDay(transaction, report, m_id, day);
        const qsizetype before = results.Queries.size();
        results.Merge(queries, m_siteUrl);
        writeDocument(transaction, fullColumn(report), m_id, DayNumber(day), SaveDay(report, m_id, results));
        // The reduced document is written again only when the merge has changed the number of
        // queries. With 3 before and 3 after, the full one alone is stored.
        if (results.Queries.size() != before)
            writeDocument(transaction, reducedColumn(report), m_id, DayNumber(day), SaveReducedDay(m_id, results));
    });
}

TProjectStore::TMetrics TProjectStore::Metrics(TMetric metric) const
{
    Transaction transaction(*m_database);
    // GetChild() may add children here, as this is a copy that isn't written back. A metric that
    // was never stored gives empty lists.
    const auto stored = readMetrics(transaction, m_id)->GetChild(metric);
    TMetrics metrics{JXSECmn::DateOfDay(stored->GetValue(fFetched).toInt())};
    for (const auto &[keyword, slot] : stored->GetChild(fValues)->slots())
        metrics.Values[keyword] = slot.value.toLongLong();
    for (const auto &[keyword, slot] : stored->GetChild(fDays)->slots())
        metrics.Days[keyword] = JXSECmn::DateOfDay(slot.value.toInt());
    return metrics;
}

void TProjectStore::StoreMetrics(TMetric metric, const TMetrics &metrics) const
{
    write([&](Transaction &transaction) {
        // All metrics share one document, so it is read first and only the part of this metric is
        // cleared; the others are stored again as they were.
        const auto document = readMetrics(transaction, m_id);
        document->SetValue(field::ProjectId, m_id);
        const auto stored = document->GetChild(metric);
        stored->Clear();
        stored->SetValue(fFetched, DayNumber(metrics.Day));
        for (const auto &[keyword, value] : metrics.Values.asKeyValueRange())
            stored->GetChild(fValues)->SetValue(keyword, value);
        for (const auto &[keyword, day] : metrics.Days.asKeyValueRange())
            stored->GetChild(fDays)->SetValue(keyword, DayNumber(day));
        writeDocument(transaction, fullColumn(repMySite), m_id, 0, IdStore_SaveToMem(document, Ident_zarazi_mysite_rate));
    });
}

// Other stores of the site that still hold this id find no row to lock afterwards, so their
// write() throws.
void TProjectStore::Remove() const
{
    execute(*m_database, u"DELETE FROM TAB_PROJECTS WHERE ID = :ID"_qs, {{u"ID"_qs, m_id}});
}

} // namespace Posicore
