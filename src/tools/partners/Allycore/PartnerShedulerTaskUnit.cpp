/*
 * Carries out one scheduled task with one worker at a time and reports its messages, progress and
 * end to the scheduler. TaskStart opens the project and picks search, contact or checkLinks; these
 * test what the job needs, make a worker and hand it to run, which connects its signals and starts
 * it. The worker's end comes back through a callback that either starts a second worker or ends in
 * finish. Stop, pause and continue act on m_worker, the current one, while m_lastError holds the
 * last text of kind Error for notify to repeat.
 */
#include "Allycore/PartnerShedulerTaskUnit.h"
#include "Allycore/AutoMailEngine.h"
#include "Allycore/CheckAgreement.h"
#include "Allycore/KernelProfiles.h"
#include "Allycore/PartnerToolsUnit.h"
#include "Allycore/ScanDetailsJob.h"
#include "Allycore/SearchEngine.h"
#include "core/Logmessages.h"
#include "jxplugincommon/jxplugincommon.h"
#include "platform/objects/Text.h"

using jxplugincommon::EventChannelNotify;

namespace Allycore {

// Both serve as the code of a channel message and as the kind of a log message, and the two may
// differ: a cancellation has the code Information and the kind Error.
constexpr int Error = 2, Information = 4;

// Only looks the project up, so that asking about a task doesn't create one; TaskStart uses
// OpenProject, which does.
int ProjectOfTask(const core::ITask &task)
{
    const auto site = task.GetSite();
    return site ? FindProject(site->GetId(), site->GetUrl()) : 0;
}

// Joins key=value entries with semicolons. An entry with a blank, quote or semicolon is quoted as
// a whole with its quotes doubled, so the profile My "best" becomes "profile=My ""best""".
QString TPartnerTask::GetShortDescription()
{
    const auto entry = [](QString text) {
        const bool isPlain = std::ranges::none_of(text, [](QChar c) { return c <= u' ' || c == u'"' || c == u';'; });
        return isPlain ? text : '"' + text.replace('"', "\"\"") + '"';
    };
    const TPartnerTaskConfig &config = TaskConfig();
    // Indexed by TPartnerTaskType, so the order has to follow the enum. ttTest lies beyond the
    // end, gets an empty caption and so no entry.
    const QStringList captions{tr("Search for potential partners"), tr("Send email to potential partner"), tr("Check partnership terms")};
    QStringList entries;
    if (const QString caption = captions.value(config.TaskType); !caption.isEmpty())
        entries += entry("report=" + caption);
    if (config.TaskType == ttSearch && !config.ProfileName.isEmpty())
        entries += entry("profile=" + config.ProfileName);
    return entries.join(';');
}

// Gives the first obstacle for the task's type, or an empty text when there is none, which is what
// IsValid tests.
QString TPartnerTask::GetInvalidationMessage()
{
    const int project = ProjectOfTask(*this);
    const TPartnerTaskType type = TaskConfig().TaskType;
    if (type == ttSearch && !IsProfileValid(project, profileName()))
        return tr("The data required to start the search for partners are missing. Please configure the profile settings.");
    if (type == ttLinksCheck && GetCheckedAgreements(project).isEmpty())
        return tr("The data required to check partnership agreements are missing. Please add partnership agreements before you start the task.");
    if (type == ttContact && GetMailingStatus(project) == msNoSites)
        return tr("The data required to send bulk mail are missing. Please add sites to the \"Automatic correspondence\" group.");
    if (type == ttContact && GetCycleTemplates(project).isEmpty())
        return tr("The data required to send bulk mail are missing. Please choose the letters of the cycle in the correspondence settings.");
    return {};
}

// Looks for the id first, so a renamed profile is found under its present name; the name kept in
// the configuration serves when no profile has that id.
QString TPartnerTask::profileName()
{
    const QList<TNamedRow> profiles = ReadProfilesList(ProjectOfTask(*this));
    const auto found = std::ranges::find(profiles, TaskConfig().ActiveProfile.toInt(), &TNamedRow::Id);
    return found == profiles.end() ? TaskConfig().ProfileName : found->Name;
}

void TPartnerTask::TaskStart()
{
    StateChanged(core::Running);
    if (!GetSite())
        return refuse();
    const int project = OpenProject(GetSite()->GetId(), GetSite()->GetUrl()); // its address may have changed
    switch (TaskConfig().TaskType) {
    case ttSearch:
        return search(project);
    case ttContact:
        return contact(project);
    case ttLinksCheck:
        return checkLinks(project);
    default:
        return finish(fcDone);
    }
}

// Two workers share the progress: the search fills 0 to 50, the evaluation of what it found 50 to
// 100.
void TPartnerTask::search(int project)
{
    const QString profile = profileName();
    if (!IsProfileValid(project, profile))
        return refuse();
    run(NewWorker<TSearchEngine>(project, profile, false), 0, 50, [=, this](TFinishCode code) {
        // A stop may come when the search is already done and reports fcDone. It then counts as
        // stopped, and the second worker isn't started.
        if (code != fcDone || m_worker->IsStopped())
            return finish(code == fcDone ? fcStopped : code);
        run(NewWorker<TScanDetailsJob>(project, profile), 50, 100, [this](TFinishCode last) { finish(last); });
        // The pause may have begun while the first worker was ending. Without this the new one
        // would work on while the task shows as paused.
        if (Status() == core::Paused)
            m_worker->Suspend();
    });
}

void TPartnerTask::contact(int project)
{
    if (GetMailingStatus(project) == msNoSites) { // those that have had all letters went to the trash, and the daily task goes on
        tell(Information, Information, tr("No sites for mailing"));
        return finish(fcDone);
    }
    // GetInvalidationMessage also objects to msNoSites, so the test above has to come first, or an
    // empty mailing list would end the task as failed.
    if (const QString missing = GetInvalidationMessage(); !missing.isEmpty())
        return refuse(missing);
    // Refuses only while letters are due; otherwise the engine runs as usual.
    if (const QString backup = BackupToCheck(project); !backup.isEmpty() && GetMailingStatus(project) == msDue)
        return refuse(tr("Your data is that of the backup of %1, so some of your partners may have had the letters that seem to be due. They wait until "
                         "you have looked at them and pressed \"Send letters\" in Partners.").arg(backup));
    const auto engine = NewWorker<TAutoMailEngine>(project);
    // The callback is stored in the worker's own connection. A shared pointer in it would keep the
    // worker alive for good, so it takes a plain one; run holds the owner during the call.
    run(engine, 0, 100, [this, engine = engine.get()](TFinishCode code) {
        if (code != fcStopped && engine->Outcome() == msNoAccount) {
            tell(Information, Error, tr("Mail transfer parameters required to send emails are missing"));
            notify(m_lastError);
            return finish(fcErrors);
        }
        // The warning is for a run in which not one letter went out; m_lastError adds the last
        // reason.
        if (code != fcStopped && engine->FailedCount() && !engine->SentCount())
            notify(tr("None of the letters to your partners could be sent.") + u'\n' + m_lastError);
        if (code != fcStopped) // a daily task has nothing to send on most days
            tell(Information, Information, engine->Outcome() == msNotDue ? tr("No sites for mailing") : tr("Letters sent: %1.").arg(engine->SentCount()));
        finish(code);
    });
}

void TPartnerTask::checkLinks(int project)
{
    TjxPartnerAgreements agreements = TjxPartnerAgreements::Load(project);
    if (agreements.Agreements.empty())
        return refuse(GetInvalidationMessage());
    // The agreements are moved into the worker, so they have to be tested for emptiness before
    // this.
    const auto check = NewWorker<TCheckAgreement>(std::move(agreements));
    run(check, 0, 100, [this, check = check.get()](TFinishCode code) {
        if (const auto violated = check->ViolatedCount()) // nobody is there to see the list
            tell(Error, Error, tr("Agreements violated: %1. Partners lists them under \"Track partner links\".").arg(violated));
        constexpr int most = 10;
        if (const QStringList partners = check->TakeNewlyViolated(); !partners.isEmpty()) {
            // Names ten at most: with 12 partners the text lists ten and ends with "and 2 more".
            notify(tr("These partners' agreements are violated now: %1. Partners lists them under \"Track partner links\".")
                       .arg(partners.mid(0, most).join(", ") + (partners.size() > most ? tr(" and %1 more").arg(partners.size() - most) : QString())));
        }
        // Violations found don't alter the exit code here; it follows the worker's own result.
        finish(code);
    });
}

// All signals are connected before Start, so that nothing the worker emits early is lost.
void TPartnerTask::run(const std::shared_ptr<TPartnerWorker> &worker, int from, int to, const std::function<void(TFinishCode)> &finished)
{
    m_worker = worker;
    const TPartnerWorker *sender = worker.get();
    QObject::connect(sender, &TPartnerWorker::OnProgress, [=, this](int percent) {
        // Maps the worker's percentage to its share of the task: 40 % of the range 50 to 100 gives
        // 50 + 40 * 50 / 100 = 70.
        SetProgress(from + percent * (to - from) / 100);
        TaskInterrogate();
    });
    QObject::connect(sender, &TPartnerWorker::OnMessage, [this](const QString &text) { tell(Error, Error, text); });
    QObject::connect(sender, &TPartnerWorker::OnFinish, [this, finished](TFinishCode code) {
        const auto kept = std::pair(self(), m_worker); // whoever hears of the end may let go of them
        // Told before the callback, because that may end the task or put another worker into
        // m_worker.
        for (const QString &failure : m_worker->FailedQueries())
            tell(Error, Error, failure);
        finished(code);
    });
    worker->Start();
}

void TPartnerTask::refuse(const QString &missing)
{
    // tell comes before notify, since it sets the m_lastError that notify passes on.
    tell(Error, Error, !missing.isEmpty() ? missing : tr("The task cannot be scheduled as the search profile is not configured properly. "
                          "Please go to 'Partners' > 'Search for partners' tab and configure the profile."));
    notify(m_lastError);
    finish(fcErrors);
}

void TPartnerTask::finish(TFinishCode code)
{
    if (code == fcStopped)
        tell(Information, Error, tr("Canceled by user"));
    // Only fcDone counts as Fine; a cancelled task is Failed too. The exit code is set first so
    // that whoever hears of Stopped can already read it.
    SetExitCode(code == fcDone ? core::Fine : core::Failed);
    StateChanged(core::Stopped);
}

void TPartnerTask::tell(int code, int kind, const QString &text)
{
    if (kind == Error)
        m_lastError = text;
    EventChannelNotify("task::message", self(), code, toVariant(core::CreateLogMessage(kind, text)));
}

void TPartnerTask::notify(const QString &text)
{
    LogWarning(text, GetSite() ? GetSite()->GetId() : -1);
}

// Only asks the worker to stop. The state changes later, when its OnFinish leads to finish.
void TPartnerTask::TaskStop()
{
    if (m_worker)
        m_worker->Stop();
}

void TPartnerTask::TaskPause()
{
    m_worker->Suspend();
    // search reads this state when its first worker ends during a pause.
    StateChanged(core::Paused);
    tell(Information, Information, tr("Task paused"));
}

void TPartnerTask::TaskContinue()
{
    m_worker->Resume();
    StateChanged(core::Running);
}

void TPartnerTask::TaskInterrogate()
{
    EventChannelNotify("task::process", self(), Progress(), QString());
}

} // namespace Allycore
