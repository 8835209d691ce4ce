#pragma once
// Options: named values in trees. What a tree doesn't hold itself, it answers from its parent; the topmost one is the user's
// profile.
//
//     const auto manager = Crawlcfg::ConfigManager();
//     const auto options = manager->CreateLinkedParams(manager->GetRoot());
//     options->SetValue("Timeout", 5);   // here only
//
// A lookup costs a fraction of a microsecond a level: work on many pages reads its options once into a struct.
#include "core/Coreinst.h"
#include "core/NamedValues.h"

namespace Crawlcfg {

class ILinkedParams;

struct TSnapshotValue
{
    QVariant value{};
    Ref<ILinkedParams> owner{}; // where it was; none for a name that nobody had
};
using TSnapshot = QMap<QString, TSnapshotValue>;

// Any thread. Names compare exactly; values keep their type.
class ILinkedParams : public virtual core::INamedParams
{
public:
    static constexpr Iid<ILinkedParams> iid{"{879DB67C-CE6F-4996-872F-AC64295CA6A9}"};
    virtual Ref<ILinkedParams> GetParent() const = 0;
    virtual Ref<ILinkedParams> GetOwner(const QString &name) = 0; // the tree that holds it; none
    virtual QVariantMap GetOwnValues() const = 0;
    virtual void Delete(const QString &name) = 0; // in the nearest tree that holds it
    virtual void Clear() = 0;                     // the own values

    // Without names: all that can be seen from here. SetSnapshot() writes each value back to its owner.
    virtual TSnapshot GetSnapshot(const QStringList &names = {}) = 0;
    static void SetSnapshot(const TSnapshot &snapshot)
    {
        for (auto it = snapshot.begin(); it != snapshot.end(); ++it) {
            if (it->owner)
                it->owner->SetValue(it.key(), it->value);
        }
    }

    virtual bool GetDirty() const = 0; // changed since Load() or Flush()
    virtual void Load() = 0;           // from its store, if it has one
    virtual void Flush() = 0;          // with its parents
};

// The manager "configmgr".
class IConfigManager : public virtual IInterface
{
public:
    static constexpr Iid<IConfigManager> iid{"{92090D95-DCB0-412D-AC06-B9B8F0514BD8}"};
    virtual Ref<ILinkedParams> GetRoot() const = 0; // the profile: only names that it has can be set
    virtual Ref<ILinkedParams> CreateLinkedParams(const Ref<ILinkedParams> &parent) const = 0;
};

inline Ref<IConfigManager> ConfigManager()
{
    return core::manager<IConfigManager>(QStringLiteral("configmgr"));
}

} // namespace Crawlcfg
