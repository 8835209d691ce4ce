#include "Settingshub/ImportAccount.h"
#include "Settingshub/NewAccount.h"
#include "Settingshub/uEmailClients.h"
#include "platform/objects/Text.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqdlgs/Dialogs.h"
#include <QMessageBox>
#include <QStackedWidget>

namespace Settingshub {

using namespace jxEMailAccounts;
using namespace zqStSkinCtrls;
using zqStSkinTree::TNode, zqStSkinTree::TTree;

namespace {

QList<EmailAccount> accountsOf(const IjxEmailAccountManager &manager)
{
    QList<EmailAccount> accounts;
    for (int i = 0; i < manager.Count(); ++i)
        accounts += manager.Item(i)->Get();
    return accounts;
}

class TFormImportEmail : public zqdlgs::TdlgSimple2
{
public:
    TFormImportEmail(const QList<TEmailClient> &clients, const QList<EmailAccount> &existing)
        : TdlgSimple2(" ", " ", 25103), m_clients(clients), m_existing(existing)
    {
        setWindowTitle(tr("Import E-mail account"));
        m_clientList->setColumns({{.caption = tr("E-Mail Name"), .stretch = true}, {.caption = tr("Accounts"), .width = 100}});
        for (qsizetype i = 0; i < clients.size(); ++i) {
            const qsizetype count = clients[i].Accounts.size();
            m_clientList->add({clients[i].Name, zqStSkinTree::TCell{.text = QString::number(count) + tr(" accounts"), .value = count}}, i);
        }
        m_clientList->SetNodeFocused(m_clientList->Root()->shown().front());
        m_accountList->setColumns({{.stretch = true}});
        m_accountList->setHeaderHidden(true);
        m_accountList->setChecks(true);
        m_password->setEchoMode(QLineEdit::Password);
        m_address->setTextFormat(Qt::PlainText);
        m_pages->addWidget(m_clientList);
        m_pages->addWidget(panel(column({text(tr("Please check the accounts which should be imported from the selected email program:")), grow(m_accountList)})));
        m_pages->addWidget(panel(column({m_address, text(tr("Sorvane has detected that your SMTP server requires authentication to access your e-mail "
                                                            "account.\r\nPlease specify authentication settings:")),
                                         form({{tr("&Username:"), m_user}, {tr("&Password:"), m_password}}), stretch})));
        setContent(m_pages, {grow(stretch, 100), m_back, m_next});
        m_next->setDefault(true);
        connect(m_clientList, &TTree::OnNodeFocus, this, &TFormImportEmail::showStep);
        connect(m_accountList, &TTree::OnNodeCheck, this, &TFormImportEmail::showStep);
        showStep();
        resize(560, 400);
    }

    // Checked, and like no other.
    QList<TEmailData *> Chosen()
    {
        QList<TEmailData *> chosen;
        QList<EmailAccount> known = m_existing;
        for (const TNode *row : m_accountList->Root()->children()) {
            const EmailAccount &account = m_offered[row->data].Account;
            const auto isSame = [&](const EmailAccount &other) {
                return other.Server.trimmed() == account.Server && other.Port == account.Port && other.Address == account.Address;
            };
            if (row->check() == Qt::Checked && std::ranges::none_of(known, isSame)) {
                chosen += &m_offered[row->data];
                known += account;
            }
        }
        return chosen;
    }

private:
    enum { Clients, Accounts, FirstLogin };

    QList<TEmailData *> logins()
    {
        QList<TEmailData *> chosen = Chosen();
        chosen.removeIf([](const TEmailData *each) { return !each->Account.AuthFlags; });
        return chosen;
    }

