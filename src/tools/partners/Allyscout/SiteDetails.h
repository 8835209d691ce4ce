#pragma once
#include <QString>

class QWidget;

namespace Allyscout {

// All that is known of a site, in a dialog that fetches what is missing.
void ShowSiteDetails(int projectId, const QString &domain, QWidget *owner);

} // namespace Allyscout
