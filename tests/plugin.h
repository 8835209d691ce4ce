#pragma once
// A plug-in without a library, for tests that need somebody who does the work.
#include "core/Plugins.h"

class TestPlugin : public Object<core::IPluginHelper>
{
public:
    explicit TestPlugin(const QString &name) { m_info.name = m_info.shortCaption = m_info.longCaption = name; }
    bool HasExtension(const Guid &) const override { return false; }
    Ref<core::IPluginExtension> CreateExtension(const Guid &, const Ref<IInterface> &) override { return {}; }
    const core::IPluginInfo &Info() const override { return m_info; }
    core::ExtensionAttributes Extension(const Guid &) const override { return core::ExtensionAttributes(); }

private:
    struct : core::IPluginInfo
    {
        QIcon Image(const QString &) const override { return {}; }
        int ImageIndex(const QString &) const override { return -1; }
    } m_info;
};
