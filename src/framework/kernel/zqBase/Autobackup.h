#pragma once
// What the user has chosen about looking after the data files: the settings write it, the loader obeys.
#include <QDate>
#include <QStringList>

namespace zqBase {

QString AutobackupKey();
QString BackupHome(); // where backups go

struct TAutobackup
{
    enum PeriodKind { Daily = 1, EveryDays, Weekly, Monthly };
    enum OperationKind { Prompt = 1, CheckAndBackup, CheckAndOptimize };
    enum AgeUnit { Days, Weeks, Months };

    bool AutoBackup = false;
    bool OnStart = true, OnUpdate = false;
    int Period = Daily;
    int PeriodDay = 7, PeriodDOM = 1;
    QByteArray PeriodDOW = QByteArray(7, 1); // a byte a day, Sunday first
    int Operation = Prompt;
    bool DelFiles = false, DelPeriods = false;
    int DelFilesCount = 10, DelPeriodsCount = 30, DelTypePeriod = Days;

    static TAutobackup Read();
    void Write() const;
    bool IsDue(QDate last, QDate today) const; // by the period; `last` is null for never
    bool IsDueAtStart() const;
    QStringList Command() const;               // for the backup tool; empty: its main window
};

// What has failed before the host's start, when nobody may have been there to read it: the host tells it.
void TellAtStart(const QString &failure);
QString TakeToldAtStart(); // empty: nothing

enum TEmergencyAction { NoCheck, CheckAutomatically, PromptForCheck };
TEmergencyAction EmergencyAction();

} // namespace zqBase
