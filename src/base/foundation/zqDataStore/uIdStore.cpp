/*
 * Keeps a tree in which a slot owns its child by shared reference, while the child points back
 * with a plain pointer and repeats its id. Values and children are both written through
 * replaceSlot(). Erasing a slot clears the child's back pointer. Clone() copies slots recursively,
 * and Assign() swaps such a copy in.
 */
#include "zqDataStore/uIdStore.h"
#include <limits>

namespace zqDataStore {

template<class Content>
void IIdStore::replaceSlot(int id, Content &&content)
{
    // In a new store id 7 makes the next id 8, while id -6 leaves it 0. The largest int is left
    // out because adding 1 would overflow.
    if (id >= m_nextId && id < std::numeric_limits<int>::max())
        m_nextId = id + 1;
    // Most come in ascending order: that needs no search.
    auto next = m_slots.empty() || id > m_slots.rbegin()->first ? m_slots.end() : m_slots.lower_bound(id);
    // A slot can't be assigned to, so the old one is erased and its successor becomes the hint.
    if (next != m_slots.end() && next->first == id)
        next = m_slots.erase(next);
    m_slots.emplace_hint(next, id, std::move(content));
}

Ref<IIdStore> IIdStore::GetParent() const
{
    return m_parent ? Ref<IIdStore>(m_parent->shared_from_this(), m_parent) : nullptr;
}

QList<int> IIdStore::GetIds() const
{
    QList<int> ids;
    ids.reserve(GetCount());
    for (const auto &[id, slot] : m_slots)
        ids.append(id);
    return ids;
}

bool IIdStore::IsChild(int id) const
{
    const auto slot = m_slots.find(id);
    return slot != m_slots.end() && slot->second.child;
}

bool IIdStore::IsValue(int id) const
{
    const auto slot = m_slots.find(id);
    return slot != m_slots.end() && !slot->second.child;
}

bool IIdStore::IsEmpty() const
{
    return std::ranges::all_of(m_slots, [](const auto &slot) { return slot.second.child && slot.second.child->IsEmpty(); });
}

QVariant IIdStore::GetValue(int id, const QVariant &missing) const
{
    const auto slot = m_slots.find(id);
    if (slot == m_slots.end())
        return missing;
    return slot->second.child ? IdStoreAsVar(slot->second.child) : slot->second.value;
}

void IIdStore::SetValue(int id, QVariant &&value)
{
    if (value.isValid())
        replaceSlot(id, std::move(value));
    else
        Delete(id);
}

Ref<IIdStore> IIdStore::GetChild(int id)
{
    if (const auto slot = m_slots.find(id); slot != m_slots.end() && slot->second.child)
        return slot->second.child;
    auto child = IdStore_Create();
    SetChild(id, child);
    return child;
}

void IIdStore::SetChild(int id, Ref<IIdStore> store)
{
    if (!store) {
        Delete(id);
        return;
    }
    // The walk starts at this store itself; a ring of shared references would never be freed.
    for (const IIdStore *above = this; above; above = above->m_parent)
        if (above == store.get())
            return; // nothing can lie below itself
    if (store->m_parent == this && store->m_id == id)
        return;
    // Has to come before the new links are set, because erasing the old slot clears m_parent. The
    // parameter keeps the child alive meanwhile.
    store->Detach();
    store->m_parent = this;
    store->m_id = id;
    replaceSlot(id, std::move(store));
}

Ref<IIdStore> IIdStore::AddChild()
{
    auto child = IdStore_Create();
    SetChild(m_nextId, child);
    return child;
}

bool IIdStore::Delete(int id)
{
    return m_slots.erase(id) > 0;
}

void IIdStore::Detach()
{
    if (m_parent)
        m_parent->Delete(m_id);
}

void IIdStore::Assign(const Ref<IIdStore> &source)
{
    const auto copy = source->Clone(); // first: the source may lie in this store
    m_nextId = copy->m_nextId;
    if (!m_parent)
        m_id = copy->m_id;
    // The former slots go when the copy does. The new children still point to the copy until the
    // loop relinks them.
    m_slots.swap(copy->m_slots);
    for (const auto &[id, slot] : m_slots)
        if (slot.child)
            slot.child->m_parent = this;
}

Ref<IIdStore> IIdStore::Clone() const
{
    auto copy = IdStore_Create();
    copy->m_id = m_id;
    copy->copySlots(*this);
    return copy;
}

// Expects an empty store: ids come in ascending order, so each slot is appended without a search.
void IIdStore::copySlots(const IIdStore &source)
{
    m_nextId = source.m_nextId;
    for (const auto &[id, slot] : source.m_slots) {
        if (!slot.child) {
            m_slots.emplace_hint(m_slots.end(), id, QVariant(slot.value));
            continue;
        }
        auto child = IdStore_Create();
        child->m_parent = this;
        child->m_id = id;
        child->copySlots(*slot.child);
        m_slots.emplace_hint(m_slots.end(), id, std::move(child));
    }
}

Ref<IIdStore> IdStore_Create()
{
    return std::make_shared<Object<IIdStore>>();
}

QVariant IdStoreAsVar(const Ref<IIdStore> &store)
{
    // Without a store the variant is invalid, and SetValue() takes that as a deletion.
    return store ? toVariant(store) : QVariant();
}

Ref<IIdStore> VarAsIdStore(const QVariant &value)
{
    return fromVariant<IIdStore>(value);
}

bool VarIsIdStore(const QVariant &value)
{
    return bool(VarAsIdStore(value));
}

} // namespace zqDataStore
