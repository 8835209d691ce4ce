#pragma once
// What the loader may have to do before the host runs, or beside it.
#include <QMessageBox>
#include <QStringList>

namespace Loader {

bool Confirms(const QString &caption, const QString &question, QMessageBox::StandardButton unanswered = QMessageBox::NoButton);
bool WaitForEndOf(const QString &mutex, const QString &caption, const QString &request); // false: the user doesn't want to
bool WaitForVaultry(const QString &caption);

// DataSafety.cpp
void RollbackPendingTransaction(const QStringList &switches = {}); // for the backup tool
bool EmergencyCheck(); // whether the data files are still as a crash has left them
enum TBackupTrigger { OnStart, OnUpdate };
void CheckAutoBackup(TBackupTrigger trigger, bool dirty);

// UpdateSteps.cpp
enum class TAfterwards { End, GoOn, StartAnew }; // the last when this process has the libraries of before
void StartDownloader(const QStringList &switches = {}); // in a process of its own
TAfterwards DoDownload(bool ask);
TAfterwards DoUpdate(bool ask);
void DoSelfUpdate();
int DoCheckConnection();
void ReportCriticalError();

} // namespace Loader
