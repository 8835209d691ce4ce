/*
 * Opens a tool's window on a project with extra values attached, or updates the window that is
 * already there. The project is captured first, and the lock is wrapped so that its site also
 * hands out the values; the form gets only the wrapper. When the capture yields nothing, the open
 * form is looked up by project and tool, brought forward and given the values as its layout.
 */
#include "dashboard/OpenInTool.h"
#include "core/Coreinst.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"

namespace dashboard {

using namespace core;

namespace {

// A project that also answers for the values, which a new window takes as its layout.
class TParametrizedSite : public Object<ISiteGeneric, ISiteFolderInfo>
{
public:
    // The project has to support ISiteFolderInfo, since all the getters below go through m_site.
    TParametrizedSite(const Ref<ISiteGeneric> &site, const Ref<InamedValues> &values) : m_site(query<ISiteFolderInfo>(site)), m_values(values) {}

    // Without values a request for them goes on to Object, like one for any other interface.
    Answer ask(const Guid &wanted) override { return m_values && wanted == InamedValues::iid ? m_values->ask(wanted) : Object::ask(wanted); }
    int GetId() const override { return m_site->GetId(); }
    int GetServerId() const override { return m_site->GetServerId(); }
    QString GetUrl() const override { return m_site->GetUrl(); }
    QString GetDescription() const override { return m_site->GetDescription(); }
    QVariant Value(const QString &name) const override { return m_site->Value(name); }
    int GetFolderId() const override { return m_site->GetFolderId(); }
    QString GetFolderDescription() const override { return m_site->GetFolderDescription(); }

private:
    const Ref<ISiteFolderInfo> m_site;
    const Ref<InamedValues> m_values;
};

// Only the site differs from the captured lock: the holder is read and set on the original, which
// is kept here as long as the wrapper lives.
class TParametrizedSiteLock : public Object<ICapturedSiteLock>
{
public:
    TParametrizedSiteLock(const Ref<ICapturedSiteLock> &lock, const Ref<InamedValues> &values)
        : m_lock(lock), m_site(std::make_shared<TParametrizedSite>(lock->GetSite(), values))
    {
    }

    Ref<ISiteGeneric> GetSite() override { return m_site; }
    Guid GetHolderIID() const override { return m_lock->GetHolderIID(); }
    Ref<IInterface> GetHolder() const override { return m_lock->GetHolder(); }
    void SetHolder(const Ref<IInterface> &holder) override { m_lock->SetHolder(holder); }

private:
    const Ref<ICapturedSiteLock> m_lock;
    const Ref<ISiteGeneric> m_site;
};

} // namespace

void OpenToolWith(const Ref<IPluginHelper> &tool, const Ref<ISiteGeneric> &project, const Ref<InamedValues> &values)
{
    const auto forms = PluginFormManager();
    if (const auto lock = SiteManager()->Locks()->Capture(project, tool, IPluginForm::iid)) {
        forms->OpenForm(tool, std::make_shared<TParametrizedSiteLock>(lock, values));
        return;
    }
    const auto open = forms->FindByProjectAndPlugin(project->GetId(), tool);
    if (!open)
        throw Exception(tr("This task for project \"%1\" is already running by Scheduler.").arg(project->GetDescription()));
    forms->ActivateForm(open->GetForm()->GetWindow());
    // A form without IFormLayout, or a call without values, is only brought forward.
    if (const auto layout = query<IFormLayout>(open->GetForm()); layout && values)
        layout->ApplyLayout(values);
}

} // namespace dashboard
