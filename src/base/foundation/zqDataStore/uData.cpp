/*
 * Guards a map of named values with one mutex, taken anew in each call, and creates the two kinds
 * of store built on it.
 */
#include "zqDataStore/uData.h"

namespace zqDataStore {

QVariant NamedValues::GetValue(const QString &name, const QVariant &missing) const
{
    const std::lock_guard guard(m_lock);
    const auto value = m_values.find(name);
    return value == m_values.end() ? missing : value->second;
}

void NamedValues::SetValue(const QString &name, const QVariant &value)
{
    QVariant replaced = value; // its object may use the store when it goes, so it goes without the lock
    const std::lock_guard guard(m_lock);
    // An invalid value is stored too: Missing() then answers false, and GetValue() gives that
    // value instead of the default.
    m_values[name].swap(replaced);
}

bool NamedValues::Missing(const QString &name) const
{
    const std::lock_guard guard(m_lock);
    return !m_values.contains(name);
}

void NamedValues::Delete(const QString &name)
{
    // Declared before the guard and so destroyed after it: the removed value goes once the mutex
    // is free.
    decltype(m_values)::node_type removed;
    const std::lock_guard guard(m_lock);
    removed = m_values.extract(name);
}

void NamedValues::Clear()
{
    decltype(m_values) removed;
    const std::lock_guard guard(m_lock);
    m_values.swap(removed);
}

Ref<IDataStore> CreateDataStore()
{
    return std::make_shared<Object<IDataStore>>();
}

Ref<IConfigMap> CreateConfigMap(IConfigMap::TConfigItemProc provider)
{
    auto map = std::make_shared<Object<IConfigMap>>();
    map->Provider = std::move(provider);
    return map;
}

} // namespace zqDataStore
