#pragma once
// For statements that come from outside.
#include "platform/database/Database.h"
#include <optional>

namespace platform {

// Prepares it. None, unless the engine takes it for an INSERT, UPDATE or DELETE that returns nothing.
std::optional<Query> prepareRowChange(Transaction &transaction, const QString &sql);

} // namespace platform
