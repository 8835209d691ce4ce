#pragma once
// `Sorvane /checkconnection` asks the update server. It tells each failed attempt and then the outcome through a pipe that the
// caller serves, and ends early when the event is set.
#include <QString>

namespace Patchnet {

inline const QString CheckPipe = QStringLiteral("$sorvane$checkconnection$");
inline const QString TerminateEvent = QStringLiteral("TERMINATE UPDATER {443E0099-7514-4C63-968E-18E632092E5A}"); // of the folder
inline const QString AttemptMark = QStringLiteral("Attempt #"); // ends the text of a failure, with the number of attempts before it
constexpr int CheckAttempts = 3;

enum TCheckResult { Reached = 0, NoAnswer = 100, WrongAnswer = 200, NoPipe = 300 }; // the exit code has the lowest eight bits

} // namespace Patchnet
