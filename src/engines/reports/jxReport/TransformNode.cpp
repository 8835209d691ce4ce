/*
 * Turns a <rows> element of a transformation into a tree of nodes and runs it to build an output
 * document. The constructors read attributes and children recursively, so an element in the wrong
 * place throws before any output is written. Process then goes through the repetitions and the
 * rows of a node's query, and for each one writes an element and runs the children, which append
 * to their parent's m_output. Fields are looked up from the node outwards along m_parent, so a
 * child sees the current row of the queries around it.
 */
#include "jxReport/TransformNode.h"
#include "jxRenderer/Routines.h"
#include "jxReport/Transformation.h"
#include "platform/objects/Text.h"

using jxRenderer::IsFalseText;
using jxRenderer::QuoteScriptString;
using jxRenderer::TreportTree;
using jxRenderer::UnquoteScriptString;
using zqxml::TXmlAttribute;
using zqxml::TXmlDocument;
using zqxml::TXmlNode;
using zqxml::TXmlNodeSet;

namespace jxReport {
namespace {

bool same(const QString &a, QLatin1StringView b)
{
    return a.compare(b, Qt::CaseInsensitive) == 0;
}

// Whether the item has all that one of the filters asks for. The first filter of its name decides, and serves once.
bool passes(TXmlNode item, TXmlNodeSet &filters)
{
    // Names are compared without regard to case, attribute values exactly. With filters <text
    // a="1"> and <text a="2">, a first text item with a="1" passes and uses up the first filter,
    // so the next text item is measured against a="2". An item that fails leaves its filter in
    // place for the next of that name.
    for (qsizetype i = 0; i < filters.size(); ++i) {
        if (filters[i].GetName().compare(item.GetName(), Qt::CaseInsensitive) != 0)
            continue;
        for (TXmlAttribute wanted = filters[i].GetAttributes(); wanted; wanted = wanted.GetNext()) {
            const TXmlAttribute found = item.GetAttribute(wanted.GetName());
            if (!found || found.GetValue() != wanted.GetValue())
                return false;
        }
        filters.removeAt(i);
        return true;
    }
    return false;
}

} // namespace

bool IsTransform(TXmlAttribute attribute)
{
    return same(attribute.GetPrefix(), QLatin1StringView("transform"));
}

bool PassesCondition(TreportDataProcessor &processor, TXmlNode rows)
{
    // The first transform: attribute decides, whatever its name; a table without one is wanted.
    for (TXmlAttribute attribute = rows.GetAttributes(); attribute; attribute = attribute.GetNext())
        if (IsTransform(attribute))
            return !IsFalseText(processor.Evaluate(attribute.GetValue(), true));
    return true;
}

Exception IllegalTag(const QString &tag, const QString &parent)
{
    return Exception(tr("Illegal subordinate %1 tag in %2 tag of transformation file").arg(tag, parent));
}

std::shared_ptr<TreportTree> Transform(TreportDataProcessor &processor, TXmlNode rows)
{
    // The root has no parent to append to, so beginOutput creates no element for it. SetOutput
    // must therefore come before Process.
    TtransformNode node(processor, rows, TtransformNode::Rows, nullptr);
    const auto document = std::make_shared<TXmlDocument>(TXmlDocument::Create());
    document->SetRootNode(TXmlNode::Create("rows"));
    node.SetOutput(document->GetRootNode());
    node.Process();
    return std::make_shared<TreportTree>(document->GetRootNode(), document);
}

// Children and the query keep a plain reference to this node, so it must stay where it is in
// memory. Each child is owned by its parent's m_children and can't outlive it.
TtransformNode::TtransformNode(TreportDataProcessor &processor, TXmlNode source, Kind kind, TtransformNode *parent)
    : m_processor(processor), m_source(source), m_kind(kind), m_parent(parent)
{
    readAttributes();
    readChildren();
}

void TtransformNode::readAttributes()
{
    TtransformQuery::Clauses clauses;
    // The table holds references, so writing to a found entry fills the member or clause itself.
    // Only attributes with the transform prefix get there: a plain "where" is copied to the output
    // like any other.
    const struct { QLatin1StringView name; QString &value; } known[] = {
        {QLatin1StringView("FROM"), clauses.from},     {QLatin1StringView("JOIN"), clauses.join},
        {QLatin1StringView("GROUPBY"), clauses.groupBy}, {QLatin1StringView("DEPTH"), clauses.depth},
        {QLatin1StringView("WHERE"), m_where},         {QLatin1StringView("IF"), m_if},
        {QLatin1StringView("REPEAT"), m_repeat},       {QLatin1StringView("EXCLUDE_ATTRS"), m_excluded},
        {QLatin1StringView("OBJECTS"), m_objects}};
    for (TXmlAttribute attribute = m_source.GetAttributes(); attribute; attribute = attribute.GetNext()) {
        const QString name = attribute.GetName(), value = attribute.GetValue();
        // This name is matched with its case, and the value is kept as written: beginOutput uses
        // it without evaluating it.
        if (m_kind == Object && name == QLatin1StringView("objects"))
            m_copied = value;
        const auto found = std::find_if(std::begin(known), std::end(known), [&](const auto &k) { return same(name, k.name); });
        if (IsTransform(attribute) && found != std::end(known))
            found->value = value;
        else
            m_attributes.append({name, IsTransform(attribute) ? value.trimmed() : value, IsTransform(attribute)});
    }
    // Without FROM there is no query: the node is written once per repetition, and JOIN, GROUPBY,
    // DEPTH and WHERE have no effect.
    if (!clauses.from.isEmpty())
        m_query = std::make_unique<TtransformQuery>(*this, clauses);
}

void TtransformNode::readChildren()
{
    bool hasHeader = false;
    for (const TXmlNode child : m_source.Elements()) {
        // Skipped before kindOf sees it, which would throw for such an element in most places.
        if (same(child.GetPrefix(), QLatin1StringView("template")))
            continue;
        const Kind kind = kindOf(child);
        if (kind == Header && std::exchange(hasHeader, true))
            throw Exception(tr("Repeated definition of header section not accepted"));
        m_children.push_back(std::make_unique<TtransformNode>(m_processor, child, kind, this));
    }
}

// Says what may stand where, and throws for the rest. Below an object everything but rows is an
// item, under its own name; an item can't have child elements.
TtransformNode::Kind TtransformNode::kindOf(TXmlNode child) const
{
    const QString name = child.GetName();
    const auto is = [&](const char *other) { return same(name, QLatin1StringView(other)); };
    if (m_kind == Rows && is("header"))
        return Header;
    if (m_kind == Rows && is("row"))
        return Row;
    if ((m_kind == Row || m_kind == Header || m_kind == Object) && is("rows"))
        return Rows;
    if ((m_kind == Row || m_kind == Header) && is("object"))
        return Object;
    if (m_kind == Object)
        return Item;
    throw IllegalTag(name, m_source.GetName());
}

void TtransformNode::Process()
{
    // A header is only there to be checked: a built table's comes from its first row.
    if (m_kind == Header || (!m_if.isEmpty() && IsFalseText(UnquoteScriptString(ExpandText(m_if)))))
        return;
    // IF and REPEAT are worked out once, before the loop, so they can't change from row to row of
    // this node's query. A count that isn't a number becomes 0 and nothing is written. Cancelling
    // is looked at from the second repetition on.
    const int count = m_repeat.isEmpty() ? 1 : UnquoteScriptString(ExpandText(m_repeat)).toInt();
    for (int i = 0; i < count && !(i && m_processor.Cancelled()); ++i) {
        if (!m_query) {
            emitOnce();
            continue;
        }
        m_query->SetWhere(m_where);
        while (m_query->Fetch())
            emitOnce();
    }
}

void TtransformNode::emitOnce()
{
    if (!beginOutput())
        return;
    // The children come after beginOutput because they append to the element it has just made, and
    // they read the row that was just fetched.
    for (const auto &child : m_children)
        child->Process();
}

bool TtransformNode::beginOutput()
{
    // An object with an objects attribute writes no element of its own: copies from the parent's
    // query take its place, and its children serve as filters instead of being run. Only the
    // parent's own query counts here, not one further up. m_parent is set, as kindOf gives Object
    // only below a row or header.
    if (!m_copied.isEmpty()) {
        TXmlNodeSet filters;
        for (const auto &child : m_children)
            filters << child->m_source;
        copyObjects(m_parent->m_query.get(), m_parent->m_output, m_copied, filters);
        return false;
    }
    if (m_parent) {
        // Indexed by Kind, so the order must follow the enum. Item has no entry and takes its name
        // from the source.
        static constexpr const char *names[] = {"rows", "header", "row", "object"};
        m_output = m_parent->m_output.AppendElement(m_kind == Item ? m_source.GetName() : QString::fromLatin1(names[m_kind]));
    }
    copyAttributes();
    // copyAttributes has to run first, since copySourceAttributes only fills in what is still
    // absent.
    if (m_kind == Row) {
        copySourceAttributes();
        copyObjects(m_query.get(), m_output, m_objects);
    }
    return true;
}

TtransformQuery *TtransformNode::nearestQuery() const
{
    const TtransformNode *node = this;
    while (node && !node->m_query)
        node = node->m_parent;
    return node ? node->m_query.get() : nullptr;
}

void TtransformNode::copyAttributes()
{
    // Value collects classes here through ApplyFormat. Without clearing, those of the previous row
    // would stay.
    m_class.clear();
    TtransformQuery *const query = nearestQuery();
    // Attribute names are put in capitals before the comparison, but the list isn't, so it must be
    // in capitals and without spaces: TITLE;URL leaves out title and url. Only computed attributes
    // can be excluded.
    const QStringList excluded = UnquoteScriptString(ExpandText(m_excluded)).split(u';');
    for (const Attribute &attribute : std::as_const(m_attributes)) {
        if (!attribute.computed)
            m_output.SetAttrValue(attribute.name, attribute.value);
        else if (!excluded.contains(attribute.name.toUpper()))
            m_output.SetAttrValue(attribute.name, Value(attribute.value, [this](const QString &r) { return ResolveField(r); }));
        // A number as the tool gave it stays known as one.
        if (attribute.computed && query && attribute.name == QLatin1StringView("value")
            && !QStringView(u":'%").contains(attribute.value.left(1)) // only a column's name
            && query->FindObject(attribute.value).GetAttrValue("t") == u'f')
            m_output.SetAttrValue("t", "f");
    }
    // Comes last, so a class from the formats replaces one that the loop has set.
    if (!m_class.isEmpty())
        m_output.SetAttrValue("class", m_class);
}

// A row keeps what its source says about it, such as a class or a level.
void TtransformNode::copySourceAttributes()
{
    const TtransformQuery *const query = nearestQuery();
    const TXmlNode source = query ? query->Row() : TXmlNode();
    for (TXmlAttribute attribute = source.GetAttributes(); attribute; attribute = attribute.GetNext())
        if (!m_output.AttributeExists(attribute.GetName()))
            m_output.SetAttrValue(attribute.GetName(), attribute.GetValue());
}

void TtransformNode::copyObjects(TtransformQuery *query, TXmlNode row, const QString &list, const TXmlNodeSet &filters)
{
    if (!query)
        return;
    // "a; b" copies the objects a and b, "*" all of them; a name the query doesn't know is passed
    // over.
    for (const QString &entry : list.split(u';', Qt::SkipEmptyParts)) {
        const QString refId = entry.trimmed();
        for (const TXmlNode object : refId == u'*' ? query->Objects() : TXmlNodeSet{query->FindObject(refId)}) {
            if (!object)
                continue;
            const TXmlNode copy = row.AppendChild(object.Clone());
            // passes uses filters up, so each copied object starts with a fresh set. Nested rows
            // are kept whatever the filters say, and without filters everything is.
            TXmlNodeSet left = filters;
            for (TXmlNode item : copy.Elements())
                if (!filters.isEmpty() && !item.IsElement("rows") && !passes(item, left))
                    item.Free();
        }
    }
}

QString TtransformNode::ExpandText(const QString &text)
{
    QString expanded;
    qsizetype copied = 0;
    for (qsizetype start; (start = text.indexOf(QLatin1StringView("$["), copied)) >= 0;) {
        qsizetype end = start + 2;
        // Counts brackets so that a reference may contain some: in "$[a[1]]" the first "]" brings
        // open from 2 to 1 and only the second to 0, which gives "a[1]".
        for (int open = 1; end < text.size(); ++end)
            if ((open += text[end] == u'[' ? 1 : text[end] == u']' ? -1 : 0) == 0)
                break;
        const auto resolve = [this](const QString &reference) { return ResolveField(UnquoteScriptString(reference)); };
        const QString value = Value(text.mid(start + 2, end - start - 2), resolve);
        expanded += text.mid(copied, start - copied) + QuoteScriptString(value);
        // Without a closing bracket the reference runs to the end of the text, and end + 1 would
        // lie beyond it.
        copied = qMin(end + 1, text.size());
    }
    return m_processor.Evaluate(copied ? expanded + text.mid(copied) : text, false);
}

std::optional<QString> TtransformNode::ResolveField(const QString &reference)
{
    // The innermost query that has the field wins. No value at all means that none up to the root
    // has it; Value makes an empty text of that.
    for (TtransformNode *node = this; node; node = node->m_parent) {
        if (!node->m_query)
            continue;
        if (auto value = node->m_query->ResolveField(reference))
            return value;
        if (node->m_query->Row() && node->m_query->HasField(reference)) // a missing value, not one of a row around
            return QString();
    }
    return {};
}

QString TtransformNode::Value(const QString &text, const Resolver &resolve)
{
    QString source = text;
    const TformatRec format = ParseFormatSpec(source, m_processor.IsRatio());
    source = ExpandText(source).trimmed();
    // A quoted text such as "'text'" is taken literally, while "price" goes to the resolver.
    // ExpandText comes before this test, so a script may yield either form.
    const QString value = source.startsWith(u'\'') ? UnquoteScriptString(source) : resolve(source).value_or(QString());
    return ApplyFormat(value, format, m_processor.GetLocale(), &m_class);
}

} // namespace jxReport
