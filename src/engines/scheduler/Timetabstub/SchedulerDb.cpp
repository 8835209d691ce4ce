/*
 * Opens the scheduler's database on first use and keeps the mail settings of jobs in its table
 * JOBMAIL. The functions that read and write them get the connection from SchedulerDatabase, so
 * whichever runs first opens it; the two that read add a read transaction of their own. The number
 * of a HowToSend is what is stored, and it also indexes the lists of renderers and captions.
 */
#include "Timetabstub/SchedulerDb.h"
#include "framework/contracts/Renderers.h"
#include "platform/objects/Text.h"
#include <mutex>

namespace Timetabstub {

using platform::Query, platform::Transaction;

static std::mutex opening;
static platform::Database *database = nullptr; // no static object: at the process's end the database engine may be gone

platform::Database &SchedulerDatabase()
{
    // The lock covers the opening and the closing, not the use of the returned reference, so the
    // database may be closed only when nobody works with it. A call after that opens it anew.
    const std::lock_guard lock(opening);
    if (!database)
        database = new platform::Database(platform::openDatabase("scheduler"));
    return *database;
}

void CloseSchedulerDatabase()
{
    const std::lock_guard lock(opening);
    delete std::exchange(database, nullptr);
}

Guid rendererOf(HowToSend how)
{
    using namespace jxReport;
    // In the order of HowToSend, like the captions below; a new form needs an entry in both.
    const Guid renderers[] = {IreportRendererMSG::iid, IreportRendererMHT::iid, IreportRendererExcel::iid, IreportRendererCSV::iid};
    return renderers[int(how)];
}

QString captionOf(HowToSend how)
{
    return QStringList{tr("Embedded HTML"), tr("Attached .mht"), tr("Attached .xls"), tr("Attached .csv")}[int(how)];
}

std::optional<JobMail> ReadJobMail(int job)
{
    Transaction transaction(SchedulerDatabase(), Transaction::Read);
    Query query(transaction, "SELECT ENABLE, RECIPIENTS, CC, BCC, SUBJECT, BODY, HOWTOSEND, ACCOUNTID FROM JOBMAIL WHERE JOBID = :JOB", job);
    if (!query.next())
        return {};
    const int how = query.integer(6);
    // A stored number outside the enum, such as 4, becomes 0, Embedded, since it would index past
    // the end of those lists.
    return JobMail{query.boolean(0), query.text(1), query.text(2), query.text(3), query.text(4), query.text(5),
                   HowToSend(how >= 0 && how <= int(HowToSend::AttachedCsv) ? how : 0), query.integer(7)};
}

void WriteJobMail(int job, const JobMail &mail)
{
    // Writes the whole row, so whoever changes one field must pass the others as they were read.
    platform::execute(SchedulerDatabase(),
                      "UPDATE OR INSERT INTO JOBMAIL (JOBID, ENABLE, RECIPIENTS, CC, BCC, SUBJECT, BODY, HOWTOSEND, ACCOUNTID)"
                      " VALUES (:JOB, :ENABLE, :RECIPIENTS, :CC, :BCC, :SUBJECT, :BODY, :HOW, :ACCOUNT)",
                      {{"JOB", job}, {"ENABLE", int(mail.enable)}, {"RECIPIENTS", mail.recipients}, {"CC", mail.cc}, {"BCC", mail.bcc},
                       {"SUBJECT", mail.subject}, {"BODY", mail.body}, {"HOW", int(mail.howToSend)}, {"ACCOUNT", mail.account}});
}

QSet<int> mailingJobs()
{
    Transaction transaction(SchedulerDatabase(), Transaction::Read);
    QSet<int> jobs;
    for (Query query(transaction, "SELECT JOBID FROM JOBMAIL WHERE ENABLE <> 0"); query.next();)
        jobs.insert(query.integer(0));
    return jobs;
}

} // namespace Timetabstub
