#pragma once
#include <QString>
#include <chrono>
#include <memory>

namespace JXSEJob {

using Clock = std::chrono::steady_clock;

// The right to send a server a request: one at a time in the whole process, with a pause after each.
class Turn
{
public:
    // None: not yet; ask again at `due`.
    static std::unique_ptr<Turn> take(const QString &server, Clock::duration pauseAfter, Clock::time_point &due);
    ~Turn(); // the request is over
    Turn(const Turn &) = delete;
    Turn &operator=(const Turn &) = delete;

private:
    Turn(const QString &server, Clock::duration pauseAfter) : m_server(server), m_pauseAfter(pauseAfter) {}
    const QString m_server;
    const Clock::duration m_pauseAfter;
};

} // namespace JXSEJob
