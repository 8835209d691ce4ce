/*
 * Carries a knowledge base from the server's answer to its installation. check() asks in a
 * background job, processAnswer() offers a program update first and a knowledge base second, and
 * an accepted knowledge base passes through download() and installDownloadedKB() to install(),
 * which uses a thread of its own. The flags m_checking and m_downloading and the event m_resting
 * keep these stages from overlapping, while days stored in the registry carry the schedule and the
 * reminders into later runs. AddUpdates() has to come before StartUpdates(), which otherwise does
 * nothing.
 */
#include "zqVaxoKrnl/updates/Updates.h"
#include "Patchcommon/UpdateAnswer.h"
#include "Patchcommon/UpdateServer.h"
#include "Patchlite/Patchlite.h"
#include "Timetabstub/Scheduler.h"
#include "framework/contracts/HostMessages.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "platform/threads/Worker.h"
#include "zqBase/BaseThread.h"
#include "zqBase/Updates.h"
#include "zqDialogUtils/uSplashFactory.h"
#include "zqStSkinCtrls/Focus.h"
#include "zqStSkins/Pictures.h"
#include "zqUtils/uCompileTime.h"
#include "zqVaxoKrnl/Main.h"
#include "zqVaxoKrnl/online/Synchronizing.h"
#include "zqVaxoKrnl/updates/ProgramUpdate.h"
#include "zqVaxoKrnl/updates/Revisions.h"
#include "zqVaxoKrnl/updates/UpdateDialogs.h"
#include "zqVaxoKrnl/window/TaskBar.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QApplication>
#include <QMessageBox>
#include <QProgressBar>
#include <QRandomGenerator>
#include <QScopedValueRollback>

using namespace std::chrono_literals;
using Patchcommon::TUpdateAnswer, platform::Registry, zqBase::TBaseThread;

namespace zqVaxoKrnl {
namespace {

const QString automaticKB = "Autoupdate_DB";

void PostUpdaterMessage(const core::LogText &text, int kind)
{
    zqVaxoUtils::MessageToMeX("Updater", -1, text, kind);
}

// Joins the library's yes or no and its out parameter into one optional, so that no caller reads
// the fields when nothing waits. It is asked anew each time, because a download or an installation
// changes the answer.
std::optional<Patchlite::TWaitingUpdate> waitingUpdate()
{
    Patchlite::TWaitingUpdate update;
    return platform::exported<decltype(GetWaitingUpdate)>("Patchlite", "GetWaitingUpdate")(update) ? std::optional(update) : std::nullopt;
}

Patchlite::TResult doDBUpdate(Patchlite::TMode mode, const Patchlite::TCall &call)
{
    return platform::exported<decltype(DoDBUpdate)>("Patchlite", "DoDBUpdate")(mode, call);
}

// The captions of those among the tools that are open or at work; none: nothing stands in the way.
std::optional<QStringList> concernedTools(const QStringList &names)
{
    QStringList captions;
    // The entry "all" stands for every tool, in whatever case it is written.
    const bool all = names.contains("all", Qt::CaseInsensitive);
    for (const auto &instance : core::InstanceManager()->Instances(core::IPluginForm::iid) + core::InstanceManager()->Instances(core::ITask::iid)) {
        const core::IPluginInfo &tool = instance->GetPluginHelper()->Info();
        const auto task = query<core::ITask>(instance);
        // An open form counts by being there, but a task counts only until it is stopped. An
        // instance that is both follows the rule for tasks.
        if ((all || names.contains(tool.name, Qt::CaseInsensitive)) && (!task || task->Status() != core::Stopped))
            captions += tool.shortCaption;
    }
    captions.removeDuplicates();
    return captions.isEmpty() ? std::nullopt : std::optional(captions);
}

// Lives on the main thread as a child of the host form. The toolbar buttons are also state: a
// visible install button means that a download waits, which installPending() relies on.
class TUpdates : public QObject
{
public:
    TUpdates(THostForm &form, TTaskBar &taskBar);
    void Start();
    void WaitForInstallation() { platform::waitFor(m_resting); }
    bool IsInstalling() const { return !m_resting.isSet(); }

