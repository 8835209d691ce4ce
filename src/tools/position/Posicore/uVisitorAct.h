#pragma once
// The offer, once a project, to connect a source of visitor data. Main thread.
#include <QString>

namespace Posicore {

// From now on the links zarazi://visit_info, visit_ignore and visit_dlg (?site_id=…) on the channel "ui.notify.forms" are followed.
void ZaraziChannelInit();

bool VisitorInfoVisible(int project); // the offer is due
extern "C" { // the keyword tool calls them by name
bool VisitorInfoIgnore(); // the user wants no more offers
void VisitorInfo(int project, const QString &caller = {}); // puts it into the message log if it is due
}
void VisitorForm_ShowModal(int project);

} // namespace Posicore
