#pragma once
// A load's handler that gives a server time to come back before the next attempt.
#include "Fetchmgr/uFetchmgrIntf.h"
#include "platform/threads/Sync.h"
#include "zqBase/BaseThread.h"

namespace Fetchmgr {

class TLoadContextHandler : public TBaseLoadContextHandler
{
public:
    explicit TLoadContextHandler(std::chrono::milliseconds pause = std::chrono::seconds(10)) : m_pause(pause) {}

    void Stop() { m_stop.set(); } // any thread: ends the pause, and no further attempt is made

    bool OnHttpRetry(const TLoadRequest &request, int) override
    {
        using namespace std::chrono;
        const auto stopped = [&] { return m_stop.isSet() || (request.thread && request.thread->GetStopped()); };
        for (const auto end = steady_clock::now() + m_pause; !stopped() && steady_clock::now() < end;)
            platform::waitFor(m_stop, std::min(m_pause, milliseconds(100)), platform::Serve::Calls);
        return !stopped();
    }

private:
    const std::chrono::milliseconds m_pause;
    platform::Event m_stop{platform::Event::Manual};
};

} // namespace Fetchmgr
