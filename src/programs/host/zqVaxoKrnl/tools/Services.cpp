/*
 * Puts commands, menus' status buttons and notices for the scheduler, journal, notifications and a
 * few separate tools on the main window. The constructor adds a command only where the tool or
 * library behind it is found, and later code asks the form for that command to learn whether the
 * service is there. ShowStatus then makes the task bar buttons, and Activate starts the scheduler.
 * Scheduler messages end in schedulerStatus, which uses the button and the command without testing
 * them, so ShowStatus has to come before the first message. Reactivate sets the scheduler back to
 * the state that Activate recorded.
 */
#include "zqBase/Ulogout.h"
#include "zqVaxoKrnl/tools/Services.h"
#include "Logbookmgr/Journal.h"
#include "Timetabstub/Schentry.h"
#include "Timetabstub/Scheduler.h"
#include "core/Coreinst.h"
#include "core/Extensions.h"
#include "core/NamedParams.h"
#include "framework/contracts/Notifications.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Registry.h"
#include "platform/threads/Messages.h"
#include "zqStSkins/Pictures.h"
#include "zqVaxoKrnl/AsyncActions.h"
#include "zqVaxoKrnl/Main.h"
#include "zqVaxoKrnl/online/OnlineSession.h"
#include "zqVaxoKrnl/window/Menus.h"
#include "zqVaxoKrnl/window/TaskBar.h"
#include "zqVaxoKrnl/tools/ToolWindows.h"
#include "zqVaxoKrnl/window/Tray.h"
#include "zqVaxoKrnl/window/uSettings.h"
#include <QApplication>
#include <QDockWidget>
#include <QTimer>
#include <QUrlQuery>