    TProgramUpdate *Program = nullptr; // none where the installation can't be changed

private:
    bool offerUpdates(const TUpdateAnswer &answer, bool manual);
    void check(bool manual);
    void processAnswer(const TUpdateAnswer &answer, bool manual);
    bool checkKnowledgeBaseUpdate(const TUpdateAnswer &answer, bool manual);
    bool offer();
    void download();
    void installDownloadedKB(bool ask);
    void installPending();
    void install(const Patchlite::TWaitingUpdate &update, bool showsWindow);
    // Both have to agree: the profile's setting and the choice the user made in the offer's
    // dialog.
    static bool isAutoInstallKB() { return UpdateSettings().Autoupdate_db && IsAutomatic(automaticKB); }

    // `then` runs on the main thread, unless the program has ended.
    template<class Work, class Then>
    void inBackground(Work work, Then then)
    {
        // The job holds only a QPointer to this object, which may be gone when the result arrives.
        // An empty result or a closing program leads to rest() instead of `then`, so the flags and
        // the status buttons don't stay as they were during the work.
        core::runJob(HostJobs, [=](TBaseThread &thread) { return work([&thread] { return thread.GetStopped(); }); }, [=, self = QPointer(this)](const auto &result) {
            if (self)
                result && !HostForm()->IsClosing() ? then(*result) : self->rest();
        });
    }
    void rest() // the program ends, unless that is called off
    {
        m_checking = false;
        m_checkStatus->hide();
        // The update button comes back only if a download was cut short, so that it can be started
        // again by hand.
        if (std::exchange(m_downloading, false))
            m_updateButton->show();
        m_downloadStatus->hide();
        zqDialogUtils::HideSplash(m_splash);
    }

