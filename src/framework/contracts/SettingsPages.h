#pragma once
// A tool's page of the settings dialog is a widget with Load() and Save():
//
//     using TWordcountConfig = core::PageConfigurator<TfrmWordcountConfig>;
//     extern "C" Ref<core::IPluginExtension> CreatePluginConfigurator(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
//     {
//         return std::make_shared<TWordcountConfig>(helper);
//     }
#include "core/Corebase.h"
#include "core/Extensions.h"
#include <QPointer>

namespace core {

template<class Page>
class PageConfigurator : public TPluginExtension<IPluginConfigurator>
{
public:
    using TPluginExtension::TPluginExtension;
    QWidget *CreatePage(QWidget *owner) override { return m_page ? m_page : m_page = new Page(owner); }
    void Save() override { m_page->Save(); }
    void Load(const QString &) override { m_page->Load(); }

private:
    QPointer<Page> m_page;
};

// What such a page is too when it is several: the host shows the one that it was asked for.
class ISettingsPages
{
public:
    virtual ~ISettingsPages() = default;
    virtual void open(const QString &name) = 0; // in any letter case
};

} // namespace core
