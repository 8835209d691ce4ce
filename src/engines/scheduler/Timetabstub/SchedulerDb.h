#pragma once
// The scheduler's database, for the engine and its window. Any thread.
#include "platform/database/Database.h"
#include "platform/objects/Interface.h"
#include <QSet>
#include <optional>

namespace Timetabstub {

// The shared connection, opened on first use. Each user makes a platform::Transaction of its own.
platform::Database &SchedulerDatabase();
void CloseSchedulerDatabase(); // by the engine, when it ends

enum class HowToSend { Embedded, AttachedMht, AttachedXls, AttachedCsv };
Guid rendererOf(HowToSend how); // of the report engine
QString captionOf(HowToSend how);

// How a job's reports are mailed after each run.
struct JobMail
{
    bool enable = false;
    QString recipients{}, cc{}, bcc{}, subject{}, body{};
    HowToSend howToSend = HowToSend::Embedded;
    int account = -1; // none chosen

    bool operator==(const JobMail &) const = default;
};
std::optional<JobMail> ReadJobMail(int job); // none: never written
void WriteJobMail(int job, const JobMail &mail);
QSet<int> mailingJobs();

// The engine posts on this channel when it has stored messages of running tasks.
inline constexpr char MessagesStored[] = "scheduler::messages";

enum SendResult { Published = 1, Mailed = 2 }; // the bits of a session's SEND_RESULT

} // namespace Timetabstub
