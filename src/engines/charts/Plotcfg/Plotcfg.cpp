/*
 * Offers the chart settings page to a host program as a plugin's configurator. CreatePage builds
 * the page, and Load and Save then pass on to it.
 */
#include "Plotcfg/PlotcfgBoxUnit.h"
#include "core/Corebase.h"
#include "core/Extensions.h"
#include <QPointer>

namespace Plotcfg {

class TXChartsConfig : public core::TPluginExtension<core::IPluginConfigurator>
{
public:
    using TPluginExtension::TPluginExtension;
    QWidget *CreatePage(QWidget *owner) override
    {
        m_page = new TChartsCfgBox(owner);
        m_page->setProperty("helpContext", 25030);
        return m_page;
    }
    void Save() override
    {
        if (m_page)
            m_page->SaveToSettings();
    }
    void Load(const QString &) override
    {
        if (m_page)
            m_page->LoadFromSettings();
    }

private:
    // Set to null by Qt when the owner deletes the page, after which Save and Load do nothing.
    QPointer<TChartsCfgBox> m_page;
};

} // namespace Plotcfg

extern "C" Ref<core::IPluginExtension> CreatePluginConfigurator(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<Plotcfg::TXChartsConfig>(helper);
}
