#pragma once
// Between the program that people start and its library.

namespace Loader {

enum Outcome { Ended = 0, StartHost = 77, WrongDatabases = 255 }; // as the exit code of a process
using Run = int(int argc, char **argv);
inline constexpr char RunExport[] = "RunLoader";

} // namespace Loader
