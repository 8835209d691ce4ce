#pragma once
// Dialogs that can't be confirmed before their fields hold something:
//
//     auto *buttons = okCancel(this);
//     zqDialogUtils::needsFilled(buttons->button(QDialogButtonBox::Ok), {edUsername, edPassword});
#include <QList>

class QWidget;

namespace zqDialogUtils {

bool isFilled(const QWidget *field); // lines, memos and combo boxes with a text; anything else always is

// The button can be used while all are filled.
void needsFilled(QWidget *button, const QList<QWidget *> &fields);

} // namespace zqDialogUtils
