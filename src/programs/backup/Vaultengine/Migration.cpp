// From a restored database into one of ours: the rows of tables and the generators that both have are copied. Whoever made the backup
// may have put triggers, functions and computed columns into it, which would run as the user: nothing but stored columns is read.
#include "Vaultcommon/OldBackup.h"
#include "Vaultengine/Databases.h"
#include "platform/objects/Text.h"
#include <QRegularExpression>

using namespace Qt::StringLiterals;
using platform::Query;
using platform::Transaction;

namespace Vaultengine {
namespace {

// copyNextRow picks its next attempt by these. Firebird reports numeric overflow under -802 too,
// where cutting texts doesn't help, so that code is answered only once for a row.
constexpr int TooLong = -802, NotConvertible = -303; // SQL codes

// Doubles each mark inside the text so that it can't end the name or literal early: it's becomes
// 'it''s' with the apostrophe as the mark.
QString quoted(QString text, QChar mark = u'"')
{
    return mark + text.replace(mark, QString(2, mark)) + mark;
}

// columnsOf fills this by position, so the fields must stay in the order of its SELECT.
struct Column
{
    QString name;
    bool isText = false;    // of a fixed greatest length
    bool isUnicode = false; // it takes UTF-8, not whatever bytes the old database had
    bool isExact = false;   // a decimal number, of which a double would lose digits
    int length = 0;
};

QList<Column> columnsOf(Transaction &transaction, const QString &table)
{
    // Text blobs count as Unicode whatever their character set. The length is in characters where
    // the database tells it, else in bytes.
    Query query(transaction,
                "SELECT TRIM(R.RDB$FIELD_NAME), F.RDB$FIELD_TYPE IN (14, 37),"
                " F.RDB$CHARACTER_SET_ID = 4 OR F.RDB$FIELD_TYPE = 261 AND F.RDB$FIELD_SUB_TYPE = 1, F.RDB$FIELD_SCALE < 0,"
                " COALESCE(F.RDB$CHARACTER_LENGTH, F.RDB$FIELD_LENGTH)"
                " FROM RDB$RELATION_FIELDS R JOIN RDB$FIELDS F ON F.RDB$FIELD_NAME = R.RDB$FIELD_SOURCE"
                " WHERE R.RDB$RELATION_NAME = :NAME AND F.RDB$COMPUTED_BLR IS NULL ORDER BY R.RDB$FIELD_POSITION");
    query.bind("NAME", table);
    QList<Column> columns;
    while (query.next())
        columns.append({query.text(0), query.boolean(1), query.boolean(2), query.boolean(3), query.integer(4)});
    return columns;
}

// "utf8:TABLE(COLUMN, COLUMN) …" as TABLE.COLUMN: they hold UTF-8 although their type doesn't say so.
QStringList utf8Columns(const QString &rules)
{
    // For example, utf8:CLIENTS(NAME, NOTE) gives CLIENTS.NAME and CLIENTS.NOTE. Each table needs
    // its own prefix, and groups with another one are skipped. The results are in upper case, so
    // the caller has to compare them with upper-case names.
    QStringList found;
    const QString text = rules.toUpper();
    for (const auto &group : QRegularExpression(uR"((\w+)\s*:\s*([^()]+?)\s*\(([^)]*)\))"_s).globalMatch(text))
        if (group.captured(1) == u"UTF8")
            for (const QString &column : group.captured(3).split(u','))
                found << group.captured(2) + u'.' + column.trimmed();
    return found;
}

// Copies one table row by row and falls back to looser forms for rows that the target refuses. The
// selected columns, m_columns, m_holdsText and the insert's parameters share one order, so an
// index means the same column in all of them.
class TableCopy
{
public:
    TableCopy(Transaction &source, Transaction &target, const QString &table, const QStringList &utf8)
        : m_target(target), m_table(quoted(table))
    {
        const QList<Column> targets = columnsOf(target, table);
        QStringList read, names;
        for (const Column &from : columnsOf(source, table)) {
            const auto to = std::ranges::find(targets, from.name, &Column::name);
            m_columns << (to == targets.end() ? from : *to); // the insert will tell that it is missing
            m_columns.last().isUnicode |= utf8.contains((table + u'.' + from.name).toUpper());
            m_holdsText << (from.isText || from.isUnicode);
            names << quoted(from.name);
            // Read as text, an exact number keeps its digits, and the target turns it back into a
            // number on insert.
            read << (from.isExact ? u"CAST(%1 AS VARCHAR(30))"_s.arg(names.last()) : names.last());
        }
        m_rows.emplace(source, u"SELECT %1 FROM %2"_s.arg(read.join(u','), m_table));
        m_insert.emplace(target, insertInto(names, QStringList(names.size(), u"?"_s)));
    }

