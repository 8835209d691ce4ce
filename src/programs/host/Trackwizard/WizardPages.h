#pragma once
// The pages of the wizard. They edit its TTrackedSite.
#include "Trackwizard/TrackedSite.h"
#include <QWidget>

namespace Trackwizard {

class IWizard
{
public:
    virtual TTrackedSite &Site() = 0;
    virtual void Changed() = 0;
    // What takes time or may fail. Meanwhile the wizard can't be used and keeps its page list; an error is shown. False: there was one.
    virtual bool Run(const std::function<void()> &work) = 0;
    virtual void Abandon() = 0; // closes it without a question

protected:
    ~IWizard() = default;
};

class TWizardPage : public QWidget
{
public:
    virtual void Reload() {}                     // when it comes forward, and after each Run()
    virtual bool IsComplete() const { return true; } // else Next waits

protected:
    explicit TWizardPage(IWizard &wizard) : m_wizard(wizard), m_site(wizard.Site()) {}
    bool confirmed(const QString &question) const;
    bool hasTemplates() const; // inside Run(); tells when not

    IWizard &m_wizard;
    TTrackedSite &m_site;
};

TWizardPage *PlanPage(IWizard &wizard);
TWizardPage *PasswordPage(IWizard &wizard);
TWizardPage *LocalCopyPage(IWizard &wizard);
TWizardPage *NamesPage(IWizard &wizard);
TWizardPage *CommercePage(IWizard &wizard);
TWizardPage *ExclusionsPage(IWizard &wizard);
TWizardPage *CustomTrackingPage(IWizard &wizard);
TWizardPage *AdvancedPage(IWizard &wizard);

} // namespace Trackwizard
