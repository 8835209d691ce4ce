#pragma once
// What is read from the knowledge base once, and again after another one has been installed, which needs no restart. Any thread.
//
//     const TLists &lists = zqBase::Knowledge<readLists>();
//
// What was handed out stays: a window may still show it.
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"
#include <map>
#include <mutex>

namespace zqBase {

template<auto Read>
const auto &Knowledge()
{
    static std::mutex guard;
    static std::map<int, decltype(Read())> known; // by revision
    const std::lock_guard lock(guard);
    const int installed = platform::Registry::value(RegCoreKey(), "DBRevision", 0).toInt();
    const auto found = known.find(installed);
    return found != known.end() ? found->second : known.emplace(installed, Read()).first->second;
}

} // namespace zqBase
