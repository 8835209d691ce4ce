#pragma once
// The runs that the engine has recorded.
#include "Timetabstub/Scheduler.h"
#include "Timetabstub/SchedulerDb.h"

namespace scheduler {

struct Session
{
    int id = 0, project = 0;
    QString plugin{};
    Timetabstub::TimeStamp start{}, end{};
    int exitCode = 0; // 0 while it runs
    int sendResult = 0;
    QString description{}, clients{};
};

// What is empty lets all through.
struct SessionFilter
{
    int project = 0;
    QString client{}; // its id on the online service
    QDate from{}, to{};
    bool errorsOnly = false;
};
std::vector<Session> readSessions(const SessionFilter &filter); // the newest first
int latestSession(int job); // 0: it has none

struct SessionMessage
{
    qint64 id = 0; // rising
    Timetabstub::TimeStamp time{};
    int level = 0;
    QString html{};
};
std::vector<SessionMessage> readMessages(platform::Transaction &transaction, int session, qint64 after, int most); // or a batch more

} // namespace scheduler
