// Where backups go, when the loader makes one, and what it does after a crash.
#include "Settingshub/Pages.h"
#include "platform/objects/Text.h"
#include "platform/system/Responds.h"
#include "zqBase/Autobackup.h"
#include "zqBase/Updates.h"
#include "zqDialogUtils/uFileDialogs.h"
#include "zqStSkinCtrls/Blocks.h"
#include <QDir>
#include <QMessageBox>

namespace Settingshub {

using namespace zqStSkinCtrls;
using zqBase::TAutobackup;

namespace {

// Edits the folder in m_folder and writes it only if it differs from the one in effect.
class TBackupDirectoryPage : public TSettingsPage
{
public:
    TBackupDirectoryPage()
    {
        QLineEdit *folder = named("edBackupHome", zqDialogUtils::folderEdit(m_folder, tr("Choose the default folder to save your backup files to")));
        setLayout(column({group(tr("Vaultry default backup directory"), column({field(tr("&Folder:"), folder)})), stretch}));
    }

    // An unchanged or empty folder passes without a look at the disk, so an unreachable old folder
    // doesn't keep the other pages from being saved.
    bool MayBeSaved() override
    {
        // The order counts: a relative path is refused first, then the folder must respond before
        // anything is done in it. mkpath creates what is missing, and succeeds if it is already
        // there, so that isWritable has a folder to judge. The folder may thus exist even if
        // another page then refuses.
        if (!isChanged() || m_folder.isEmpty()
            || (QDir::isAbsolutePath(m_folder) && platform::responds(m_folder) && QDir().mkpath(m_folder) && QFileInfo(m_folder).isWritable()))
            return true;
        QMessageBox::warning(this, tr("Warning"), tr("Backups can't be written to %1. Please choose another folder.").arg(m_folder));
        return false;
    }

    void Save() override
    {
        if (isChanged())
            platform::Registry::setValue(zqBase::AutobackupKey(), "BackupHome", m_folder);
    }

private:
    // Compares with the folder in effect now, not with the one at the time the page was made.
    bool isChanged() const { return m_folder != zqBase::BackupHome(); }

    QString m_folder = zqBase::BackupHome();
};

class TAutomaticBackupPage : public TSettingsPage
{
public:
    TAutomaticBackupPage()
    {
        QWidget *when = group(tr("When Sorvane starts"), period()), *what = group(tr("Action"), operation());
        // Where program updates are taken, there are two occasions for a backup, each with its
        // box. The right side still uses the plain group, which ends up inside the new panel; only
        // then does the name when stand for that panel, which the main box below enables or
        // disables as a whole.
        if (zqBase::TakesProgramUpdates()) {
            when = panel(column({enables(named("cbOnStart", editor(m_edited.OnStart, tr("Pe&riodically..."))), {when}), when,
                                 named("cbOnUpdate", editor(m_edited.OnUpdate, tr("Before &installing software updates")))}));
        } else {
            // With no other occasion there is no box to choose it, so the start is set here and
            // saved as such.
            m_edited.OnStart = true;
        }
        setLayout(column({enables(named("cbAutoBackup", editor(m_edited.AutoBackup, tr("&Enable automatic data files maintenance"))), {when, what}),
                          when, what, stretch}));
    }

    // Refuses settings by which an enabled backup would never be made.
    bool MayBeSaved() override
    {
        // Each of the seven bytes stands for a weekday, so seven zeros mean that no day is ticked.
        const bool hasNoDay = m_edited.Period == TAutobackup::Weekly && m_edited.PeriodDOW == QByteArray(7, 0);
        // With OnStart set, the period must be able to come round: weekly without a day is refused
        // even if OnUpdate is set. With OnStart off, the period doesn't matter and OnUpdate alone
        // decides. With AutoBackup off, everything passes.
        if (!m_edited.AutoBackup || (m_edited.OnStart ? !hasNoDay : m_edited.OnUpdate))
            return true;
        QMessageBox::warning(this, tr("Warning"), tr("At least one checkbox must be selected!"));
        return false;
    }

