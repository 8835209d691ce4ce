#pragma once
// What the host's dialogs share beyond zqStSkinCtrls/Blocks.h.
#include "zqStSkinCtrls/Blocks.h"
#include <QMessageBox>
#include <optional>

namespace zqVaxoKrnl {

void SetDialogWidth(QDialog &dialog, int width); // and the height that its texts need then
QPushButton *HelpButton(); // opens the topic of the dialog's property "helpContext"; hidden while the suite has no help

// Asks for a name until `check` finds nothing wrong with it, or the user cancels.
std::optional<QString> AskName(const QString &caption, const QString &prompt, const QString &proposal, int maximum,
                               const std::function<QString(const QString &)> &check);

bool Confirmed(const QString &question, QMessageBox::StandardButton onEnter = QMessageBox::Yes);

} // namespace zqVaxoKrnl
