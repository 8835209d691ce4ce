#include "Patchservice/RetryRegistry.h"
#include "Patchservice/UCommonUnit.h"
#include "platform/system/Registry.h"
#include "zqUtils/CommaText.h"

using platform::Registry;

namespace Patchservice {
namespace {

enum Change { KeyDeleted, ValueDeleted, BinarySet, DwordSet, StringSet, ValueCreated, KeyCreated };

class TURegistry : public Object<IURegistry, IUCanRollback>
{
public:
    void DeleteRegKey(RootKey root, const QString &key) override
    {
        const Trace trace("URegistry", "DeleteRegKey", key, root);
        TKey(root, key).Delete();
    }
    void DeleteRegKeyValue(RootKey root, const QString &key, const QString &name) override
    {
        const Trace trace("URegistry", "DeleteRegKeyValue", key, root, name);
        TKey(root, key).DeleteValue(name);
    }
    void SetStringValue(RootKey root, const QString &key, const QString &name, const QString &value) override
    {
        const Trace trace("URegistry", "SetStringValue", key, root, name, value);
        TKey(root, key).SetValue(name, value);
    }
    void SetDwordValue(RootKey root, const QString &key, const QString &name, qint32 value) override
    {
        const Trace trace("URegistry", "SetDwordValue", key, root, name, quint32(value));
        TKey(root, key).SetValue(name, value);
    }
    void SetBinaryValue(RootKey root, const QString &key, const QString &name, const QByteArray &value) override
    {
        const Trace trace("URegistry", "SetBinaryValue", key, root, name, value.size());
        TKey(root, key).SetValue(name, value);
    }

    void DeleteRegKeyLogged(RootKey root, const QString &key) override
    {
        if (Registry::exists(TKey(root, key).Path()))
            announce(KeyDeleted, m_backup->BackupRegKey(root, key, true));
        DeleteRegKey(root, key);
    }
    void DeleteRegKeyValueLogged(RootKey root, const QString &key, const QString &name) override
    {
        announceValue(ValueDeleted, root, key, name);
        DeleteRegKeyValue(root, key, name);
    }
    void SetStringValueLogged(RootKey root, const QString &key, const QString &name, const QString &value) override
    {
        announceValue(StringSet, root, key, name);
        SetStringValue(root, key, name, value);
    }
    void SetDwordValueLogged(RootKey root, const QString &key, const QString &name, qint32 value) override
    {
        announceValue(DwordSet, root, key, name);
        SetDwordValue(root, key, name, value);
    }
    void SetBinaryValueLogged(RootKey root, const QString &key, const QString &name, const QByteArray &value) override
    {
        announceValue(BinarySet, root, key, name);
        SetBinaryValue(root, key, name, value);
    }

    void Rollback(int code, const Guid &dataId) override
    {
        const Trace trace("URegistry", "Rollback", code, dataId);
        if (code == KeyDeleted) {
            m_backup->RestoreRegKey(dataId);
        } else if (code >= ValueDeleted && code <= StringSet) {
            m_backup->RestoreRegKeyValue(dataId);
        } else if (code == ValueCreated || code == KeyCreated) {
            const QStringList parts = zqUtils::SplitCommaText(m_backup->RestoreString(dataId));
            const TKey key(RootKey(parts.value(0).toUInt()), parts.value(1));
            code == KeyCreated ? key.Delete() : key.DeleteValue(parts.value(2));
        }
    }

private:
    static void announce(Change change, const Guid &dataId) { Service<IUTransactionLog>()->Put(ClassOf<IURegistry>, change, dataId); }

    void announceValue(Change change, RootKey root, const QString &key, const QString &name)
    {
        if (Registry::value(TKey(root, key).Path(), name).isValid())
            return announce(change, m_backup->BackupRegKeyValue(root, key, name));
        if (change == ValueDeleted)
            return;
        const auto saved = [&](const QString &created) { return m_backup->BackupString(zqUtils::CommaText({QString::number(root), created, name})); };
        QString upper;
        for (const QString &step : key.split(u'\\', Qt::SkipEmptyParts)) {
            upper += step + u'\\';
            if (!Registry::exists(TKey(root, upper).Path()))
                return announce(KeyCreated, saved(upper));
        }
        announce(ValueCreated, saved(key));
    }

    const Ref<IUBackup> m_backup = Service<IUBackup>();
};

const auto entry = Serves<IURegistry, TURegistry>();

} // namespace
} // namespace Patchservice
