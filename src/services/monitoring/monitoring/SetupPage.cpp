/*
 * Lets the user pick the monitored services and the contacts to alert, and sends the changes to
 * the online service. Contact edits wait in m_contacts, marked `modified`; service edits wait in
 * the boxes, noted by m_servicesEdited. ShowProject merges both with what the project holds at
 * that moment. Changes go through apply and sendEdits to send, which covers the page with a splash
 * until the answer arrives. The answer clears the marks for the part that was applied; anything
 * else stays, with a warning, to be sent again or dropped. showState derives the state of the
 * controls from all this.
 */
#include "monitoring/SetupPage.h"
#include "monitoring/ContactEdit.h"
#include "monitoring/ServiceControls.h"
#include "zqStSkinCtrls/Focus.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqStSkins/Pictures.h"
#include "zqdlgs/TypedText.h"
#include <QInputDialog>
#include <QMessageBox>
#include <QShortcut>

using namespace zqStSkinCtrls;
using Watchmgr::TmonAnswer, zqStSkinTree::TCell, zqStSkinTree::TNode, zqStSkinTree::TTree, zqStSkins::icon;

namespace monitoring {

// Empty stands for a contact that the service has not numbered yet.
static QString idOf(const TmonObject &contact)
{
    return contact.GetValue("id_cntLabel");
}

// Deleted contacts carry this mark too, so that they survive a reload until the service has taken
// the deletion.
static bool isModified(const TmonObject &contact)
{
    return contact.IsOn("modified");
}

// When only the answer was lost, a new contact is among those that have come since: sent again, it would get each alert twice.
static void adoptIds(TmonObject &unsent, const Watchmgr::TClientLabels &stored, const Watchmgr::TClientLabels &known)
{
    // Name and address need not be unique, so an entry whose id the page knew before is no match.
    // `known` is the very list that ShowProject walks through: an id adopted a moment ago counts
    // as well, and two equal new contacts cannot take the same entry.
    const auto same = std::ranges::find_if(stored, [&](const TmonObject &other) {
        return other.GetValue("cl_Label") == unsent.GetValue("cl_Label") && other.GetValue("cl_Email") == unsent.GetValue("cl_Email")
            && std::ranges::find(known, idOf(other), idOf) == known.end();
    });
    if (same == stored.end())
        return;
    unsent.SetValue("id_cntLabel", idOf(*same));
    // The messages have ids of their own. `ct_id` finds the counterpart in the stored contact,
    // whatever the order of the elements.
    for (zqxml::TXmlNode message : unsent.GetNode().Elements("cntTemplate")) {
        const auto twin = Watchmgr::FindChild(same->GetNode(), "cntTemplate", "ct_id", message.GetAttrValue("ct_id"));
        message.SetAttrValue("id_cntTemplate", twin.GetAttrValue("id_cntTemplate"));
    }
}

// ShowProject comes last because it fills both sheets and ends in showState, which needs the bars
// and buttons to exist.
TSetupPage::TSetupPage(const Ref<Watchmgr::ImonProject> &project) : m_project(project)
{
    setObjectName("pgSettings");
    setProperty("helpContext", 9001);
    m_applying = named("lbServiceInfo", notice(Notice::Information, tr("Your changes are being applied at the moment.\r\nThis process can take several minutes.\r\n"
                                                                       "To fetch the updated information, please click \"Refresh\" or F5 shortly.").replace("\r\n", " ")));
    m_unsent = named("lbUnsent", notice(Notice::Warning, tr("The Datacenter has not confirmed your changes. Click \"Apply\" to send them again, or \"Cancel\" to drop them.")));
    m_servicesSheet = servicesSheet();
    m_contactsSheet = contactsSheet();
    QScrollArea *area = scrolling(column({m_servicesSheet, grow(m_contactsSheet)}), {});
    setLayout(fill(column({m_applying, m_unsent, grow(area)})));
    m_unsent->hide();
    new QShortcut(Qt::Key_Escape, this, this, [this] { cancelSending(); }, Qt::WidgetWithChildrenShortcut);
    ShowProject();
}

QGroupBox *TSetupPage::servicesSheet()
{
    m_services = new TServiceControls(m_project->GetSite()->GetUrl());
    m_services->OnEdited = [this] {
        m_servicesEdited = true;
        showState();
    };
    m_services->MayDropBasicServices = [this] { return mayDropBasicServices(); };
    m_highlight = named("acHighlight", button(tr("H&ighlight available services"), [this] { highlight(); }));
    m_refresh = named("acGetServices", button(tr("&Refresh"), [this] { Refresh(); }, "main/reload"));
    m_apply = named("acApplyServices", mainButton(tr("&Apply"), [this] { apply(m_servicesEdited); }));
    m_cancel = named("acCancelServices", button(tr("&Cancel"), [this] { discardEdits(); }));
    return group(tr("Select services and server ports to be monitored"), {m_services, row({m_highlight, stretch, m_refresh, m_apply, m_cancel})});
}

QGroupBox *TSetupPage::contactsSheet()
{
    m_tree = named("ContactsTree", new TTree);
    std::vector<zqStSkinTree::TColumn> columns{{.caption = tr("Name of recipient"), .stretch = true}, {.caption = tr("Contact"), .stretch = true}};
    for (const char *caption : {"Weekly Monitoring Report", "Failure", "30 minute downtime", "Recovered from failure", "Simulated failure"})
        columns.push_back({.caption = tr(caption), .width = 70, .align = Qt::AlignHCenter});
    m_tree->setColumns(columns);
    m_tree->setIndentation(0);
    m_tree->setMinimumHeight(110);
    m_tree->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Ignored); // the page scrolls only when not even that fits
    m_tree->Sort(0);
    m_tree->setEmptyText(tr("Nobody is alerted yet. Click \"New\" to add a contact."));

