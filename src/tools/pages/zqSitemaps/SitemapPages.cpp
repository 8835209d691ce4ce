/*
 * Lists a project's pages beside a panel with their sitemap parameters and a preview. The rows
 * hold indexes into m_pages, and m_edited holds the indexes that the panel's values belong to, so
 * both fit only the page order they were made for. A change of selection starts a short timer;
 * when it fires, display saves the edits for the old selection and then shows the new one. The
 * list dialog replaces the stored pages, after which rows, pages and panel are all loaded afresh.
 */
#include "zqSitemaps/SitemapPages.h"
#include "core/Coreinst.h"
#include "zqDialogUtils/uSplashFactory.h"
#include "zqListMgr/ListMgr.h"
#include "zqSitemaps/mapExportUnit.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqUTF/EncodingUtils.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqie/PageViewer.h"
#include <QMessageBox>

using namespace std::chrono_literals;
using namespace zqStSkinCtrls;
using namespace zqStSkinTree;

namespace zqSitemaps {

TSitemapPages::TSitemapPages(TSitemapDat &data, const QString &plugin)
    : m_data(data), m_plugin(plugin), m_list(named("PageListTree", new TTree)), m_parameters(new TPageParameters([this] { Save(); })),
      m_preview(new zqie::PageViewer),
      m_selectAll(named("btnSelectAll", button(tr("Select All"), [this] { m_list->selectAll(); }))),
      m_deselectAll(named("btnDeselectAll", button(tr("Deselect All"), [this] {
          // front() needs a row to exist; reload enables this button only for two pages or more.
          m_list->clearSelection();
          m_list->SetNodeFocused(m_list->Root()->shown().front());
      })))
{
    m_list->setColumns({{.caption = tr("Page list"), .stretch = true,
                         .fill = [this](const TNode &row, TCell &cell) { cell.text = zqUTF::ReadableUrl(m_pages[size_t(row.data)].url); }}});
    m_list->setSelectionMode(QAbstractItemView::ExtendedSelection);
    auto manage = named("btnManageMySite", button(tr("Manage list ..."), [this] { manageList(); }));
    manage->setVisible(core::Core()->Obtain("zqListMgr") != nullptr);
    // The link leads to manageList, which can't work without zqListMgr, so the text offers it only
    // along with the button.
    m_list->setEmptyText(manage->isHidden() ? tr("There are no pages in the list") : tr("Please <a href='add'>add pages</a> to the list"));
    connect(m_list, &TTree::OnEmptyLink, this, &TSitemapPages::manageList);

    // Each further selection starts the 200 ms again, so running through the list with the arrow
    // keys loads a preview only after a pause.
    m_timer.setSingleShot(true);
    m_timer.setInterval(200ms);
    connect(&m_timer, &QTimer::timeout, this, &TSitemapPages::display);
    connect(m_list, &TTree::OnNodeSelected, this, [this] {
        m_selectAll->setEnabled(m_list->getSelected().size() < m_pages.size());
        m_timer.start();
    });

    auto sheets = split(Qt::Horizontal, {
        group(tr("Configure Settings"), {
            row({grow(text(tr("Press \"Manage list\" to add pages to the list"), "hint_text")), manage}),
            grow(m_list),
            row({m_selectAll, m_deselectAll, stretch}),
        }),
        column({m_parameters, grow(group(tr("Page preview"), grow(m_preview)))}),
    });
    sheets->setStretchFactor(1, 1);
    sheets->setSizes({408, 972});
    sheets->widget(0)->setMinimumWidth(220);
    setLayout(column({grow(named("splitter", sheets))}));
}

void TSitemapPages::Load(const TProject &project)
{
    m_project = project;
    reload();
}

void TSitemapPages::Refresh()
{
    // The rows stay, and with them the selection and m_edited, so the new pages must match the old
    // ones in number and order. The timer then has display put the fresh values into the panel.
    m_pages = m_data.Pages(m_project.id, false); // in the rows' order: the list was closed meanwhile
    m_timer.start();
}

void TSitemapPages::reload()
{
    {
        const TTree::TUpdate update(*m_list);
        // Rows go before m_pages changes, as they point into it by index. m_edited is emptied for
        // the same reason: edits still pending here reach no page, so they have to be settled
        // before a load.
        m_list->Clear();
        m_pages = m_data.Pages(m_project.id, false);
        m_edited.clear();
        m_list->addRows(int(m_pages.size()));
    }
    m_list->Sort(0);
    m_list->setFocus();
    m_parameters->setEnabled(HasPages());
    m_selectAll->setEnabled(HasPages());
    m_deselectAll->setEnabled(m_pages.size() > 1);
    if (HasPages())
        m_list->SetNodeFocused(m_list->Root()->shown().front());
    m_parameters->Show(nullptr);
    m_timer.start();
    // Must be set before the first Load, since calling an empty std::function throws.
    OnLoaded();
}

std::vector<size_t> TSitemapPages::selected() const
{
    std::vector<size_t> pages;
    // The tree is sorted, so a row's place says nothing about its page; only its data does.
    for (const TNode *row : m_list->getSelected())
        pages.push_back(size_t(row->data));
    return pages;
}

void TSitemapPages::display()
{
    // Has to come before m_edited changes, because Save writes to the pages in m_edited. With page
    // 3 edited and page 7 clicked, the edits go to 3, and only then does the panel turn to 7.
    Settle();
    m_edited = selected();
    const TPage *page = m_edited.size() == 1 ? &m_pages[m_edited.front()] : nullptr;
    m_parameters->Show(page);
    if (page)
        m_preview->load(page->url);
    else
        m_preview->tell(m_edited.empty() ? QString() : tr("%1 pages are selected. What you choose above is saved for all of them.").arg(m_edited.size()));
}

void TSitemapPages::Save()
{
    if (!m_parameters->Modified())
        return;
    std::vector<TPage> changed;
    for (const size_t page : m_edited) {
        m_parameters->ApplyTo(m_pages[page]);
        changed.push_back(m_pages[page]);
    }
    std::optional<zqDialogUtils::Splash> saving;
    if (changed.size() > 10'000) // takes seconds
        saving.emplace(tr("Saving the changes... Please wait."), window());
    m_data.SaveParameters(changed);
    // Comes last, so that the edits still count as unsaved if storing them throws.
    m_parameters->SetModified(false);
}

void TSitemapPages::Settle()
{
    if (!m_parameters->Modified())
        return;
    // Edits to a single page are saved without a question. After a "No" the flag is cleared, so
    // Save returns at once, and m_pages is unchanged because only Save applies the panel to it.
    if (m_edited.size() > 1
        && QMessageBox::question(this, tr("Sitemap Generator"), tr("The parameters of the selected pages have been modified. Do you want to save the changes?"))
            != QMessageBox::Yes)
        m_parameters->SetModified(false);
    Save();
}

void TSitemapPages::manageList()
{
    // A confirmed dialog ends in reload, which drops pending edits.
    Settle();
    const auto dialog = core::manager<zqListMgr::IListMgrFactory>("zqListMgr")->NewListDialog();
    const std::pair<const char *, QVariant> params[] = {
        {"data_type", "projecturls"}, {"project_id", m_project.id}, {"c_attr_resourceurl", m_project.url}, {"c_attr_pluginname", m_plugin},
        {"c_attr_shortpath", false}, {"c_attr_maindlg_helpcontext", 2017}, {"c_attr_manualdlg_helpcontext", 2019},
        {"c_attr_scandlg_helpcontext", 2018}, {"c_attr_need_disallow_filtering", true}, {"c_attr_level", 0}, // the whole site
    };
    for (const auto &[name, value] : params)
        dialog->GetListParams()->SetValue(name, value);
    if (const auto pages = GetExportData(m_project.id))
        dialog->SetListData(pages);
    const auto store = [this](const auto &list) {
        const zqDialogUtils::Splash saving(tr("Saving the list... Please wait."), window()); // a shop's 100,000 pages take some seconds
        m_data.ReplacePages(m_project.id, ReadPageList(list));
    };
    if (dialog->ExecuteListDialog(store))
        reload();
}

} // namespace zqSitemaps
