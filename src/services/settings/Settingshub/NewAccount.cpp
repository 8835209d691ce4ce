#include "Settingshub/NewAccount.h"
#include "core/Coreinst.h"
#include "framework/contracts/NetworkCheck.h"
#include "platform/objects/Text.h"
#include "zqDialogUtils/Validator.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QDialog>
#include <QMessageBox>
#include <QSlider>

namespace Settingshub {

using namespace zqStSkinCtrls;
using namespace jxEMailAccounts;

namespace {

QString timeText(int seconds)
{
    const QString minutes = seconds < 60 ? QString() : tr("%1 min ").arg(seconds / 60);
    return seconds % 60 ? minutes + tr("%1 sec").arg(seconds % 60) : minutes;
}

class TFormNewEmailAccount : public QDialog
{
public:
    TFormNewEmailAccount(QWidget *parent, IjxEmailAccountManager &accounts, IjxEmailAccount &account)
        : QDialog(parent), m_accounts(accounts), m_account(account), m_edited(account.Get())
    {
        setWindowTitle(tr("E-mail account settings"));
        setProperty("helpContext", 25102);
        m_edited.Security = qBound(int(Plain), m_edited.Security, int(Ssl));
        m_ports[m_edited.Security] = m_edited.Port;
        m_login = m_edited.AuthFlags & ServerNeedsLogin;
        m_secureLogin = m_edited.AuthFlags & SecurePasswordAuthentication;
        auto *buttons = okCancel(this);
        auto *testButton = named("btnTest", button(tr("T&est account settings..."), [this] { test(); }));
        auto *name = named("edName", editor(m_edited.Name));
        QScrollArea *fields = scrolling(column({field(tr("Account &Name:"), name), userGroup(), serverGroup()}), {16, 16, 16, 16}); // on a low screen
        setLayout(dialogLayout(banner(tr("E-mail account settings"), tr("Enter your e-mail account settings")), fields,
                               {testButton, stretch, buttons}));
        const auto check = [this, testButton, ok = buttons->button(QDialogButtonBox::Ok)] {
            ok->setEnabled(!m_edited.SenderName.trimmed().isEmpty() && !m_edited.Address.trimmed().isEmpty()
                           && !m_edited.Server.trimmed().isEmpty());
            testButton->setEnabled(ok->isEnabled());
        };
        for (const QLineEdit *edit : findChildren<QLineEdit *>())
            connect(edit, &QLineEdit::textChanged, this, check);
        check();
        resize(448, sizeHint().height() + fields->widget()->sizeHint().height() - fields->sizeHint().height());
    }

    void accept() override
    {
        const std::optional<EmailAccount> account = entered();
        if (!account)
            return;
        for (int i = 0; i < m_accounts.Count(); ++i) {
            const auto other = m_accounts.Item(i);
            if (other->ID() != m_account.ID() && other->Get().Name == account->Name) {
                QMessageBox::information(this, tr("Information"),
                                         tr("This Account name already exists. Please enter another name."));
                return;
            }
        }
        m_account.Set(*account);
        QDialog::accept();
    }

private:
    // None: the user has been told what is wrong.
    std::optional<EmailAccount> entered()
    {
        EmailAccount account = m_edited;
        for (QString *text : {&account.Name, &account.SenderName, &account.Address, &account.Server, &account.UserName,
                              &account.Password})
            *text = text->trimmed();
        if (!zqVaxoUtils::ValidateEMail(account.Address)) {
            tellWrong(m_address, tr("Invalid e-mail address") + "\n<" + account.Address + '>');
            return {};
        }
        if (m_login && account.UserName.isEmpty()) { // as after a backup came to another machine
            tellWrong(m_user, tr("Please enter the user name, which is mostly your e-mail address"));
            return {};
        }
        if (account.Name.isEmpty())
            account.Name = DefaultAccountName(account);
        account.AuthFlags = (m_login ? ServerNeedsLogin : 0) | (m_secureLogin ? SecurePasswordAuthentication : 0);
        return account;
    }

