#include "zqVaxoKrnl/Main.h"
#include "Coreforms/DSAMsg.h"
#include "Coreforms/Plugformbase.h"
#include "framework/contracts/HostMessages.h"
#include "framework/contracts/Hubcfg.h"
#include "Timetabstub/Scheduler.h"
#include "core/Extensions.h"
#include "jobqueue/Queue.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "zqBase/Autobackup.h"
#include "zqBase/uKernelConsts.h"
#include "zqBase/uPrograms.h"
#include "zqDialogUtils/uSplashFactory.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqStSkins/Pictures.h"
#include "zqStSkins/uSkinManager.h"
#include "zqUtils/uPropertyStorage.h"
#include "zqVaxoKrnl/online/AccountDialogs.h"
#include "zqVaxoKrnl/AsyncActions.h"
#include "zqVaxoKrnl/window/Bars.h"
#include "zqVaxoKrnl/CoreUse.h"
#include "zqVaxoKrnl/ExceptionExtras.h"
#include "zqVaxoKrnl/window/Help.h"
#include "zqVaxoKrnl/window/HostMessages.h"
#include "zqVaxoKrnl/tools/LastSession.h"
#include "zqVaxoKrnl/window/MenuBar.h"
#include "zqVaxoKrnl/window/Menus.h"
#include "zqVaxoKrnl/window/MessagesLog.h"
#include "zqVaxoKrnl/online/News.h"
#include "zqVaxoKrnl/online/OnlineExport.h"
#include "zqVaxoKrnl/tools/PlugFormMgr.h"
#include "zqVaxoKrnl/projects/ProjectCommands.h"
#include "zqVaxoKrnl/window/QuickLaunch.h"
#include "zqVaxoKrnl/updates/Revisions.h"
#include "zqVaxoKrnl/tools/Services.h"
#include "zqVaxoKrnl/online/SiteServices.h"
#include "zqVaxoKrnl/online/Synchronizing.h"
#include "zqVaxoKrnl/window/TaskBar.h"
#include "zqVaxoKrnl/tools/ToolWindows.h"
#include "zqVaxoKrnl/window/Tray.h"
#include "zqVaxoKrnl/updates/Updates.h"
#include "zqVaxoKrnl/window/WindowArea.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QActionGroup>
#include <QGuiApplication>
#include <QChildEvent>
#include <QHBoxLayout>
#include <QMdiSubWindow>
#include <QScreen>
#include <QSessionManager>
#include <QTimer>

