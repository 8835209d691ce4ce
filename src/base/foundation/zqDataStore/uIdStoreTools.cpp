/*
 * Compares, merges and prints trees of id stores, in which a slot holds either a child store or a
 * plain value. Comparing, merging and dumping walk the slots and recurse into children, so the
 * call depth follows the depth of the tree. Both merges write into the target and only read the
 * source; they differ in which side wins when an id exists in both.
 */
#include "zqDataStore/uIdStoreTools.h"
#include <QLocale>

namespace zqDataStore {

bool IdStore_Same(const Ref<IIdStore> &a, const Ref<IIdStore> &b)
{
    // Two null stores are the same, a null and a real one are not, and a store needs no walk
    // against itself. This also ends the recursion below when only the first slot has a child.
    if (!a || !b || a == b)
        return a == b;
    return std::ranges::equal(a->slots(), b->slots(), [](const auto &one, const auto &other) {
        const IdSlot &x = one.second, &y = other.second;
        return one.first == other.first && (x.child ? IdStore_Same(x.child, y.child) : !y.child && x.value == y.value);
    });
}

Ref<IIdStore> IdStore_Root(const Ref<IIdStore> &store)
{
    const auto parent = store ? store->GetParent() : nullptr;
    return parent ? IdStore_Root(parent) : store;
}

void IdStore_Gen(const Ref<IIdStore> &store, int id)
{
    // The next id is never lowered: if it is 7, then 3 leaves it at 7 and 12 raises it to 12.
    store->SetNextId(std::max(store->GetNextId(), id));
}

void IdStoreMergeIgnored(const Ref<IIdStore> &target, const Ref<IIdStore> &source)
{
    for (const auto &[id, slot] : source->slots()) {
        // Only children on both sides are merged deeper. Otherwise an id that the target has keeps
        // its content, even where one side holds a child and the other a value.
        if (slot.child && target->IsChild(id))
            IdStoreMergeIgnored(target->GetChild(id), slot.child);
        else if (target->slots().contains(id))
            continue;
        else if (slot.child)
            target->GetChild(id)->Assign(slot.child);
        else
            target->SetValue(id, slot.value);
    }
}

void IdStoreMergeTrue(const Ref<IIdStore> &target, const Ref<IIdStore> &source)
{
    for (const auto &[id, slot] : source->slots()) {
        if (!slot.child)
            target->SetValue(id, slot.value);
        else if (target->IsChild(id))
            IdStoreMergeTrue(target->GetChild(id), slot.child);
        else
            target->GetChild(id)->Assign(slot.child);
    }
}

QStringList IdStore_ToStrList(const Ref<IIdStore> &store, int valueId)
{
    QStringList texts;
    for (const auto &[id, slot] : store->slots())
        if (slot.child)
            texts.append(slot.child->GetValue(valueId).toString());
    texts.removeAll(QString());
    return texts;
}

namespace {

QString dumped(const QVariant &value)
{
    switch (value.typeId()) {
    case QMetaType::SChar:
    case QMetaType::UChar:
    case QMetaType::Short:
    case QMetaType::UShort:
    case QMetaType::Int:
    case QMetaType::UInt:
    case QMetaType::LongLong:
    case QMetaType::ULongLong: return ":i=" + QString::number(value.toLongLong());
    case QMetaType::Float:
    // Fifteen significant digits hide binary rounding, so 0.1 + 0.2 shows as 0.3.
    case QMetaType::Double: return ":f=" + QString::number(value.toDouble(), 'g', 15);
    case QMetaType::QDate:
    case QMetaType::QDateTime: return ":d=" + QLocale().toString(value.toDateTime(), QLocale::ShortFormat);
    case QMetaType::QString: return ":w=" + value.toString();
    case QMetaType::QByteArray: return ":a=" + value.toString();
    case QMetaType::Bool: return value.toBool() ? ":b=True" : ":b=False";
    // A value of another type leaves just its id in the dump.
    default: return {};
    }
}

void dump(const IIdStore &store, const QString &indent, QString &text)
{
    // A store with a count of zero leaves no trace, not even its id.
    if (!store.GetCount())
        return;
    text += indent + QString::number(store.GetId()) + ':' + QString::number(store.GetCount()) + "\r\n" + indent + "  {\r\n";
    for (const auto &[id, slot] : store.slots()) {
        if (slot.child)
            dump(*slot.child, indent + "  ", text);
        else
            text += indent + "  " + QString::number(id) + dumped(slot.value) + "\r\n";
    }
    text += indent + "}\r\n";
}

} // namespace

QString IdStore_Debug(const Ref<IIdStore> &store)
{
    QString text;
    dump(*store, {}, text);
    return text;
}

} // namespace zqDataStore
