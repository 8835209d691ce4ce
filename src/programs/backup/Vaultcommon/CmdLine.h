#pragma once
// The command language of the backup tool, with and without windows.
#include "Vaultcommon/Vaultry.h"
#include "platform/threads/Sync.h"

namespace Vaultcommon {

class EBadCommandLine : public Exception
{
    using Exception::Exception;
};
class EUsage : public EBadCommandLine
{
public:
    EUsage(); // its text is the usage
};

struct CommandLine
{
    int actions = 0;
    Ref<IdbmConfig> config; // with the options of the run; "terminate_transaction" is 1 for COMMIT, -1 for ROLLBACK
};
CommandLine ParseCommandLine(const QStringList &arguments); // without the program's name

bool SuiteIsRunning(); // the host or an update, but for those that the switches -mw, -mu and -md let pass

// Takes the backup tool's mutex when no other of our programs is at work. Else it gives the name of that program.
[[nodiscard]] std::optional<QString> TryExclusiveUse(platform::NamedMutex &vaultry);

} // namespace Vaultcommon
