#pragma once
// A button in the bottom line of a drop-down's pop-up, left of the grip: a plain one, one that stays down, a check box.
//
//     addPopupButton(box, new QCheckBox(tr("Hide inactive")));

class QAbstractButton;

namespace zqctrls {

class TSTDropDownEdit;

void addPopupButton(TSTDropDownEdit *edit, QAbstractButton *button);

} // namespace zqctrls
