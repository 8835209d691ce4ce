// The Client Manager's window.
#include "clients/ServiceGrid.h"
#include "clients/Transfer.h"
#include "clients/uFrm_ClientEditor.h"
#include "core/Extensions.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkinCtrls/Focus.h"
#include "zqStSkins/Pictures.h"
#include "zqUtils/uPropertyStorage.h"
#include "zqdlgs/Dialogs.h"
#include <QMessageBox>
#include <QShortcut>

namespace clients {

using namespace zqStSkinCtrls;
using namespace zqStSkinTree;
using zqStSkins::icon;

namespace {

class TFrmClientMgr : public zqdlgs::TdlgSimple1
{
public:
    TFrmClientMgr();

protected:
    void showEvent(QShowEvent *event) override;

private:
    void startSynchronisation();
    bool asksForRetry();
    void showPage(const QString &fileName);
    void refreshClientList(int focused);
    const TClientViewer *clientOf(const TNode *row) const;
    int focusedId() const;
    void updateButtons();
    void edit(const TClientViewer &client);
    void send(TEditState state);

    std::shared_ptr<const TViewerManager> m_engine; // what is listed; none until the service has been reached
    std::stop_source m_stop;
    TFailureBar *m_failure = new TFailureBar;
    TTree *m_tree = named("TreeMgr", new TTree); // a row's data is the id of its client or project
    zqHtmlPreview::HtmlView *m_page = NewPageView("HTMLViewer");
    QStackedWidget *m_views = new QStackedWidget;
    QPushButton *m_add = named("btnAdd", zqStSkinCtrls::button(tr("&Add Account"), [this] { edit({}); }, "main/add"));
    QPushButton *m_edit = named("btnEdit", zqStSkinCtrls::button(tr("&Edit Account"), [this] { edit(*clientOf(m_tree->GetNodeFocused())); }, "main/edit/edit"));
    QPushButton *m_delete = named("btnDelete", zqStSkinCtrls::button(tr("&Delete Account"), [this] { send(TEditState::Delete); }, "main/edit/delete"));
    QPushButton *m_state = named("btnStateAccount", zqStSkinCtrls::button({}, [this] { send(TEditState::StateChange); }));
    QShortcut *m_retry = new QShortcut(Qt::Key_F5, this, [this] { startSynchronisation(); });
    core::Subscription m_recreated{RecreatedChannel, [this](const auto &, int, const QVariant &) {
        if (m_engine && m_engine != ClientManager()->GetEngine())
            refreshClientList(focusedId());
    }};
};

TFrmClientMgr::TFrmClientMgr()
    : TdlgSimple1(tr("Manage your clients' accounts"), tr("Create, edit or delete Client accounts to have your clients access services"), 20100,
                  QDialogButtonBox::Close)
{
    setWindowTitle(tr("Client Manager"));
    m_tree->setColumns(ServiceColumns({.caption = tr("Name"), .stretch = true}, false,
                                      [this](const TNode &row) { return row.parent() ? clientOf(&row)->sites.value(int(row.data)) : TSitesClient(); }));
    m_tree->Sort(0);
    for (QFrame *view : std::initializer_list<QFrame *>{m_tree, m_page}) {
        view->setFrameShape(QFrame::NoFrame);
        m_views->addWidget(view);
    }
    setContent(column({m_failure, grow(group(tr("Clients setup"), {grow(m_views), row({m_add, m_edit, m_delete, stretch, m_state})}))}),
               {named("lnkTamblen", link(tr("Download Docviewer"), [] { OpenServicePage("tamblen"); }, "client-manager/dnld2"))});
    OpenRowsBy(*m_tree, *m_edit);
    connect(m_tree, &TTree::OnNodeFocus, this, &TFrmClientMgr::updateButtons);
    connect(this, &QDialog::finished, this, [this] { m_stop.request_stop(); });
    showPage("CMInit.htm");
    setMinimumSize(680, 440);
    resize(1000, 560);
    zqUtils::storePlacement(this, "Clients\\UI\\TFrmClientMgr");
}

void TFrmClientMgr::showEvent(QShowEvent *event)
{
    TdlgSimple1::showEvent(event);
    if (!event->spontaneous())
        QTimer::singleShot(0, this, &TFrmClientMgr::startSynchronisation);
}

void TFrmClientMgr::startSynchronisation()
{
    if (!isVisible())
        return;
    m_retry->setEnabled(false);
    m_failure->hide();
    const int focused = focusedId();
    m_engine.reset();
    m_tree->Clear();
    showPage("CMInit.htm");
    m_stop = {};
    try {
        const auto manager = ClientManager();
        const TCall call{.stop = m_stop.get_token()};
        manager->RefreshLanguages(call);
        const auto stored = manager->GetEngine();
        if (manager->IsSyncIncomplete() || stored->HasProfileFault() || stored->lacksPassword) { // else an old list, or none, would pass for the present one
            try {
                do
                    manager->RunFullSync(call);
                while (manager->GetEngine()->HasProfileFault() && asksForRetry());
            } catch (const EProfilesRefused &refused) {
                LogFailure(refused);
                m_failure->tell(Notice::Error, plain(refused.text()));
                m_retry->setEnabled(true);
            }
        }
        refreshClientList(focused);
        passFocus(m_engine->clients.isEmpty() ? static_cast<QWidget *>(m_add) : m_tree);
    } catch (const Exception &error) {
        LogFailure(error);
        const auto session = dynamic_cast<const Sessionxml::ESessionError *>(&error);
        showPage(session && session->number() != zqVaxoCtrls::ssGeneralError ? "CM_LoadDataError.htm" : "CMSynchr_Error.htm");
        m_retry->setEnabled(true);
    }
}

bool TFrmClientMgr::asksForRetry()
{
    QMessageBox box(QMessageBox::Critical, tr("Error"), tr("Profile synchronization failed"), QMessageBox::Yes | QMessageBox::No, this);
    box.setInformativeText(tr("Synchronization failed for one or more customization profiles. This could happen because the data stream was blocked "
                              "while Sorvane Client Manager tried to retrieve profiles. You can continue working, but editing of the profiles "
                              "that failed will be restricted. "));
    named("btnRetry", box.button(QMessageBox::Yes))->setText(tr("&Retry synchronization"));
    named("btnContinue", box.button(QMessageBox::No))->setText(tr("&Continue"));
    return box.exec() == QMessageBox::Yes;
}

void TFrmClientMgr::showPage(const QString &fileName)
{
    ShowPage(*m_page, fileName);
    m_views->setCurrentWidget(m_page);
    updateButtons();
}

void TFrmClientMgr::refreshClientList(int focused)
{
    const auto engine = ClientManager()->GetEngine();
    const auto before = m_tree->Root()->shown();
    const size_t place = size_t(std::ranges::find(before, qintptr(focused), &TNode::data) - before.begin());
    const bool wasThere = place < before.size();
    m_tree->Clear();
    m_engine = engine;
    if (m_engine->clients.isEmpty())
        return showPage("CMStart.htm");
    const auto sites = SiteCells();
    const QList<QIcon> active{icon("main/account"), icon("main/success")}, suspended{active[0], icon("client-manager/suspended")};
    TNode *focus = nullptr;
    {
        const TTree::TUpdate update(*m_tree);
        for (const TClientViewer &client : m_engine->clients) {
            const TCell name{.text = client.name, .pictures = client.IsActive() ? active : suspended, .style = "bold",
                             .end = {.text = client.IsActive() ? QString() : tr("suspended"), .style = "gray_text"}};
            TNode *row = m_tree->add({name}, client.id);
            for (const auto &[project, site] : client.sites.asKeyValueRange()) {
                if (site.HasActiveService())
                    row->add({sites[project]}, project);
            }
            focus = client.id == focused ? row : focus;
        }
    }
    m_tree->expandAll();
    m_views->setCurrentWidget(m_tree);
    const auto rows = m_tree->Root()->shown();
    m_tree->SetNodeFocused(focus ? focus : rows[wasThere ? std::min(place, rows.size() - 1) : 0]); // a further Delete stays in its place
    updateButtons();
}

const TClientViewer *TFrmClientMgr::clientOf(const TNode *row) const
{
    return row && m_engine ? m_engine->ClientById(int((row->parent() ? row->parent() : row)->data)) : nullptr;
}

int TFrmClientMgr::focusedId() const
{
    const TClientViewer *client = clientOf(m_tree->GetNodeFocused());
    return client ? client->id : 0;
}

void TFrmClientMgr::updateButtons()
{
    const TClientViewer *client = clientOf(m_tree->GetNodeFocused());
    m_add->setEnabled(bool(m_engine));
    for (QPushButton *each : {m_edit, m_delete, m_state})
        each->setEnabled(client);
    const bool suspended = client && !client->IsActive();
    m_state->setText(suspended ? tr("&Reactivate Account") : tr("&Suspend Account"));
    m_state->setIcon(icon(suspended ? "main/colored-buttons/start" : "client-manager/suspended"));
}

void TFrmClientMgr::edit(const TClientViewer &client)
{
    m_failure->hide();
    const int id = EditClient(this, client);
    if (id && id != focusedId())
        refreshClientList(id);
    if (id)
        m_tree->setFocus();
    if (ClientManager()->IsSyncIncomplete() && !m_engine->HasProfileFault()) // an account whose answer was lost appears
        startSynchronisation();
}

void TFrmClientMgr::send(TEditState state)
{
    const TClientViewer before = *clientOf(m_tree->GetNodeFocused());
    TClientViewer client = before;
    QString question = tr("Do you really want to delete this %1 Client Account?");
    if (state == TEditState::StateChange) {
        client.state = before.IsActive() ? Inactive : Active;
        question = before.IsActive()
            ? tr("Do you want to suspend %1 Client Account?\r\nThis will prevent the Client from viewing the reports in his Docviewer.")
            : tr("Do you want to reactivate %1 Client Account?\r\nThis will let the Client view the reports in his Docviewer!");
    }
    if (!Confirmed(this, question.arg(client.name)))
        return;
    const TClientChange change = RegisterClientChange(*m_engine, state, before, client);
    if (m_failure->Transfer([&](const TCall &call) { ClientManager()->SendClientChanges(change, call); }))
        passFocus(m_engine->clients.isEmpty() ? static_cast<QWidget *>(m_add) : m_tree);
    m_retry->setEnabled(ClientManager()->IsSyncIncomplete());
}

class TClientsFormExtension : public core::TPluginExtension<core::IForm>
{
public:
    using TPluginExtension::TPluginExtension;
    void Show() override { m_form.show(); }
    int ShowModal() override { return m_form.exec(); }
    void Hide() override { m_form.hide(); }
    void Close() override { m_form.close(); }

private:
    TFrmClientMgr m_form;
};

} // namespace
} // namespace clients

extern "C" Ref<core::IPluginExtension> CreateClientMgrForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<clients::TClientsFormExtension>(helper);
}
