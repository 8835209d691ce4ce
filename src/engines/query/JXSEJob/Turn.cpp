/*
 * Keeps one table, shared by the whole process, of when each server may be asked again. take()
 * marks a free server as busy and hands out a Turn; destroying that Turn writes the time at which
 * the pause ends. Both hold the same lock.
 */
#include "JXSEJob/Turn.h"
#include <map>
#include <mutex>

using namespace std::chrono_literals;

namespace JXSEJob {

namespace {

std::mutex guard;
std::map<QString, Clock::time_point> &freeAgain() // by server; max(): a request is under way
{
    static std::map<QString, Clock::time_point> times;
    return times;
}

} // namespace

std::unique_ptr<Turn> Turn::take(const QString &server, Clock::duration pauseAfter, Clock::time_point &due)
{
    const std::lock_guard lock(guard);
    const auto now = Clock::now();
    // A server asked for the first time gets a default time point here, the clock's epoch, and so
    // counts as free.
    Clock::time_point &time = freeAgain()[server];
    if (time > now) {
        // While a request is under way its end can't be foretold, so the caller is told to look
        // again in 100 ms.
        due = time == Clock::time_point::max() ? now + 100ms : time;
        return {};
    }
    time = Clock::time_point::max();
    return std::unique_ptr<Turn>(new Turn(server, pauseAfter));
}

Turn::~Turn()
{
    const std::lock_guard lock(guard);
    // The pause counts from the end of the request: ended at 10 s with a pause of 2 s, the server
    // is free at 12 s.
    freeAgain()[m_server] = Clock::now() + m_pauseAfter;
}

} // namespace JXSEJob