    QPushButton *add = named("acNewContact", button(tr("&New"), [this] { editContact(-1, NewLabel()); }, "main/add"));
    // These four need a focused contact; showState disables them while focusedContact gives -1. A
    // double click goes through the Edit button, so it has no effect either while that is
    // disabled.
    m_edit = named("acEditContact", button(tr("&Edit"), [this] { editContact(focusedContact(), m_contacts[focusedContact()]); }, "main/edit/edit"));
    m_saveAs = named("acSaveContactAs", button(tr("&Save As"), [this] { saveContactAs(); }, "main/edit/save"));
    m_delete = named("acDeleteContact", button(tr("&Delete"), [this] { deleteContact(); }, "main/edit/delete"));
    m_simulate = named("acSimulateFailure", button(tr("Sim&ulate failure"), [this] { simulateFailure(); }));
    connect(m_tree, &TTree::OnNodeFocus, this, &TSetupPage::showState);
    connect(m_tree, &TTree::OnNodeDblClick, m_edit, &QPushButton::click, Qt::QueuedConnection); // the row goes when the list is filled anew
    return named("gbContacts", group(tr("Enter contacts who will receive weekly reports and problem notifications"),
                                     {grow(m_tree), row({add, m_edit, m_saveAs, m_delete, stretch, m_simulate})}));
}

// Merges the project's current state with what has not been sent. Edited service boxes are left as
// they are; of the contacts, the modified ones win over the project's and all others are replaced.
void TSetupPage::ShowProject()
{
    if (!m_servicesEdited)
        m_services->Fill(m_project->GetServices());

    // Has to be read before the lists are exchanged, as the rows still hold indices into the old
    // one.
    const qsizetype focused = focusedContact();
    const TmonObject shown = focused < 0 ? TmonObject(zqxml::TXmlDocument::CreateFromDoc("<label/>").GetRootNode()) : m_contacts[focused];
    Watchmgr::TClientLabels unsent = std::exchange(m_contacts, m_project->GetLabels());
    // This goes before the unmodified ones are removed: adoptIds must see every id known so far,
    // or it could take an old contact with the same name and address for the new one.
    for (TmonObject &contact : unsent) {
        if (idOf(contact).isEmpty())
            adoptIds(contact, m_contacts, unsent);
    }
    // With 1, 2 (modified) and a new one here, and 1, 2, 3 in the project, the result is 1, 3, 2,
    // new. If 3 turns out to be the new one, it is 1, 2, 3, with our versions of 2 and 3.
    unsent.removeIf(std::not_fn(isModified));
    m_contacts.removeIf([&](const TmonObject &contact) { return std::ranges::find(unsent, idOf(contact), idOf) != unsent.end(); });
    m_contacts += unsent;
    // A new one has its id only now.
    const char *key = idOf(shown).isEmpty() ? "cl_Label" : "id_cntLabel";
    // If the contact is gone, this gives the size of the list, which no row has, and the first row
    // gets the focus.
    fillContacts(std::ranges::find(m_contacts, shown.GetValue(key), [key](const TmonObject &each) { return each.GetValue(key); }) - m_contacts.begin());
}

