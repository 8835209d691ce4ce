/*
 * Passes methods on to the platform's queue of the main thread.
 */
#include "core/Corethreads.h"
#include "platform/threads/Messages.h"

namespace core {

void AsyncPost(std::function<void()> method)
{
    platform::postMain(std::move(method));
}

} // namespace core
