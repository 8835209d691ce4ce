#pragma once
#include "framework/contracts/SendManager.h"

namespace zqSupport {

// Lets the user write the message, unless the options say otherwise, and sends it. After a failure the window stays, with all
// that was typed. Main thread.
void AskHelpwing(const sendmgr::TRequest &request);

} // namespace zqSupport
