/*
 * A small tool library for the core's tests, showing two ways to make an extension: an exported
 * function that receives the helper, and a class registered under an identifier that gets its
 * helper later through SetHelper(). It also exports a function that makes a manager.
 */
#include "core/Corebase.h"
#include "core/Extensions.h"
#include "platform/objects/ClassTable.h"

namespace Toytool {

class Collector : public core::TPluginExtension<core::IGarbageCollector>
{
public:
    using TPluginExtension::TPluginExtension;
    void CollectGarbage(const QString &project) override
    {
        // Text that isn't a number gives 0, so "abc" is refused just like "0" and "-3".
        if (project.toInt() <= 0)
            throw std::runtime_error("no such project");
    }
};

class Configurator : public Object<core::IPluginConfigurator, core::IPluginExtension, core::IHelperReceiver>
{
public:
    Guid GetIID() const override { return core::IPluginConfigurator::iid; }
    Ref<core::IPluginHelper> GetPluginHelper() const override { return m_helper; }
    void SetHelper(const Ref<core::IPluginHelper> &helper) override { m_helper = helper; }
    QWidget *CreatePage(QWidget *) override { return nullptr; }
    void Save() override {}
    void Load(const QString &) override {}

private:
    Ref<core::IPluginHelper> m_helper;
};
// Runs as a static initialiser, so the class is registered when the library is loaded.
static const platform::ClassEntry entry("{0F7C2A56-3C55-4C1E-8B0F-6E0D5F1D3A21}", [] { return std::make_shared<Configurator>(); });

} // namespace Toytool

extern "C" Ref<core::IPluginExtension> CreateGarbageCollector(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<Toytool::Collector>(helper);
}

extern "C" Ref<IInterface> CreateManager()
{
    return std::make_shared<core::TBaseManager<>>();
}
