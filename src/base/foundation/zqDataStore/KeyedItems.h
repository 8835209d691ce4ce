#pragma once
// What the containers of this library and of JXClasses share: items in the order of their keys, and one cursor that First,
// Next, Locate and Add move.
//
//     for (phrases.Start(); phrases.Next();)
//         names.append(phrases.GetWide(9));
//
// Without an item under the cursor reading throws "Invalid Iterator.". Containers are copied like any value; a copy's cursor
// stands nowhere. items() is for walks that leave the cursor alone.
#include "platform/objects/Interface.h"
#include <map>

namespace zqDataStore {

[[noreturn]] void throwInvalidIterator();
[[noreturn]] void throwIncompatibleType();

template<class Key, class Item, class Less = std::less<Key>>
class KeyedItems
{
public:
    KeyedItems() = default;
    explicit KeyedItems(const Less &order) : m_items(order) {}
    KeyedItems(const KeyedItems &other) : m_items(other.m_items) {}
    KeyedItems &operator=(const KeyedItems &other)
    {
        m_items = other.m_items;
        m_cursor = m_items.end();
        return *this;
    }

    int GetCount() const { return int(m_items.size()); }
    const std::map<Key, Item, Less> &items() const { return m_items; }
    bool Exists(const Key &key) const { return m_items.contains(key); }

    // All of these answer whether the cursor stands on an item now.
    bool First()
    {
        m_rewound = false;
        return moveTo(m_items.begin());
    }
    bool Next() { return m_rewound ? First() : Validate() && moveTo(std::next(m_cursor)); }
    bool Locate(const Key &key) { return moveTo(m_items.find(key)); }
    bool Validate() const { return m_cursor != m_items.end(); }

    void Start() { m_rewound = true; } // Next() goes to the first one
    bool Eof() const { return !Validate(); }
    bool Add(const Key &key) // moves to the key's item; true: it is new
    {
        const auto [item, isNew] = m_items.try_emplace(key);
        m_cursor = item;
        return isNew;
    }
    void Remove() // the item under the cursor
    {
        CheckIterator();
        m_items.erase(m_cursor);
        m_cursor = m_items.end();
    }
    bool Delete(const Key &key)
    {
        const bool found = Locate(key);
        if (found)
            Remove();
        return found;
    }
    void Clear()
    {
        m_items.clear();
        m_cursor = m_items.end();
    }

    const Key &GetId() const
    {
        CheckIterator();
        return m_cursor->first;
    }
    void CheckIterator() const
    {
        if (!Validate())
            throwInvalidIterator();
    }

protected:
    using Items = std::map<Key, Item, Less>;
    bool moveTo(typename Items::iterator item)
    {
        m_cursor = item;
        return Validate();
    }
    Item &current() const
    {
        CheckIterator();
        return m_cursor->second;
    }

    Items m_items;
    typename Items::iterator m_cursor = m_items.end();
    bool m_rewound = false;
};

// Typed reading and writing for an owner with GetValue(key…) and SetValue(key…, value). What is missing or Null reads as 0,
// false, an empty text or the given default; numbers and texts are converted, and what can't be throws "Incompatible type".
template<class Owner, class... Key>
class TypedValues
{
public:
    int GetI32(Key... key, int missing = 0) const { return read(missing, key...); }
    qint64 GetI64(Key... key, qint64 missing = 0) const { return read(missing, key...); }
    bool GetBool(Key... key, bool missing = false) const { return read(missing, key...); }
    double GetFloat(Key... key, double missing = 0) const { return read(missing, key...); }
    QString GetWide(Key... key, const QString &missing = {}) const { return read(missing, key...); }
    QByteArray GetAnsi(Key... key, const QByteArray &missing = {}) const { return read(missing, key...); }
    void *GetPtr(Key... key) const { return read<void *>(nullptr, key...); }
    template<class I>
    Ref<I> GetIntf(Key... key) const
    {
        return fromVariant<I>(owner().GetValue(key...));
    }

    void SetI32(Key... key, int value) { owner().SetValue(key..., value); }
    void SetI64(Key... key, qint64 value) { owner().SetValue(key..., value); }
    void SetBool(Key... key, bool value) { owner().SetValue(key..., value); }
    void SetFloat(Key... key, double value) { owner().SetValue(key..., value); }
    void SetWide(Key... key, const QString &value) { owner().SetValue(key..., value); }
    void SetAnsi(Key... key, const QByteArray &value) { owner().SetValue(key..., value); }
    void SetPtr(Key... key, void *value) { owner().SetValue(key..., QVariant::fromValue(value)); } // not owned
    template<class I>
    void SetIntf(Key... key, const Ref<I> &object)
    {
        owner().SetValue(key..., toVariant(object));
    }

private:
    const Owner &owner() const { return static_cast<const Owner &>(*this); }
    Owner &owner() { return static_cast<Owner &>(*this); }

    template<class T>
    T read(const T &missing, Key... key) const
    {
        QVariant value = owner().GetValue(key...);
        if (!value.isValid() || value.typeId() == QMetaType::Nullptr)
            return missing;
        if (!value.convert(QMetaType::fromType<T>()))
            throwIncompatibleType();
        return value.template value<T>();
    }
};

} // namespace zqDataStore
