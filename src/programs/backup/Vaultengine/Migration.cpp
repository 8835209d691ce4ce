// From a database of the older format into a new one: tables and generators that both have are copied.
#include "Vaultcommon/OldBackup.h"
#include "Vaultengine/Databases.h"
#include "platform/objects/Text.h"
#include <QRegularExpression>

using namespace Qt::StringLiterals;
using platform::Query;
using platform::Transaction;

namespace Vaultengine {
namespace {

constexpr int TooLong = -802, NotConvertible = -303; // SQL codes

QString quoted(QString text, QChar mark = u'"')
{
    return mark + text.replace(mark, QString(2, mark)) + mark;
}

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
    QStringList found;
    const QString text = rules.toUpper();
    for (const auto &group : QRegularExpression(uR"((\w+)\s*:\s*([^()]+?)\s*\(([^)]*)\))"_s).globalMatch(text))
        if (group.captured(1) == u"UTF8")
            for (const QString &column : group.captured(3).split(u','))
                found << group.captured(2) + u'.' + column.trimmed();
    return found;
}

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
            read << (from.isExact ? u"CAST(%1 AS VARCHAR(30))"_s.arg(names.last()) : names.last());
        }
        m_rows.emplace(source, u"SELECT %1 FROM %2"_s.arg(read.join(u','), m_table));
        m_insert.emplace(target, insertInto(names, QStringList(names.size(), u"?"_s)));
    }

    bool copyNextRow()
    {
        if (!m_rows->next())
            return false;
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
        const std::u32string characters = text.toStdU32String();
        return QString::fromStdU32String(characters.substr(0, size_t(limit)));
    }

    void insertRow(Mode mode, bool truncate)
    {
        QStringList names, literals;
        for (int i = 0; i < m_columns.size(); ++i) {
            const QVariant value = valueOf(i, truncate);
            if (mode != AsLiterals) {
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

QStringList namesInBoth(Transaction &source, Transaction &target, const QString &sql)
{
    const auto names = [&](Transaction &transaction) {
        QStringList found;
        for (Query query(transaction, sql); query.next();)
            found << query.text(0).trimmed();
        return found;
    };
    QStringList common = names(source);
    common.removeIf([wanted = names(target)](const QString &name) { return !wanted.contains(name); });
    return common;
}

void copyData(platform::Database &from, platform::Database &to, const QStringList &utf8, TdbmEventHandlers &events)
{
    Transaction source(from), target(to);
    const QString tables = "SELECT RDB$RELATION_NAME FROM RDB$RELATIONS WHERE COALESCE(RDB$SYSTEM_FLAG, 0) = 0 AND RDB$VIEW_BLR IS NULL";
    for (const QString &table : namesInBoth(source, target, tables)) {
        try {
            for (TableCopy copy(source, target, table, utf8); copy.copyNextRow();)
                events.Pulse();
            target.commitRetaining();
        } catch (const Exception &error) {
            throw Exception(tr("Error on table \"%1\" data transfer\r\n%2").arg(table, error.text()));
        }
    }
    const QString generators = "select rdb$generator_name from rdb$generators where ((rdb$system_flag = 0) or (rdb$system_flag is null))";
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

} // namespace

void TdbmFirebirdDatabase::Migrate(const QString &target, const QStringList &sources, const ArchiveObjects &conversion)
{
    QStringList lines;
    for (const auto &object : conversion)
        lines << QString::fromUtf8(object->GetData()).split(u'\n');
    const auto marker = std::ranges::find_if(lines, [](const QString &line) { return line.contains(u"/***SORVANE DATA MIGRATION***/"); });
    const qsizetype before = marker - lines.begin();

    Vaultscript::TdbmIBScriptExecutor executor(target);
    allowJava(executor);
    executor.RunScript(lines.first(before).join(u'\n').replace(u"%TgtDB%"_s, QString(target).replace(u'\'', u"''"_s)));
    for (const QString &file : sources) {
        platform::Database source;
        m_owner.RunWithRetry([&] { source.open(file); });
        copyData(source, executor.GetConnection(), utf8Columns(conversion[0]->GetAttrValue("charset")), m_owner.events());
    }
    const QString rest = lines.mid(before + 1).join(u'\n');
    if (const int revision = RevisionOf(*conversion[0]))
        executor.RunUpdate(rest, revision);
    else
        executor.RunScript(rest);
}

} // namespace Vaultengine
