/*
 * Keeps the report catalogue, the user's settings, the cached answers and the campaigns in the
 * tool's database. Records list their columns in a fields() method, which a Reader fills from a
 * row and a Writer collects into a statement. Changes that belong together run inside one
 * Transaction::run, so a failure doesn't leave half of them behind. Cached answers are stored and
 * found by the same cacheKey(), and saving one also applies the ids and row changes that came with
 * it. The memory of opened links is shared by all instances, unlike the connection.
 */
#include "Statcore/StatDataModule.h"
#include "Statcore/Catalogue.h"
#include "platform/database/RowChange.h"
#include "platform/objects/Text.h"
#include "zqUtils/CommaText.h"

using platform::Query, platform::Transaction;

namespace Statcore {
namespace {

constexpr int LongestText = 4999;

QString marks(qsizetype count)
{
    // Three values give "?,?,?".
    return QStringList(count, QStringLiteral("?")).join(u',');
}

// Only the procedure's name becomes part of the SQL; the values are bound. The callers read the
// result while the transaction is still open.
Query &call(Transaction &transaction, const QString &procedure, const QVariantList &values)
{
    return transaction.execute("EXECUTE PROCEDURE " + procedure + u'(' + marks(values.size()) + u')', values);
}

// For a single change that stands alone. Inside a running transaction use the overload above, or
// the change won't be undone with the rest.
void call(platform::Database &database, const QString &procedure, const QVariantList &values)
{
    Transaction transaction(database);
    transaction.run([&] { call(transaction, procedure, values); });
}

// For a record's fields().
struct Reader
{
    const Query &row;
    template<class Field>
    void operator()(const char *column, Field &field) const
    {
        // A column that is NULL sets the field to its type's default, so nothing of the record's
        // former value stays.
        field = row.value(column).value<Field>();
    }
};

// The two lists run in parallel. They may be given a first entry for a key that the record's
// fields() leaves out, as SetReportSettings does with REPORT_ID.
struct Writer
{
    QStringList columns;
    QVariantList values;
    void operator()(const char *column, const QVariant &field)
    {
        columns += column;
        values += field.typeId() == QMetaType::Bool ? field.toInt() : field;
    }
    void store(Transaction &transaction, const QString &table) const
    {
        // Without a MATCHING clause the primary key decides between update and insert. In an
        // existing row, the columns that aren't listed keep their content.
        transaction.execute("UPDATE OR INSERT INTO " + table + u'(' + columns.join(u',') + ") VALUES (" + marks(values.size()) + u')', values);
    }
};

// All that has shaped the request.
QVariantList cacheKey(const TStatReport &asked, const TSiteSettings &site)
{
    const TReportConfig &config = asked.Config;
    // The order must match the conditions in ReadReportData and the leading parameters of
    // ADDREPORTDATA_PROC. The date is reduced to the start of its period, so requests for 5 and 20
    // March share one monthly report.
    return {asked.Report.Id, site.CacheId, config.Transaction, DateToDayNumber(site.PeriodStart(config.Period, config.Date)),
            int(config.Period), site.TzBias, int(config.Ratio1), int(config.Ratio2), config.Batch, int(!site.MondayWeeks),
            QLatin1StringView("") + config.Extra.left(LongestText), site.RefScheme};
}

// The service may amend rows, and no more.
void runStatements(Transaction &transaction, const QString &packet)
{
    // Runs in the caller's transaction, so a refused statement also takes back the answer that is
    // being saved with it.
    const auto statements = LoadDataPacket(packet);
    if (!statements)
        throw Exception(tr("Pomvia internal error #%1.").arg(3));
    for (const QVariantList &row : statements->Rows) {
        // The statement is in the first column, whatever its name. LoadDataPacket gives no packet
        // without fields, so first() has a value to return.
        auto statement = platform::prepareRowChange(transaction, row.first().toString());
        if (!statement)
            throw Exception(tr("The answer holds a statement that is not allowed: %1").arg(row.first().toString().left(200)));
        statement->execute();
    }
}

QHash<QString, bool> &clickedTexts()
{
    // One map for the whole program and without a lock, hence the limit to the main thread.
    static QHash<QString, bool> known;
    return known;
}

QString clickedKey(const QString &text)
{
    // Lookup and storage both go through this key, so texts that differ only in letter case count
    // as the same link.
    return text.toLower().left(LongestText);
}

} // namespace

TStatDataModule::TStatDataModule() : m_database(platform::openDatabase("Pomvia.dll")) {}

QString TStatDataModule::readText(const QString &procedure, const QVariantList &values)
{
    Transaction transaction(m_database, Transaction::Read);
    // The text is taken out of the result before the transaction ends with this function.
    return call(transaction, procedure, values).value(0).toString();
}

// Takes a copy because fields() also serves the Reader, which assigns to the members, and so needs
// a record that may be changed.
void TStatDataModule::storeCatalogue(TCatalogue catalogue, const QString &stamp)
{
    Transaction transaction(m_database);
    transaction.run([&] {
        // The 0 keeps the lists for NOT IN from being empty, which would be a syntax error in SQL.
        QStringList categories{"0"}, reports{"0"};
        for (TOneCategory &category : catalogue.Categories) {
            Writer row;
            category.fields(row);
            row.store(transaction, "CATEGORY");
            categories += QString::number(category.Id);
        }
        for (TOneReport &report : catalogue.Reports) {
            // A report is spread over two tables. The rules get the id by hand, so that both rows
            // carry the same one.
            Writer own, rules{{"ID"}, {report.Id}};
            report.ownFields(own);
            own.store(transaction, "REPORT");
            report.fields(rules);
            rules.store(transaction, "REPORTPARAM");
            reports += QString::number(report.Id);
        }
        // Rows that the new catalogue no longer has go last. The others were updated in place
        // rather than deleted and inserted again, so columns outside the Writer's list survive.
        transaction.execute("DELETE FROM REPORT WHERE ID NOT IN (" + reports.join(u',') + u')');
        transaction.execute("DELETE FROM CATEGORY WHERE ID NOT IN (" + categories.join(u',') + u')');
        // Stored in the same transaction as the rows: if anything fails, the old stamp stays and
        // the next LoadCatalogue tries again.
        call(transaction, "SETVAR_PROC", {"Catalogue", stamp});
    });
}

TCatalogue TStatDataModule::LoadCatalogue()
{
    const QByteArray shipped = ShippedCatalogue();
    // The stamp is a checksum of the shipped text, so the tables are rewritten only when that text
    // differs from the one stored last.
    if (const QString stamp = Sessionxml::CrcText(shipped); stamp != GetVar("Catalogue"))
        storeCatalogue(ReadCatalogue(shipped), stamp);

    TCatalogue catalogue;
    // Opened only after the catalogue may have been stored, so that it sees the new rows.
    Transaction transaction(m_database, Transaction::Read);
    for (Query rows(transaction, "SELECT * FROM CATEGORY ORDER BY SORT_ORDER"); rows.next();)
        catalogue.Categories.emplace_back().fields(Reader{rows});
    for (Query rows(transaction, "SELECT * FROM REPORTNAMEPARAM_VIEW ORDER BY SORT_ORDER"); rows.next();) {
        TOneReport &report = catalogue.Reports.emplace_back();
        // One row of the view serves both halves of the report, which storeCatalogue writes to
        // separate tables.
        report.ownFields(Reader{rows});
        report.fields(Reader{rows});
        report.IsFavorite = rows.value("ISFAVORITE").toBool();
        try {
            CheckReportDefinition(report);
        } catch (const Exception &error) {
            // A single bad report stops the whole catalogue from loading; the new message adds its
            // code to the reason.
            throw Exception(tr("Wrong data found in report settings: %1 (report code %2). To inform Sorvane about the problem, please %3.")
                                .arg(error.text(), QString::number(report.Id), tr("contact Sorvane Support Team")));
        }
    }
    return catalogue;
}

void TStatDataModule::SetFavorite(int report, bool favorite)
{
    // A favourite is marked by 1 and any other report by NULL, which LoadCatalogue reads as false.
    platform::execute(m_database, "UPDATE REPORT SET ISFAVORITE = :ISFAVORITE WHERE ID = :ID", {{"ISFAVORITE", favorite ? 1 : QVariant()}, {"ID", report}});
}

bool TStatDataModule::GetReportSettings(int report, TReportSettings &settings)
{
    Transaction transaction(m_database, Transaction::Read);
    Query stored(transaction, "SELECT * FROM REPORTSETTINGS WHERE REPORT_ID = ?", report);
    if (!stored.next())
        return false;
    settings.fields(Reader{stored});
    return true;
}

void TStatDataModule::SetReportSettings(int report, TReportSettings settings)
{
    // The settings don't carry their report's id, so it is put in first; by it the row is replaced
    // or added.
    Writer row{{"REPORT_ID"}, {report}};
    settings.fields(row);
    Transaction transaction(m_database);
    transaction.run([&] { row.store(transaction, "REPORTSETTINGS"); });
}

void TStatDataModule::ClearChartSettings()
{
    platform::execute(m_database, "UPDATE REPORTSETTINGS SET CHART_SETTINGS = ''");
}

TColumnSizes TStatDataModule::GetColumnSize(int report, int table)
{
    TColumnSizes sizes;
    // Split at the last equals sign, since a name may hold one itself: "Width_a=b=120" gives
    // "Width_a=b" and "120".
    for (const QString &pair : zqUtils::SplitCommaText(readText("GETCOLUMNSIZE_PROC", {report, table})))
        sizes.insert(pair.section(u'=', 0, -2), pair.section(u'=', -1));
    return sizes;
}

void TStatDataModule::SetColumnSize(int report, int table, const TColumnSizes &changed)
{
    const TColumnSizes stored = GetColumnSize(report, table);
    TColumnSizes sizes = stored;
    // New values replace stored ones of the same name, and names that aren't in the change stay.
    // With Width_Visits=80 and Sort_Visits=1 stored, an empty Sort_Visits leaves only
    // Width_Visits=80 to be written.
    sizes.insert(changed);
    QStringList pairs;
    for (const auto &[name, value] : sizes.asKeyValueRange()) {
        if (!name.isEmpty() && !value.isEmpty())
            pairs += name + u'=' + value;
    }
    // Nothing is written when the change brings nothing new.
    if (sizes != stored)
        call(m_database, "SETCOLUMNSIZE_PROC", {report, table, zqUtils::CommaText(pairs)});
}

QString TStatDataModule::ReadDataStore(const QString &name)
{
    return readText("READDATASTORE", {name});
}

void TStatDataModule::WriteDataStore(const QString &name, const QString &text)
{
    call(m_database, "WRITEDATASTORE", {name, text});
}

QString TStatDataModule::GetVar(const QString &name)
{
    return readText("GETVAR_PROC", {name});
}

void TStatDataModule::SetVar(const QString &name, const QString &value)
{
    call(m_database, "SETVAR_PROC", {name, value});
}

bool TStatDataModule::IsClickedText(const QString &text)
{
    const QString key = clickedKey(text);
    // The database is asked once for each key; a "no" is remembered too.
    if (!clickedTexts().contains(key))
        clickedTexts().insert(key, readText("CHECKCLICKEDTEXT_PROC", {key}) == u'1');
    return clickedTexts()[key];
}

void TStatDataModule::AddClickedText(const QString &text)
{
    call(m_database, "ADDCLICKEDTEXT_PROC", {clickedKey(text)});
    // Replaces a "no" that IsClickedText may have remembered. It comes after the database call, so
    // a failure there leaves the memory as it was.
    clickedTexts().insert(clickedKey(text), true);
}

std::optional<TCachedReport> TStatDataModule::ReadReportData(const TStatReport &asked, const TSiteSettings &site)
{
    Transaction transaction(m_database, Transaction::Read);
    Query cached(transaction, "SELECT DATA, REQDT, ISFULLDATA FROM REPORTDATA WHERE REPORT_ID = ? AND PROJECT_ID = ?"
                              " AND REPORTTRANSACTION_ID = ? AND DT = ? AND PERIOD = ? AND TIMEZONE = ? AND RB1 = ? AND RB2 = ? AND BATCHNO = ?"
                              " AND WEEKSTARTDAYNO = ? AND DOPPARAM = ? AND REF_SCHEME = ?",
                 cacheKey(asked, site));
    if (!cached.next())
        return {};
    // The columns are read by their place in the SELECT. The stored text is split into lines and
    // checked against the request again, which is where a damaged one throws.
    return TCachedReport{CheckAnswer(Sessionxml::TAnswer::SplitLines(cached.text(0)), asked, site), cached.dateTime(1), cached.boolean(2)};
}

QStringList TStatDataModule::DataIdNames(const TSiteSettings &site)
{
    // The order counts: SaveReportData pairs these names by position with the ids in the answer.
    // For CacheId 12 the second is "stat_current_site_data_id_12".
    return {"stat_all_site_data_id", "stat_current_site_data_id_" + QString::number(site.CacheId)};
}

void TStatDataModule::SaveReportData(const TReportAnswer &answer, const TStatReport &asked, const TSiteSettings &site)
{
    const Sessionxml::TAnswer &lines = answer.Lines;
    Transaction transaction(m_database);
    transaction.run([&] {
        call(transaction, "ADDREPORTDATA_PROC",
             cacheKey(asked, site) + QVariantList{QDateTime::currentDateTime(), int(answer.IsFullData(asked.Config, site)), lines.Text()});
        for (int i = 0; const char *id : {"stat_all_site_data_id", "stat_current_site_data_id"}) {
            // The index moves on even when the answer lacks the id, so the second id can't end up
            // under the first name.
            if (const QString name = DataIdNames(site)[i++]; !lines.Value(id).isEmpty())
                call(transaction, "WRITEDATASTORE", {name, lines.Value(id)});
        }
        if (const QString statements = lines.Value("stat_sqls"); !statements.isEmpty())
            runStatements(transaction, statements);
    });
}

TCampaigns TStatDataModule::LoadCampaigns(int cacheId)
{
    TCampaigns data;
    Transaction transaction(m_database);
    // Assigning the head replaces the whole record, so it must come before the lists are filled.
    // Without a stored head the defaults stay; a NULL scheme is read as 3.
    if (Query head(transaction, "SELECT BASE_ID, PERCENT, COALESCE(REF_SCHEME, 3) FROM CAMPAIGN WHERE ID = ?", cacheId); head.next())
        data = {.BaseId = head.integer(0), .Percent = head.integer(1), .RefScheme = head.integer(2)};
    // The text passed in must give the alias T to a table with CAMPAIGN_ID and ID, because the
    // condition and the order refer to it.
    const auto each = [&](const QString &what, auto &&add) {
        for (Query row(transaction, "SELECT " + what + " WHERE T.CAMPAIGN_ID = ? ORDER BY T.ID", cacheId); row.next();)
            add(row);
    };
    each("ID2, CATEGORY FROM ADV_CATEGORIES T", [&](const Query &row) { data.Types.append({row.integer(0), row.text(1)}); });
    // The joins turn the database's own ids back into the service's, the reverse of what
    // SaveCampaigns does.
    each("T.ID2, C.ID2, T.CAMPAIGN, T.COST_TYPE FROM ADV_CAMPAIGNS T JOIN ADV_CATEGORIES C ON C.ID = T.ADV_CATEGORIES_ID",
         [&](const Query &row) { data.Campaigns.append({row.integer(0), row.integer(1), row.text(2), row.integer(3)}); });
    each("T.ID2, C.ID2, T.DT, T.BUDGET FROM CAMPAIGN_DATA T JOIN ADV_CAMPAIGNS C ON C.ID = T.ADV_CAMPAIGNS_ID",
         [&](const Query &row) { data.Budgets.append({row.integer(0), row.integer(1), row.text(2), row.large(3)}); });
    return data;
}

void TStatDataModule::SaveCampaigns(int cacheId, const TCampaigns &data)
{
    Transaction transaction(m_database);
    transaction.run([&] {
        transaction.execute("DELETE FROM CAMPAIGN WHERE ID = ?", cacheId);
        transaction.execute("INSERT INTO CAMPAIGN (ID, REF_SCHEME, BASE_ID, PERCENT) VALUES (?, ?, ?, ?)",
                            cacheId, data.RefScheme, data.BaseId, data.Percent);
        // Types come before campaigns and campaigns before budgets, as each step needs the ids
        // that the one before got from the database. If type 7 is stored under 31, a campaign of
        // type 7 is saved with 31.
        QHash<int, int> types, campaigns; // their ids here, by the service's
        for (const TCampaignType &type : data.Types)
            types[type.Id2] = call(transaction, "ADD_ADV_CATEGORIES_PROC", {cacheId, type.Id2, type.Category}).integer(0);
        for (const TCampaign &each : data.Campaigns)
            campaigns[each.Id2] = call(transaction, "ADD_ADV_CAMPAIGNS_PROC", {cacheId, types[each.Type], each.Id2, each.Name, each.CostType}).integer(0);
        for (const TBudget &budget : data.Budgets) {
            transaction.execute("INSERT INTO CAMPAIGN_DATA (CAMPAIGN_ID, ID2, DT, ADV_CAMPAIGNS_ID, BUDGET) VALUES (?, ?, ?, ?, ?)",
                                cacheId, budget.Id2, budget.Month, campaigns[budget.Campaign], budget.Hundredths);
        }
        // Cached reports that rest on campaign data would still show the old campaigns. They go in
        // the same transaction, so they and the new data never exist side by side.
        transaction.execute("DELETE FROM REPORTDATA WHERE PROJECT_ID = ? AND REPORT_ID IN (SELECT ID FROM REPORTPARAM WHERE NEED_BASE_ID = 1)",
                            cacheId);
    });
}

void TStatDataModule::ClearProjectData(int cacheId)
{
    Transaction transaction(m_database);
    transaction.run([&] {
        // Each entry is a table with the column that holds the id; the campaign's head has it as
        // its own ID.
        for (const QString rows : {"CAMPAIGN WHERE ID", "PWD WHERE PROJECT_ID", "REPORTDATA WHERE PROJECT_ID"})
            transaction.execute("DELETE FROM " + rows + " = ?", cacheId);
    });
}

void TStatDataModule::ClearCache(int project)
{
    // The cache is stored under the database's project id, so the host's id is first looked up in
    // PROJECT.
    platform::execute(m_database, "DELETE FROM REPORTDATA WHERE PROJECT_ID IN (SELECT ID FROM PROJECT WHERE LOCALID = :LOCALID)", {{"LOCALID", project}});
}

void TStatDataModule::DeleteProject(int project)
{
    platform::execute(m_database, "DELETE FROM PROJECT WHERE LOCALID = :LOCALID", {{"LOCALID", project}});
}

} // namespace Statcore
