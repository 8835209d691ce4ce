#include "Crawlcfg/uConfObjs.h"

namespace Crawlcfg {

QVariant TBaseLinkedParams::GetValue(const QString &name) const
{
    {
        const std::lock_guard lock(m_guard);
        if (const auto found = m_values.find(name); found != m_values.end())
            return *found;
    }
    return m_parent ? m_parent->GetValue(name) : QVariant();
}

void TBaseLinkedParams::SetValue(const QString &name, const QVariant &value)
{
    const std::lock_guard lock(m_guard);
    SafeSetValue(name, value);
    m_dirty = true;
}

bool TBaseLinkedParams::Exists(const QString &name) const
{
    {
        const std::lock_guard lock(m_guard);
        if (m_values.contains(name))
            return true;
    }
    return m_parent && m_parent->Exists(name);
}

Ref<ILinkedParams> TBaseLinkedParams::GetOwner(const QString &name)
{
    {
        const std::lock_guard lock(m_guard);
        if (m_values.contains(name))
            return self<ILinkedParams>();
    }
    return m_parent ? m_parent->GetOwner(name) : nullptr;
}

QVariantMap TBaseLinkedParams::GetOwnValues() const
{
    const std::lock_guard lock(m_guard);
    return m_values;
}

void TBaseLinkedParams::Delete(const QString &name)
{
    {
        const std::lock_guard lock(m_guard);
        if (m_values.remove(name)) {
            m_dirty = true;
            return;
        }
    }
    if (m_parent)
        m_parent->Delete(name);
}

void TBaseLinkedParams::Clear()
{
    const std::lock_guard lock(m_guard);
    m_values.clear();
    m_dirty = true;
}

TSnapshot TBaseLinkedParams::GetSnapshot(const QStringList &names)
{
    TSnapshot snapshot;
    if (names.isEmpty()) {
        if (m_parent)
            snapshot = m_parent->GetSnapshot();
        const QVariantMap own = GetOwnValues();
        for (auto it = own.begin(); it != own.end(); ++it)
            snapshot[it.key()] = {*it, self<ILinkedParams>()};
    }
    for (const QString &name : names)
        snapshot[name] = {GetValue(name), GetOwner(name)};
    return snapshot;
}

bool TBaseLinkedParams::GetDirty() const
{
    const std::lock_guard lock(m_guard);
    return m_dirty;
}

void TBaseLinkedParams::Load()
{
    const std::lock_guard lock(m_guard);
    SafeLoad();
    m_dirty = false;
}

void TBaseLinkedParams::Flush()
{
    {
        const std::lock_guard lock(m_guard);
        if (m_dirty)
            SafeFlush();
        m_dirty = false;
    }
    if (m_parent)
        m_parent->Flush();
}

} // namespace Crawlcfg
