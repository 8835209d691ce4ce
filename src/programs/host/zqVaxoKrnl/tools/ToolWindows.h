#pragma once
// The tools: how they start, their windows, and the commands for them.
#include "core/Events.h"
#include "core/Forms.h"
#include <QObject>

class QMdiArea;
class QMdiSubWindow;
class QMenu;

namespace zqVaxoKrnl {

class TTaskBar;
class THostForm;

// Opens the tool's window on the project, or brings the one forward that works there. Nothing happens when the tool needs a
// project and there is none.
void StartTool(const Ref<core::IPluginHelper> &plugin, const Ref<core::ISiteGeneric> &project);

int ReadToolLastProject(const Ref<core::IPluginHelper> &plugin); // -1: none. Without a tool: of any tool
void RunGarbageCollectors(int project);                          // every tool drops what it keeps for a deleted project

// Keeps the buttons on the task bar in step with the windows.
class TToolWindows : public QObject
{
public:
    TToolWindows(THostForm &form, TTaskBar &taskBar);
    void AddCommands();
    QList<QAction *> Features(); // an action for each tool with a button of its own, lines between the groups

private:
    void handle(const Ref<core::IPluginFormHelper> &window, int event);
    void addButton(const Ref<core::IPluginFormHelper> &window);
    void showCaption(const core::IPluginFormHelper &window);
    void activate(QMdiSubWindow *place);
    void minimize(QMdiSubWindow *place);
    void tile(Qt::Orientation direction);
    void refreshButtons();

    THostForm &m_form;
    TTaskBar &m_taskBar;
    QMdiArea &m_area;
    core::Subscription m_events, m_projects;
};

} // namespace zqVaxoKrnl
