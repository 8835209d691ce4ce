#pragma once
// Tables in memory: rows found by a key, each with values of any type in numbered columns.
#include "zqDataStore/uMaps.h"

namespace zqDataStore {

template<class Key, class Less = std::less<Key>>
class RowTable : public KeyedItems<Key, std::map<int, QVariant>, Less>, public TypedValues<RowTable<Key, Less>, int>
{
public:
    using KeyedItems<Key, std::map<int, QVariant>, Less>::KeyedItems;

    QVariant GetValue(int column) const // of the row under the cursor; invalid when the column holds nothing
    {
        const auto &row = this->current();
        const auto value = row.find(column);
        return value == row.end() ? QVariant() : value->second;
    }
    void SetValue(int column, const QVariant &value) { this->current()[column] = value; }
    bool IsNull(int column) const { return !this->current().contains(column); }
    void ClearItem(int column) { this->current().erase(column); }
    void ClearItems() { this->current().clear(); }
    const std::map<int, QVariant> &GetItems() const { return this->current(); }
    void SetItems(const std::map<int, QVariant> &row) { this->current() = row; }
};

class TIntMultiMap : public RowTable<int>
{
public:
    bool Add(int id)
    {
        m_nextId = std::max(m_nextId, id + 1);
        return RowTable::Add(id);
    }
    int Add() // a row under the next free id
    {
        Add(m_nextId);
        return GetId();
    }

private:
    int m_nextId = 0;
};

class TWideMultiMap : public RowTable<QString, TextOrder>
{
public:
    TWideMultiMap() = default;
    explicit TWideMultiMap(Qt::CaseSensitivity sensitivity) : RowTable(TextOrder(sensitivity)) {}
};
using TMultiMap = RowTable<QList<int>, IdsOrder>;

} // namespace zqDataStore
