/*
 * Shows rows that a callback maps to sites, and carries out the commands on the selected ones. One
 * set of actions serves the context menu, the shortcuts and the buttons, so enabling an action
 * enables it wherever it appears. A command reads SelectedSites, writes to the database and calls
 * the tab's Reload. When that goes through Refill, the tab's OnChanged is emitted at the end,
 * which brings the actions in line with the new rows.
 */
#include "Allyscout/SiteList.h"
#include "Allycore/Database.h"
#include "Allycore/KernelPartners.h"
#include "Allycore/PartnerToolsUnit.h"
#include "Allyscout/ColumnLayout.h"
#include "Allyscout/PartnerTab.h"
#include "Allyscout/SiteDetails.h"
#include "zqStSkinTree/Refill.h"
#include "zqdlgs/Dialogs.h"
#include "zqdlgs/TypedText.h"
#include <QDesktopServices>
#include <QMenu>

using namespace Allycore;
using namespace zqStSkinCtrls;
using namespace zqStSkinTree;

namespace Allyscout {
namespace {

class TNotesDialog : public zqdlgs::TdlgSimple3
{
public:
    TNotesDialog(int projectId, const TSiteRow &site) : TdlgSimple3(tr("Notes"), site.Domain), m_project(projectId), m_domain(site.Domain)
    {
        setObjectName("NotesDialog");
        setWindowTitle(tr("Notes"));
        m_text->setPlainText(site.Notes);
        zqdlgs::LimitLength(m_text); // the site's details show it all
        // Tab moves on to the buttons instead of being typed into the notes.
        m_text->setTabChangesFocus(true);
        m_text->setMinimumWidth(440);
        m_text->moveCursor(QTextCursor::End);
        setContent(column({grow(m_text)}));
        m_text->setFocus();
    }

