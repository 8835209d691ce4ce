/*
 * Keeps the list of open tool windows and posts to an event channel when one opens, changes state
 * or goes. Each window has a TPluginFormHelper, which ties its form to the project lock it holds
 * and to its button. The entry is made in AfterAdd(), when a form is added as an extension;
 * OpenForm() looks it up after creating the form, and UnregisterForm() removes it. One mutex
 * guards the list, and is never held while events are posted.
 */
#include "zqVaxoKrnl/tools/PlugFormMgr.h"
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include <QAbstractButton>
#include <QPointer>

namespace zqVaxoKrnl {

using core::IPluginForm, core::IPluginFormHelper;

class TPluginFormHelper : public Object<IPluginFormHelper>
{
public:
    explicit TPluginFormHelper(const Ref<IPluginForm> &form) : m_form(form) {}
    Ref<IPluginForm> GetForm() const override { return m_form; }
    void SetForm(const Ref<IPluginForm> &form) override { m_form = form; }
    Ref<core::ICapturedSiteLock> GetLock() const override { return m_lock; }
    // The former lock loses its holder before the new one gets it, so a replaced lock no longer
    // points to this window. An empty lock just releases the project.
    void SetLock(const Ref<core::ICapturedSiteLock> &lock) override
    {
        if (m_lock)
            m_lock->SetHolder({});
        m_lock = lock;
        if (m_lock)
            m_lock->SetHolder(self());
    }
    QAbstractButton *GetButton() const override { return m_button; }
    void SetButton(QAbstractButton *button) override { m_button = button; }
    bool OpenProject(const Ref<core::ISiteGeneric> &project) override
    {
        if (!project)
            return false;
        // Captured before anything changes: if the project can't be had, the window keeps its
        // former one.
        const auto lock = core::SiteManager()->Locks()->Capture(project, m_form->GetPluginHelper(), IPluginForm::iid);
        if (!lock)
            return false;
        // Holds on to the former lock while the form switches, so that it can be given back if
        // SetProject() throws.
        const auto old = m_lock;
        SetLock(lock);
        try {
            if (const auto window = query<core::IProjectForm>(m_form))
                window->SetProject(lock->GetSite());
        } catch (...) {
            // What the form shows decides which lock stays. If it took the new project before it
            // failed, the new lock is the right one. The error goes on to the caller in both
            // cases.
            if (m_form->GetSite() != lock->GetSite()) // it still shows the former project
                SetLock(old);
            throw;
        }
        return true;
    }

    const core::IPluginInfo &Info() const { return m_form->GetPluginHelper()->Info(); }
    int ProjectId() const // -1 when it holds none
    {
        const auto project = m_lock ? m_lock->GetSite() : nullptr;
        return project ? project->GetId() : -1;
    }

private:
    Ref<IPluginForm> m_form;
    Ref<core::ICapturedSiteLock> m_lock;
    // Becomes null by itself when the button is destroyed, so GetButton() may return null at any
    // time.
    QPointer<QAbstractButton> m_button;
};

class TPluginFormManager : public Extend<core::TExtensionManager, core::IPluginFormManager>
{
public:
    TPluginFormManager() : Extend(IPluginForm::iid) {}

    void AfterAdd(const Ref<core::IPluginExtension> &extension) override
    {
        TExtensionManager::AfterAdd(extension);
        // Extensions that aren't forms get no entry.
        if (const auto form = query<IPluginForm>(extension)) {
            const std::lock_guard lock(m_mutex);
            m_windows.append(std::make_shared<TPluginFormHelper>(form));
        }
    }

    QWidget *OpenForm(const Ref<core::IPluginHelper> &plugin, const Ref<core::ICapturedSiteLock> &lock) override
    {
        // Without this flag a tool has a single window. It comes forward instead of a second one,
        // and the lock passed in isn't given to it.
        if (!plugin->Extension(IPluginForm::iid).Flag("MultiInstance")) {
            if (const auto open = FindByPlugin(plugin)) {
                QWidget *window = open->GetForm()->GetWindow();
                ActivateForm(window);
                return window;
            }
        }
        const auto form = core::create<IPluginForm>(plugin, lock ? lock->GetSite() : nullptr);
        QWidget *window = form ? form->GetWindow() : nullptr;
        // Null if no form was made, or if its window has no entry in the list.
        const auto helper = FindByWindow(window);
        if (!helper)
            return nullptr;
        // Before the event, so that those who hear of the opening already find the project.
        if (lock)
            helper->SetLock(lock);
        post(helper, core::FormOpened);
        return window;
    }

