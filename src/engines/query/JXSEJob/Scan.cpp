#include "JXSEJob/Scan.h"
#include <algorithm>
#include <numeric>
#include <tuple>

using namespace JXSEJobCmn;

namespace JXSEJob {

static auto key(const TSEWorkProgressDetailRecord &task)
{
    return std::tuple(task.PhraseIndex, task.SeId, task.LocationIndex);
}

static QList<TSEWorkProgressDetailRecord> tasksOf(const TSEWorkStartData &start)
{
    QList<TSEWorkProgressDetailRecord> tasks;
    for (int phrase = 0; phrase < start.Phrases.size(); ++phrase) {
        for (const int engine : start.SeIds)
            tasks.append({.SeId = engine, .PhraseIndex = phrase});
        for (int location = 0; location < start.Locations.size(); ++location)
            tasks.append({.SeId = start.Locations[location].SeId, .PhraseIndex = phrase, .LocationIndex = location});
    }
    std::ranges::sort(tasks, {}, key);
    const auto isRepeated = [](const auto &a, const auto &b) { return key(a) == key(b); };
    tasks.erase(std::unique(tasks.begin(), tasks.end(), isRepeated), tasks.end());
    return tasks;
}

TSEWorkProgressRecord Progress::ReadProgress() const
{
    const std::lock_guard lock(m_guard);
    return m_record;
}

QList<int> Scan::plan(const TSEWorkStartData &wanted)
{
    start = wanted;
    const auto planned = tasksOf(start);
    const TSEWorkProgressRecord &kept = progress->record();
    if (start.Retry.isEmpty() || kept.Phrases != start.Phrases || !std::ranges::equal(kept.Details, planned, {}, key, key)) {
        tasks = QList<Task>(planned.size());
        progress->change([&](TSEWorkProgressRecord &record) {
            record = {.Tasks = int(planned.size()), .Phrases = start.Phrases, .Details = planned};
        });
    }
    QList<int> run;
    for (const TSEWordSearch &retry : std::as_const(start.Retry))
        run += QuickFindSEProgressDetail(retry.SeId, retry.PhraseIndex, kept, retry.LocationIndex);
    std::ranges::sort(run);
    run.erase(std::unique(run.begin(), run.end()), run.end());
    run.removeOne(-1);
    if (start.Retry.isEmpty()) {
        run.resize(planned.size());
        std::iota(run.begin(), run.end(), 0);
    }
    progress->change([&](TSEWorkProgressRecord &record) {
        for (const int task : std::as_const(run)) {
            TSEWorkProgressDetailRecord &detail = record.Details[task];
            if (detail.State == tsDone) { // nothing is left to go on with
                tasks[task] = {};
                detail.Steps = 0;
            }
            detail.State = tsWaiting;
        }
    });
    count();
    return run;
}

void Scan::count()
{
    progress->change([&](TSEWorkProgressRecord &record) {
        record.TasksDone = record.Steps = record.StepsDone = 0;
        for (int i = 0; i < tasks.size(); ++i) {
            const TSEWorkProgressDetailRecord &detail = std::as_const(record.Details)[i];
            record.TasksDone += detail.State == tsDone || detail.State == tsFailed;
            record.StepsDone += detail.Steps;
            record.Steps += detail.State == tsDone ? detail.Steps : std::max(detail.Steps, std::as_const(tasks)[i].depth);
        }
        record.Percent = record.Tasks ? 100.0 * record.TasksDone / record.Tasks : 0;
    });
}

} // namespace JXSEJob
