/*
 * Offers the settings box to the host as a configurator plugin, which CreateManager hands out.
 * CreatePage makes the box, and Load and Save pass on to it; they throw if no box exists.
 */
#include "Settingshub/uGenSetBox.h"
#include "core/Corebase.h"
#include "core/Extensions.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include <QPointer>

namespace Settingshub {

class THostConfigBox : public core::TPluginExtension<core::IPluginConfigurator>
{
public:
    THostConfigBox() : TPluginExtension(nullptr) {}
    QWidget *CreatePage(QWidget *owner) override { return m_page = new TGenSettingsBox(owner); }
    void Save() override { page().SaveSettings(); }
    void Load(const QString &) override { page().LoadSettings(); }

private:
    TGenSettingsBox &page() const
    {
        if (!m_page)
            throw Exception(tr("Frame not created"));
        return *m_page;
    }

    // Becomes null by itself when the box is deleted, so page() throws instead of touching a dead
    // widget.
    QPointer<TGenSettingsBox> m_page;
};

} // namespace Settingshub

extern "C" Ref<IInterface> CreateManager()
{
    return std::make_shared<Settingshub::THostConfigBox>();
}
