#pragma once
#include "platform/threads/Sync.h"
#include <QDeadlineTimer>
#include <algorithm>
#include <functional>

namespace platform {

// Like waitFor(), and asks ten times a second whether to give up. False: it was stopped, or the time is over.
inline bool waitUnlessStopped(Waitable &object, const std::function<bool()> &stopped, QDeadlineTimer end = QDeadlineTimer::Forever)
{
    constexpr std::chrono::milliseconds step(100);
    while (!waitFor(object, end.isForever() ? step : std::min(step, std::chrono::milliseconds(end.remainingTime())))) {
        if ((stopped && stopped()) || end.hasExpired())
            return false;
    }
    return true;
}

} // namespace platform
