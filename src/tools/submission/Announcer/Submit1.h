/*
 * Declares the form that holds the submission tool together. It overrides its bases' hooks for
 * starting, closing, saving and changing the project, and keeps a TSession, the page widgets, a
 * timer and a loading flag as the state that its private steps share.
 */
#pragma once
// The submission tool's window: its tabs, its status bar, and what may be left or closed when.
#include "Announcer/Session.h"
#include "Coreforms/Plugform.h"
#include <QElapsedTimer>

class QLabel;
class QProgressBar;
class QTabWidget;

namespace Announcer {

class TManualPage;
class TResponsesPage;
class TSetupPage;

class TSubmit : public Extend<Coreforms::TPluginForm, core::IProjectForm>
{
public:
    using Extend::Extend;
    ~TSubmit() override;

    void StartUp() override;
    bool CloseQuery() override;
    bool SaveQuery(const std::function<bool()> &mayAsk) override;
    void SetProject(const Ref<core::ISiteGeneric> &project) override;

private:
    enum Section { Setup, Auto, Manual, Reports };
    enum AutoPage { SelectEngines, Submission, Responses };

    QWidget *makeStatusBar();
    TSetupPage *setupPage() const;
    bool saveAll();
    bool mayChangeProject();
    bool mayCancel();
    void submit();
    void followRun();
    void setLoading(bool loading);
    void updateStatusHints();

    // Owned by the form; it is destroyed after m_clock, since members go in reverse order of
    // declaration.
    std::unique_ptr<TSession> m_session;
    QTabWidget *m_sections = nullptr, *m_setup = nullptr, *m_auto = nullptr;
    TResponsesPage *m_responses = nullptr;
    TManualPage *m_manual = nullptr;
    // Turns null by itself once the widget is destroyed, so it has to be tested before use; the
    // plain pointers around it do not.
    QPointer<QWidget> m_projects;
    QLabel *m_time = nullptr, *m_hint = nullptr, *m_mandatory = nullptr, *m_busyText = nullptr, *m_section = nullptr;
    QProgressBar *m_busy = nullptr;
    QTimer m_clock;
    QElapsedTimer m_elapsed;
    bool m_loading = false;
};

} // namespace Announcer
