/*
 * Compares lists number by number after swapping bytes: 256 becomes 0x00010000, below 1's
 * 0x01000000.
 */
#include "JXClasses/DataStoreUnit.h"
#include <QtEndian>

namespace JXClasses {

bool BytesOrder::operator()(const QList<int> &a, const QList<int> &b) const
{
    const auto bytes = [](int id) { return qbswap(quint32(id)); };
    return std::ranges::lexicographical_compare(a, b, {}, bytes, bytes);
}

} // namespace JXClasses
