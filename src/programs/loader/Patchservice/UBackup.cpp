// Each copy is a file in Patchservice/Backup, named by its id, that begins with its kind and never changes.
#include "Patchcommon/UpdateFolders.h"
#include "Patchservice/Records.h"
#include "Patchservice/RetryFiles.h"
#include "Patchservice/RetryRegistry.h"
#include "Patchservice/UCommonUnit.h"
#include "platform/system/Registry.h"
#include <QDataStream>
#include <QFileInfo>

using Patchcommon::ChangeablePath, platform::Registry;

namespace Patchservice {
namespace {

enum Kind : qint32 { StringRecord = 1, ValueRecord = 2, KeyRecord = 3, FileRecord = 3, DataRecord = 3, FileSetRecord = 4 };
enum ValueType : qint32 { Text = 1, Binary = 3, Dword = 4, AnyOther = 0x10000 };

QString recordName(const Guid &id)
{
    return Patchcommon::GetServiceDir() + "/Backup/" + id.toString();
}

Guid store(Kind kind, const QByteArray &fields, TFile *content = nullptr)
{
    const Guid id = Guid::create();
    TFile record(recordName(id), TFile::Create);
    record.Write((TWriter() << kind).bytes + fields);
    if (content)
        record.WriteRestOf(*content);
    record.Commit();
    return id;
}

struct TStored : TFile
{
    TStored(const Guid &id, Kind expected, int errorNumber) : TFile(recordName(id), Read)
    {
        if (ReadUpTo(sizeof(Kind)) != (TWriter() << expected).bytes)
            InternalError(errorNumber);
    }
};

std::pair<ValueType, QByteArray> encoded(const QVariant &value)
{
    switch (value.typeId()) {
    case QMetaType::QString:
        return {Text, value.toString().toUtf8() + '\0'};
    case QMetaType::QByteArray:
        return {Binary, value.toByteArray()};
    case QMetaType::Int:
        return {Dword, (TWriter() << value.toInt()).bytes};
    }
    QByteArray data;
    QDataStream out(&data, QIODevice::WriteOnly);
    out << value;
    return {AnyOther, data};
}

QVariant decoded(ValueType type, const QByteArray &data)
{
    if (type == Text)
        return QString::fromUtf8(data.left(data.size() - 1));
    if (qint32 number; type == Dword) {
        TReader(data) >> number;
        return number;
    }
    QVariant value = data;
    if (QDataStream in(data); type == AnyOther)
        in >> value;
    return value;
}

Guid BackupFile(const QString &path)
{
    Trace trace("UBackup", "BackupFile", path);
    TFile file(path, TFile::Read);
    const TFileInfo info = file.Info();
    return trace.Result(store(FileRecord, (TWriter() << path << info.mode << info.lastWrite << info.lastAccess << info.lastWrite).bytes, &file));
}

// What could not be changed may not be restorable either, and needn't be.
bool isUntouched(const QString &path, const TFileInfo &saved, TFile &record)
{
    const qint64 start = record.Position();
    const auto now = FindFile(path);
    if (!now || now->mode != saved.mode || now->lastWrite != saved.lastWrite || now->size != record.Info().size - start)
        return false;
    const auto rewinds = qScopeGuard([&] { record.Seek(start); });
    TFile file(path, TFile::Read);
    for (QByteArray block; !(block = file.ReadUpTo(1 << 20)).isEmpty();) {
        if (block != record.ReadUpTo(block.size()))
            return false;
    }
    return true;
}

void RestoreFile(const Guid &dataId)
{
    const Trace trace("UBackup", "RestoreFile", dataId);
    TStored record(dataId, FileRecord, 4);
    quint32 length;
    TFileInfo saved;
    qint64 creation;
    TReader(record.ReadUpTo(4)) >> length;
    const QString path = ChangeablePath(QString::fromUtf8(record.ReadUpTo(length)));
    TReader(record.ReadUpTo(28)) >> saved.mode >> creation >> saved.lastAccess >> saved.lastWrite;
    if (isUntouched(path, saved, record))
        return DiscardUnfinished(path);
    if (QFileInfo(path).isDir())
        RetryDeleteDirectory(path); // that the update has made in its place
    RetryForceDirectories(QFileInfo(path).path());
    TFile file(path, TFile::Replace);
    file.WriteRestOf(record);
    file.SetMode(saved.mode);
    file.SetTimes(saved.lastAccess, saved.lastWrite);
    file.Commit();
}

class TUBackup : public Object<IUBackup, IUCanRollback>
{
public:
    Guid BackupString(const QString &text) override
    {
        return Trace("UBackup", "BackupString", text).Result(store(StringRecord, text.toUtf8()));
    }
    QString RestoreString(const Guid &dataId) override
    {
        return Trace("UBackup", "RestoreString", dataId).Result(QString::fromUtf8(TStored(dataId, StringRecord, 1).ReadRest()));
    }

    Guid BackupData(const QByteArray &data) override
    {
        return Trace("UBackup", "BackupData", data.size()).Result(store(DataRecord, data));
    }
    QByteArray RestoreData(const Guid &dataId) override
    {
        const Trace trace("UBackup", "RestoreData", dataId);
        return TStored(dataId, DataRecord, 2).ReadRest();
    }

