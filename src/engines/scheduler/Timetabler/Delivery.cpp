/*
 * Makes a task's reports, then mails them, publishes them or both. The constructor finds out what
 * is wanted and prepares m_fill, which it runs at once unless the task has several reports; then
 * send() runs it. Whatever fills m_reports comes before sendAll(), where mail goes ahead of
 * publishing. Errors pass through attempt() into `failures`, so one bad report doesn't hold up the
 * others, and `sent` records what went out.
 */
#include "Timetabler/Delivery.h"
#include "core/Coreinst.h"
#include "framework/contracts/EMail.h"
#include "framework/contracts/Renderers.h"
#include "framework/contracts/SeveralReports.h"
#include "jxFactory/Data.h"
#include "platform/objects/Text.h"

namespace Timetabler {

using namespace Timetabstub;

static QString nameOf(jxReport::IjxReport &report)
{
    return report.GetData()->Params()->GetValue("report::fullname").toString();
}

Delivery::Delivery(ITaskDefinition &definition, std::stop_token stop) : m_stop(std::move(stop))
{
    // An exception in here leaves an entry in `failures`, while hasWork() may well be false.
    attempt(tr("The reports could not be made: %1"), [&] {
        const auto task = definition.Task();
        if (!hasReports(task))
            return;
        m_mail = ReadJobMail(definition.JobId()).value_or(JobMail());
        m_publishing = definition.Publishing();
        if (!m_mail.enable && !m_publishing)
            return;
        if (m_publishing)
            m_clients = permittedClients(definition);
        m_manager = core::manager<jxReport::IreportManager>("jxReport");
        if (!m_manager)
            throw Exception(tr("The report engine is not installed."));
        const auto site = definition.Site();
        // Everything taken from `definition` is copied now, because m_fill may run in send(), long
        // after that reference was passed.
        m_fill = [this, task, ids = reportIds(task), project = site ? site->GetId() : 0, tool = definition.PluginHelper()->Info().name] {
            for (const QString &id : ids)
                attempt(tr("A report could not be made: %1"), [&] { fill(task, id, project); });
            for (const auto &report : std::as_const(m_reports)) { // whose it is decides who may read it online
                // Only an empty value is filled in; one that the report already has stays.
                if (const auto params = report->GetData()->Params(); m_publishing && params->GetValue("report::plugin").toString().isEmpty())
                    params->SetValue("report::plugin", tool);
            }
            if (m_reports.isEmpty() && failures.isEmpty())
                failures << tr("There is no report to send.");
        };
        // The exchange empties m_fill before it runs, so send() can't fill the reports a second
        // time.
        if (!query<core::ISeveralReports>(task))
            std::exchange(m_fill, {})();
    });
}

void Delivery::fill(const Ref<core::ITask> &task, const QString &id, int project)
{
    const auto report = m_manager->CreateReport(id);
    const auto params = report->GetData()->Params();
    params->SetValue("project::localid", project);
    if (m_publishing) // online, readers choose the view themselves: a tool may add the others
        params->SetValue("report::publishing", true);
    // A task with IReportableTask is asked through that, any other through IReportable with the
    // report's id. False from either leaves the report out without an entry in `failures`.
    const auto filler = query<core::IReportableTask>(task);
    if (!(filler ? filler->FillReport(report, 0) : query<core::IReportable>(task)->FillReport(id, report, 0)))
        return;
    // Without IReportable2 the report is taken as it is; with it, the task can still turn it down.
    if (const auto more = query<core::IReportable2>(task); !more || more->FillReportParams(params))
        m_reports << report;
}

void Delivery::send()
{
    if (m_fill && !m_stop.stop_requested())
        std::exchange(m_fill, {})();
    // Tested again, since a stop may have been requested while the reports were being filled.
    if (m_stop.stop_requested())
        failures << tr("The reports were not sent, since the task was stopped or the program ended.");
    else if (!m_reports.isEmpty())
        sendAll();
    m_reports.clear();
}

void Delivery::sendAll()
{
    // A failed mail ends in `failures` here, so publishing still goes ahead.
    if (m_mail.enable)
        attempt(tr("The report could not be mailed: %1"), [this] { mail(); });
    if (m_publishing)
        publish();
}

// Sends one message with all reports that have the chosen form. The others are named in
// `failures`, and if none is left, no mail goes out.
void Delivery::mail()
{
    const Guid format = rendererOf(m_mail.howToSend);
    const auto message = m_manager->CreateReportMessage();
    bool hasReport = false;
    for (const auto &report : std::as_const(m_reports)) {
        attempt(tr("A report could not be made: %1"), [&] {
            const auto renderer = query<jxReport::IreportRenderer>(report->GetRenderer(format));
            if (!renderer || !renderer->CanRender())
                throw Exception(tr("\"%1\" has no form \"%2\".").arg(nameOf(*report), captionOf(m_mail.howToSend)));
            message->Add(report);
            hasReport = true;
        });
    }
    if (!hasReport)
        return;
    try {
        // The task counts as done while the mail waits, unless its reports still have to be
        // published. onWait must be set by then, as calling an empty std::function throws.
        message->Send({.account = m_mail.account, .to = m_mail.recipients, .cc = m_mail.cc, .bcc = m_mail.bcc,
                       .subject = m_mail.subject, .body = m_mail.body, .format = format, .interactive = false, .stop = m_stop,
                       .onWait = [this] { onWait(!m_publishing); }});
    } catch (const jxEMail::EEMailPartlySent &failure) {
        // Not thrown on, so a partly sent message still counts as Mailed below. Any other
        // exception skips that line.
        failures << tr("Not everything could be mailed: %1").arg(failure.text());
    } catch (const jxEMail::EEMailInvalidAccount &) {
        throw Exception(tr("This task's e-mail account no longer exists. Please choose another one in the task's settings."));
    }
    sent.result |= Mailed;
}

void Delivery::publish()
{
    for (const auto &report : std::as_const(m_reports)) {
        attempt(tr("A report could not be published: %1"), [&] {
            const auto publishable = query<clients::IPublishableReport>(report);
            if (!publishable)
                throw Exception(tr("The online service is not installed."));
            publishable->Publish(false, m_stop);
            sent.result |= Published;
        });
    }
    // Clients are recorded only if at least one report was published.
    if (!(sent.result & Published) || m_clients.isEmpty())
        return;
    // Ids 12 and 34 give "~12~34~". With a separator at both ends, "~12~" isn't found within
    // "~112~".
    sent.clientIds = "~";
    for (const auto &client : std::as_const(m_clients))
        sent.clientIds += client->GetServerId() + '~';
    sent.clientNames = namesOf(m_clients);
}

// `failure` needs a %1, which takes the text of the exception.
void Delivery::attempt(const QString &failure, const std::function<void()> &work)
{
    try {
        work();
    } catch (...) {
        failures << failure.arg(platform::currentExceptionText());
    }
}

} // namespace Timetabler
