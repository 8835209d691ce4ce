// What reports tell of the tracked pages: names and content groups, transaction types and amounts.
#include "Trackwizard/Dialogs.h"
#include "Trackwizard/Grid.h"
#include "Trackwizard/WizardPages.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqdlgs/uGroupsEditor.h"
#include <QCompleter>
#include <QInputDialog>
#include <QMenu>
#include <QMessageBox>
#include <QStandardItemModel>
#include <QToolTip>

namespace Trackwizard {

using namespace zqStSkinCtrls;

namespace {

// These values double as positions in the list that columns() builds, so the two orders have to
// agree. AmountColumn exists only when the page lists transaction types.
enum { IdColumn, FileColumn, AliasColumn, ListColumn, AmountColumn };

// A page that assigns the rows of one of the two lists.
class TListPage : public TWizardPage
{
public:
    // Runs whenever the tab is entered and after a Run() of the wizard, so names edited in the
    // name table turn up in the menu and in the drop-down without further calls.
    void Reload() override
    {
        // The empty first choice stands for no name, which puts a name at its list position plus
        // one. The edit handler subtracts that one again.
        QStringList choices{QString()};
        m_assign->clear();
        for (const TName &each : names()) {
            choices += each.name;
            // Qt takes a single ampersand in a menu text as a shortcut mark, so "R&D" has to be
            // passed as "R&&D" to be shown properly. The id is captured by value because the name
            // list may have been replaced by the time the action is triggered.
            m_assign->addAction(QString(each.name).replace(u'&', "&&"), this, [this, id = each.id] { forSelected([&](TPage &page) { assign(page, id); }); });
        }
        m_assign->setEnabled(!names().isEmpty());
        // Columns are rebuilt only if the choices differ. The first call gets here in any case,
        // since m_choices starts with no entry while choices holds at least the empty one.
        if (choices != m_choices)
            m_grid->changeColumns(columns(m_choices = choices));
        m_grid->Reload();
    }

protected:
    // The submenu is taken from m_grid in the initializer list, which works because m_grid is
    // declared ahead of m_assign.
    TListPage(IWizard &wizard, TDataKind kind, const char *grid, const QString &assignText)
        : TWizardPage(wizard), m_grid(new TPageGrid(m_site, grid, &TPage::IsTracked)), m_kind(kind), m_assign(m_grid->Menu().addMenu(assignText))
    {
        m_assign->setObjectName("miAssign");
        m_grid->entersNextRow = true;
        m_grid->setEmptyText(tr("No page has the tracking code yet."));
        // Refuses a page without a local file, and an amount as long as the page has no
        // transaction. The second refusal is explained by a tooltip in the middle of the current
        // cell.
        m_grid->mayEdit = [this](int row, int column) {
            const TPage &page = m_grid->PageOf(row);
            const bool lacksType = column == AmountColumn && !page.transaction;
            if (lacksType)
                QToolTip::showText(m_grid->viewport()->mapToGlobal(m_grid->visualRect(m_grid->currentIndex()).center()), tr("Specify a transaction first!"));
            return !lacksType && !page.file.isEmpty();
        };
        connect(m_grid, &TGrid::OnNodeEdited, this, [this](const TNode *node, int column, const QVariant &value) {
            TPage &page = m_grid->PageOf(node->data);
            // A chosen name is turned back into its id through m_choices. The empty choice is at 0
            // and asks names() for entry -1, which QList::value answers with a default TName
            // instead of failing.
            if (column == AliasColumn)
                page.SetAlias(value.toString());
            else if (column == AmountColumn)
                page.SetAmount(qRound64(value.toDouble() * 100));
            else
                assign(page, names().value(m_choices.indexOf(value.toString()) - 1).id);
            m_wizard.Changed();
        });
        setFocusProxy(m_grid);
    }

    // Returns a reference to the list held by the site, not a copy, so it must not be kept across
    // anything that reloads or saves the names.
    const QList<TName> &names() const { return m_kind == GroupData ? m_site.Pages().groups : m_site.Pages().transactions; }
    void assign(TPage &page, int id) const { m_kind == GroupData ? page.SetGroup(id) : page.SetTransaction(id); }

    // Applies one change to the selected rows, passing over pages without a local file, just as
    // mayEdit does for single cells. The selection is read here, after a question or input dialog
    // has closed, and Changed() is called once for the whole batch.
    void forSelected(const std::function<void(TPage &)> &change)
    {
        for (TPage *page : m_grid->SelectedPages()) {
            if (!page->file.isEmpty())
                change(*page);
        }
        m_grid->repaintCells();
        m_wizard.Changed();
    }