    bool copyNextRow()
    {
        if (!m_rows->next())
            return false;
        // Every row starts with the plain form again. The first -802 turns cutting on and each
        // -303 moves to the next mode, so a row gets at most four attempts. A row that is too long
        // and then not convertible goes from whole values to cut ones to cut texts. Any other
        // database error, or one that persists, is thrown on.
        Mode mode = AsTheyAre;
        for (bool truncate = false;;) {
            try {
                insertRow(mode, truncate);
                return true;
            } catch (const platform::DatabaseError &error) {
                if (error.sqlCode() == TooLong && !truncate)
                    truncate = true;
                else if (error.sqlCode() == NotConvertible && mode != AsLiterals)
                    mode = Mode(mode + 1);
                else
                    throw;
            }
        }
    }

private:
    enum Mode { AsTheyAre, AsTexts, AsLiterals };

    QString insertInto(const QStringList &names, const QStringList &values) const
    {
        return u"INSERT INTO %1 (%2) VALUES (%3)"_s.arg(m_table, names.join(u','), values.join(u','));
    }

    // Nulls and values that aren't text in the source pass unchanged. Text for a column that isn't
    // Unicode but has a greatest length goes over as raw bytes and is cut by bytes; for other
    // columns it is decoded first.
    QVariant valueOf(int index, bool truncate) const
    {
        if (m_rows->isNull(index) || !m_holdsText[index])
            return m_rows->value(index);
        const Column &column = m_columns[index];
        const qsizetype limit = truncate && column.isText ? column.length : -1;
        const QByteArray bytes = m_rows->bytes(index);
        if (!column.isUnicode && column.isText)
            return limit < 0 ? bytes : bytes.left(limit);
        const QString text = FromOldText(bytes);
        if (limit < 0)
            return text;
        // Cutting in UTF-32 keeps surrogate pairs together. With a length of 3, two letters, an
        // emoji and a letter are five UTF-16 units but four characters, and the emoji stays whole
        // as the third.
        const std::u32string characters = text.toStdU32String();
        return QString::fromStdU32String(characters.substr(0, size_t(limit)));
    }

    void insertRow(Mode mode, bool truncate)
    {
        QStringList names, literals;
        for (int i = 0; i < m_columns.size(); ++i) {
            const QVariant value = valueOf(i, truncate);
            if (mode != AsLiterals) {
                // A null must stay null here, for toString() would make it an empty text.
                m_insert->bind(i, mode == AsTexts && !value.isNull() ? QVariant(value.toString()) : value);
            } else if (!value.isNull()) {
                names << quoted(m_columns[i].name);
                literals << quoted(value.toString(), u'\'');
            }
        }
        if (mode == AsLiterals)
            Query(m_target, insertInto(names, literals)).execute();
        else
            m_insert->execute();
    }