namespace zqVaxoKrnl {

// The command that opens the window of a tool without a place on the features bar.
static void addOpener(THostForm &form, const char *name, const char *plugin, const TCommand &look)
{
    // A tool that isn't found leaves no command behind. addScheduler and ShowStatus rely on that
    // when they test Command() for null.
    const auto tool = core::PluginManager()->ByName(plugin);
    if (!tool)
        return;
    TCommand command = look;
    command.hint = tool->Info().hint;
    command.picture = "plugin://" + tool->Info().name + "#default";
    // The lambda holds its own reference to the tool, as the local one ends with this function. A
    // tool that can make a plain form is shown modally; any other goes through StartTool without a
    // project, which does nothing if the tool depends on one.
    form.AddCommand(name, command, [tool](const QString &) {
        ShowFromTray();
        if (const auto window = core::create<core::IForm>(tool))
            window->ShowModal();
        else
            StartTool(tool, {});
    });
}

// The parameter comes from links: "action://HostForm/acGAnalytics?site_id=7", or the project's number alone.
static void linkAnalyticsAccount(const Ref<core::IPluginHelper> &tool, const QString &parameter)
{
    // An equals sign tells the two forms apart: "site_id=7" is parsed as a query and gives "7",
    // while a bare "7" is taken as it is.
    const QString project = parameter.contains(u'=') ? QUrlQuery(parameter).queryItemValue("site_id") : parameter;
    const auto site = core::SiteManager()->ById(project.toInt());
    // A number that matches no project still opens the window, with -1 as the id and an empty
    // address.
    const auto values = core::NewNamedParams({{"project::localid", site ? site->GetId() : -1}, {"url", site ? site->GetUrl() : QString()}});
    if (const auto window = core::create<core::IForm>(tool, values))
        window->ShowModal();
}

// Below the window of what needs the online service a log-on would stand still.
static bool isNotLoggingOn()
{
    // No session counts as not logging on, so the commands stay enabled then. The function itself
    // is handed to the commands, not its result, so that the answer can change while the program
    // runs.
    return !OnlineSession() || !OnlineSession()->IsLoggingOn();
}

TServices::TServices(THostForm &form) : m_form(form)
{
    // Leaves the form without any of these commands, and ShowStatus then adds no buttons, because
    // it looks for the commands first.
    if (WithoutTools())
        return;
    addOpener(form, "acDashboard", "dashboard", {.text = tr("Dashboard")});
    addOpener(form, "acClientMgr", "clients", {.text = tr("&Client Manager"), .enabled = isNotLoggingOn});
    addOpener(form, "acSupportCenter", "support", {.text = tr("Support Center"), .enabled = isNotLoggingOn});
    addNotifications(); // from here on the Messages Log shows what is told
    // The scheduler is recognised by its library file, the journal below by its plugin. The
    // scheduler's tool window is tested separately in addScheduler.
    if (!platform::libraryFile("Timetabler").isEmpty())
        addScheduler();
    if (core::PluginManager()->ByName("journal"))
        addJournal();
    // The command has no text or picture, since it is run from links with a parameter. The same
    // holds for the next one.
    if (const auto analytics = core::PluginManager()->ByName("analytics"))
        form.AddCommand("acGAnalytics", {}, [analytics](const QString &parameter) { linkAnalyticsAccount(analytics, parameter); });
    // Links of other windows: "action://HostForm/acZaraziStart?7"
    if (const auto ranking = core::PluginManager()->ByName("zarazi")) {
        // A number without a project passes a null project on, and StartTool then does nothing for
        // a tool that depends on one.
        form.AddCommand("acZaraziStart", {}, [ranking](const QString &project) {
            StartTool(ranking, core::SiteManager()->ById(project.toInt()));
        });
    }
}

TServices::~TServices()
{
    if (const auto notifications = query<ntfmgr::INotifyManager>(core::Core()->Find("ntfmgr")))
        notifications->Shutdown();
}

// The size that the user has given to the pop-up: the manager's option, and its name in the registry.
static const std::pair<const char *, const char *> popupSize[] = {{"option://form.width", "option_notify_width"},
                                                                  {"option://form.height", "option_notify_height"}};

// Writes the same table of options that addNotifications reads back at the next start, so an entry
// added to the table is both saved and restored. Being static, it needs no TServices object, and
// it asks the core for the manager itself.
void TServices::SaveLayout()
{
    if (const auto notifications = query<ntfmgr::INotifyManager>(core::Core()->Find("ntfmgr"))) {
        for (const auto &[option, name] : popupSize)
            platform::Registry::setValue(UiKey(), name, notifications->GetValue(option).toInt());
    }
}

void TServices::addNotifications()
{
    const auto notifications = core::manager<ntfmgr::INotifyManager>("ntfmgr");
    if (!notifications)
        return;
    const auto settings = core::Storage()->Section("notify.config");
    // A limit has a switch and a number. With the switch off the manager gets -1 whatever number
    // is stored; with it on and no number stored, it gets the last argument, such as 30 days or
    // 200 messages. A switch that was never stored counts as on.
    const auto limit = [&](const char *isLimited, const char *key, int missing) {
        return settings->Read(isLimited, true).toBool() ? settings->Read(key, missing) : QVariant(-1);
    };
    notifications->SetValue("option://mex.parent", platform::handleOf(m_form.findChild<QDockWidget *>("ToolMessenger")));
    notifications->SetValue("option://form.timeout", settings->Read("notify.timeout", 30));
    notifications->SetValue("option://form.losstime", settings->Read("notify.loss_time", 10));
    notifications->SetValue("option://form.def_width", settings->Read("notify.defwidth", 330));
    notifications->SetValue("option://form.def_height", settings->Read("notify.defheight", 180));
    // Without a saved size the option becomes -1. The default width and height are separate
    // options, set just above.
    for (const auto &[option, name] : popupSize)
        notifications->SetValue(option, platform::Registry::value(UiKey(), name, -1));
    notifications->SetValue("option://keep.olders", limit("notify.clear_period", "notify.keep_olders_days", 30));
    notifications->SetValue("option://messages.limit", limit("notify.clear_msg", "notify.messages_limit", 200));
    // The options have to be set before Apply. A failure is only reported, and the history command
    // below is added all the same.
    try {
        notifications->Apply();
    } catch (const Exception &error) {
        zqBase::CreateReport(error.text()); // the program does without
    }
    const QString history = "events://history.show";
    // The lambdas below copy the manager and this string, because both locals are gone by the time
    // the command runs.
    m_form.AddCommand("acNotificationHistory",
                      {.text = tr("Notification History"), .enabled = [=] { return notifications->HasEvent(history); }},
                      [=](const QString &) { notifications->RunEvent(history); });
}

void TServices::addScheduler()
{
    addOpener(m_form, "acViewScheduledTasks", "scheduler", {.text = tr("View Scheduled Tasks")});
    m_form.AddCommand("acTurnOnScheduler", {.text = tr("Turn On Scheduler")},
                      [](const QString &) { Timetabstub::TrySwitchSchedulerState(); });
    // The opener above adds its command only if the scheduler's tool exists, so its settings are
    // offered on the same condition.
    if (m_form.Command("acViewScheduledTasks"))
        m_form.AddCommand("acSchedulerSettings", {.text = tr("Scheduler Settings")},
                          [](const QString &) { ShowSettings("scheduler"); });
    // Brings every status message to schedulerStatus through this object, which is why the
    // subscription is kept as a member.
    m_status = core::Subscription("scheduler::status",
                                  [this](const auto &, int active, const QVariant &counts) { schedulerStatus(active, counts); });
}

void TServices::addJournal()
{
    // Declared outside the try block, so it stays null when the manager throws and the test below
    // ends the function.
    Ref<Logbookmgr::IJournal> journal;
    try {
        journal = core::manager<Logbookmgr::IJournal>("Logbookmgr");
    } catch (const Exception &error) {
        zqBase::CreateReport(error.text()); // the program does without
    }
    // This leaves out the command that opens the journal as well, and with it the journal's button
    // on the task bar.
    if (!journal || !journal->IsReady())
        return;
    // Gives the front tool's form if a note can be made for it now, else null. It serves both to
    // enable the command and to run it: the front tool may have changed in between, so running
    // asks again.
    const auto windowWithNotes = [this, journal]() -> Ref<core::IPluginForm> {
        const auto window = core::PluginFormManager()->FindByWindow(m_form.FrontTool());
        return window && journal->GetActive() && journal->AllowsNotes(window->GetForm()) ? window->GetForm() : nullptr;
    };
    m_form.AddCommand("acCreateNote",
                      {.text = tr("Create Note"), .picture = "plugin/Journal/JOURNAL_NOTE", .enabled = [=] { return bool(windowWithNotes()); }},
                      [=](const QString &) {
                          if (const auto window = windowWithNotes())
                              core::EventManager()->Channel(Logbookmgr::JournalChannel)->Post(window, Logbookmgr::NoteRequested);
                      });
    addOpener(m_form, "acOpenJournal", "journal", {.text = tr("Open Journal")});
    m_form.AddCommand("acJournalSettings", {.text = tr("Journal Settings")},
                      [](const QString &) { ShowSettings("journal", "General"); });
}

// A click opens the journal. Where a note can be made, it first waits for a second click, which makes one.
static QAction *journalClick(THostForm &form)
{
    // The timer belongs to the action and the action to the form, so both go with the form.
    auto *click = new QAction(&form);
    auto *waiting = new QTimer(click);
    waiting->setSingleShot(true);
    QObject::connect(waiting, &QTimer::timeout, &form, [&form] { form.RunCommand("acOpenJournal"); });
    QObject::connect(click, &QAction::triggered, &form, [&form, waiting] {
        // Brings the enabled state up to date before it is read; it depends on which tool is in
        // front at this moment.
        form.UpdateCommands();
        const bool canNote = form.Command("acCreateNote")->isEnabled();
        // With a note possible, the first click starts the timer for one double-click interval and
        // its timeout opens the journal. Without one, the interval is 0 and the journal opens as
        // soon as the event loop turns, even if a longer wait was running.
        if (!canNote || !waiting->isActive())
            return waiting->start(canNote ? QApplication::doubleClickInterval() : 0);
        // A second click came in time. Without the stop, the timeout would open the journal on top
        // of the note.
        waiting->stop();
        form.RunCommand("acCreateNote");
    });
    return click;
}

void TServices::ShowStatus(TTaskBar &taskBar)
{
    // This command exists only if addScheduler has run, so it stands for the scheduler being
    // installed.
    if (m_form.Command("acTurnOnScheduler")) {
        m_scheduler = taskBar.AddStatus(zqStSkins::icon("plugin/scheduler/SCHEDULER_NOT_ACTIVE"), tr("Scheduler"),
                                        Menu("miScheduler"), m_form.Command("acViewScheduledTasks"));
    }
    if (QAction *open = m_form.Command("acOpenJournal"))
        taskBar.AddStatus(open->icon(), tr("Journal"), Menu("miJournal"), journalClick(m_form))->setObjectName("miJournalState");
}

void TServices::Activate()
{
    const auto scheduler = core::manager<Timetabstub::IScheduler>("Timetabler");
    if (!scheduler)
        return;
    // Lives until the function returns, so it covers both the status request and the activation.
    const ActionBlock noOtherWindows;
    if (const auto state = query<Timetabstub::ISchedulerEx>(scheduler))
        state->PostStatus();
    Timetabstub::SchedulerActivate();
    // Read after the activation, so it holds the state that came out of it and not the one before.
    m_wasActivated = scheduler->GetActive();
}

void TServices::Reactivate() const
{
    // If Activate never got a scheduler, the stored state is still false and this switches the
    // scheduler off.
    if (const auto scheduler = query<Timetabstub::IScheduler>(core::SchedulerManager()))
        scheduler->SetActive(m_wasActivated);
}

void TServices::schedulerStatus(bool active, const QVariant &value)
{
    const QVariantList counts = value.toList();
    // The order is running, queued, expired. A short or empty list gives 0 for what it lacks, as
    // value() doesn't fail outside the range.
    const int running = counts.value(0).toInt(), queued = counts.value(1).toInt(), expired = counts.value(2).toInt();
    // The first match wins. With counts 0, 3, 2 an active scheduler shows ACTIVE_QUEUED and an
    // inactive one NOT_ACTIVE_EXPIRED. Expired tasks change the icon only while it is inactive;
    // the tool tip gives their number either way.
    const char *const state = running              ? "_RUNNING"
        : !active && expired                       ? "_EXPIRED"
        : queued                                   ? "_QUEUED"
                                                   : "";
    m_scheduler->setIcon(
        zqStSkins::icon(QLatin1String("plugin/scheduler/SCHEDULER_") + (active ? "ACTIVE" : "NOT_ACTIVE") + state));
    m_scheduler->setToolTip(tr("Scheduler %1, \r\n%2 tasks running\r\n%3 tasks queued\r\n%4 tasks expired")
                                .arg(active ? tr("active") : tr("inactive"))
                                .arg(running)
                                .arg(queued)
                                .arg(expired));
    // The command only toggles, so its text follows the reported state and not the click.
    m_form.Command("acTurnOnScheduler")->setText(active ? tr("Turn Off Scheduler") : tr("Turn On Scheduler"));
}

} // namespace zqVaxoKrnl
