#pragma once
// Named values that a report or scan carries through its windows and threads. Names ignore letter case; every call is safe
// from any thread.
#include "zqDataStore/uMultiMaps.h"
#include <functional>
#include <mutex>

namespace zqDataStore {

class NamedValues : public virtual IInterface, public TypedValues<NamedValues, const QString &>
{
public:
    QVariant GetValue(const QString &name, const QVariant &missing = {}) const;
    void SetValue(const QString &name, const QVariant &value);
    bool Missing(const QString &name) const;
    void Delete(const QString &name);
    void Clear();

protected:
    struct NameOrder
    {
        bool operator()(const QString &a, const QString &b) const { return a.compare(b, Qt::CaseInsensitive) < 0; }
    };
    mutable std::mutex m_lock;
    std::map<QString, QVariant, NameOrder> m_values;
};

class IDataStore : public NamedValues
{
public:
    static constexpr Iid<IDataStore> iid{"{91A1AC92-C712-4206-9CCF-CEC27F5ED421}"};

    // Objects are shared with the store; they have no lock of their own.
    template<class T>
    void SetObject(const QString &name, const std::shared_ptr<T> &object)
    {
        object ? SetValue(name, QVariant::fromValue(object)) : Delete(name);
    }
    template<class T>
    std::shared_ptr<T> GetObject(const QString &name) const
    {
        return GetValue(name).value<std::shared_ptr<T>>();
    }
    // Made when there is none; throws when the name holds something else.
    template<class T>
    std::shared_ptr<T> ObtainObject(const QString &name)
    {
        const std::lock_guard guard(m_lock);
        QVariant &value = m_values[name];
        if (!value.isValid())
            value = QVariant::fromValue(std::make_shared<T>());
        auto object = value.value<std::shared_ptr<T>>();
        if (!object)
            throwIncompatibleType();
        return object;
    }
};

// The options of a window or frame: GetBool("MultiEdit", true).
class IConfigMap : public NamedValues
{
public:
    static constexpr Iid<IConfigMap> iid{"{77DE6D56-883B-4F0A-8DC9-1C85EF3FD53F}"};

    // With a provider GetValue() gives its answer, whatever the map holds; all other calls ask the map.
    using TConfigItemProc = std::function<QVariant(const QString &name)>; // the name comes in lower case
    TConfigItemProc Provider;
    QVariant GetValue(const QString &name) const { return Provider ? Provider(name.toLower()) : NamedValues::GetValue(name); }
    QVariant GetValueDef(const QString &name, const QVariant &missing) const { return NamedValues::GetValue(name, missing); }
};

Ref<IDataStore> CreateDataStore();
Ref<IConfigMap> CreateConfigMap(IConfigMap::TConfigItemProc provider = {});

// The store's own map or table of that name, empty at first.
inline auto GetIntMap(const Ref<IDataStore> &store, const QString &name) { return store->ObtainObject<TI32Map>(name); }
inline auto GetIntMultiMap(const Ref<IDataStore> &store, const QString &name) { return store->ObtainObject<TIntMultiMap>(name); }
inline auto GetMultiMap(const Ref<IDataStore> &store, const QString &name) { return store->ObtainObject<TMultiMap>(name); }

} // namespace zqDataStore