    QAction *addClearing(const char *name, const QString &text, const QString &question, std::function<void(TPage &)> clear)
    {
        // The lambda copies the question and the clearing function, since both parameters are gone
        // when the command is used.
        return m_grid->AddCommand(name, text, [=, this] { confirmed(question) ? forSelected(clear) : void(); }, [this] { return !m_grid->getSelected().empty(); });
    }

    // Lets the user edit the names in a one-column model and saves the result. The id travels with
    // its row, so a renamed entry keeps its id and the pages assigned to it.
    void editNameTable(const QString &title)
    {
        QStandardItemModel model(0, 1);
        for (const TName &each : names()) {
            auto *item = new QStandardItem(each.name);
            // Without a role, QStandardItem::setData stores under Qt::UserRole + 1, the role read
            // back below. A row that has no such data gives the id 0.
            item->setData(each.id);
            model.appendRow(item);
        }
        // The same model is shown again after a duplicate was found, so the user's other edits
        // survive the warning. Cancelling the editor leaves the loop with nothing saved.
        while (zqdlgs::ExecuteGroupsEditor(window(), &model, title)) {
            QList<TName> edited;
            QString twice;
            for (int row = 0; row < model.rowCount(); ++row) {
                // Cutting comes before comparing, so two names that differ only beyond MaxName
                // characters count as duplicates.
                const QString name = model.index(row, 0).data().toString().left(MaxName);
                // Compares with the names accepted so far. Empty names are not added to edited, so
                // several blank rows raise no warning and are simply left out of what is saved.
                if (std::ranges::count(edited, name, &TName::name))
                    twice = name;
                if (!name.isEmpty())
                    edited += {model.index(row, 0).data(Qt::UserRole + 1).toInt(), name};
            }
            if (twice.isEmpty())
                return void(m_wizard.Run([&] { m_site.SaveNames(m_kind, edited); }));
            QMessageBox::warning(window(), tr("Warning"), tr("Please give each a name of its own.\n\"%1\" is there twice.").arg(twice));
        }
    }

    TPageGrid *const m_grid;

private:
    // The choices are baked into the column, which is why Reload() has to ask for new columns when
    // the names change.
    std::vector<TColumn> columns(const QStringList &choices) const
    {
        std::vector<TColumn> all{
            m_grid->Column({.caption = tr("Page ID"), .width = 80, .align = Qt::AlignRight}, [](const TPage &page, TCell &cell) { cell.value = page.id; }),
            m_grid->Column({.caption = tr("Page"), .stretch = true}, [](const TPage &page, TCell &cell) {
                cell.text = !page.file.isEmpty() ? page.file : page.ofOtherUser ? tr("Added by the other user") : tr("Missing from the local copy");
                cell.style = page.file.isEmpty() ? "gray_text" : "";
            }),
            m_grid->Column({.caption = tr("Name in reports"), .stretch = true, .editable = m_kind == GroupData},
                           [](const TPage &page, TCell &cell) { cell.value = cell.text = page.alias; }),
            m_grid->Column({.caption = m_kind == GroupData ? tr("Content group") : tr("Transaction"), .width = 160, .editable = true, .choices = choices},
                           [this](const TPage &page, TCell &cell) {
                               // An id that is not in the list, as after its name was removed,
                               // shows as an empty cell.
                               const auto found = std::ranges::find(names(), m_kind == GroupData ? page.group : page.transaction, &TName::id);
                               cell.value = cell.text = found == names().end() ? QString() : found->name;
                           }),
        };
        if (m_kind == TransactionData) {
            // 123456 is shown as 1234.56 in the format of the user's locale. Without a transaction
            // the cell stays empty, in line with mayEdit, which refuses an amount there.
            all.push_back(m_grid->Column({.caption = tr("Amount"), .width = 110, .align = Qt::AlignRight, .editable = true}, [](const TPage &page, TCell &cell) {
                if (page.transaction)
                    cell.value = page.amount / 100.0, cell.text = QLocale().toString(page.amount / 100.0, 'f', 2);
            }));
        }
        return all;
    }

