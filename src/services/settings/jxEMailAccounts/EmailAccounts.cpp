#include "framework/contracts/EmailAccounts.h"
#include "core/Corebase.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"

namespace jxEMailAccounts {

using platform::Registry;

static QString accountsKey()
{
    return zqBase::RegSorvaneRoot() + "\\MailAccounts";
}

static void fields(auto &account, auto &&field)
{
    field("Name", account.Name);
    field("SenderName", account.SenderName);
    field("Address", account.Address);
    field("Server", account.Server);
    field("Port", account.Port);
    field("Timeout", account.Timeout);
    field("Security", account.Security);
    field("AuthFlags", account.AuthFlags);
}
static void secrets(auto &account, auto &&field)
{
    field("UserName", account.UserName);
    field("Password", account.Password);
}

// What the manager and its accounts share; an account may outlive the manager.
struct List
{
    struct Entry
    {
        int id;
        EmailAccount account;
    };
    std::mutex mutex;
    QList<Entry> entries;
    int defaultId = 0, lastId = 0; // ids are never used again: others keep them

    Entry *find(int id)
    {
        const auto found = std::find_if(entries.begin(), entries.end(), [id](const Entry &entry) { return entry.id == id; });
        return found == entries.end() ? nullptr : &*found;
    }
};

class Account : public Object<IjxEmailAccount>
{
public:
    Account(const std::shared_ptr<List> &list, int id) : m_list(list), m_id(id) {}
    int ID() const override { return m_id; }
    EmailAccount Get() const override
    {
        const std::lock_guard lock(m_list->mutex);
        const auto *entry = m_list->find(m_id);
        return entry ? entry->account : EmailAccount();
    }
    void Set(const EmailAccount &account) override
    {
        const std::lock_guard lock(m_list->mutex);
        if (auto *entry = m_list->find(m_id))
            entry->account = account;
    }
    void Delete() override
    {
        const std::lock_guard lock(m_list->mutex);
        m_list->entries.removeIf([this](const List::Entry &entry) { return entry.id == m_id; });
        if (m_list->defaultId == m_id)
            m_list->defaultId = 0;
    }

private:
    const std::shared_ptr<List> m_list;
    const int m_id;
};

class Manager : public core::TBaseManager<IjxEmailAccountManager>
{
public:
    Manager() { Manager::Restore(); }

    void Restore() override
    {
        const std::lock_guard lock(m_list->mutex);
        m_list->entries.clear();
        m_list->defaultId = Registry::value(accountsKey(), "Default", 0).toInt();
        m_list->lastId = std::max(m_list->lastId, Registry::value(accountsKey(), "LastId", 0).toInt());
        for (const QString &id : Registry::subkeys(accountsKey())) {
            const QString key = accountsKey() + '\\' + id;
            List::Entry entry{id.toInt(), {}};
            fields(entry.account, [&](const char *name, auto &value) {
                value = Registry::value(key, name, value).template value<std::decay_t<decltype(value)>>();
            });
            secrets(entry.account, [&](const char *name, QString &value) {
                value = QString::fromUtf8(platform::unprotect(Registry::value(key, name).toByteArray()).value_or(QByteArray()));
            });
            m_list->entries.append(entry);
        }
        std::ranges::sort(m_list->entries, {}, &List::Entry::id);
    }
    Ref<IjxEmailAccount> GetDefault() const override
    {
        const std::lock_guard lock(m_list->mutex);
        return account(m_list->defaultId);
    }
    void SetDefault(const Ref<IjxEmailAccount> &account) override
    {
        const std::lock_guard lock(m_list->mutex);
        m_list->defaultId = account ? account->ID() : 0;
    }
    Ref<IjxEmailAccount> NewAccount() override
    {
        const std::lock_guard lock(m_list->mutex);
        m_list->entries.append(List::Entry{++m_list->lastId, {}});
        return account(m_list->lastId);
    }
    void Save() override
    {
        const std::lock_guard lock(m_list->mutex);
        Registry::Transaction transaction;
        for (const QString &id : Registry::subkeys(accountsKey())) {
            if (!m_list->find(id.toInt()))
                Registry::removeKey(accountsKey() + '\\' + id);
        }
        Registry::setValue(accountsKey(), "Default", m_list->defaultId);
        Registry::setValue(accountsKey(), "LastId", m_list->lastId);
        for (const auto &[id, account] : std::as_const(m_list->entries)) {
            const QString key = accountsKey() + '\\' + QString::number(id);
            fields(account, [&](const char *name, const auto &value) { Registry::setValue(key, name, value); });
            secrets(account, [&](const char *name, const QString &value) {
                // One that only another machine can read stays: a backup may take it back there.
                if (!value.isEmpty() || platform::unprotect(Registry::value(key, name).toByteArray()))
                    Registry::setValue(key, name, platform::protect(value.toUtf8()));
            });
        }
        transaction.commit();
    }
    int Count() const override
    {
        const std::lock_guard lock(m_list->mutex);
        return int(m_list->entries.size());
    }
    Ref<IjxEmailAccount> Item(int index) const override
    {
        const std::lock_guard lock(m_list->mutex);
        return account(m_list->entries.value(index, {0, {}}).id);
    }
    Ref<IjxEmailAccount> ById(int id) const override
    {
        const std::lock_guard lock(m_list->mutex);
        return account(id);
    }

private:
    Ref<IjxEmailAccount> account(int id) const { return m_list->find(id) ? std::make_shared<Account>(m_list, id) : nullptr; }

    const std::shared_ptr<List> m_list = std::make_shared<List>();
};

} // namespace jxEMailAccounts

extern "C" Ref<IInterface> CreateManager()
{
    return std::make_shared<jxEMailAccounts::Manager>();
}
