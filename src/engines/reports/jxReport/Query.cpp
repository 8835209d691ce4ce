/*
 * Walks the rows of one table, paired with rows of the tables joined to it, and looks up columns
 * in that combination. The clauses are expanded at first use by parse; SetWhere turns conditions
 * into index keys or row tests; Fetch moves on to the next combination, which ResolveField,
 * FindObject and Objects then read. A joined table is a query of its own, and joined positions it
 * only when something asks for it after the row has moved.
 */
#include "jxReport/Query.h"
#include "jxRenderer/Routines.h"
#include "jxReport/TransformNode.h"
#include "platform/objects/Text.h"

using jxRenderer::IsFalseText;
using jxRenderer::UnquoteScriptString;
using zqxml::TXmlNode;
using zqxml::TXmlNodeSet;

namespace jxReport {
namespace {

// "a=b": b defaults to a.
std::pair<QString, QString> fields(const QString &text)
{
    // Without a sign indexOf gives -1, and left(-1) is the whole text: "page" becomes page and
    // page, "id = site" becomes id and site.
    const qsizetype sign = text.indexOf(u'=');
    const QString left = text.left(sign).trimmed(), right = sign < 0 ? QString() : text.mid(sign + 1).trimmed();
    return {left, right.isEmpty() ? left : right};
}

} // namespace

void TtransformQuery::parse()
{
    if (std::exchange(m_parsed, true))
        return;
    const auto expanded = [this](const QString &text) { return UnquoteScriptString(m_owner.ExpandText(text)); };
    m_from = expanded(m_clauses.from);
    parseJoin(expanded(m_clauses.join));
    for (const QString &field : expanded(m_clauses.groupBy).split(u';'))
        if (!field.trimmed().isEmpty())
            m_groupBy << field.trimmed();
    m_depth = expanded(m_clauses.depth).toInt();
}

void TtransformQuery::parseJoin(QString text)
{
    // The added semicolon closes the last item, so the loop needs no special end. Semicolons
    // inside brackets separate keys, not joins: "sites(id=site;lang);*links(page=url)" gives two
    // items, the first with the keys "id=site;lang".
    text += u';';
    int open = 0;
    qsizetype start = 0;
    for (qsizetype i = 0; i < text.size(); ++i) {
        open += text[i] == u'(' ? 1 : text[i] == u')' ? -1 : 0;
        if (i == text.size() - 1 && open > 0)
            throw Exception(tr("Bracket not closed in transform:join=\"%1\" expression!").arg(text.chopped(1)));
        if (text[i] != u';' || open > 0)
            continue;
        const QString item = text.mid(start, i - start).trimmed();
        start = i + 1;
        if (item.isEmpty())
            continue;
        QString table = item.section(u'(', 0, 0).trimmed();
        Join join;
        join.iterates = table.startsWith(u'*');
        join.required = table.startsWith(u'-');
        if (join.iterates || join.required)
            table.remove(0, 1);
        // Without brackets there are no keys; the joined query then isn't indexed and begins at
        // its table's first row.
        join.keys = item.section(u'(', 1).section(u')', 0, 0);
        join.query = std::make_unique<TtransformQuery>(m_owner, Clauses{});
        join.query->m_parsed = true;
        join.query->m_from = UnquoteScriptString(m_owner.ExpandText(table).trimmed());
        m_joins.push_back(std::move(join));
    }
}

void TtransformQuery::SetWhere(const QString &text)
{
    parse();
    m_conditions.clear();
    m_keyColumns.clear();
    m_keyValues.clear();
    // One script among the conditions is enough to give up the index; then all of them are tested
    // row by row in holds.
    bool plain = true;
    for (const QString &piece : text.split(u';', Qt::SkipEmptyParts)) {
        if (piece.trimmed().startsWith(u':')) {
            QString script = piece.trimmed().sliced(1).trimmed();
            if (script.startsWith(u'='))
                script.remove(0, 1);
            m_conditions.push_back({{}, {}, u':' + script});
            plain = false;
            continue;
        }
        const auto [left, right] = fields(piece);
        if (left.isEmpty())
            continue;
        const auto outside = [this](const QString &reference) {
            return m_owner.Parent() ? m_owner.Parent()->ResolveField(reference) : std::nullopt;
        };
        const QString source = m_owner.ExpandText(right).trimmed();
        // A quoted right side is a literal: "status='404'" compares with 404. Anything else is
        // resolved through the owner's parent, once and now, so a later change there isn't noticed
        // until SetWhere is called again.
        m_conditions.push_back({UnquoteScriptString(m_owner.ExpandText(left).trimmed()),
                                source.startsWith(u'\'') ? UnquoteScriptString(source) : outside(source).value_or(QString())});
    }
    for (const Condition &condition : plain ? m_conditions : std::vector<Condition>()) {
        m_keyColumns << condition.field;
        m_keyValues << condition.value;
    }
    reset();
}

void TtransformQuery::reset()
{
    m_row = TXmlNode();
    for (Join &join : m_joins)
        join.exhausted = true;
}

bool TtransformQuery::Fetch()
{
    parse();
    TreportDataProcessor &processor = m_owner.Processor();
    if (processor.Cancelled())
        return false;
    if (!m_tree) {
        m_tree = processor.Tree(m_from);
        if (m_depth)
            m_tree = m_tree->Merged(m_depth);
    }
    // The current row is first paired with further joined rows, skipping groups already seen; only
    // then does the table itself move on.
    bool found = false;
    if (m_row)
        do
            found = moveJoins();
        while (found && !isNewGroup());
    if (!found)
        found = moveRow();
    if (!found) {
        m_groups.clear();
        reset();
    }
    return found;
}

// The last iterating join moves fastest. False: each has given all its rows for this one.
bool TtransformQuery::moveJoins()
{
    if (std::none_of(m_joins.begin(), m_joins.end(), [](const Join &join) { return join.iterates && !join.exhausted; }))
        return false;
    // Works like the digits of a counter: with join a at the first of two rows and a later join b
    // at the last of three, b runs out and returns to its first row while a moves to its second.
    for (auto join = m_joins.rbegin(); join != m_joins.rend(); ++join) {
        if (!join->iterates || !joined(*join))
            continue;
        join->exhausted = !join->query->Fetch();
        if (!join->exhausted)
            return true;
        join->query->Fetch(); // starts over, with an earlier one's next row
    }
    return false;
}

bool TtransformQuery::moveRow()
{
    const bool indexed = !m_keyColumns.isEmpty();
    const auto accepted = [&] {
        return (indexed || std::all_of(m_conditions.begin(), m_conditions.end(), [this](const Condition &c) { return holds(c); }))
            && isNewGroup() && hasRequired();
    };
    do {
        nextRow();
        // The joins must be stale before accepted runs, because conditions, groups and required
        // joins may all read joined columns of the new row.
        for (Join &join : m_joins)
            join.stale = true;
    } while (m_row && !m_owner.Processor().Cancelled() && !accepted());
    return m_row && !m_owner.Processor().Cancelled();
}

void TtransformQuery::nextRow()
{
    if (!m_keyColumns.isEmpty()) {
        m_position = m_row ? m_position + 1 : 0;
        // The null character keeps neighbouring values apart: "ab" and "c" give another key than
        // "a" and "bc". Past the last match the node is empty, which ends the walk.
        m_row = m_tree->Index(m_keyColumns).value(m_keyValues.join(QChar(u'\0'))).value(m_position);
        return;
    }
    m_row = m_row ? m_row.GetNext() : m_tree->GetNode().FirstElement("row");
    while (m_row && !m_row.IsElement("row"))
        m_row = m_row.GetNext();
}

bool TtransformQuery::holds(const Condition &condition)
{
    if (!condition.script.isEmpty())
        return !IsFalseText(UnquoteScriptString(m_owner.ExpandText(condition.script)));
    return value(condition.field).compare(condition.value, Qt::CaseInsensitive) == 0;
}

// Asking also records the group, so with group columns a second question about the same
// combination is answered with false.
bool TtransformQuery::isNewGroup()
{
    if (m_groupBy.isEmpty())
        return true;
    QString key;
    for (const QString &field : std::as_const(m_groupBy))
        key += value(field) + QChar(1);
    if (m_groups.contains(key))
        return false;
    m_groups.insert(key);
    return true;
}

bool TtransformQuery::hasRequired()
{
    return std::all_of(m_joins.begin(), m_joins.end(), [this](Join &join) { return !join.required || joined(join); });
}

TtransformQuery *TtransformQuery::joined(Join &join)
{
    TtransformQuery &query = *join.query;
    if (join.stale) {
        // From here on the join has no row, so a key that this query lacks isn't looked for in the join that needs it.
        join.stale = false;
        query.reset();
        query.m_keyColumns.clear();
        query.m_keyValues.clear();
        QStringList columns, values;
        for (const QString &key : join.keys.split(u';', Qt::SkipEmptyParts)) {
            // The left side is a column of the joined table, the right one is read from this
            // query: "id=site" with site 5 looks for joined rows whose id is 5.
            const auto [theirs, ours] = fields(key);
            columns << theirs;
            values << value(ours);
        }
        query.m_keyColumns = columns;
        query.m_keyValues = values;
        join.exhausted = !query.Fetch();
    }
    return query.m_row ? &query : nullptr;
}

QString TtransformQuery::value(const QString &text)
{
    return m_owner.Value(text, [this](const QString &reference) { return ResolveField(reference); });
}

// The column that a reference means in this query's own table, if any.
std::optional<QString> TtransformQuery::column(const QString &reference) const
{
    // "links::url" becomes "url" when this table is links and nothing when it isn't. A reference
    // without a prefix, or with a backslash before the colons, is passed on unchanged.
    const qsizetype colons = reference.indexOf(QLatin1StringView("::"));
    if (colons <= 0 || reference[colons - 1] == u'\\')
        return reference;
    if (m_from.compare(QStringView(reference).left(colons), Qt::CaseInsensitive) == 0)
        return reference.mid(colons + 2);
    return {};
}

// Looks at the header instead of the row, and a table counts only after its first Fetch has loaded
// it.
bool TtransformQuery::HasField(const QString &reference) const
{
    const auto own = column(reference);
    return (own && m_tree && jxRenderer::Cell(m_tree->HeaderNode(), *own))
        || std::any_of(m_joins.begin(), m_joins.end(), [&](const Join &join) { return join.query->HasField(reference); });
}

std::optional<QString> TtransformQuery::ResolveField(const QString &reference)
{
    if (!m_row)
        return {};
    // The query's own table wins over its joins, which are tried in the order written. A cell with
    // an empty value still counts as found; only a missing cell lets the search go on.
    if (const auto own = column(reference))
        if (const TXmlNode object = jxRenderer::Cell(m_row, *own))
            return object.GetAttrValue("value");
    for (Join &join : m_joins)
        if (TtransformQuery *query = joined(join))
            if (auto value = query->ResolveField(reference))
                return value;
    return {};
}

TXmlNode TtransformQuery::FindObject(const QString &refId)
{
    TXmlNode object = m_row ? jxRenderer::Cell(m_row, refId) : TXmlNode();
    for (auto join = m_joins.begin(); m_row && !object && join != m_joins.end(); ++join)
        if (TtransformQuery *query = joined(*join))
            object = query->FindObject(refId);
    return object;
}

TXmlNodeSet TtransformQuery::Objects()
{
    TXmlNodeSet objects;
    QStringList known;
    const auto add = [&](TXmlNode row) {
        for (const TXmlNode object : row.Elements("object")) {
            const QString refId = object.GetAttrValue("ref_id");
            // The first object with a ref_id wins, whatever its case, so a joined table can't
            // replace the row's own cell.
            if (known.contains(refId, Qt::CaseInsensitive))
                continue;
            known << refId;
            objects << object;
        }
    };
    add(m_row);
    for (Join &join : m_joins)
        if (const TtransformQuery *query = m_row ? joined(join) : nullptr)
            add(query->m_row);
    return objects;
}

} // namespace jxReport