    QList<Ref<IPluginFormHelper>> Helpers() const override
    {
        const std::lock_guard lock(m_mutex);
        // A copy, so that callers can walk through it without the mutex while windows open and
        // close.
        return {m_windows.begin(), m_windows.end()};
    }
    Ref<IPluginFormHelper> GetHelper(int index) const override { return Helpers().value(index); }
    Ref<IPluginFormHelper> FindByProjectAndPlugin(int project, const Ref<core::IPluginHelper> &plugin) const override
    {
        // A project of -1 finds the tool's window that holds none.
        return find([&](const auto &window) { return window.ProjectId() == project && isOf(window, plugin); });
    }
    Ref<IPluginFormHelper> FindByProject(int project) const override
    {
        return find([&](const auto &window) { return window.ProjectId() == project && window.Info().site; });
    }
    Ref<IPluginFormHelper> FindByHelpContext(int context) const override
    {
        return find([&](const auto &window) {
            const auto &help = window.Info().help;
            return help && help->minHelpContext <= context && context <= help->maxHelpContext;
        });
    }
    Ref<IPluginFormHelper> FindByPlugin(const Ref<core::IPluginHelper> &plugin) const override
    {
        // With several windows of one tool, this is the one opened first.
        return find([&](const auto &window) { return isOf(window, plugin); });
    }
    Ref<IPluginFormHelper> FindByWindow(const QWidget *wanted) const override
    {
        return wanted ? find([&](const auto &window) { return window.GetForm()->GetWindow() == wanted; }) : nullptr;
    }

    void ActivateForm(QWidget *window) override { post(FindByWindow(window), core::FormBringForward); }
    void NotifyFormState(QWidget *window) override { post(FindByWindow(window), core::FormStateChanged); }
    void DeactivateForm(QWidget *window) override { post(FindByWindow(window), core::FormToBackground); }
    // The steps need this order. FormGoing is posted while the window is still listed and holds
    // its lock; then the form ends, and only after that is the project released and the entry
    // removed.
    void UnregisterForm(QWidget *window) override
    {
        if (const auto helper = FindByWindow(window)) {
            post(helper, core::FormGoing);
            helper->GetForm()->Terminate();
            helper->SetLock({});
            // Locked only here: FindByWindow() above takes the same mutex, and so would a find()
            // called from Terminate() or from a listener.
            const std::lock_guard lock(m_mutex);
            m_windows.removeIf([&](const auto &known) { return known == helper; });
        }
        // Sent even if the window had no entry, and with the manager as its subject, since the
        // helper has left the list by now.
        m_channel->Post(shared_from_this(), core::FormGone);
    }

private:
    static bool isOf(const TPluginFormHelper &window, const Ref<core::IPluginHelper> &plugin)
    {
        // Compared by name, so it doesn't matter which helper object of a plugin is passed. A null
        // plugin matches no window.
        return plugin && window.Info().name == plugin->Info().name;
    }
    Ref<IPluginFormHelper> find(const std::function<bool(const TPluginFormHelper &)> &matches) const
    {
        const std::lock_guard lock(m_mutex);
        // The test runs with the mutex held, and std::mutex can't be locked twice by one thread:
        // it must not call find() or Helpers().
        const auto found = std::find_if(m_windows.begin(), m_windows.end(), [&](const auto &window) { return matches(*window); });
        return found == m_windows.end() ? nullptr : *found;
    }
    void post(const Ref<IPluginFormHelper> &helper, core::PluginFormUIEvent event)
    {
        if (helper)
            m_channel->Post(helper, event);
    }

    mutable std::mutex m_mutex;
    QList<Ref<TPluginFormHelper>> m_windows; // in the order in which they opened
    const Ref<core::IEventChannel> m_channel = core::EventManager()->Channel(core::CHANNEL_CTX_PLUGIN_FORM_UI);
};

static Ref<core::TExtensionManager> s_manager;

void RegisterFormManager()
{
    s_manager = std::make_shared<TPluginFormManager>();
    core::RegisterExtensionManager(s_manager);
    core::Core()->Register("formmgr", s_manager);
}

void UnregisterFormManager()
{
    if (!s_manager)
        return;
    // Undone in the reverse order of RegisterFormManager(): the name goes first, the object last.
    // A second call returns above.
    core::Core()->Register("formmgr", {});
    core::UnregisterExtensionManager(s_manager);
    s_manager.reset();
}

} // namespace zqVaxoKrnl
