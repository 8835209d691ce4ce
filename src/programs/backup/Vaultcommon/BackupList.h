#pragma once
// The backups that were made here: DB/Vaultry/backup.lst.
#include "Vaultcommon/Vaultry.h"
#include <QDateTime>

namespace Vaultcommon {

struct BackupInfo
{
    QString fileName{};
    QDateTime date{};
    qint64 size = 0;
    QString comment{}, revision{};
    bool encrypted = false;
    bool parked = false; // no rule deletes it
};

inline constexpr QStringView CreatedFormat = u"yyyy-MM-dd hh:mm"; // of an archive's "created"

std::optional<BackupInfo> ReadBackupInfo(const QString &fileName); // of either format; none: it is no backup

QList<BackupInfo> LoadBackupList();
void SaveBackupList(const QList<BackupInfo> &list);
void SetBackupListEntry(QList<BackupInfo> &list, const BackupInfo &backup); // in the place of that file's entry, else at the end

// The one that "storage_backup" names; parked, unless the run has rules in "delete_backups".
void AddBackupToList(const Ref<InamedValues> &options);
// The file and its entry. Throws, and keeps the entry, when the file can't be deleted.
void DeleteBackupFile(const QString &fileName);
// Rules such as "c=3;d=30" in "delete_backups": keep a count, or an age in days, weeks or months. It tells all through `log`.
void ApplyDeletePolicy(const Ref<InamedValues> &options, const std::function<void(const QString &)> &log);

} // namespace Vaultcommon
