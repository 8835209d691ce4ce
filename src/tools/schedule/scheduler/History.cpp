#include "scheduler/History.h"

namespace scheduler {

using platform::Query, platform::Transaction;
using Timetabstub::SchedulerDatabase, Timetabstub::TimeStamp;

// Joined and sorted here, and with no more of the description than a cell shows: the database carries it at its declared width.
std::vector<Session> readSessions(const SessionFilter &filter)
{
    Transaction transaction(SchedulerDatabase(), Transaction::Read);
    QHash<int, std::pair<int, QString>> jobs;
    for (Query query(transaction, "SELECT JOB_ID, SITE_ID, PLUGIN_NAME FROM JOBS"); query.next();)
        jobs[query.integer(0)] = {query.integer(1), query.text(2)};

    QString conditions = "1 = 1";
    QVariantMap parameters;
    const auto narrow = [&](const char *condition, const QVariantMap &values = {}) {
        conditions += QString(" AND ") + condition;
        parameters.insert(values);
    };
    if (filter.project)
        narrow("SCHEDULE_ID IN (SELECT JOB_ID FROM JOBS WHERE SITE_ID = :SITE)", {{"SITE", filter.project}});
    if (!filter.client.isEmpty())
        narrow("SEND_CLIENTS_ID CONTAINING :CLIENT", {{"CLIENT", '~' + filter.client + '~'}});
    if (filter.from.isValid())
        narrow("START_DATE BETWEEN :SINCE AND :UNTIL", {{"SINCE", TimeStamp{filter.from}.day()}, {"UNTIL", TimeStamp{filter.to}.day()}});
    if (filter.errorsOnly)
        narrow("(EXIT_CODE IN (3, 4) OR EXISTS (SELECT 1 FROM JOBHISTORY H" // a run with a few unanswered queries ends as 2
               " WHERE H.SESSION_ID = JOBSESSIONS.SESSION_ID AND H.ERROR_LEVEL < 4))");
    Query query(transaction, "SELECT SESSION_ID, SCHEDULE_ID, START_DATE, START_TIME, END_DATE, END_TIME, EXIT_CODE, SEND_RESULT,"
                             " CAST(LEFT(DESCRIPTION, 250) AS VARCHAR(250)), SEND_CLIENTS_NAME FROM JOBSESSIONS WHERE " + conditions);
    for (const auto &[name, value] : parameters.asKeyValueRange())
        query.bind(name, value);

    std::vector<Session> sessions;
    const auto stamp = [&](int column) { return TimeStamp::of(query.integer(column), query.integer(column + 1)); };
    while (query.next()) {
        if (const auto job = jobs.constFind(query.integer(1)); job != jobs.constEnd()) {
            sessions.push_back({query.integer(0), job->first, job->second, stamp(2), stamp(4), query.integer(6), query.integer(7),
                                query.text(8), query.text(9)});
        }
    }
    std::ranges::sort(sessions, std::greater(), [](const Session &each) { return std::tuple(each.start.date, each.start.time, each.id); });
    return sessions;
}

int latestSession(int job)
{
    Transaction transaction(SchedulerDatabase(), Transaction::Read);
    Query query(transaction, "SELECT MAX(SESSION_ID) FROM JOBSESSIONS WHERE SCHEDULE_ID = :JOB", job);
    return query.next() ? query.integer(0) : 0;
}

// A batch that is committed in the middle of a query shows only its later messages there. So the first query just finds the portion's
// end: once that is visible, all before it is too.
std::vector<SessionMessage> readMessages(Transaction &transaction, int session, qint64 after, int most)
{
    const QString newer = " FROM JOBHISTORY WHERE SESSION_ID = :SESSION AND ID > :AFTER_ID";
    Query end(transaction, "SELECT MAX(ID) FROM (SELECT FIRST (:MOST) ID" + newer + " ORDER BY ID)");
    end.bind("MOST", most).bind("SESSION", session).bind("AFTER_ID", after).next();
    Query query(transaction, "SELECT ID, START_DATE, START_TIME, ERROR_LEVEL, ERROR_MESSAGE" + newer + " AND ID <= :LAST_ID ORDER BY ID");
    query.bind("SESSION", session).bind("AFTER_ID", after).bind("LAST_ID", end.large(0));
    std::vector<SessionMessage> messages;
    while (query.next())
        messages.push_back({query.large(0), TimeStamp::of(query.integer(1), query.integer(2)), query.integer(3), query.text(4)});
    return messages;
}

} // namespace scheduler