    Transaction &m_target;
    QString m_table;
    QList<Column> m_columns; // as the target has them
    QList<bool> m_holdsText; // in the source
    std::optional<Query> m_rows, m_insert;
};

QStringList namesIn(Transaction &transaction, const QString &sql)
{
    QStringList found;
    for (Query query(transaction, sql); query.next();)
        found << query.text(0).trimmed();
    return found;
}

QStringList namesInBoth(Transaction &source, Transaction &target, const QString &sql)
{
    QStringList common = namesIn(source, sql);
    common.removeIf([wanted = namesIn(target, sql)](const QString &name) { return !wanted.contains(name); });
    return common;
}

// An external table keeps its rows in a file outside the database, so it is left out along with
// views and system tables. The text must go on selecting a single column, as storedColumns nests
// it in an IN.
const QString StoredTables = u"SELECT RDB$RELATION_NAME FROM RDB$RELATIONS R WHERE COALESCE(RDB$SYSTEM_FLAG, 0) = 0 AND RDB$VIEW_BLR IS NULL"
                             " AND COALESCE(RDB$RELATION_TYPE, 0) = 0 AND RDB$EXTERNAL_FILE IS NULL"_s;

// Those that others refer to come first.
QStringList inOrderOfReference(QStringList tables, Transaction &transaction)
{
    QMultiHash<QString, QString> references;
    Query query(transaction, "SELECT TRIM(F.RDB$RELATION_NAME), TRIM(U.RDB$RELATION_NAME) FROM RDB$REF_CONSTRAINTS R"
                             " JOIN RDB$RELATION_CONSTRAINTS F ON F.RDB$CONSTRAINT_NAME = R.RDB$CONSTRAINT_NAME"
                             " JOIN RDB$RELATION_CONSTRAINTS U ON U.RDB$CONSTRAINT_NAME = R.RDB$CONST_NAME_UQ");
    while (query.next())
        references.insert(query.text(0), query.text(1));
    QStringList ordered;
    // The signature takes the name by value, so it outlives its removal from the list that the
    // outer loop got it from.
    const std::function<void(QString)> place = [&](const QString &table) {
        // Removing a table before following its references ends circles and self-references, and
        // skips tables that aren't in the list. With ORDERS referring to CLIENTS, placing ORDERS
        // places CLIENTS first, so the result is CLIENTS, ORDERS.
        if (!tables.removeOne(table))
            return;
        for (const QString &other : references.values(table))
            place(other);
        ordered << table;
    };
    while (!tables.isEmpty())
        place(tables.first());
    return ordered;
}

using CopyTable = std::function<void(Transaction &source, Transaction &target, const QString &table)>;

void copyData(platform::Database &from, platform::Database &to, const CopyTable &copyTable)
{
    Transaction source(from), target(to);
    for (const QString &table : inOrderOfReference(namesInBoth(source, target, StoredTables), target)) {
        try {
            copyTable(source, target, table);
            // A finished table is kept even if a later one fails, and the transaction stays usable
            // for the next.
            target.commitRetaining();
        } catch (const Exception &error) {
            throw Exception(tr("Error on table \"%1\" data transfer\r\n%2").arg(table, error.text()));
        }
    }
    const QString generators = "select rdb$generator_name from rdb$generators where ((rdb$system_flag = 0) or (rdb$system_flag is null))";
    // With 500 in the source and 1200 in the target nothing is set. A target still at 0 takes the
    // source's value whatever it is, even a negative one.
    for (const QString &generator : namesInBoth(source, target, generators)) {
        const auto value = [&](Transaction &transaction) {
            Query query(transaction, u"select gen_id(%1, 0) from RDB$DATABASE"_s.arg(quoted(generator)));
            query.execute();
            return query.large(0);
        };
        // Never back behind the rows that an earlier source has brought.
        if (const qint64 wanted = value(source), now = value(target); wanted > now || now == 0)
            Query(target, u"set generator %1 to %2"_s.arg(quoted(generator), QString::number(wanted))).execute();
    }
    target.commit();
}

// Each as "TABLE COLUMN".
QStringList storedColumns(platform::Database &database)
{
    Transaction transaction(database, Transaction::Read);
    return namesIn(transaction, "SELECT TRIM(C.RDB$RELATION_NAME) || ' ' || TRIM(C.RDB$FIELD_NAME) FROM RDB$RELATION_FIELDS C"
                                " JOIN RDB$FIELDS F ON F.RDB$FIELD_NAME = C.RDB$FIELD_SOURCE"
                                " WHERE F.RDB$COMPUTED_BLR IS NULL AND C.RDB$RELATION_NAME IN (" + StoredTables + u')');
}

QStringList activeTriggers(platform::Database &database)
{
    Transaction transaction(database, Transaction::Read);
    return namesIn(transaction, "SELECT RDB$TRIGGER_NAME FROM RDB$TRIGGERS WHERE COALESCE(RDB$SYSTEM_FLAG, 0) = 0 AND COALESCE(RDB$TRIGGER_INACTIVE, 0) = 0");
}

void emptyTables(platform::Database &database)
{
    Transaction transaction(database);
    const QStringList tables = inOrderOfReference(namesIn(transaction, StoredTables), transaction);
    // Backwards, so that referring rows go before the rows they refer to: ORDERS before CLIENTS.
    for (auto table = tables.rbegin(); table != tables.rend(); ++table)
        Query(transaction, "DELETE FROM " + quoted(*table)).execute();
    transaction.commit();
}

// The counters of identity columns have no names of their own.
void countOnFromLastRows(platform::Database &database)
{
    // The changes are gathered first and run after the block has ended its transaction, which
    // could otherwise hold the tables to be altered. A highest value of 41 gives RESTART WITH 42;
    // an empty table keeps its counter.
    QStringList changes;
    {
        Transaction transaction(database, Transaction::Read);
        Query columns(transaction, "SELECT TRIM(RDB$RELATION_NAME), TRIM(RDB$FIELD_NAME) FROM RDB$RELATION_FIELDS WHERE RDB$IDENTITY_TYPE IS NOT NULL");
        while (columns.next()) {
            const QString table = quoted(columns.text(0)), column = quoted(columns.text(1));
            Query last(transaction, u"SELECT MAX(%1) FROM %2"_s.arg(column, table));
            if (last.next() && !last.isNull(0))
                changes << u"ALTER TABLE %1 ALTER %2 RESTART WITH %3"_s.arg(table, column, QString::number(last.large(0) + 1));
        }
    }
    for (const QString &change : changes)
        platform::execute(database, change);
}

} // namespace

void TdbmFirebirdDatabase::TakeRows(const QString &file, const QString &source, ArchiveObjects later)
{
    platform::Database from(source);
    // Some files are ahead of the revision that they tell.
    const auto fits = [&, wanted = storedColumns(from)] {
        platform::Database to(file);
        const QStringList offered = storedColumns(to);
        return std::ranges::all_of(wanted, [&](const QString &column) { return offered.contains(column); });
    };
    std::ranges::stable_sort(later, {}, [](const auto &script) { return RevisionOf(*script); });
    // Scripts run one at a time in order of revision and stop as soon as every stored column of
    // the source has a place. If they run out first, the copy goes on with the columns that both
    // have.
    while (!later.isEmpty() && !fits())
        UpdateByScript(file, {later.takeFirst()});

    platform::Database to(file, {u"forced_writes=0"_s});
    // Triggers would run for each deleted and inserted row and could alter what is copied. Just
    // the active ones are noted, so that one which was inactive before isn't switched on at the
    // end.
    const QStringList triggers = activeTriggers(to);
    for (const QString &trigger : triggers)
        platform::execute(to, u"ALTER TRIGGER %1 INACTIVE"_s.arg(quoted(trigger)));
    emptyTables(to);
    copyData(from, to, [&](Transaction &old, Transaction &fresh, const QString &table) {
        // Both statements use one list of names, so values meet the right column even if the two
        // databases order theirs differently.
        QStringList columns;
        const QList<Column> offered = columnsOf(fresh, table);
        for (const Column &column : columnsOf(old, table))
            if (std::ranges::find(offered, column.name, &Column::name) != offered.end())
                columns << quoted(column.name);
        const QString names = columns.join(u','), places = QStringList(columns.size(), u"?"_s).join(u',');
        Query rows(old, u"SELECT %1 FROM %2"_s.arg(names, quoted(table)));
        for (Query insert(fresh, u"INSERT INTO %1 (%2) VALUES (%3)"_s.arg(quoted(table), names, places)); rows.next(); m_owner.events().Pulse())
            insert.insertRowOf(rows);
    });
    countOnFromLastRows(to);
    for (const QString &trigger : triggers)
        platform::execute(to, u"ALTER TRIGGER %1 ACTIVE"_s.arg(quoted(trigger)));
    to.open(file, {u"forced_writes=1"_s}); // the file remembers it
}

// Builds the target with the part of the script before the marker line, copies each source into
// it, then runs the rest. The conversion list must not be empty, as its first object supplies the
// character set rules and the revision.
void TdbmFirebirdDatabase::Migrate(const QString &target, const QStringList &sources, const ArchiveObjects &conversion)
{
    QStringList lines;
    for (const auto &object : conversion)
        lines << QString::fromUtf8(object->GetData()).split(u'\n');
    const auto marker = std::ranges::find_if(lines, [](const QString &line) { return line.contains(u"/***SORVANE DATA MIGRATION***/"); });
    // Without a marker this is the number of lines, so the whole script runs before the copy and
    // nothing is left for afterwards. The marker's own line runs in neither part.
    const qsizetype before = marker - lines.begin();

    Vaultscript::TdbmIBScriptExecutor executor(target);
    allowJava(executor);
    executor.RunScript(lines.first(before).join(u'\n').replace(u"%TgtDB%"_s, QString(target).replace(u'\'', u"''"_s)));
    for (const QString &file : sources) {
        platform::Database source;
        m_owner.RunWithRetry([&] { source.open(file); });
        copyData(source, executor.GetConnection(), [&](Transaction &old, Transaction &fresh, const QString &table) {
            for (TableCopy copy(old, fresh, table, utf8Columns(conversion[0]->GetAttrValue("charset"))); copy.copyNextRow();)
                m_owner.events().Pulse();
        });
    }
    const QString rest = lines.mid(before + 1).join(u'\n');
    if (const int revision = RevisionOf(*conversion[0]))
        executor.RunUpdate(rest, revision);
    else
        executor.RunScript(rest);
}

} // namespace Vaultengine