    void accept() override
    {
        SetSiteNotes(m_project, m_domain, m_text->toPlainText()); // a failure leaves the dialog open
        TdlgSimple3::accept();
    }
    void reject() override
    {
        // setPlainText leaves the document unmodified, so text that was merely loaded does not
        // count as a change.
        if (zqdlgs::MayDrop(this, m_text->document()->isModified()))
            TdlgSimple3::reject();
    }

private:
    const int m_project;
    const QString m_domain;
    QPlainTextEdit *const m_text = named("edNotes", new QPlainTextEdit);
};

} // namespace

// The order matters: enableCommands dereferences the action pointers, which hold nothing until the
// calls of command below have set them.
TSiteList::TSiteList(TPartnerTab &tab, TSiteOf siteOf)
    : m_tab(tab), m_siteOf(std::move(siteOf)), m_menu(new QMenu(this)), m_moves(new QMenu(tr("M&ove to"), this))
{
    setSelectionMode(ExtendedSelection);
    // Adding the action to the list as well as to the menu is what makes its shortcut work here.
    // With the widget context the key acts while this list has the focus, so that lists on other
    // tabs with the same keys do not compete for it.
    const auto command = [this](QMenu *menu, const QString &name, const QString &text, const QKeySequence &key, Action action) {
        QAction *made = menu->addAction(text, key, this, std::move(action));
        made->setObjectName(name);
        made->setShortcutContext(Qt::WidgetShortcut);
        addAction(made);
        return made;
    };
    // The status is kept twice: captured for MoveTo, and as the action's data, from which
    // enableCommands reads it back.
    for (const int status : {ssPersonal, ssAutomatic, ssPostponed, ssPartner, ssNotReviewed, ssTrash})
        command(m_moves, "acMove" + QString::number(status), SiteStatusToText(status), {}, [this, status] { MoveTo(status); })->setData(status);
    m_details = command(m_menu, "acDetails", tr("Detai&ls..."), Qt::ALT | Qt::Key_Return, [this] { ShowDetails(); });
    m_browse = command(m_menu, "acBrowse", tr("Open in &browser"), {}, [this] {
        if (const auto sites = SelectedSites(); !sites.isEmpty())
            QDesktopServices::openUrl(QUrl(WithScheme(sites.first().Domain)));
    });
    m_notes = command(m_menu, "acNotes", tr("&Notes..."), Qt::Key_F2, [this] { EditNotes(); });
    m_menu->addMenu(m_moves);
    m_delete = command(m_menu, "acDelete", tr("&Delete"), Qt::Key_Delete, [this] { DeleteSites(); });
    setNodePopupMenu(m_menu);
    connect(this, &TTree::OnNodeSelected, this, &TSiteList::enableCommands);
    connect(&tab, &TPartnerTab::OnChanged, this, &TSiteList::enableCommands);
    // OnOpen is looked up at the moment of the double click, so a tab may set it after the list is
    // made.
    connect(this, &TTree::OnNodeDblClick, this, [this] { OnOpen ? OnOpen() : ShowDetails(); });
    enableCommands();
}

// The column captures this list and its callback, so it belongs in this list alone. A row without
// a site keeps its cell as it was.
TColumn TSiteList::DomainColumn() const
{
    return {.caption = tr("Site"), .width = 220, .fill = [this](const TNode &row, TCell &cell) {
                if (const TSiteRow *site = m_siteOf(row))
                    cell.text = site->Domain;
            }, .translate = true};
}

TColumn TSiteList::NotesColumn() const
{
    return {.caption = tr("Notes"), .stretch = true, .fill = [this](const TNode &row, TCell &cell) {
                // Line breaks and runs of blanks become single blanks, so that notes of several
                // lines fit into one row: "call\nback   soon" reads "call back soon".
                if (const TSiteRow *site = m_siteOf(row))
                    cell.text = site->Notes.simplified();
            }, .translate = true};
}

void TSiteList::SetColumns(const QString &layoutKey, std::vector<TColumn> columns)
{
    setColumns(std::move(columns));
    KeepLayout(*this, layoutKey);
}

// The ids from idOf let the selection be found again among rows that are made anew. The signal
// comes last, when the new rows and their selection are in place.
void TSiteList::Refill(const std::function<void()> &fill)
{
    const auto idOf = [this](const TNode &row) {
        const TSiteRow *site = m_siteOf(row);
        return site ? site->SiteId : 0;
    };
    refill(*this, idOf, [&] {
        // The old rows go before fill runs, because fill may replace the data that they point
        // into.
        Clear();
        const TUpdate update(*this);
        fill();
    });
    Q_EMIT m_tab.OnChanged();
}

// Several rows may belong to one site, so ids already met are skipped: selected rows of sites 4, 7
// and 4 give 4 and 7. The sites are copied, and so stay valid when a reload replaces the rows.
QList<TSiteRow> TSiteList::SelectedSites() const
{
    QList<TSiteRow> sites;
    QSet<int> taken;
    for (const TNode *row : getSelected()) {
        if (const TSiteRow *site = m_siteOf(*row); site && !taken.contains(site->SiteId)) {
            taken += site->SiteId;
            sites += *site;
        }
    }
    return sites;
}

QWidget *TSiteList::Buttons()
{
    // The state is copied once by hand, since enabledChanged tells of later changes and not of the
    // present state.
    const auto follow = [](QAction *action, QPushButton *button) {
        button->setEnabled(action->isEnabled());
        connect(action, &QAction::enabledChanged, button, &QWidget::setEnabled);
        return button;
    };
    const auto of = [&](const char *name, QAction *action) {
        return follow(action, named(name, button(action->text(), [action] { action->trigger(); })));
    };
    // A second menu over the same actions: their data and enabled state are shared with the "Move
    // to" submenu of the context menu.
    auto moves = new QMenu;
    moves->addActions(m_moves->actions());
    connect(moves, &QMenu::aboutToShow, this, [this, moves] { closeWithRow(*moves); });
    QLayout *buttons = row({follow(m_moves->menuAction(), named("btnMove", menuButton(m_moves->title(), moves))), of("btnNotes", m_notes),
        of("btnDetails", m_details), of("btnDelete", m_delete)});
    return panel(fill(buttons));
}

void TSiteList::enableCommands()
{
    const QList<TSiteRow> sites = SelectedSites();
    m_moves->menuAction()->setEnabled(!sites.isEmpty());
    // A move is offered if at least one selected site has another status. With two partners and
    // one site in the trash, "partner" counts 2 < 3 and is enabled; with three partners, 3 < 3
    // disables it. An empty selection gives 0 < 0, also disabled.
    for (QAction *move : m_moves->actions())
        move->setEnabled(std::ranges::count(sites, move->data().toInt(), &TSiteRow::Status) < sites.size());
    for (QAction *ofOne : {m_details, m_browse, m_notes})
        ofOne->setEnabled(sites.size() == 1);
    // The tab's busy state is read here and nowhere else, so a change of it shows at the next
    // selection or OnChanged.
    m_delete->setEnabled(!sites.isEmpty() && !m_tab.IsBusy());
}

void TSiteList::MoveTo(int status)
{
    QStringList domains;
    for (const TSiteRow &site : SelectedSites()) {
        if (site.Status != status) // a partner would cease to be active
            domains += site.Domain;
    }
    Write([&] {
        ChangeStatus(domains, status, m_tab.Project().Id);
        for (const QString &partner : status == ssPartner ? domains : QStringList()) // or the links of one who comes back would go unwatched
            PartnerSetActive(m_tab.Project().Id, partner, true);
    });
    m_tab.Reload();
}

void TSiteList::EditNotes()
{
    // The check for an empty selection guards first(), as this method is public and can be called
    // while its action is disabled. A cancelled dialog causes no reload.
    if (const auto sites = SelectedSites(); !sites.isEmpty() && TNotesDialog(m_tab.Project().Id, sites.first()).exec())
        m_tab.Reload();
}

void TSiteList::ShowDetails()
{
    // ShowSiteDetails returns nothing that would tell whether data was fetched or changed, so the
    // tab reloads in any case.
    if (const auto sites = SelectedSites(); !sites.isEmpty()) {
        ShowSiteDetails(m_tab.Project().Id, sites.first().Domain, this);
        m_tab.Reload();
    }
}

void TSiteList::DeleteSites()
{
    // The list is taken before the question, so the sites deleted are the ones that the question
    // named or counted.
    const QList<TSiteRow> sites = SelectedSites();
    if (sites.isEmpty())
        return;
    const QString which = sites.size() == 1 ? sites.first().Domain : tr("these %1 sites").arg(FormatCount(sites.size()));
    const QString question = tr("Delete %1 with all notes, letters and agreements?\n\nA search can find a deleted site again, and its owner may get your letters anew. "
                                "To prevent both, move it to the trash.").arg(which);
    if (!zqdlgs::MayLose(this, ToolCaption, question))
        return;
    Write([&] {
        for (const TSiteRow &site : sites)
            DeleteSite(m_tab.Project().Id, site.SiteId);
    });
    m_tab.Reload();
}

} // namespace Allyscout
