#pragma once
#include "core/uStorage.h"

namespace zqVaxoUtils {
using core::StoredValue, core::TZQStorage;
}
