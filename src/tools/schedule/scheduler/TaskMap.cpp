/*
 * Builds the table of projects against tools and works out which tasks the filter lets through.
 * Reading collects projects and tasks and ends by judging them, which fills the passing list of
 * each cell; whether a project is shown depends on those lists. Cells hold pointers to the tasks
 * kept here, so they last only until the next reading. Short descriptions are made when first
 * asked for and can be carried over a reading by job id.
 */
#include "scheduler/TaskMap.h"
#include "platform/network/Urls.h"
#include "platform/objects/Typed.h"
#include "Timetabstub/SchedulerDb.h"
#include "core/Coreinst.h"
#include "zqVaxoCtrls/uProjectTree.h"

namespace scheduler {

void TaskMap::read(bool describesAnew)
{
    QHash<int, std::optional<QString>> descriptions; // hundreds of them take seconds
    if (!describesAnew) {
        for (const Task &task : m_tasks)
            descriptions[task.definition->JobId()] = task.description;
    }
    m_tools = core::PluginManager()->Extensions(core::ITask::iid);
    m_projects.clear();
    m_tasks.clear();
    QHash<int, Project *> byId;
    const QHash<int, QString> captions = zqVaxoCtrls::ProjectCaptions();
    for (const auto &site : core::SiteManager()->Projects()) {
        const auto place = query<core::ISiteFolderInfo>(site);
        m_projects.push_back({site, site->GetId(), place->GetFolderId(), captions[site->GetId()], platform::readableUrl(site->GetUrl()),
                              place->GetFolderDescription(), std::vector<Cell>(size_t(m_tools.size()))});
        // Pointers to elements of a deque survive push_back, which those in a vector might not.
        // The cells rely on the same for m_tasks.
        byId[m_projects.back().id] = &m_projects.back();
    }
    for (const Definition &definition : definitions(*engine()->ScheduleManager())) {
        Project *project = definition->Site() ? byId.value(definition->Site()->GetId()) : nullptr;
        const qsizetype tool = m_tools.indexOf(definition->PluginHelper());
        // Left out are tasks without a listed project, tasks whose tool isn't among the
        // extensions, and transient ones. The index of the tool is also that of its cell.
        if (project && tool >= 0 && !definition->IsTransient())
            project->cells[size_t(tool)].all.push_back(&m_tasks.emplace_back(Task{definition, true, descriptions.value(definition->JobId())}));
    }
    judge();
}

bool TaskMap::judge()
{
    // The mailing jobs are fetched only for a filter that asks about them.
    const QSet<int> mailing = filter.byemail ? Timetabstub::mailingJobs() : QSet<int>();
    bool changed = false;
    for (Project &project : m_projects) {
        for (Cell &cell : project.cells) {
            cell.passing.clear();
            for (Task *task : cell.all) {
                const bool passes = filter.passes(*task->definition, mailing);
                // Stores the new verdict and compares it with the old one in a single step.
                changed |= std::exchange(task->passes, passes) != passes;
                if (passes)
                    cell.passing.push_back(task);
            }
        }
    }
    return changed;
}

bool TaskMap::shows(const Project &project) const
{
    // The search looks at the project's name, folder and address, not at its tasks.
    const auto has = [this](const QString &text) { return platform::hasTyped(text, search); };
    return (!onlyWithTasks || std::ranges::any_of(project.cells, [](const Cell &cell) { return !cell.passing.empty(); }))
        && (search.isEmpty() || has(project.name) || has(project.folderName) || has(project.url));
}

const QString &TaskMap::describe(Task &task)
{
    if (!task.description) {
        try {
            task.description = task.definition->Task()->GetShortDescription();
        } catch (...) { // its run and its dialog tell why
            // The empty text is remembered like any other, so a failing task isn't tried again at
            // each call, only after forgetDescription or a full reading.
            task.description = QString();
        }
    }
    return *task.description;
}

void TaskMap::forgetDescription(const Definition &definition)
{
    for (Task &task : m_tasks) {
        if (task.definition == definition)
            task.description.reset();
    }
}

} // namespace scheduler
