/*
 * Presents the XML of report tables as rows, cells and attributes, and derives further tables from
 * it. Wrappers made by over() share the keeper of the document, so a row or cell can outlive the
 * table object it came from. Merged() flattens nested tables into a document of its own, whereas
 * HeaderNode() writes a missing header into the source itself. Merged copies and indexes stay in
 * the table object and show the rows as they were when first asked for.
 */
#include "jxRenderer/Tree.h"
#include "zqUtils/PatternFormat.h"
#include "zqUtils/ValueFormat.h"
#include <QRegularExpression>

using zqxml::TXmlAttribute;
using zqxml::TXmlDocument;
using zqxml::TXmlNode;

namespace jxRenderer {

// The comparison is case-sensitive and the first match counts; a row without that column gives a
// null node.
TXmlNode Cell(TXmlNode row, QAnyStringView refId)
{
    for (const TXmlNode object : row.Elements("object"))
        if (QAnyStringView::equal(object.GetAttrValue("ref_id"), refId))
            return object;
    return TXmlNode();
}

QString ValueText(TXmlNode cell, const QLocale &locale)
{
    QString text = cell.GetAttrValue("value");
    // Only type "f" is localized: with a decimal comma "1234.5" becomes "1234,5" before
    // LocalDigits gets it. Other values pass unchanged.
    return cell.GetAttrValue("t") == u'f' ? zqUtils::LocalDigits(text.replace(u'.', locale.decimalPoint()), locale) : text;
}

QVariant ValueOf(TXmlNode cell)
{
    // The whole text has to be a colon and this one call. The second literal is captured; if
    // either contains a quote, nothing matches.
    static const QRegularExpression format(QStringLiteral(R"(^:\s*format\('[^']*',\s*'([^']*)'\)$)"));
    QString text = format.match(cell.GetAttrValue("render_nodetext")).captured(1);
    // The stored value is the fallback, and only for types n, f and d. Other cells give an invalid
    // QVariant, even if their text looks like a number.
    if (const QString type = cell.GetAttrValue("t"); text.isEmpty() && (type == u'n' || type == u'f' || type == u'd'))
        text = cell.GetAttrValue("value");
    if (text.isEmpty())
        return {};
    bool isNumber = false;
    // Whole numbers are tried first, since a double can't hold each integer above 2^53 exactly.
    if (const qint64 whole = text.toLongLong(&isNumber); isNumber)
        return whole;
    if (const double number = text.toDouble(&isNumber); isNumber)
        return number;
    const QDateTime moment = zqUtils::ReadMoment(text);
    // A moment at the very start of its day is given as a plain date, so midnight can't be told
    // from a missing time.
    return !moment.isValid() ? QVariant() : moment == moment.date().startOfDay() ? QVariant(moment.date()) : QVariant(moment);
}

bool MayBeFigure(const QString &align)
{
    return align.compare(QLatin1StringView("right"), Qt::CaseInsensitive) == 0 || align.compare(QLatin1StringView("center"), Qt::CaseInsensitive) == 0;
}

namespace {

class TreportObject : public Extend<TreportAttributes, IreportObject>
{
public:
    using Extend::Extend;
    Ref<IreportObject> Next() override { return next<TreportObject>(); }
    QString Value() override { return ByName("value"); }
    QList<Ref<IreportAttributes>> Items() override
    {
        QList<Ref<IreportAttributes>> items;
        // Nested tables are left to Trees().
        for (const TXmlNode node : m_node.Elements())
            if (!node.IsElement("rows"))
                items << over<TreportAttributes>(node);
        return items;
    }
    QList<Ref<IreportTree>> Trees() override
    {
        QList<Ref<IreportTree>> trees;
        for (const TXmlNode node : m_node.Elements("rows"))
            trees << over<TreportTree>(node);
        return trees;
    }
};

class TreportRow : public Extend<TreportAttributes, IreportRow>
{
public:
    using Extend::Extend;
    Ref<IreportRow> Next() override { return next<TreportRow>(); }
    Ref<IreportObject> FirstObject() override { return over<TreportObject>(m_node.FirstElement("object")); }
    Ref<IreportObject> ObjectByRef(QAnyStringView refId) override { return over<TreportObject>(Cell(m_node, refId)); }
    Ref<IreportTree> Rows() override { return over<TreportTree>(m_node.FirstElement("rows")); }
};

// Copies the name and attributes but no children, so that the caller decides which of them follow.
TXmlNode appendEmpty(TXmlNode target, TXmlNode source)
{
    TXmlNode copy = target.AppendElement(source.GetName());
    for (TXmlAttribute attribute = source.GetAttributes(); attribute; attribute = attribute.GetNext())
        copy.CreateAttribute(attribute.GetName(), attribute.GetValue());
    return copy;
}

// Copies rows and, behind each, those that stood below its cells, as far as the levels go.
void merge(TXmlNode target, TXmlNode rows, int levels, const IreportTree::Check &check)
{
    for (const TXmlNode row : rows.Elements("row")) {
        if (check)
            check();
        const TXmlNode copy = appendEmpty(target, row);
        for (const TXmlNode cell : row.Elements()) {
            // On the last level a cell keeps its nested tables, so deeper rows aren't lost. A cell
            // without any can be cloned whole on each level.
            if (levels == 1 || !cell.FirstElement("rows")) {
                TXmlNode(copy).AppendChild(cell.Clone());
                continue;
            }
            TXmlNode own = appendEmpty(copy, cell);
            for (const TXmlNode item : cell.Elements())
                if (!item.IsElement("rows"))
                    own.AppendChild(item.Clone());
        }
        // With levels 2, a row A with B and C below one of its cells gives A, B, C as siblings;
        // what hangs below B stays inside B.
        for (const TXmlNode cell : row.Elements("object"))
            for (const TXmlNode below : cell.Elements("rows"))
                if (levels > 1)
                    merge(target, below, levels - 1, check);
    }
}

// Not the first row's alone: it may lack some values.
void addColumns(TXmlNode header, TXmlNode rows)
{
    // Existing columns keep their place. New ones follow in order of first appearance, with the
    // width and align of the cell that brought them in.
    QSet<QString> known;
    for (const TXmlNode column : header.Elements("object"))
        known << column.GetAttrValue("ref_id");
    for (const TXmlNode row : rows.Elements("row")) {
        for (const TXmlNode cell : row.Elements("object")) {
            const QString id = cell.GetAttrValue("ref_id");
            if (known.contains(id))
                continue;
            known << id;
            TXmlNode column = header.AppendElement("object");
            column.SetAttrValue("ref_id", id);
            const QString width = cell.GetAttrValue("width"), align = cell.GetAttrValue("align");
            column.SetAttrValue("width", width.isEmpty() ? QStringLiteral("auto") : width);
            if (!align.isEmpty())
                column.SetAttrValue("align", align);
        }
    }
}

// A flat table gives 1, one with rows below a cell 2. The deepest branch counts, so the whole tree
// is walked.
int levels(TXmlNode rows, const IreportTree::Check &check)
{
    int most = 1;
    for (const TXmlNode row : rows.Elements("row")) {
        if (check)
            check();
        for (const TXmlNode object : row.Elements("object"))
            for (const TXmlNode below : object.Elements("rows"))
                most = std::max(most, 1 + levels(below, check));
    }
    return most;
}

} // namespace

QList<Ref<IreportAttributes>> TreportAttributes::Children()
{
    QList<Ref<IreportAttributes>> children;
    for (const TXmlNode node : m_node.Elements())
        children << over<TreportAttributes>(node);
    return children;
}

Ref<IreportRow> TreportTree::row(TXmlNode node) const
{
    return over<TreportRow>(node);
}

TXmlNode TreportTree::HeaderNode()
{
    if (!m_header)
        m_header = m_node.FirstElement("header");
    // The new header goes behind the rows, and later calls find it in m_header. A table with
    // neither header nor rows gives a null node.
    if (!m_header && m_node.FirstElement("row")) {
        m_header = TXmlNode(m_node).AppendElement("header");
        addColumns(m_header, m_node);
    }
    return m_header;
}

void TreportTree::AppendTo(TXmlNode node, const Check &check)
{
    // Has to come first: the loop below copies all child elements, and so takes along a header
    // that is only made here.
    HeaderNode();
    TXmlNode copy = appendEmpty(node, m_node);
    for (const TXmlNode row : m_node.Elements()) {
        if (check)
            check();
        copy.AppendChild(row.Clone());
    }
}

std::shared_ptr<TreportTree> TreportTree::Merged(int depth, const Check &check)
{
    depth = std::min(depth, levels(m_node, check)); // so that the forms of a report share one copy
    // Nothing to flatten, so the caller gets this table itself. shared_from_this() requires that a
    // shared_ptr already owns it.
    if (depth < 2)
        return {shared_from_this(), this};
    // If check throws during the merge, this entry stays null and the next call starts again.
    std::shared_ptr<TreportTree> &merged = m_merged[depth];
    if (!merged) {
        const auto document = std::make_shared<TXmlDocument>(TXmlDocument::Create());
        document->SetRootNode(TXmlNode::Create("report"));
        const TXmlNode rows = appendEmpty(document->GetRootNode(), m_node);
        // A depth of 2 or more implies a row, so there is a header. It is cloned before the nested
        // rows are searched, which puts the outer columns first.
        const TXmlNode header = TXmlNode(rows).AppendChild(HeaderNode().Clone());
        merge(rows, m_node, depth, check);
        addColumns(header, rows);
        // The new document becomes the keeper, and lives as long as the copy or a wrapper taken
        // from it.
        merged = std::make_shared<TreportTree>(rows, document);
    }
    return merged;
}

// Finish with the returned reference before asking for other columns: a new entry can move those
// that the hash already has.
const TreportTree::Rows &TreportTree::Index(const QStringList &columns)
{
    if (const auto found = m_indexes.constFind(columns); found != m_indexes.constEnd())
        return *found;
    Rows &index = m_indexes[columns];
    for (const TXmlNode row : m_node.Elements("row")) {
        QStringList key;
        for (const QString &column : columns)
            key << Cell(row, column).GetAttrValue("value");
        // The NUL keeps "ab", "c" and "a", "bc" apart, which would both be "abc" if simply joined.
        index[key.join(QChar(u'\0'))] << row;
    }
    return index;
}

} // namespace jxRenderer
