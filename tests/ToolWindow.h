/*
 * Plays the host's part for a tool's window that has no widget. open() makes the window for a tool
 * found by name, and from then on each call posts what happens on the plugin form channel, with
 * the window itself as sender. Whoever handles an event can ask GetSite() for the project, so the
 * project is stored before the event that tells of it.
 */
#pragma once
// A tool's window as the host tells of it.
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "core/Forms.h"

namespace toys {

class ToolWindow : public core::TPluginExtension<core::IPluginForm, core::IPluginFormHelper>
{
public:
    static Ref<ToolWindow> open(const QString &tool, int project = -1)
    {
        const auto window = std::make_shared<ToolWindow>(core::PluginManager()->ByName(tool));
        window->m_project = core::SiteManager()->ById(project);
        window->tell(core::FormOpened);
        return window;
    }
    void switchTo(int project)
    {
        // Posted while GetSite() still gives the old project; FormProjectChanged follows once it
        // gives the new one.
        tell(core::FormProjectChanging);
        m_project = core::SiteManager()->ById(project);
        tell(core::FormProjectChanged);
    }
    void bringForward() { tell(core::FormBringForward); }
    void close() { tell(core::FormGoing); }

    using TPluginExtension::TPluginExtension;
    QWidget *GetWindow() const override { return nullptr; }
    bool CanClose() override { return true; }
    void Terminate() override {}
    Ref<core::ISiteGeneric> GetSite() const override { return m_project; }
    // The method is const but hands out a form that can be changed.
    Ref<core::IPluginForm> GetForm() const override { return const_cast<ToolWindow *>(this)->self<core::IPluginForm>(); }
    void SetForm(const Ref<core::IPluginForm> &) override {}
    Ref<core::ICapturedSiteLock> GetLock() const override { return {}; }
    void SetLock(const Ref<core::ICapturedSiteLock> &) override {}
    QAbstractButton *GetButton() const override { return nullptr; }
    void SetButton(QAbstractButton *) override {}
    bool OpenProject(const Ref<core::ISiteGeneric> &) override { return false; }

private:
    void tell(core::PluginFormUIEvent event) { core::EventManager()->Channel(core::CHANNEL_CTX_PLUGIN_FORM_UI)->Post(self(), event); }
    Ref<core::ISiteGeneric> m_project;
};

} // namespace toys
