/*
 * Supplies what the lists of sites share: the order of services, a column for each, the cells for
 * projects, and what a double click does. ServiceOrder() decides which columns ServiceColumns()
 * makes. A service cell asks for its row's site when it is filled, so a changed site needs no new
 * columns.
 */
#include "clients/ServiceGrid.h"
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "zqStSkins/Pictures.h"
#include <QAbstractButton>

namespace clients {

using namespace zqStSkinTree;

QStringList ServiceOrder()
{
    QStringList services;
    for (const auto &tool : core::PluginManager()->Extensions(core::IPluginForm::iid, core::SortPluginByGroupAndName)) {
        if (Clientcore::Services.contains(tool->Info().name))
            services += tool->Info().name;
    }
    return services;
}

std::vector<TColumn> ServiceColumns(const TColumn &first, bool sortable, const std::function<Clientcore::TSitesClient(const TNode &)> &siteOf)
{
    std::vector<TColumn> columns{first};
    for (const QString &service : ServiceOrder()) {
        // Holds copies of siteOf and the service, since it is called after this function has
        // returned. A service that isn't active leaves the cell's text empty.
        const auto fill = [=](const TNode &row, TCell &cell) {
            if (siteOf(row).IsServiceActive(service))
                cell.text = tr("Enabled");
        };
        columns.push_back({.caption = Clientcore::ServiceCaption(service), .width = 76, .fill = fill, .id = service, .sortable = sortable});
    }
    return columns;
}

void OpenRowsBy(TTree &tree, QAbstractButton &button)
{
    QObject::connect(&tree, &TTree::OnNodeDblClick, &button, &QAbstractButton::click, Qt::QueuedConnection); // its rows may go meanwhile
    // Otherwise the same double click could also open or close the row.
    tree.setExpandsOnDoubleClick(false);
}

QHash<int, TCell> SiteCells()
{
    const QList<QIcon> picture{zqStSkins::icon("main/mimetypes/site")};
    QHash<int, TCell> cells;
    for (const auto &project : core::SiteManager()->Projects())
        cells.insert(project->GetId(), {.text = platform::readableUrl(project->GetUrl()), .pictures = picture});
    return cells;
}

} // namespace clients
