#pragma once
// Rows found by a key of several numbers, with numbered items of any type and with detail rows of the same kind. Threads that
// share one hold a mutex of their own around each sequence of calls.
//
//     map.Add({engine, keyword});
//     map.SetWide(1, phrase);
//     map.Details().Append();
//     map.Details().SetI32(1, position);
#include "zqDataStore/KeyedItems.h"

namespace JXClasses {

using Items = std::map<int, QVariant>;

// The items of the row under the cursor.
template<class Self, class Key, class Row, class Less = std::less<Key>>
class TypedRows : public zqDataStore::KeyedItems<Key, Row, Less>, public zqDataStore::TypedValues<Self, int>
{
public:
    QVariant GetValue(int item) const { return GetIsEmpty(item) ? QVariant() : items().at(item); }
    void SetValue(int item, const QVariant &value) { items()[item] = value; }
    bool GetIsEmpty(int item) const { return !items().contains(item); }
    void ClearItem(int item) { items().erase(item); }
    void ClearItems() { this->current() = {}; }

private:
    Items &items() const { return this->current(); }
};

class TDetailMap : public TypedRows<TDetailMap, int, Items>
{
public:
    void Append() { Add(m_items.empty() ? 1 : m_items.rbegin()->first + 1); }
};

struct RowWithDetails : Items
{
    TDetailMap details;
};

// (2) comes before (2, 0), that before (16), and (-1) last.
struct UnsignedOrder
{
    bool operator()(const QList<int> &a, const QList<int> &b) const { return std::ranges::lexicographical_compare(a, b, std::less<uint>()); }
};

template<class Key, class Less = std::less<Key>>
class DetailedMap : public TypedRows<DetailedMap<Key, Less>, Key, RowWithDetails, Less>
{
public:
    TDetailMap &Details() { return this->current().details; } // of the row under the cursor
};

using TMap = DetailedMap<QList<int>, UnsignedOrder>;

} // namespace JXClasses
