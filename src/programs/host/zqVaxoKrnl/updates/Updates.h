#pragma once
// Asks the update server once a day. A newer program is left to ProgramUpdate.h. A newer knowledge base is offered, downloaded, and
// installed when the tools that read it rest. All of it exists only where the edition takes updates.
#include "framework/contracts/Hubcfg.h"
#include <QDate>

namespace zqVaxoKrnl {

class THostForm;
class TTaskBar;

void AddUpdates(THostForm &form, TTaskBar &taskBar);
void StartUpdates();     // before the scheduler: installs what has waited for this start, else checks if that is due
void WaitForKBInstall(); // before a tool opens
bool IsCriticalUpdatePending();

Hubcfg::THostConfiguration UpdateSettings();
QDate StoredDay(const char *name); // of the next check, or on which an offer was declined; null: none
void StoreDay(const char *name, QDate day);

} // namespace zqVaxoKrnl
