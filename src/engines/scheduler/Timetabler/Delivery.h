#pragma once
// The way of a finished run's reports to those who wait for them.
#include "Timetabler/JobStore.h"
#include "Timetabstub/SchedulerDb.h"
#include "Timetabstub/TaskReports.h"
#include "framework/contracts/Report.h"

namespace Timetabler {

class Delivery
{
public:
    // Main thread: the task fills its reports, if anybody wants them. Several long ones wait for send().
    Delivery(Timetabstub::ITaskDefinition &definition, std::stop_token stop);
    bool hasWork() const { return m_fill || !m_reports.isEmpty(); }
    // On one worker, which also lets go of the reports: their scripts belong to the thread that prepares them.
    void send();
    std::function<void(bool isTaskDone)> onWait; // for the mail server, while it sends: whether the task isn't needed any more

    QStringList failures;
    Sent sent;

private:
    void fill(const Ref<core::ITask> &task, const QString &id, int project);
    void sendAll();
    void mail();
    void publish();
    void attempt(const QString &failure, const std::function<void()> &work);

    const std::stop_token m_stop;
    Timetabstub::JobMail m_mail;
    bool m_publishing = false;
    Timetabstub::Clients m_clients;
    Ref<jxReport::IreportManager> m_manager;
    QList<Ref<jxReport::IjxReport>> m_reports;
    std::function<void()> m_fill;
};

} // namespace Timetabler