    QToolButton *m_updateButton, *m_installButton;
    QToolButton *m_checkStatus, *m_downloadStatus, *m_installStatus;
    quint32 m_splash = 0;
    QPointer<QWidget> m_progressWindow;
    QTimer m_timer;
    // Read from the last run's file, so that the update button can make its offer before the
    // server has answered in this run.
    TUpdateOffer m_offer = TUpdateOffer::Read("DBUPDATE");
    bool m_checking = false, m_downloading = false;
    platform::Event m_resting{platform::Event::Manual, true}; // no installation runs
    core::Subscription m_windows;
};

// The form owns the object, so this pointer turns null when the form is destroyed, and the
// functions below then find nothing to do.
QPointer<TUpdates> s_updates;

TUpdates::TUpdates(THostForm &form, TTaskBar &taskBar) : QObject(&form)
{
    // Each button starts hidden and runs a command registered with the form, so the same work can
    // also be started by the command's name, as WM_SHOWKBPROGRESS does.
    const auto addButton = [&](const char *name, const char *command, const QString &text, std::function<void()> work) {
        QToolButton *button = taskBar.AddStatus(zqStSkins::icon("main/reload"), text, nullptr, form.AddCommand(command, {.text = text}, [=](const QString &) { work(); }));
        button->setObjectName(name);
        button->hide();
        return button;
    };
    m_updateButton = addButton("miUpdateKB", "acUpdaterLite", tr("Update Knowledge Base"), [this] { offer(); });
    m_installButton = addButton("miInstallUpdateKB", "acInstallLiteUpdate", tr("Install Knowledge Base"), [this] { installDownloadedKB(true); });
    // A stored reminder means that an earlier offer was put off or its download never finished, so
    // the button is there from the start.
    m_updateButton->setVisible(UpdateSettings().Autoupdate_db && StoredDay("DBUpdateReminder").isValid());
    const auto addStatus = [&](const char *name, const QString &text, const QString &hint) {
        QToolButton *status = taskBar.AddStatus(zqStSkins::icon("main/reload"), text, nullptr, nullptr);
        status->setObjectName(name);
        status->setToolTip(hint);
        status->hide();
        return status;
    };
    m_checkStatus = addStatus("miCheckUpdate", tr("Chk Upd"), tr("Checking for available updates"));
    m_downloadStatus = addStatus("miUpdateLite", tr("Upd Lite"), tr("Latest Knowledge base is being downloaded"));
    m_installStatus = addButton("miUpdatingKBLite", "acShowKBProgress", tr("Updating Lite"), [this] {
        // The window exists only while install() runs. The QPointer is null at other times.
        if (m_progressWindow)
            m_progressWindow->show();
    });
    m_installStatus->setToolTip(tr("Latest Knowledge Base is being installed"));
    if (zqBase::TakesProgramUpdates())
        Program = new TProgramUpdate(form, taskBar, QCoreApplication::applicationDirPath() + "/Sorvane");
    m_timer.callOnTimeout(this, [this] { check(false); });
    platform::handleMessages(&form, [this](const platform::Message &message) -> std::optional<qintptr> {
        // The number after each comma is the reply to the sender. WM_SHOWKBPROGRESS replies only
        // after the installation has ended, so a sender that waits for the reply waits for that
        // too.
        switch (message.id) {
        case WM_UPDATECHECK:
            return check(message.wParam == 1), 1;
        case WM_INSTALLPENDINGKB:
            return installDownloadedKB(false), 0;
        case WM_SHOWKBPROGRESS:
            HostForm()->RunCommand("acShowKBProgress");
            return WaitForInstallation(), 0;
        }
        return {};
    });
    m_windows = {core::CHANNEL_CTX_PLUGIN_FORM_UI, [this](const auto &, int event, const auto &) {
        // Put off to the event loop, so that the notification has been fully handled before the
        // open tools are counted and an installation possibly starts.
        if (event == core::FormGone)
            QTimer::singleShot(0, this, [this] { installPending(); });
    }};
    OnlineSession()->OnLogOn([this](const TAnswer &answer) {
        // The log-on's answer can bring an offer as well. It is taken up after the log-on's own
        // handling has returned, and dropped if a check or a program update is already under way.
        QTimer::singleShot(0, this, [this, lines = answer.Text()] {
            if (m_checking || TProgramUpdate::IsPending())
                return;
            // The offer's dialog runs an event loop in which the timer may fire. With the flag
            // set, check() turns back instead of making a second offer.
            const QScopedValueRollback offering(m_checking, true);
            offerUpdates(TUpdateAnswer(lines), false);
        });
    });
}

// A knowledge base left from an earlier run is installed without a question and without looking at
// open tools, before the check reads the installed revisions.
void TUpdates::Start()
{
    if (const auto update = waitingUpdate())
        install(*update, true);
    check(false);
}

void TUpdates::check(bool manual)
{
    // Stands before the early returns, so that each hourly tick also retries an installation that
    // was waiting for tools.
    installPending();
    if (m_checking) {
        if (manual)
            PostUpdaterMessage(tr("Autoupdater is currently checking for updates. Please try again later."), core::LogWarning);
        return;
    }
    m_timer.start(1h); // whether a day has passed
    const Hubcfg::THostConfiguration settings = UpdateSettings();
    // A check on 10 May stores 11 May, which is tomorrow for the rest of that day, so nothing is
    // due. On 11 May tomorrow is the 12th, the two differ, and the check is due. A missing day
    // differs too.
    const bool isDue = StoredDay("NextUpdateCheck") != QDate::currentDate().addDays(1); // nor does a date count from when the clock was ahead
    if (!manual && !(isDue && (settings.Autoupdate_db || (settings.Autoupdate_soft && Program))))
        return;
    const Revisions installed = ReadRevisions();
    // The settings are sent negated: one that holds 1 goes out as -1, and 0 stays 0.
    const QString url = Patchcommon::UpdateUrl("type=check" + QString(TParams().Add("revision", installed.program).Add("old_rev", installed.history)
        .Add("dbrevision", installed.database).Add("update", -settings.Autoupdate_soft).Add("kb_update", -settings.Autoupdate_db)
        .Add("FileVersion", zqUtils::FileVersionString())));
    m_checking = true;
    m_checkStatus->show();
    if (manual)
        m_splash = zqDialogUtils::ShowSplashDef(tr("Checking for updates, please wait..."), QApplication::activeWindow());
    inBackground([url](const std::function<bool()> &stopped) -> std::optional<QByteArray> {
        try {
            const QByteArray answer = Patchcommon::Get(url, stopped, platform::userAgent() + " (Check thread)");
            const TUpdateAnswer told(answer); // or it is the page on which a network wants a log-in
            // One of the two revisions is enough to know the server's answer. With neither, it
            // counts as a failed connection.
            return told.Value("revision").isEmpty() && told.Value("DBrevision").isEmpty() ? std::nullopt : std::optional(answer);
        } catch (const Exception &) {
            return {};
        }
    }, [this, manual](const std::optional<QByteArray> &answer) {
        // Cleared only when the lambda ends, so the flag also covers the dialogs that
        // processAnswer() opens, and stays right if something throws.
        const auto ended = qScopeGuard([this] { m_checking = false; });
        m_checkStatus->hide();
        zqDialogUtils::HideSplash(m_splash);
        // A failed check stores no day and so remains due. A manual one tells the user, a silent
        // one tries again after 15 to 59 minutes, as bounded() leaves out its upper limit.
        if (answer)
            processAnswer(TUpdateAnswer(*answer), manual);
        else if (manual)
            PostUpdaterMessage(tr("A connection error occurred.\nPlease try to check for updates later."), core::LogError);
        else
            m_timer.start(std::chrono::minutes(QRandomGenerator::global()->bounded(15, 60)));
    });
}

void TUpdates::processAnswer(const TUpdateAnswer &answer, bool manual)
{
    // Stored once an answer is there, whatever the user then decides, so that the next silent
    // check waits until tomorrow.
    StoreDay("NextUpdateCheck", QDate::currentDate().addDays(1));
    if (answer.Number("open") & 0xFF)
        platform::postMessage(platform::handleOf(HostForm()), WM_LOGON);
    else if (!answer.Value("s_sites_crc").isEmpty()) // a server that has nothing but updates knows no accounts
        CheckDataStamps(TAnswer(TAnswer::SplitLines(QString::fromUtf8(answer.Bytes()))));
    const bool isStarted = offerUpdates(answer, manual);
    // From here on there are only messages, which a silent check doesn't show.
    if (!manual)
        return;
    if (isStarted)
        PostUpdaterMessage(tr("Update is in progress."), core::LogInformation | core::HidesByItself);
    const bool isNewer = answer.Number("revision") > Patchcommon::InstalledRevision();
    if (isNewer && !Program)
        PostUpdaterMessage(tr("There is a newer version of Sorvane. Please install it the way you installed this one."), core::LogInformation);
    else if (!isNewer && answer.Number("DBrevision") <= Patchcommon::InstalledDBRevision())
        PostUpdaterMessage(tr("Your Sorvane version and Knowledge Base are still up-to-date.\nNo update is required."), core::LogInformation);
}

// Whether a download has begun, as the next.
bool TUpdates::offerUpdates(const TUpdateAnswer &answer, bool manual)
{
    // The || asks about the knowledge base only if no program update has been started, so at most
    // one of the two begins here.
    return (Program && Program->CheckSoftwareUpdate(answer, manual)) || checkKnowledgeBaseUpdate(answer, manual);
}

bool TUpdates::checkKnowledgeBaseUpdate(const TUpdateAnswer &answer, bool manual)
{
    if ((!manual && !UpdateSettings().Autoupdate_db) || m_downloading || IsInstalling())
        return false;
    const int installed = Patchcommon::InstalledDBRevision(), offered = answer.Number("DBrevision");
    // The server has newer knowledge bases, but none for this program. With 1200 installed, 1200
    // offered and a maximum of 1210, the user is told to update the program first.
    if (offered == installed && installed < answer.Number("DBrevision_max")) {
        PostUpdaterMessage(tr("Fresh Knowledge Base updates cannot be installed over the current version of Sorvane.") + u'\n'
                           + tr("Please install the latest version of Sorvane to receive them.") + "\n\n"
                           + tr("Keeping your Knowledge Base up-to-date is important so that Sorvane can properly interact with the search engines."),
                           core::LogWarning);
    }
    // One that is already downloaded and waits for installation isn't offered again.
    const bool isNew = offered > installed && !waitingUpdate();
    m_updateButton->setVisible(isNew);
    // Replaced even when nothing is new, but written to the file only for a real offer, which a
    // later run may have to repeat.
    m_offer = {answer.Value("DBupdate_msg"), answer.Text("DBupdate_desc")};
    if (isNew)
        m_offer.Write("DBUPDATE");
    else
        StoreDay("DBUpdateReminder", {});
    // A refusal stores today's date and keeps silent checks quiet until tomorrow. A manual check
    // asks regardless.
    return isNew && (manual || StoredDay("DBUpdateReminder") != QDate::currentDate()) && offer();
}

bool TUpdates::offer()
{
    const QString leadText = tr("Your Knowledge Base is out of date. This may result in the inaccurate reporting and functioning of some of the tools "
                                "which rely on up-to-date changes in search engines.") + u' ' + tr("(Ranking, Links, Keywords, Optimization and Submission)");
    const bool isWanted = ShowUpdateConfirm(m_offer, leadText, "UPDATE_DB_BMP", automaticKB);
    // Until it is downloaded: the line may break, or the program end. Yesterday lets it be offered again today.
    StoreDay("DBUpdateReminder", QDate::currentDate().addDays(isWanted ? -1 : 0));
    if (isWanted)
        download();
    return isWanted;
}

void TUpdates::download()
{
    // Sets the flag and tests its old value in one step, so a second call during a download does
    // nothing.
    if (std::exchange(m_downloading, true))
        return;
    m_updateButton->hide();
    m_downloadStatus->show();
    inBackground([](const std::function<bool()> &stopped) { return doDBUpdate(Patchlite::Download, {.stopped = stopped}); }, [this](Patchlite::TResult result) {
        m_downloading = false;
        m_downloadStatus->hide();
        // Only a failure brings the button back and leaves the reminder in place. Every other
        // result removes the reminder, and Downloaded goes on to the installation, with a question
        // unless that is automatic.
        m_updateButton->setVisible(result == Patchlite::Failed);
        if (result != Patchlite::Failed)
            StoreDay("DBUpdateReminder", {});
        if (result == Patchlite::Downloaded)
            installDownloadedKB(!isAutoInstallKB());
    });
}

void TUpdates::installDownloadedKB(bool ask)
{
    // During an installation nothing counts as waiting, so the button is hidden and no second
    // installation can begin.
    const auto update = IsInstalling() ? std::nullopt : waitingUpdate();
    m_installButton->setVisible(update.has_value());
    if (!update || HostForm()->IsClosing())
        return;
    // The question comes only when the answer could be acted on. If tools stand in the way, the
    // message below names them instead.
    if (ask && !concernedTools(update->DependentTools)) {
        QMessageBox question(QMessageBox::Question, tr("Information"), tr("New Knowledge Base has been downloaded. Install it now?"),
                             QMessageBox::Yes | QMessageBox::No, HostForm());
        zqStSkinCtrls::ignoreTyping(&question);
        if (question.exec() != QMessageBox::Yes)
            return;
    }
    // A task may have begun during the question.
    if (const auto tools = concernedTools(update->DependentTools); !tools) {
        install(*update, ask);
    } else if (ask) {
        zqVaxoUtils::ShowMessageAsync(tr("New Knowledge Base has been downloaded.\r\n\r\nOne of the following tools (%1) is now running, either explicitly or in "
                                         "the background (via the Scheduler).\r\n\r\nTo install Knowledge Base without shutting down Sorvane, please first "
                                         "close or stop these tools.").arg(tools->join(", ")), tr("Information"), core::LogInformation);
    }
}

// What waited for tools and scheduled tasks, which may have ended.
void TUpdates::installPending()
{
    // isHidden() tells whether the button itself was hidden. isVisible() would also be false while
    // the whole window isn't shown.
    if (!m_installButton->isHidden() && isAutoInstallKB())
        installDownloadedKB(false);
}

// The window lives on meanwhile. It isn't stopped: the program's end waits for it.
void TUpdates::install(const Patchlite::TWaitingUpdate &update, bool showsWindow)
{
    const auto scheduler = query<Timetabstub::IScheduler>(core::SchedulerManager());
    // Remembered so that a scheduler which was already off isn't turned on at the end.
    const bool wasActive = scheduler && scheduler->GetActive();
    if (wasActive)
        scheduler->SetActive(false);
    m_installButton->hide();
    // Reset before the thread starts, or the wait below could return at once and IsInstalling()
    // would deny the work.
    m_resting.reset();
    TDBUpdateForm window(HostForm(), update.Name, update.Description);
    window.setVisible(showsWindow);
    m_progressWindow = &window;
    m_installStatus->show();
    // Stays Failed if the installation throws, which leaves the update button visible at the end.
    Patchlite::TResult result = Patchlite::Failed;
    platform::Worker worker([&](platform::Worker &) {
        // Set by a guard, so that those who wait are released even when the installation throws.
        const auto rested = qScopeGuard([this] { m_resting.set(); });
        // Called on the worker's thread. invokeMethod() queues the call for the thread that owns
        // the bar, as widgets may be touched only there.
        result = doDBUpdate(Patchlite::Install, {.progress = [&](int percent) { QMetaObject::invokeMethod(window.ProgressBar, "setValue", Q_ARG(int, percent)); }});
    });
    WaitForInstallation();
    // The event is set just before the thread's function returns. Only after this wait are
    // `result` and the error final, and the local variables that the thread refers to free to go.
    worker.wait();
    if (const QString error = worker.error(); !error.isEmpty())
        PostUpdaterMessage(error, core::LogError);
    m_installStatus->hide();
    // Called for its repair, not its result: it carries the registry's new number over to the
    // projects database.
    ReadRevisions();
    m_updateButton->setVisible(result != Patchlite::Installed);
    if (wasActive)
        HostForm()->ResumeScheduler();
}

} // namespace

// A missing or malformed value gives an invalid date, which equals no real day.
QDate StoredDay(const char *name)
{
    return QDate::fromString(Registry::value(zqBase::RegCoreKey(), name).toString(), "yyyyMMdd");
}

// An invalid day removes the value, so StoredDay() reports none afterwards.
void StoreDay(const char *name, QDate day)
{
    if (day.isValid())
        platform::remember(zqBase::RegCoreKey(), name, day.toString("yyyyMMdd"));
    else
        platform::remember([name] { Registry::removeValue(zqBase::RegCoreKey(), name); });
}

// Read at each call, so a changed setting applies to the next decision without a restart.
Hubcfg::THostConfiguration UpdateSettings()
{
    const auto settings = core::manager<Hubcfg::IHubcfgProvider>("Hubcfg");
    return settings->ReadPomviaProfile(settings->LastProfile());
}

// A critical offer alone isn't enough: its program update also has to be pending.
bool IsCriticalUpdatePending()
{
    return s_updates && s_updates->Program && s_updates->Program->IsCritical() && TProgramUpdate::IsPending();
}

// Where the edition takes no updates no object is made, and the functions that test s_updates
// return at once.
void AddUpdates(THostForm &form, TTaskBar &taskBar)
{
    if (zqBase::TakesUpdates())
        s_updates = new TUpdates(form, taskBar);
}

void StartUpdates()
{
    if (s_updates)
        s_updates->Start();
}

void WaitForKBInstall()
{
    // Tested first, so that the splash appears only when there is something to wait for. It stays
    // until the wait is over.
    if (s_updates && s_updates->IsInstalling()) {
        const zqDialogUtils::Splash splash(tr("Please wait while Sorvane updates your Knowledge Base..."));
        s_updates->WaitForInstallation();
    }
}

} // namespace zqVaxoKrnl
