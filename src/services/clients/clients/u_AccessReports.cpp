/*
 * Lets a user choose which services a client gets for one site, and which reports of them. The
 * constructor makes a checkable row for each entry of ServiceOrder(), plus a report tree where the
 * menu has the service, and stores the row's index in m_services as its data. Focus and check
 * changes both lead to showService(), which finds the service through current() and switches the
 * right pane. Edits stay in the check marks until accept() turns them into access entries on a
 * copy of the site and commits that copy when no active service is left without reports.
 */
#include "clients/u_AccessReports.h"
#include "clients/ServiceGrid.h"
#include "clients/Transfer.h"
#include "platform/network/Urls.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqUtils/uPropertyStorage.h"

namespace clients {

using namespace zqStSkinCtrls;
using namespace zqStSkinTree;

static TTree *checkList(const QString &name, const QString &caption)
{
    auto *tree = new TTree;
    tree->setObjectName(name);
    tree->setAccessibleName(caption);
    tree->setColumns({{.caption = caption, .stretch = true, .sortable = false}});
    tree->setHeaderHidden(true);
    tree->setFrameShape(QFrame::NoFrame);
    tree->setChecks(true);
    return tree;
}

TFrmAccessReports::TFrmAccessReports(const QString &url, const TSitesClient &site, const TViewerMenu &menu)
    : TdlgSimple3(tr("Set permissions for your Sorvane reports"), tr("Set permissions to have your clients access the services you run with Sorvane"), 20110),
      m_site(site), m_list(checkList("ServicesTree", tr("Services"))), m_pages(new QStackedWidget),
      m_check(named("btnCheck", zqStSkinCtrls::button(tr("Check &all"), [this] { checkAll(Qt::Checked); }))),
      m_uncheck(named("btnUncheck", zqStSkinCtrls::button(tr("&Uncheck all"), [this] { checkAll(Qt::Unchecked); })))
{
    setWindowTitle(tr("Set permissions to reports"));
    // This page must be added first: showService() falls back to index 0 for services without a
    // report tree.
    auto *offline = NewPageView("HTML_OFF");
    offline->setFrameShape(QFrame::NoFrame);
    ShowPage(*offline, "CMOffline.htm");
    m_pages->addWidget(offline);
    for (const QString &key : ServiceOrder()) {
        // The size is read before the service is appended, so the first row gets 0, the second 1,
        // and current() can index m_services with it.
        Service service{key, m_list->add({ServiceCaption(key)}, m_services.size())};
        service.row->setCheck(site.IsServiceActive(key) ? Qt::Checked : Qt::Unchecked);
        if (menu.contains(key))
            addReports(service, menu[key]);
        // The list takes a copy, so addReports() has to fill the service before this.
        m_services += service;
    }
    m_list->setRootIsDecorated(false);
    // Connected after the rows are built, so the initial check marks can't call showService() on a
    // half-filled list.
    connect(m_list, &TTree::OnNodeFocus, this, &TFrmAccessReports::showService);
    connect(m_list, &TTree::OnNodeCheck, this, [this](TNode *row) {
        m_list->SetNodeFocused(row);
        showService();
    });
    setContent(column({
        named("lbCurrentURL", text(plain(platform::readableUrl(url)), "bold")),
        named("lbInviteAll", text(tr("Select the service on the left, and then set permissions, if any, for the reports on the right pane to let "
                                     "your client view the reports in their Docviewer."))),
        grow(row({grow(group(tr("Check what services should be activated:"), grow(m_list)), 2),
                  grow(group(tr("Select reports which will be available to your Client:"), {grow(m_pages), row({m_check, m_uncheck, stretch})}), 3)})),
    }));
    if (!m_services.isEmpty())
        m_list->SetNodeFocused(m_services.first().row);
    showService();
    m_list->setFocus();
    setMinimumSize(720, 450);
    resize(780, 560);
    zqUtils::storePlacement(this, "Clients\\UI\\TFrmAccessReports");
}

void TFrmAccessReports::addReports(Service &service, const QList<TMenuGroup> &groups)
{
    service.tree = checkList("ReportsTree" + service.key, tr("Reports"));
    const QString stored = m_site.Access(service.key).reports;
    const QStringList permitted = ReportListIds(stored);
    for (const TMenuGroup &group : groups) {
        TNode *parent = service.tree->add({group.name});
        for (const TMenuReport &report : group.reports)
            service.reports.append({report.id, parent->add({TCell{.text = report.name, .toolTip = report.description}})});
        parent->setOpen(groups.size() <= 3);
    }
    // Blank stored text counts as permission for every report; otherwise just the ids found in it
    // are checked.
    for (const auto &[id, row] : std::as_const(service.reports))
        row->setCheck(stored.trimmed().isEmpty() || permitted.contains(id) ? Qt::Checked : Qt::Unchecked);
    // Taken from the rows, not from the stored ids, so ids the menu doesn't list are left out and
    // accept() compares like with like. After blank text it stays empty, and accept() then writes
    // an explicit list.
    if (!permitted.isEmpty())
        service.permittedAtFirst = service.permitted();
    m_pages->addWidget(service.tree);
}

QStringList TFrmAccessReports::Service::permitted() const
{
    QStringList ids;
    for (const auto &[id, report] : reports) {
        if (report->check() == Qt::Checked)
            ids += id;
    }
    return ids;
}

// Null while no row has the focus. The pointer stays valid because m_services isn't changed after
// construction.
const TFrmAccessReports::Service *TFrmAccessReports::current() const
{
    const TNode *row = m_list->GetNodeFocused();
    return row ? &m_services[row->data] : nullptr;
}

void TFrmAccessReports::showService()
{
    const Service *service = current();
    TTree *tree = service ? service->tree : nullptr;
    const bool canChoose = tree && service->row->check() == Qt::Checked;
    m_pages->setCurrentIndex(tree ? m_pages->indexOf(tree) : 0);
    if (tree)
        tree->setEnabled(canChoose);
    m_check->setEnabled(canChoose);
    m_uncheck->setEnabled(canChoose);
}

// Relies on showService() enabling the two buttons just for a focused service with a tree; without
// one this would dereference null.
void TFrmAccessReports::checkAll(Qt::CheckState state)
{
    for (TNode *group : current()->tree->Root()->children())
        group->setCheck(state);
}

void TFrmAccessReports::accept()
{
    TSitesClient site = m_site;
    QStringList empty;
    for (const Service &service : std::as_const(m_services)) {
        const QStringList permitted = service.permitted();
        if (service.row->check() != Qt::Checked) {
            // A service that wasn't active is left untouched rather than being given an empty
            // entry.
            if (site.IsServiceActive(service.key))
                site.SetAccess(service.key, {});
        } else if (!service.tree) {
            site.SetAccess(service.key, {Active, "offline", true});
        } else if (permitted.isEmpty()) {
            empty += ServiceCaption(service.key);
        } else if (permitted != service.permittedAtFirst || !site.IsServiceActive(service.key)) { // else it keeps those that aren't listed here
            // The last value tells whether everything listed is permitted: 5 of 5 gives true, 3 of
            // 5 false.
            site.SetAccess(service.key, {Active, ReportListText(permitted), permitted.size() == service.reports.size()});
        }
    }
    // Returning before the base call keeps the dialog open and m_site as it was.
    if (!empty.isEmpty())
        return tellWrong(m_list, tr("You haven't set permissions to view any reports of the %1 service(s)!").arg(empty.join(", ")));
    m_site = site;
    TdlgSimple3::accept();
}

} // namespace clients
