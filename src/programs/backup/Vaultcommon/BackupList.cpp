/*
 * Keeps the XML list of backups, reads a backup's details out of the file itself, and deletes old
 * backups by rule. The list isn't held in memory: AddBackupToList and DeleteBackupFile each load
 * it, change that copy and save it whole. ApplyDeletePolicy asks dueFor which backups one rule
 * gives up and passes them to DeleteBackupFile one at a time. It knows the new backup, which it
 * must spare, by the name in "storage_backup", so that option has to stay the same between adding
 * and deleting.
 */
#include "Vaultcommon/BackupList.h"
#include "Vaultcommon/Config.h"
#include "Vaultcommon/OldBackup.h"
#include "jxFactory/Archive.h"
#include "platform/objects/Text.h"
#include "platform/system/Responds.h"
#include "zqExport/WrappedDataKBMT.h"

using namespace Qt::StringLiterals;
using zqxml::TXmlDocument;
using zqxml::TXmlNode;

namespace Vaultcommon {
namespace {

constexpr QStringView DateFormat = u"yyyy-MM-dd hh:mm:ss";

QString listFile(const char *extension = "lst")
{
    return ExpandPathMacros(u"%COREPATH%/DB/Vaultry/backup."_s + extension);
}

// A damaged list counts as empty: it must not keep anybody from a restore. "Find..." brings its backups back, and no rule deletes
// them meanwhile.
QList<BackupInfo> readList(const QString &fileName)
{
    QList<BackupInfo> list;
    TXmlDocument document;
    try {
        document = TXmlDocument::CreateFromFile(fileName);
    } catch (const Exception &) {
        return list;
    }
    // A date that doesn't fit DateFormat comes out invalid, and dueFor leaves such backups alone.
    for (const TXmlNode entry : document.GetRootNode().FirstElement("backups").Elements("backup"))
        list.append({.fileName = entry.GetAttrValue("filename"),
                     .date = QDateTime::fromString(entry.GetAttrValue("date").trimmed(), DateFormat),
                     .size = entry.GetAttrValue("filesize").toLongLong(),
                     .comment = entry.GetAttrValue("comments"),
                     .revision = entry.GetAttrValue("rev"),
                     .encrypted = entry.GetAttrValue("encrypted").toInt() != 0,
                     .parked = entry.GetAttrValue("park").toInt() != 0});
    return list;
}

// Older versions kept the list in a table.
void takeOverOldTable(QList<BackupInfo> &list)
{
    const QString fileName = ExpandPathMacros(u"%COREPATH%/BIN/vfmfiles.mt"_s);
    zqExport::MemoryTable table;
    if (!QFile::exists(fileName) || !zqExport::KBMTLoadFromFileEx(fileName, table))
        return;
    // The table supplies only the names and the parked marks. The other details are read anew from
    // each backup file, and a row whose file can't be read is dropped.
    for (int row = 0; row < table.rows.size(); ++row) {
        if (auto backup = ReadBackupInfo(table.value(row, u"filename").toString())) {
            backup->parked = table.value(row, u"park").toBool();
            SetBackupListEntry(list, *backup);
        }
    }
    // Saved even if no row was of use: once the .lst exists, LoadBackupList returns early and the
    // table isn't read again.
    SaveBackupList(list);
}

// The clock may have been wrong once. So a new backup never gives way to others, and ages count from the one before it.
QList<BackupInfo> dueFor(QChar rule, int number, const QString &newFile)
{
    QList<BackupInfo> list = LoadBackupList();
    list.removeIf([](const BackupInfo &backup) { return !platform::responds(backup.fileName); }); // a share that is away would hold the next start
    // The newest date among the other backups that exist and aren't dated in the future. Parked
    // ones count too, since they are taken out only further down. With no such backup it stays
    // null, which is earlier than a valid date, so the age rules then delete nothing.
    QDate last;
    for (const BackupInfo &backup : list)
        if (backup.fileName != newFile && backup.date.date() <= QDate::currentDate() && QFile::exists(backup.fileName))
            last = std::max(last, backup.date.date());
    list.removeIf([&](const BackupInfo &backup) { return backup.parked || !backup.date.isValid() || backup.fileName == newFile; });
    // Oldest first, as the count rule cuts from the front. The sort is stable, so backups of equal
    // date keep their order in the list, where AddBackupToList puts the newest last.
    std::ranges::stable_sort(list, {}, [](const BackupInfo &backup) { return backup.date.toSecsSinceEpoch(); });
    if (rule == u'c') {
        list.removeIf([](const BackupInfo &backup) { return !QFile::exists(backup.fileName); }); // or those that are gone would cost others
        // The new backup isn't in the list here but takes one place, hence the + 1. With c=3 and
        // five others, 5 + 1 - 3 = 3 of the oldest go and two stay beside it. With one other the
        // sum is -1, and max turns that into none.
        return list.first(std::max<qsizetype>(0, list.size() + 1 - number));
    }
    list.removeIf([&](const BackupInfo &backup) {
        const QDate day = backup.date.date();
        // The day on which a backup falls due. With d=30 and `last` on 31 May, one of 1 May ends
        // on 31 May and goes, while one of 2 May ends on 1 June and stays. An unknown letter gives
        // an invalid date, which deletes nothing.
        const QDate end = rule == u'd' ? day.addDays(number) : rule == u'w' ? day.addDays(7LL * number) : rule == u'm' ? day.addMonths(number) : QDate();
        return !end.isValid() || end > last;
    });
    return list;
}

} // namespace

std::optional<BackupInfo> ReadBackupInfo(const QString &fileName)
{
    const QFileInfo file(fileName);
    BackupInfo info{.fileName = fileName, .size = file.size()};
    try {
        if (IsOldBackupFile(fileName)) {
            OldBackup old(fileName);
            // In the old format the flag of the first entry stands for the whole backup. One
            // without entries counts as not encrypted.
            const auto first = old.next();
            info.date = old.created;
            info.comment = old.comment;
            info.revision = QString::number(old.revision);
            info.encrypted = first && first->encrypted;
        } else {
            const auto archive = NewArchive(fileName, jxFactory::ReadOnly);
            info.date = QDateTime::fromString(archive->GetAttrValue("created"), CreatedFormat);
            info.comment = archive->GetAttrValue("comment");
            info.revision = archive->GetAttrValue("revision");
            info.encrypted = archive->GetAttrValue("encrypted").toInt() != 0;
        }
    } catch (const Exception &) {
        return {};
    }
    // Without a readable date of its own the backup gets the file's time of change, so that the
    // age rules can still place it.
    if (!info.date.isValid())
        info.date = file.lastModified();
    return info;
}

QList<BackupInfo> LoadBackupList()
{
    // Once the .lst exists it alone counts. Without it "$$$" is preferred to "bak", and entries
    // from the old table then replace those for the same file.
    if (QFile::exists(listFile()))
        return readList(listFile());
    QList<BackupInfo> list;
    if (const QString copy = listFile(QFile::exists(listFile("$$$")) ? "$$$" : "bak"); QFile::exists(copy))
        list = readList(copy);
    takeOverOldTable(list);
    return list;
}

void SaveBackupList(const QList<BackupInfo> &list)
{
    const auto document = TXmlDocument::CreateFromDoc("<root><backups/></root>");
    for (const BackupInfo &backup : list) {
        TXmlNode entry = document.GetRootNode().FirstElement().AppendElement("backup");
        entry.SetAttrValue("filename", backup.fileName);
        entry.SetAttrValue("date", backup.date.toString(DateFormat));
        entry.SetAttrValue("filesize", QString::number(backup.size));
        entry.SetAttrValue("comments", backup.comment);
        // A bool negated is an int, so true is stored as -1. readList takes any number but 0 as
        // true.
        entry.SetAttrValue("encrypted", QString::number(-backup.encrypted));
        entry.SetAttrValue("rev", backup.revision);
        entry.SetAttrValue("park", QString::number(-backup.parked));
    }
    // The new list must be written before the copies go: if saving throws, they are still there
    // for LoadBackupList to fall back on.
    document.SaveToFile(listFile());
    QFile::remove(listFile("$$$"));
    QFile::remove(listFile("bak"));
}

void SetBackupListEntry(QList<BackupInfo> &list, const BackupInfo &backup)
{
    if (const auto known = std::ranges::find(list, backup.fileName, &BackupInfo::fileName); known != list.end())
        *known = backup;
    else
        list << backup;
}

void AddBackupToList(const Ref<InamedValues> &options)
{
    auto backup = ReadBackupInfo(ExpandPathMacros(options->GetValue("storage_backup").toString(), options));
    if (!backup)
        return;
    backup->parked = options->GetValue("delete_backups").toString().isEmpty();
    QList<BackupInfo> list = LoadBackupList();
    // Dates go by the minute: within one, the place in the list tells which is the newest.
    list.removeIf([&](const BackupInfo &known) { return known.fileName == backup->fileName; });
    SaveBackupList(list << *backup);
}

void DeleteBackupFile(const QString &fileName)
{
    // A file that is already gone is no error, and its entry is still removed.
    if (QFile file(fileName); file.exists() && !file.remove())
        throw Exception(tr("Error deleting the file \"%1\". %2").arg(fileName, file.errorString()));
    QList<BackupInfo> list = LoadBackupList();
    list.removeIf([&](const BackupInfo &backup) { return backup.fileName == fileName; });
    SaveBackupList(list);
}

void ApplyDeletePolicy(const Ref<InamedValues> &options, const std::function<void(const QString &)> &log)
{
    const QString newFile = ExpandPathMacros(options->GetValue("storage_backup").toString(), options);
    // Each rule makes dueFor load the list again, so a later rule doesn't count what an earlier
    // one has deleted.
    for (const QString &rule : options->GetValue("delete_backups").toString().split(u';', Qt::SkipEmptyParts)) {
        // "c=3" gives 3. A missing or unreadable number gives 0 and the rule is skipped; the count
        // rule in dueFor relies on at least 1.
        const int number = rule.section(u'=', 1).toInt();
        if (number <= 0)
            continue;
        for (const BackupInfo &backup : dueFor(rule[0], number, newFile)) {
            log(tr("Deleting backup file \"%1\"...").arg(backup.fileName));
            try {
                // This rewrites the stored list, but the loop runs over dueFor's own copy. A
                // failure is logged and the next backup still gets its turn.
                DeleteBackupFile(backup.fileName);
                log(u"ok\r\n"_s);
            } catch (const Exception &error) {
                log(tr("error\r\n%1\r\n").arg(error.text()));
            }
        }
    }
}

} // namespace Vaultcommon
