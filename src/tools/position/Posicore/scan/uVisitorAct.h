#pragma once
// The offer, once a project, to connect a source of visitor data. Main thread.
#include <QString>
#include <memory>

class QDialog;

namespace Posicore {

constexpr int VisitorOfferAnswered = -1976; // on the channel "notify.services", with the project

// From now on the links zarazi://visit_info, visit_ignore and visit_dlg (?site_id=…) on the channel "ui.notify.forms" are followed.
void ZaraziChannelInit();

bool VisitorInfoVisible(int project, bool force = false); // the offer is due; forced, also after one was made or declined
extern "C" { // the keyword tool calls them by name
bool VisitorInfoIgnore(); // the user wants no more offers
void VisitorInfo(int project, const QString &caller = {}); // puts it into the message log if it is due
}
void VisitorForm_ShowModal(int project);
std::unique_ptr<QDialog> VisitorForm(int project); // the same window, to show() or exec(); closing it stores the answer

} // namespace Posicore
