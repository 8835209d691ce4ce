/*
 * Lets the user maintain agreements in two lists: the partners on the left, and on the right the
 * agreements of the focused one. load reads everything into m_all and fills the partners, then
 * showAgreements fills the right list. A row holds its place in m_all, so both lists have to be
 * rebuilt whenever m_all is replaced. A check mark is stored at once; adding, editing and deleting
 * change the stored agreements and then load again.
 */
#include "AllyscoutProfile/AgreementManager.h"
#include "Allycore/PartnerToolsUnit.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqdlgs/Dialogs.h"
#include "zqdlgs/TypedText.h"
#include <QMessageBox>
#include <QShortcut>

using namespace Allycore;
using namespace zqStSkinCtrls;
using namespace zqStSkinTree;

namespace AllyscoutProfile {
namespace {

class TAgreementManager : public zqdlgs::TdlgSimple1
{
public:
    TAgreementManager(int projectId, const QString &domain)
        : TdlgSimple1(tr("Agreement manager"), tr("Note what you have agreed with each partner. What has a check mark is reviewed."),
              hcAgreementManager, QDialogButtonBox::Close), m_projectId(projectId)
    {
        setObjectName("AgreementManager");
        m_partners->setColumns({{.caption = tr("Partner"), .stretch = true}, {.caption = tr("Agreements"), .width = 100, .align = Qt::AlignRight}});
        m_partners->setEmptyText(tr("No partners yet. Move a site to \"Partner\" on one of the first two tabs."));
        m_agreements->setColumns({{.caption = tr("Partnership type"), .width = 160}, {.caption = tr("Partner's page"), .stretch = true},
            {.caption = tr("My page"), .stretch = true}, {.caption = tr("Added"), .width = 100}});
        for (TTree *list : {m_partners, m_agreements})
            list->setChecks(true);
        QSplitter *lists = split(Qt::Horizontal,
            {group(tr("Partners"), grow(m_partners)), group(tr("Agreements"), {grow(m_agreements), row({m_add, m_edit, m_delete, stretch})})});
        lists->setSizes({1000, 2000});
        setContent(column({grow(lists)}), {named("btnAgents", zqStSkinCtrls::button(tr("&User agents..."), [this] { EditUserAgents(this); }))});
        resize(1040, 560);

        connect(m_partners, &TTree::OnNodeFocus, this, [this] { showAgreements(0); });
        connect(m_partners, &TTree::OnNodeCheck, this, &TAgreementManager::setPartnerActive);
        connect(m_agreements, &TTree::OnNodeCheck, this, &TAgreementManager::setAgreementActive);
        connect(m_agreements, &TTree::OnNodeFocus, this, &TAgreementManager::enableButtons);
        connect(m_agreements, &TTree::OnNodeDblClick, m_edit, &QPushButton::click);
        connect(m_agreements, &TTree::OnEmptyLink, m_add, &QPushButton::click);
        // WidgetShortcut limits the key to when the agreement list itself has the focus. A
        // disabled button ignores click().
        new QShortcut(Qt::Key_Delete, m_agreements, m_delete, &QPushButton::click, Qt::WidgetShortcut);
        load(domain, 0);
        m_partners->setFocus();
    }

private:
    // The pointer is good until the next load, which replaces m_all.
    const TjxPartnerDomain *partner() const
    {
        const TNode *row = m_partners->GetNodeFocused();
        return row ? &m_all.Domains[row->data] : nullptr;
    }

    const TjxPartnerAgreement *agreement() const
    {
        const TNode *row = m_agreements->GetNodeFocused();
        return row ? &m_all.Agreements[row->data] : nullptr;
    }

    // domain is taken by value because callers pass strings that live in m_all, which is replaced
    // here. The data is read before the lists are cleared, so an exception from Load leaves the
    // dialog as it was.
    void load(QString domain, int agreementId)
    {
        TjxPartnerAgreements all = TjxPartnerAgreements::Load(m_projectId, TjxPartnerAgreements::All);
        m_agreements->Clear();
        m_partners->Clear();
        m_all = std::move(all);
        TNode *focused = nullptr;
        for (qintptr place = 0; const TjxPartnerDomain &site : m_all.Domains) {
            TNode *row = m_partners->add({site.Domain, int(std::ranges::count(m_all.Agreements, site.SiteId, &TjxPartnerAgreement::SiteId))}, place++);
            row->setCheck(site.ActivePartner ? Qt::Checked : Qt::Unchecked);
            // The first row is the fallback, and a row with the wanted domain replaces it.
            if (!focused || site.Domain == domain)
                focused = row;
        }
        if (focused)
            m_partners->SetNodeFocused(focused);
        // Called here as well, because the handler of the focus signal passes 0 and so settles on
        // the partner's first agreement.
        showAgreements(agreementId);
    }

