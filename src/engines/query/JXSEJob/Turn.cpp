#include "JXSEJob/Turn.h"
#include <map>
#include <mutex>

using namespace std::chrono_literals;

namespace JXSEJob {

namespace {

std::mutex guard;
std::map<int, Clock::time_point> &freeAgain() // by engine; max(): a request is under way
{
    static std::map<int, Clock::time_point> times;
    return times;
}

} // namespace

std::unique_ptr<Turn> Turn::take(int seId, Clock::duration pauseAfter, Clock::time_point &due)
{
    const std::lock_guard lock(guard);
    const auto now = Clock::now();
    Clock::time_point &time = freeAgain()[seId];
    if (time > now) {
        due = time == Clock::time_point::max() ? now + 100ms : time;
        return {};
    }
    time = Clock::time_point::max();
    return std::unique_ptr<Turn>(new Turn(seId, pauseAfter));
}

Turn::~Turn()
{
    const std::lock_guard lock(guard);
    freeAgain()[m_seId] = Clock::now() + m_pauseAfter;
}

} // namespace JXSEJob