// Rows carry the index into m_contacts as their data. Their position says nothing about it, since
// deleted contacts are skipped and the tree sorts.
void TSetupPage::fillContacts(qsizetype focused)
{
    m_tree->Clear();
    TNode *chosen = nullptr;
    for (qsizetype index = 0; index < m_contacts.size(); ++index) {
        const TmonObject &contact = m_contacts[index];
        if (contact.IsOn("deleted"))
            continue;
        QVariantList cells{TCell{.text = contact.GetValue("cl_Name"), .pictures = {icon("monitoring/name")}},
                           TCell{.text = contact.GetValue("cl_Label"), .pictures = {icon("monitoring/contact")}, .toolTip = plain(contact.GetValue("cl_Email"))}};
        for (const char *message : {"cl_WeekReport", "cl_Failure", "cl_Repeat", "cl_Recovery", "cl_Simulate"})
            cells += Receives(contact, message) ? TCell{.pictures = {icon("monitoring/crests")}, .toolTip = tr("Is sent to this contact")} : TCell();
        TNode *row = m_tree->add(cells, index);
        if (index == focused)
            chosen = row;
    }
    if (const auto rows = m_tree->Root()->shown(); !rows.empty())
        m_tree->SetNodeFocused(chosen ? chosen : rows.front());
    showState();
}

// The tree can still show rows of a longer list when m_contacts has just been exchanged, hence the
// check against its size.
qsizetype TSetupPage::focusedContact() const
{
    const TNode *row = m_tree->GetNodeFocused();
    return row && row->data < m_contacts.size() ? row->data : -1;
}

bool TSetupPage::HasEdits() const
{
    return m_servicesEdited || std::ranges::any_of(m_contacts, isModified);
}

// The bar itself keeps this state. isHidden tells whether it was hidden explicitly; isVisible
// would also be false whenever the page is not on screen.
bool TSetupPage::HasUnsent() const
{
    return !m_unsent->isHidden();
}

QString TSetupPage::Activity() const
{
    return m_splash ? tr("Communicating with the Datacenter...") : QString();
}

// Sets everything that depends on the project's status, the edits and the focused contact. While
// the service is still applying changes nothing can be edited or sent, but edits can still be
// dropped with Cancel.
void TSetupPage::showState()
{
    const bool isApplying = m_project->GetServicesStatus() != 0;
    m_applying->setVisible(isApplying);
    m_refresh->setVisible(isApplying);
    for (QWidget *each : std::initializer_list<QWidget *>{m_services, m_highlight, m_contactsSheet})
        each->setEnabled(!isApplying);
    if (const QWidget *focus = window()->focusWidget(); !HasEdits() && (focus == m_apply || focus == m_cancel))
        setFocus(); // it would move on to the contacts, and the page would scroll there
    m_apply->setEnabled(HasEdits() && !isApplying);
    m_cancel->setEnabled(HasEdits());
    if (!HasEdits())
        m_unsent->hide();
    const qsizetype focused = focusedContact();
    m_edit->setEnabled(focused >= 0);
    m_saveAs->setEnabled(focused >= 0);
    m_delete->setEnabled(focused >= 0 && !m_contacts[focused].IsOn("master_label"));
    // The simulation is sent by id alone, so the contact must be one that the service knows in its
    // present form.
    m_simulate->setEnabled(focused >= 0 && !isModified(m_contacts[focused]));
    OnChange();
}

void TSetupPage::hideEvent(QHideEvent *)
{
    m_services->Highlight({});
}

