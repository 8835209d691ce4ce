#pragma once
// Base classes of managers and extensions.
#include "core/Forms.h"
#include <mutex>

namespace core {

class IBaseManager : public virtual IInterface
{
public:
    static constexpr Iid<IBaseManager> iid{"{869F7526-9DFD-4054-9367-5BACCE95E51F}"};
};
template<class... Is>
class TBaseManager : public Object<IBaseManager, Is...>
{
};

//     class Collector : public core::TPluginExtension<core::IGarbageCollector>
//     {
//     public:
//         using TPluginExtension::TPluginExtension;
//         void CollectGarbage(const QString &project) override { … }
//     };
template<class I, class... More>
class TPluginExtension : public Object<I, IPluginExtension, More...>
{
public:
    explicit TPluginExtension(const Ref<IPluginHelper> &helper) : m_helper(helper) {}
    Guid GetIID() const override { return I::iid; }
    Ref<IPluginHelper> GetPluginHelper() const override { return m_helper; }

private:
    Ref<IPluginHelper> m_helper;
};

// Extensions, held weakly. Any thread.
class Instances
{
public:
    void add(const Ref<IPluginExtension> &extension);
    QList<Ref<IPluginExtension>> living() const;

private:
    mutable std::mutex m_mutex;
    QList<std::weak_ptr<IPluginExtension>> m_instances;
};

// Hears of each new extension of one interface, as the host's form manager does: Extend<TExtensionManager, IPluginFormManager>.
class TExtensionManager : public Object<IExtensionManager>
{
public:
    explicit TExtensionManager(const Guid &extension) : m_extension(extension) {}
    Guid extension() const { return m_extension; }
    Ref<IPluginExtension> Get(int index) const override { return m_instances.living().value(index); }
    int GetCount() const override { return int(m_instances.living().size()); }
    // On the thread that made it, before its maker has it.
    virtual void AfterAdd(const Ref<IPluginExtension> &extension) { m_instances.add(extension); }

private:
    const Guid m_extension;
    Instances m_instances;
};
void RegisterExtensionManager(const Ref<TExtensionManager> &manager);
void UnregisterExtensionManager(const Ref<TExtensionManager> &manager);

bool SortPluginByGroupAndName(const IPluginInfo &a, const IPluginInfo &b); // group, sort order, name

} // namespace core
