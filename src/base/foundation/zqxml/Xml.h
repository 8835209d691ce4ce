#pragma once
// XML and HTML documents, XPath and XSLT.
//
//     const auto document = TXmlDocument::CreateFromFile(fileName);
//     for (const TXmlNode &page : document.GetRootNode().Elements("page"))
//         titles << page.GetAttrValue("title");
//
// A node is a plain handle: cheap to copy, comparable, and good as long as its document. A missing node is false; asked for
// anything it answers empty, so steps can be chained. Text goes in as any string (8-bit ones are UTF-8) and comes out as QString.
// Nothing outside a document is ever read for it, unless a function here says so.
#include "platform/objects/Exception.h"
#include <QAnyStringView>
#include <QByteArray>
#include <QList>
#include <QString>
#include <QStringList>
#include <memory>
#include <variant>

struct _xmlAttr;
struct _xmlDoc;
struct _xmlNode;
struct _xsltStylesheet;

namespace zqxml {

class TXmlElements;
class TXmlNode;
class TXmlXPathObject;
using TXmlNodeSet = QList<TXmlNode>;

class TXmlAttribute
{
public:
    explicit TXmlAttribute(_xmlAttr *attribute = nullptr) : m_attribute(attribute) {}
    explicit operator bool() const { return m_attribute; }
    bool operator==(const TXmlAttribute &) const = default;

    enum Type { None, CData, Id, IdRef, IdRefs, Entity, Entities, NmToken, NmTokens, Enumeration, Notation };
    Type GetAttributeType() const; // as the document's own type declares it

    QString GetName() const; // without the name space's prefix
    QString GetPrefix() const;
    QString GetValue() const;
    void SetName(QAnyStringView name);
    void SetValue(QAnyStringView value);
    TXmlAttribute GetNext() const;
    TXmlAttribute GetPrevious() const;
    TXmlNode GetParent() const;

private:
    friend class TXmlNode;
    _xmlAttr *m_attribute;
};

class TXmlNode
{
public:
    enum Type { None, Element, Attribute, Text, CData, Comment = 8, Document = 9 };

    explicit TXmlNode(_xmlNode *node = nullptr) : m_node(node) {}
    explicit operator bool() const { return m_node; }
    bool operator==(const TXmlNode &) const = default;

    // A free element, as Clone() and Unlink() leave one: the caller's until it is inserted somewhere, or freed.
    static TXmlNode Create(QAnyStringView name);
    TXmlNode Clone() const;
    void Unlink();
    void Free();

    // These move a node that stands elsewhere, also in another document, and return it.
    TXmlNode AppendChild(TXmlNode node);
    TXmlNode InsertNextSibling(TXmlNode node);
    TXmlNode InsertPrevSibling(TXmlNode node);
    TXmlNode AppendSibling(TXmlNode node);
    TXmlNode AppendElement(QAnyStringView name) { return AppendChild(Create(name)); }

    // Neighbours of any type: comments and texts too, but no blank texts between elements.
    TXmlNode GetChildren() const;
    TXmlNode GetLast() const;
    TXmlNode GetParent() const;
    TXmlNode GetNext() const;
    TXmlNode GetPrevious() const;
    // The child elements (of that name), for a loop that may free or move the element it is at.
    TXmlElements Elements(QAnyStringView name = {}) const;
    TXmlNode FirstElement(QAnyStringView name = {}) const;

    Type GetElementType() const;
    bool IsElement(QAnyStringView name) const;
    QString GetName() const; // without the name space's prefix
    QString GetPrefix() const;
    void SetName(QAnyStringView name);

    QString GetContent() const; // with the text of all descendants
    void SetText(QAnyStringView text);
    void SetContent(QAnyStringView text); // references such as &amp; or &#160; count as what they stand for
    QByteArray getCDataBlock() const;
    void setCDataBlock(const QByteArray &text); // replaces the CDATA sections and leaves the other children

    TXmlAttribute GetAttributes() const; // the first one
    TXmlAttribute GetAttribute(QAnyStringView name) const;
    bool AttributeExists(QAnyStringView name) const { return bool(GetAttribute(name)); }
    QString GetAttrValue(QAnyStringView name) const;
    void SetAttrValue(QAnyStringView name, QAnyStringView value);
    TXmlAttribute CreateAttribute(QAnyStringView name, QAnyStringView value);
    void FreeAttribute(TXmlAttribute attribute);
    void FreeAttribute(QAnyStringView name) { FreeAttribute(GetAttribute(name)); }

