#pragma once
#include <chrono>
#include <memory>

namespace JXSEJob {

using Clock = std::chrono::steady_clock;

// The right to send an engine a request: one at a time in the whole process, with a pause after each.
class Turn
{
public:
    // None: not yet; ask again at `due`.
    static std::unique_ptr<Turn> take(int seId, Clock::duration pauseAfter, Clock::time_point &due);
    ~Turn(); // the request is over
    Turn(const Turn &) = delete;
    Turn &operator=(const Turn &) = delete;

private:
    Turn(int seId, Clock::duration pauseAfter) : m_seId(seId), m_pauseAfter(pauseAfter) {}
    const int m_seId;
    const Clock::duration m_pauseAfter;
};

} // namespace JXSEJob
