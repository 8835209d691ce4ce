#pragma once
// The scheduled tasks, as a table of projects against tools. It knows no widget.
#include "scheduler/TaskFilter.h"
#include <deque>

namespace scheduler {

class TaskMap
{
public:
    struct Task
    {
        Definition definition;
        bool passes = true;
        std::optional<QString> description{}; // of its ITask, once it was needed
    };
    struct Cell
    {
        std::vector<Task *> all{}, passing{};
    };
    struct Project
    {
        Ref<core::ISiteGeneric> site;
        int id, folder;
        QString name, url, folderName;
        std::vector<Cell> cells; // by tool
    };

    TaskFilter filter;
    bool onlyWithTasks = false;
    QString search;
    bool isFiltered() const { return filter.id != TaskFilter::AllTasks || onlyWithTasks || !search.isEmpty(); }

    void read(bool describesAnew = true); // projects and tasks: what pointed to them dangles
    bool judge(); // all tasks by the filter, in their present state; true: any has come or gone
    bool shows(const Project &project) const;

    const QList<Ref<core::IPluginHelper>> &tools() const { return m_tools; }
    const std::deque<Project> &projects() const { return m_projects; }

    static const QString &describe(Task &task); // makes its ITask the first time
    void forgetDescription(const Definition &definition);

private:
    QList<Ref<core::IPluginHelper>> m_tools;
    std::deque<Project> m_projects; // those of a folder together
    std::deque<Task> m_tasks;
};

} // namespace scheduler
