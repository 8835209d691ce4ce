#pragma once
// What the tabs of the submission window share: the project's data, its run, and word of what has changed.
#include "Announcer/Directories.h"
#include "Announcetask/Sub_task.h"
#include "core/Events.h"
#include "platform/objects/Text.h"
#include "zqStSkinTree/TreeCtrl.h"
#include <QTimer>

namespace Announcer {

using namespace Announcetask;
inline const QString PluginName = "Submission";

enum TChange {
    ProjectChanged = 1, // another one is open
    DetailsChanged = 2,
    PagesChanged = 4, // the list, or whether it counts
    EnginesChanged = 8,
    RulesChanged = 16,
    HistoryChanged = 32,
    RunChanged = 64,
    DirectoriesChanged = 128
};

class TSession : public QObject
{
    Q_OBJECT

public:
    explicit TSession(const Ref<core::IPluginHelper> &helper);
    ~TSession() override;

    const TEngineData Knowledge;
    TUsersSE Own{Knowledge};

    void Open(const Ref<core::ISiteGeneric> &project);
    TProjectData &Data() const { return *m_data; }
    void Tell(int changes);
    void LogSubmitMessage(const QString &text, int kind) const;

    QList<const TSubData *> ChosenEngines() const;
    const TEngineSubmitState &GetEngineSubmitState(const TSubData &engine);
    QString SubmissionSummary();
    TStatistic ReadManualRecord(const QString &name) const; // without a status there is at most a note
    QString StatusName(const TStatistic &record) const;     // of one by hand

    void StartAutoSubmission();
    void StopAutoSubmission();
    bool AutoRunning() const { return m_task != nullptr; }
    bool IsStopping() const { return m_task && m_task->Status() == core::StopPending; }
    bool ManualRunning() const { return m_manualRunning; }
    void SetManualRunning(bool running);

Q_SIGNALS:
    void runChanged(); // before the pages read the database, which may fail
    void changed(int changes);
    void statusText(const QString &text);
    void notice(const QString &text);
    void dataMissing();
    void busy(bool is); // with loading a page

private:
    void hear(int code, const QString &text);
    void tellFailure(TDateTime since);

    const Ref<core::IPluginHelper> m_helper;
    Ref<core::ISiteGeneric> m_project;
    std::unique_ptr<TProjectData> m_data;
    std::map<QString, TEngineSubmitState> m_states;
    Ref<TSubTask> m_task;
    bool m_manualRunning = false;
    QTimer m_results; // many come each second
    core::Subscription m_status, m_messages, m_records, m_directories;
};

// A page that shows some of the session, and catches up with it only while it can be seen.
class TSessionPage : public QWidget
{
protected:
    TSessionPage(TSession &session, int helpContext, int follows);
    virtual void Rebuild(int changes) = 0;
    void showEvent(QShowEvent *) override { catchUp(); }
    TProjectData &Data() const { return m_session.Data(); }

    TSession &m_session;

private:
    void catchUp();

    int m_missed = ~0;
};

// What the pages have in common.
using zqStSkinTree::TCell, zqStSkinTree::TNode, zqStSkinTree::TTree;
TCell PageCell(const TPagePath &page, const QString &text);
TCell DateCell(TDateTime date, const QString &none = "--");
TCell ResultCell(TDateTime date, bool result); // of an automatic submission
QString TemplateFile(const QString &name);
bool Confirm(QWidget *page, const QString &question, bool isWarning = false);

} // namespace Announcer
