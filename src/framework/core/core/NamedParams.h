#pragma once
#include "core/NamedValues.h"
#include <QMap>
#include <mutex>

namespace core {

// Goes through the names of a bag, in ascending order.
class IListParams : public virtual IInterface
{
public:
    static constexpr Iid<IListParams> iid{"{48A7382B-F815-4BCB-9380-307790432D8B}"};
    virtual QVariantMap Values() const = 0;
};

class TNamedParams : public Object<INamedParams, IListParams>
{
public:
    explicit TNamedParams(const QVariantMap &values = {}) : m_values(values) {}

    QVariant GetValue(const QString &name) const override { return Values().value(name); }
    bool Exists(const QString &name) const override { return Values().contains(name); }
    void SetValue(const QString &name, const QVariant &value) override
    {
        const std::lock_guard lock(m_mutex);
        m_values.insert(name, value);
    }
    QVariantMap Values() const override
    {
        const std::lock_guard lock(m_mutex);
        return m_values;
    }

private:
    mutable std::mutex m_mutex;
    QVariantMap m_values;
};

inline Ref<INamedParams> NewNamedParams(const QVariantMap &values = {})
{
    return std::make_shared<TNamedParams>(values);
}

} // namespace core
