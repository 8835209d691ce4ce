#include "clients/uFrm_ClientEditor.h"
#include "clients/BrandingPage.h"
#include "clients/ProfileParts.h"
#include "clients/SitesPage.h"
#include "clients/Transfer.h"
#include "platform/objects/Text.h"
#include "zqStSkins/Pictures.h"
#include "zqUtils/uPropertyStorage.h"
#include "zqdlgs/Dialogs.h"
#include "zqdlgs/TypedText.h"
#include "zqdlgs/frmTeach.h"
#include <QMessageBox>
#include <QRandomGenerator>
#include <QScopedValueRollback>

namespace clients {

using namespace zqStSkinCtrls;

namespace {

constexpr int MaxNotes = 2048;

QString generatedPassword()
{
    const QString characters = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
    QString password;
    while (password.size() < 8)
        password += characters[QRandomGenerator::system()->bounded(characters.size())];
    return password;
}

class TFrmConfirm : public QDialog
{
public:
    TFrmConfirm(QWidget *parent, const QString &account, const QStringList &changes) : QDialog(parent)
    {
        setWindowTitle(tr("Confirmation"));
        auto *mark = new QLabel;
        mark->setPixmap(zqStSkins::icon("main/large/question").pixmap(QSize(32, 32), devicePixelRatio()));
        auto *memo = named("memChanges", new QPlainTextEdit(changes.join(u'\n')));
        memo->setReadOnly(true);
        memo->setTabChangesFocus(true);
        memo->setTabStopDistance(20);
        auto *buttons = zqdlgs::dialogButtons(this, QDialogButtonBox::Yes | QDialogButtonBox::No);
        const QString heading = tr("The following changes will be applied to") + " <b>" + account.toHtmlEscaped() + "</b>";
        setLayout(dialogLayout(nullptr, column({row({mark, space(4), grow(text(heading))}), grow(field(tr("Client Account settings:"), grow(memo))),
                                                text(tr("Are you sure you want to apply the changes?"))}), {stretch, buttons}));
        buttons->button(QDialogButtonBox::Yes)->setFocus();
        resize(600, 420);
    }
};

class TFrmClientEditor : public QDialog
{
public:
    TFrmClientEditor(QWidget *parent, const TClientViewer &client);
    int ClientId() const { return m_stored.id; }
    void reject() override;

private:
    enum Page { InfoPage, SitesPage, ServicesPage, BrandingPage };
    bool isNew() const { return m_stored.id == 0; }
    QLayout *infoPage();
    void loadClient();
    void lockAccess(bool locked);
    void applyFormToClient();
    QString passwordFault() const;
    void updateButtons();
    void pagesSettingsChange();
    bool findSent();
    bool isComplete();
    bool saveClient();
    void followEngine();

    TClientViewer m_stored, m_client;
    std::optional<TClientViewer> m_sent; // a new one whose answer is missing
    QString m_loadedNotes; // with the box's line ends
    bool m_passwordEdited = false, m_loading = false, m_gone = false;

