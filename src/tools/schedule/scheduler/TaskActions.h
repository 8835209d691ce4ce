#pragma once
// The commands for the tasks that are selected in the map. Events never change which these are.
#include "scheduler/Common.h"
#include <QObject>

class QAction;
class QMenu;

namespace scheduler {

class MapTree;

class TaskActions : public QObject
{
public:
    explicit TaskActions(MapTree &tree); // it owns them
    void updateStates();

    std::function<void(const Definition &)> OnShowHistory;
    std::function<void()> OnDeleted;

private:
    QAction *add(const char *name, const QString &text, void (TaskActions::*command)(), const QKeySequence &keys = {});
    Definition single() const; // none unless exactly one is selected
    bool confirmed(const QString &question, const QList<Definition> &tasks);
    bool mayStart(const QList<Definition> &tasks);

    void addTask(const Ref<core::IPluginHelper> &tool, const Ref<core::ISiteGeneric> &project);
    void edit();
    void toggleEnabled();
    void showHistory();
    void run();
    void stop();
    void pause();
    void resume();
    void remove();
    void selectAll();
    void startAll();
    void stopAll();
    void openTool();

    MapTree &m_tree;
    QAction *cmEnabled, *cmSyncHistory, *cmEdit, *cmRun, *cmStop, *cmPause, *cmResume, *cmDelete;
};

} // namespace scheduler
