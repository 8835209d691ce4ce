/*
 * Keeps tables of rows in one XML document and hands out light objects over its elements. TjxData
 * makes the document at the first access, or takes a copy of a given element, and finds or adds
 * the rows elements that stand for tables. TjxTable and TjxRow hold no values themselves: they
 * read and write the XML directly, so two objects over one element see the same content. They also
 * hold an owner that leads back to the document, which therefore outlives the data object as long
 * as a table or row is in use.
 */
#include "jxFactory/jxData.h"
#include "jxFactory/jxNamedValues.h"
#include "platform/objects/Text.h"
#include <QIODevice>

using zqxml::TXmlAttribute;
using zqxml::TXmlDocument;
using zqxml::TXmlNode;

namespace jxFactory {
namespace {

// Skips siblings of other names, such as the params element between two tables, and returns a null
// node after the last one.
TXmlNode nextElement(TXmlNode node, const char *name)
{
    do
        node = node.GetNext();
    while (node && !node.IsElement(name));
    return node;
}

// With a repeated id the first table wins; without a match the node is null, which over() turns
// into a null reference.
TXmlNode findTable(TXmlNode root, const QString &id)
{
    for (const TXmlNode rows : root.Elements("rows"))
        if (rows.GetAttrValue("ref_id") == id)
            return rows;
    return TXmlNode();
}

// Like findTable(), but appends an empty table when none has the id, so the result can be written
// to at once.
TXmlNode tableOf(TXmlNode root, const QString &id)
{
    TXmlNode rows = findTable(root, id);
    if (!rows) {
        rows = root.AppendElement("rows");
        rows.SetAttrValue("ref_id", id);
    }
    return rows;
}

class TjxRow : public Extend<TnamedValues, IjxRow>
{
public:
    using Extend::Extend;
    // A null element gives a null reference, so that loops over FirstRow() and NextRow() end by
    // themselves.
    static Ref<IjxRow> over(TXmlNode element, const Ref<IInterface> &owner)
    {
        return element ? std::make_shared<TjxRow>(element, owner) : nullptr;
    }
    // Rows below a row lie in a rows element inside it, made with the first of them. The new row
    // has this one as its owner, and that one holds its own owner in turn, so the chain reaches
    // the document.
    Ref<IjxRow> AddRow() override
    {
        TXmlNode rows = m_element.FirstElement("rows");
        if (!rows)
            rows = m_element.AppendElement("rows");
        return over(rows.AppendElement("row"), self());
    }
    Ref<IjxRow> FirstRow() override { return over(m_element.FirstElement("rows").FirstElement("row"), self()); }
    // A neighbour gets the same owner as this row, not the row itself; otherwise walking a long
    // table would build a chain as long as the table.
    Ref<IjxRow> NextRow() override { return over(nextElement(m_element, "row"), m_owner); }
};

// Its values are the attributes of the rows element, ref_id included. An attribute has no place
// for the type letter of Stored(), so everything comes back as text: true is written as "-1" and
// read as the text "-1".
class TjxTable : public Object<InamedValues, IjxTable>
{
public:
    TjxTable(TXmlNode element, const Ref<IInterface> &owner) : m_owner(owner), m_element(element) {}
    static Ref<IjxTable> over(TXmlNode element, const Ref<IInterface> &owner)
    {
        return element ? std::make_shared<TjxTable>(element, owner) : nullptr;
    }

    int GetCount() const override
    {
        int count = 0;
        for (TXmlAttribute attribute = m_element.GetAttributes(); attribute; attribute = attribute.GetNext())
            ++count;
        return count;
    }
    QString GetName(int index) const override { return at(index).GetName(); }
    QVariant GetItem(int index) const override { return at(index).GetValue(); }
    void SetItem(int index, const QVariant &value) override { at(index).SetValue(Stored(value).text); }
    QVariant GetValue(const QString &name) const override { return m_element.GetAttrValue(name); }
    void SetValue(const QString &name, const QVariant &value) override { m_element.SetAttrValue(name, Stored(value).text); }
    bool CopyFrom(const Ref<IInterface> &) override { throw Exception(tr("Method CopyFrom not supported for IjxTable")); }

    Ref<IjxRow> FirstRow() override { return TjxRow::over(m_element.FirstElement("row"), self()); }
    Ref<IjxTable> NextTable() override { return over(nextElement(m_element, "rows"), m_owner); }
    Ref<IjxRow> AddRow() override { return TjxRow::over(m_element.AppendElement("row"), self()); }

private:
    // Walks the attributes in document order: for index 2 it steps twice. A negative index or one
    // past the end gives a null attribute.
    TXmlAttribute at(int index) const
    {
        TXmlAttribute attribute = index < 0 ? TXmlAttribute() : m_element.GetAttributes();
        while (attribute && index-- > 0)
            attribute = attribute.GetNext();
        return attribute;
    }

