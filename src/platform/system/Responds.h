#pragma once
#include <QString>
#include <atomic>
#include <chrono>

namespace platform {

// False: the path lies on a share whose server is away. To touch it would hold a thread until that is back.
bool responds(const QString &path, std::chrono::milliseconds patience = std::chrono::seconds(5));
extern std::atomic<std::chrono::milliseconds> longestPatience; // tests shorten it
QString noAnswer(const QString &path); // what to tell then
void requireAnswer(const QString &path, std::chrono::milliseconds patience = std::chrono::seconds(5)); // throws it

} // namespace platform
