/*
 * Stores named, typed values as object elements below one XML element: ref_id holds the name,
 * value the text and t a letter for the type. Writing goes through Stored(), which picks letter
 * and text from the variant's type; reading turns them back into a variant. The element belongs to
 * somebody else's document, kept by m_owner, or to a small document made in the constructor.
 */
#include "jxFactory/jxNamedValues.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "zqUtils/ValueFormat.h"
#include <QDateTime>

using zqxml::TXmlDocument;
using zqxml::TXmlNode;

namespace jxFactory {
namespace {

// Writes text and letter together; a new text under an old letter would be read as the wrong type.
void store(TXmlNode object, const QVariant &value)
{
    const StoredValue stored = Stored(value);
    object.SetAttrValue("value", stored.text);
    // The view gets its length of 1 explicitly because a single char has no terminator.
    object.SetAttrValue("t", QLatin1StringView(&stored.type, 1));
}

// Text that can't be read as a moment gives day 0 of FromDays() instead of an invalid date.
QDateTime date(const QString &text)
{
    const QDateTime moment = zqUtils::ReadMoment(text);
    return moment.isValid() ? moment : zqUtils::FromDays(0);
}

// True for any number but 0, so for "-1" as Stored() writes it and for "1", and for "true" in any
// case. Other text converts to 0 and is false.
bool boolean(const QString &text)
{
    return text.toDouble() != 0 || !text.compare(QLatin1StringView("true"), Qt::CaseInsensitive);
}

QVariant value(TXmlNode object)
{
    const QString text = object.GetAttrValue("value"), type = object.GetAttrValue("t");
    // A missing letter, or a type of more than one character, counts as text. Numbers that can't
    // be read become 0.
    switch (type.size() == 1 ? type[0].toLatin1() : 'c') {
    case 'n':
        return text.toLongLong();
    case 'f':
        return text.toDouble();
    case 'd':
        return date(text);
    case 'b':
        return boolean(text);
    default:
        return text;
    }
}

bool isObject(TXmlNode node)
{
    return node.GetName().compare(QLatin1StringView("object"), Qt::CaseInsensitive) == 0;
}

} // namespace

// The letters must match the cases in value(), which reads them back. Types not listed, an empty
// variant among them, are kept as their text.
StoredValue Stored(const QVariant &value)
{
    switch (value.typeId()) {
    case QMetaType::Char:
    case QMetaType::SChar:
    case QMetaType::UChar:
    case QMetaType::Short:
    case QMetaType::UShort:
    case QMetaType::Int:
    case QMetaType::UInt:
    case QMetaType::Long:
    case QMetaType::ULong:
    case QMetaType::LongLong:
        return {'n', QString::number(value.toLongLong())};
    case QMetaType::ULongLong:
        return {'n', QString::number(value.toULongLong())};
    case QMetaType::Float:
    case QMetaType::Double:
        // With 15 significant digits 0.1 is stored as 0.1, without the rounding digits that 17
        // would show.
        return {'f', QString::number(value.toDouble(), 'g', 15)};
    case QMetaType::QDate:
    case QMetaType::QDateTime: {
        const QDateTime moment = value.toDateTime();
        const QString text = moment.toString(QStringLiteral("yyyy-MM-dd HH:mm:ss"));
        // A moment at midnight is stored as it is, such as "2024-05-01 00:00:00"; any other time
        // gets a blank at the end: "2024-05-01 13:30:00 ".
        return {'d', moment.time() == QTime(0, 0) ? text : text + u' '};
    }
    case QMetaType::Bool:
        return {'b', value.toBool() ? QStringLiteral("-1") : QStringLiteral("0")};
    default:
        return {'c', value.toString()};
    }
}

TnamedValues::TnamedValues(TXmlNode element, const Ref<IInterface> &owner) : m_owner(owner), m_element(element)
{
    if (m_element)
        return;
    // The document is a member, so it lives as long as the element in it is used.
    m_document = TXmlDocument::Create();
    m_document.SetRootNode(TXmlNode::Create("data"));
    m_element = m_document.GetRootNode();
}

int TnamedValues::GetCount() const
{
    int count = 0;
    for (const TXmlNode node : m_element.Elements())
        count += isObject(node);
    return count;
}

// Counts only object elements, since the index goes down only when isObject() holds: for 1 the
// first object lowers it to 0 and the second is returned. A row's nested rows element thus never
// shifts the numbering.
TXmlNode TnamedValues::at(int index) const
{
    for (const TXmlNode node : m_element.Elements())
        if (isObject(node) && index-- == 0)
            return node;
    return TXmlNode();
}

// Names are compared exactly; of repeated ones the first is found.
TXmlNode TnamedValues::find(const QString &name) const
{
    for (const TXmlNode node : m_element.Elements("object"))
        if (node.GetAttrValue("ref_id") == name)
            return node;
    return TXmlNode();
}

QString TnamedValues::GetName(int index) const
{
    return at(index).GetAttrValue("ref_id");
}

QVariant TnamedValues::GetItem(int index) const
{
    if (const TXmlNode object = at(index))
        return value(object);
    throw Exception(tr("InamedValues: value index [%1] is out of bounds").arg(index));
}

void TnamedValues::SetItem(int index, const QVariant &value)
{
    const TXmlNode object = at(index);
    if (!object)
        throw Exception(tr("InamedValues: value index [%1] is out of bounds").arg(index));
    store(object, value);
}

QVariant TnamedValues::GetValue(const QString &name) const
{
    const TXmlNode object = find(name);
    // A missing name gives a null pointer variant, which callers can tell from a value stored as
    // empty text.
    return object ? value(object) : QVariant::fromValue(nullptr);
}

// Overwrites the value in place when the name exists, which keeps its index; a new name goes to
// the end.
void TnamedValues::SetValue(const QString &name, const QVariant &value)
{
    TXmlNode object = find(name);
    if (!object) {
        object = m_element.AppendElement("object");
        object.SetAttrValue("ref_id", name);
    }
    store(object, value);
}

// Adds the source's values to those here and replaces the ones of the same name; other names stay.
// False means that the source offers no XML. Only object elements are taken, so the rows below a
// row aren't copied.
bool TnamedValues::CopyFrom(const Ref<IInterface> &source)
{
    const auto xml = query<IXmlObject>(source);
    const TXmlNode element = xml ? xml->GetNode() : TXmlNode();
    if (!element)
        return false;
    // Copying onto itself has to stop here: the loop would free the elements that it is reading.
    if (element == m_element)
        return true;
    for (const TXmlNode object : element.Elements("object")) {
        find(object.GetAttrValue("ref_id")).Free();
        // A clone keeps text and type letter as they are and leaves the source whole. It goes to
        // the end, so a replaced value changes its index.
        m_element.AppendChild(object.Clone());
    }
    return true;
}

} // namespace jxFactory
