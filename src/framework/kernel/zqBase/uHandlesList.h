#pragma once
// Windows that want to hear of changes. They add their handle when they open and take it out when they close; who changes
// something posts them a message.
#include "platform/threads/Messages.h"
#include <mutex>
#include <vector>

namespace zqBase {

class TCustomHandlesList
{
public:
    void AddHandle(platform::Handle handle); // once, however often it is added
    void DeleteHandle(platform::Handle handle);
    void ForEach(const std::function<void(platform::Handle)> &call) const; // in the order they came; one failure stops no other

private:
    mutable std::mutex m_lock;
    std::vector<platform::Handle> m_handles;
};

enum TProjectsUpdateFlags { pufSites, pufFolders, pufSitesAndFolders }; // what changed, for ProjectsHandlesList

TCustomHandlesList &ProjectsHandlesList();
TCustomHandlesList &GroupsHandlesList();

} // namespace zqBase
