#pragma once
// Shows a TaskMap: folders, their projects, and below each project as many lines as its fullest tool has tasks. So a task is a
// cell, not a row: selection, menus, tool tips and keys go by cells, and only tasks can be selected.
#include "scheduler/TaskMap.h"
#include "zqStSkinTree/TreeCtrl.h"

namespace scheduler {

class MapTree : public zqStSkinTree::TTree
{
public:
    MapTree(TaskMap &map, const QStringList &collapsed);

    // These keep the user's place and selection.
    void readMap(bool describesAnew = true);
    void arrange(); // after a change of what the map's filters let through
    void setExtended(bool extended);
    void followTasks(); // after a change of their states
    QStringList collapsed() const { return m_collapsed.values(); }

    QList<Definition> selectedTasks() const;
    QModelIndex cellOf(int job) const; // invalid when it isn't shown
    void showTask(int job);            // also in a collapsed place or hidden column
    void selectAll() override { selectTasks(AllColumns); }

    std::function<void(const Ref<core::IPluginHelper> &tool, const Ref<core::ISiteGeneric> &project)> OnAddTask;
    std::function<void()> OnOpenTask;
    QMenu *taskMenu = nullptr;

protected:
    void selectionChanged(const QItemSelection &selected, const QItemSelection &deselected) override;
    void contextMenuEvent(QContextMenuEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    bool viewportEvent(QEvent *event) override;
    bool eventFilter(QObject *watched, QEvent *event) override;
    QModelIndex moveCursor(CursorAction action, Qt::KeyboardModifiers modifiers) override;
    void drawRow(QPainter *painter, const QStyleOptionViewItem &option, const QModelIndex &index) const override;

private:
    using TNode = zqStSkinTree::TNode;
    using Project = TaskMap::Project;
    using Task = TaskMap::Task;
    class Selection;
    enum Level { FolderRow, ProjectRow, TaskRow };
    static constexpr int AllColumns = -1;

    // What comes back after the rows were made anew.
    struct Place
    {
        QSet<int> selected{};
        int job = 0;
        QString row{};
        int column = 0, scrolled = 0;
    };
    Place place() const;
    void fillRows(const Place &place);
    void makeColumns();
    void describeShown(); // for the extended info, so that painting needn't
    void fillCell(const TNode &row, int column, zqStSkinTree::TCell &cell) const;

    static const Project &projectOf(const TNode &row); // of a folder its first one
    static QString keyOf(const TNode &row);            // in m_collapsed
    QString keyOf(const Project &project, int column) const;
    Task *taskAt(const TNode &row, int column) const;
    Task *taskAt(const QModelIndex &cell) const;
    const TaskMap::Cell *toolCellAt(const QModelIndex &cell) const; // of a project's row
    void eachTask(const std::function<void(const QModelIndex &cell, Task &task)> &visit) const; // that has a cell

    void selectTasks(int column);
    void addAt(const QModelIndex &cell);
    void toggleFold(const QModelIndex &cell);
    void showFolderMenu(TNode &folder, const QPoint &point);
    void showColumnMenu(const QPoint &point, int column);

    TaskMap &m_map;
    QSet<QString> m_collapsed;
    bool m_extended = false;
};

} // namespace scheduler
