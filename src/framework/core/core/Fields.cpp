#include "core/Fields.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "zqBase/uKernelConsts.h"

namespace core {

using platform::Registry;

QVariantMap readValues(const QString &key)
{
    const QString stored = zqBase::RegSorvaneRoot() + '\\' + key;
    QVariantMap values;
    for (const QString &name : Registry::valueNames(stored))
        values.insert(name, Registry::value(stored, name));
    return values;
}

void writeValues(const QString &key, const QVariantMap &values)
{
    platform::remember([&] {
        for (auto value = values.begin(); value != values.end(); ++value)
            Registry::setValue(zqBase::RegSorvaneRoot() + '\\' + key, value.key(), value.value());
    });
}

} // namespace core
