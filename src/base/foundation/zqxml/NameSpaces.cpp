/*
 * Reads and changes the name space records that libxml2 keeps at its elements. elementOf turns a
 * node's handle back into the library's pointer and gives null for anything but an element, so the
 * lookups then return an empty handle.
 */
#include "zqxml/NameSpaces.h"
#include <bit>
#include <libxml/tree.h>

namespace zqxml {

static const xmlNode *elementOf(TXmlNode node)
{
    return node.GetElementType() == TXmlNode::Element ? std::bit_cast<xmlNode *>(node) : nullptr; // a handle is nothing but that
}

QString TXmlNameSpace::GetHRef() const
{
    return m_space ? QString::fromUtf8(reinterpret_cast<const char *>(m_space->href)) : QString();
}

QString TXmlNameSpace::GetPrefix() const
{
    return m_space ? QString::fromUtf8(reinterpret_cast<const char *>(m_space->prefix)) : QString();
}

void TXmlNameSpace::SetPrefix(const QString &prefix)
{
    // An empty prefix is stored as null, which makes this the default name space: xmlns:p="u"
    // becomes xmlns="u".
    if (m_space)
        xmlFree(const_cast<xmlChar *>(std::exchange(m_space->prefix, prefix.isEmpty() ? nullptr : xmlCharStrdup(qUtf8Printable(prefix)))));
}

TXmlNameSpace TXmlNameSpace::GetNext() const
{
    return TXmlNameSpace(m_space ? m_space->next : nullptr);
}

TXmlNameSpace GetNameSpace(TXmlNode element)
{
    return TXmlNameSpace(elementOf(element) ? elementOf(element)->ns : nullptr);
}

TXmlNameSpace GetNameSpaceDef(TXmlNode element)
{
    return TXmlNameSpace(elementOf(element) ? elementOf(element)->nsDef : nullptr);
}

} // namespace zqxml
