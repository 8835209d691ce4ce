#pragma once
// Maps from a key to one value of any type.
#include "zqDataStore/KeyedItems.h"
#include <QCollator>

namespace zqDataStore {

template<class Key, class Less = std::less<Key>>
class ValueMap : public KeyedItems<Key, QVariant, Less>, public TypedValues<ValueMap<Key, Less>>
{
public:
    using KeyedItems<Key, QVariant, Less>::KeyedItems;
    QVariant GetValue() const { return this->current(); } // invalid until something is set
    void SetValue(const QVariant &value) { this->current() = value; }
    bool IsNull() const { return !this->current().isValid(); }
};

struct IntOrder
{
    bool descending = false;
    bool operator()(int a, int b) const { return descending ? b < a : a < b; }
};

class TI32Map : public ValueMap<int, IntOrder>
{
public:
    bool Add(int key)
    {
        m_largest = std::max(m_largest, key);
        return ValueMap::Add(key);
    }
    int Add() // the key after the largest that was ever added
    {
        Add(m_largest + 1);
        return m_largest;
    }
    void Clear()
    {
        ValueMap::Clear();
        m_largest = 0;
    }
    void Reverse() // descending keys; only while the map is empty
    {
        if (m_items.empty())
            m_items = Items(IntOrder{true});
    }

private:
    int m_largest = 0;
};

// Sorts by code units, or as the user's language sorts, where letter case may make no difference.
class TextOrder
{
public:
    TextOrder() = default;
    explicit TextOrder(Qt::CaseSensitivity);
    bool operator()(const QString &a, const QString &b) const;

private:
    std::optional<QCollator> m_collator;
};

class TWideMap : public ValueMap<QString, TextOrder>
{
public:
    TWideMap() = default;
    explicit TWideMap(Qt::CaseSensitivity sensitivity) : ValueMap(TextOrder(sensitivity)) {}
};
using TAnsiMap = TWideMap;

// Keys of several numbers: by the first, then the second…; negative ones come last.
struct IdsOrder
{
    bool operator()(const QList<int> &a, const QList<int> &b) const;
};
using TIdsMap = ValueMap<QList<int>, IdsOrder>;
using TPtrMap = ValueMap<const void *>;

} // namespace zqDataStore
