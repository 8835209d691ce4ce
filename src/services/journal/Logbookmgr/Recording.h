#pragma once
// What the journal's manager is made of. Tests give it a clock of their own.
#include "Logbookmgr/JournalCommon.h"

namespace Logbookmgr {

using Clock = std::function<Moment()>;

// The base of records and notes.
class TJournalIdent : public Object<IJournalIdent>
{
public:
    TJournalIdent(const QString &plugin, int project, TaskType type) : m_plugin(plugin), m_project(project), m_type(type) {}
    explicit TJournalIdent(const IJournalEventInfo &info)
        : TJournalIdent(info.GetPluginHelper()->Info().name, info.GetSite() ? info.GetSite()->GetId() : NoProject, info.GetKind()) {}

    QString GetPluginName() const override { return m_plugin; }
    int GetProjectId() const override { return m_project; }
    TaskType GetTaskType() const override { return m_type; }

private:
    const QString m_plugin;
    const int m_project;
    const TaskType m_type;
};

Ref<IJournal> CreateJournal(const Clock &clock);
Ref<IJournalHelper> CreateHelper(); // registers the list of its pictures
Ref<IJournalTaskManager> CreateTaskManager();
Ref<IJournalNotesManager> CreateNotesManager(const Clock &clock);
Ref<IJournalStatistic> CreateStatistic(const Clock &clock);

inline constexpr char HelperName[] = "journal.helper", ImagesName[] = "journal.images";

} // namespace Logbookmgr