    void go(int by)
    {
        if (m_step == Clients) {
            m_offered = m_clients[m_clientList->GetNodeFocused()->data].Accounts;
            m_accountList->Clear();
            for (qsizetype i = 0; i < m_offered.size(); ++i)
                m_accountList->add({m_offered[i].Account.Address}, i)->setCheck(Qt::Checked);
        } else if (m_step >= FirstLogin) {
            EmailAccount &account = logins()[m_step - FirstLogin]->Account;
            account.UserName = m_user->text().trimmed();
            account.Password = m_password->text().trimmed();
        }
        if (m_step + by == FirstLogin + logins().size())
            return accept();
        m_step += by;
        showStep();
        (m_step == Clients ? m_clientList : m_step == Accounts ? m_accountList : static_cast<QWidget *>(m_password))->setFocus();
    }

    void showStep()
    {
        const int page = std::min<int>(m_step, FirstLogin);
        m_pages->setCurrentIndex(page);
        lblHeader()->setText(tr("Step %1").arg(page + 1));
        lblInfo()->setText(std::array{tr("Select e-mail client to import accounts from"), tr("Select e-mail accounts to import data from"),
                                      tr("Specify SMTP server authentication details")}[size_t(page)]);
        if (page == FirstLogin) {
            const EmailAccount &account = logins()[m_step - FirstLogin]->Account;
            m_address->setText(account.Address);
            m_user->setText(account.UserName);
            m_password->setText(account.Password);
        }
        const TNode *client = m_clientList->GetNodeFocused();
        const auto isChecked = [](const TNode *row) { return row->check() == Qt::Checked; };
        m_back->setEnabled(m_step != Clients);
        m_next->setEnabled(m_step == Clients ? client && !m_clients[client->data].Accounts.isEmpty()
                                             : std::ranges::any_of(m_accountList->Root()->children(), isChecked));
        m_next->setText(m_step != Clients && m_step == Accounts + logins().size() ? tr("&Finish") : tr("&Next"));
    }

    const QList<TEmailClient> m_clients;
    const QList<EmailAccount> m_existing;
    QList<TEmailData> m_offered;
    int m_step = Clients;

    QStackedWidget *const m_pages = new QStackedWidget;
    TTree *const m_clientList = named("lstClients", new TTree), *const m_accountList = named("lstImported", new TTree);
    QLabel *const m_address = text({}, "bold");
    QLineEdit *const m_user = named("edUser", new QLineEdit), *const m_password = named("edPassword", new QLineEdit);
    QPushButton *const m_back = named("btnBack", zqStSkinCtrls::button(tr("&Back"), [this] { go(-1); }));
    QPushButton *const m_next = named("btnNext", mainButton({}, [this] { go(1); }));
};

} // namespace

void ImportMailAccounts(QWidget *parent, IjxEmailAccountManager &accounts)
{
    const QList<TEmailClient> clients = FindEmailClients();
    if (clients.isEmpty()) {
        QMessageBox::information(parent, tr("Information"), tr("Sorvane cannot identify any e-mail client to import e-mail accounts from. \r\nNote that "
                                 "account import is supported only for the following e-mail clients: \r\n\tMozilla Thunderbird"));
        return;
    }
    TFormImportEmail wizard(clients, accountsOf(accounts));
    if (!wizard.exec())
        return;
    if (wizard.Chosen().isEmpty()) {
        QMessageBox::information(parent, tr("Information"),
                                 tr("None of the selected email accounts have been imported. \r\nThe accounts with similar settings are already in use."));
    }
    for (TEmailData *data : wizard.Chosen()) {
        EmailAccount &account = data->Account;
        const QList<EmailAccount> others = accountsOf(accounts);
        account.Name = DefaultAccountName(account);
        for (int number = 1; std::ranges::count(others, account.Name, &EmailAccount::Name); ++number)
            account.Name = DefaultAccountName(account).insert(account.Address.size(), QString("(%1)").arg(number));
        const auto added = accounts.NewAccount();
        added->Set(account);
        if (data->IsDefault && !accounts.GetDefault())
            accounts.SetDefault(added);
    }
}

} // namespace Settingshub
