#pragma once
// Base of the tools' windows. They live in the host's window area; others reach them through their IPluginForm, which also
// answers for the interfaces of the window:
//
//     class AuditForm : public Extend<Coreforms::TPluginForm, core::IProjectForm>
//     {
//     public:
//         using Extend::Extend;
//         void StartUp() override { … }
//         void SetProject(const Ref<core::ISiteGeneric> &project) override { SetSiteGeneric(project); … }
//     };
#include "core/Forms.h"
#include <QPointer>
#include <QWidget>
#include <functional>

class QDialog;

namespace Coreforms {

class TPluginForm : public QWidget, public virtual IInterface
{
    Q_OBJECT
public:
    TPluginForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context); // a project or none
    ~TPluginForm() override;

    Ref<core::IPluginHelper> GetPluginHelper() const { return m_helper; }
    Ref<core::ISiteGeneric> GetSiteGeneric() const { return m_site; }
    void SetSiteGeneric(const Ref<core::ISiteGeneric> &project); // also calls the window "tool :: project :: address"
    Answer ask(const Guid &wanted) override; // for an IPluginForm, say

    virtual void StartUp() {}   // in its place and shown; undoes what it did when it throws
    virtual void DeStartUp() {} // before it goes
    // May ask the user, or refuse, stop its work and close() the window later. After a yes it isn't asked again.
    virtual bool CloseQuery() { return true; }
    // Before the desktop's session ends, which soon waits for no answer: asks whether to save what would be lost, if `mayAsk()`. False: the user
    // stays.
    virtual bool SaveQuery(const std::function<bool()> &/*mayAsk*/) { return true; }
    virtual bool IsBusy() const { return false; } // its end would cut off work, and CloseQuery() doesn't ask: the host will
    void workDone(); // has ended that may have kept the window open: see closeWhenDone()
    bool isClosing() const { return m_closing; }
    // Like dialog->exec(), but only this window waits, and the dialog comes and goes with it. Only the program's end closes both.
    int ShowModalOnlyForm(QDialog *dialog);

Q_SIGNALS:
    void OnPluginFormActivate(); // it becomes, or stops being, the active one of the area
    void OnPluginFormDeactivate();
    void OnPluginFormTerminate(); // project and lock still stand

protected:
    void KeepHostOpen(); // in CloseQuery() or after it: the window stays, and so the host does
    // For a CloseQuery() that has to refuse while work runs: call it, stop the work, return false. At its workDone() the window
    // asks CloseQuery() again. The notice (a splash, say) goes with the window, or when it stays after all.
    void closeWhenDone(std::shared_ptr<void> notice = {});
    virtual QString PlacementKey() const; // where its place is kept, which needs no code
    void closeEvent(QCloseEvent *event) override;

private:
    friend class WindowArea;
    friend class PluginFormExtension;
    void end();

    const Ref<core::IPluginHelper> m_helper;
    Ref<core::ISiteGeneric> m_site;
    std::shared_ptr<TPluginForm> m_self; // lets its interfaces be asked for; it doesn't own the window
    std::shared_ptr<class PluginFormExtension> m_extension;
    QPointer<QDialog> m_dialog; // of ShowModalOnlyForm()
    bool m_asking = false;      // CloseQuery() runs
    bool m_hostAsks = false, m_hostWaits = false;
    bool m_closing = false; // when its work is done
    std::shared_ptr<void> m_closingNotice;
};

} // namespace Coreforms
