#include "zqVaxoKrnl/online/AccountDialogs.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "zqDialogUtils/Validator.h"
#include "zqStSkinCtrls/Focus.h"
#include "zqVaxoKrnl/AsyncActions.h"
#include "zqVaxoKrnl/Main.h"
#include "zqVaxoKrnl/online/OnlineSession.h"
#include "zqVaxoKrnl/online/ServerSites.h"
#include "zqVaxoKrnl/window/Menus.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqdlgs/Dialogs.h"
#include <QApplication>
#include <QMenu>
#include <QStyle>

using namespace zqStSkinCtrls;

namespace zqVaxoKrnl {

Hubcfg::TUserInfo ReadUser()
{
    return core::manager<Hubcfg::IHubcfgProvider>("Hubcfg")->ReadUser();
}

void ChangeUser(const std::function<void(Hubcfg::TUserInfo &)> &change)
{
    Hubcfg::TUserInfo user = ReadUser();
    change(user);
    core::manager<Hubcfg::IHubcfgProvider>("Hubcfg")->WriteUser(user);
}

namespace {

constexpr int AccountHelp = 20104;

// The service has no name or password with these.
QLineEdit *withoutRejectedKeys(QLineEdit *edit)
{
    zqDialogUtils::takesOnly(edit, "[^ &?]*");
    QObject::connect(edit, &QLineEdit::inputRejected, &QApplication::beep);
    return edit;
}

QLineEdit *passwordEdit(const char *name, QString &password)
{
    QLineEdit *edit = withoutRejectedKeys(named(name, editor(password)));
    edit->setEchoMode(QLineEdit::Password);
    return edit;
}

bool holdsAddress(QLineEdit *edit)
{
    const bool valid = zqVaxoUtils::ValidateEMail(edit->text().trimmed());
    if (!valid)
        tellWrong(edit, tr("Invalid e-mail address"));
    return valid;
}

class TLoginForm : public zqdlgs::TdlgSimple3
{
public:
    TLoginForm(const Hubcfg::TUserInfo &stored, const QString &refusal)
        : TdlgSimple3(tr("Log On"), tr("Enter the e-mail address and the password of your Sorvane account."), AccountHelp),
          user{stored.Name, {}, stored.Autologon || stored.Name.isEmpty(), stored.Timezone},
          m_address(withoutRejectedKeys(named("edUsername", editor(user.Name))))
    {
        QLineEdit *password = passwordEdit("edPassword", user.Password);
        auto *edit = named("btEditEMail", toolButton("main/edit/edit", tr("Change the e-mail address"), [this] { unlockAddress(); }));
        auto *show = named("btShowPass", toolButton("main/view-password", tr("View Password")));
        show->setCheckable(true);
        connect(show, &QToolButton::toggled, this, [password](bool on) { password->setEchoMode(on ? QLineEdit::Normal : QLineEdit::Password); });
        auto *forgot = named("lbForgot", link(tr("Forgot Password?"), [this] { PostAction("acForgotPass", user.Name); }));
        QList<LayoutItem> lines{field(tr("E-mail"), row({grow(m_address), edit})), field(tr("Password"), row({grow(password), show})),
                                row({named("chbAutoLogin", editor(user.Autologon, tr("&Remember my password"))), stretch, forgot})};
        if (!refusal.isEmpty())
            lines.prepend(named("stRefused", notice(Notice::Error, refusal)));
        setContent(column(lines << stretch, 12));
        zqDialogUtils::needsFilled(button(QDialogButtonBox::Ok), {m_address, password});
        setTabOrder(m_address, password);

        lockAddress();
        connect(qApp, &QApplication::focusChanged, this, [this](const QWidget *left, const QWidget *entered) {
            if (left == m_address && entered && entered->window() == this)
                lockAddress();
        });
        (user.Name.isEmpty() ? m_address : password)->setFocus();
    }
    ~TLoginForm() override { disconnect(qApp, nullptr, this, nullptr); }

    void accept() override
    {
        if (holdsAddress(m_address))
            QDialog::accept();
    }

    Hubcfg::TUserInfo user;

private:
    // A good address is safe from a password typed into the wrong field.
    void lockAddress() { setAddressLocked(zqVaxoUtils::ValidateEMail(user.Name)); }
    void unlockAddress()
    {
        m_address->setFocus();
        setAddressLocked(false);
    }
    void setAddressLocked(bool locked)
    {
        m_address->setReadOnly(locked);
        findChild<QWidget *>("btEditEMail")->setEnabled(locked);
    }

    QLineEdit *m_address;
};

class TfrmChPass : public zqdlgs::TdlgSimple3
{
public:
    TfrmChPass() : TdlgSimple3(tr("Change password"), tr("Change your Sorvane password here"), AccountHelp)
    {
        constexpr int shortest = 6;
        QLineEdit *first = passwordEdit("edNewPass", password), *second = passwordEdit("edNewPassCfm", m_again);
        QLabel *length = named("lbMinLength", new QLabel(tr("(min 6 characters)")));
        NoticeBar *remind = named("stRemind", notice(Notice::Error, tr("Passwords do not match!")));
        setContent(column({column({field(tr("&New Password"), first), length}, 4), field(tr("&Confirm New Password"), second), remind, stretch}, 12));
        QSizePolicy keepsRoom = remind->sizePolicy();
        keepsRoom.setRetainSizeWhenHidden(true);
        remind->setSizePolicy(keepsRoom);
        const auto check = [=, this] {
            button(QDialogButtonBox::Ok)->setEnabled(password.size() >= shortest && password == m_again);
            remind->setVisible(!password.startsWith(m_again)); // not while it is being typed
            styled(!password.isEmpty() && password.size() < shortest ? "red_alert" : "hint_text", length);
            length->style()->unpolish(length);
            length->style()->polish(length);
        };
        for (const QLineEdit *edit : {first, second})
            connect(edit, &QLineEdit::textChanged, this, check);
        connect(second, &QLineEdit::editingFinished, remind, [=, this] { remind->setVisible(isVisible() && password != m_again); });
        check();
        first->setFocus();
    }
    ~TfrmChPass() override { findChild<QLineEdit *>("edNewPassCfm")->blockSignals(true); }

