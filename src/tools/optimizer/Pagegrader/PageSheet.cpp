/*
 * Lists the project's checked pages, as local files or web addresses, and holds a copy of the
 * chosen page's row for others to read and edit. Opening a project and turning the switch both
 * lead to fill(), which rebuilds the rows and goes on to choose(), where the page is read and
 * chosen() is sent. leaving() goes out before m_page is given up there, so listeners can still
 * store edits through change(). A row's data is an index into m_pages, so rows and vector must be
 * renewed together.
 */
#include "Pagegrader/PageSheet.h"
#include "core/Coreinst.h"
#include "zqListMgr/Entries.h"
#include "zqStSkins/Pictures.h"
#include <QMenu>
#include <QUrl>

namespace Pagegrader {

using namespace zqStSkinCtrls;
using namespace zqStSkinTree;

constexpr char FullPathSetting[] = "Show Full Path";

PageSheet::PageSheet(TANDB &data)
    : m_data(data), m_mode(viewSwitch({tr("Local copy"), tr("Web page")})), m_list(named("dbgrSetupPages", new TTree))
{
    m_mode->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Preferred);
    m_mode->button(0)->setObjectName("rbtnSetupLocalCopy");
    m_mode->button(1)->setObjectName("rbtnSetupWebPage");
    m_list->setAccessibleName(tr("Page list"));
    m_list->setRootIsDecorated(false);
    m_list->setFrameShape(QFrame::NoFrame);
    m_list->setMinimumHeight(76);
    m_list->setEmptyText(tr("Press \"<a href='add'>Manage list</a>\" to add pages to the list"));
    m_list->setColumns({{.caption = tr("Page list"), .stretch = true, .fill = [this](const TNode &row, TCell &cell) {
        const QString &page = m_pages[size_t(row.data)].Page;
        cell.text = shown(page);
        if (page.startsWith("https://", Qt::CaseInsensitive))
            cell.pictures = {zqStSkins::icon("main/list-manager/the-lock")};
    }}});

    auto menu = new QMenu(this);
    QAction *paths = named("ShortPathAction", menu->addAction({}, this, [this] {
        m_shortPaths = !m_shortPaths;
        // Stored the other way round: the setting says full, the member says short. readPathMode()
        // turns it back.
        core::Storage()->Section(PluginName)->Write(FullPathSetting, !m_shortPaths);
        m_list->Items().update();
    }));
    // The text depends on the switch as well as the path mode, so it is set as the menu opens.
    connect(menu, &QMenu::aboutToShow, this, [this, paths] {
        if (isLocal())
            paths->setText(m_shortPaths ? tr("Show full paths to pages") : tr("Show file names only"));
        else
            paths->setText(m_shortPaths ? tr("Show full URLs for pages") : tr("Show relative URLs for pages"));
        paths->setEnabled(!(isLocal() ? m_data.root() : m_siteUrl).isEmpty());
    });
    m_list->setNodePopupMenu(menu);

    QPushButton *manage = named("ManageBtn", hinted("Ctrl+M", button(tr("Manage list..."), [this] { ManageList(); })));
    manage->setEnabled(Pagelists::CanManageList());
    setLayout(zqStSkinCtrls::fill(column({grow(group({}, {row({grow(m_mode)}), grow(m_list), row({manage, stretch})}))})));

    m_settings = {"hubcfg::changes", [this](auto &&...) {
        readPathMode();
        m_list->Items().update();
    }};
    connect(m_mode, &ViewSwitch::changed, this, &PageSheet::fill);
    connect(m_list, &TTree::OnNodeFocus, this, &PageSheet::choose);
    connect(m_list, &TTree::OnEmptyLink, this, &PageSheet::ManageList);
}

QString PageSheet::shown(const QString &page) const
{
    // With root "/www" and page "/a/b.html" the full form is "/www/a/b.html" and the short one
    // "a/b.html": mid() gets 1 for a leading slash, otherwise 0.
    if (isLocal())
        return m_shortPaths && !m_data.root().isEmpty() ? page.mid(page.startsWith(u'/')) : m_data.root() + page;
    return zqListMgr::TEntries{.kind = zqListMgr::TEntries::SitePages, .root = m_siteUrl, .shortened = m_shortPaths}.Shown(page);
}

QString PageSheet::address() const
{
    return isLocal() ? m_data.root() + m_page->Page : QString(m_page->Page).replace(u' ', "%20");
}

