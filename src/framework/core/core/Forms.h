#pragma once
// Tool windows and the host's register of them. The base class of the windows is in Coreforms/Plugform.h.
#include "core/NamedValues.h"
#include "core/Sites.h"

class QAbstractButton;
class QWidget;

namespace core {

// A tool window, as others hold it: the window itself may be gone, then it answers for none of the window's interfaces.
class IPluginForm : public virtual IPluginExtension
{
public:
    static constexpr Iid<IPluginForm> iid{"{449536E2-1EB5-4845-9C7B-03F4C4F3D9B0}"};
    virtual QWidget *GetWindow() const = 0; // none when it is gone
    virtual bool CanClose() = 0;            // yes: it has closed; no: it will tell the host how that ends
    virtual void Terminate() = 0;
    virtual Ref<ISiteGeneric> GetSite() const = 0;
};

// Offered by those windows that can do it; asked of the IPluginForm.
class IProjectForm : public virtual IInterface
{
public:
    static constexpr Iid<IProjectForm> iid{"{5A1DF504-10AE-4D68-8A8B-DE386A38E7AF}"};
    virtual void SetProject(const Ref<ISiteGeneric> &project) = 0;
};
class IFormLayout : public virtual IInterface
{
public:
    static constexpr Iid<IFormLayout> iid{"{5A1DF505-10AE-4D68-8A8B-DE386A38E7AF}"};
    virtual void SaveLayout(const Ref<InamedValues> &values) = 0;
    virtual void ApplyLayout(const Ref<InamedValues> &values) = 0;
};
// The mark of windows and dialogs that send links.
class IHostLinkWindow : public virtual IInterface
{
public:
    static constexpr Iid<IHostLinkWindow> iid{"{7ABAA3E8-55AC-40F9-B150-A1DFF487B92C}"};
};

// The host's part of one open tool window.
class IPluginFormHelper : public virtual IInterface
{
public:
    static constexpr Iid<IPluginFormHelper> iid{"{E32E3D0A-FF43-4141-8722-B067E4631CE6}"};
    virtual Ref<IPluginForm> GetForm() const = 0;
    virtual void SetForm(const Ref<IPluginForm> &form) = 0;
    virtual Ref<ICapturedSiteLock> GetLock() const = 0; // none when it holds no project
    virtual void SetLock(const Ref<ICapturedSiteLock> &lock) = 0;
    virtual QAbstractButton *GetButton() const = 0; // on the task bar
    virtual void SetButton(QAbstractButton *button) = 0;
    virtual bool OpenProject(const Ref<ISiteGeneric> &project) = 0; // false: it is taken, and all stays as it was
};

// Implemented by the host, on Corebase's TExtensionManager.
class IExtensionManager : public virtual IInterface
{
public:
    static constexpr Iid<IExtensionManager> iid{"{37E497E7-2C0F-40B6-9EFA-2B1C6A6253D1}"};
    virtual Ref<IPluginExtension> Get(int index) const = 0; // of the living ones
    virtual int GetCount() const = 0;
};

// Registered as "formmgr".
class IPluginFormManager : public virtual IExtensionManager
{
public:
    static constexpr Iid<IPluginFormManager> iid{"{3F566A25-AA09-42DF-8D44-1049494C367D}"};
    // The window that opened, or came forward; none when the tool made none. What its constructor throws passes.
    virtual QWidget *OpenForm(const Ref<IPluginHelper> &plugin, const Ref<ICapturedSiteLock> &lock = {}) = 0;
    virtual QList<Ref<IPluginFormHelper>> Helpers() const = 0; // in the order in which they opened
    virtual Ref<IPluginFormHelper> GetHelper(int index) const = 0;
    // The first that matches, or none.
    virtual Ref<IPluginFormHelper> FindByProjectAndPlugin(int project, const Ref<IPluginHelper> &plugin) const = 0;
    virtual Ref<IPluginFormHelper> FindByProject(int project) const = 0;
    virtual Ref<IPluginFormHelper> FindByHelpContext(int context) const = 0;
    virtual Ref<IPluginFormHelper> FindByPlugin(const Ref<IPluginHelper> &plugin) const = 0;
    virtual Ref<IPluginFormHelper> FindByWindow(const QWidget *window) const = 0;
    // Nothing happens for a window that isn't registered.
    virtual void ActivateForm(QWidget *window) = 0;
    virtual void NotifyFormState(QWidget *window) = 0;
    virtual void DeactivateForm(QWidget *window) = 0;
    virtual void UnregisterForm(QWidget *window) = 0; // once, by the window's base class
};

// What happens to tool windows; the sender is the IPluginFormHelper unless said otherwise.
inline constexpr char CHANNEL_CTX_PLUGIN_FORM_UI[] = "plugin::form.ui";
enum PluginFormUIEvent {
    FormOpened = 1,
    FormBringForward = 2,
    FormStateChanged = 3,
    FormToBackground = 4,
    FormGoing = 5,
    FormProjectChanged = 6,
    FormProjectChanging = 7,
    FormGone = 8,        // from the form manager
    FormProjectsNew = 9, // from nobody, with the value of "projects::overpatched"
};

} // namespace core
