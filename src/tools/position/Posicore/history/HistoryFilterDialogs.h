#pragma once
// Where the user narrows the advanced position history.
#include "Posicore/history/HistoryTable.h"

class QWidget;

namespace Posicore {

struct TCustomPhraseView // stays as the user left it, also after Cancel
{
    int TabIndex = -1; // -1: never opened
    bool CheckedOnly = false;
};

// Both give false, and change nothing, when cancelled.
[[nodiscard]] bool EditCustomFilter(QWidget *owner, THistoryFilters &filters, TCustomPhraseView &view);
[[nodiscard]] bool EditTimeRange(QWidget *owner, QDate earliest, QDate &from, QDate &to); // to: null for today, also when that has passed

} // namespace Posicore
