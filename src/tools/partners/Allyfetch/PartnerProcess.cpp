#include "Allyfetch/PartnerProcess.h"

namespace Allyfetch {

void jxIPartnerProcess::Start()
{
    if (m_thread.joinable() || Count() == 0)
        return;
    m_thread = std::jthread([this] {
        try {
            WaitWhileSuspended();
            if (!m_stop.stop_requested())
                Execute(m_stop.get_token());
        } catch (...) {
            m_failure = std::current_exception();
        }
    });
}

void jxIPartnerProcess::Wait()
{
    if (m_thread.joinable())
        m_thread.join();
    if (m_failure)
        std::rethrow_exception(std::exchange(m_failure, nullptr));
}

void jxIPartnerProcess::Abandon()
{
    Stop();
    if (m_thread.joinable())
        m_thread.join();
}

void jxIPartnerProcess::setSuspended(bool suspended)
{
    const std::lock_guard lock(m_guard);
    m_suspended = suspended;
    m_resumed.notify_all();
}

void jxIPartnerProcess::WaitWhileSuspended()
{
    std::unique_lock lock(m_guard);
    m_resumed.wait(lock, m_stop.get_token(), [this] { return !m_suspended; });
}

} // namespace Allyfetch
