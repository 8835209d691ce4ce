#pragma once

class QDateTimeEdit;

namespace zqStSkinCtrls {

// A click selects the hour or the day that it hits, as Tab does: Qt lets nobody type into one that is complete. Typing after Ctrl+A or
// Home begins with the first. Those of editor() have it already.
void selectClickedSection(QDateTimeEdit *edit);

} // namespace zqStSkinCtrls
