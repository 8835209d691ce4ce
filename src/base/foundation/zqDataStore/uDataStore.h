#pragma once
// The rarer containers, and a data store's own ones of each kind.
#include "zqDataStore/uData.h"

namespace zqDataStore {

using TI64Map = ValueMap<qint64>;
using TAnsiMultiMap = TWideMultiMap;
using TPtrMultiMap = RowTable<const void *>;

// Keys of several numbers, which it numbers from 0 as they come.
class TSet : public KeyedItems<QList<int>, int, IdsOrder>
{
public:
    int Add(const QList<int> &ids) // the member's number; -1 for no ids
    {
        if (ids.isEmpty()) {
            moveTo(m_items.end());
            return -1;
        }
        if (KeyedItems::Add(ids))
            current() = m_next++;
        return current();
    }
    int GetId() const { return current(); }
    const QList<int> &GetIds() const { return KeyedItems::GetId(); }
    void Clear()
    {
        KeyedItems::Clear();
        m_next = 0;
    }

private:
    int m_next = 0;
};

// Moves the cursor to the first key that doesn't come before the prefix; true when that one begins with it.
inline bool Bound(TWideMap &map, const QString &prefix)
{
    const auto found = map.items().lower_bound(prefix);
    map.First(); // forgets Start()
    return map.Locate(found == map.items().end() ? prefix : found->first) && map.GetId().startsWith(prefix);
}

inline auto GetPtrMap(const Ref<IDataStore> &store, const QString &name) { return store->ObtainObject<TPtrMap>(name); }
inline auto GetI64Map(const Ref<IDataStore> &store, const QString &name) { return store->ObtainObject<TI64Map>(name); }
inline auto GetWideMap(const Ref<IDataStore> &store, const QString &name) { return store->ObtainObject<TWideMap>(name); }
inline auto GetIdsMap(const Ref<IDataStore> &store, const QString &name) { return store->ObtainObject<TIdsMap>(name); }
inline auto GetAnsiMultiMap(const Ref<IDataStore> &store, const QString &name) { return store->ObtainObject<TAnsiMultiMap>(name); }

} // namespace zqDataStore
