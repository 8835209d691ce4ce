#pragma once
// The main window's side of what works beside the tools: scheduler, journal, notifications, dashboard, clients, support. What isn't installed
// has no command.
#include "core/Events.h"

class QToolButton;

namespace zqVaxoKrnl {

class THostForm;
class TTaskBar;

class TServices
{
public:
    explicit TServices(THostForm &form);
    ~TServices();
    void ShowStatus(TTaskBar &taskBar); // once the menus are there
    void Activate();                    // after the start: the scheduler goes on, as its settings say
    void Reactivate() const;            // on or off, as that left it
    static void SaveLayout();

private:
    void addScheduler();
    void addJournal();
    void addNotifications();
    void schedulerStatus(bool active, const QVariant &counts);

    THostForm &m_form;
    QToolButton *m_scheduler = nullptr;
    core::Subscription m_status;
    bool m_wasActivated = false;
};

} // namespace zqVaxoKrnl
