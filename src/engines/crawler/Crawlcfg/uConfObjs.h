#pragma once
#include "Crawlcfg/uConfObjIntf.h"
#include <mutex>

namespace Crawlcfg {

// A tree that keeps its values in memory. One with a store overrides SafeLoad() and SafeFlush(); one that acts on changes,
// SafeSetValue(). These three run under the tree's lock, which the same thread may take again.
class TBaseLinkedParams : public Object<ILinkedParams, core::INamedParams>
{
public:
    explicit TBaseLinkedParams(const Ref<ILinkedParams> &parent = {}) : m_parent(parent) {}

    QVariant GetValue(const QString &name) const override;
    void SetValue(const QString &name, const QVariant &value) override;
    bool Exists(const QString &name) const override;
    Ref<ILinkedParams> GetParent() const override { return m_parent; }
    Ref<ILinkedParams> GetOwner(const QString &name) override;
    QVariantMap GetOwnValues() const override;
    void Delete(const QString &name) override;
    void Clear() override;
    TSnapshot GetSnapshot(const QStringList &names = {}) override;
    bool GetDirty() const override;
    void Load() override;
    void Flush() override;

protected:
    virtual void SafeSetValue(const QString &name, const QVariant &value) { m_values[name] = value; }
    virtual void SafeLoad() {}
    virtual void SafeFlush() {} // of changed values

private:
    const Ref<ILinkedParams> m_parent;
    mutable std::recursive_mutex m_guard; // of what follows; not held while the parent is asked
    QVariantMap m_values;
    bool m_dirty = false;
};

} // namespace Crawlcfg
