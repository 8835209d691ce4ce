#pragma once
#include "Termcore/Dat.h"

class QWidget;

namespace Termhunter {

// Lets the user choose what a view fetches and shows, and stores it. The engine and its scan rules are stored by their own
// dialog, whatever becomes of this one; true when these are other rules than its figures were found with.
bool EditAnalyzeOptions(QWidget *window, Termcore::TDat &dat, Termcore::TView view);

} // namespace Termhunter
