#include "zqBase/Autobackup.h"
#include "platform/system/Application.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "zqBase/uKernelConsts.h"
#include <QStandardPaths>

using platform::Registry;

namespace zqBase {

static void values(auto &settings, auto &&value)
{
    value("AutoBackup", settings.AutoBackup);
    value("OnStart", settings.OnStart);
    value("OnUpdate", settings.OnUpdate);
    value("Period", settings.Period);
    value("PeriodDay", settings.PeriodDay);
    value("PeriodDOW", settings.PeriodDOW);
    value("PeriodDOM", settings.PeriodDOM);
    value("Operation", settings.Operation);
    value("DelFiles", settings.DelFiles);
    value("DelFilesCount", settings.DelFilesCount);
    value("DelPeriods", settings.DelPeriods);
    value("DelPeriodsCount", settings.DelPeriodsCount);
    value("DelTypePeriod", settings.DelTypePeriod);
}

QString AutobackupKey()
{
    return RegCoreKey() + QStringLiteral("\\Autobackup");
}

QString BackupHome()
{
    if (const QString chosen = Registry::value(AutobackupKey(), "BackupHome").toString(); !chosen.isEmpty())
        return chosen;
    const QString documents = QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation);
    return documents.isEmpty() ? platform::programFolder() + "/DB/Vaultry" : documents + "/My Sorvane Projects/Backup";
}

TAutobackup TAutobackup::Read()
{
    TAutobackup settings;
    values(settings, []<class Value>(const char *name, Value &value) { value = Registry::value(AutobackupKey(), name, value).template value<Value>(); });
    settings.PeriodDOW = settings.PeriodDOW.leftJustified(7, 0, true);
    return settings;
}

void TAutobackup::Write() const
{
    Registry::Transaction transaction;
    values(*this, [](const char *name, const QVariant &value) { Registry::setValue(AutobackupKey(), name, value); });
    transaction.commit();
}

bool TAutobackup::IsDue(QDate last, QDate today) const
{
    if (last > today) // the clock was ahead
        last = {};
    if (last == today)
        return false;
    switch (Period) {
    case Daily:
        return true;
    case EveryDays:
        return last.isNull() || last.daysTo(today) >= PeriodDay;
    case Weekly: // who starts the program on none of these days gets a backup all the same
        return PeriodDOW[today.dayOfWeek() % 7] || last.isNull() || last.daysTo(today) > 7;
    case Monthly: { // a short month's last day stands for those that it lacks
        const auto dayIn = [this](QDate month) { return month.addDays(std::min(PeriodDOM, month.daysInMonth()) - 1); };
        const QDate month(today.year(), today.month(), 1), day = dayIn(month);
        return last < (day > today ? dayIn(month.addMonths(-1)) : day);
    }
    }
    return false;
}

bool TAutobackup::IsDueAtStart() const
{
    const QDate last = QDate::fromString(Registry::value(AutobackupKey(), "LastOperation").toString(), "yyyyMMdd");
    return AutoBackup && OnStart && IsDue(last, QDate::currentDate());
}

QStringList TAutobackup::Command() const
{
    if (Operation != CheckAndBackup)
        return Operation == CheckAndOptimize ? QStringList{"v", "o"} : QStringList();
    QStringList command{"v", "b"};
    if (DelFiles)
        command += {"/delc", QString::number(DelFilesCount)};
    if (const QString unit = QStringList{"/deld", "/delw", "/delm"}.value(DelTypePeriod); DelPeriods && !unit.isEmpty())
        command += {unit, QString::number(DelPeriodsCount)};
    return command;
}

static const QString s_failure = QStringLiteral("Failure");

void TellAtStart(const QString &failure)
{
    platform::remember(AutobackupKey(), s_failure, failure);
}

QString TakeToldAtStart()
{
    const QString failure = Registry::value(AutobackupKey(), s_failure).toString();
    if (!failure.isEmpty())
        TellAtStart({});
    return failure;
}

TEmergencyAction EmergencyAction()
{
    const int action = Registry::value(RegEmergencyKey(), "Action", int(PromptForCheck)).toInt();
    return action == NoCheck || action == CheckAutomatically ? TEmergencyAction(action) : PromptForCheck;
}

} // namespace zqBase
