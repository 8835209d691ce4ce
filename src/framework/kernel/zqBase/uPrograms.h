#pragma once
// The named mutexes that our programs hold while they run, and how the suite is started.
#include <QStringList>

namespace zqBase {

inline const QString HostSignature = QStringLiteral("SORVANEDESK:{2E47E6B0-A760-11D5-9A71-00C0DFF6C7D5}"); // its broadcast too
inline constexpr qintptr EndForUpdate = 1, EndForDesktop = 2; // its first number then; with 0 the host comes forward
inline const QString VaultrySignature = QStringLiteral("SORVANEDBM:{E2055128-3B43-4A5A-86CA-D4945E6090C3}");

QStringList StartCommand(); // for the desktop, which doesn't know of the program folder that this process was given

} // namespace zqBase