    TFailureBar *m_failure = new TFailureBar;
    QLabel *m_inviteName = named("lbInviteName", text({})), *m_inviteLogin = named("lbInviteLogin", text({}));
    QLabel *m_passwordFault = named("lbErrorPassword", styled("red", new QLabel));
    QLineEdit *m_name = named("NameEdit", new QLineEdit), *m_login = named("LoginEdit", new QLineEdit), *m_password = named("PasswordEdit", new QLineEdit);
    QPlainTextEdit *m_notes = named("NotesMemo", new QPlainTextEdit);
    QPushButton *m_change = named("btnChangePassword", button(tr("C&hange"))), *m_generate = named("stBtnGenerate", button(tr("&Generate")));
    QPushButton *m_view = named("stBtnView", button(tr("&View"), {}, "main/view-password"));
    QPushButton *m_back = named("btnBack", button(tr("&Previous"))), *m_next = named("btnNext", button(tr("&Next")));
    QPushButton *m_apply = named("btnApply", button(tr("&Apply"), [this] { saveClient(); }));
    TSitesPage *m_sites = new TSitesPage(m_stored, m_client, [this] { updateButtons(); });
    TServicesPage *m_services = new TServicesPage(m_client, [this] { updateButtons(); });
    QTabWidget *m_pages = nullptr;
    core::Subscription m_engine{RecreatedChannel, [this](const auto &, int, const QVariant &) { followEngine(); }};
};

TFrmClientEditor::TFrmClientEditor(QWidget *parent, const TClientViewer &client) : QDialog(parent), m_stored(client), m_client(client)
{
    setWindowTitle(tr("Client Account Management Wizard"));
    m_pages = named("PagesSettings", tabs({
        {{}, column({grow(scrolling(infoPage(), {}))})}, // in a low window
        {tr("Manage client's sites"), column({m_sites})},
        {tr("Set access to services"), column({m_services})},
        {tr("Customization"), column({new TBrandingPage(m_client.profileId, [this] { updateButtons(); })})},
    }));
    auto *video = named("btnVideoGuide", link(tr("Video Guide on Client Manager"), [] { zqdlgs::ShowTeachMe("vid_viewer"); }, "main/teach me"));
    auto *buttons = zqdlgs::dialogButtons(this, QDialogButtonBox::Close, 20100);
    named("btnCancel", buttons->button(QDialogButtonBox::Close))->setDefault(false);
    setLayout(dialogLayout(banner({}, {}, video), column({m_failure, grow(m_pages)}), {stretch, m_back, m_next, m_apply, space(8), buttons}));
    for (QPushButton *each : {m_change, m_generate, m_view})
        each->setAutoDefault(false);

    connect(m_pages, &QTabWidget::currentChanged, this, &TFrmClientEditor::pagesSettingsChange);
    connect(m_back, &QPushButton::clicked, this, [this] { m_pages->setCurrentIndex(m_pages->currentIndex() - 1); });
    connect(m_next, &QPushButton::clicked, this, [this] {
        if (!isNew() || saveClient())
            m_pages->setCurrentIndex(m_pages->currentIndex() + 1);
    });
    loadClient();
    pagesSettingsChange();
    m_name->setFocus();
    setMinimumSize(760, 480);
    resize(860, 680);
    zqUtils::storePlacement(this, "Clients\\UI\\TFrmClientEditor");
}

QLayout *TFrmClientEditor::infoPage()
{
    m_name->setMaxLength(150);
    m_login->setMaxLength(20);
    m_password->setMaxLength(100);
    m_password->setEchoMode(QLineEdit::Password);
    m_notes->setPlaceholderText(tr("Enter your comments here..."));
    m_notes->setAccessibleName(tr("Notes"));
    m_notes->setTabChangesFocus(true);
    m_notes->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Ignored); // it gives way to a notice
    m_notes->setMinimumHeight(60);
    m_view->setCheckable(true);
    connect(m_view, &QPushButton::toggled, this, [this](bool clear) { m_password->setEchoMode(clear ? QLineEdit::Normal : QLineEdit::Password); });
    connect(m_generate, &QPushButton::clicked, this, [this] { m_password->setText(generatedPassword()); });
    connect(m_change, &QPushButton::clicked, this, [this] {
        lockAccess(false);
        m_login->setFocus();
    });
    for (const QLineEdit *edit : {m_name, m_login})
        connect(edit, &QLineEdit::textChanged, this, &TFrmClientEditor::applyFormToClient);
    connect(m_password, &QLineEdit::textChanged, this, [this] {
        m_passwordEdited = true;
        applyFormToClient();
    });
    zqdlgs::LimitLength(m_notes, MaxNotes);
    connect(m_notes, &QPlainTextEdit::textChanged, this, &TFrmClientEditor::applyFormToClient);
    auto *passwordLabel = named("lbPassword", new QLabel(tr("Pass&word:")));
    passwordLabel->setBuddy(m_password);
    QFormLayout *access = form({{tr("&Login (use letters and digits, no spaces):"), row({grow(m_login), m_change})}});
    access->addRow(passwordLabel, row({grow(m_password), m_generate, m_view}));
    access->addRow(QString(), m_passwordFault);
    qobject_cast<QLabel *>(access->itemAt(0, QFormLayout::LabelRole)->widget())->setBuddy(m_login);
    return column({
        group(tr("Client / company name"), column({m_inviteName, form({{tr("Client / c&ompany name:"), m_name}})})),
        group(tr("Account access details"), column({m_inviteLogin, access})),
        grow(group(tr("Notes"), grow(m_notes))),
    });
}

void TFrmClientEditor::loadClient()
{
    m_client = m_stored;
    m_pages->setTabText(InfoPage, isNew() ? tr("Enter client info") : tr("Edit client info"));
    m_inviteName->setText(isNew()
        ? tr("Enter your client's name or the company name that will be assigned to this client account. This name will be used in Sorvane "
             "Client Manager and in the caption of the Docviewer window.")
        : tr("Edit your client's name or the company name that will be assigned to this client account. This name will be used in Sorvane "
             "Client Manager and in the caption of the Docviewer window."));
    m_inviteLogin->setText(isNew()
        ? tr("Create a login and password to have your client log in to Docviewer installed on his computer. This will allow your client to access "
             "the services you have activated in your Sorvane.")
        : tr("Press 'Change' to change the login or password that let your client log in to their Docviewer and access services you run in Sorvane."));
    {
        const QScopedValueRollback loading(m_loading, true);
        m_name->setText(m_client.name);
        m_login->setText(m_client.login);
        m_notes->setPlainText(m_client.notes);
        m_loadedNotes = m_notes->toPlainText();
    }
    lockAccess(!isNew());
    m_sites->Load();
    m_services->BuildGrid();
    updateButtons();
}

void TFrmClientEditor::lockAccess(bool locked)
{
    for (QWidget *each : std::initializer_list<QWidget *>{m_login, m_password, m_generate})
        each->setEnabled(!locked);
    m_change->setEnabled(locked);
    const QSignalBlocker unedited(m_password);
    m_password->setText(locked ? m_stored.password.leftJustified(9) : m_stored.password); // its length is nobody's business
    m_passwordEdited = false;
}

void TFrmClientEditor::applyFormToClient()
{
    if (m_loading)
        return;
    m_client.name = m_name->text().trimmed();
    m_client.login = m_login->text().trimmed();
    m_client.notes = m_notes->toPlainText() == m_loadedNotes ? m_stored.notes : m_notes->toPlainText();
    if (m_passwordEdited)
        m_client.password = m_password->text().trimmed();
    updateButtons();
}

QString TFrmClientEditor::passwordFault() const
{
    if (isNew() ? m_client.name.isEmpty() || m_client.login.isEmpty() : !m_passwordEdited)
        return {};
    return m_client.password.isEmpty() ? tr("Please enter a password")
         : m_client.password.size() < 6 ? tr("Password must be at least 6 characters long") : QString();
}

void TFrmClientEditor::updateButtons()
{
    if (!m_pages)
        return;
    m_passwordFault->setText(passwordFault());
    const bool valid = passwordFault().isEmpty() && (!isNew() || (!m_client.name.isEmpty() && !m_client.login.isEmpty()));
    for (const Page page : {SitesPage, ServicesPage, BrandingPage})
        m_pages->setTabEnabled(page, valid && !isNew());
    const int page = m_pages->currentIndex();
    m_back->setVisible(page != InfoPage);
    m_next->setEnabled(valid && page != BrandingPage);
    m_apply->setEnabled(valid && m_client != m_stored);
    (page == BrandingPage ? m_apply : m_next)->setDefault(true);
}

void TFrmClientEditor::pagesSettingsChange()
{
    const std::pair<QString, QString> titles[] = {
        {tr("Configure client account settings"), tr("Set client name / company name, login and password")},
        {tr("Manage client's site list"), tr("Add or remove websites for which the client will view the reports")},
        {tr("Set access to the services you run in Sorvane"), tr("Choose which reports on which services your client will be able to view")},
        {tr("Fine tune the look of Docviewer"), tr("Set up the appearance of your client's Docviewer and the style of reports")},
    };
    const int page = m_pages->currentIndex();
    findChild<QLabel *>("lblHeader")->setText(titles[page].first);
    findChild<QLabel *>("lblInfo")->setText(titles[page].second);
    if (page == ServicesPage)
        m_services->BuildGrid();
    const bool byButton = m_next->hasFocus();
    updateButtons();
    if (byButton && page == BrandingPage && m_apply->isEnabled())
        m_apply->setFocus();
}

bool TFrmClientEditor::isComplete()
{
    const auto wrong = [this](QWidget *field, const QString &why) {
        m_pages->setCurrentIndex(InfoPage);
        tellWrong(field, why);
        return false;
    };
    if (m_client.name.isEmpty())
        return wrong(m_name, m_client.login.isEmpty() ? tr("Client name and login not entered!") : tr("No Client name entered!"));
    if (m_client.login.isEmpty())
        return wrong(m_login, tr("Login not specified!"));
    const auto engine = ClientManager()->GetEngine();
    if (m_client.login != m_stored.login && std::ranges::count(engine->clients, m_client.login, &TClientViewer::login))
        return wrong(m_login, tr("This login already exists in our database!\r\nPlease try using the other login!"));
    return true;
}

// The service may have made the account although its answer was lost: then the rest is an edit of it. False: nobody can tell now.
bool TFrmClientEditor::findSent()
{
    if (!isNew() || !m_sent)
        return true;
    const auto synchronize = [](const TCall &call) {
        try {
            ClientManager()->RunFullSync(call);
        } catch (const EProfilesRefused &) { // the clients are up to date
        }
    };
    if (!m_failure->Transfer(synchronize))
        return false;
    const auto engine = ClientManager()->GetEngine();
    const auto key = [](const TClientViewer &client) { return std::tie(client.login, client.password, client.name); };
    if (const auto made = std::ranges::find(engine->clients, key(*m_sent), key); made != engine->clients.end()) {
        m_client = WithChanges(*made, *m_sent, m_client);
        m_stored = *made;
    }
    m_sent.reset();
    return true;
}

bool TFrmClientEditor::saveClient()
{
    if (!findSent() || !isComplete())
        return false;
    const auto manager = ClientManager();
    const TClientChange change = RegisterClientChange(*manager->GetEngine(), isNew() ? TEditState::New : TEditState::Edit, m_stored, m_client);
    int id = m_stored.id;
    if (isNew() || !change.texts.isEmpty()) {
        if (!isNew() && TFrmConfirm(this, m_stored.name, change.texts).exec() != Accepted)
            return false;
        if (!m_failure->Transfer([&](const TCall &call) { id = manager->SendClientChanges(change, call); })) {
            if (isNew() && manager->IsSyncIncomplete())
                m_sent = m_client;
            return false;
        }
    }
    const auto engine = manager->GetEngine();
    const TClientViewer *stored = engine->ClientById(id);
    if (!stored)
        return false;
    m_stored = *stored;
    loadClient();
    return true;
}

// Other changes of a synchronisation don't disturb the editor: only what the user has changed is sent.
void TFrmClientEditor::followEngine()
{
    if (isNew() || m_gone)
        return;
    const auto engine = ClientManager()->GetEngine();
    if (const TClientViewer *now = engine->ClientById(m_stored.id)) {
        if (m_client.profileId == m_stored.profileId || !engine->profiles.contains(m_client.profileId))
            m_client.profileId = now->profileId;
        m_stored.profileId = now->profileId;
        return updateButtons();
    }
    m_gone = true;
    QTimer::singleShot(0, this, [this] {
        QMessageBox::information(this, tr("Information"), tr("Client data have been removed from server. Press OK button to close the editor window."));
        QDialog::reject();
    });
}

void TFrmClientEditor::reject()
{
    const QString question = isNew() ? tr("Do you want to cancel the 'Add New Client' Wizard?")
                                     : tr("You haven't saved changes. Do you still want\r\nto close the Client Account Management Wizard?");
    if (m_client == m_stored || Confirmed(this, question, true))
        QDialog::reject();
}

} // namespace

int EditClient(QWidget *parent, const TClientViewer &client)
{
    TFrmClientEditor editor(parent, client);
    editor.exec();
    return editor.ClientId();
}

} // namespace clients
