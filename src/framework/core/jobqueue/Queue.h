#pragma once
#include "core/Jobs.h"

namespace jobqueue {

// A queue that runs as many jobs at once as its capacity says. The last reference stops them and waits, serving their calls.
// Whoever asks for core::manager<core::IJobManager>("jobqueue") shares one.
Ref<core::IJobManager> CreateQueue(int capacity = 60);

} // namespace jobqueue
