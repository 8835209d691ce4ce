#pragma once
#include "jxFactory/Data.h"

namespace jxFactory {

struct StoredValue
{
    char type; // n f d b c
    QString text;
};
StoredValue Stored(const QVariant &value);

class TnamedValues : public Object<InamedValues, IXmlObject>
{
public:
    // The values of an element of the owner's document, or of one of its own.
    explicit TnamedValues(zqxml::TXmlNode element = zqxml::TXmlNode(), const Ref<IInterface> &owner = {});

    int GetCount() const override;
    QString GetName(int index) const override;
    QVariant GetItem(int index) const override;
    void SetItem(int index, const QVariant &value) override;
    QVariant GetValue(const QString &name) const override;
    void SetValue(const QString &name, const QVariant &value) override;
    bool CopyFrom(const Ref<IInterface> &source) override;
    zqxml::TXmlNode GetNode() override { return m_element; }

protected:
    zqxml::TXmlNode find(const QString &name) const;
    zqxml::TXmlNode at(int index) const;

    Ref<IInterface> m_owner; // keeps the element's document
    zqxml::TXmlDocument m_document;
    zqxml::TXmlNode m_element;
};

} // namespace jxFactory
