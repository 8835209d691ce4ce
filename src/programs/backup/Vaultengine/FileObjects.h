#pragma once
#include "Vaultcommon/Config.h"
#include "Vaultengine/DataObject.h"
#include "Vaultengine/Disk.h"

namespace Vaultengine {

using ArchiveObjects = QList<Ref<IzqArchiveObject>>;

// The objects that have all these attributes; letter case doesn't count. None without an archive.
ArchiveObjects SelectObjects(const Ref<IzqArchive> &archive, const Attributes &attributes);

// Works on each file that the entity's masks find: on the disk, in the backup and in the templates.
class TdbmCustomFileObject : public TdbmCustomObject
{
public:
    enum Source { FromBackup, FromTemplates };
    TdbmCustomFileObject(TdbmContext &context, const InamedValues &entity, const QString &typeName);
    void Execute(int actions) override;
    void PerformAction(zqxml::TXmlNode action) override;

    // All of these are undone by a rollback. Of a file that is changed several times it brings the first state back.
    void SaveLiveFile(const QString &file); // before it is changed in its place
    // `make` writes the new contents under another name; they take the file's place in one step.
    void ReplaceFile(const QString &file, const std::function<void(const QString &fresh)> &make);
    void ReplaceFolder(const QString &path, const std::function<void(const QString &fresh)> &fill); // with all that is in it
    void SafeDeleteFile(const QString &file);
    void RecordUndoDelete(const QString &file); // before the file is made

    // The name for a file that nobody else can read. It is gone with this object, or with the rollback after a kill. It lies beside
    // `neighbour`: the folder for temporary files is small on many computers, and takes their memory.
    class TempFile
    {
    public:
        TempFile(TdbmCustomFileObject &owner, const QString &neighbour);
        TempFile(const TempFile &) = delete;
        ~TempFile();
        QString name() const { return m_folder + "/data"; }

    private:
        TdbmTransactionLog &m_log;
        QString m_folder;
    };

    Ref<IzqArchiveObject> FindArchiveObject(Source source, const QString &file);
    void Extract(IzqArchiveObject &object, const QString &file);

protected:
    virtual void ProcessFile(int actions, const QString &file) = 0;

    QString RelativeName(const QString &file) const { return m_mask.relativeName(file); }
    QString TemplateName(const QString &file) const { return m_templateId.isEmpty() ? RelativeName(file) : m_templateId; }
    // Adds `source` to the backup as the contents of `file`.
    Ref<IzqArchiveObject> AddToArchive(const QString &file, const QString &source);
    static QString ShortName(const QString &file) { return QFileInfo(file).completeBaseName(); }

    const bool m_reinstallOnError;
    const QString m_group; // what is made anew marks it
    FileMask m_mask; // the one that is being worked on

private:
    Ref<IzqArchive> archive(Source source) { return source == FromTemplates ? m_context.GetTemplates() : m_context.GetArchive(); }
    QStringList archivedFiles(Source source);
    bool setAside(const QString &file, const QString &kept);
    void copyFile(const QString &source, const QString &target);
    void deleteFileWithRetry(const QString &file);
    void moveFileWithRetry(const QString &source, const QString &target);
    void deleteFolder(const QString &folder);
    void moveFolder(const QString &source, const QString &target);

    const QString m_typeName, m_templateId;
    const QList<FileMask> m_masks, m_excluded;
};

// "FILE"
class TdbmFile : public TdbmCustomFileObject
{
public:
    TdbmFile(TdbmContext &context, const InamedValues &entity, const QString &typeName = QStringLiteral("FILE"));

protected:
    void ProcessFile(int actions, const QString &file) override;
    bool RestoreFile(const QString &file, Source source); // false: it isn't there

private:
    const int m_minRevision;
    const QList<FileMask> m_growing; // "growingmask": of these a restore drops no line
};

// "QMT": a memory table, which can be validated.
class TdbmQMT : public TdbmFile
{
public:
    TdbmQMT(TdbmContext &context, const InamedValues &entity) : TdbmFile(context, entity, QStringLiteral("QMT")) {}

private:
    void ProcessFile(int actions, const QString &file) override;
    void validateDataFile(const QString &file);
};

// "FOLDER": thousands of files that belong to the databases' rows. A restore leaves just those of the backup, and takes one step of
// the log for them all. The mask is the folder's "*", with subfolders.
class TdbmFolder : public TdbmCustomFileObject
{
public:
    TdbmFolder(TdbmContext &context, const InamedValues &entity);
    void Execute(int actions) override;

private:
    void ProcessFile(int, const QString &file) override { AddToArchive(file, file); }
};

// "SETTINGS": the registry's file. What it tells of this installation outlasts a restore.
class TdbmSettings : public TdbmFile
{
public:
    TdbmSettings(TdbmContext &context, const InamedValues &entity) : TdbmFile(context, entity, QStringLiteral("SETTINGS")) {}

private:
    void ProcessFile(int actions, const QString &file) override;
    void replaceSettings(const QString &file, const QByteArray &others);
};

} // namespace Vaultengine
