// The user's mail accounts. Changes reach the senders at once; they go again unless the settings are saved.
#include "Settingshub/ImportAccount.h"
#include "Settingshub/NewAccount.h"
#include "Settingshub/Pages.h"
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "platform/objects/Text.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkinTree/TreeCtrl.h"
#include <QMessageBox>

namespace Settingshub {

using namespace zqStSkinCtrls;
using zqStSkinTree::TNode;

namespace {

class TMailPage : public TSettingsPage
{
public:
    TMailPage()
        : m_accounts(core::manager<jxEMailAccounts::IjxEmailAccountManager>("jxEMailAccounts")),
          m_list(named("lstAccounts", new zqStSkinTree::TTree))
    {
        m_list->setColumns({{.caption = tr("Account Name"), .stretch = true}});
        m_list->setEmptyText(tr("To send reports and letters, please <a href='add'>add an e-mail account</a>"));
        m_list->Sort(0);
        connect(m_list, &zqStSkinTree::TTree::OnEmptyLink, this, [this] { add(); });
        connect(m_list, &zqStSkinTree::TTree::OnNodeDblClick, this, [this] { edit(); });
        m_needAccount = {named("btnEdit", button(tr("&Edit..."), [this] { edit(); })),
                         named("btnRemove", button(tr("&Remove"), [this] { remove(); })),
                         named("btnDefault", button(tr("Set as &Default"), [this] { setDefault(); }))};
        auto *addButton = named("btnAdd", button(tr("&Add..."), [this] { add(); }));
        auto *importButton = named("btnImport", button(tr("&Import..."), [this] { import(); }));
        setLayout(row({grow(group(tr("Mail transfer"), grow(m_list))),
                       column({addButton, importButton, m_needAccount[0], m_needAccount[1], m_needAccount[2], stretch})}));
        fill();
    }
    ~TMailPage() override { m_accounts->Restore(); }
    void Save() override
    {
        m_accounts->Save();
        core::EventManager()->Channel("accounts::accounts_changes")->Post({}, 0, 1);
    }

private:
    void fill(int selected = -1)
    {
        m_list->Clear();
        const auto standard = m_accounts->GetDefault();
        for (int i = 0; i < m_accounts->Count(); ++i) {
            const auto account = m_accounts->Item(i);
            const auto about = account->Get();
            QString name = about.Name;
            if (name.isEmpty())
                name = DefaultAccountName(about);
            if (standard && standard->ID() == account->ID())
                name += tr(" - default");
            m_list->add({name}, account->ID());
        }
        const auto rows = m_list->Root()->shown();
        const auto row = std::find_if(rows.begin(), rows.end(), [selected](const TNode *node) { return node->data == selected; });
        if (!rows.empty())
            m_list->SetNodeFocused(row == rows.end() ? rows[0] : *row);
        for (QWidget *each : m_needAccount)
            each->setEnabled(m_accounts->Count());
        m_list->setFocus();
    }
    Ref<jxEMailAccounts::IjxEmailAccount> current() const
    {
        const TNode *node = m_list->GetNodeFocused();
        return node ? m_accounts->ById(int(node->data)) : nullptr;
    }

    void add()
    {
        int id;
        if (!AddMailAccount(this, *m_accounts, id))
            return;
        if (!m_accounts->GetDefault())
            m_accounts->SetDefault(m_accounts->ById(id));
        fill(id);
    }
    void import()
    {
        const int before = m_accounts->Count();
        ImportMailAccounts(this, *m_accounts);
        if (m_accounts->Count() == before)
            return;
        if (!m_accounts->GetDefault() && !before)
            m_accounts->SetDefault(m_accounts->Item(0));
        fill(m_accounts->Item(before)->ID());
    }

    void edit()
    {
        const auto account = current();
        if (account && EditMailAccount(this, *m_accounts, account->ID()))
            fill(account->ID());
    }
    void remove()
    {
        const auto account = current();
        const QString question = tr("Do you really want to delete this Email Account?") + "\n\n"
            + tr("Scheduled tasks that send their reports with it will need another one. Letters to partners will go out with the default account.");
        if (!account || QMessageBox::question(this, tr("Confirm"), question,
                                              QMessageBox::Ok | QMessageBox::Cancel, QMessageBox::Cancel) != QMessageBox::Ok)
            return;
        const auto standard = m_accounts->GetDefault();
        const bool wasStandard = standard && standard->ID() == account->ID();
        account->Delete();
        m_list->GetNodeFocused()->remove(); // its neighbour gets the focus, and keeps it
        const auto next = current();
        if (wasStandard)
            m_accounts->SetDefault(next);
        fill(next ? next->ID() : -1);
    }
    void setDefault()
    {
        if (const auto account = current()) {
            m_accounts->SetDefault(account);
            fill(account->ID());
        }
    }

    const Ref<jxEMailAccounts::IjxEmailAccountManager> m_accounts;
    zqStSkinTree::TTree *m_list;
    QList<QWidget *> m_needAccount;
};

} // namespace

TSettingsPage *NewMailPage()
{
    return new TMailPage;
}

} // namespace Settingshub
