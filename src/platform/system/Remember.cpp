/*
 * Runs a step and logs whatever it throws, so that the caller goes on.
 */
#include "platform/system/Remember.h"
#include "platform/objects/Exception.h"

namespace platform {

void attempt(const std::function<void()> &step) noexcept
{
    try {
        step();
    } catch (...) {
        qWarning("%s", qPrintable(currentExceptionText()));
    }
}

} // namespace platform
