#pragma once
// Jobs and their sessions in the scheduler's database. Any thread.
#include "Timetabstub/SchedulerDb.h"
#include "Timetabstub/Schedulerutils.h"
#include "core/Log.h"
#include <QThreadPool>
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
    JobStore();
    QList<Job> jobs();
    int save(const Job &job); // its id, a new one for 0
    void remove(int job);

    int beginSession(int job, const QString &description);
    void addMessage(int session, const core::TLogItemRecord &message); // a worker stores it, with all that come meanwhile
    void endSession(int session, int job, int exitCode, const Sent &sent = {});
    QList<int> closeLeftOpen(); // sessions that a killed program didn't end; their jobs
    void dropOld(const SchedulerConfig &config);
    void close();

private:
    void write(const std::function<void(platform::Transaction &)> &work);
    void storeMessages();

    std::mutex m_storing; // keeps messages in their order; before the others
    std::mutex m_writing;
    platform::Database m_database; // its own connection: the window's readers don't wait for its disk
    std::mutex m_adding; // of what follows
    QList<std::pair<int, core::TLogItemRecord>> m_messages; // with their sessions
    QThreadPool m_worker;
};

} // namespace Timetabler
