#pragma once
#include <atomic>

namespace platform {

// Whether this program grows into the last of the computer's memory. The system would soon end it, with all that isn't saved.
bool takesLastMemory();
extern std::atomic<int> mostMemory; // for each byte that is left; tests lower it

} // namespace platform
