#pragma once
// How the main window answers requests, messages and links.
#include "framework/contracts/HostMessages.h"

namespace zqVaxoKrnl {

class THostForm;

void AnswerRequests(THostForm &form); // as core::Host()
void AddReportCommands(THostForm &form);

// Follows a link that the user clicked in a message or another HTML window: "action://HostForm/acShowRes?…", "settings://General/…",
// "sendmgr://SupportRequest", "https://…". Anything else does nothing.
void OpenHostLink(const QString &link);

} // namespace zqVaxoKrnl
