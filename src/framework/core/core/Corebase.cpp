/*
 * Records the extensions of the process and tells interested managers of new ones. addInstance()
 * first adds the extension to the common list, then hands it to each registered manager whose
 * interface id matches. All the free functions share one InstanceManager, made on first use. It
 * holds extensions weakly, but managers strongly until they are unregistered.
 */
#include "core/Corebase.h"
#include "core/Managers.h"

namespace core {

void Instances::add(const Ref<IPluginExtension> &extension)
{
    const std::lock_guard lock(m_mutex);
    // Expired entries go whenever one is added, so the list doesn't grow with extensions long
    // gone.
    m_instances.removeIf([](const auto &instance) { return instance.expired(); });
    m_instances.append(extension);
}

QList<Ref<IPluginExtension>> Instances::living() const
{
    const std::lock_guard lock(m_mutex);
    QList<Ref<IPluginExtension>> living;
    for (const auto &instance : m_instances) {
        if (auto extension = instance.lock())
            living.append(std::move(extension));
    }
    return living;
}

namespace {

// Every extension of the process, and who wants to hear of new ones.
class InstanceManager : public Object<IInstanceManager>
{
public:
    QList<Ref<IPluginExtension>> Instances(const Guid &extension) const override
    {
        auto living = m_instances.living();
        // The id of IPluginExtension itself asks for the extensions of every interface.
        if (extension != IPluginExtension::iid)
            living.removeIf([&](const auto &instance) { return instance->GetIID() != extension; });
        return living;
    }

    void add(const Guid &extension, const Ref<IPluginExtension> &instance)
    {
        m_instances.add(instance);
        std::unique_lock lock(m_mutex);
        // The copy is walked without the lock, since AfterAdd() may register or unregister
        // managers, which takes the same mutex. A manager that is removed meanwhile can still be
        // told of this extension.
        const auto managers = m_managers;
        lock.unlock();
        for (const auto &manager : managers) {
            if (manager->extension() == extension)
                manager->AfterAdd(instance);
        }
    }

    void addManager(const Ref<TExtensionManager> &manager)
    {
        const std::lock_guard lock(m_mutex);
        m_managers.append(manager);
    }

    void removeManager(const Ref<TExtensionManager> &manager)
    {
        const std::lock_guard lock(m_mutex);
        m_managers.removeOne(manager);
    }

private:
    core::Instances m_instances;
    std::mutex m_mutex;
    QList<Ref<TExtensionManager>> m_managers;
};

const std::shared_ptr<InstanceManager> &instances()
{
    static const auto manager = std::make_shared<InstanceManager>();
    return manager;
}

} // namespace

Ref<IInterface> makeInstanceManager()
{
    return instances();
}

void addInstance(const Guid &extension, const Ref<IPluginExtension> &instance)
{
    instances()->add(extension, instance);
}

void RegisterExtensionManager(const Ref<TExtensionManager> &manager)
{
    instances()->addManager(manager);
}

void UnregisterExtensionManager(const Ref<TExtensionManager> &manager)
{
    instances()->removeManager(manager);
}

bool SortPluginByGroupAndName(const IPluginInfo &a, const IPluginInfo &b)
{
    // Group 1 with order 9 comes before group 2 with order 0. Names count only when both numbers
    // are equal.
    if (a.groupNumber != b.groupNumber || a.sortOrder != b.sortOrder)
        return std::pair(a.groupNumber, a.sortOrder) < std::pair(b.groupNumber, b.sortOrder);
    return a.name.compare(b.name, Qt::CaseInsensitive) < 0;
}

} // namespace core
