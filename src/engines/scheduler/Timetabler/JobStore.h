#pragma once
// Jobs and their sessions in the scheduler's database. Any thread.
#include "Timetabstub/SchedulerDb.h"
#include "Timetabstub/Schedulerutils.h"
#include "core/Log.h"
#include <mutex>

namespace Timetabler {

using Timetabstub::SchedulerConfig;
using Timetabstub::TimeStamp;

struct Job
{
    int id = 0, site = 0;
    QString plugin, comments{};
    int lastExitCode = 0; // written by endSession()
    QByteArray settings{}; // of the task
    bool enabled = true, publishing = false;
    Timetabstub::Schedule schedule{};
    TimeStamp nextRun{};
};

// Where a session's reports went.
struct Sent
{
    int result = 0; // bits of Timetabstub::SendResult
    QString clientIds{}, clientNames{}; // "~3~7~"; "first, second"
};

class JobStore
{
public:
    QList<Job> jobs();
    int save(const Job &job); // its id, a new one for 0
    void remove(int job);

    int beginSession(int job, const QString &description);
    void addMessage(int session, const core::TLogItemRecord &message);
    void endSession(int session, int job, int exitCode, const Sent &sent = {});
    void closeLeftOpen(); // sessions that a killed program didn't end
    void dropOld(const SchedulerConfig &config);

private:
    void write(const std::function<void(platform::Transaction &)> &work);

    std::mutex m_writing;
};

} // namespace Timetabler
