#pragma once
// All windows of the program closed to the user, as below a modal dialog, while the program waits for something else.
//
//     const auto wait = zqdlgs::FakeModalStart(); // until it goes, or FakeModalFinish(wait)
#include <memory>

namespace zqdlgs {

using FakeModal = std::shared_ptr<void>;
FakeModal FakeModalStart();
inline void FakeModalFinish(FakeModal &modal) { modal.reset(); }

} // namespace zqdlgs
