/*
 * Builds a two-level tree of folders and projects and keeps the project rows in a list of their
 * own, from which the checked ids are read. A check by the user or by CheckAll arrives as
 * OnNodeCheck, where keepLimit first takes back what exceeds Limit. For this it compares the rows
 * with m_accepted, the ids that stood after the last change.
 */
#include "zqVaxoNav/SitesTree.h"
#include "core/Coreinst.h"
#include "zqStSkins/Pictures.h"
#include "zqVaxoCtrls/uProjectTree.h"
#include <QAction>

namespace zqVaxoNav {

using zqStSkinTree::TCell, zqStSkinTree::TNode;

TSitesTree::TSitesTree(const QList<int> &checked)
{
    setColumns({{.caption = tr("Projects"), .stretch = true}});
    setAccessibleName(tr("Projects"));
    setHeaderHidden(true);
    setChecks(true);
    {
        const TUpdate update(*this);
        const QIcon folderPicture = zqStSkins::icon("main/folders/2state/folder"), sitePicture = zqStSkins::icon("main/mimetypes/site");
        QHash<int, TNode *> folders;
        const QHash<int, QString> captions = zqVaxoCtrls::ProjectCaptions();
        for (const auto &site : core::SiteManager()->Projects()) {
            const auto project = query<core::ISiteFolderInfo>(site);
            // A reference into the hash: null for a folder id not met before, and then filled with
            // the new row, so that later projects of this folder join it.
            TNode *&folder = folders[project->GetFolderId()];
            if (!folder)
                folder = add({TCell{.text = project->GetFolderDescription(), .pictures = {folderPicture}}});
            // The row carries the project's id as its data, by which Checked() and the filter know
            // it.
            m_projects.push_back(folder->add({TCell{.text = captions[project->GetId()], .pictures = {sitePicture}}}, project->GetId()));
        }
        for (TNode *project : m_projects) {
            if (checked.contains(project->data))
                project->setCheck(Qt::Checked);
        }
    }
    expandAll();
    if (!m_projects.empty())
        SetNodeFocused(m_projects.front()->parent());
    // The starting point for keepLimit. What is checked from the start counts as accepted and is
    // not taken back, even if it exceeds a Limit set later.
    m_accepted = Checked();
    connect(this, &TTree::OnNodeCheck, this, &TSitesTree::keepLimit); // the first: all others see its result

    setContextMenuPolicy(Qt::ActionsContextMenu);
    addAction(tr("Check All"), this, [this] { CheckAll(true); });
    addAction(tr("Uncheck All"), this, [this] { CheckAll(false); });
    addAction(QString())->setSeparator(true);
    addAction(tr("Expand All"), this, [this] { expandAll(); });
    addAction(tr("Collapse All"), this, [this] { collapseAll(); });
}

QList<int> TSitesTree::Checked() const
{
    QList<int> ids;
    for (const TNode *project : m_projects) {
        if (project->check() == Qt::Checked)
            ids << int(project->data);
    }
    return ids;
}

void TSitesTree::CheckAll(bool checked)
{
    {
        const TUpdate update(*this);
        for (TNode *project : m_projects)
            project->setCheck(checked ? Qt::Checked : Qt::Unchecked);
    }
    // One signal for all rows. keepLimit has cut the selection by the time it returns, so the
    // filter below is built from the final one.
    Q_EMIT OnNodeCheck(Root());
    if (checked && m_checkedOnly)
        ShowCheckedOnly(true); // with those that were hidden
}

void TSitesTree::ShowCheckedOnly(bool only)
{
    m_checkedOnly = only;
    // The ids are a copy: a row unchecked later stays visible until this is called again.
    const auto passes = [ids = Checked()](const TNode &row) { return row.parent() && ids.contains(row.data); };
    Items().setFilter(only ? passes : std::function<bool(const TNode &)>());
    expandAll();
}

void TSitesTree::keepLimit()
{
    const qsizetype wanted = Checked().size();
    if (Limit > 0) {
        const TUpdate update(*this);
        qsizetype surplus = wanted - Limit;
        // Goes from the bottom up and spares what was accepted before. With ten projects, Limit 3
        // and only the tenth accepted, checking all gives a surplus of 7: the ninth to the third
        // are unchecked, and the first, second and tenth remain.
        for (auto project = m_projects.rbegin(); surplus > 0 && project != m_projects.rend(); ++project) {
            if ((*project)->check() == Qt::Checked && !m_accepted.contains((*project)->data)) {
                (*project)->setCheck(Qt::Unchecked);
                --surplus;
            }
        }
    }
    m_accepted = Checked();
    // Fewer than wanted means that something was taken back, be it one row or many; the handler is
    // called once, after m_accepted is up to date.
    if (m_accepted.size() < wanted && OnRefused)
        OnRefused();
}

} // namespace zqVaxoNav