namespace zqVaxoKrnl {

using platform::Registry;

static THostForm *s_form;
static const QString s_place = QStringLiteral("Core\\UI");

THostForm *HostForm()
{
    return s_form;
}

QString UiKey()
{
    return zqBase::RegCoreKey() + "\\UI";
}

bool WithoutTools()
{
    return platform::hasSwitch("noplugins");
}

// Where the tools' project boxes put themselves.
class ProjectPlace : public QWidget
{
public:
    ProjectPlace()
    {
        setFixedWidth(320);
        zqStSkinCtrls::fill(new QHBoxLayout(this));
        zqVaxoUtils::ProjectBoxPlacement() = this;
    }
    ~ProjectPlace() override { zqVaxoUtils::ProjectBoxPlacement() = nullptr; }

protected:
    void childEvent(QChildEvent *event) override
    {
        if (auto *box = qobject_cast<QWidget *>(event->child()); box && event->added())
            layout()->addWidget(box);
    }
};

THostForm::THostForm() : m_whileOpen(new QActionGroup(this)), m_area(new TWindowArea)
{
    s_form = this;
    m_whileOpen->setExclusionPolicy(QActionGroup::ExclusionPolicy::None);
    zqVaxoUtils::MainFormHandle() = platform::handleOf(this);
    setWindowTitle("Sorvane");
    QGuiApplication::setWindowIcon(zqStSkins::icon("main/program")); // also for dialogs without an owner
    setMinimumSize(250, 150);
    resize(800, 600);
    setCentralWidget(m_area);
    Coreforms::SetWindowArea(m_area);

    const auto settings = core::manager<Hubcfg::IHubcfgProvider>("Hubcfg");
    core::Core()->Register("jobqueue",
                           jobqueue::CreateQueue(settings->ReadPomviaProfile(settings->LastProfile()).MaxConnections));
    RegisterFormManager();
    AnswerRequests(*this);
    platform::handleMessages(this, [this](const platform::Message &message) -> std::optional<qintptr> {
        switch (message.id) {
        case WM_CLOSECONTINUE:
            return continueClosing(), 0;
        case WM_CLOSEABORT:
            return abortClosing(), 0;
        case WM_ISCLOSING:
            return SessionEnds();
        case WM_SCHEDULERACTIVATE:
            if (m_services && !IsClosing())
                message.wParam ? m_services->Activate() : m_services->Reactivate();
            return 0;
        }
        return {};
    });
    m_schedulerStatus = core::Subscription("scheduler::status", [this](const auto &, int, const QVariant &) {
        if (m_closeStage == WaitingForScheduler)
            platform::postMessage(platform::handleOf(this), WM_CLOSECONTINUE);
    });
    m_mailIsSlow.setSingleShot(true);
    m_mailIsSlow.callOnTimeout([] {
        zqDialogUtils::MailSplash::cancelAll();
        if (const auto scheduler = query<Timetabstub::IScheduler>(core::SchedulerManager()))
            scheduler->StopSending();
    });
    const auto backups = zqStSkinCtrls::named("TimerBackups", new QTimer(this)); // they need the program closed, and the loader makes them
    backups->callOnTimeout([day = QDate::currentDate()]() mutable {
        if (std::exchange(day, QDate::currentDate()) == QDate::currentDate())
            return;
        if (const auto settings = zqBase::TAutobackup::Read(); settings.IsDueAtStart() && settings.Operation != settings.CheckAndOptimize)
            zqVaxoUtils::MessageToMeX("Main", -1, tr("A backup of your data is due. It can only be made before Sorvane starts: please choose File > Exit, "
                                                     "then start it again."), core::LogWarning);
    });
    backups->start(std::chrono::hours(1)); // whether a day has passed; a timer stands still while a notebook sleeps
    m_links = core::Subscription("ui.notify.forms", [this](const auto &sender, int code, const QVariant &link) {
        if (code != 10 || !(query<core::ILogItem>(sender) || query<core::IHostLinkWindow>(sender)))
            return;
        if (isHidden()) // a message stands beside the tray, and what its link opens would stand in a window that nobody sees
            ShowFromTray();
        OpenHostLink(link.toString());
    });
    connect(qApp, &QGuiApplication::commitDataRequest, this, [this](QSessionManager &session) {
        m_sessionEnds = MayLogOut([&] { return session.allowsInteraction(); });
        if (!m_sessionEnds)
            session.cancel();
    });
    // A desktop that opens again what was open at the log-out would start this program, without due backups and the check after a crash.
    connect(qApp, &QGuiApplication::saveStateRequest, [](QSessionManager &session) { session.setRestartCommand(zqBase::StartCommand()); });

    m_log = new TMessagesLog(*this);
    QAction *log = m_log->toggleViewAction();
    log->setParent(this);
    log->setObjectName("miMessagesLog");
    m_taskBar = new TTaskBar;
    m_tools = new TToolWindows(*this, *m_taskBar);
    addCommands();
    buildBars();
    restoreLayout();
    UpdateCommands();
}

THostForm::~THostForm()
{
    const bool logOff = !m_sessionEnds.exchange(true) && !platform::isEnding();
    if (m_closeStage == NotClosing) {
        platform::attempt(SaveLastSession);
        saveLayout();
    }
    m_closeStage = ReadyToClose;
    UnregisterExceptionExtras();
    for (const auto &window : core::PluginFormManager()->Helpers())
        window->GetForm()->CanClose();
    const auto isSaving = [](const auto &window) { // as an audit its scan
        const auto *tool = qobject_cast<Coreforms::TPluginForm *>(window->GetForm()->GetWindow());
        return tool && tool->isClosing();
    };
    using namespace std::chrono_literals;
    for (int waits = 0; std::ranges::any_of(core::PluginFormManager()->Helpers(), isSaving) && waits < 100; ++waits)
        platform::waitFor({}, 100ms);
    if (const auto scheduler = query<Timetabstub::IScheduler>(core::SchedulerManager())) {
        scheduler->SetActive(false);
        scheduler->StopRunningTasks(true);
        for (int waits = 0; scheduler->State() != Timetabstub::IScheduler::OffIdle && waits < 100; ++waits)
            platform::waitFor({}, 100ms);
        scheduler->Shutdown();
    }
    // Jobs may call the main thread, so it serves them while it waits.
    const auto jobs = zqVaxoUtils::GetJobManager();
    jobs->Cancel(HostJobs);
    while (jobs->Counts(HostJobs).total > 0)
        platform::waitFor({}, 50ms, platform::Serve::Calls);

    if (m_online && logOff)
        m_online->CloseAtEnd();
    m_online.reset();
    m_services.reset();
    Coreforms::SetWindowArea(nullptr);
    delete m_area; // the tools' windows go while there are managers
    UnregisterFormManager();
    core::Core()->Register("host", {});
    zqVaxoUtils::MainFormHandle() = 0;
    s_form = nullptr;
}

void THostForm::addCommands()
{
    AddProjectCommands(*this);
    AddReportCommands(*this);
    AddHelpCommands(*this);
    m_tools->AddCommands();
    m_services = std::make_unique<TServices>(*this);
    if (zqVaxoCtrls::TSessionport::IsAvailable()) {
        m_online = std::make_unique<TOnlineSession>(*this);
        AddAccountCommands(*this, *m_online);
        AddOnlineExport(*this);
        AddSynchronizing(*m_online, *m_taskBar);
        AddSiteServices(*this, *m_online);
        AddNews(*this, *m_online, *m_taskBar);
        AddUpdates(*this, *m_taskBar);
    }
    AddQuickLaunch(*this, *m_taskBar);
    AddCommand("acResumeLastSession", {}, [](const QString &) {
        if (!ResumeLastSession()) // one window before the work is enough
            ShowTips();
        ShowQuickLaunchAgain();
    });
    AddCommand("acExit", {.text = tr("&Exit"), .hint = tr("Exit Sorvane")}, [this](const QString &) {
        m_sessionEnds = false; // or nobody would be there to choose it
        close();
    });
    AddCommand("acThemeReload", {.shortcut = QKeySequence("Ctrl+Alt+T")}, [](const QString &) {
        auto &skin = zqStSkins::SkinManager();
        if (const QString problem = skin.LoadSkin(skin.getSkinPath()); !problem.isEmpty())
            throw Exception(problem);
    });
    AddCommand("acFullScreen", {.text = tr("Full Screen"), .picture = "main/full-screen", .shortcut = QKeySequence("F11")},
               [this](const QString &) {
                   saveLayout(); // the full screen has none
                   setWindowState(windowState() ^ Qt::WindowFullScreen);
               });
}

void THostForm::addBarSwitch(QToolBar &bar, const char *name)
{
    const QAction *shown = AddSwitch(name, bar.windowTitle());
    bar.setVisible(shown->isChecked());
    connect(shown, &QAction::toggled, &bar, &QWidget::setVisible);
}

void THostForm::buildBars()
{
    const auto add = [this](TBar *bar, const char *name, const char *switchName) {
        bar->setObjectName(name);
        addToolBar(bar);
        addBarSwitch(*bar, switchName);
        Fill(*bar, name, *this);
        return bar;
    };
    m_wizards = add(new TBar(tr("Wizards")), "MainToolBar", "miWizards");
    m_wizards->addWidget(new ProjectPlace);
    m_wizards->setMinimumHeight(40);
    for (const auto &[name, text] : {std::pair("acShowRes", tr("Projects")), std::pair("acClientMgr", tr("Clients"))}) {
        if (QAction *command = Command(name))
            command->setIconText(text);
    }
    m_help = add(new TBar(tr("Help"), TBar::ImageOnly), "HelpToolbar", "miHelpBar");
    auto *space = new QWidget;
    space->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    m_help->insertWidget(m_help->actions().value(0), space);
    addToolBarBreak();
    const auto features = WithoutTools() ? QList<QAction *>() : m_tools->Features();
    m_features = add(new TBar(tr("Features")), "PluginsBar", "miFeaturesBar");
    m_features->addActions(features);
    if (features.isEmpty()) {
        removeToolBar(m_features);
        Command("miFeaturesBar")->setVisible(false);
    }
    addToolBar(Qt::BottomToolBarArea, m_taskBar);
    addBarSwitch(*m_taskBar, "miTaskBar");

    setMenuBar(new TMenuBar(Command("acFullScreen")));
    Menu("miFeatures")->addActions(features);
    BuildMenus(*this);
    m_services->ShowStatus(*m_taskBar);
    if (m_online)
        m_online->ShowStatus(*m_taskBar);
}

void THostForm::fitBars()
{
    m_help->Fit(width());
    m_wizards->Fit(width() - m_help->sizeHint().width());
    m_features->Fit(width());
}

void THostForm::restoreLayout()
{
    for (TBar *bar : {m_wizards, m_features})
        bar->SetDisplay(TBar::Display(Registry::value(UiKey(), bar->objectName() + ".Tag", int(TBar::ImageAndText)).toInt()));
    // Without a stored place it opens maximised.
    if (zqUtils::restorePlace(this, s_place, true))
        setWindowState(Qt::WindowMaximized);
}

void THostForm::saveLayout()
{
    if (WithoutTools())
        return;
    platform::remember([this] {
        for (const TBar *bar : {m_wizards, m_features})
            Registry::setValue(UiKey(), bar->objectName() + ".Tag", int(bar->GetDisplay()));
        if (!isFullScreen())
            zqUtils::savePlace(this, s_place, normalGeometry(), isMaximized());
        m_log->SavePlace();
        TServices::SaveLayout();
    });
}

void THostForm::resizeEvent(QResizeEvent *event)
{
    QMainWindow::resizeEvent(event);
    fitBars();
}

void THostForm::paintEvent(QPaintEvent *event)
{
    QMainWindow::paintEvent(event);
    if (!std::exchange(m_wasPainted, true))
        QTimer::singleShot(0, this, &THostForm::firstPainted);
}

void THostForm::StartServices()
{
    if (const QString failure = zqBase::TakeToldAtStart(); !failure.isEmpty())
        zqVaxoUtils::MessageToMeX("Main", -1, failure, core::LogError);
    if (core::SchedulerManager())
        return;
    ReadRevisions();
    StartUpdates();
    m_services->Activate();
}

void THostForm::firstPainted()
{
    StartServices();
    if (const QSize desktop = screen()->size() * screen()->devicePixelRatio(); desktop.width() < 1024 || desktop.height() < 768) {
        Coreforms::DSAMessage(
            "DesktopResolution", QMessageBox::Information, "Sorvane",
            tr("Sorvane is designed for higher screen resolutions than the one you currently use.\r\nFor the best experience "
               "we recommend that you set your display settings to the \r\n1024x768 screen resolution or higher while running "
               "Sorvane."),
            QMessageBox::Ok, QMessageBox::Ok, this);
    }
    if (!platform::isEnding() && CheckResumeLastSession())
        return; // its question comes before the tip
    if (Registry::exists(UiKey())) // nothing stands between a new user and the program
        ShowTips();
    if (!platform::isEnding() && QuickLaunchMode())
        PostAction("acQuickLaunch");
}

QAction *THostForm::AddCommand(const QString &name, const TCommand &command, CommandHandler handler)
{
    auto *action = new QAction(command.text, this);
    action->setObjectName(name);
    action->setToolTip(command.hint.isEmpty() ? QString(command.text).remove(u'&') : command.hint);
    action->setShortcut(command.shortcut);
    action->setAutoRepeat(false); // Ctrl+F4 held for long closes one tool, not all
    if (!command.picture.isEmpty())
        action->setIcon(zqStSkins::icon(command.picture));
    addAction(action); // so its shortcut works without a menu
    if (name != u"acExit" && name != u"acLogoff")
        m_whileOpen->addAction(action);
    m_commands.insert(action, {command.enabled, handler});
    connect(action, &QAction::triggered, this, [handler] { handler({}); });
    return action;
}

QAction *THostForm::AddSwitch(const QString &name, const QString &text, bool on)
{
    QAction *action = AddCommand(name, {.text = text}, [](const QString &) {});
    action->setCheckable(true);
    action->setChecked(Registry::value(UiKey(), name, on).toBool());
    connect(action, &QAction::toggled, this, [name](bool checked) { platform::remember(UiKey(), name, checked); });
    return action;
}

QAction *THostForm::Command(const QString &name) const
{
    return findChild<QAction *>(name, Qt::FindDirectChildrenOnly);
}

QWidget *THostForm::FrontTool() const
{
    const auto *place = m_area->currentSubWindow();
    return place && !place->isHidden() ? place->widget() : nullptr;
}

void THostForm::RunCommand(const QString &name, const QString &parameter)
{
    UpdateCommands();
    QAction *command = Command(name);
    if (!command || !command->isEnabled())
        return;
    if (parameter.isEmpty())
        command->trigger();
    else
        m_commands[command].handler(parameter);
}

void THostForm::UpdateCommands()
{
    m_whileOpen->setEnabled(!IsClosing());
    for (QAction *action : actions()) {
        if (const auto &enabled = m_commands[action].enabled)
            action->setEnabled(enabled());
    }
}

} // namespace zqVaxoKrnl

#include "moc_Main.cpp"