    void test()
    {
        const std::optional<EmailAccount> account = entered();
        const auto tests = core::manager<zqConnect::INetworkCheckMgr>("zqConnect");
        if (!account || !tests)
            return;
        const auto temporary = m_accounts.NewAccount();
        const auto remove = qScopeGuard([&] { temporary->Delete(); });
        temporary->Set(*account);
        tests->CreateChecker(zqConnect::MailTest, {.AccountID = temporary->ID()})->ShowModal();
    }

    QWidget *userGroup()
    {
        m_address = named("edAddress", editor(m_edited.Address));
        auto *sender = named("edSender", editor(m_edited.SenderName));
        return group(tr("User information"), row({grow(field(tr("&Sender name:"), sender)),
                                                  grow(field(tr("E-mail &address"), m_address))}));
    }

    QWidget *serverGroup()
    {
        auto *port = named("edPort", editor(m_edited.Port, 1, 65535));
        auto *security = named("cbSecurity", choice(m_edited.Security, {{tr("Normal"), Plain}, {tr("StartTls"), StartTls},
                                                                          {tr("SSL"), Ssl}}));
        connect(port, &QSpinBox::valueChanged, this, [this](int value) { m_ports[m_edited.Security] = value; });
        connect(security, &QComboBox::currentIndexChanged, this, [this, port](int type) { port->setValue(m_ports[type]); });

        auto *server = named("edServer", editor(m_edited.Server));
        zqDialogUtils::splitPort(server, [port](const QString &typed) { port->setValue(typed.toInt()); });
        m_user = named("edUser", editor(m_edited.UserName));
        auto *password = named("edPassword", editor(m_edited.Password));
        password->setEchoMode(QLineEdit::Password);
        auto *secure = named("cbSpa", editor(m_secureLogin, tr("Log on using Secure Password Authentication (SPA)")));
        auto *login = named("cbLogin", editor(m_login, tr("My SMTP server &requires authentication")));
        enables(login, {m_user, password, secure});

        auto *time = named("lblTimeout", new QLabel(timeText(m_edited.Timeout)));
        time->setMinimumWidth(80);
        auto *slider = named("tbTimeout", new QSlider(Qt::Horizontal));
        slider->setRange(1, 60);
        slider->setPageStep(1);
        slider->setValue(m_edited.Timeout / 10);
        connect(slider, &QSlider::valueChanged, this, [this, time](int value) {
            m_edited.Timeout = value * 10;
            time->setText(timeText(m_edited.Timeout));
        });
        return group(tr("Server information"), column({
            field(tr("&Outgoing mail server (SMTP):"), server),
            row({grow(field(tr("Outgoing mail server &port:"), port)), grow(field(tr("&Connection type:"), security))}),
            login,
            row({grow(field(tr("&User name:"), m_user)), grow(field(tr("Pass&word:"), password))}),
            secure,
            field(tr("Server &timeouts:"), row({tr("Short"), grow(slider), tr("Long"), time}))}));
    }

    IjxEmailAccountManager &m_accounts;
    IjxEmailAccount &m_account;
    EmailAccount m_edited;
    std::array<int, 3> m_ports{25, 587, 465}; // what was last entered for each type of connection
    bool m_login, m_secureLogin;
    QLineEdit *m_address, *m_user;
};

} // namespace

QString DefaultAccountName(const EmailAccount &account)
{
    return QStringLiteral("%1 (%2:%3)").arg(account.Address, account.Server).arg(account.Port);
}

bool EditMailAccount(QWidget *parent, IjxEmailAccountManager &accounts, int id)
{
    const auto account = accounts.ById(id);
    return account && TFormNewEmailAccount(parent, accounts, *account).exec() == QDialog::Accepted;
}

bool AddMailAccount(QWidget *parent, IjxEmailAccountManager &accounts, int &id)
{
    const auto account = accounts.NewAccount();
    id = account->ID();
    if (TFormNewEmailAccount(parent, accounts, *account).exec() == QDialog::Accepted)
        return true;
    account->Delete();
    return false;
}

} // namespace Settingshub
