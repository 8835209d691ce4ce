#pragma once

namespace platform {

// Whether broadcast() reaches another process. One on another computer that shares the program folder hears nothing.
bool hasListeners();

} // namespace platform
