#pragma once
#include "radovoz/Configurator.h"

namespace radovoz {

// Shows the server's folders. The result has the chosen one as its start folder, and the connection as the user left it; none: cancelled.
std::optional<TRadovozFtpOptions> SelectFtpFolder(const TRadovozFtpOptions &options);

} // namespace radovoz
