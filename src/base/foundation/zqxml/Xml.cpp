/*
 * Wraps libxml2 and libxslt to read, change, search, transform and write XML and HTML. Text enters
 * through parse or THtmlDocument::CreateFromMemory, which first call startUp, because error
 * reports, file access and XSLT rights are set for the whole process. Node and attribute handles
 * are bare pointers that own nothing, while a document frees its tree, so a handle must not be
 * used after its node or document is gone. A node enters another tree through movable, which may
 * replace it by a copy, so callers go on with the handle that the insertion returns.
 */
#include "zqxml/Xml.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "zqUtils/Gzip.h"
#include <QFile>
#include <QLoggingCategory>
#include <QRegularExpression>
#include <QStringTokenizer>
#include <QVarLengthArray>
#include <libexslt/exslt.h>
#include <libxml/HTMLparser.h>
#include <libxml/HTMLtree.h>
#include <libxml/parserInternals.h>
#include <libxml/xinclude.h>
#include <libxml/xpathInternals.h>
#include <libxslt/security.h>
#include <libxslt/transform.h>
#include <libxslt/xsltutils.h>
#include <cmath>

namespace zqxml {
namespace {

// The threshold leaves debug messages off by default, so the parser's reports appear only when the
// category "xml" is switched on.
Q_LOGGING_CATEGORY(log, "xml", QtInfoMsg)

constexpr unsigned deepestXml = 256, deepestHtml = 512; // trees are walked by recursion in places

void report(void *, xmlErrorPtr error)
{
    const char *level = error->level == XML_ERR_WARNING ? "warning" : error->level == XML_ERR_ERROR ? "error" : "fatal";
    qCDebug(log, "[xml] %s: line %d: %s", level, error->line, error->message ? error->message : "");
}

void ignoreMessage(void *, const char *, ...) {}

// The entity loader is one for the process but asks this flag, which is kept for each thread, so
// permission given in one thread opens no files for a parser in another.
thread_local bool localFilesAllowed = false;

// Opens local files to loadEntity for the length of a scope, also when an exception ends it. The
// destructor sets false instead of restoring the former value, so these scopes must not be nested:
// the end of the inner one would close the outer one too.
struct AllowLocalFiles
{
    AllowLocalFiles() { localFilesAllowed = true; }
    ~AllowLocalFiles() { localFilesAllowed = false; }
};

xmlParserInputPtr loadEntity(const char *url, const char *id, xmlParserCtxtPtr context)
{
    // With null instead of an input the library goes without the external entity. Even with
    // permission, the loader used here refuses the network.
    return localFilesAllowed ? xmlNoNetExternalEntityLoader(url, id, context) : nullptr;
}

// The static makes the first caller do the work once while other threads wait for it. The loader
// must be in place before anything is parsed, and the default rights before a stylesheet is
// applied, since transformations take them from there.
void startUp()
{
    static const bool once = [] {
        xmlInitParser();
        xmlSetExternalEntityLoader(loadEntity);
        xmlSetStructuredErrorFunc(nullptr, report);
        xmlThrDefSetStructuredErrorFunc(nullptr, report);
        xsltSetGenericErrorFunc(nullptr, ignoreMessage);
        exsltRegisterAll();
        xsltSecurityPrefsPtr rights = xsltNewSecurityPrefs();
        for (auto right : {XSLT_SECPREF_WRITE_FILE, XSLT_SECPREF_CREATE_DIRECTORY, XSLT_SECPREF_READ_NETWORK, XSLT_SECPREF_WRITE_NETWORK})
            xsltSetSecurityPrefs(rights, right, xsltSecurityForbid);
        xsltSetDefaultSecurityPrefs(rights);
        return true;
    }();
    Q_UNUSED(once);
}

QString text(const xmlChar *utf8)
{
    return QString::fromUtf8(reinterpret_cast<const char *>(utf8));
}

// Copies first and then frees with xmlFree, as memory from the library requires. Null with size 0
// gives an empty array.
QByteArray taken(xmlChar *memory, int size)
{
    const QByteArray bytes(reinterpret_cast<char *>(memory), size);
    xmlFree(memory);
    return bytes;
}

// A string as the library wants it.
class Utf8
{
public:
    // The view may hold UTF-16, Latin-1 or UTF-8. Latin-1 can't be copied as it is, since a
    // character above 0x7f takes two bytes in UTF-8. The library looks for a final zero, which a
    // view needn't have, so one is added. Up to 127 bytes of text fit without an allocation.
    explicit Utf8(QAnyStringView text)
    {
        text.visit([this](auto view) {
            if constexpr (std::is_same_v<decltype(view), QStringView>) {
                const QByteArray utf8 = view.toUtf8();
                m_bytes.append(utf8.constData(), utf8.size());
            } else if constexpr (std::is_same_v<decltype(view), QLatin1StringView>) {
                const QByteArray utf8 = QString(view).toUtf8();
                m_bytes.append(utf8.constData(), utf8.size());
            } else {
                m_bytes.append(reinterpret_cast<const char *>(view.data()), view.size());
            }
        });
        m_bytes.append('\0');
    }
    operator const xmlChar *() const { return reinterpret_cast<const xmlChar *>(m_bytes.constData()); }
    operator const char *() const { return m_bytes.constData(); }

private:
    QVarLengthArray<char, 128> m_bytes;
};

// A document with characters that XML forbids could be written but never read again, so they are left out.
QByteArray clean(QAnyStringView text)
{
    const auto forbidden = [](QChar c) { return (c < u' ' && c != u'\t' && c != u'\n' && c != u'\r') || c >= QChar(0xfffe); };
    return text.toString().removeIf(forbidden).toUtf8();
}

// The pointer is good only as long as the array. In calls like chars(clean(value)) the temporary
// lives until the whole statement is done, but the pointer must not be stored.
const xmlChar *chars(const QByteArray &utf8)
{
    return reinterpret_cast<const xmlChar *>(utf8.constData());
}

class Name : public Utf8
{
public:
    explicit Name(QAnyStringView name) : Utf8(name)
    {
        // The library itself would accept a bad name and write a document that can't be read
        // again. An empty name is refused here too.
        if (xmlValidateNameValue(*this) == 0)
            throw Exception(tr("\"%1\" is not a name for an XML element or attribute").arg(name.toString()));
    }
};

bool same(const xmlChar *name, QAnyStringView wanted)
{
    const char *chars = reinterpret_cast<const char *>(name);
    // Compares without making a string, since this runs for each node or attribute in a search. In
    // the bytewise branch equal beginnings are not enough: for "styles" and the wanted "style" the
    // first 5 bytes agree, but the sixth is "s" and not the final zero, so they differ.
    return wanted.visit([chars](auto view) {
        if constexpr (std::is_same_v<decltype(view), QStringView>)
            return QtPrivate::equalStrings(QUtf8StringView(chars), view);
        else
            return !strncmp(chars, reinterpret_cast<const char *>(view.data()), view.size()) && !chars[view.size()];
    });
}

TXmlNode handle(xmlNodePtr node)
{
    return TXmlNode(node);
}

QString prefix(const xmlNs *nameSpace)
{
    return nameSpace ? text(nameSpace->prefix) : QString();
}

// Its name spaces may be declared further up, in elements that can be freed before this one.
void unlink(xmlNodePtr node)
{
    // The order matters. Once the node is cut off, the search for declarations ends at the node
    // itself, so a missing one is added there: "p:b" taken out of an element that declares "p"
    // gets its own declaration of "p". While still linked it would go on using the ancestor's.
    xmlUnlinkNode(node);
    if (node->type == XML_ELEMENT_NODE && node->doc)
        xmlReconciliateNs(node->doc, node);
}

// The nodes of a document share its dictionary of names, so one can't simply be hung into another document.
xmlNodePtr movable(xmlNodePtr node, xmlNodePtr target)
{
    if (!node || !target)
        throw Exception(tr("An XML node is missing"));
    // The library's insertion calls need a node that stands nowhere else, and its name spaces must
    // be made its own before the old ancestors are out of reach.
    if (node->parent)
        unlink(node);
    // A new or cloned node has no document yet and takes over the target's when it is inserted.
    if (!node->doc || node->doc == target->doc)
        return node;
    if (target->doc && xmlDOMWrapAdoptNode(nullptr, node->doc, node, target->doc, nullptr, 0) == 0)
        return node;
    // The last resort when the node can't be adopted: a deep copy takes its place and the original
    // is freed, so older handles to it or to its descendants are then invalid.
    xmlNodePtr copy = xmlDocCopyNode(node, target->doc, 1);
    xmlFreeNode(node);
    return copy;
}

QByteArray readFile(const QString &fileName, const QString &message)
{
    try {
        return platform::readFile(fileName);
    } catch (const Exception &error) {
        // The cause goes to the log only; callers get the message that they passed in.
        qCDebug(log) << "[xml] error:" << error.text();
        throw Exception(message);
    }
}

QByteArray packed(const QByteArray &text, int level)
{
    return level > 0 ? zqUtils::Gzip(text, level) : text;
}

// Long texts are fine, which the library takes only without its limits; a document type brings them back, since with
// entities a small document can grow without end.
void beginDocumentType(void *context, const xmlChar *name, const xmlChar *id, const xmlChar *url)
{
    static_cast<xmlParserCtxtPtr>(context)->options &= ~XML_PARSE_HUGE;
    xmlSAX2InternalSubset(context, name, id, url);
}

void beginElement(void *data, const xmlChar *name, const xmlChar *prefix, const xmlChar *uri, int spaceCount, const xmlChar **spaces,
                  int count, int defaulted, const xmlChar **attributes)
{
    auto context = static_cast<xmlParserCtxtPtr>(data);
    // nodeNr counts the elements that are open already. With 255 open the 256th level is still
    // accepted, and with 256 open the next one ends the parsing.
    if (unsigned(context->nodeNr) < deepestXml)
        return xmlSAX2StartElementNs(data, name, prefix, uri, spaceCount, spaces, count, defaulted, attributes);
    qCDebug(log, "[xml] fatal: elements are nested too deeply");
    // Stopping alone could leave half a tree that passes for a whole one. Clearing wellFormed
    // makes the library discard it, and parse then throws.
    xmlStopParser(context);
    context->wellFormed = 0;
}

xmlDocPtr parse(const QByteArray &text, const QString &fileName, TXmlDocument::Includes includes)
{
    startUp();
    if (text.isEmpty())
        throw Exception(QStringLiteral("can't create memory parser context ") + QLatin1StringView(text.isNull() ? "(null)" : "(bad BSTR)"));
    const QByteArray plain = zqUtils::Gunzip(text, INT_MAX / 2); // whether it is whole is for the parser to say
    const std::unique_ptr<xmlParserCtxt, decltype(&xmlFreeParserCtxt)> context(xmlNewParserCtxt(), xmlFreeParserCtxt);
    context->sax->internalSubset = beginDocumentType;
    context->sax->startElementNs = beginElement;
    // NOENT puts the text of entities in place of their references, and DTDATTR adds the default
    // attributes of the document type. An external document type is not loaded even so, because
    // loadEntity refuses files at this point.
    const int options = XML_PARSE_NOBLANKS | XML_PARSE_NOENT | XML_PARSE_DTDATTR | XML_PARSE_NONET | XML_PARSE_HUGE;
    const QByteArray url = QFile::encodeName(fileName);
    xmlDocPtr document = plain.size() > INT_MAX ? nullptr
        : xmlCtxtReadMemory(context.get(), plain.constData(), int(plain.size()), url.isEmpty() ? nullptr : url.constData(), nullptr, options);
    if (!document)
        throw Exception(QStringLiteral("document not well formed"));
    // Files are opened only for this step and only at the caller's wish. HUGE is left out, so
    // included files are read within the library's usual limits.
    if (includes == TXmlDocument::LocalIncludes) {
        const AllowLocalFiles allow;
        xmlXIncludeProcessFlags(document, options & ~XML_PARSE_HUGE);
    }
    return document;
}

// Like browsers, keeps what stands deeper as content of the deepest element.
void beginHtmlElement(void *context, const xmlChar *name, const xmlChar **attributes)
{
    // Must be the same test as in endHtmlElement. If a start were left out but its end passed on,
    // the end would close an element further up, and the text after it would land in the wrong
    // place.
    if (unsigned(static_cast<htmlParserCtxtPtr>(context)->nameNr) <= deepestHtml)
        xmlSAX2StartElement(context, name, attributes);
}
void endHtmlElement(void *context, const xmlChar *name)
{
    if (unsigned(static_cast<htmlParserCtxtPtr>(context)->nameNr) <= deepestHtml)
        xmlSAX2EndElement(context, name);
}

} // namespace

QString TXmlAttribute::GetName() const
{
    return m_attribute ? text(m_attribute->name) : QString();
}

QString TXmlAttribute::GetPrefix() const
{
    return m_attribute ? prefix(m_attribute->ns) : QString();
}

QString TXmlAttribute::GetValue() const
{
    if (!m_attribute || !m_attribute->children)
        return {};
    const xmlNodePtr first = m_attribute->children;
    // The usual case, a single text node, is read in place. Only values in several pieces, for
    // instance with entity references, need the library to join them in memory of its own.
    if (first->type == XML_TEXT_NODE && !first->next)
        return text(first->content);
    xmlChar *content = xmlNodeListGetString(m_attribute->doc, first, 1);
    return QString::fromUtf8(taken(content, xmlStrlen(content)));
}

void TXmlAttribute::SetName(QAnyStringView name)
{
    if (m_attribute)
        xmlNodeSetName(reinterpret_cast<xmlNodePtr>(m_attribute), Name(name));
}

void TXmlAttribute::SetValue(QAnyStringView value)
{
    // Found again by name and name space, the attribute stays the same and only its value is
    // replaced. The value is taken literally, so "&lt;" remains these four characters.
    if (m_attribute)
        xmlSetNsProp(m_attribute->parent, m_attribute->ns, m_attribute->name, chars(clean(value)));
}

TXmlAttribute TXmlAttribute::GetNext() const
{
    return TXmlAttribute(m_attribute ? m_attribute->next : nullptr);
}

TXmlAttribute TXmlAttribute::GetPrevious() const
{
    return TXmlAttribute(m_attribute ? m_attribute->prev : nullptr);
}

TXmlAttribute::Type TXmlAttribute::GetAttributeType() const
{
    // Only a document type tells the type of an attribute, so without one, or without a
    // declaration for this element and attribute, the answer is None. The cast requires that Type
    // uses the library's numbers.
    const xmlDtdPtr declarations = m_attribute && m_attribute->doc ? m_attribute->doc->intSubset : nullptr;
    const xmlChar *prefix = m_attribute && m_attribute->ns ? m_attribute->ns->prefix : nullptr;
    const xmlAttributePtr declared =
        declarations ? xmlGetDtdQAttrDesc(declarations, m_attribute->parent->name, m_attribute->name, prefix) : nullptr;
    return declared ? Type(declared->atype) : None;
}

TXmlNode TXmlAttribute::GetParent() const
{
    return handle(m_attribute ? m_attribute->parent : nullptr);
}

TXmlNode TXmlNode::Create(QAnyStringView name)
{
    return handle(xmlNewNode(nullptr, Name(name)));
}

TXmlNode TXmlNode::Clone() const
{
    // A deep copy that belongs to no document or parent, so the caller must insert it or free it.
    return handle(m_node ? xmlCopyNode(m_node, 1) : nullptr);
}

void TXmlNode::Unlink()
{
    // From here on the caller owns the node and must insert or free it. It still shares the names
    // of its old document, so this has to happen before that document goes.
    if (m_node)
        unlink(m_node);
}

void TXmlNode::Free()
{
    if (!m_node)
        return;
    xmlUnlinkNode(m_node);
    // Only this handle is emptied. Copies of it, and handles to anything below the node, must not
    // be used any more.
    xmlFreeNode(std::exchange(m_node, nullptr));
}

TXmlNode TXmlNode::AppendChild(TXmlNode node)
{
    // The library joins an added text node with a text node at the end of the children and frees
    // the added one. The returned handle is then that of the joined node, and the one passed in is
    // invalid.
    return handle(xmlAddChild(m_node, movable(node.m_node, m_node)));
}

TXmlNode TXmlNode::InsertNextSibling(TXmlNode node)
{
    return handle(xmlAddNextSibling(m_node, movable(node.m_node, m_node)));
}

TXmlNode TXmlNode::InsertPrevSibling(TXmlNode node)
{
    return handle(xmlAddPrevSibling(m_node, movable(node.m_node, m_node)));
}

TXmlNode TXmlNode::AppendSibling(TXmlNode node)
{
    return handle(xmlAddSibling(m_node, movable(node.m_node, m_node)));
}

TXmlNode TXmlNode::GetChildren() const
{
    // The child of an entity reference is the entity's declaration, not a part of this tree, and a
    // walk that went into it would leave the tree.
    return handle(m_node && m_node->type != XML_ENTITY_REF_NODE ? m_node->children : nullptr);
}

TXmlNode TXmlNode::GetLast() const
{
    return handle(m_node && m_node->type != XML_ENTITY_REF_NODE ? m_node->last : nullptr);
}

TXmlNode TXmlNode::GetParent() const
{
    const xmlNodePtr parent = m_node ? m_node->parent : nullptr;
    // The parent of the root is the document itself, which is no element, so a climb ends there
    // with an empty handle.
    return handle(parent && parent->type == XML_ELEMENT_NODE ? parent : nullptr);
}

TXmlNode TXmlNode::GetNext() const
{
    return handle(m_node ? m_node->next : nullptr);
}

TXmlNode TXmlNode::GetPrevious() const
{
    return handle(m_node ? m_node->prev : nullptr);
}

TXmlElements TXmlNode::Elements(QAnyStringView name) const
{
    return {GetChildren(), name.toString().toUtf8()};
}

TXmlNode TXmlNode::FirstElement(QAnyStringView name) const
{
    for (TXmlNode child = GetChildren(); child; child = child.GetNext())
        if (child.GetElementType() == Element && (name.isEmpty() || child.IsElement(name)))
            return child;
    return TXmlNode();
}

TXmlElements::Iterator::Iterator(TXmlNode node, const QByteArray *name) : m_node(node), m_name(name)
{
    while (m_node && (m_node.GetElementType() != TXmlNode::Element || !(name->isEmpty() || m_node.IsElement(*name))))
        m_node = m_node.GetNext();
    // The successor is fetched now, so a loop may unlink or free the current node and still go on.
    // The name is only pointed to and must outlive the iterator.
    m_next = m_node.GetNext();
}

TXmlNode::Type TXmlNode::GetElementType() const
{
    return m_node ? Type(m_node->type) : None;
}

bool TXmlNode::IsElement(QAnyStringView name) const
{
    return m_node && m_node->type == XML_ELEMENT_NODE && same(m_node->name, name);
}

QString TXmlNode::GetName() const
{
    return m_node ? text(m_node->name) : QString();
}

QString TXmlNode::GetPrefix() const
{
    // Attributes can come as nodes from an XPath like "@p:x", and the library keeps their name
    // space at the same place as an element's. Other kinds of nodes have no use for that field.
    return m_node && (m_node->type == XML_ELEMENT_NODE || m_node->type == XML_ATTRIBUTE_NODE) ? prefix(m_node->ns) : QString();
}

void TXmlNode::SetName(QAnyStringView name)
{
    if (m_node)
        xmlNodeSetName(m_node, Name(name));
}

QString TXmlNode::GetContent() const
{
    if (!m_node)
        return {};
    xmlChar *content = xmlNodeGetContent(m_node);
    return QString::fromUtf8(taken(content, xmlStrlen(content)));
}

void TXmlNode::SetText(QAnyStringView text)
{
    if (!m_node)
        return;
    QByteArray utf8 = clean(text);
    if (m_node->type != XML_ELEMENT_NODE)
        return xmlNodeSetContent(m_node, chars(utf8));
    if (same(m_node->name, "style")) // HTML has no way to write "</style>" in a style sheet, which may be anybody's. In CSS this is the same
        utf8.replace("</", "<\\/");
    // Given the text directly, xmlNodeSetContent would resolve references in an element, so "&lt;"
    // would turn into "<". Emptying first and then adding keeps each character as it is.
    xmlNodeSetContent(m_node, nullptr);
    xmlNodeAddContentLen(m_node, chars(utf8), int(utf8.size()));
}

void TXmlNode::SetContent(QAnyStringView text)
{
    // The library would drop what follows an ampersand that begins no reference.
    static const QRegularExpression reference(QStringLiteral("&amp;((?:lt|gt|amp|quot|apos|#\\d+|#x[\\da-fA-F]+);)"));
    // First each ampersand is escaped, then those that begin a reference are restored: "a & b &lt;
    // c" becomes "a &amp; b &lt; c", which an element holds as "a & b < c". An unknown name like
    // "&nbsp;" stays literal text.
    const QString escaped = text.toString().replace(u'&', QLatin1StringView("&amp;")).replace(reference, QStringLiteral("&\\1"));
    if (m_node)
        xmlNodeSetContent(m_node, chars(clean(escaped)));
}

QByteArray TXmlNode::getCDataBlock() const
{
    for (TXmlNode child = GetChildren(); child; child = child.GetNext())
        if (child.GetElementType() == CData)
            return reinterpret_cast<const char *>(child.m_node->content);
    return {};
}

void TXmlNode::setCDataBlock(const QByteArray &text)
{
    for (TXmlNode child = GetChildren(), next; child; child = next) {
        // Fetched before the child may be freed. All CDATA children go and a single new one comes
        // last, while children of other kinds stay.
        next = child.GetNext();
        if (child.GetElementType() == CData)
            child.Free();
    }
    const QByteArray utf8 = clean(text);
    AppendChild(handle(xmlNewCDataBlock(nullptr, chars(utf8), int(utf8.size()))));
}

TXmlAttribute TXmlNode::GetAttributes() const
{
    return TXmlAttribute(m_node && m_node->type == XML_ELEMENT_NODE ? m_node->properties : nullptr);
}

TXmlAttribute TXmlNode::GetAttribute(QAnyStringView name) const
{
    TXmlAttribute attribute = GetAttributes();
    // Only the local name counts, so "href" also finds "xlink:href", and with several such
    // attributes the first one wins.
    while (attribute && !same(attribute.m_attribute->name, name))
        attribute = attribute.GetNext();
    return attribute;
}

QString TXmlNode::GetAttrValue(QAnyStringView name) const
{
    return GetAttribute(name).GetValue();
}

void TXmlNode::SetAttrValue(QAnyStringView name, QAnyStringView value)
{
    CreateAttribute(name, value);
}

TXmlAttribute TXmlNode::CreateAttribute(QAnyStringView name, QAnyStringView value)
{
    // An attribute of that name is overwritten, so no second one arises. A bad name throws before
    // anything is changed.
    return TXmlAttribute(m_node ? xmlSetProp(m_node, Name(name), chars(clean(value))) : nullptr);
}

void TXmlNode::FreeAttribute(TXmlAttribute attribute)
{
    if (attribute)
        xmlRemoveProp(attribute.m_attribute);
}

TXmlXPathObject TXmlNode::EvalExpression(QAnyStringView expression, QAnyStringView nameSpaces, unsigned mostSteps) const
{
    if (!m_node)
        return {};
    startUp();
    const std::unique_ptr<xmlXPathContext, decltype(&xmlXPathFreeContext)> context(xmlXPathNewContext(m_node->doc), xmlXPathFreeContext);
    context->node = m_node;
    context->opLimit = mostSteps;
    const QString pairs = nameSpaces.toString();
    // Takes pairs like "a=urn:x,b=urn:y" and skips those that lack a prefix or an address. The
    // first "=" divides, so an address may contain further ones, but no comma.
    for (const auto pair : QStringTokenizer(pairs, u',', Qt::SkipEmptyParts)) {
        const qsizetype equals = pair.indexOf(u'=');
        if (equals > 0 && equals + 1 < pair.size())
            xmlXPathRegisterNs(context.get(), Utf8(pair.first(equals)), Utf8(pair.sliced(equals + 1)));
    }
    const std::unique_ptr<xmlXPathObject, decltype(&xmlXPathFreeObject)> result(
        xmlXPathEvalExpression(Utf8(expression), context.get()), xmlXPathFreeObject);
    // A faulty expression, or one that exceeds mostSteps, yields no result and so an empty object.
    // Nodes still belong to the document after the result is freed, while a string is copied.
    switch (result ? result->type : XPATH_UNDEFINED) {
    case XPATH_NODESET: {
        TXmlNodeSet nodes;
        for (int i = 0, count = xmlXPathNodeSetGetLength(result->nodesetval); i < count; ++i)
            if (const xmlNodePtr node = result->nodesetval->nodeTab[i]; node->type != XML_NAMESPACE_DECL) // those go with the result
                nodes.append(handle(node));
        return TXmlXPathObject(nodes);
    }
    case XPATH_BOOLEAN:
        return TXmlXPathObject(bool(result->boolval));
    case XPATH_NUMBER:
        return TXmlXPathObject(result->floatval);
    case XPATH_STRING:
        return TXmlXPathObject(text(result->stringval));
    default:
        return {};
    }
}

TXmlNode TXmlNode::EvalSingleNode(QAnyStringView expression, QAnyStringView nameSpaces) const
{
    const TXmlXPathObject result = EvalExpression(expression, nameSpaces);
    return result && !result.GetAsNodeSet().isEmpty() ? result.GetAsNodeSet().first() : TXmlNode();
}

int TXmlXPathObject::GetAsInteger() const
{
    constexpr double most = std::numeric_limits<int>::max();
    const double number = GetAsDouble();
    // Converting a double beyond the range of int is undefined in C++, hence the clamp: 3e9 gives
    // 2147483647. NaN, as from text that is no number, would pass through the clamp and is caught
    // before.
    return std::isnan(number) ? 0 : int(std::clamp(number, -most, most));
}

TXmlDocument::TXmlDocument(_xmlDoc *document) : m_document(document, xmlFreeDoc) {}

TXmlDocument TXmlDocument::Create()
{
    startUp();
    return TXmlDocument(xmlNewDoc(nullptr));
}

TXmlDocument TXmlDocument::CreateFromFile(const QString &fileName, Includes includes)
{
    return TXmlDocument(parse(readFile(fileName, QStringLiteral("can't create file parser context")), fileName, includes));
}

TXmlDocument TXmlDocument::CreateFromDoc(const QByteArray &text)
{
    return TXmlDocument(parse(text, {}, NoIncludes));
}

TXmlNode TXmlDocument::GetRootNode() const
{
    return handle(m_document ? xmlDocGetRootElement(m_document.get()) : nullptr);
}

void TXmlDocument::SetRootNode(TXmlNode node)
{
    // A document starts with the same fields as a node, which lets movable read its doc. The call
    // returns the former root, which is freed here. If the node is that root already, movable has
    // unlinked it before, so it is not returned and not freed.
    xmlFreeNode(xmlDocSetRootElement(m_document.get(), movable(node.m_node, reinterpret_cast<xmlNodePtr>(m_document.get()))));
}

QByteArray TXmlDocument::SaveToDoc(int compression) const
{
    QByteArray bytes;
    const auto append = [](void *target, const char *data, int size) {
        static_cast<QByteArray *>(target)->append(data, size);
        // Anything less than size would tell the library that not all was written.
        return size;
    };
    // Written without an encoder, since the tree is in UTF-8 already, and without a copy of the whole text.
    xmlSaveFileTo(xmlOutputBufferCreateIO(append, nullptr, &bytes, nullptr), m_document.get(), "UTF-8");
    return packed(bytes, compression);
}

QByteArray TXmlDocument::Dump(bool indented) const
{
    xmlChar *memory = nullptr;
    int size = 0;
    // Unlike SaveToDoc, keeps the encoding that the document declares, so the bytes needn't be
    // UTF-8. Indentation depends on there being no blank text between elements, which is why it
    // suits documents that parse has read without blanks.
    const xmlChar *encoding = m_document ? m_document->encoding : nullptr;
    xmlDocDumpFormatMemoryEnc(m_document.get(), &memory, &size, encoding ? reinterpret_cast<const char *>(encoding) : "UTF-8", indented);
    return taken(memory, size);
}

void TXmlDocument::SaveToFile(const QString &fileName, int compression) const
{
    platform::writeFile(fileName, SaveToDoc(compression));
}

THtmlDocument THtmlDocument::CreateFromFile(const QString &fileName, const QByteArray &encoding)
{
    return CreateFromMemory(readFile(fileName, QStringLiteral("error on create parser context file %1").arg(fileName)), encoding);
}

THtmlDocument THtmlDocument::CreateFromMemory(QByteArrayView text, const QByteArray &encoding, int options)
{
    startUp();
    const std::unique_ptr<htmlParserCtxt, decltype(&htmlFreeParserCtxt)> context(htmlNewParserCtxt(), htmlFreeParserCtxt);
    if (!context || text.size() > INT_MAX)
        throw Exception(QStringLiteral("error on create parser context"));
    // The default handler drops white space that the parser thinks ignorable; this way it stays in
    // the tree as text.
    context->sax->ignorableWhitespace = context->sax->characters;
    context->sax->startElement = beginHtmlElement;
    context->sax->endElement = endHtmlElement;
    context->options |= XML_PARSE_HUGE; // the depth has its own limit here
    // Without a given encoding the parser goes by what the document says. Negative options count
    // as none, and the network stays closed whatever the caller passes.
    return THtmlDocument(htmlCtxtReadMemory(context.get(), text.data(), int(text.size()), nullptr,
                                            encoding.isEmpty() ? nullptr : encoding.constData(), qMax(options, 0) | HTML_PARSE_NONET));
}

QByteArray THtmlDocument::dump(const char *encoder) const
{
    // The encoder "HTML" turns characters beyond ASCII into references, such as "é" into
    // "&eacute;", so the files that SaveToFile writes are plain ASCII. Without an encoder the
    // bytes are the tree's own UTF-8.
    xmlOutputBufferPtr buffer = xmlAllocOutputBuffer(encoder ? xmlFindCharEncodingHandler(encoder) : nullptr);
    // This sets the declaration in the tree itself, so saving can change the document although the
    // method is const.
    htmlSetMetaEncoding(m_document.get(), reinterpret_cast<const xmlChar *>("UTF-8"));
    htmlDocContentDumpFormatOutput(buffer, m_document.get(), nullptr, 0);
    // With an encoder, the converted text is complete in conv only after the flush. It must be
    // copied before the buffer is closed, which frees it.
    xmlOutputBufferFlush(buffer);
    const xmlBufPtr content = buffer->conv ? buffer->conv : buffer->buffer;
    const QByteArray html(reinterpret_cast<char *>(xmlBufContent(content)), xmlBufUse(content));
    xmlOutputBufferClose(buffer);
    return html;
}

QByteArray THtmlDocument::SaveToDoc() const
{
    return dump(nullptr);
}

void THtmlDocument::SaveToFile(const QString &fileName) const
{
    platform::writeFile(fileName, dump("HTML"));
}

TXsltStylesheet::TXsltStylesheet(_xsltStylesheet *stylesheet) : m_stylesheet(stylesheet, xsltFreeStylesheet)
{
    if (!stylesheet)
        throw Exception(tr("The document is no XSLT stylesheet"));
}

TXsltStylesheet TXsltStylesheet::CreateFromFile(const QString &fileName)
{
    const TXmlDocument document = TXmlDocument::CreateFromFile(fileName);
    // Lets the stylesheet import and include other local files while it is compiled. It comes
    // after the document is read, since reading may open and close the permission itself.
    // CreateFromDoc alone gives no such permission.
    const AllowLocalFiles allow;
    return CreateFromDoc(document);
}

TXsltStylesheet TXsltStylesheet::CreateFromDoc(const TXmlDocument &document)
{
    // The stylesheet changes and keeps its document, which may have other users.
    xmlDocPtr copy = xmlCopyDoc(document.m_document.get(), 1);
    xsltStylesheetPtr stylesheet = xsltParseStylesheetDoc(copy);
    // On success the stylesheet owns the copy and frees it later; on failure it is still ours.
    if (!stylesheet)
        xmlFreeDoc(copy);
    return TXsltStylesheet(stylesheet);
}

TXmlDocument TXsltStylesheet::ApplyStylesheet(const TXmlDocument &document, const QStringList &parameters) const
{
    // Holds the bytes to which the pointers below refer, so it must last until the transformation
    // is done. Names and values alternate, and the library evaluates each value as XPath, so a
    // plain string needs quotes of its own.
    QByteArrayList texts;
    for (const QString &parameter : parameters)
        texts << parameter.toUtf8();
    QList<const char *> pointers;
    for (const QByteArray &text : texts)
        pointers << text.constData();
    pointers.resize(pointers.size() / 2 * 2 + 1);
    xmlDocPtr result = xsltApplyStylesheet(m_stylesheet.get(), document.m_document.get(), pointers.data());
    if (!result)
        throw Exception(tr("The stylesheet cannot be applied"));
    return TXmlDocument(result);
}

QByteArray TXsltStylesheet::SaveToDoc(const TXmlDocument &result) const
{
    xmlChar *memory = nullptr;
    int size = 0;
    // Writes as the stylesheet's xsl:output demands, which can be XML, HTML or plain text, so a
    // result should be saved here and not by TXmlDocument::SaveToDoc. An empty result is no error
    // and gives no bytes.
    if (xsltSaveResultToString(&memory, &size, result.m_document.get(), m_stylesheet.get()) < 0)
        throw Exception(tr("The result of the stylesheet cannot be written"));
    return taken(memory, size);
}

void TXsltStylesheet::SaveToFile(const TXmlDocument &result, const QString &fileName, int compression) const
{
    platform::writeFile(fileName, packed(SaveToDoc(result), compression));
}

} // namespace zqxml
