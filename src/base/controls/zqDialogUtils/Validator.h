#pragma once
// Dialogs that can't be confirmed before their fields hold something:
//
//     auto *buttons = okCancel(this);
//     zqDialogUtils::needsFilled(buttons->button(QDialogButtonBox::Ok), {edUsername, edPassword});
#include <QList>
#include <functional>

class QLineEdit;
class QWidget;

namespace zqDialogUtils {

// Lines, memos and combo boxes with a text, lists with a choice below their first entry, which stands for none; all else always is.
bool isFilled(const QWidget *field);

// The button can be used while all are.
void needsFilled(QWidget *button, const QList<QWidget *> &fields, std::function<bool(const QWidget *)> isValid = isFilled);

// Lets the field take only what matches all of the pattern. What is copied may have blanks around it.
void takesOnly(QLineEdit *field, const QString &pattern);

// "10.0.0.1:8080", as it is copied, gives its port away.
void splitPort(QLineEdit *address, std::function<void(const QString &port)> take);

} // namespace zqDialogUtils
