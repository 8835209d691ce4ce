#pragma once
// Sets, maps and tables of numbers with the cursor of zqDataStore/KeyedItems.h. Here Add() leaves the cursor where it is.
#include "zqDataStore/KeyedItems.h"

namespace JXClasses {

template<class Key, class Value, class Less = std::less<Key>>
class KeyedValues : public zqDataStore::KeyedItems<Key, Value, Less>
{
public:
    void Add(const Key &key, const Value &value = {}) { this->m_items.try_emplace(key, value); } // keeps what is there
    bool AddAndLocate(const Key &key, const Value &value = {})
    {
        Add(key, value);
        return this->Locate(key);
    }
    const Value &GetValue() const { return this->current(); }
    void SetValue(const Value &value) { this->current() = value; }
    bool Next() // here an error, too, when the cursor stands nowhere
    {
        if (!this->m_rewound)
            this->CheckIterator();
        return zqDataStore::KeyedItems<Key, Value, Less>::Next();
    }
};

// Keys of several numbers, ordered as the bytes of little-endian numbers: (256) comes before (1).
struct BytesOrder
{
    bool operator()(const QList<int> &a, const QList<int> &b) const;
};

using TIntSet = KeyedValues<int, std::monostate>;
using TInt64Set = KeyedValues<qint64, std::monostate>;
using TStrSet = KeyedValues<QByteArray, std::monostate>;
using TWStrSet = KeyedValues<QString, std::monostate>;
using TMultiSet = KeyedValues<QList<int>, std::monostate, BytesOrder>;
using TIntIntMap = KeyedValues<int, int>;
using TIntInt64Map = KeyedValues<int, qint64>;
using TInt64IntMap = KeyedValues<qint64, int>;
using TIntStrMap = KeyedValues<int, QByteArray>;
using TIntWStrMap = KeyedValues<int, QString>;
using TStrStrMap = KeyedValues<QByteArray, QByteArray>;
using TStrIntMap = KeyedValues<QByteArray, int>;
using TWStrIntMap = KeyedValues<QString, int>;

using Columns = std::map<int, int>;

struct DetailedRow
{
    Columns values;
    std::vector<Columns> details;
};

// Rows of numbered columns; each row has any number of detail rows with columns of their own, in the order they were added.
// A second cursor walks the details of the current row. Columns never set read 0.
template<class Key, class Less = std::less<Key>>
class DetailedTable : public KeyedValues<Key, DetailedRow, Less>
{
public:
    int GetValue(int column) const { return valueOf(this->current().values, column); }
    bool GetEmptyValue(int column) const { return !this->current().values.contains(column); }
    void SetValue(int column, int value) { this->current().values[column] = value; }
    void ClearValue(int column) { this->current().values.erase(column); }
    void ClearAllValues() { this->current().values.clear(); }

    void AddDetailAndLocate()
    {
        auto &details = this->current().details;
        details.emplace_back();
        moveToDetail(details.size() - 1);
    }
    bool DetailFirst() { return moveToDetail(0); }
    bool DetailNext()
    {
        detail();
        return moveToDetail(m_detail + 1);
    }
    int GetDetailValue(int column) const { return valueOf(detail(), column); }
    void SetDetailValue(int column, int value) { detail()[column] = value; }
    bool GetDetailEmptyValue(int column) const { return !detail().contains(column); }
    void ClearCurDetailValue(int column) { detail().erase(column); }
    void ClearCurDetailValues() { detail().clear(); }
    void DeleteDetail() // the second cursor stands nowhere then
    {
        detail();
        auto &details = this->current().details;
        details.erase(details.begin() + qsizetype(m_detail));
        m_detailed = nullptr;
    }
    void ClearDetail() { this->current().details.clear(); }

private:
    static int valueOf(const Columns &columns, int column)
    {
        const auto value = columns.find(column);
        return value == columns.end() ? 0 : value->second;
    }
    bool moveToDetail(size_t detail)
    {
        m_detailed = &this->current();
        m_detail = detail;
        return detail < m_detailed->details.size();
    }
    Columns &detail() const
    {
        DetailedRow &row = this->current();
        if (m_detailed != &row || m_detail >= row.details.size())
            zqDataStore::throwInvalidIterator();
        return row.details[m_detail];
    }

    const DetailedRow *m_detailed = nullptr; // the row that the detail cursor belongs to
    size_t m_detail = 0;
};

using TIntMultiMap = DetailedTable<int>;
using TMultiMap = DetailedTable<QList<int>, BytesOrder>;
using TStrMultiMap = DetailedTable<QString>;

} // namespace JXClasses