void PageSheet::readPathMode()
{
    m_shortPaths = !core::Storage()->Section(PluginName)->Read(FullPathSetting, false).toBool();
}

void PageSheet::openProject(const QString &siteUrl)
{
    // A bare "host" gets the scheme and then, as its path is empty, a closing slash; "host/shop"
    // gets just the scheme. Empty stays empty.
    m_siteUrl = siteUrl.isEmpty() || siteUrl.contains("://") ? siteUrl : "http://" + siteUrl;
    if (QUrl(m_siteUrl).path().isEmpty() && !m_siteUrl.isEmpty())
        m_siteUrl += u'/';
    m_data.followSite(m_siteUrl);
    readPathMode();
    // Otherwise fill() would look in the new project for the Id of a page from the old one.
    m_page.reset();
    if (m_data.checkedPages(isLocal()).empty()) { // a site without a local copy begins with its web pages
        const QSignalBlocker quiet(m_mode);
        // True picks web pages: no local page is checked, and either there is no local root or
        // some web page is checked. With a root and neither kind checked, it is local. The signal
        // is blocked because fill() follows anyway.
        m_mode->setCurrent(m_data.checkedPages(true).empty() && (m_data.root().isEmpty() || !m_data.checkedPages(false).empty()));
    }
    fill();
}

void PageSheet::fill()
{
    Q_EMIT leaving();
    const int before = m_page ? m_page->Id : 0;
    m_page.reset();
    {
        // A focus change during the rebuild would run choose() while rows and m_pages do not
        // match. Hence the explicit call at the end, which also reports an empty list.
        const QSignalBlocker quiet(m_list);
        m_list->Clear();
        m_pages = m_data.checkedPages(isLocal());
        m_list->addRows(count());
        const auto rows = m_list->Root()->shown();
        const auto same = std::ranges::find(rows, before, [this](const TNode *row) { return m_pages[size_t(row->data)].Id; });
        if (!rows.empty())
            m_list->SetNodeFocused(same == rows.end() ? rows.front() : *same);
    }
    choose();
}

void PageSheet::choose()
{
    Q_EMIT leaving();
    m_page.reset();
    if (const TNode *row = m_list->GetNodeFocused())
        m_page = m_data.page(m_pages[size_t(row->data)].Id);
    Q_EMIT chosen();
}

void PageSheet::change(const std::function<void(TPageRow &)> &edit)
{
    if (!m_page)
        return;
    // The edit goes to a copy that replaces m_page after save() has succeeded. On failure m_page
    // is still the old row when chosen() makes listeners read it again.
    TPageRow page = *m_page;
    edit(page);
    try {
        m_data.save(page);
    } catch (const Exception &error) {
        Q_EMIT chosen();
        throw Exception(tr("The change could not be saved: %1").arg(error.text()));
    }
    m_page = page;
}

void PageSheet::ManageList()
{
    // The link in the empty list gets here without the button, so the button's condition is
    // checked again.
    if (!isEnabled() || !Pagelists::CanManageList())
        return;
    Q_EMIT leaving();
    // Taken once, so that the callback stores the same kind of list as was read.
    const bool local = isLocal();
    QVariantMap parameters{
        {"data_type", local ? "filenames" : "projecturls"},
        {"c_attr_maindlg_helpcontext", local ? 3004 : 3005},
        {"c_attr_manualdlg_helpcontext", local ? 3004 : 3007},
        {"c_attr_scandlg_helpcontext", 3005},
        {"project_id", m_data.project()},
        {"c_attr_resourceurl", m_siteUrl},
        {"c_attr_pluginname", PluginName},
        {"c_attr_shortpath", m_shortPaths},
        {"c_attr_checkedonly", m_checkedOnly},
        {"c_attr_maindlg_header", tr("Select pages to optimize")},
        {"c_attr_pagescolumn_text", tr("Pages to optimize")},
        {"c_attr_needcheck_input", false},
    };
    if (!Pagelists::ManageList(m_data.list(local), parameters, [&](const Pagelists::PageList &list) { m_data.setList(local, list); }))
        return;
    m_checkedOnly = parameters["c_attr_checkedonly"].toBool();
    fill();
    m_list->setFocus();
}

} // namespace Pagegrader

#include "moc_PageSheet.cpp"