    Guid BackupRegKeyValue(RootKey root, const QString &key, const QString &name) override
    {
        Trace trace("UBackup", "BackupRegKeyValue", root, key, name);
        const QVariant value = Registry::value(TKey(root, key).Path(), name);
        if (!value.isValid())
            RaiseUpdateError(tr("Cannot get values of '%1' in registry key '%2'.").arg(name, key), ENOENT);
        const auto [type, data] = encoded(value);
        return trace.Result(store(ValueRecord, (TWriter() << root << key << name << type << data).bytes));
    }
    void RestoreRegKeyValue(const Guid &dataId) override
    {
        Trace trace("UBackup", "RestoreRegKeyValue", dataId);
        RootKey root;
        QString key, name;
        ValueType type;
        QByteArray data;
        TReader(TStored(dataId, ValueRecord, 3).ReadRest()) >> root >> key >> name >> type >> data;
        TKey(root, trace.Result(key)).SetValue(trace.Result(name), decoded(type, data));
    }

    Guid BackupRegKey(RootKey root, const QString &key, bool recurseSubKey) override
    {
        Trace trace("UBackup", "BackupRegKey", root, key, recurseSubKey);
        const QString path = TKey(root, key).Path();
        if (!Registry::exists(path))
            RaiseUpdateError(tr("Cannot open registry key '%1'.").arg(key), ENOENT);
        QList<Guid> values, subkeys;
        for (const QString &name : Registry::valueNames(path))
            values.prepend(BackupRegKeyValue(root, key, name));
        for (const QString &name : recurseSubKey ? Registry::subkeys(path) : QStringList())
            subkeys.prepend(BackupRegKey(root, key + u'\\' + name, true));
        return trace.Result(store(KeyRecord, (TWriter() << root << key << values << subkeys).bytes));
    }
    void RestoreRegKey(const Guid &dataId) override
    {
        Trace trace("UBackup", "RestoreRegKey", dataId);
        RootKey root;
        QString key;
        QList<Guid> values, subkeys;
        TReader(TStored(dataId, KeyRecord, 4).ReadRest()) >> root >> key >> values >> subkeys;
        TKey(root, trace.Result(key)).Create();
        for (const Guid &value : values)
            RestoreRegKeyValue(value);
        for (const Guid &subkey : subkeys)
            RestoreRegKey(subkey);
    }

    Guid BackupFiles(const TFileMask &mask) override
    {
        Trace trace("UBackup", "BackupFiles", mask);
        const TSearch search(mask.FileNameMask);
        QList<Guid> files, folderNames, subfolders;
        for (const QString &file : search.Files())
            files += BackupFile(file);
        if (mask.DeleteUpperDir && FindFile(search.folder))
            folderNames += BackupString(search.folder);
        for (const QString &folder : mask.RecurseSubDir ? search.Folders() : QStringList()) {
            if (mask.DeleteEmptyDir)
                folderNames += BackupString(folder);
            subfolders += BackupFiles({folder + u'/' + search.pattern, true, mask.DeleteEmptyDir, false});
        }
        return trace.Result(store(FileSetRecord, (TWriter() << files << folderNames << subfolders).bytes));
    }
    void RestoreFiles(const Guid &dataId) override
    {
        const Trace trace("UBackup", "RestoreFiles", dataId);
        QList<Guid> files, folderNames, subfolders;
        TReader(TStored(dataId, FileSetRecord, 6).ReadRest()) >> files >> folderNames >> subfolders;
        for (const Guid &name : folderNames)
            RetryForceDirectories(ChangeablePath(RestoreString(name)));
        for (const Guid &file : files)
            RestoreFile(file);
        for (const Guid &subfolder : subfolders)
            RestoreFiles(subfolder);
    }

    Guid BackupRegKeyValueLogged(RootKey root, const QString &key, const QString &name) override
    {
        return Trace("UBackup", "BackupRegKeyValueLogged", root, key, name).Result(logged(ValueRecord, BackupRegKeyValue(root, key, name)));
    }
    Guid BackupRegKeyLogged(RootKey root, const QString &key, bool recurseSubKey) override
    {
        return Trace("UBackup", "BackupRegKeyLogged", root, key, recurseSubKey).Result(logged(KeyRecord, BackupRegKey(root, key, recurseSubKey)));
    }
    Guid BackupFilesLogged(const TFileMask &mask) override
    {
        return Trace("UBackup", "BackupFilesLogged", mask).Result(logged(FileSetRecord, BackupFiles(mask)));
    }
    void Rollback(int code, const Guid &dataId) override
    {
        const Trace trace("UBackup", "Rollback", code, dataId);
        if (code == ValueRecord)
            RestoreRegKeyValue(dataId);
        else if (code == KeyRecord)
            RestoreRegKey(dataId);
        else if (code == FileSetRecord)
            RestoreFiles(dataId);
    }

private:
    static Guid logged(Kind code, const Guid &dataId)
    {
        Service<IUTransactionLog>()->Put(ClassOf<IUBackup>, code, dataId);
        return dataId;
    }
};

const auto entry = Serves<IUBackup, TUBackup>();

} // namespace
} // namespace Patchservice
