#pragma once
// What is agreed between the program that people start and its library.

namespace Loader {

// The exit code of a process. StartAnew: the installation's Sorvane, as it is by then, with the same arguments.
enum Outcome { Ended = 0, StartHost = 77, StartAnew = 78, WrongDatabases = 255 };
using Run = int(int argc, char **argv);
inline constexpr char RunExport[] = "RunLoader";

// `Sorvane --call EXPORT LIBRARY` calls an `int EXPORT()` of any library. Having none is no failure.
inline constexpr char CallSwitch[] = "--call";
enum CallOutcome { Called = 0, CannotLoad = 2, CallFailed = 3 };

} // namespace Loader
