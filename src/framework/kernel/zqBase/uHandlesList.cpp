/*
 * Keeps handles in the order in which they were added and calls a function for each of them,
 * behind a mutex.
 */
#include "zqBase/uHandlesList.h"

namespace zqBase {

void TCustomHandlesList::AddHandle(platform::Handle handle)
{
    const std::lock_guard guard(m_lock);
    // A null handle is ignored.
    if (handle && std::ranges::find(m_handles, handle) == m_handles.end())
        m_handles.push_back(handle);
}

void TCustomHandlesList::DeleteHandle(platform::Handle handle)
{
    const std::lock_guard guard(m_lock);
    std::erase(m_handles, handle);
}

void TCustomHandlesList::ForEach(const std::function<void(platform::Handle)> &call) const
{
    std::unique_lock guard(m_lock);
    // The calls work on a copy without the lock, so they may add or delete handles themselves. One
    // deleted meanwhile may still be called.
    const auto handles = m_handles;
    guard.unlock();
    for (const platform::Handle handle : handles) {
        try {
            call(handle);
        } catch (const std::exception &) {
            // The window may have gone meanwhile; the others still want to know.
        }
    }
}

TCustomHandlesList &ProjectsHandlesList()
{
    static TCustomHandlesList list;
    return list;
}

TCustomHandlesList &GroupsHandlesList()
{
    static TCustomHandlesList list;
    return list;
}

} // namespace zqBase