    Ref<IInterface> m_owner; // keeps the element's document
    TXmlNode m_element;
};

// <table ref_id="t"><row a="1"/></table> becomes a table with a row that has the value a.
void convertSimpleTables(TXmlNode root)
{
    for (TXmlNode table : root.Elements()) {
        if (table.GetName().compare(QLatin1StringView("table"), Qt::CaseInsensitive) != 0)
            continue;
        // The row element with a="1" in table t becomes a row in the rows element of id t, holding
        // an object element with ref_id a and value 1. Rows are appended to a table of that id if
        // there is one already. A table without an id is removed unconverted.
        if (const QString id = table.GetAttrValue("ref_id"); !id.isEmpty()) {
            TXmlNode rows = tableOf(root, id);
            for (const TXmlNode simple : table.Elements()) {
                if (simple.GetName().compare(QLatin1StringView("row"), Qt::CaseInsensitive) != 0)
                    continue;
                // Needs no owner, as it lives only for this step while the caller holds the
                // document.
                TnamedValues row(rows.AppendElement("row"));
                for (TXmlAttribute value = simple.GetAttributes(); value; value = value.GetNext())
                    row.SetValue(value.GetName(), value.GetValue());
            }
        }
        // Removed after its values were copied, so the document keeps them in one form only.
        table.Free();
    }
}

// What tables and rows hold on to: the data may load another document meanwhile.
class DocumentOwner : public Object<IInterface>
{
public:
    explicit DocumentOwner(const TXmlDocument &document) : m_document(document) {}

private:
    const TXmlDocument m_document;
};

class TjxData : public Object<IjxData, IjxPersistObject, IjxDataMerge, IXmlObject>
{
public:
    // Without an element there is no document yet; root() makes it when something is asked for.
    explicit TjxData(TXmlNode element)
    {
        if (!element)
            return;
        m_document = TXmlDocument::Create();
        // The clone leaves the caller's element as it was, although the conversion rewrites and
        // frees parts of the tree.
        m_document.SetRootNode(element.Clone());
        convertSimpleTables(m_document.GetRootNode());
    }

    // Made when missing, so even asking for the parameters adds an empty params element to the
    // document.
    Ref<InamedValues> Params() override
    {
        TXmlNode params = root().FirstElement("params");
        if (!params)
            params = root().AppendElement("params");
        return std::make_shared<TnamedValues>(params, owner());
    }
    Ref<IjxTable> FirstTable() override { return TjxTable::over(root().FirstElement("rows"), owner()); }
    Ref<IjxTable> Table(const QString &id) override { return TjxTable::over(tableOf(root(), id), owner()); }
    Ref<IjxTable> FindTable(const QString &id) override { return TjxTable::over(findTable(root(), id), owner()); }

    // The member is assigned only after parsing, so an exception there leaves the former document.
    // The simple table form is converted in the constructor alone, not here.
    void LoadFromStream(QIODevice &stream) override { m_document = TXmlDocument::CreateFromDoc(stream.readAll()); }
    void SaveToStream(QIODevice &stream) override
    {
        // Makes sure that there is a document, so data that was never touched is saved as an empty
        // data element.
        root();
        const QByteArray text = m_document.SaveToDoc();
        // A short write counts as a failure too, not just an error result.
        if (stream.write(text) != text.size())
            throw Exception(tr("Cannot write the data: %1").arg(stream.errorString()));
    }
    void LoadFromFile(const QString &fileName) override { m_document = TXmlDocument::CreateFromFile(fileName); }
    void SaveToFile(const QString &fileName) override
    {
        root();
        m_document.SaveToFile(fileName, 9);
    }

    // Takes whole tables and doesn't combine rows: a table whose id is known here is skipped. The
    // search runs again for each source table, so of two with one id in the source the first is
    // taken. Parameters aren't merged.
    void MergeFrom(const Ref<IInterface> &source) override
    {
        const auto xml = query<IXmlObject>(source);
        const TXmlNode element = xml ? xml->GetNode() : TXmlNode();
        for (const TXmlNode rows : element.Elements("rows"))
            if (!findTable(root(), rows.GetAttrValue("ref_id")))
                root().AppendChild(rows.Clone());
    }

    TXmlNode GetNode() override { return m_document.GetRootNode(); } // none as long as nothing was asked for

private:
    // The methods that need content come through here, so the document exists from the first of
    // them on.
    TXmlNode root()
    {
        if (!m_document) {
            m_document = TXmlDocument::Create();
            m_document.SetRootNode(TXmlNode::Create("data"));
        }
        return m_document.GetRootNode();
    }
    // The result holds this very document. After a load m_document is another one, while tables
    // handed out before still work on theirs.
    Ref<IInterface> owner()
    {
        root(); // makes the document
        return std::make_shared<DocumentOwner>(m_document);
    }

    TXmlDocument m_document;
};

} // namespace

Ref<IjxData> CreateData(TXmlNode element)
{
    return std::make_shared<TjxData>(element);
}

} // namespace jxFactory
