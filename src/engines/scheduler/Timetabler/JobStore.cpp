/*
 * Keeps the scheduler's jobs, their sessions and the sessions' messages in a Firebird database.
 * Changes go through write(), one at a time, while jobs() reads in a transaction of its own.
 * addMessage() only queues; storeMessages() writes the queue in batches, on the single worker or
 * when endSession() calls it. A session runs from beginSession() to endSession(), and
 * closeLeftOpen() ends those that never got that far.
 */
#include "Timetabler/JobStore.h"
#include "core/Coreinst.h"
#include "platform/objects/Text.h"

namespace Timetabler {

using platform::Query;
using platform::Transaction;

JobStore::JobStore() : m_database(platform::openDatabase("scheduler"))
{
    // With one thread, batches are stored one after the other.
    m_worker.setMaxThreadCount(1);
}

// Queued batches still need the database, so they are waited for before it is closed.
void JobStore::close()
{
    m_worker.waitForDone();
    m_database.close();
}

// The lock is taken before the transaction begins and released after it is gone, so two writers
// never overlap. `work` must use the transaction it gets and not call write() again.
void JobStore::write(const std::function<void(Transaction &)> &work)
{
    const std::lock_guard lock(m_writing);
    Transaction transaction(m_database);
    transaction.run([&] { work(transaction); });
}

// RDB$DATABASE has exactly one row, so the generator moves by one. Generators ignore rollbacks, so
// a failed write leaves a gap in the numbers. The name becomes part of the SQL text and must be a
// constant.
static int generate(Transaction &transaction, const QString &sequence)
{
    return transaction.execute("SELECT GEN_ID(" + sequence + ", 1) FROM RDB$DATABASE").integer(0);
}

QList<Job> JobStore::jobs()
{
    Transaction transaction(m_database, Transaction::Read);
    // The columns are read by position below, so a new one belongs at the end. A job without a
    // schedule is left out by the inner join; one without a JOBPUBLISH row stays, with a null in
    // column 7.
    Query query(transaction, "SELECT J.JOB_ID, J.SITE_ID, J.PLUGIN_NAME, J.COMMENTS, J.LAST_EXIT_CODE, J.DATA,"
                             " S.ENABLED, P.JOB_ID, S.FREQ_TYPE, S.FREQ_INTERVAL, S.FREQ_SUBDAY_TYPE, S.FREQ_SUBDAY_INTERVAL,"
                             " S.FREQ_RELATIVE_INTERVAL, S.FREQ_RECURRENCE_FACTOR, S.ACTIVE_START_DATE, S.ACTIVE_START_TIME,"
                             " S.ACTIVE_END_DATE, S.ACTIVE_END_TIME, S.NEXT_RUN_DATE, S.NEXT_RUN_TIME"
                             " FROM JOBS J JOIN JOBSCHEDULES S ON S.JOB_ID = J.JOB_ID"
                             " LEFT JOIN JOBPUBLISH P ON P.JOB_ID = J.JOB_ID ORDER BY J.JOB_ID");
    QList<Job> jobs;
    while (query.next()) {
        const auto number = [&](int column) { return query.integer(column); };
        // Reads two neighbouring columns, day and time: stamp(18) takes 18 and 19.
        const auto stamp = [&](int column) { return TimeStamp::of(number(column), number(column + 1)); };
        jobs.append({.id = number(0), .site = number(1), .plugin = query.text(2), .comments = query.text(3),
                     .lastExitCode = number(4), .settings = query.bytes(5), .enabled = query.boolean(6),
                     .publishing = !query.isNull(7),
                     .schedule = {number(8), number(9), number(10), number(11), number(12), number(13), stamp(14), stamp(16)},
                     .nextRun = stamp(18)});
    }
    return jobs;
}

// An id of 0 stands for a new job, which gets the next number. The job, its schedule and its
// publishing mark are stored in one transaction.
int JobStore::save(const Job &job)
{
    int id = job.id;
    write([&](Transaction &transaction) {
        id = job.id ? job.id : generate(transaction, "GEN_JOB_ID");
        // LAST_EXIT_CODE isn't in the list, so saving a job's settings keeps it.
        transaction.execute("UPDATE OR INSERT INTO JOBS (JOB_ID, SITE_ID, PLUGIN_NAME, COMMENTS, DATA)"
                            " VALUES (:ID, :SITE, :PLUGIN, :COMMENTS, :DATA)",
                            id, job.site, job.plugin, job.comments, job.settings);
        const auto &schedule = job.schedule;
        Query query(transaction, "UPDATE OR INSERT INTO JOBSCHEDULES (JOB_ID, ENABLED, FREQ_TYPE, FREQ_INTERVAL,"
                                 " FREQ_SUBDAY_TYPE, FREQ_SUBDAY_INTERVAL, FREQ_RELATIVE_INTERVAL, FREQ_RECURRENCE_FACTOR, ACTIVE_START_DATE,"
                                 " ACTIVE_START_TIME, ACTIVE_END_DATE, ACTIVE_END_TIME, NEXT_RUN_DATE, NEXT_RUN_TIME)"
                                 " VALUES (:A, :B, :C, :D, :E, :F, :G, :H, :I, :J, :K, :L, :M, :N)");
        int parameter = 0;
        // Bound by position: these 14 values must stay in the order of the columns above.
        for (const int value : {id, int(job.enabled), schedule.freqType, schedule.freqInterval, schedule.freqSubdayType,
                                schedule.freqSubdayInterval, schedule.freqRelativeInterval, schedule.freqRecurrenceFactor,
                                schedule.activeStart.day(), schedule.activeStart.milliseconds(), schedule.activeEnd.day(),
                                schedule.activeEnd.milliseconds(), job.nextRun.day(), job.nextRun.milliseconds()})
            query.bind(parameter++, value);
        query.execute();
        // The row itself is the mark: jobs() takes a job as publishing when there is one.
        transaction.execute(job.publishing ? "UPDATE OR INSERT INTO JOBPUBLISH (JOB_ID) VALUES (:ID)"
                                           : "DELETE FROM JOBPUBLISH WHERE JOB_ID = :ID",
                            id);
    });
    return id;
}

// Messages of the job's sessions may still be queued; insertMessages() copes with that.
void JobStore::remove(int job)
{
    write([&](Transaction &transaction) { transaction.execute("DELETE FROM JOBS WHERE JOB_ID = :ID", job); });
}

int JobStore::beginSession(int job, const QString &description)
{
    int session = 0;
    write([&](Transaction &transaction) {
        session = generate(transaction, "GEN_SESSION_ID");
        // Taken once, so that day and time belong together even around midnight.
        const TimeStamp now = TimeStamp::now();
        transaction.execute("INSERT INTO JOBSESSIONS (SESSION_ID, SCHEDULE_ID, START_DATE, START_TIME, DESCRIPTION)"
                            " VALUES (:ID, :JOB, :DAY, :TIME, :DESCRIPTION)",
                            session, job, now.day(), now.milliseconds(), description.left(2000));
    });
    return session;
}

// The session may be gone, together with its job.
static void insertMessages(Transaction &transaction, const QList<std::pair<int, core::TLogItemRecord>> &messages)
{
    // Selecting from JOBSESSIONS inserts nothing when the session is gone, where plain VALUES
    // would try to. The casts are there because Firebird can't tell the type of a parameter in a
    // select list.
    Query query(transaction, "INSERT INTO JOBHISTORY (SESSION_ID, START_DATE, START_TIME, ERROR_LEVEL, ERROR_MESSAGE)"
                             " SELECT SESSION_ID, CAST(:DAY AS INT), CAST(:TIME AS INT), CAST(:LEVEL AS SMALLINT),"
                             " CAST(:TEXT AS BLOB SUB_TYPE TEXT) FROM JOBSESSIONS WHERE SESSION_ID = :ID");
    for (const auto &[session, message] : messages) {
        const TimeStamp time{message.time.date(), message.time.time()};
        // Only the low 16 bits are the level, and 0 is stored as 4: 0x10002 gives 2, 0x10000 gives
        // 4.
        const int level = message.kind & 0xffff;
        query.bind("ID", session).bind("DAY", time.day()).bind("TIME", time.milliseconds()).bind("LEVEL", level ? level : 4)
            .bind("TEXT", message.text).execute();
    }
}

// Returns without touching the database. Only the first message in an empty queue starts the
// worker; later ones join its batch until storeMessages() takes the list.
void JobStore::addMessage(int session, const core::TLogItemRecord &message)
{
    const std::lock_guard lock(m_adding);
    m_messages.append({session, message});
    if (m_messages.size() == 1)
        m_worker.start([this] { storeMessages(); });
}

void JobStore::storeMessages()
{
    // Held until the batch is written. Otherwise endSession() could find the queue empty and go on
    // while the worker is still storing that session's messages.
    const std::lock_guard storing(m_storing);
    std::unique_lock lock(m_adding);
    const auto messages = std::exchange(m_messages, {});
    // Released before the slow part, so that addMessage() doesn't wait for the database.
    lock.unlock();
    // The other caller may have taken the messages already.
    if (messages.isEmpty())
        return;
    try {
        write([&](Transaction &transaction) { insertMessages(transaction, messages); });
        // Posted after the write, so whoever listens finds the new rows.
        core::EventManager()->Channel(Timetabstub::MessagesStored)->Post({}, 0);
    } catch (...) {
        // The failure is only logged, so endSession() still goes on to store the exit code.
        qWarning("Scheduler: %s", qPrintable(platform::currentExceptionText()));
    }
}

// Writes the code to both the session and its job; callers pass one transaction, so the two can't
// disagree.
static void setExitCode(Transaction &transaction, int session, int job, int exitCode, const TimeStamp &end)
{
    transaction.execute("UPDATE JOBSESSIONS SET END_DATE = :DAY, END_TIME = :TIME, EXIT_CODE = :CODE WHERE SESSION_ID = :ID",
                        end.day(), end.milliseconds(), exitCode, session);
    transaction.execute("UPDATE JOBS SET LAST_EXIT_CODE = :CODE WHERE JOB_ID = :ID", exitCode, job);
}

// The messages are flushed before write() is entered, because storeMessages() calls write()
// itself.
void JobStore::endSession(int session, int job, int exitCode, const Sent &sent)
{
    storeMessages(); // its last ones
    write([&](Transaction &transaction) {
        setExitCode(transaction, session, job, exitCode, TimeStamp::now());
        const auto unlessEmpty = [](const QString &text) { return text.isEmpty() ? QVariant() : text; }; // an empty blob costs a read too
        transaction.execute("UPDATE JOBSESSIONS SET SEND_RESULT = :RESULT, SEND_CLIENTS_ID = :IDS, SEND_CLIENTS_NAME = :NAMES"
                            " WHERE SESSION_ID = :ID",
                            sent.result, unlessEmpty(sent.clientIds), unlessEmpty(sent.clientNames), session);
    });
}

// Must run before any session is begun: one that is still running also has exit code 0 and would
// be closed.
QList<int> JobStore::closeLeftOpen()
{
    QList<int> jobs;
    write([&](Transaction &transaction) {
        QList<std::pair<int, int>> sessions;
        // The list is complete before anything changes, since setExitCode() alters the very rows
        // that this query selects.
        for (Query open(transaction, "SELECT SESSION_ID, SCHEDULE_ID FROM JOBSESSIONS WHERE EXIT_CODE = 0 ORDER BY SESSION_ID"); open.next();)
            sessions.append({open.integer(0), open.integer(1)});
        for (const auto &[session, job] : sessions) {
            insertMessages(transaction, {{session, {.text = tr("The program ended before the task did."), .kind = 2}}});
            setExitCode(transaction, session, job, core::FailedOrCancelled, {}); // nobody knows when
            // A job with several open sessions appears once for each.
            jobs.append(job);
        }
    });
    return jobs;
}

void JobStore::dropOld(const SchedulerConfig &config)
{
    write([&](Transaction &transaction) {
        if (config.clear_P) { // the clock may be ahead just now, so ages count from the last day before
            // If the last day before today with a session is 100 and 30 days are kept, finished
            // sessions up to day 70 go. Without an earlier day the maximum is null, and nothing is
            // deleted.
            transaction.execute("DELETE FROM JOBSESSIONS WHERE EXIT_CODE <> 0 AND START_DATE <="
                                " (SELECT MAX(START_DATE) FROM JOBSESSIONS WHERE START_DATE < :TODAY) - :DAYS",
                                TimeStamp::now().day(), config.clear_P_value);
        }
        if (config.clear_Q) {
            // With sessions 1 to 10 and a count of 3, 10, 9 and 8 are skipped and those up to 7
            // go, unless still open. With no more sessions than the count, the subquery is empty
            // and nothing is deleted. The count covers all jobs together; Firebird rejects a
            // negative SKIP, hence qMax().
            transaction.execute("DELETE FROM JOBSESSIONS WHERE EXIT_CODE <> 0 AND SESSION_ID <="
                                " (SELECT FIRST 1 SKIP (:COUNT) SESSION_ID FROM JOBSESSIONS ORDER BY SESSION_ID DESC)",
                                qMax(0, config.clear_Q_value));
        }
    });
}

} // namespace Timetabler