    const TDataKind m_kind;
    QMenu *const m_assign;
    QStringList m_choices;
};

class TNamesPage : public TListPage
{
public:
    explicit TNamesPage(IWizard &wizard) : TListPage(wizard, GroupData, "GridNames", tr("Assign to the content group"))
    {
        // Offers the aliases of pages whose saved state is not NeverSent as completions, each
        // once. The completer belongs to the editor and is deleted with it.
        m_grid->prepare = [this](QLineEdit &editor) {
            QStringList known;
            for (const TPage &page : m_site.Pages().rows) {
                if (page.saved != NeverSent && !page.alias.isEmpty())
                    known += page.alias;
            }
            known.removeDuplicates();
            editor.setMaxLength(MaxAlias);
            editor.setCompleter(new QCompleter(known, &editor));
        };
        addClearing("acClearGroup", tr("Clear content group"), tr("Do you want to clear content group for selected pages?"), [](TPage &page) { page.SetGroup(0); });
        m_grid->Menu().addSeparator();
        // Stopping is offered for a current page without a local file and previewing for one with
        // a file, so at most one of the two is enabled.
        QAction *stop = m_grid->AddCommand("acStopTracking", tr("Stop tracking this page"), [this] { stopTracking(); },
                                           [this] { return m_grid->CurrentPage() && m_grid->CurrentPage()->file.isEmpty(); });
        QAction *preview = m_grid->AddCommand("acPreview", tr("Preview"), [this] { PreviewPage(m_site.HomeFolder() + m_grid->CurrentPage()->file); },
                                              [this] { return m_grid->CurrentPage() && !m_grid->CurrentPage()->file.isEmpty(); });
        setLayout(column({
            text(tr("Name pages for the reports, and put those on one subject into a content group. Right-click to change several at once.")),
            grow(m_grid),
            row({named("btnGroups", button(tr("Group Manager"), [this] { editNameTable(tr("Content Group Manager")); })), stretch, commandButton(stop), commandButton(preview)}),
        }));
    }

private:
    // Only marks the row; nothing is sent from here. The question is asked inside Run() because
    // the wizard does not reload the rows while a command runs, which keeps the reference to the
    // page valid. Run() then reloads the grid.
    void stopTracking()
    {
        TPage &page = *m_grid->CurrentPage();
        m_wizard.Run([&] {
            if (confirmed(tr("Do you want to stop tracking this page?")))
                page.saved = ToDelete;
        });
    }
};

class TCommercePage : public TListPage
{
public:
    explicit TCommercePage(IWizard &wizard) : TListPage(wizard, TransactionData, "GridTrans", tr("Assign to transaction type"))
    {
        m_grid->AddCommand("acSetAmount", tr("Set the amount of the transaction..."), [this] { setAmounts(); },
                           [this] { return !m_grid->getSelected().empty() && !names().isEmpty(); });
        m_grid->Menu().addSeparator();
        addClearing("acClearTrans", tr("Clear transaction type"), tr("Do you want to clear transaction type for selected pages?"),
                    [](TPage &page) { page.SetTransaction(0); });
        addClearing("acClearAmount", tr("Clear transaction amount"), tr("Do you want to clear transaction amount for selected pages?"),
                    [](TPage &page) { page.SetAmount(0); });
        setLayout(column({
            m_note,
            text(tr("Tell which pages thank for an order or a subscription, and what a visit of each is worth. Right-click to change several at once.")),
            grow(m_grid),
            row({m_manager, stretch}),
        }));
    }

    // Goes by the plan being edited rather than the one in force, so a switch on the plan page
    // shows here at the next visit. The assignments stay visible under the other plan but cannot
    // be touched.
    void Reload() override
    {
        const bool offered = m_site.edited.plan == CommercePlan;
        m_note->setVisible(!offered);
        m_grid->setEnabled(offered);
        m_manager->setEnabled(offered);
        TListPage::Reload();
    }

private:
    void setAmounts()
    {
        bool ok = false;
        // Cancelling is told apart from entering 0 by ok alone, as 0 is also the starting value.
        const double amount = QInputDialog::getDouble(window(), tr("Amount"), tr("Specify the amount of transaction for selected pages:"), 0, -1e7, 1e7, 2, &ok);
        if (ok)
            forSelected([&](TPage &page) { page.SetAmount(qRound64(amount * 100)); });
    }

    // These members are made before the constructor body runs, so the layout there can already
    // take them.
    QWidget *m_note = named("lbNoEcommerce", notice(Notice::Warning, tr("Note: eCommerce tracking does not work for the selected plan")));
    QPushButton *m_manager = named("btnTransactions", button(tr("Transaction Manager"), [this] { editNameTable(tr("Transaction Manager")); }));
};

} // namespace

TWizardPage *NamesPage(IWizard &wizard)
{
    return new TNamesPage(wizard);
}

TWizardPage *CommercePage(IWizard &wizard)
{
    return new TCommercePage(wizard);
}

} // namespace Trackwizard