    void Save() override { m_edited.Write(); }

private:
    // The radio buttons come back in the order of the list, and the layout below picks them by
    // index, so both must be changed together.
    QLayout *period()
    {
        const auto kinds = radios(m_edited.Period, {{tr("&Daily"), TAutobackup::Daily}, {tr("E&very"), TAutobackup::EveryDays},
                                                    {tr("&Weekly, every"), TAutobackup::Weekly}, {tr("&Monthly,"), TAutobackup::Monthly}});
        QList<LayoutItem> week;
        for (int day = 0; day < 7; ++day) {
            // PeriodDOW begins with Sunday at 0, while QLocale counts from Monday as 1 to Sunday
            // as 7. So 0 is asked for as 7, and 1 to 6 are the same in both.
            auto box = new QCheckBox(QLocale().dayName(day ? day : 7, QLocale::ShortFormat));
            // The array must hold seven bytes, since the index runs from 0 to 6.
            box->setChecked(m_edited.PeriodDOW[day]);
            // The day is captured by value, because the loop variable is gone when the box is
            // toggled.
            connect(box, &QCheckBox::toggled, this, [this, day](bool on) { m_edited.PeriodDOW[day] = on; });
            week += box;
        }
        QWidget *weekdays = panel(row(week << stretch));
        weekdays->layout()->setContentsMargins(24, 0, 0, 0);
        weekdays->layout()->setSpacing(2);
        QSpinBox *days = named("sePeriodDay", editor(m_edited.PeriodDay, 1, 999)), *ofMonth = named("sePeriodDOM", editor(m_edited.PeriodDOM, 1, 31));
        days->setAccessibleName(tr("Days"));
        ofMonth->setAccessibleName(tr("Day of the month"));
        // Each kind enables only its own fields, so the values of the kinds not chosen stay
        // visible but can't be edited.
        return column({kinds[0], row({enables(kinds[1], {days}), days, tr("days"), stretch}), enables(kinds[2], {weekdays}), weekdays,
                       row({enables(kinds[3], {ofMonth}), tr("from day"), ofMonth, stretch})});
    }

    // The limits on number and age hang on kinds[1], the choice that creates a backup. Within them
    // each limit has its own box, so both, one or neither can apply.
    QLayout *operation()
    {
        const auto kinds = radios(m_edited.Operation, {{tr("&Prompt to perform maintenance operations"), TAutobackup::Prompt},
                                                       {tr("Check the current data files and create &backup"), TAutobackup::CheckAndBackup},
                                                       {tr("Check and &optimize current data files"), TAutobackup::CheckAndOptimize}});
        QSpinBox *files = named("seDelFilesCount", editor(m_edited.DelFilesCount, 1, 9999)), *age = editor(m_edited.DelPeriodsCount, 1, 9999);
        QComboBox *unit = choice(m_edited.DelTypePeriod, {{tr("days"), TAutobackup::Days}, {tr("weeks"), TAutobackup::Weeks}, {tr("months"), TAutobackup::Months}});
        files->setAccessibleName(tr("Backup files"));
        age->setAccessibleName(tr("Age"));
        unit->setAccessibleName(tr("Unit of the age"));
        QWidget *limits = panel(column({
            row({enables(named("cbDelFiles", editor(m_edited.DelFiles, tr("&Limit the number of last backup files stored to:"))), {files}), files, stretch}),
            row({enables(editor(m_edited.DelPeriods, tr("Don’t &store backup files older than")), {age, unit}), age, unit, stretch})}));
        limits->layout()->setContentsMargins(24, 0, 0, 0);
        return column({kinds[0], enables(named("rbBackup", kinds[1]), {limits}), limits, kinds[2]});
    }

    // Read once when the page is made. The editors change this copy and Save writes it whole.
    TAutobackup m_edited = TAutobackup::Read();
};

class TEmergencyRepairPage : public TSettingsPage
{
public:
    TEmergencyRepairPage()
    {
        setLayout(column({group(tr("After Sorvane didn't close correctly"), column({radios(m_action, {
            {tr("Do &not check and repair data files"), zqBase::NoCheck}, {tr("Check and repair the data files &automatically"), zqBase::CheckAutomatically},
            {tr("&Prompt for checking and repairing data files"), zqBase::PromptForCheck}})})), stretch}));
    }

    // Stored as a plain number, so the values of the enumeration must not be renumbered.
    void Save() override { platform::Registry::setValue(zqBase::RegEmergencyKey(), "Action", int(m_action)); }

private:
    zqBase::TEmergencyAction m_action = zqBase::EmergencyAction();
};

} // namespace

TSettingsPage *NewBackupDirectoryPage()
{
    return new TBackupDirectoryPage;
}

TSettingsPage *NewAutomaticBackupPage()
{
    return new TAutomaticBackupPage;
}

TSettingsPage *NewEmergencyRepairPage()
{
    return new TEmergencyRepairPage;
}

} // namespace Settingshub
