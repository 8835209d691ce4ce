#pragma once
#include <functional>

namespace core {

// Runs on the main thread, in posting order, always after the current event; returns at once.
void AsyncPost(std::function<void()> method);

} // namespace core
