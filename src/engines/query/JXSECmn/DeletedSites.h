#pragma once
// The host tells of a deleted project only by its id, while the tools keep their data by its address.
#include <QString>
#include <functional>
#include <mutex>

namespace JXSECmn {

// Results name addresses and texts by number, and share them among projects. Whoever stores some locks this until they are committed:
// two at once would each add what is new to both, and the deletion of a project drops what nobody uses.
std::mutex &SharedTexts();

void RememberSite(const QString &tool, int hostProjectId, const QString &siteUrl);
// Calls `drop` with the address remembered for a deleted project, unless another project has the same, and then forgets it.
void DropDeletedSite(const QString &tool, int hostProjectId, const std::function<void(const QString &siteUrl)> &drop);

} // namespace JXSECmn
