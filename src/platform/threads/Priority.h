#pragma once
// The calling thread's share of the processor; a worker sets its own, as in OnBeforeRun.
#include <algorithm>
#include <array>
#include <sys/resource.h>
#include <unistd.h>

namespace platform {

enum TThreadPriority { tpIdle, tpLowest, tpLower, tpNormal, tpHigher, tpHighest, tpTimeCritical };
inline constexpr std::array niceness{19, 10, 5, 0, -5, -10, -20};

// False when the system refuses: an ordinary user's thread may only step back.
[[nodiscard]] inline bool SetPriority(TThreadPriority priority)
{
    return setpriority(PRIO_PROCESS, id_t(gettid()), niceness[priority]) == 0;
}

inline TThreadPriority GetPriority() // tpNormal for one that has no name
{
    const auto found = std::ranges::find(niceness, getpriority(PRIO_PROCESS, id_t(gettid())));
    return found == niceness.end() ? tpNormal : TThreadPriority(found - niceness.begin());
}

} // namespace platform