    // XPath, from this node. Name spaces are given as "prefix=href,prefix=href"; xmlfmt() puts values in safely.
    // The result is false when the expression fails, or takes more steps than allowed (0: any number).
    TXmlXPathObject EvalExpression(QAnyStringView expression, QAnyStringView nameSpaces = {}, unsigned mostSteps = 0) const;
    TXmlNode EvalSingleNode(QAnyStringView expression, QAnyStringView nameSpaces = {}) const;

private:
    friend class TXmlDocument;
    friend class TXmlElements;
    _xmlNode *m_node;
};

class TXmlElements
{
public:
    class Iterator
    {
    public:
        Iterator(TXmlNode node, const QByteArray *name);
        TXmlNode operator*() const { return m_node; }
        Iterator &operator++() { return *this = Iterator(m_next, m_name); }
        bool operator==(const Iterator &other) const { return m_node == other.m_node; }

    private:
        TXmlNode m_node, m_next;
        const QByteArray *m_name;
    };
    TXmlElements(TXmlNode first, const QByteArray &name) : m_first(first), m_name(name) {}
    Iterator begin() const { return {m_first, &m_name}; }
    Iterator end() const { return {TXmlNode(), &m_name}; }

private:
    TXmlNode m_first;
    QByteArray m_name;
};

// The result of an XPath expression. Asking for another type than it has is a programming error and throws.
class TXmlXPathObject
{
public:
    enum Type { None, NodeSet, Boolean, Number, String };
    using Value = std::variant<std::monostate, TXmlNodeSet, bool, double, QString>;

    TXmlXPathObject(Value value = {}) : m_value(std::move(value)) {}
    explicit operator bool() const { return GetObjectType() != None; }
    Type GetObjectType() const { return Type(m_value.index()); }
    const TXmlNodeSet &GetAsNodeSet() const { return std::get<NodeSet>(m_value); }
    bool GetAsBoolean() const { return std::get<Boolean>(m_value); }
    double GetAsDouble() const { return std::get<Number>(m_value); }
    int GetAsInteger() const;
    QString GetAsString() const { return std::get<String>(m_value); }

private:
    Value m_value;
};

// Copies share one document, which lives as long as one of them.
class TXmlDocument
{
public:
    TXmlDocument() = default; // none
    explicit operator bool() const { return bool(m_document); }
    bool operator==(const TXmlDocument &) const = default;

    enum Includes { NoIncludes, LocalIncludes }; // whether XInclude elements bring in other local files
    static TXmlDocument Create();
    // Plain or packed with gzip. They throw when the file can't be read or the text is no XML.
    static TXmlDocument CreateFromFile(const QString &fileName, Includes includes = NoIncludes);
    static TXmlDocument CreateFromDoc(const QByteArray &text);

    TXmlNode GetRootNode() const;
    void SetRootNode(TXmlNode node); // frees the old one

    QByteArray SaveToDoc(int compression = 0) const; // in UTF-8, unindented; packed with gzip when the compression is 1 to 9
    QByteArray Dump(bool indented = false) const; // in the document's own encoding
    void SaveToFile(const QString &fileName, int compression = 0) const; // whole, or the old file stays

protected:
    friend class TXsltStylesheet;
    explicit TXmlDocument(_xmlDoc *document);
    std::shared_ptr<_xmlDoc> m_document;
};

// A page parsed as leniently as browsers do; it never fails for what the page holds.
class THtmlDocument : public TXmlDocument
{
public:
    enum Options { Defaults = -1, NoImpliedElements = 8192 }; // else html and body elements are added where missing

    // Without an encoding the page's own declaration counts.
    static THtmlDocument CreateFromFile(const QString &fileName, const QByteArray &encoding = {});
    static THtmlDocument CreateFromMemory(QByteArrayView text, const QByteArray &encoding = {}, int options = Defaults);
    QByteArray SaveToDoc() const; // HTML in UTF-8, which it declares when it has a head
    void SaveToFile(const QString &fileName) const; // other characters than ASCII as references

private:
    using TXmlDocument::TXmlDocument;
    QByteArray dump(const char *encoder) const;
};

class TXsltStylesheet
{
public:
    static TXsltStylesheet CreateFromFile(const QString &fileName); // may import local stylesheets
    static TXsltStylesheet CreateFromDoc(const TXmlDocument &document);

    // Parameters are names and XPath expressions in turn.
    TXmlDocument ApplyStylesheet(const TXmlDocument &document, const QStringList &parameters = {}) const;
    QByteArray SaveToDoc(const TXmlDocument &result) const; // as the stylesheet's output element says
    void SaveToFile(const TXmlDocument &result, const QString &fileName, int compression = 0) const;

private:
    explicit TXsltStylesheet(_xsltStylesheet *stylesheet);
    std::shared_ptr<_xsltStylesheet> m_stylesheet;
};

} // namespace zqxml
