#include "platform/system/Remember.h"
#include "platform/objects/Exception.h"
#include "platform/system/Registry.h"

namespace platform {

void remember(const QString &key, const QString &name, const QVariant &value) noexcept
{
    attempt([&] { Registry::setValue(key, name, value); });
}

void remember(const std::function<void()> &changes) noexcept
{
    attempt([&] {
        Registry::Transaction all;
        changes();
        all.commit();
    });
}

void attempt(const std::function<void()> &step) noexcept
{
    try {
        step();
    } catch (...) {
        qWarning("%s", qPrintable(currentExceptionText()));
    }
}

} // namespace platform
