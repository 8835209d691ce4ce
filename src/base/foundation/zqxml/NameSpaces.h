#pragma once
// The name spaces of elements.
#include "zqxml/Xml.h"

struct _xmlNs;

namespace zqxml {

// A declaration: a handle like a node's, and empty like it when there is none.
class TXmlNameSpace
{
public:
    explicit TXmlNameSpace(_xmlNs *space = nullptr) : m_space(space) {}
    explicit operator bool() const { return m_space; }

    QString GetHRef() const;
    QString GetPrefix() const;
    void SetPrefix(const QString &prefix); // for all that stands in it
    TXmlNameSpace GetNext() const;         // of the same element

private:
    _xmlNs *m_space;
};

TXmlNameSpace GetNameSpace(TXmlNode element);    // in which it stands
TXmlNameSpace GetNameSpaceDef(TXmlNode element); // the first one that it declares

} // namespace zqxml
