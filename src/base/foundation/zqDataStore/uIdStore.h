#pragma once
// The tools' documents: a tree of values under integer ids. Each slot holds a value or a child store.
//
//     auto profile = IdStore_Create();
//     profile->SetValue(-6, tr("Default"));
//     profile->GetChild(-4)->AddChild()->SetValue(-6, url);
//     for (const auto &[id, slot] : profile->GetChild(-4)->slots())
//         if (slot.child)
//             urls.append(slot.child->GetValue(-6).toString());
//
// Fields usually have small negative ids, list items positive ones. One thread at a time uses a tree.
// uIdStoreTools.h compares, merges, saves and loads.
#include "platform/objects/Interface.h"
#include <map>

namespace zqDataStore {

class IIdStore;

struct IdSlot
{
    QVariant value;
    Ref<IIdStore> child; // set: the slot holds this store and no value

    explicit IdSlot(QVariant &&v) : value(std::move(v)) {}
    explicit IdSlot(Ref<IIdStore> &&store) : child(std::move(store)) {}
    IdSlot(IdSlot &&) = default;
    ~IdSlot(); // its child has no parent then
};

class IIdStore : public virtual IInterface
{
public:
    static constexpr Iid<IIdStore> iid{"{9BC0F278-CE46-4FFA-A000-CF39EE94A61F}"};

    int GetId() const { return m_id; } // in the parent; 0 for a root
    Ref<IIdStore> GetParent() const;
    // The id of the next AddChild(); above every id ever written, unless it was set lower.
    int GetNextId() const { return m_nextId; }
    void SetNextId(int id) { m_nextId = id; }

    // The slots in ascending order of ids. To change the store during a walk, walk over GetIds().
    const std::map<int, IdSlot> &slots() const { return m_slots; }
    int GetCount() const { return int(m_slots.size()); }
    QList<int> GetIds() const;
    bool IsChild(int id) const;
    bool IsValue(int id) const;
    bool IsEmpty() const; // no value in the whole tree

    QVariant GetValue(int id, const QVariant &missing = {}) const; // of a child: the store itself, see VarAsIdStore
    void SetValue(int id, QVariant &&value);                       // an invalid value deletes the slot
    void SetValue(int id, const QVariant &value) { SetValue(id, QVariant(value)); }
    Ref<IIdStore> GetChild(int id);                                // made when there is none; a value gives way to it
    void SetChild(int id, Ref<IIdStore> store);                    // moves it here from its parent; none deletes the slot
    Ref<IIdStore> AddChild();
    bool Delete(int id); // false: there was none
    void Detach();       // leaves the parent, which may have held the last reference
    void Clear() { m_slots.clear(); }

    void Assign(const Ref<IIdStore> &source); // becomes a deep copy
    Ref<IIdStore> Clone() const;

private:
    friend struct IdSlot;
    template<class Content>
    void replaceSlot(int id, Content &&content);
    void copySlots(const IIdStore &source);

    int m_id = 0;
    int m_nextId = 0;
    IIdStore *m_parent = nullptr;
    std::map<int, IdSlot> m_slots;
};

inline IdSlot::~IdSlot()
{
    if (child)
        child->m_parent = nullptr;
}

Ref<IIdStore> IdStore_Create();

// Stores in variants: shared, not copied.
QVariant IdStoreAsVar(const Ref<IIdStore> &store);
Ref<IIdStore> VarAsIdStore(const QVariant &value); // none when it carries something else
bool VarIsIdStore(const QVariant &value);

} // namespace zqDataStore
