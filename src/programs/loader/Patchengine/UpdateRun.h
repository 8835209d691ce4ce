#pragma once
#include "Patchcommon/Installing.h"

namespace Patchengine {

class TProgress;

// Installs the downloaded update, or goes on with one that was cut off. It tells the user of every failure.
Patchcommon::TEngineResult RunUpdate(TProgress &progress);

} // namespace Patchengine
