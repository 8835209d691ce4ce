#pragma once
// How the main window answers its messages and links.
#include "framework/contracts/HostMessages.h"

namespace zqVaxoKrnl {

class THostForm;

void HandleHostMessages(THostForm &form);
void AddReportCommands(THostForm &form);

// Of a text that the user clicked in a message or another HTML window: "action://HostForm/acShowRes?…", "settings://General/…",
// "sendmgr://SupportRequest", "https://…". Anything else does nothing.
void OpenHostLink(const QString &link);

} // namespace zqVaxoKrnl
