#pragma once
// Inside Vaultwin: how its windows call each other. All are modal.
#include "Vaultcommon/Vaultry.h"
#include "platform/objects/Text.h"
#include <QMessageBox>

namespace Vaultwin {

using Config = Ref<Vaultcommon::IdbmConfig>;

enum HelpContext { MainHelp = 14000, BackupHelp, RestoreHelp };

inline QString Title() { return tr("Sorvane Vaultry"); }

// Asks over the window on top. The text is plain: it holds names of files.
QMessageBox::StandardButton Ask(QMessageBox::Icon icon, const QString &caption, const QString &text,
    QMessageBox::StandardButtons buttons = QMessageBox::Ok, QMessageBox::StandardButton first = QMessageBox::NoButton);

void ShowMainWindow(const Config &config);
[[nodiscard]] bool ShowMakeBackupDialog(const Config &config); // sets "storage_backup", "comment" and "password"; false: cancelled
void ShowRestoreWindow(const Config &config);

// These tell their failures themselves, and set LastExitCode. False: it failed.
void RunOperation(int actions, const Config &config);
bool RollbackWithWindow(const QString &logFileName);
bool CommitWithWindow(const QString &logFileName);
[[nodiscard]] bool RollbackPending(const Config &config); // what an interrupted run has left, if any

} // namespace Vaultwin
