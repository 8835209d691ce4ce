#pragma once
#include "Statcore/StatView.h"

class QWidget;

namespace Pomvia {

// Budgets, campaign types and the rules by which revenue is assigned. True: it was closed with OK, and all is stored.
bool EditCampaigns(Statcore::TStatView &view, QWidget *window);

} // namespace Pomvia