void TSetupPage::editContact(qsizetype index, const TmonObject &contact)
{
    // Taken before the dialog opens, because `contact` may refer into the list that a reload
    // exchanges. A contact is found again by its id, a new one by the name it had before editing.
    const auto sameAs = [before = contact.GetNode().GetAttrValue("cl_Label"), id = idOf(contact)](const TmonObject &other) {
        return idOf(other) == id && (!id.isEmpty() || other.GetValue("cl_Label") == before);
    };
    TfmContactEdit dialog(contact, m_services->HasBasicService());
    if (dialog.exec() != QDialog::Accepted)
        return;
    // The list may have been reloaded meanwhile.
    const auto place = index < 0 ? m_contacts.end() : std::ranges::find_if(m_contacts, sameAs);
    // Counted before anything is appended. For a new contact, or one that has vanished, it is the
    // old size and thus the index that the appended copy gets.
    index = place - m_contacts.begin();
    if (place != m_contacts.end())
        *place = dialog.Contact();
    else
        m_contacts += CopyOfLabel(dialog.Contact());
    // All kinds of messages are copied, not just the edited one, and each contact is marked so
    // that a failed request does not lose the change.
    if (dialog.AppliesToAll()) {
        for (TmonObject &other : m_contacts) {
            for (int kind = 0; kind < int(MessageKinds.size()); ++kind)
                WriteTemplate(other, kind, ReadTemplate(dialog.Contact(), kind));
            other.SetValue("modified", "1");
        }
    }
    if (dialog.SwitchesServicesOn())
        m_services->CheckBasicServices();
    fillContacts(index);
    apply(dialog.SwitchesServicesOn());
}

// The copy is made before the name is asked for, since the list may be reloaded meanwhile.
// Cancelling gives an empty name and ends it as well.
void TSetupPage::saveContactAs()
{
    TmonObject copy = CopyOfLabel(m_contacts[focusedContact()]);
    const QString name = QInputDialog::getText(this, tr("Enter contact name"), tr("Contact:")).trimmed();
    if (name.isEmpty())
        return;
    copy.SetValue("cl_Label", name);
    editContact(-1, copy);
}

void TSetupPage::deleteContact()
{
    const TmonObject contact = m_contacts[focusedContact()];
    if (!zqdlgs::MayLose(this, tr("Confirm"), tr("Do you really want to delete the contact?"), {contact.GetValue("cl_Label")}))
        return;
    // The question may have stayed open during a reload, so the focus is looked up again and has
    // to be on the same contact.
    const qsizetype index = focusedContact();
    if (index < 0 || idOf(m_contacts[index]) != idOf(contact))
        return; // somebody else was faster
    m_tree->GetNodeFocused()->remove(); // its neighbour gets the focus
    const qsizetype next = focusedContact();
    // The service has never heard of this one, so there is nothing to send. The indices behind it
    // move up: with 2 removed, a neighbour at 3 is now at 2. Without any neighbour, -1 stays -1.
    if (idOf(contact).isEmpty()) {
        m_contacts.removeAt(index);
        return fillContacts(next - (next > index));
    }
    // It stays in the list, invisible, until the service confirms. No index moves, so `next` can
    // be used as it is.
    m_contacts[index].SetValue("modified", "1");
    m_contacts[index].SetValue("deleted", "1");
    fillContacts(next);
    apply(false);
}

void TSetupPage::simulateFailure()
{
    const TmonObject contact = m_contacts[focusedContact()];
    const QString question = tr("Do you really want to simulate the failure?\r\n\r\nA plain text message simulating website server failure will \r\nbe sent to "
                                "the following e-mail address(-es):\r\n\r\n%1\r\n\r\nPlease ensure your spam filter is configured properly and the e-mail \r\n"
                                "address of the alert center is added to the safe sender list.").arg(contact.GetValue("cl_Email"));
    if (zqdlgs::MayLose(this, tr("Sorvane Monitoring"), question))
        send({.mnAlert = idOf(contact)});
}

// Weekly reports need a basic service. Contacts marked as deleted do not count, even if the
// service has not taken the deletion yet.
bool TSetupPage::mayDropBasicServices()
{
    if (std::ranges::none_of(m_contacts, [](const TmonObject &contact) { return !contact.IsOn("deleted") && Receives(contact, "cl_WeekReport"); }))
        return true;
    QMessageBox::warning(this, tr("Monitoring service warning"), tr("You have chosen to send weekly monitoring reports to one or \r\nmore contacts. These require "
        "basic services to be monitored. \r\n\r\nTo be able to uncheck all basic services, please first unsubscribe \r\nall contacts from the weekly monitoring "
        "report. You can do it by \r\nselecting a contact from the list below, pressing ‘Edit’, and \r\nunchecking the box ‘Weekly monitoring reports’."));
    return false;
}

