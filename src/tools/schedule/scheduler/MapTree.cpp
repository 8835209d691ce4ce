/*
 * Draws the task map as a tree of folders, projects and task lines, with one column per tool. Rows
 * hold pointers into the map or line numbers, not copies, so they are cleared before the map is
 * read anew. Each rebuild first notes focus, selection and scroll position by lasting ids, and
 * fillRows finds them again in the new rows. One set of text keys records what is collapsed, both
 * rows and single tool cells. Mouse, keys and menus change that set or the columns and then
 * rebuild, because both decide how many lines a project needs.
 */
#include "scheduler/MapTree.h"
#include "core/Coreinst.h"
#include "platform/objects/Text.h"
#include "scheduler/SchedulerIcons.h"
#include "zqBase/uKernelConsts.h"
#include "zqStSkins/Pictures.h"
#include "zqStSkins/SliceStyleFactory.h"
#include "zqStSkins/uSkinManager.h"
#include "zqTreeTable/uTreeSlices.h"
#include <QContextMenuEvent>
#include <QMenu>
#include <QPainter>
#include <QScrollBar>
#include <QToolTip>

namespace scheduler {

using namespace Timetabstub;
using zqStSkinTree::TCell;

// The first extra line under a task. A multi-task gives its current part only while running; other
// tools fall back to their long caption when the description names no report.
static QString toolText(const core::IPluginHelper &tool, const QString &description, bool running)
{
    if (isMultiTask(tool))
        return running ? descriptionValue(description, "multitask") : tr("Multi-task");
    if (tool.Info().name == "Radovoz")
        return tr("Site quality");
    if (tool.Info().name == "Submission")
        return tr("Submissions");
    const QString report = descriptionValue(description, "report");
    return report.isEmpty() ? tool.Info().longCaption : report;
}

static void fillTask(const TaskMap::Task &task, bool extended, TCell &cell)
{
    const ITaskDefinition &definition = *task.definition;
    const int status = DecodeTaskStatus(definition);
    const bool atWork = status > 0;
    // While a task is at work its last exit code is out of date, so the result picture is chosen
    // as for code 0.
    cell.pictures = {statusPicture(status), resultPicture(atWork ? 0 : definition.LastExitCode())};
    cell.text = SchedulerDescription(definition.GetSchedule(), Wording::Short) + ' ' + TimeStampToStrDef2(definition.NextRunDateTime(), tr("Never"));
    if (status == StatusDisabled)
        cell.style = "gray_text";
    // Descriptions are made on demand by describeShown, so a task may not have one yet; it is then
    // drawn without the extra lines.
    if (!extended || !task.description)
        return;
    QStringList lines{toolText(*definition.PluginHelper(), *task.description, atWork), descriptionValue(*task.description, "profile")};
    lines.removeAll(QString());
    cell.below = lines.join(QChar::LineSeparator);
}

// Takes the task as non-const because describe() may have to fill in its description first. Hints
// thus work without extended info switched on.
static QString hintOf(TaskMap::Task &task)
{
    const ITaskDefinition &definition = *task.definition;
    QStringList lines;
    const auto add = [&](const QString &caption, const QString &value) {
        if (!value.isEmpty())
            lines << caption + value;
    };
    const int status = DecodeTaskStatus(definition);
    add(tr("Report: "), descriptionValue(TaskMap::describe(task), "report"));
    add(tr("Profile: "), descriptionValue(TaskMap::describe(task), "profile"));
    add({}, SchedulerDescription(definition.GetSchedule(), Wording::Long));
    add(status > 0 || status == StatusQueued ? tr("Task status: ") : tr("Next run time: "), NextRunTimeDescription(definition));
    // Only a queued task with a site can be waiting for a lock. The extra sentence appears when
    // the holder is something other than a task, which the user can close.
    const auto held = status == StatusQueued && definition.Site()
        ? core::SiteManager()->Locks()->Held(definition.Site(), definition.PluginHelper()) : nullptr;
    if (held && held->GetHolderIID() != core::ITask::iid)
        lines << tr("It starts when you close the window of its tool, or choose another project there.");
    add(tr("Notes: "), definition.Comments());
    // Escaping comes before the line breaks are turned into tags, or the tags themselves would be
    // escaped.
    return "<nobr>" + lines.join('\n').toHtmlEscaped().replace('\n', "<br>") + "</nobr>";
}

// The slices are built once for each tool and shared with the column's fillHeader, which hands
// them out whenever the header is drawn.
static std::shared_ptr<const zqStSkins::TSlices> headerOf(const core::IPluginInfo &tool)
{
    using namespace zqTreeTable;
    const auto slices = std::make_shared<TSlices>();
    SetSliceDib(slices->Add(SliceDib()), tool.Image("default"));
    TSlice &caption = slices->Add(SliceText());
    SetSliceText(caption, tool.shortCaption);
    SetSliceStylePtr(caption, zqStSkins::getStyle("header"));
    return slices;
}

// Limits selection to cells that hold a task in a visible column, whichever way the selection was
// asked for: mouse, keyboard or code. Folders, projects and blank cells can still be current, but
// never selected.
class MapTree::Selection : public QItemSelectionModel
{
public:
    explicit Selection(MapTree &tree) : QItemSelectionModel(tree.model(), &tree), m_tree(tree) {}
    using QItemSelectionModel::select;
    void select(const QItemSelection &wanted, SelectionFlags command) override
    {
        QItemSelection tasks;
        for (const QModelIndex &cell : wanted.indexes()) {
            if (m_tree.taskAt(cell) && !m_tree.isColumnHidden(cell.column()))
                tasks.append(QItemSelectionRange(cell));
        }
        // Without removing Rows and Columns, the base class would widen the filtered cells to
        // whole rows or columns again. An empty result still goes through, so a Clear flag takes
        // effect.
        QItemSelectionModel::select(tasks, command & ~(Rows | Columns));
    }

private:
    const MapTree &m_tree;
};

MapTree::MapTree(TaskMap &map, const QStringList &collapsed) : m_map(map), m_collapsed(collapsed.begin(), collapsed.end())
{
    // Set before the currentChanged connection below, which would otherwise belong to the model
    // being replaced.
    setSelectionModel(new Selection(*this));
    setSelectionMode(ExtendedSelection);
    setSelectionBehavior(SelectItems);
    setAllColumnsShowFocus(false);
    connect(selectionModel(), &QItemSelectionModel::currentChanged, viewport(), qOverload<>(&QWidget::update)); // Qt leaves out the indentation
    setExpandsOnDoubleClick(false);
    setVerticalScrollMode(ScrollPerItem); // or rows with extended info would all have to be measured
    setAccessibleName(tr("Task map"));

    // The order matters: the columns come from the tools that the map has read, and fillRows goes
    // through both.
    m_map.read();
    makeColumns();
    fillRows({});

    connect(this, &TTree::OnNodeActiveExecute, this, [this](TNode *row, int column) {
        // The dialog comes when the click is over: the rows may be made anew while it is open.
        QMetaObject::invokeMethod(this, [this, cell = QPersistentModelIndex(Items().index(row, column))] { addAt(cell); }, Qt::QueuedConnection);
    });
    // Tool cells of a project row do nothing here, since a double click there must not fold the
    // project. Elsewhere the row opens or closes, and a task is opened once the click has been
    // handled.
    connect(this, &TTree::OnNodeDblClick, this, [this](TNode *row, int column) {
        if (taskAt(*row, column))
            QMetaObject::invokeMethod(this, OnOpenTask, Qt::QueuedConnection);
        else if (row->level() == FolderRow || column == 0)
            row->setOpen(!row->isOpen());
    });
    // Keeps m_collapsed equal to what the user sees, so that a rebuild can restore it and the page
    // can save it.
    connect(this, &QTreeView::expanded, this, [this](const QModelIndex &row) { m_collapsed.remove(keyOf(*Items().node(row))); });
    connect(this, &QTreeView::collapsed, this, [this](const QModelIndex &row) { m_collapsed.insert(keyOf(*Items().node(row))); });
}

// Column 0 is the project and column n belongs to tool n - 1; the rest of the class counts on this
// offset.
void MapTree::makeColumns()
{
    const auto filler = [this](int column) { return [this, column](const TNode &row, TCell &cell) { fillCell(row, column, cell); }; };
    std::vector<zqStSkinTree::TColumn> columns{{.caption = tr("Project"), .width = 180, .fill = filler(0), .id = "Project"}};
    for (const auto &tool : m_map.tools()) {
        const core::IPluginInfo &info = tool->Info();
        // columns.size() is taken before the push, so it equals the index of the new column: 1 for
        // the first tool.
        columns.push_back({.caption = info.shortCaption, .width = 180, .toolTip = info.longCaption, .fill = filler(int(columns.size())),
                           .id = info.name, .sortable = false, .fillHeader = [slices = headerOf(info)](TCell &cell) { cell.slices = slices; }});
    }
    setColumns(std::move(columns));
    Items().OnNodeCompare = [](const TNode &a, const TNode &b, int) {
        const auto name = [](const TNode &row) { return row.level() == FolderRow ? projectOf(row).folderName : projectOf(row).name; };
        // Folders and projects sort by name. Task lines compare as equal, since one line holds
        // unrelated tasks of several tools and has no name of its own.
        return a.level() == TaskRow ? 0 : name(a).localeAwareCompare(name(b));
    };
    auto &header = Header();
    header.setSettingsPath(zqBase::RegSorvaneRoot() + R"(\Scheduler\UI\TaskMap)");
    // The header's context menu is caught in eventFilter.
    header.viewport()->installEventFilter(this);
}

// ---- rows and cells

auto MapTree::projectOf(const TNode &row) -> const Project &
{
    // A folder row points to the first of its shown projects, which is enough for the folder's
    // name and id. A task row keeps a line number in data, so its project comes from the parent.
    return *reinterpret_cast<const Project *>(row.level() == TaskRow ? row.parent()->data : row.data);
}

QString MapTree::keyOf(const TNode &row)
{
    // Folder 3 gives "f3" and project 12 gives "p12", so equal numbers don't clash. A task line
    // gives the key of its project, which is where the focus goes when the line disappears.
    return row.level() == FolderRow ? 'f' + QString::number(projectOf(row).folder) : 'p' + QString::number(projectOf(row).id);
}

QString MapTree::keyOf(const Project &project, int column) const
{
    // The tool's name and not its column number, so a saved key doesn't depend on the order of the
    // tools. The tool "Submission" in project 12 gives "aSubmission12".
    return 'a' + m_map.tools()[column - 1]->Info().name + QString::number(project.id);
}

auto MapTree::taskAt(const TNode &row, int column) const -> Task *
{
    if (column < 1 || row.level() != TaskRow)
        return nullptr;
    const Project &project = projectOf(row);
    const auto &tasks = project.cells[size_t(column - 1)].passing;
    // A project has as many lines as its longest column. With one task in column 1 and three in
    // column 2, the second and third lines are blank in column 1. A folded cell gives no tasks at
    // all.
    return size_t(row.data) < tasks.size() && !m_collapsed.contains(keyOf(project, column)) ? tasks[size_t(row.data)] : nullptr;
}

auto MapTree::taskAt(const QModelIndex &cell) const -> Task *
{
    return cell.isValid() ? taskAt(*Items().node(cell), cell.column()) : nullptr;
}

const TaskMap::Cell *MapTree::toolCellAt(const QModelIndex &cell) const
{
    const TNode &row = *Items().node(cell);
    // Gives the cell where tasks of one tool are added and folded. It is null for folders, task
    // lines and the project's own column, and callers use that as their test.
    return cell.column() > 0 && row.level() == ProjectRow ? &projectOf(row).cells[size_t(cell.column() - 1)] : nullptr;
}

// Visits tasks column by column within a project. Folded tasks are left out, because taskAt gives
// null for them, but those in hidden columns are included.
void MapTree::eachTask(const std::function<void(const QModelIndex &, Task &)> &visit) const
{
    for (const TNode *folder : Root()->shown()) {
        for (const TNode *project : folder->shown()) {
            for (int column = 1; column <= m_map.tools().size(); ++column) {
                for (const TNode *line : project->shown()) {
                    if (Task *task = taskAt(*line, column))
                        visit(Items().index(line, column), *task);
                }
            }
        }
    }
}

// Cells that match no branch, such as a folder's tool columns or the blank end of a short column,
// are left as they came.
void MapTree::fillCell(const TNode &row, int column, TCell &cell) const
{
    const Project &project = projectOf(row);
    if (const Task *task = taskAt(row, column)) {
        fillTask(*task, m_extended, cell);
    } else if (row.level() == FolderRow && column == 0) {
        cell = {.text = project.folderName, .pictures = {zqStSkins::icon("main/folders/2state/folder")}};
    } else if (row.level() == ProjectRow && column == 0) {
        cell = {.text = project.name.isEmpty() ? project.url : project.name, .pictures = {picture("SITE")}, .style = "row"};
    } else if (row.level() == ProjectRow) {
        // Without tasks the picture offers adding; otherwise it shows whether the cell is folded.
        // Four folded tasks add "(4)" at the cell's end.
        const size_t count = project.cells[size_t(column - 1)].passing.size();
        const bool folded = count && m_collapsed.contains(keyOf(project, column));
        cell = {.text = tr("Add new task"), .pictures = {picture(!count ? "TASK_ADD" : folded ? "TASK_EXPAND" : "TASK_EXPANDED")}, .link = "add"};
        if (folded)
            cell.end = {.text = QString("(%1)").arg(count), .style = "gray_text"};
    }
}

// Notes job ids and row keys instead of indexes or pointers, since those don't survive Clear() or
// a new reading of the map.
auto MapTree::place() const -> Place
{
    const QModelIndex current = currentIndex();
    // With no current cell the column is -1, which is raised to 0 so that fillRows can still form
    // an index.
    Place place{.column = qMax(0, current.column()), .scrolled = verticalScrollBar()->value()};
    for (const Definition &definition : selectedTasks())
        place.selected.insert(definition->JobId());
    if (const Task *task = taskAt(current))
        place.job = task->definition->JobId();
    if (current.isValid())
        place.row = keyOf(*Items().node(current));
    return place;
}

void MapTree::readMap(bool describesAnew)
{
    const Place before = place();
    Clear(); // the rows point into the map
    m_map.read(describesAnew);
    fillRows(before);
}

void MapTree::arrange()
{
    const Place before = place(); // judging moves tasks to other lines
    // The result of judge() doesn't matter here: folds and hidden columns also change the number
    // of lines, so the rows are made anew in any case.
    m_map.judge();
    Clear();
    fillRows(before);
}

void MapTree::followTasks()
{
    const Place before = place();
    // Rows are replaced only if the judging changed something. In the usual case a repaint shows
    // the new status, and selection and scrolling remain untouched.
    if (m_map.judge()) {
        Clear();
        return fillRows(before);
    }
    describeShown();
    viewport()->update();
}

// Makes all rows from the map and then restores the given place. The tree must have been cleared
// before, as rows are only added here.
void MapTree::fillRows(const Place &place)
{
    TNode *focused = nullptr;
    {
        // Lives only in this block, so the update has ended before indexes are taken below.
        const TUpdate update(*this);
        const auto open = [&](TNode *row) {
            const QString key = keyOf(*row);
            row->setOpen(!m_collapsed.contains(key));
            // The first row made is the fallback, and a row with the remembered key replaces it
            // later.
            if (key == place.row || !focused)
                focused = row;
        };
        QHash<int, TNode *> folders;
        for (const Project &project : m_map.projects()) {
            if (!m_map.shows(project))
                continue;
            TNode *&folder = folders[project.folder];
            if (!folder)
                open(folder = add({}, qintptr(&project)));
            // Only visible, unfolded columns count. With 2, 5 and 3 passing tasks and the second
            // column folded, the project gets 3 lines.
            size_t lines = 0;
            for (int column = 1; column <= m_map.tools().size(); ++column) {
                const size_t count = project.cells[size_t(column - 1)].passing.size();
                if (count > lines && !isColumnHidden(column) && !m_collapsed.contains(keyOf(project, column)))
                    lines = count;
            }
            TNode *row = folder->add({}, qintptr(&project));
            if (lines)
                row->addRows(int(lines));
            open(row);
        }
    }
    describeShown();

    QModelIndex current = Items().index(focused, place.column);
    QItemSelection selected;
    // Starts from the row found by key and moves to the remembered task if it still has a line.
    // Tasks that are now filtered out or folded simply drop out of the selection.
    if (place.job || !place.selected.isEmpty()) {
        eachTask([&](const QModelIndex &cell, const Task &task) {
            const int job = task.definition->JobId();
            if (job == place.job)
                current = cell;
            if (place.selected.contains(job))
                selected.append(QItemSelectionRange(cell));
        });
    }
    setAutoScroll(false); // it would open what is collapsed
    // NoUpdate moves only the focus; the selection follows as a whole in the next step.
    selectionModel()->setCurrentIndex(current, QItemSelectionModel::NoUpdate);
    setAutoScroll(true);
    selectionModel()->select(selected, QItemSelectionModel::ClearAndSelect);
    // The scroll bar's range is known only after the layout. Without this call the value would be
    // cut to the range of the old or empty tree.
    executeDelayedItemsLayout();
    verticalScrollBar()->setValue(place.scrolled);
}

void MapTree::setExtended(bool extended)
{
    m_extended = extended;
    setRowAutoHeight(extended);
    describeShown();
    scheduleDelayedItemsLayout();
}

void MapTree::describeShown()
{
    if (!m_extended)
        return;
    // Describes just the tasks that have a line now, which spares the work for folded and filtered
    // ones. Heights may change with the text, hence the new layout.
    eachTask([](const QModelIndex &, Task &task) { TaskMap::describe(task); });
    scheduleDelayedItemsLayout();
}

// ---- selection

void MapTree::selectionChanged(const QItemSelection &selected, const QItemSelection &deselected)
{
    // Counts ranges, and Selection makes one per cell, so large selections such as "Select all
    // tasks" take the short way below.
    if (selected.size() + deselected.size() < 100)
        return TTree::selectionChanged(selected, deselected);
    viewport()->update(); // much faster than finding the place of each cell
    // The base class is skipped on this path, so the signal is raised here for its listeners.
    Q_EMIT OnNodeSelected();
}

QList<Definition> MapTree::selectedTasks() const
{
    QList<Definition> selected;
    for (const QModelIndex &cell : selectionModel()->selectedIndexes()) {
        if (const Task *task = taskAt(cell))
            selected << task->definition;
    }
    return selected;
}

// Invalid if the task has no line, because it is filtered out, folded or not in the map. MapPage
// uses this to decide whether the filters must go.
QModelIndex MapTree::cellOf(int job) const
{
    QModelIndex found;
    eachTask([&](const QModelIndex &cell, const Task &task) {
        if (task.definition->JobId() == job)
            found = cell;
    });
    return found;
}

void MapTree::showTask(int job)
{
    const Definition definition = engine()->ScheduleManager()->ByJobId(job);
    if (!definition || !definition->Site())
        return;
    const auto project = std::ranges::find(m_map.projects(), definition->Site()->GetId(), &Project::id);
    // indexOf gives -1 for an unknown tool, which becomes column 0 and ends the search below.
    const int column = int(m_map.tools().indexOf(definition->PluginHelper())) + 1;
    if (project == m_map.projects().end() || !column)
        return;
    // Unfolding and showing the column come before arrange(), which counts lines by them. If the
    // filters still hide the task, there is no cell and the current one stays.
    m_collapsed.remove(keyOf(*project, column));
    setColumnHidden(column, false);
    arrange();
    if (const QModelIndex cell = cellOf(job); cell.isValid()) {
        selectionModel()->setCurrentIndex(cell, QItemSelectionModel::ClearAndSelect);
        // Also opens a collapsed folder or project above the task, as QTreeView does when it
        // scrolls to a cell.
        scrollTo(cell);
    }
}

void MapTree::selectTasks(int column)
{
    QItemSelection tasks;
    eachTask([&](const QModelIndex &cell, const Task &) {
        if (column == AllColumns || column == cell.column())
            tasks.append(QItemSelectionRange(cell));
    });
    selectionModel()->select(tasks, QItemSelectionModel::ClearAndSelect);
}

// ---- mouse and keys

void MapTree::addAt(const QModelIndex &cell)
{
    // The call may arrive queued with a persistent index; if its row has gone or it isn't a tool
    // cell, nothing happens.
    if (!toolCellAt(cell))
        return;
    const auto tool = m_map.tools()[cell.column() - 1]; // kept, since the map may be read anew meanwhile
    const auto site = projectOf(*Items().node(cell)).site;
    OnAddTask(tool, site);
}

void MapTree::toggleFold(const QModelIndex &cell)
{
    // Taken before the key changes, because taskAt no longer finds the tasks of a folded cell. If
    // the focus was on one of them, it falls back to the project's row.
    const Place before = place();
    // remove() tells whether the key was there, so a single call both unfolds and detects that the
    // cell has to be folded.
    if (const QString key = keyOf(projectOf(*Items().node(cell)), cell.column()); !m_collapsed.remove(key))
        m_collapsed.insert(key);
    Clear();
    fillRows(before);
}

void MapTree::mousePressEvent(QMouseEvent *event)
{
    constexpr int pictureEnd = 28;
    const QModelIndex cell = indexAt(event->pos());
    const TaskMap::Cell *tool = toolCellAt(cell);
    // Only a left click on the first 28 pixels, where the picture is, acts at once. Other clicks
    // get the normal handling.
    if (!tool || event->button() != Qt::LeftButton || event->pos().x() > visualRect(cell).left() + pictureEnd)
        return TTree::mousePressEvent(event);
    // Makes the clicked cell current first, so that toggleFold remembers it as the place to return
    // to.
    setCurrentIndex(cell);
    tool->passing.empty() ? addAt(cell) : toggleFold(cell);
}

void MapTree::keyPressEvent(QKeyEvent *event)
{
    const QModelIndex cell = currentIndex();
    const TaskMap::Cell *tool = toolCellAt(cell);
    // Enter adds a task whether or not the cell has some; Space folds only where there is
    // something to fold.
    if (tool && (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter))
        addAt(cell);
    else if (tool && event->key() == Qt::Key_Space && !tool->passing.empty())
        toggleFold(cell);
    else
        TTree::keyPressEvent(event);
}

// Left and Right go from cell to cell; only in the first column they also close and open rows.
QModelIndex MapTree::moveCursor(CursorAction action, Qt::KeyboardModifiers modifiers)
{
    const QModelIndex cell = currentIndex();
    const int step = action == MoveLeft ? -1 : action == MoveRight ? 1 : 0;
    // In the first column Left goes to the base class, and so does Right while the row has
    // children and is closed. Once it is open, Right moves on to the next column.
    const bool folds = cell.column() == 0 && (step < 0 || (model()->hasChildren(cell) && !isExpanded(cell)));
    if (!step || !cell.isValid() || folds)
        return TTree::moveCursor(action, modifiers);
    // Steps by visual position, since columns may be shown in another order than their logical
    // one, and passes over hidden columns. At either edge the current cell is returned and the
    // cursor stays.
    for (int place = Header().visualIndex(cell.column()) + step; place >= 0 && place < Header().count(); place += step) {
        if (const int column = Header().logicalIndex(place); !isColumnHidden(column))
            return cell.siblingAtColumn(column);
    }
    return cell;
}

bool MapTree::viewportEvent(QEvent *event)
{
    if (event->type() == QEvent::ToolTip) {
        const auto *help = static_cast<QHelpEvent *>(event);
        const QModelIndex cell = indexAt(help->pos());
        Task *task = taskAt(cell);
        // An empty text hides a hint that is still showing. The rectangle makes Qt close the hint
        // once the mouse leaves the cell.
        QToolTip::showText(help->globalPos(), task ? hintOf(*task) : QString(), viewport(), visualRect(cell));
        return true;
    }
    return TTree::viewportEvent(event);
}

void MapTree::contextMenuEvent(QContextMenuEvent *event)
{
    const bool byKey = event->reason() == QContextMenuEvent::Keyboard;
    // The menu key acts on the current cell and opens below it, wherever the mouse is.
    const QModelIndex cell = byKey ? currentIndex() : indexAt(event->pos());
    const QPoint point = byKey ? viewport()->mapToGlobal(visualRect(cell).bottomLeft()) : event->globalPos();
    if (taskAt(cell)) {
        // A click inside a selection keeps it, so the menu applies to all selected tasks; a click
        // outside selects just that task first.
        if (!selectionModel()->isSelected(cell))
            selectionModel()->setCurrentIndex(cell, QItemSelectionModel::ClearAndSelect);
        taskMenu->popup(point);
    } else if (cell.isValid() && Items().node(cell)->level() == FolderRow) {
        showFolderMenu(*Items().node(cell), point);
    } else if (byKey && toolCellAt(cell)) {
        showColumnMenu(point, cell.column());
    }
}

void MapTree::showFolderMenu(TNode &folder, const QPoint &point)
{
    // Finds the rows by their keys: they may be made anew while the menu is open.
    const auto setOpen = [this](bool open, const QString &key = {}) {
        return [this, open, key] {
            for (TNode *row : Root()->shown()) {
                // An empty key stands for all folders. A real key begins with "f" and is therefore
                // never empty.
                if (key.isEmpty() || keyOf(*row) == key)
                    row->setOpen(open);
            }
        };
    };
    auto *menu = new QMenu(this);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    menu->addAction(folder.isOpen() ? tr("Collapse") : tr("Expand"), setOpen(!folder.isOpen(), keyOf(folder)));
    menu->addAction(tr("Collapse all"), setOpen(false));
    menu->addAction(tr("Expand all"), setOpen(true));
    menu->popup(point);
}

bool MapTree::eventFilter(QObject *watched, QEvent *event)
{
    if (watched != Header().viewport() || event->type() != QEvent::ContextMenu)
        return TTree::eventFilter(watched, event);
    const auto *click = static_cast<QContextMenuEvent *>(event);
    showColumnMenu(click->globalPos(), Header().logicalIndexAt(click->pos()));
    return true;
}

void MapTree::showColumnMenu(const QPoint &point, int column)
{
    auto *menu = new QMenu(this);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    // Starts at 1, so the project column is not offered for hiding.
    for (int each = 1; each <= m_map.tools().size(); ++each) {
        QAction *shown = menu->addAction(m_map.tools()[each - 1]->Info().shortCaption, [this, each](bool on) {
            setColumnHidden(each, !on);
            // Lines are counted over visible columns only, so the rows must be made anew when one
            // is hidden or shown.
            arrange();
        });
        shown->setCheckable(true);
        shown->setChecked(!isColumnHidden(each));
    }
    menu->addSeparator();
    // Column 0, or -1 for a click beyond the last column, selects the tasks of all tools.
    menu->addAction(tr("Select all tasks"), [this, column] { selectTasks(column > 0 ? column : AllColumns); })->setObjectName("cmSelectAllInColumn");
    menu->popup(point);
}

// A running task's progress, and the keyboard's ring around one cell.
void MapTree::drawRow(QPainter *painter, const QStyleOptionViewItem &option, const QModelIndex &index) const
{
    // The base class draws first, so that the bar and the ring lie on top of the cells.
    QTreeView::drawRow(painter, option, index);
    const QColor accent = zqStSkins::SkinManager().getColor("accent");
    for (int column = 0; column < Header().count(); ++column) {
        const QModelIndex cell = index.siblingAtColumn(column);
        const QRect rect(columnViewportPosition(column), option.rect.top(), columnWidth(column), option.rect.height());
        // A hidden column has width 0 and is skipped.
        if (const Task *task = taskAt(cell); task && rect.width() && task->definition->TaskStatus()) {
            QRect bar(rect.left() + 8, rect.bottom() - 3, rect.width() - 16, 3);
            painter->fillRect(bar, zqStSkins::SkinManager().getColor("edge"));
            // Multiplies before dividing, because whole numbers would turn 50 / 100 into 0. In a
            // column 180 wide the bar has 164 pixels, and at 50 percent 82 of them are filled.
            bar.setWidth(bar.width() * qBound(0, task->definition->Task()->Progress(), 100) / 100);
            painter->fillRect(bar, accent);
        }
        if (cell == currentIndex() && hasFocus()) { // most cells can't be selected, so nothing else shows where the keys act
            painter->setPen(accent);
            painter->setBrush(Qt::NoBrush);
            // drawRect paints its right and bottom lines one pixel outside the given size, so the
            // rectangle is reduced to keep the ring within the cell.
            painter->drawRect(rect.adjusted(0, 0, -1, -2));
        }
    }
}

} // namespace scheduler
