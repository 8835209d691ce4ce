/*
 * Raises the shared errors of the maps and decides how their text and id-list keys are sorted.
 */
#include "zqDataStore/uMaps.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"

namespace zqDataStore {

void throwInvalidIterator()
{
    throw Exception(tr("Invalid Iterator."));
}

void throwIncompatibleType()
{
    throw Exception(tr("Incompatible type"));
}

TextOrder::TextOrder(Qt::CaseSensitivity sensitivity) : m_collator(QCollator())
{
    m_collator->setCaseSensitivity(sensitivity);
}

bool TextOrder::operator()(const QString &a, const QString &b) const
{
    if (!m_collator)
        return a < b;
    // Languages take some different texts for equal; as keys they stay apart.
    const int order = m_collator->compare(a, b);
    // The tie-break keeps the collator's case rule, so without case sensitivity "A" and "a" remain
    // one key.
    return order ? order < 0 : a.compare(b, m_collator->caseSensitivity()) < 0;
}

bool IdsOrder::operator()(const QList<int> &a, const QList<int> &b) const
{
    // As unsigned, -1 becomes 4294967295 and sorts behind 5. A list that begins a longer one comes
    // before it.
    return std::ranges::lexicographical_compare(a, b, {}, [](int id) { return quint32(id); }, [](int id) { return quint32(id); });
}

} // namespace zqDataStore