// Marks the services whose port is among those in the answer. If the answer brings none of this,
// the marks stay as they were.
void TSetupPage::highlight()
{
    send({.mnFill = true, .Done = [this](const TmonAnswer &answer) {
        if (!answer.mnFill)
            return;
        QList<int> found;
        for (const TmonObject &service : m_project->GetServices()) {
            if (Watchmgr::FindChild(answer.mnFill->GetNode(), "port", "value", service.GetValue("cs_port")))
                found += service.GetValue("sv_id").toInt();
        }
        m_services->Highlight(found);
    }});
}

// Does nothing while another request runs, or when no changes are being applied. The empty list
// carries no edits.
void TSetupPage::Refresh()
{
    if (!m_splash && m_project->GetServicesStatus() != 0)
        send({.cntService = Watchmgr::TClientServices()});
}

// After an unconfirmed request, a contact without an id may already be stored. The stored contacts
// are then fetched first, to let adoptIds recognise it; if that fails, nothing is sent and the
// edits remain.
void TSetupPage::apply(bool withServices)
{
    if (!HasUnsent() || std::ranges::find(m_contacts, QString(), idOf) == m_contacts.end())
        return sendEdits(withServices);
    send({.cntLabel = Watchmgr::TClientLabels(), .Done = [=, this](const TmonAnswer &answer) { // the new contact may have arrived after all
        if (answer.Succeeded)
            sendEdits(withServices);
    }});
}

void TSetupPage::sendEdits(bool withServices)
{
    Watchmgr::TmonRequest request;
    if (withServices && !m_services->WriteTo(request.cntService.emplace(m_project->GetServices())))
        return;
    // One modified contact is enough to send the whole list, the deleted ones included.
    const bool withContacts = std::ranges::any_of(m_contacts, isModified);
    if (withContacts)
        request.cntLabel = m_contacts;
    request.Done = [=, this](const TmonAnswer &answer) {
        if (answer.ServicesApplied)
            m_servicesEdited = false;
        for (TmonObject &contact : m_contacts) {
            if (answer.LabelsApplied)
                contact.GetNode().FreeAttribute("modified");
        }
        // Compares what was sent with what was taken. Services and contacts sent but only the
        // services applied: true != true or true != false, so the warning shows. ShowProject has
        // to follow, as it keeps just what is still marked.
        m_unsent->setVisible(withServices != answer.ServicesApplied || withContacts != answer.LabelsApplied);
        ShowProject();
    };
    send(request);
}

// Without their marks, ShowProject drops changed, new and deleted contacts alike and takes the
// project's. showState then hides the warning.
void TSetupPage::discardEdits()
{
    m_servicesEdited = false;
    for (TmonObject &contact : m_contacts)
        contact.GetNode().FreeAttribute("modified");
    ShowProject();
}

void TSetupPage::send(Watchmgr::TmonRequest request)
{
    // A stop source stays stopped once it was used, so each request needs a new one.
    m_stop = {};
    request.stop = m_stop.get_token();
    request.Done = [page = QPointer(this), done = request.Done](const TmonAnswer &answer) {
        if (!page)
            return;
        // Cleared before `done` runs, because that may send the next request, as apply does, and
        // its splash must not be removed here.
        page->m_closed.reset();
        page->m_splash.reset();
        if (done)
            done(answer);
        page->showState();
    };
    // The answer has to come after this call returns; otherwise the splash would be put up when
    // nothing is left to remove it.
    Manager()->SendRequest(*m_project, request);
    m_closed.emplace(findChildren<QWidget *>(Qt::FindDirectChildrenOnly)); // not the page itself, on which the splash lies
    m_splash.emplace(tr("Synchronizing data with server. Please wait..."), tr("Cancel"), [this] { cancelSending(); }, this);
    passFocus(this); // for Escape
    OnChange();
}

// Only asks for the stop. The splash remains until the request reports back, and without a splash
// there is nothing to cancel.
void TSetupPage::cancelSending()
{
    if (!m_splash)
        return;
    m_splash->setText(tr("Cancelling synchronization..."));
    m_stop.request_stop();
}

} // namespace monitoring
