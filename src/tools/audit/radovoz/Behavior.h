#pragma once
// How a site talks to its owner, the window or the scheduled task.
#include "core/Logmessages.h"
#include "core/Tasks.h"
#include <QDeadlineTimer>

namespace radovoz {

// The project, as it was when the site was opened.
struct TPropertyContainer
{
    int ID = 0;
    QString URL{};

    static TPropertyContainer Of(const core::ISiteGeneric &project) { return {project.GetId(), project.GetUrl()}; }
};

enum class TScanMode { New = 1, Selected = 4, Continue = 5, Bad = 7 };
enum class TActivity { Idle, Reading, Scanning, Recounting, Reporting, Saving }; // a site does one thing at a time

struct TScanOutcome
{
    TScanMode mode = TScanMode::New;
    bool stopped = false;     // before its end
    bool tooLarge = false;    // it was stopped since the computer has no memory for more pages
    bool failed = false;      // an error of ours, which was logged: the results may be incomplete
    bool unreachable = false; // from the beginning, or from some moment on: then it may go on

    bool Succeeded() const { return !stopped && !failed && !unreachable; }
};

class TSiteBehavior
{
public:
    virtual ~TSiteBehavior() = default;

    // Any thread.
    virtual void ShowMessage(const core::LogText &text, int kind) = 0; // a core::LogKind
    virtual void Alarm(const core::LogText &text) { ShowMessage(text, core::LogWarning); } // of what keeps visitors away
    virtual void SignalProgress(int /*percent*/) {}
    virtual bool MayAskForLogins() const { return false; }

    // The main thread. With the last three the site is idle again: they may begin the next thing, or destroy it.
    virtual void ActivityChanged(TActivity) {}
    virtual void OptionsChanged() {}   // TConfig::Options() were read again
    virtual void OptionsPostponed() {} // they were changed during a scan
    virtual void SessionLoaded(bool /*isOpen*/) {}
    virtual void ScanEnded(const TScanOutcome &) {}
    virtual void Recounted() {}
};

// Messages go to the host's log.
class TFormBehavior : public TSiteBehavior
{
public:
    explicit TFormBehavior(int project) : m_project(project) {}
    void ShowMessage(const core::LogText &text, int kind) override;
    bool MayAskForLogins() const override { return true; }
    void OptionsPostponed() override;

private:
    const int m_project;
    QDeadlineTimer m_quiet; // one save of the settings dialog tells of several changes
};

// Messages and progress go to the scheduler. An alarm is a notification as well, since few open the scheduler's history.
class TScheduledBehavior : public TSiteBehavior
{
public:
    explicit TScheduledBehavior(const Ref<core::ITask> &task) : m_task(task) {}
    void ShowMessage(const core::LogText &text, int kind) override;
    void Alarm(const core::LogText &text) override;
    void SignalProgress(int percent) override;

private:
    const std::weak_ptr<core::ITask> m_task; // which owns this
};

} // namespace radovoz
