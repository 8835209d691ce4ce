/*
 * Shows the task map with its filters and keeps both current while tasks run. Saved settings
 * choose the active filter, which goes into the map before the tree is built on it. Filter, search
 * box and check box all end in applyFilters, which writes their state into the map and lets the
 * tree arrange its rows again. Engine events take a lighter path: they mark a change or repaint,
 * and a timer merges bursts into one refresh. When filters leave nothing to show, a stub page with
 * links for resetting them takes the tree's place.
 */
#include "scheduler/MapPage.h"
#include "framework/contracts/Profframe.h"
#include "core/Coreinst.h"
#include "core/Fields.h"
#include "scheduler/MapTree.h"
#include "scheduler/TaskActions.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkinCtrls/Blocks.h"
#include <QMessageBox>

namespace scheduler {

using namespace zqStSkinCtrls;
using Profframe::IProfileItem;

static const char SettingsKey[] = R"(Scheduler\UI\TaskMap)";

// Copies a filter into the profile that stands for it. The profile's Id is the filter's id as
// text, and every handler below converts it back to find the filter in m_filters.
static void describe(IProfileItem &profile, const TaskFilter &filter)
{
    static const QStringList shipped{"task-active", "task-not-active", "task-done-ok", "task-done-with-info", "task-done-error", "expired"};
    const bool own = filter.id != TaskFilter::AllTasks;
    profile.Id = QString::number(filter.id);
    profile.Name = filter.name;
    profile.Data = {{"edit", own}, {"delete", own}, {"rename", own}, {"group", own ? filter.grouporder : INT_MAX}};
    // Id -8 gives index 0 and -3 gives index 5. Other ids fall outside the list, where value()
    // returns an empty string and no image is set.
    if (const QString image = shipped.value(filter.id + 8); !image.isEmpty()) // their ids are -8 to -3
        profile.Data["image"] = "scheduler/" + image;
}

MapPage::MapPage()
{
    core::loadSettings(m_settings, SettingsKey);
    makeProfiles();
    // The map needs its filter before the next lines, because the tree's constructor already reads
    // the map and makes rows from it.
    m_map.filter = m_filters.value(m_profiles->GetActiveId().toInt());
    m_map.onlyWithTasks = m_settings.showwithtasks;
    m_tree = named("trTaskMap", new MapTree(m_map, m_settings.newstates));
    m_tree->setExtended(m_settings.showextended);
    m_tree->setEmptyText(tr("There are no projects yet. Tasks are scheduled for a project."));
    m_actions = new TaskActions(*m_tree);
    m_stub = named("hvStubMap", new zqHtmlPreview::HtmlView([this](const QString &link) { resetFilters(link); }));
    m_views = new QStackedWidget;
    for (QFrame *view : std::initializer_list<QFrame *>{m_tree, m_stub}) {
        view->setFrameShape(QFrame::NoFrame);
        m_views->addWidget(view);
    }
    setLayout(column({group({}, {toolBar(), grow(m_views)})}));
    layout()->setContentsMargins(8, 8, 8, 8);
    setFocusProxy(m_tree);
    // Comes after the tree and the search box exist, since a change of profile runs applyFilters,
    // which uses both.
    handleProfiles();
    listen();
    showEmptiness();
}

MapPage::~MapPage()
{
    // Subscriptions go first, so that no engine event reaches a page that is being taken apart.
    // Child widgets would otherwise be deleted by the QWidget destructor, which runs after m_map
    // is gone.
    m_listeners.clear();
    m_tree->Items().disconnect(this);
    delete m_tree; // before the map that it shows
}

void MapPage::saveSettings()
{
    // The collapsed keys and the active filter live in the tree and the map while the page is
    // open, so they are collected here just before writing.
    m_settings.newstates = m_tree->collapsed();
    m_settings.filterid = m_map.filter.id;
    core::saveSettings(m_settings, SettingsKey);
}

void MapPage::makeProfiles()
{
    m_profiles = core::manager<Profframe::IProfframeFactory>("Profframe")->CreateFrame();
    m_profiles->Settings.ProfileCaption = tr("filter");
    m_profiles->Settings.DefCaption = tr("Filter");
    const std::pair<QString, QString> dialogs[] = {{"create", tr("Create new filter")}, {"rename", tr("Rename filter")}, {"saveas", tr("Save filter")}};
    for (const auto &[use, header] : dialogs) {
        m_profiles->Params[R"(\\data\)" + use + R"(\caption)"] = tr("Filter");
        m_profiles->Params[R"(\\data\)" + use + R"(\header)"] = header;
    }
    m_profiles->Params[R"(\\options\use_images)"] = false;
    for (const TaskFilter &filter : readFilters()) {
        m_filters[filter.id] = filter;
        describe(*m_profiles->NewItem(), filter);
    }
    // Comes after the items are added, because the saved id has to match one of them.
    m_profiles->Initialize(QString::number(m_settings.filterid));
}

void MapPage::handleProfiles()
{
    // Keeps the stored filter and the copy in m_filters the same; applyFilters reads only the
    // copy.
    const auto store = [this](const TaskFilter &filter) {
        writeFilter(filter);
        m_filters[filter.id] = filter;
    };
    const auto named = [this](const IProfileItem &profile) {
        // A profile just created has no entry in m_filters yet, so it starts from an empty filter
        // that carries its id.
        TaskFilter filter = m_filters.value(profile.Id.toInt(), {.id = profile.Id.toInt()});
        filter.name = profile.Name;
        return filter;
    };
    auto &events = m_profiles->Events;
    events.OnChangeProfile = [this] { applyFilters(); };
    // Its row comes with the OK of the dialog that follows, so a cancelled one leaves none.
    events.OnCreateProfile = [](IProfileItem &profile) { describe(profile, {.id = newFilterId(), .name = profile.Name}); };
    events.OnEditProfile = [=, this](IProfileItem &profile) {
        TaskFilter filter = named(profile);
        // A cancelled dialog returns false before anything is stored, so the changes in the local
        // copy are dropped.
        if (!EditFilter(filter))
            return false;
        store(filter);
        applyFilters();
        return true;
    };
    events.OnRenameProfile = [=, this](IProfileItem &profile) {
        store(named(profile));
        applyFilters();
    };
    events.OnSaveProfileAs = [=, this](IProfileItem &profile) {
        // Starts from the filter in effect, not from the profile passed in. The new id is set
        // before storing, so the original keeps its entry, and describe() then gives that id to
        // the profile.
        TaskFilter copy = m_map.filter;
        copy.id = newFilterId();
        copy.name = profile.Name;
        copy.grouporder = -1;
        store(copy);
        describe(profile, copy);
    };
    events.OnDeleteProfile = [this](IProfileItem &profile) {
        deleteFilter(profile.Id.toInt());
        m_filters.remove(profile.Id.toInt());
    };
}

QLayout *MapPage::toolBar()
{
    m_profiles->GetControl()->setMinimumWidth(180);
    m_withTasks = named("cbShowWithTasks", editor(m_settings.showwithtasks, tr("Show only projects with tasks")));
    // applyFilters reads m_settings.showwithtasks and not the box, so it relies on the setting
    // being written before it runs.
    connect(m_withTasks, &QCheckBox::toggled, this, &MapPage::applyFilters);
    QCheckBox *extended = named("cbShowExtended", editor(m_settings.showextended, tr("Show extended task info")));
    connect(extended, &QCheckBox::toggled, m_tree, &MapTree::setExtended);

    m_search = named("edFilter", new QLineEdit);
    m_search->setClearButtonEnabled(true);
    m_search->setFixedWidth(180);
    m_typing.setSingleShot(true);
    m_typing.setInterval(500);
    connect(&m_typing, &QTimer::timeout, this, &MapPage::applyFilters);
    // Each key restarts the 500 ms wait, so the map is arranged once typing pauses. Clearing the
    // text or pressing Enter applies at once, and applyFilters stops the timer so that no second
    // run follows.
    connect(m_search, &QLineEdit::textChanged, this, [this](const QString &text) { text.isEmpty() ? applyFilters() : m_typing.start(); });
    connect(m_search, &QLineEdit::returnPressed, this, &MapPage::applyFilters);
    return row({m_profiles->GetControl(), stretch, m_withTasks, space(8), extended, space(8), form({{tr("Search"), m_search}})});
}

void MapPage::listen()
{
    const auto on = [this](const char *channel, core::EventHandler handler) { m_listeners.emplace_back(channel, std::move(handler)); };
    // The timer has no interval, so it fires when control returns to the event loop. Further
    // start() calls before that still lead to a single followTasks.
    m_changes.setSingleShot(true); // many events at once cost no more than one
    connect(&m_changes, &QTimer::timeout, this, &MapPage::followTasks);
    on("task::status", [this, jobs = engine()->ScheduleManager()](const auto &task, int, const QVariant &) {
        // The event may come from a task without a definition here, and is then ignored. Otherwise
        // the cached description is dropped, so that the next use makes it again.
        if (const Definition definition = jobs->ByIndex(jobs->IndexOfTask(query<core::ITask>(task)))) {
            m_map.forgetDescription(definition);
            m_changes.start();
        }
    });
    on("task::process", [this](const auto &sender, int percent, const QVariant &) {
        if (const auto task = query<core::ITask>(sender))
            task->SetProgress(percent);
        // Progress changes neither filters nor lines, so a repaint is enough; drawRow asks the
        // task for its progress.
        m_tree->viewport()->update();
    });
    for (const char *channel : {"task::expired-updated", "scheduler::status"})
        on(channel, [this](const auto &, int, const QVariant &) { m_changes.start(); });
    on("projects::overpatched", [this](const auto &, int, const QVariant &) { m_tree->readMap(false); });
    on("task::dashboard", [this](const auto &, int, const QVariant &) { m_tree->readMap(); });
    // Queued, because the model is reset while rows are still being replaced, and showEmptiness
    // has to see the finished tree.
    connect(&m_tree->Items(), &QAbstractItemModel::modelReset, this, &MapPage::showEmptiness, Qt::QueuedConnection);
}

void MapPage::followTasks()
{
    m_tree->followTasks();
    m_actions->updateStates();
}

void MapPage::applyFilters()
{
    m_typing.stop();
    // The profile's id is text, the key in m_filters a number. All three criteria must be in the
    // map before arrange(), which judges the tasks by them.
    m_map.filter = m_filters.value(m_profiles->GetActiveId().toInt());
    m_map.onlyWithTasks = m_settings.showwithtasks;
    m_map.search = m_search->text().trimmed();
    m_tree->arrange();
}

void MapPage::resetFilters(const QString &which)
{
    const auto is = [&](const char *name) { return which == name || which == "reset_all"; };
    if (is("filter"))
        m_profiles->SetActiveId(QString::number(TaskFilter::AllTasks));
    if (is("search"))
        m_search->clear();
    if (is("tasks_only"))
        m_withTasks->setChecked(false);
    // The setters above may already have applied the filters through their signals, but they stay
    // silent when nothing changed, so this call covers that case.
    applyFilters();
}

void MapPage::showEmptiness()
{
    // An empty tree without filters stays visible, since it has its own text about missing
    // projects.
    if (!m_tree->Root()->children().empty() || !m_map.isFiltered())
        return m_views->setCurrentWidget(m_tree);
    // Names and search text are escaped because they go into HTML. A filter that isn't in effect
    // is passed as an empty string.
    showPage(*m_stub, "filter-nodata.htm", {
        {"filter", m_map.filter.id == TaskFilter::AllTasks ? QString() : m_map.filter.name.toHtmlEscaped()},
        {"search", m_map.search.toHtmlEscaped()},
        {"tasks_only", m_map.onlyWithTasks ? "on" : ""}});
    m_views->setCurrentWidget(m_stub);
}

void MapPage::showTask(int job)
{
    if (!engine()->ScheduleManager()->ByJobId(job)) { // a message outlives its task
        QMessageBox::information(this, tr("Info"), tr("This task has been deleted."));
        return;
    }
    m_tree->showTask(job);
    // The tree has already unfolded the cell and shown its column, so a task still without a cell
    // is taken to be filtered out. The second attempt runs with all filters reset.
    if (!m_tree->cellOf(job).isValid()) {
        resetFilters("reset_all");
        m_tree->showTask(job);
    }
    m_tree->setFocus();
}

} // namespace scheduler