    QString password;

private:
    QString m_again;
};

// Closes with a valid e-mail address.
class TAddressDialog : public zqdlgs::TdlgSimple3
{
public:
    QString Address() const { return m_edit->text().trimmed(); }
    void accept() override
    {
        if (holdsAddress(m_edit))
            QDialog::accept();
    }

protected:
    TAddressDialog(const QString &header, const QString &info) : TdlgSimple3(header, info, AccountHelp) {}

    QLineEdit *const m_edit = new QLineEdit;
};

class TfrmForgotPass : public TAddressDialog
{
public:
    explicit TfrmForgotPass(const QString &proposal)
        : TAddressDialog(tr("I forgot my password"), tr("Your password will be sent to the e-mail address below."))
    {
        m_edit->setText(proposal);
        setContent(field(tr("&E-mail"), named("edUsername", m_edit)));
        zqDialogUtils::needsFilled(button(QDialogButtonBox::Ok), {m_edit});
        m_edit->setFocus();
    }
};

class TfrmChangeAdr : public TAddressDialog
{
public:
    explicit TfrmChangeAdr(const QString &current) : TAddressDialog(tr("E-mail address change"), tr("Change your registration e-mail address."))
    {
        auto *old = named("edOldEmail", new QLineEdit(current));
        old->setReadOnly(true);
        setContent(column({field(tr("Current E-mail address"), old), field(tr("&New E-mail address"), named("edNewEmail", m_edit))}, 12));
        button(QDialogButtonBox::Ok)->setEnabled(false);
        connect(m_edit, &QLineEdit::textChanged, this, [this, current] {
            button(QDialogButtonBox::Ok)->setEnabled(!Address().isEmpty() && Address().compare(current, Qt::CaseInsensitive) != 0);
        });
        m_edit->setFocus();
    }
};

void inform(const QString &text)
{
    zqVaxoUtils::ShowMessageAsync(text, tr("Information"), core::LogInformation);
}

void handleAnswers(TOnlineSession &session)
{
    session.OnAnswer("save_pass", [&session](const TAnswer &) {
        session.ForgetPassword();
        inform(tr("You successfully changed your Sorvane password."));
    });
    session.OnAnswer("forgot", [&session](const TAnswer &) {
        session.ForgetPassword();
        inform(tr("Your password has been e-mailed.\r\nPlease check your Inbox."));
    });
    session.OnAnswer("save_user_email", [](const TAnswer &answer) {
        ChangeUser([&](Hubcfg::TUserInfo &user) { user.Name = answer.Value("email"); });
        inform(tr("You successfully changed your e-mail address."));
    });
    session.OnAnswer("forgot_master", [](const TAnswer &answer) {
        if (const auto project = core::SiteManager()->ById(LinkedProject(answer.Number("id_site").value_or(-1))))
            inform(tr("Master password for\r\n%1 (%2)\r\nhas been e-mailed. Please check your Inbox.")
                       .arg(project->GetDescription(), platform::readableUrl(project->GetUrl())));
    });
}

} // namespace

bool AskLogOn(Hubcfg::TUserInfo &user, const QString &refusal)
{
    QGuiApplication::setOverrideCursor(Qt::ArrowCursor); // the command that needs it may show a busy one
    const auto restore = qScopeGuard(&QGuiApplication::restoreOverrideCursor);
    TLoginForm dialog(user, refusal);
    ignoreTyping(&dialog); // a tool's own request may need it
    const bool accepted = dialog.exec();
    user = dialog.user;
    return accepted;
}

void AddAccountCommands(THostForm &form, TOnlineSession &session)
{
    handleAnswers(session);
    // The account has to be known before it can be named.
    const auto logOn = [&session] { return session.IsLogged() || session.OpenServiceSession(); };
    form.AddCommand("acChangePass", {.text = tr("Change &password")}, [=, &session](const QString &) {
        if (!logOn())
            return;
        if (TfrmChPass dialog; dialog.exec())
            session.SendAndWait("save_pass", TParams().Add("email", ReadUser().Name).Add("password", dialog.password));
    });
    form.AddCommand("acChangeEmail", {.text = tr("Change E-mail address")}, [=, &session](const QString &) {
        if (!logOn())
            return;
        if (TfrmChangeAdr dialog(ReadUser().Name); dialog.exec())
            session.SendAndWait("save_user_email", TParams().Add("email", dialog.Address()));
    });
    form.AddCommand("acForgotPass", {.text = tr("&Forgot password"), .enabled = [&session] { return !session.IsLogged(); }},
                    [&session](const QString &typed) {
                        if (TfrmForgotPass dialog(typed.isEmpty() ? ReadUser().Name : typed); dialog.exec())
                            session.SendAndWait("forgot /NOSES", TParams().Add("email", dialog.Address()));
                    });
    form.AddCommand("acAccount", {.text = tr("&My Account"), .picture = "main/account"}, [](const QString &) { Menu("miAccount")->exec(QCursor::pos()); });
}

} // namespace zqVaxoKrnl