    void showAgreements(int focusedId)
    {
        m_agreements->Clear();
        const TjxPartnerDomain *site = partner();
        m_agreements->setEmptyText(site ? tr("Please <a href='add'>add an agreement</a> with this partner") : QString());
        TNode *focused = nullptr;
        // place counts in m_all and not in the list: if a partner's agreements stand at 1 and 4,
        // its two rows hold 1 and 4.
        for (size_t place = 0; site && place < m_all.Agreements.size(); ++place) {
            const TjxPartnerAgreement &each = m_all.Agreements[place];
            if (each.SiteId != site->SiteId)
                continue;
            const TAgreement &terms = each.Terms;
            TNode *row = m_agreements->add({AgreementKindToText(terms.Kind), terms.HasPartnerLink() ? terms.PartnerFrom : QString(),
                                               terms.HasMyLink() ? terms.MyFrom : QString(), each.AddDate.date()}, qintptr(place));
            row->setCheck(terms.Active ? Qt::Checked : Qt::Unchecked);
            if (!focused || each.Id == focusedId)
                focused = row;
        }
        if (focused)
            m_agreements->SetNodeFocused(focused);
        enableButtons();
    }

    // The handlers of the buttons use partner() and agreement() without a null test, so the
    // buttons have to be off when there is nothing to work on.
    void enableButtons()
    {
        m_add->setEnabled(partner());
        m_edit->setEnabled(agreement());
        m_delete->setEnabled(agreement());
    }

    // A mark that couldn't be stored is taken back.
    static void store(TNode *row, bool &value, const std::function<void(bool)> &write)
    {
        // Runs at the end even if write throws. value changes only after write has returned, so
        // the guard then restores the old mark.
        const auto show = qScopeGuard([&] { row->setCheck(value ? Qt::Checked : Qt::Unchecked); });
        write(row->check() == Qt::Checked);
        value = row->check() == Qt::Checked;
    }

    void setPartnerActive(TNode *row)
    {
        TjxPartnerDomain &site = m_all.Domains[row->data];
        store(row, site.ActivePartner, [&](bool active) { PartnerSetActive(m_projectId, site.Domain, active); });
    }

    void setAgreementActive(TNode *row)
    {
        TjxPartnerAgreement &changed = m_all.Agreements[row->data];
        // A changed copy is saved, so m_all keeps the old state if saving throws; store() sets the
        // new one.
        store(row, changed.Terms.Active, [&](bool active) {
            TjxPartnerAgreement copy = changed;
            copy.Terms.Active = active;
            SaveAgreement(m_projectId, copy);
        });
    }

    // Serves new and existing agreements. An id of 0 means that the editor was cancelled, so
    // nothing is loaded.
    void edit(const TjxPartnerAgreement &edited)
    {
        if (const int id = EditAgreement(this, m_projectId, edited)) {
            load(edited.PartnerDomain, id);
            m_agreements->setFocus();
        }
    }

    // Needs a focused agreement. doomed refers into m_all, which stays whole until load replaces
    // it. With the row gone, agreement() gives the neighbour, whose id load then focuses; after
    // the last agreement it is 0.
    void remove()
    {
        const TjxPartnerAgreement &doomed = *agreement();
        const QString question = tr("Delete this agreement with %1, and the results of its review?").arg(doomed.PartnerDomain);
        if (!zqdlgs::MayLose(this, ToolCaption, question))
            return;
        DeleteAgreement(doomed.Id);
        m_agreements->GetNodeFocused()->remove(); // its neighbour gets the focus, and keeps it
        load(doomed.PartnerDomain, agreement() ? agreement()->Id : 0);
    }

    const int m_projectId;
    TjxPartnerAgreements m_all;
    TTree *const m_partners = named("lstPartners", new TTree), *const m_agreements = named("lstAgreements", new TTree);
    QPushButton *const m_add = named("btnAdd", zqStSkinCtrls::button(tr("&Add..."), [this] { edit(NewAgreement(m_projectId, partner()->Domain)); }));
    QPushButton *const m_edit = named("btnEdit", zqStSkinCtrls::button(tr("&Edit..."), [this] { edit(*agreement()); }));
    QPushButton *const m_delete = named("btnDelete", zqStSkinCtrls::button(tr("&Delete"), [this] { remove(); }));
};

} // namespace

// Blocks until the dialog is closed. Changes are stored while it is open, so there is nothing to
// return.
void AgreementManager(QWidget *owner, int projectId, const QString &domain)
{
    TAgreementManager dialog(projectId, domain);
    dialog.setParent(owner, dialog.windowFlags());
    dialog.exec();
}

} // namespace AllyscoutProfile
