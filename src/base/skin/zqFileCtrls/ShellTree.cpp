/*
 * Shows the file system as a tree with a check box per row and keeps the state of the boxes as
 * marks on paths, not in the rows. A box is drawn by asking the marks for the row's path; a click
 * goes from the model to SetChecked(), which changes the marks, repaints and emits the signal.
 * Folders are read in the background, so SelectPath() notes its target in m_followed and follow()
 * scrolls back to it until the user scrolls, expands or collapses something.
 */
#include "zqFileCtrls/ShellTree.h"
#include "platform/system/Responds.h"
#include "zqFileUtils/STItemProp.h"
#include "zqFileUtils/uFilesUtils.h"
#include <QAbstractFileIconProvider>
#include <QApplication>
#include <QDir>
#include <QFileSystemModel>
#include <QHeaderView>
#include <QScrollBar>
#include <QSet>
#include <QStyle>

using namespace Qt::StringLiterals;

namespace zqFileCtrls {

// "/a/b" gives "/a", "/a" gives "/", and "/" gives an empty string, which ends the climb in
// isChecked().
static QString folderOf(const QString &path) // empty above the root
{
    const auto slash = path.lastIndexOf(u'/');
    return path.size() == 1 ? QString() : path.first(slash > 0 ? slash : slash + 1);
}

// The slash keeps neighbours apart: "/a/bc" begins with "/a/b" but not with "/a/b/". The root
// already ends with one.
static QString inside(const QString &folder) // what every path below it begins with
{
    return folder.endsWith(u'/') ? folder : folder + u'/';
}

// The nearest mark decides: with "/a" true and "/a/b" false, "/a/b/c" is unchecked and "/a/x" is
// checked.
bool FolderMarks::isChecked(const QString &path) const
{
    for (QString folder = path; !folder.isEmpty(); folder = folderOf(folder))
        if (const auto mark = constFind(folder); mark != cend())
            return *mark;
    return false;
}

void FolderMarks::setChecked(const QString &path, bool checked)
{
    const QString below = inside(path);
    // The path's own mark goes too, so isChecked() then tells what the path inherits, and a new
    // mark is kept only if it differs. With "/a" true, unchecking "/a/b" adds a false mark;
    // checking it again just removes that one.
    removeIf([&](const auto &mark) { return mark.key() == path || mark.key().startsWith(below); });
    if (isChecked(path) != checked)
        insert(path, checked);
}

QString FolderMarks::commonRoot() const
{
    QString root;
    for (auto mark = cbegin(); mark != cend(); ++mark) {
        if (!mark.value())
            continue;
        if (root.isEmpty())
            root = mark.key();
        // Climbs until this mark lies at or below root: "/a/b" followed by "/a/c/d" leaves "/a".
        while (!root.isEmpty() && mark.key() != root && !mark.key().startsWith(inside(root)))
            root = folderOf(root);
    }
    return platform::responds(root) && QFileInfo(root).isFile() ? folderOf(root) : root;
}

static QStringList splitMasks(const QString &masks)
{
    static const QRegularExpression between(u"[;,]"_s);
    QStringList list;
    for (QString mask : masks.split(between)) {
        mask = mask.trimmed().left(1000); // what was pasted by mistake would make all masks invalid
        // "a[1" becomes "a[[]1", where "[[]" is a set with "[" as its one character.
        if (!QRegularExpression::fromWildcard(mask).isValid()) // a bracket that isn't closed is part of the name
            mask.replace(u'[', "[[]");
        list += zqFileUtils::MasksOf(mask);
    }
    return list;
}

QRegularExpression FileMasks(const QString &masks)
{
    QStringList expressions;
    // Each converted mask is anchored to the whole name, so they can be joined with "|" as they
    // are.
    for (const QString &mask : splitMasks(masks))
        expressions += QRegularExpression::wildcardToRegularExpression(mask);
    return QRegularExpression(expressions.join(u'|'), QRegularExpression::CaseInsensitiveOption);
}

// The look's own pictures: those of the desktop differ from it, or are missing. Made beforehand, since the model's thread asks.
class Icons : public QAbstractFileIconProvider
{
public:
    QIcon icon(const QFileInfo &item) const override { return item.isDir() ? m_folder : m_file; }

private:
    const QIcon m_folder = QApplication::style()->standardIcon(QStyle::SP_DirIcon);
    const QIcon m_file = QApplication::style()->standardIcon(QStyle::SP_FileIcon);
};

class TShellTree::Model : public QFileSystemModel
{
public:
    Model(TShellTree *tree) : QFileSystemModel(tree), m_tree(tree)
    {
        setIconProvider(&m_icons);
        // Files that a mask excludes are left out instead of shown greyed.
        setNameFilterDisables(false);
        // AllDirs lists folders whatever the name filters say, so a file mask can't cut off the
        // way to a matching file.
        setFilter(QDir::AllDirs | QDir::NoDotAndDotDot);
        setRootPath(u"/"_s);
    }

