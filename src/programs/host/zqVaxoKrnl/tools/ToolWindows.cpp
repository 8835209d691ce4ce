/*
 * Starts tools, opens their windows in the main window's area and keeps one task bar button per
 * window in step with them. StartTool takes a lock on the project before a window is opened, so a
 * second start finds the holder and brings it forward. From then on window events drive the work:
 * handle adds the button, writes captions, remembers the project, activates or hides the window
 * and at last deletes the button. Activating and minimizing both end in refreshButtons, which also
 * updates the form's commands.
 */
#include "zqVaxoKrnl/tools/ToolWindows.h"
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "core/Extensions.h"
#include "core/Jobs.h"
#include "framework/contracts/HostMessages.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "platform/threads/Messages.h"
#include "zqBase/uKernelConsts.h"
#include "zqVaxoCtrls/uProjectTree.h"
#include "zqVaxoKrnl/Main.h"
#include "zqVaxoKrnl/tools/ProjectSelector.h"
#include "zqVaxoKrnl/updates/Updates.h"
#include "zqVaxoKrnl/window/TaskBar.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QMdiArea>
#include <QMdiSubWindow>
#include <QMenu>
#include <QPointer>

namespace zqVaxoKrnl {

using core::IPluginForm, core::IPluginFormHelper, core::IPluginHelper;

constexpr int Elsewhere = 777; // tools from this group up are opened by commands of their own

static void logFailure(const QString &text)
{
    zqVaxoUtils::MessageToMeX("Main", -1, text, core::MessageWindow);
}

static QString lastProjectName(const Ref<IPluginHelper> &plugin)
{
    // The empty name stands for the last project of any tool; rememberProject writes that value
    // too.
    return plugin ? "Plugin_" + plugin->Info().name : QString();
}

int ReadToolLastProject(const Ref<IPluginHelper> &plugin)
{
    return platform::Registry::value(zqBase::RegProjectsKey(), lastProjectName(plugin), -1).toInt();
}

static void rememberProject(const IPluginFormHelper &window, int event)
{
    const auto plugin = window.GetForm()->GetPluginHelper();
    // A window without a lock has no project, and then nothing is remembered.
    const auto project = window.GetLock() ? window.GetLock()->GetSite() : nullptr;
    if (!project || !plugin->Info().site)
        return;
    // Stored twice: a tool named "abc" on project 7 writes 7 under "Plugin_abc" and 7 under the
    // empty name, which ReadToolLastProject reads when it gets no tool.
    for (const QString &name : {lastProjectName(plugin), QString()})
        platform::remember(zqBase::RegProjectsKey(), name, project->GetId());
    // Opening a window or changing its project means that the user has moved on, so a proposed
    // project lapses. Closing one doesn't, and the proposal stays.
    if (event != core::FormGoing)
        ProposeProject(0);
}

static void openWindow(const Ref<IPluginHelper> &plugin, const Ref<core::ICapturedSiteLock> &lock)
{
    const BusyCursor busy;
    core::PluginFormManager()->OpenForm(plugin, lock);
}

void StartTool(const Ref<IPluginHelper> &plugin, const Ref<core::ISiteGeneric> &project)
{
    // Comes before everything else, so no tool opens while that installation is still under way.
    WaitForKBInstall();
    // A tool that doesn't depend on a project opens without a lock, and a project passed for it is
    // ignored.
    const auto &site = plugin->Info().site;
    if (!site || !site->siteDepended)
        return openWindow(plugin, {});
    if (!project)
        return;
    const auto locks = core::SiteManager()->Locks();
    // The lock goes along with the new window, which is how its events find the project later. No
    // lock means that this tool is already at work on the project.
    if (const auto lock = locks->Capture(project, plugin, IPluginForm::iid))
        return openWindow(plugin, lock);
    // If the holder is a window, that one is brought forward. Any other holder, or none found any
    // more, leads to the message.
    const auto held = locks->Held(project, plugin);
    if (const auto window = query<IPluginFormHelper>(held ? held->GetHolder() : nullptr))
        core::PluginFormManager()->ActivateForm(window->GetForm()->GetWindow());
    else
        zqVaxoUtils::ShowMessageAsync(
            tr("This task for project \"%1\" is already running by Scheduler.").arg(project->GetDescription()), tr("Information"),
            core::LogInformation);
}

void RunGarbageCollectors(int project)
{
    // Ids of real projects are above zero; -1 and 0 stand for none elsewhere in the program.
    if (project <= 0)
        return;
    for (const auto &plugin : core::PluginManager()->Extensions(core::IGarbageCollector::iid)) {
        // The try block is inside the loop, so a collector that fails is logged and the others
        // still run.
        try {
            core::create<core::IGarbageCollector>(plugin)->CollectGarbage(QString::number(project));
        } catch (...) {
            logFailure(tr("Garbage collector for %1 failed: %2").arg(plugin->Info().name, platform::currentExceptionText()));
        }
    }
}

TToolWindows::TToolWindows(THostForm &form, TTaskBar &taskBar)
    : QObject(&form), m_form(form), m_taskBar(taskBar), m_area(*form.WindowArea()),
      m_events(core::CHANNEL_CTX_PLUGIN_FORM_UI,
               [this](const auto &sender, int event, const QVariant &) {
                   // Events without a window as sender are dropped here. That includes the one
                   // that m_projects posts on this same channel with an empty sender.
                   if (const auto window = query<IPluginFormHelper>(sender))
                       handle(window, event);
               }),
      m_projects("projects::overpatched", [](const auto &, int, const QVariant &changes) {
          core::EventManager()->Channel(core::CHANNEL_CTX_PLUGIN_FORM_UI)->Post({}, core::FormProjectsNew, changes);
          for (const auto &window : core::PluginFormManager()->Helpers())
              core::PluginFormManager()->NotifyFormState(window->GetForm()->GetWindow());
      })
{
    // Queued, so that the buttons are refreshed after Qt has finished the switch and not in the
    // middle of it.
    connect(&m_area, &QMdiArea::subWindowActivated, this, [this] {
        refreshButtons();
        platform::sendMessage(platform::handleOf(&m_form), WM_REPORTACTIONS, -1, -1); // what can the tool in front print?
    }, Qt::QueuedConnection);
}

QList<QAction *> TToolWindows::Features()
{
    QList<QAction *> features;
    // Groups 1, 1, 3, 777 give two actions, a line and one action, then the loop ends. Zero means
    // that no line is due yet, so none comes first, and none follows tools of group 0 either.
    int lastGroup = 0;
    for (const auto &plugin : core::PluginManager()->Extensions(IPluginForm::iid, core::SortPluginByGroupAndName)) {
        const core::IPluginInfo &info = plugin->Info();
        // Leaving the loop is right only because the list is sorted by group; in any other order,
        // tools after this one would be lost.
        if (info.groupNumber >= Elsewhere)
            break;
        if (lastGroup > 0 && info.groupNumber != lastGroup) {
            auto *line = new QAction(this);
            line->setSeparator(true);
            features.append(line);
        }
        lastGroup = info.groupNumber;
        auto *feature = new QAction(info.Image("default"), info.shortCaption, this);
        feature->setObjectName("PluginForm_" + info.name);
        feature->setToolTip(info.hint);
        connect(feature, &QAction::triggered, this, [plugin] { StartToolWithProject(plugin); });
        features.append(feature);
    }
    return features;
}

void TToolWindows::handle(const Ref<IPluginFormHelper> &window, int event)
{
    // The window in the area is the parent of the tool's form. It is null when the form has none
    // of that kind, and activate and minimize then do nothing.
    auto *form = window->GetForm()->GetWindow();
    auto *place = form ? qobject_cast<QMdiSubWindow *>(form->parentWidget()) : nullptr;
    switch (event) {
    case core::FormOpened:
        // The button has to exist before activate, which marks the active window's button as
        // checked.
        addButton(window);
        rememberProject(*window, event);
        activate(place);
        break;
    case core::FormBringForward:
        activate(place);
        break;
    case core::FormProjectChanged:
        rememberProject(*window, event);
        [[fallthrough]];
    case core::FormStateChanged:
        showCaption(*window);
        break;
    case core::FormToBackground:
        minimize(place);
        break;
    case core::FormGoing:
        // While the program closes, each window would otherwise overwrite the last project, and
        // the oldest one would win.
        if (!m_form.IsClosing()) // that goes through all windows, the oldest last
            rememberProject(*window, event);
        delete window->GetButton();
        break;
    }
}

void TToolWindows::addButton(const Ref<IPluginFormHelper> &window)
{
    QWidget *form = window->GetForm()->GetWindow();
    TTaskButton *button = m_taskBar.AddWindow(window->GetForm()->GetPluginHelper()->Info().Image("default"));
    window->SetButton(button);
    // Only after SetButton, because the caption is written to the button that the window hands
    // out.
    showCaption(*window);
    button->setContextMenuPolicy(Qt::CustomContextMenu);
    // The cast isn't checked: the form must already sit in a window of the area when the opened
    // event comes.
    auto *place = static_cast<QMdiSubWindow *>(form->parentWidget());
    place->setWindowIcon(form->windowIcon());
    // A click on the button of the front window hides it, any other click brings its window
    // forward. The window is the context of the connection, so the connection ends with it.
    connect(button, &QToolButton::clicked, place, [this, place] {
        place == m_area.activeSubWindow() && !place->isHidden() ? minimize(place) : activate(place);
    });
    connect(button, &QWidget::customContextMenuRequested, place, [this, place, button](const QPoint &point) {
        QMenu menu;
        // The tool may have ended its work and gone by the time that one is chosen.
        menu.addAction(tr("&Restore"), place, [this, place] { activate(place); });
        menu.addAction(tr("&Minimize"), place, [this, place] { minimize(place); })->setEnabled(!place->isHidden());
        menu.addSeparator();
        menu.addAction(tr("&Close"), place, &QWidget::close);
        menu.exec(button->mapToGlobal(point));
    });
}

void TToolWindows::showCaption(const IPluginFormHelper &window)
{
    const core::IPluginInfo &info = window.GetForm()->GetPluginHelper()->Info();
    // The project is shown only for tools that depend on one, even if the window holds a lock.
    const auto project = window.GetLock() && info.site && info.site->siteDepended ? window.GetLock()->GetSite() : nullptr;
    const QString name = project ? zqVaxoCtrls::ProjectCaptions()[project->GetId()] : QString();
    const QString caption = project ? info.shortCaption + " :: " + name : info.shortCaption;
    // The state can change while the window has no button, and then there is nothing to write on.
    if (auto *button = static_cast<TTaskButton *>(window.GetButton())) {
        button->SetCaption(info.shortCaption, name);
        // The tool tip is HTML, so a project name with "<" or "&" must be escaped. The style keeps
        // the text from being wrapped.
        button->setToolTip("<p style='white-space: pre'>" + (caption + " :: " + info.longCaption).toHtmlEscaped() + "</p>");
    }
}

void TToolWindows::activate(QMdiSubWindow *place)
{
    if (!place)
        return;
    // Minimizing hides a window, so it has to be shown again before it can become the active one.
    place->setVisible(true);
    m_area.setActiveSubWindow(place);
    if (!place->isAncestorOf(m_form.focusWidget())) // the tool that had the keyboard would come back once a dialog has closed
        place->setFocus();
    refreshButtons();
}

void TToolWindows::minimize(QMdiSubWindow *place)
{
    if (!place)
        return;
    place->hide();
    // The history runs from the oldest to the latest activation. Searching from the end finds the
    // visible window that was used last; if there is none, no window stays active.
    const auto others = m_area.subWindowList(QMdiArea::ActivationHistoryOrder);
    const auto next = std::find_if(others.rbegin(), others.rend(), [](const auto *other) { return !other->isHidden(); });
    m_area.setActiveSubWindow(next == others.rend() ? nullptr : *next);
    if (next != others.rend() && place->isMaximized())
        (*next)->showMaximized(); // Qt hands that on only between windows that are there
    refreshButtons();
}

void TToolWindows::refreshButtons()
{
    // The current window stays set while another program is in front, where the active one may be
    // null, so the button remains checked.
    const auto *active = m_area.currentSubWindow();
    for (const auto &window : core::PluginFormManager()->Helpers()) {
        const QWidget *form = window->GetForm()->GetWindow();
        if (auto *button = window->GetButton())
            button->setChecked(form && form->parentWidget() == active && !active->isHidden());
    }
    // Some commands depend on the front tool, such as making a note, so they are updated with each
    // change.
    m_form.UpdateCommands();
}

void TToolWindows::AddCommands()
{
    const auto open = [this] { return !m_area.subWindowList().isEmpty(); };
    // Wraps an action so that it runs on every window. The list is copied into guarded pointers
    // first, since closing one window may run dialogs in which others go away.
    const auto each = [this](auto action) {
        return [this, action](const QString &) {
            const auto places = m_area.subWindowList();
            for (const QPointer<QMdiSubWindow> &place : QList<QPointer<QMdiSubWindow>>(places.begin(), places.end())) {
                if (place) // else it went while another one asked something
                    action(place.get());
            }
        };
    };
    m_form.AddCommand("acCascade", {.text = tr("&Cascade"), .enabled = open},
                      [this](const QString &) { m_area.cascadeSubWindows(); });
    // The name speaks of the dividing lines, the argument of the direction in which windows follow
    // each other: horizontal tiles are stacked from top to bottom.
    m_form.AddCommand("acTileHorizontal", {.text = tr("Tile &Horizontal"), .enabled = open},
                      [this](const QString &) { tile(Qt::Vertical); });
    m_form.AddCommand("acTileVertical", {.text = tr("Tile &Vertical"), .enabled = open},
                      [this](const QString &) { tile(Qt::Horizontal); });
    // Each call activates the next visible window, and the last one leaves none active.
    m_form.AddCommand("acMinimizeAll", {.text = tr("&Minimize All"), .enabled = open},
                      each([this](auto *place) { minimize(place); }));
    m_form.AddCommand("acRestoreAll", {.text = tr("&Restore All"), .enabled = open}, each([](auto *place) { place->show(); }));
    m_form.AddCommand("acCloseAll", {.text = tr("&Close All"), .enabled = open}, each([](auto *place) { place->close(); }));
    m_form.AddCommand("acCloseWindow", {.text = tr("&Close"), .shortcut = QKeySequence("Ctrl+F4"), .enabled = open},
                      [this](const QString &) { m_area.closeActiveSubWindow(); });
    m_form.AddCommand(
        "acStop", {.text = tr("&Stop"), .hint = tr("Stop running task"), .shortcut = QKeySequence("Ctrl+F12"), .enabled = open},
        [this](const QString &) {
            // Jobs are cancelled by the handle of the tool's own widget, not of the frame around
            // it.
            const auto *place = m_area.currentSubWindow();
            if (place)
                zqVaxoUtils::GetJobManager()->Cancel(platform::handleOf(place->widget()));
        });
}

void TToolWindows::tile(Qt::Orientation direction)
{
    QList<QMdiSubWindow *> places = m_area.subWindowList();
    // Minimized windows stay hidden and take no share of the space.
    places.removeIf([](const auto *place) { return place->isHidden(); });
    const QRect all = m_area.viewport()->rect();
    for (qsizetype i = 0; i < places.size(); ++i) {
        // A maximized window has to return to normal before it is given its tile.
        places[i]->showNormal();
        // Each size is the distance to the next start, so rounding leaves no gap. Three windows on
        // 1000 pixels start at 0, 333 and 666 and are 333, 333 and 334 wide.
        const auto at = [&](int length) { return int(length * i / places.size()); };
        const auto size = [&](int length) { return int(length * (i + 1) / places.size()) - at(length); };
        places[i]->setGeometry(direction == Qt::Horizontal ? QRect(at(all.width()), 0, size(all.width()), all.height())
                                                           : QRect(0, at(all.height()), all.width(), size(all.height())));
    }
}

} // namespace zqVaxoKrnl
