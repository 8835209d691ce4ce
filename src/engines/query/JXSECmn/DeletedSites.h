#pragma once
// The host tells of a deleted project only by its id, while the tools keep their data by its address.
#include "core/Jobs.h"
#include <QString>
#include <atomic>
#include <functional>
#include <mutex>

namespace JXSECmn {

// Results name addresses and texts by number, and share them among projects. Whoever stores some locks this until they are committed:
// two at once would each add what is new to both, and the deletion of a project drops what nobody uses.
class TSharedTexts
{
public:
    void lock() { m_guard.lock(), ++m_locked; }
    void unlock() { m_guard.unlock(); }
    int timesLocked() const { return m_locked; }

private:
    std::mutex m_guard;
    std::atomic<int> m_locked = 0;
};
TSharedTexts &SharedTexts();

void RememberSite(const QString &tool, int hostProjectId, const QString &siteUrl); // once the tool has an id for it, see CheckProject()
bool IsRemembered(const QString &tool, const QString &siteUrl);
// The online service gives a project another address when its site moves to https, "www." or another domain. If the tool still remembers the former
// one, `rename` gives its data the new one, and tells whether there were any.
void FollowMovedSite(const QString &tool, const QString &siteUrl, const std::function<bool(const QString &former)> &rename);
// Calls `drop` with the address remembered for a deleted project, unless another project has the same data by `idOf`, and then forgets it. The shared
// texts that nobody uses any more go in a job of the group SharedTextsJobs(): it reads the results of all projects.
core::JobGroup SharedTextsJobs();
void DropDeletedSite(const QString &tool, int hostProjectId, const std::function<int(const QString &siteUrl)> &idOf,
                     const std::function<void(const QString &siteUrl)> &drop);

} // namespace JXSECmn
