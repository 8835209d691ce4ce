#pragma once
// While the main window is hidden, its icon stands in the desktop's tray.
#include <QMessageBox>

namespace zqVaxoKrnl {

bool IsMinimizeOnClose(); // closing the window hides it; only "Exit" ends the program
void HideToTray();        // minimised instead where there is no tray
void ShowFromTray();      // does nothing while it is visible

void ShowBalloon(const QString &caption, const QString &text, QMessageBox::Icon icon); // for 30 seconds

} // namespace zqVaxoKrnl
