#include "Patchservice/RetryRegistry.h"
#include "Patchservice/RetryFiles.h"
#include "Patchservice/UCommonUnit.h"
#include "platform/system/Application.h"
#include "platform/system/Registry.h"

using platform::Registry;

namespace Patchservice {
namespace {

QString RootKeyName(RootKey root)
{
    static const QStringList names{"HKEY_CLASSES_ROOT", "HKEY_CURRENT_USER", "HKEY_LOCAL_MACHINE", "HKEY_USERS", "", "HKEY_CURRENT_CONFIG"};
    return names.value(qint64(root) - HKEY_CLASSES_ROOT);
}

void change(const QString &failure, const std::function<void()> &work)
{
    Retry(failure, [&] {
        work();
        return true;
    });
    RetryRegFlush();
}

} // namespace

TKey::TKey(RootKey root, const QString &key) : m_shown(RootKeyName(root) + u'\\' + key)
{
    if (RootKeyName(root).isEmpty() || key.count(u'\\') == key.size())
        throw Exception(tr("Cannot open registry key '%1'.").arg(m_shown));
    m_path = root == HKEY_CURRENT_USER ? key : m_shown;
}

void TKey::Create() const
{
    const Trace trace("Common", "RetryRegCreateKeyEx", m_shown);
    change(tr("Cannot create registry key '%1'.").arg(m_shown), [&] {
        Registry::Transaction transaction;
        if (!Registry::exists(m_path)) {
            Registry::setValue(m_path, "", 0); // a key begins with its first value
            Registry::removeValue(m_path, "");
        }
        transaction.commit();
    });
}

void TKey::SetValue(const QString &name, const QVariant &value) const
{
    const Trace trace("Common", "RetryRegSetValueEx", m_shown, name);
    change(tr("Cannot detect '%1' values of '%2' registry key.").arg(name, m_shown), [&] { Registry::setValue(m_path, name, value); });
}

void TKey::DeleteValue(const QString &name) const
{
    const Trace trace("Common", "RetryRegDeleteValue", m_shown, name);
    change(tr("Cannot delete '%1' from '%2' registry key.").arg(name, m_shown), [&] { Registry::removeValue(m_path, name); });
}

void TKey::Delete() const
{
    const Trace trace("Common", "RetrySHDeleteKey", m_shown);
    change(tr("Cannot delete registry key '%1'.").arg(m_shown), [&] { Registry::removeKey(m_path); });
}

void RetryRegFlush()
{
    if (const QString file = platform::programFile("registry.json"); FindFile(file)) {
        RetryFlushFileBuffers(file);
        RetryFlushFileBuffers(platform::programFolder());
    }
}

} // namespace Patchservice
