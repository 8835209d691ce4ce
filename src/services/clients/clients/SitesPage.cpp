/*
 * Lets the user assign sites to a client and set the permissions for each. Both pages work
 * directly on the caller's TClientViewer, which has to outlive them, and call `changed` after an
 * edit. TSitesPage adds and removes entries of `sites`; TServicesPage lists those entries and
 * edits them. Its rows are made only by BuildGrid(), so that has to run again when sites have come
 * or gone.
 */
#include "clients/SitesPage.h"
#include "clients/ServiceGrid.h"
#include "clients/Transfer.h"
#include "clients/u_AccessReports.h"
#include "core/Coreinst.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkins/Pictures.h"

namespace clients {

using namespace zqStSkinCtrls;
using namespace zqStSkinTree;

// The list, or while that is empty a page that tells why.
static QStackedWidget *listOrPage(TTree *tree, const char *name, const QString &fileName)
{
    auto *page = NewPageView(name);
    ShowPage(*page, fileName);
    auto *views = new QStackedWidget;
    // The tree goes in first: index 0 is the list and 1 the page, so the result of isEmpty() can
    // serve as the index.
    for (QFrame *view : std::initializer_list<QFrame *>{tree, page}) {
        view->setFrameShape(QFrame::NoFrame);
        views->addWidget(view);
    }
    return views;
}

TSitesPage::TSitesPage(const TClientViewer &stored, TClientViewer &client, std::function<void()> changed)
    : m_stored(stored), m_client(client), m_changed(std::move(changed)), m_filter(named("dbSites", new QComboBox)), m_tree(named("TreeSites", new TTree)),
      m_views(listOrPage(m_tree, "HTMLViewerSites", "CMWizard_NoData.htm")),
      m_all(named("btnSelectAll", button(tr("C&heck all"), [this] { setAllSites(Qt::Checked); }))),
      m_none(named("btnDeselectAll", button(tr("&Uncheck all"), [this] { setAllSites(Qt::Unchecked); })))
{
    // The order has to match AllSites, UnusedSites and OwnSites, with which currentIndex() is
    // compared.
    m_filter->addItems({tr("All sites"), tr("Except other clients' sites"), tr("This client's sites only")});
    m_tree->setColumns({{.caption = tr("Site"), .stretch = true}, {.caption = tr("Description"), .stretch = true}});
    m_tree->setChecks(true);
    m_tree->Sort(0);
    auto *label = named("lbCheck", new QLabel(tr("Check / uncheck the &sites to be assigned to this client's account:")));
    label->setBuddy(m_tree);
    setLayout(column({
        named("lbInviteProjects", text(tr("Add or remove websites, that your client will be able to view the reports for in their Docviewer."))),
        grow(group(tr("Manage your client's site list"), {row({label, stretch, m_filter}), grow(m_views), row({m_all, m_none, stretch})})),
    }));
    // Connected last, as addItems() above already moves the index from -1 to 0 and would build the
    // list before Load().
    connect(m_filter, &QComboBox::currentIndexChanged, this, &TSitesPage::buildSites);
    connect(m_tree, &TTree::OnNodeCheck, this, &TSitesPage::takeChecks);
}

void TSitesPage::Load()
{
    m_removed.clear();
    // Without the blocker a changed filter would build the list twice; without the call below an
    // unchanged one would not build it at all.
    const QSignalBlocker once(m_filter);
    m_filter->setCurrentIndex(m_client.sites.isEmpty() ? AllSites : OwnSites);
    buildSites();
}

void TSitesPage::buildSites()
{
    QSet<int> used;
    const auto engine = ClientManager()->GetEngine();
    for (const TClientViewer &client : engine->clients)
        used.unite({client.sites.keyBegin(), client.sites.keyEnd()});
    QHash<int, TNode *> folders;
    const auto cells = SiteCells();
    {
        const TTree::TUpdate update(*m_tree);
        m_tree->Clear();
        for (const auto &project : core::SiteManager()->Projects()) {
            const int id = project->GetId();
            const bool own = m_client.sites.contains(id);
            // OwnSites also keeps the sites of the stored client, so one that was just unchecked
            // can still be found and checked again.
            if ((m_filter->currentIndex() == UnusedSites && used.contains(id)) || (m_filter->currentIndex() == OwnSites && !own && !m_stored.sites.contains(id)))
                continue;
            const auto place = query<core::ISiteFolderInfo>(project);
            // The entry is null when a folder is first met. Its node is made only once a site has
            // passed the filter, so no folder is shown empty.
            TNode *&folder = folders[place->GetFolderId()];
            if (!folder)
                folder = m_tree->add({TCell{.text = place->GetFolderDescription(), .pictures = {zqStSkins::icon("main/folders/folder-closed")}}});
            folder->add({cells[id], project->GetDescription()}, id);
        }
        for (const TNode *folder : std::as_const(folders)) {
            for (TNode *row : folder->children())
                row->setCheck(m_client.sites.contains(int(row->data)) ? Qt::Checked : Qt::Unchecked);
        }
    }
    m_tree->expandAll();
    m_views->setCurrentIndex(folders.isEmpty());
    m_all->setEnabled(!folders.isEmpty());
    m_none->setEnabled(!folders.isEmpty());
}

void TSitesPage::setAllSites(Qt::CheckState state)
{
    // takeChecks() reads only the rows below the folders, so this relies on a folder's check
    // reaching its children. Sites left out by the filter have no row and keep their state.
    for (TNode *folder : m_tree->Root()->children())
        folder->setCheck(state);
    takeChecks();
}

void TSitesPage::takeChecks()
{
    for (const TNode *folder : m_tree->Root()->children()) {
        for (const TNode *row : folder->children()) {
            const int project = int(row->data);
            // Unchecking moves a site's permissions to m_removed, and checking brings them back:
            // site 7, unchecked and checked again, has the services it had before. For a site that
            // isn't in m_removed, take() gives a default entry.
            if (row->check() == Qt::Checked && !m_client.sites.contains(project))
                m_client.sites.insert(project, m_removed.take(project));
            else if (row->check() != Qt::Checked && m_client.sites.contains(project))
                m_removed.insert(project, m_client.sites.take(project));
        }
    }
    m_changed();
}

TServicesPage::TServicesPage(TClientViewer &client, std::function<void()> changed)
    : m_client(client), m_changed(std::move(changed)), m_tree(named("TreeSrv", new TTree)),
      m_views(listOrPage(m_tree, "HTMLViewerServices", "CMWizard_NoServices.htm")),
      m_open(named("btnAccessReports", button(tr("&Set permissions"), [this] { openPermissions(); })))
{
    m_tree->setColumns(ServiceColumns({.caption = tr("Site"), .stretch = true}, true,
                                      [this](const TNode &row) { return m_client.sites.value(int(row.data)); }));
    m_tree->setRootIsDecorated(false);
    m_tree->Sort(0);
    setLayout(column({
        named("lbInviteServices", text(tr("Double-click a site in order to set permissions so that your client can view reports for this site in their "
                                          "Docviewer. Alternatively, select a site and press 'Set permissions' at the bottom right."))),
        grow(group(tr("Access to services"), {grow(m_views), row({stretch, m_open})})),
    }));
    connect(m_tree, &TTree::OnNodeFocus, this, [this](const TNode *row) { m_open->setEnabled(row); });
    OpenRowsBy(*m_tree, *m_open);
}

void TServicesPage::BuildGrid()
{
    {
        const TTree::TUpdate update(*m_tree);
        m_tree->Clear();
        const auto cells = SiteCells();
        for (const int project : m_client.sites.keys())
            m_tree->add({cells[project]}, project);
    }
    m_views->setCurrentIndex(m_client.sites.isEmpty());
    m_open->setEnabled(!m_client.sites.isEmpty());
    // front() needs at least one row. With the focus set, openPermissions() has a site to work on
    // at once.
    if (!m_client.sites.isEmpty())
        m_tree->SetNodeFocused(m_tree->Root()->shown().front());
}

void TServicesPage::openPermissions()
{
    const TNode *row = m_tree->GetNodeFocused();
    const auto project = row ? core::SiteManager()->ById(int(row->data)) : nullptr;
    // Either no row has the focus or there is no project for its id.
    if (!project)
        return;
    // The dialog is given a copy of the site, so cancelling leaves m_client as it was.
    TFrmAccessReports dialog(project->GetUrl(), m_client.sites.value(project->GetId()), LoadViewerMenu());
    if (dialog.exec() == QDialog::Accepted) {
        m_client.sites[project->GetId()] = dialog.Site();
        // The service cells read m_client when they are filled, so a repaint is enough and the
        // rows can stay.
        m_tree->repaintCells();
        m_changed();
    }
    m_tree->setFocus();
}

} // namespace clients