    Qt::ItemFlags flags(const QModelIndex &index) const override
    {
        return QFileSystemModel::flags(index) | Qt::ItemIsUserCheckable;
    }

    QVariant data(const QModelIndex &index, int role) const override
    {
        if (role == Qt::CheckStateRole && index.column() == 0)
            return marks.isChecked(filePath(index)) ? Qt::Checked : Qt::Unchecked;
        if ((role == Qt::FontRole || role == Qt::ToolTipRole) && fileInfo(index).isSymLink()) { // what is below it lies elsewhere
            QFont slanted = m_tree->font();
            slanted.setItalic(true);
            return role == Qt::FontRole ? QVariant(slanted) : tr("Link to %1").arg(fileInfo(index).symLinkTarget());
        }
        return QFileSystemModel::data(index, role);
    }

    bool setData(const QModelIndex &index, const QVariant &value, int role) override
    {
        if (role != Qt::CheckStateRole)
            return QFileSystemModel::setData(index, value, role);
        // Goes through the tree, so that a click and a call of SetChecked() end in the same
        // signal. No dataChanged is needed, since the whole viewport is repainted.
        m_tree->SetChecked(filePath(index), value.toInt() == Qt::Checked);
        return true;
    }

    FolderMarks marks;

private:
    Icons m_icons;
    TShellTree *m_tree;
};

TShellTree::TShellTree(QWidget *parent) : QTreeView(parent), m_model(new Model(this))
{
    setModel(m_model);
    setHeaderHidden(true);
    for (int column = 1; column < m_model->columnCount(); column++)
        hideColumn(column);
    header()->setSectionResizeMode(0, QHeaderView::ResizeToContents); // long names scroll
    header()->setStretchLastSection(false);
    SetRootDir(u"/"_s);
    // What the folders on the way hold is read in the background, sorted a moment later, and pushes the selected one away.
    connect(verticalScrollBar(), &QScrollBar::rangeChanged, this, &TShellTree::follow, Qt::QueuedConnection);
    connect(m_model, &QFileSystemModel::layoutChanged, this, &TShellTree::follow, Qt::QueuedConnection);
    // actionTriggered comes from the user's scrolling, not from the setValue() behind scrollTo(),
    // so follow() doesn't end itself.
    const auto userTakesOver = [this] { m_followed.clear(); };
    connect(verticalScrollBar(), &QScrollBar::actionTriggered, this, userTakesOver);
    connect(this, &QTreeView::expanded, this, userTakesOver);
    connect(this, &QTreeView::collapsed, this, userTakesOver);
    // Without effect until AllowRenaming(true): a QFileSystemModel is read-only at first.
    setEditTriggers(EditKeyPressed);
    connect(m_model, &QFileSystemModel::fileRenamed, this, [this](const QString &folder, const QString &oldName, const QString &newName) {
        const QString from = inside(folder) + oldName, to = inside(folder) + newName;
        // Keys can't be changed in place, so the marks are copied. When "/w/a" becomes "/w/b",
        // "/w/a/x" turns into "/w/b/x" and "/w/ab" stays.
        FolderMarks moved;
        for (const auto &[path, checked] : m_model->marks.asKeyValueRange())
            moved.insert(path == from || path.startsWith(inside(from)) ? to + path.sliced(from.size()) : path, checked);
        SetMarks(moved);
    });
}

TShellTree::~TShellTree()
{
    // The model is a child of the tree and still exists here; the base class deletes it
    // afterwards.
    platform::leaveHeldReader(m_model);
}

void TShellTree::rowsInserted(const QModelIndex &parent, int first, int last)
{
    QTreeView::rowsInserted(parent, first, last);
    // The row is hidden in the view only, the model keeps it. Rows are asked about as they arrive,
    // not when OnAdd is set.
    for (int row = first; OnAdd && row <= last; ++row) {
        const QModelIndex index = m_model->index(row, 0, parent);
        setRowHidden(row, parent, !OnAdd(m_model->filePath(index), m_model->isDir(index)));
    }
}

void TShellTree::resizeEvent(QResizeEvent *event)
{
    QTreeView::resizeEvent(event);
    header()->setMinimumSectionSize(viewport()->width()); // rows reach the edge
}

void TShellTree::SetRootDir(const QString &folder)
{
    QString existing = QDir::cleanPath(QDir(folder).absolutePath());
    // "/a/gone/x" climbs to "/a" if that is the nearest folder; the path of a file gives the
    // folder it is in.
    while (!QFileInfo(existing).isDir())
        existing = folderOf(existing);
    setRootIndex(m_model->index(existing));
}

QString TShellTree::RootDir() const
{
    return m_model->filePath(rootIndex());
}

void TShellTree::setShown(int kind, bool show)
{
    m_model->setFilter(m_model->filter().setFlag(QDir::Filter(kind), show));
}

void TShellTree::ShowFiles(bool show)
{
    setShown(QDir::Files, show);
}

void TShellTree::ShowHidden(bool show)
{
    setShown(QDir::Hidden, show);
}

void TShellTree::SortFiles(FileSort by, Qt::SortOrder order)
{
    // FileSort has the order of the model's columns: name, size, type, date. Sorting by a hidden
    // one works too.
    m_model->sort(by, order);
}

void TShellTree::AllowRenaming(bool allow)
{
    m_model->setReadOnly(!allow);
}

void TShellTree::UseSystemMenu()
{
    AllowRenaming(true);
    setEditTriggers(EditKeyPressed);
    setContextMenuPolicy(Qt::CustomContextMenu);
    // To be connected once: a second call of UseSystemMenu() would bring a second menu per click.
    // An unset OnPopupMenu counts as consent, and true from DisplayContextMenu() starts renaming
    // in place.
    connect(this, &QWidget::customContextMenuRequested, this, [this](const QPoint &point) {
        if (!Path().isEmpty() && (!OnPopupMenu || OnPopupMenu(Path()))
            && zqFileUtils::DisplayContextMenu({Path()}, viewport()->mapToGlobal(point), this))
            edit(currentIndex());
    });
}

void TShellTree::SetFileMask(const QString &masks)
{
    m_model->setNameFilters(splitMasks(masks));
}

QString TShellTree::Path() const
{
    return currentIndex().isValid() ? m_model->filePath(currentIndex()) : QString();
}

bool TShellTree::SelectPath(const QString &path)
{
    // The model looks the path up only after responds() has agreed. On failure the selection stays
    // as it was.
    const QModelIndex index = path.isEmpty() || !platform::responds(path) ? QModelIndex() : m_model->index(QDir::cleanPath(path));
    if (!index.isValid())
        return false;
    setCurrentIndex(index);
    for (QModelIndex each = index; each.isValid(); each = each.parent())
        expand(each);
    // Only after the loop: expanding a folder emits expanded, which clears m_followed.
    m_followed = Path();
    follow();
    return true;
}

void TShellTree::follow()
{
    if (!m_followed.isEmpty() && Path() == m_followed)
        scrollTo(currentIndex(), PositionAtTop);
}

const FolderMarks &TShellTree::Marks() const
{
    return m_model->marks;
}

void TShellTree::SetMarks(const FolderMarks &marks)
{
    m_model->marks = marks;
    viewport()->update();
}

void TShellTree::SetChecked(const QString &path, bool checked)
{
    // Inherited state counts as well: where "/a" is checked, checking an unmarked "/a/b" changes
    // and emits nothing.
    if (m_model->marks.isChecked(path) == checked)
        return;
    m_model->marks.setChecked(path, checked);
    viewport()->update(); // the boxes below it as well
    Q_EMIT OnCheckBoxChanged(path, checked);
}

} // namespace zqFileCtrls

#include "moc_ShellTree.cpp"
